// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import type {BookingPoint} from '../../../shared/records.ts';
import {openShell, SESSION_CHANGES, text} from '../shell.fixture.ts';
import {booking} from '../state.ts';
import * as quote from './quote.ts';
import {openDest} from './search.ts';
import {applyBookingStop, bindStops, openStopAddress, renderStopsChips} from './stops.ts';

// Spying leaves the exports of quote.ts working as they are and only records their calls, so a
// test can count them. gotoOptions alone is given another body below.
vi.mock('./quote.ts', {spy: true});

const stop = (address: string): BookingPoint => ({lat: 42.14, lng: 24.75, address});

let page: ReturnType<typeof openShell>;

const rows = () => [...document.querySelectorAll<HTMLElement>('[data-edit-stop]')];
const screen = () => document.querySelector('.visible')?.id;
const addresses = () => booking.stops.map(({address}) => address);

beforeEach(() => {
  vi.clearAllMocks();
  page = openShell('s-options');
  // stops.ts remembers the addresses it drew last in a module variable, which outlives the page.
  // Drawing an empty list first brings it back to '[]'; without that, a test starting with the
  // addresses the last one ended with would find no rows.
  booking.stops = [];
  renderStopsChips(); // the rows of the test before are gone with its page
  booking.stops = [stop('първа'), stop('втора')];
  // Nothing is awaited in this body, so the screen and the rows have changed by the time the call
  // returns.
  vi.mocked(quote.gotoOptions).mockImplementation(async () => {
    page.show('s-options');
    renderStopsChips();
  });
  bindStops();
  renderStopsChips();
});

test('a new stop goes to the end, an edited one keeps its place, and leaving the search changes nothing', () => {
  rows()[0]?.click();
  const field = document.getElementById('inp-dropoff') as HTMLInputElement;
  expect([screen(), text('dest-sheet-title'), field.value]).toEqual(['s-dest', 'Спирка 1', 'първа']);
  const chosen = stop('нова първа');
  expect(applyBookingStop(chosen)).toBe(true);
  // The final false shows that a copy was stored: a later change to the chosen point cannot reach
  // the booking.
  expect([screen(), addresses(), booking.stops[0] === chosen]).toEqual(['s-options', ['нова първа', 'втора'], false]);
  expect(document.querySelector('[data-stop-updated]')?.textContent).toContain('нова първа');

  document.getElementById('btn-add-stop')?.click();
  expect(text('dest-sheet-title')).toBe('Добави спирка');
  applyBookingStop(stop('трета'));
  expect(addresses()).toEqual(['нова първа', 'втора', 'трета']);
  expect(text('stops-count')).toBe('3/3');
  // With three stops the limit is met, so the call ends in a toast before any search opens.
  openStopAddress();
  expect([screen(), page.toasts]).toEqual(['s-options', ['До 3 междинни спирки на курс.']]);
});

test.each([
  ...SESSION_CHANGES.map(([name, change]): [string, () => unknown] => [name, () => change(page.session)]),
  ['an order is on its way', () => Object.assign(booking, {passengerOrderPending: true})],
  ['the stop is gone', () => booking.stops.splice(1)],
])('nothing is stored once %s', (_, change) => {
  // The editor holds place 1. In the last case one stop is left, and 1 is not below that length,
  // so the point is refused instead of being appended as a new stop.
  openStopAddress(1);
  change();
  const before = addresses();
  expect(applyBookingStop(stop('късна'))).toBe(false);
  expect(addresses()).toEqual(before);
});

test('a place without coordinates or a name is no stop', () => {
  openStopAddress();
  expect(applyBookingStop({...stop('никъде'), lat: Number.NaN})).toBe(false);
  expect(applyBookingStop(stop('  '))).toBe(false);
  // A refusal leaves the purpose as it was, so the passenger can still pick another place for the
  // same stop.
  expect(booking.purpose.for).toBe('stop');
});

test('a search for anything else ends the editing of a stop', () => {
  openStopAddress(0);
  openDest('pickup');
  expect([applyBookingStop(stop('късна')), addresses()]).toEqual([false, ['първа', 'втора']]);
});

test('a removed stop gives its number to the next one and asks for a new price', () => {
  document.querySelector<HTMLElement>('[data-remove-stop="0"]')?.click();
  expect(rows().map(row => row.getAttribute('aria-label'))).toEqual(['Редактирай спирка 1: втора']);
  expect(quote.gotoOptions).toHaveBeenCalledOnce();
});

test('unchanged rows survive a new quote, and an address stays text', () => {
  const [first] = rows();
  renderStopsChips();
  // The same element, not merely an equal one: equal addresses skip the rewriting of innerHTML,
  // which would drop the focus.
  expect(rows()[0]).toBe(first);
  // The leading quote and bracket would end the aria-label and its tag if the address were not
  // escaped there as well as in the visible text.
  booking.stops = [stop('"><img src=x onerror=alert(1)>')];
  renderStopsChips();
  expect([document.querySelector('#stops-chips img'), rows()[0]?.querySelector('b')?.textContent]).toEqual([
    null,
    '"><img src=x onerror=alert(1)>',
  ]);
});
