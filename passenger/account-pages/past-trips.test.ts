// @vitest-environment happy-dom

import {afterEach, beforeAll, beforeEach, expect, test, vi} from 'vitest';
import {openHistory} from '../app/account/pages.ts';
import {forgetRides, keepRide, ratingRide} from '../app/ride/known-rides.ts';
import {ride} from '../app/ride/ride.fixture.ts';
import {go} from '../app/screen-table.ts';
import {openShell, settled} from '../app/shell.fixture.ts';
import {booking, shell} from '../app/state.ts';
import {visibleScreen} from '../page/library.ts';
import './index.ts';

/**
 * One shell serves all tests, so what they leave behind has to be reset before each.
 */
let server: ReturnType<typeof openShell>;
const list = () => document.getElementById('history-list') as HTMLElement;
const trips = () => [...list().querySelectorAll<HTMLElement>('.past-trip')];
/**
 * A trip that isn't there gives an empty list, not an error.
 */
const buttons = (at: number) => [...(trips()[at]?.querySelectorAll('button') ?? [])];
/**
 * Looks only in the first trip and does nothing if the button is missing, so a test must check the
 * effect of the press.
 */
const press = (name: string) =>
  buttons(0)
    .find(({textContent}) => textContent?.trim() === name)
    ?.click();

/**
 * Opening isn't awaited, since the request it makes is answered only by the last line. The pause
 * in between lets that request go out.
 */
async function open(rides: object[]) {
  void openHistory();
  await settled();
  await server.request('/api/rides').answer(rides);
}

beforeAll(() => {
  server = openShell('s-menu');
});

// A ride kept by an earlier test would block ordering again, so known rides are forgotten. The
// replaced `go` functions keep the tests on the page and count calls.
beforeEach(() => {
  server.show('s-menu');
  forgetRides();
  vi.spyOn(go, 'options').mockResolvedValue();
  vi.spyOn(go, 'anew').mockReturnValue();
});

// Done here so that real timers return even if the test that fakes them fails midway.
afterEach(() => vi.useRealTimers());

const at = (requested_at: string) => ({times: {requested_at}});
/**
 * Uses `DONE` from below, which works because it is called only inside tests, after the module has
 * loaded. All these trips share one day.
 */
const ridden = (count: number) =>
  Array.from({length: count}, (_, id) => ride({...DONE, ...at('2026-06-02T20:30:00Z'), id: `r${id}`}));
const DONE = {status: 'completed', price: {final: 4.2, currency: 'EUR'}} as const;

test('years of trips follow the first screen of them, and stop when the passenger leaves', async () => {
  const idle: (() => void)[] = [];
  // Collects idle work instead of running it, so the test decides when the rest of the list is
  // drawn.
  vi.stubGlobal('requestIdleCallback', (work: () => void) => idle.push(work));
  await open(ridden(100));
  const first = trips().length;
  expect(first).toBeLessThan(50);
  // A for-of loop over an array also reaches items pushed while it runs, so work that queues more
  // work is followed to the end.
  for (const work of idle) work(); // each adds the next
  expect(trips().map(({dataset}) => dataset['ride'])).toEqual(Array.from({length: 100}, (_, id) => `r${id}`));
  // Later portions must continue under the day's heading and not repeat it.
  expect(list().querySelectorAll('h2')).toHaveLength(1);

  // Drops the finished work, so that only what the second opening queues is run after leaving.
  idle.length = 0;
  await open(ridden(100));
  server.show('s-menu');
  for (const work of idle) work();
  expect(trips()).toHaveLength(first);
  vi.unstubAllGlobals();
});

test('trips stand under their day in the city, in the order in which the server tells them', async () => {
  await open([
    ride({...DONE, ...at('2026-06-02T20:30:00Z'), id: 'a'}),
    ride({...DONE, ...at('2026-06-01T21:30:00Z'), id: 'b'}), // half past midnight in Plovdiv
    ride({...DONE, ...at('2026-06-01T08:05:00Z'), id: 'c'}),
    ride({...DONE, ...at(''), id: 'd'}),
  ]);
  const lines = [...list().querySelectorAll('h2, time')].map(({textContent}) => textContent);
  // Summer time in Plovdiv is three hours ahead of UTC: 20:30 on 2 June becomes 23:30, and 21:30
  // on 1 June becomes 00:30 on 2 June, so the first two trips share a heading. 08:05 becomes 11:05
  // on 1 June. An empty time gets its own heading and a dash.
  expect(lines).toEqual([
    expect.stringMatching(/^вторник, 2 юни 2026/),
    '23:30',
    '00:30',
    expect.stringMatching(/^понеделник, 1 юни/),
    '11:05',
    'Без дата',
    '—',
  ]);
});

