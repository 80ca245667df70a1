// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {text} from '../shell.fixture.ts';
import {booking} from '../state.ts';
import {openBooking, press} from './booking.fixture.ts';
import {openPassengerSchedule} from './schedule.ts';

const time = () => document.getElementById('schedule-time') as HTMLInputElement;
const when = () => (document.getElementById('inp-when') as HTMLInputElement).value;
const days = () => [...document.querySelectorAll<HTMLElement>('#schedule-days button')];
const chosen = () => days().find(day => day.ariaPressed === 'true')?.dataset['day'];
const closed = (id: string) => (document.getElementById(id) as HTMLButtonElement).disabled;

function type(value: string) {
  // Setting the value from a script fires no event, so the input event is sent by hand.
  time().value = value;
  time().dispatchEvent(new Event('input'));
}
function confirm() {
  // Cancelable, because the handler prevents the default submission.
  document.getElementById('schedule-form')?.dispatchEvent(new Event('submit', {cancelable: true}));
  return text('schedule-error');
}
function openAt(now: string) {
  // The clock is set first, as the planner reads it while opening.
  vi.setSystemTime(new Date(now));
  openBooking();
  openPassengerSchedule();
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('the planner opens an hour ahead, on the city’s calendar', () => {
  openAt('2026-12-25T21:30:00Z'); // 23:30 in the city, afternoon on this device
  // An hour after 23:30 is 00:30 of the next day, so the 26th is chosen although the page starts
  // with the 25th.
  expect([chosen(), time().value]).toEqual(['2026-12-26', '00:30']);
  expect(days().map(day => day.dataset['day'])).toEqual([25, 26, 27, 28, 29, 30, 31].map(day => `2026-12-${day}`));
  expect(text('schedule-month')).toMatch(/^Декември 2026/);
});

test('four pages reach 27 days ahead, and the chosen day stays chosen', async () => {
  openAt('2026-12-25T10:00:00Z');
  days()[2]?.click();
  expect(closed('schedule-prev')).toBe(true);
  for (let page = 0; page < 3; page++) await press('schedule-next');
  // Three turns reach the page of days 21 to 27, and 25 December plus 27 days is 21 January. The
  // chosen 27 December is not on that page, so no button is pressed.
  expect([days().at(-1)?.dataset['day'], closed('schedule-next'), chosen()]).toEqual(['2027-01-21', true, undefined]);
  for (let page = 0; page < 3; page++) await press('schedule-prev');
  expect(chosen()).toBe('2026-12-27');
});

// 10:00 UTC is noon in the city. 12:20 is exactly 20 minutes away and just passes, 12:19 does not,
// and 930 means 09:30, which is over.
test.each([
  ['1430', '2026-12-25T14:30'],
  ['930', '', 'Избери час поне 20 минути отсега.'],
  [' 12:20 ', '2026-12-25T12:20'],
  ['12:19', '', 'Избери час поне 20 минути отсега.'],
  ['24:00', '', 'Въведи час във формат 14:30.'],
  ['7:5', '', 'Въведи час във формат 14:30.'],
  ['14.30', '', 'Въведи час във формат 14:30.'],
])('at noon, %j plans %j', (typed, planned, error = '') => {
  openAt('2026-12-25T10:00:00Z');
  type(typed);
  expect(confirm() ?? '').toBe(error);
  expect([when(), booking.scheduleEnabled]).toEqual([planned, planned !== '']);
});

test('an hour that the change of the clocks leaves out cannot be chosen', () => {
  // It is 00:10 on 29 March in the city, so that day is preselected. Its clocks jump from 03:00 to
  // 04:00, and 03:30 never comes.
  openAt('2026-03-28T22:10:00Z');
  type('0330');
  expect(time().value).toBe('03:30');
  expect(confirm()).toBe('Въведи час във формат 14:30.');
});

test('a planned time is shown again, and given up for a taxi at once', async () => {
  openAt('2026-12-25T10:00:00Z');
  booking.scheduleEnabled = true;
  (document.getElementById('inp-when') as HTMLInputElement).value = '2027-01-07T07:30';
  openPassengerSchedule();
  // 7 January is 13 days ahead, so the planner has to open on its second page to show it.
  expect([chosen(), time().value]).toEqual(['2027-01-07', '07:30']);
  await press('schedule-now');
  expect([when(), booking.scheduleEnabled]).toEqual(['', false]);
});
