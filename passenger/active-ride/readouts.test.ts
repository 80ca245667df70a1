// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import type {NavigationCue} from '../active/types.ts';
import {announce, openRideScreen, ride, said} from './ride-screen.fixture.ts';

let screen: ReturnType<typeof openRideScreen>;

beforeEach(() => {
  // The clock is set before the screen opens and from then on moves only when a test advances it,
  // so the expected times below count from this moment.
  vi.useFakeTimers({now: Date.parse('2026-06-01T09:10:00.000Z')}); // 12:10 in the city
  screen = openRideScreen();
});

afterEach(() => {
  vi.useRealTimers();
});

/**
 * Reports an arrival as the map would: the seconds left, the moment this was reckoned (five
 * seconds ago unless told otherwise) and whether it is approximate. Without seconds there is no
 * moment either.
 */
const estimate = (seconds: number | null, age = 5000, approximate = true) =>
  screen.scene.options.onEta?.(seconds, seconds === null ? null : Date.now() - age, approximate);

/**
 * Keeps two kinds of nothing apart: a hidden line gives undefined, because said() returns null and
 * the chain stops there, while a visible line without text gives ''.
 */
const arrival = () => said('active-arrive-line')?.replaceAll('\u00A0', '').trim();

test('the arrival is told in minutes and on the city’s clock, and only while it is known', () => {
  screen.show(ride());
  expect([arrival(), said('act-eta')]).toEqual(['', 'Обновяваме…']);
  // Thirty seconds are told as one whole minute, yet the clock still reads 12:10, as 12:10:30 has
  // not reached the next minute.
  estimate(30);
  expect(arrival()).toBe('≈ 1 мин 12:10');
  estimate(240, 5000, false);
  expect(arrival()).toBe('4 мин 12:14');
  // The same four minutes, reckoned a whole minute ago, count as unknown and empty the line.
  estimate(240, 60_000);
  expect(arrival()).toBe('');

  // A fresh estimate comes first, so that there is something to lose when the status changes.
  estimate(240);
  screen.show(ride({status: 'waiting', version: 4}));
  expect([arrival(), said('act-eta')]).toEqual([undefined, 'Автомобилът те чака']);
  screen.show(ride({status: 'in_progress', version: 5}));
  expect(said('act-eta')).toBe('Обновяваме…'); // what was left to the pickup says nothing of the trip
  estimate(600);
  expect([said('act-eta'), said('active-arrival-time')]).toEqual(['≈ 10 мин', '12:20']);
});

test('an estimate made for another driver or destination is forgotten', () => {
  screen.show(ride());
  estimate(240);
  // The driver is still the same here, so it is the new address version that has to drop the four
  // minutes.
  screen.show(ride({version: 4, address_version: 2}));
  expect(arrival()).toBe('');
  // Given anew, or the line would already be empty and the change of driver would prove nothing.
  estimate(240);
  screen.show(ride({version: 5, address_version: 2, driver: {id: 'd2'}}));
  expect(arrival()).toBe('');
});

// Waiting

const waiting = (seconds: number, minutes?: number) =>
  ride({
    status: 'waiting',
    waiting: {
      arrived_at: new Date(Date.now() - seconds * 1000).toISOString(),
      ...(minutes && {free_wait_min: minutes}),
    },
  });

test('the wait is counted while somebody looks', () => {
  // 125 seconds since the car came read 2:05 and fill 125 / 180 of the ring, about 0.69, as three
  // free minutes are 180 seconds.
  screen.show(waiting(125, 3));
  const ring = document.getElementById('active-wait-ring');
  expect(said('active-wait-timer')).toBe('Чака те от 2:05');
  expect(Number(ring?.style.getPropertyValue('--wait-progress'))).toBeCloseTo(125 / 180);
  vi.advanceTimersByTime(3000);
  expect(said('active-wait-timer')).toBe('Чака те от 2:08');

  // Covering the screen stops the count and leaves no timer pending. Uncovered three seconds later
  // it reads 2:11 and not 2:09, because the time is reckoned from the arrival and not from ticks:
  // 125 + 3 + 3 = 131 seconds.
  announce('passenger-inspection-visibility', true);
  vi.advanceTimersByTime(3000);
  expect([said('active-wait-timer'), vi.getTimerCount()]).toEqual(['Чака те от 2:08', 0]);
  announce('passenger-inspection-visibility', false);
  expect(said('active-wait-timer')).toBe('Чака те от 2:11');
});

test('a wait without its beginning or its limit shows no zero', () => {
  screen.show(ride({status: 'waiting'}));
  expect([said('active-wait-timer'), said('active-wait-ring')]).toEqual([null, null]);
  // With a beginning but no limit the time is counted, while the ring stays hidden: there is
  // nothing for it to be a share of.
  screen.show(waiting(5));
  expect([said('active-wait-timer'), said('active-wait-ring')]).toEqual(['Чака те от 0:05', null]);
});

test('a wait that ends beneath the boarding window is gone when the window is', () => {
  screen.show(waiting(125, 3));
  announce('passenger-boarding-visibility', true);
  // The ride sets off while the window covers the wait, so uncovering must not bring back the
  // count.
  screen.show(ride({status: 'in_progress', version: 5}));
  announce('passenger-boarding-visibility', false);
  expect(said('active-wait-timer')).toBeNull();
});