test('each trip says what became of it and offers what can still be done', async () => {
  await open([
    ride({...DONE, id: 'rated', passenger_rating: {score: 4}}),
    ride({...DONE, id: 'free', price: {final: null}}),
    ride({id: 'off', status: 'cancelled'}),
    ride({id: 'planned', status: 'searching', scheduled_pending: true, scheduled_for: '2026-06-03T05:00:00Z'}),
  ]);
  const said = trips().map((trip, i) => [
    trip.querySelector('.past-trip-head > span')?.textContent,
    trip.querySelector('strong')?.textContent ?? null,
    buttons(i).map(({textContent}) => textContent?.trim()),
  ]);
  // A null final price leaves out the price but not the receipt. A given score replaces the offer
  // to rate. The cancelled trip can only be reported, and the planned one offers nothing, though
  // its status is searching.
  expect(said).toEqual([
    ['Приключен', 'По таксиметровия апарат 4,20 €', ['Поръчай пак', 'Разписка', 'Оценка 4/5', 'Сигнал']],
    ['Приключен', null, ['Поръчай пак', 'Разписка', 'Оцени', 'Сигнал']],
    ['Отменен', null, ['Сигнал']],
    ['Планирано', null, []],
  ]);
});

test('the same trip can be ordered again, as a copy, but not during another one', async () => {
  const stop = {lat: 42.13, lng: 24.75, address: 'бул. „Руски“ 54'};
  const past = ride({...DONE, stops: [stop]});
  await open([past]);
  press('Поръчай пак');
  expect(booking).toMatchObject({pickup: past.pickup, dropoff: past.dropoff, stops: [stop], pickupConfirmed: true});
  expect(go.options).toHaveBeenCalledOnce();
  // The match above compares values; this compares identity. A shared stop would let changes to
  // the new booking alter the history.
  expect(booking.stops[0]).not.toBe(shell.historyCache[0]?.stops?.[0]);

  // The list was drawn before this ride, so its button is still enabled and the press itself must
  // check for a live ride. Only reopening draws it disabled.
  keepRide(ride({id: 'live', status: 'assigned'}));
  press('Поръчай пак'); // offered before the other ride began
  await open([past]);
  expect(buttons(0)[0]?.disabled).toBe(true);
  press('Поръчай пак');
  // Still the one call from the first press, so neither later press ordered anything.
  expect(go.options).toHaveBeenCalledOnce();
});

test('a past trip is rated on the finish screen', async () => {
  await open([ride({...DONE, id: 'r7'})]);
  press('Оцени');
  expect([visibleScreen(), ratingRide?.id]).toEqual(['s-rate', 'r7']);
});

test('a quick answer shows no waiting, a slow one does, and a failed one offers to try again', async () => {
  // Must come before opening, or the delay before the waiting text would run on the real clock.
  vi.useFakeTimers();
  void openHistory();
  await settled();
  // Before the delay ends the list is empty and only marked as busy.
  expect([list().childElementCount, list().ariaBusy]).toEqual([0, 'true']);
  vi.advanceTimersByTime(300);
  expect(list().textContent).toContain('Зареждаме курсовете…');
  await server.request('/api/rides').refuse(new Error('<b>Няма връзка.</b>'));
  // The tags appear as text, which shows that the error's message isn't inserted as HTML.
  expect(list().querySelector('p')?.textContent).toBe('<b>Няма връзка.</b>');
  document.getElementById('history-retry')?.click();
  await server.request('/api/rides').answer([]);
  // Runs past the delay once more, to show that no late waiting text replaces the answer.
  vi.advanceTimersByTime(300);
  expect(list().textContent).toContain('Още няма пътувания');
});

test('an answer for a page that was left or opened anew changes nothing', async () => {
  void openHistory();
  await settled();
  // Held back while a second opening is answered with no trips; its late answer must not fill the
  // newer list.
  const first = server.request('/api/rides');
  await open([]);
  await first.answer([ride(DONE)]);
  expect(trips()).toEqual([]);

  void openHistory();
  await settled();
  // Here the page is left before its only answer arrives.
  server.show('s-menu');
  await server.request('/api/rides').answer([ride(DONE)]);
  expect(trips()).toEqual([]);
});