// The map's own words

test('a fault of the map is told before anything else, with a way out', () => {
  screen.show(ride());
  const {onStatus} = screen.scene.options;
  // Two notes stand at once and the one about the position is read, although the other came later;
  // neither offers a retry.
  onStatus?.('gps', 'Последна известна позиция');
  onStatus?.('degraded', 'Някои картови данни липсват');
  expect([said('active-map-status-text'), said('active-map-retry')]).toEqual(['Последна известна позиция', null]);
  onStatus?.('error', 'Картата не отговаря. Опитай отново.');
  expect([said('active-map-status-text'), said('active-map-retry')]).toEqual([
    'Картата не отговаря. Опитай отново.',
    'Опитай отново',
  ]);
  // This withdraws the error, and the position note kept beneath it returns. Once that goes too,
  // nothing is left, so the note on missing data has gone as well.
  onStatus?.('ready', '');
  expect([said('active-map-status-text'), said('active-map-retry')]).toEqual(['Последна известна позиция', null]);
  onStatus?.('gps', '');
  expect(said('active-map-status')).toBeNull();

  // Only the global record changes and nothing is rendered, so the status call itself has to
  // notice that the ride is completed.
  Object.assign(globalThis, {currentRide: ride({status: 'completed'})});
  onStatus?.('connection', 'Обновяването на маршрута не успя');
  expect(said('active-map-status')).toBeNull(); // the ride is over
});

test('a map that fails without a connection says that the connection is what was lost', async () => {
  screen.show(ride());
  page.activeRideConnection?.(false);
  screen.scene.options.onStatus?.('error', 'Картата не отговаря. Опитай отново.');
  expect([said('active-map-status-text'), said('active-map-retry')]).toEqual([
    'Възстановяваме връзката',
    'Опитай отново',
  ]);
  page.activeRideConnection?.(true);
  // One turn of the microtask queue passes before the text is read; the error was kept while the
  // connection was away and now shows its own words.
  await Promise.resolve();
  expect(said('active-map-status-text')).toBe('Картата не отговаря. Опитай отново.');
  screen.scene.options.onStatus?.('ready', '');
});

test('only a map that takes long says that it loads', () => {
  screen.show(ride());
  const {onStatus} = screen.scene.options;
  onStatus?.('loading', 'Зареждаме Пловдив');
  vi.advanceTimersByTime(1100);
  // The map is ready after 1100 ms, and the next pause takes the clock to 2200, past the 1200 at
  // which the second half finds the text. A timer left running would show here.
  onStatus?.('ready', '');
  vi.advanceTimersByTime(1100);
  expect(said('active-map-status')).toBeNull();

  onStatus?.('loading', 'Зареждаме Пловдив');
  vi.advanceTimersByTime(1200);
  expect(said('active-map-status-text')).toBe('Зареждаме Пловдив');
  page.retireActiveRideMap?.();
  expect(said('active-map-status')).toBeNull();
});

test('while the city of the booking map is in sight, the loading of the ride’s own is nobody’s concern', () => {
  // The hold has to begin before the ride is shown. It keeps the loading text back for five
  // seconds, where 1200 ms would do without it, and at six seconds the text appears.
  page.holdBookingMapForRide?.(() => {});
  screen.show(ride());
  screen.scene.options.onStatus?.('loading', 'Зареждаме Пловдив');
  vi.advanceTimersByTime(5000);
  expect(said('active-map-status')).toBeNull();
  vi.advanceTimersByTime(1000);
  expect(said('active-map-status-text')).toBe('Зареждаме Пловдив');
});

// The next turn

test.each<[NavigationCue | null, string | null, (string | null)[]]>([
  [{direction: 'left', distanceM: 214, remainingM: 2340}, '≈ 2,3 км', ['Следва ляв завой', '≈ 210 м']],
  [{direction: 'right', distanceM: 995, remainingM: 2340}, '≈ 2,3 км', ['Следва десен завой', '≈ 1,0 км']],
  [{direction: 'straight', distanceM: null, remainingM: 80}, '≈ 80 м', [null, null]],
  [{direction: 'left', distanceM: 20, remainingM: 79}, null, [null, null]],
  [null, null, [null, null]],
])('the cue %j says how far it is and which turn comes', (cue, remaining, turn) => {
  screen.show(ride({status: 'in_progress'}));
  // A turn is on show first, so that the rows expecting null prove that a cue clears the one
  // before it.
  screen.scene.options.onNavigation?.({direction: 'right', distanceM: 50, remainingM: 500});
  screen.scene.options.onNavigation?.(cue);
  // The rows mark the edge: 80 m left are still told, 79 m are not.
  expect(said('active-trip-distance')).toBe(remaining);
  expect([said('active-guidance-title'), said('active-guidance-distance')]).toEqual(turn);
  // The flag must be written as 'false' when no turn is told; a missing attribute would give
  // 'undefined' and fail.
  const guided = document.getElementById('s-active')?.dataset['guidance'];
  expect(guided).toBe(String(turn[0] !== null));
});
