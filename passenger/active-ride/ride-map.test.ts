// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord, RideStatus} from '../../shared/records.ts';
import {announce, openRideScreen, ride, said} from './ride-screen.fixture.ts';

let screen: ReturnType<typeof openRideScreen>;
/**
 * Advances asynchronously, so that promise callbacks run between the timers; the handoffs below
 * need both.
 */
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  vi.useFakeTimers();
  screen = openRideScreen();
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

// The booking map beneath it

const handoff = () => document.getElementById('s-active')?.dataset['mapHandoff'];

// Each row plays its events through `at`, which lets time pass, and names the millisecond at which
// the ride's map must take over from the booking map.
test.each<[string, (at: (ms: number) => Promise<unknown>) => Promise<void>, number]>([
  [
    'when the taxi is framed',
    async at => {
      // 900 + 400 = 1300: framing the taxi ends the hold before the 700 ms that follow readiness
      // in the next row have run out.
      await at(900);
      screen.scene.options.onStatus?.('ready', '');
      await at(400);
      screen.scene.options.onRideFramed?.();
    },
    1300,
  ],
  [
    'a moment after the map is ready, when no taxi is to be seen',
    async at => {
      // 900 + 700 = 1600: with no word of any framing, readiness is followed by a pause of 700 ms
      // and then the reveal.
      await at(900);
      screen.scene.options.onStatus?.('ready', '');
      await at(700);
    },
    1600,
  ],
  [
    'at the latest after six seconds, when the taxi never draws',
    async at => {
      // Framing that has begun but never ends suspends the 700 ms rule, so only the limit of six
      // seconds is left to end the hold.
      screen.scene.options.onStatus?.('ready', '');
      screen.scene.options.onRideFraming?.();
      await at(6000);
    },
    6000,
  ],
  [
    'at once when something is wrong with it',
    async at => {
      // A fault with a text reveals the map from within activeStatus(), without waiting for
      // readiness or a taxi.
      await at(50);
      screen.scene.options.onStatus?.('degraded', 'Някои картови данни липсват');
    },
    50,
  ],
])('the ride’s map shows %s', async (_, go, shown) => {
  const release = vi.fn();
  expect(page.holdBookingMapForRide?.(release)).toBe(true);
  screen.show(ride());
  let elapsed = 0;
  // Time goes in steps of at most 50 ms with the hold checked before each, so a map shown too
  // early fails the row as surely as one shown too late.
  await go(async ms => {
    while (ms > 0) {
      expect(handoff()).toBe('hold');
      const step = Math.min(50, ms);
      await pause(step);
      ms -= step;
      elapsed += step;
    }
  });
  expect([elapsed, handoff()]).toEqual([shown, 'reveal']);

  // Revealing and releasing are two steps: the booking map is let go only once another 700 ms have
  // passed, and then exactly once.
  expect(release).not.toHaveBeenCalled();
  await pause(700);
  expect(release).toHaveBeenCalledOnce();
  expect(handoff()).toBeUndefined();
});

test('the booking map is not asked for once the ride’s own is there or has failed, and not released when the passenger leaves', async () => {
  const release = vi.fn();
  page.holdBookingMapForRide?.(release);
  screen.show(ride());
  // Leaving the view cancels the handoff. Ten seconds outlast both the six-second limit and the
  // 700 ms after it, so a forgotten timer would call release here.
  page.suspendActiveRideView?.();
  await pause(10_000);
  expect(release).not.toHaveBeenCalled();

  screen.show(ride());
  // The last status decides: a ready map refuses the hold, one that loads again accepts it, and a
  // failed one refuses it.
  for (const [status, text] of [
    ['ready', ''],
    ['loading', 'Зареждаме Пловдив'],
    ['error', 'Картата не се зареди.'],
  ] as const) {
    screen.scene.options.onStatus?.(status, text);
    expect(page.holdBookingMapForRide?.(release)).toBe(status === 'loading');
  }
});

// Feeding it

const STOP = {lat: 42.1439, lng: 24.7499, offset_m: 38, road_name: 'бул. „Руски“'};

test('the place where the car stops is told again for every new assignment and address, and for nothing else', () => {
  // With a stop apart from the pickup, setRide() gets the stop as its pickup, while setPoints()
  // marks where the passenger waits.
  const stops = ride({vehicle_pickup: STOP});
  screen.show(stops);
  expect(screen.called('setRide')[0]).toEqual([
    expect.objectContaining({pickup: expect.objectContaining({lat: STOP.lat})}),
  ]);
  expect(screen.called('setPoints')).toEqual([[[expect.objectContaining({label: 'Място на вземане'})]]]);
  expect(screen.called('setTarget')).toEqual([[expect.anything(), {kind: 'pickup', label: 'Спиране'}]]);

  // The record's version is no part of the key that markMeetingPoint() compares, so a newer record
  // alone tells nothing again.
  screen.show({...stops, version: 4});
  expect(screen.called('setTarget')).toHaveLength(1);
  // Each change differs from the one before in a single part of the key: the driver, the time of
  // assignment, then the address version.
  const changes: Partial<RideRecord>[] = [
    {driver: {id: 'd2'}},
    {driver: {id: 'd2'}, times: {requested_at: '', assigned_at: '2026-06-01T09:09:00.000Z'}},
    {driver: {id: 'd2'}, times: {requested_at: '', assigned_at: '2026-06-01T09:09:00.000Z'}, address_version: 2},
  ];
  // The first show made one call, so after the change at index 0 there must be two, and after
  // index 2 four.
  for (const [told, change] of changes.entries()) {
    screen.show({...stops, ...change});
    expect(screen.called('setTarget')).toHaveLength(told + 2);
  }
  // A ride under way has no stop, so the marks are cleared with an empty list. The key is then
  // empty as well, and the second record adds no call; slice(4) skips the four calls made before.
  screen.show({...stops, status: 'in_progress'});
  screen.show({...stops, status: 'in_progress', version: 9});
  expect(screen.called('setPoints').slice(4)).toEqual([[[]]]);
});

test('one map serves the ride from its first record to its end', () => {
  screen.show(ride());
  screen.show(ride({status: 'waiting', version: 4}));
  page.suspendActiveRideView?.();
  screen.show(ride({status: 'in_progress', version: 5}));
  expect(screen.scenes).toHaveLength(1);

  // From here until retirement the map is held, and updateActiveSceneCoverage() passes no cover on
  // to it.
  expect(page.freezeActiveRideMap?.()).toBe(true);
  const before = screen.called('setCovered').length;
  announce('passenger-overlay-visibility', true);
  expect(screen.called('setCovered')).toHaveLength(before); // the last picture stays as it is
  announce('passenger-overlay-visibility', false);
  page.retireActiveRideMap?.();
  expect(screen.called('destroy')).toHaveLength(1);
  expect(page.activeScene).toBeNull();
});

test('a ride that ends while its map waits for the panel gets none', () => {
  let start = () => {};
  vi.stubGlobal('PassengerJourneyMotion', {
    deferRideScene(work: () => void) {
      start = work;
      return true;
    },
  });
  screen.show(ride());
  // Null says that there is no ride. With undefined, syncActiveScene() would fall back on the ride
  // it was given and make the map after all.
  Object.assign(globalThis, {currentRide: null});
  start();
  expect(screen.scenes).toHaveLength(0);
});

test('the way of the car is asked for while the panel rises, once', async () => {
  let start = () => {};
  vi.stubGlobal('PassengerJourneyMotion', {
    deferRideScene(work: () => void) {
      start = work;
      return true;
    },
  });
  const path = '/api/rides/r%2F1/navigation';
  // The slash in the id shows that it is encoded in the path. The request goes out although the
  // map's start is still held back in `start`.
  screen.show(ride({id: 'r/1'}));
  expect(screen.request.mock.calls).toEqual([[path]]);
  start();
  const {request} = screen.scene.options;
  // Four seconds are within the ten for which the early answer may be used.
  await pause(4000);
  // A POST to the same path goes through as the second request and leaves the early answer where
  // it is. The first plain request then takes that answer, so the count stays at two; the next
  // finds it spent and makes three.
  await request?.(path, {method: 'POST'});
  expect(screen.request).toHaveBeenCalledTimes(2);
  await request?.(path);
  expect(screen.request).toHaveBeenCalledTimes(2);
  await request?.(path);
  expect(screen.request).toHaveBeenCalledTimes(3);
});

test('a map that failed is asked to start again, and stays the ride’s one map', () => {
  screen.show(ride());
  screen.scene.options.onStatus?.('error', 'Картата не се зареди. Опитай отново.');
  expect(said('active-map-retry')).toBe('Опитай отново');
  document.getElementById('active-map-retry')?.click();
  // The button calls retry() on the map that failed and does not build a second one.
  expect([screen.scenes.length, screen.called('retry').length]).toEqual([1, 1]);
});

test('a device without the drawn map hears nothing of it once the flat one has its streets', () => {
  screen.show(ride());
  let speaks = () => {};
  // Keeps the flat map's callback, so that the test decides when its streets are there.
  screen.scene.answers.getFlatMap = () => ({
    once(_: string, work: () => void) {
      speaks = work;
    },
  });
  screen.scene.options.onStatus?.('error', 'Картата не се зареди. Опитай отново.');
  // Falling back does not clear the error by itself; that happens when the callback runs and
  // reports the map as ready.
  screen.scene.options.onDisplayMode?.('2d', {fallback: true});
  expect(said('active-map-status')).toContain('Картата не се зареди.');
  speaks();
  expect(said('active-map-retry')).toBeNull();
});

// What lies over it

test('nothing is drawn beneath a cover, and all of them must go', () => {
  screen.show(ride());
  const covered = () => screen.called('setCovered').at(-1);
  announce('passenger-inspection-visibility', true);
  announce('passenger-overlay-visibility', true);
  // One of two covers goes and the map stays covered, since any single flag is enough to cover it.
  announce('passenger-inspection-visibility', false);
  expect(covered()).toEqual([true]);
  announce('passenger-overlay-visibility', false);
  expect(covered()).toEqual([false]);
});

// The rows stand on both sides of the limits: 120 seconds prepare the window and 121 do not, 599
// metres do and 601 do not. A car that already waits prepares nothing, however short its estimate.
test.each<[{eta?: number; metres?: number; status?: RideStatus}, boolean]>([
  [{eta: 120}, true],
  [{eta: 121}, false],
  [{metres: 599}, true],
  [{metres: 601}, false],
  [{eta: 60, status: 'waiting'}, false],
])('a car at %j lets the boarding window prepare itself: %s', ({eta, metres, status = 'assigned'}, prepares) => {
  const prefetch = vi.fn();
  vi.stubGlobal('OstrelBoarding', {prefetch, setRide() {}, suspend() {}, state: () => ({covered: false})});
  const {pickup} = screen.show(ride({status}));
  if (eta) screen.scene.options.onEta?.(eta, Date.now(), true);
  // Puts the car due north of the pickup: a degree of latitude is about 111,320 metres, so 599
  // metres are some 0.0054 degrees.
  if (metres) page.activeRidePosition?.({ride_id: 'r1', ts: '', lat: pickup.lat + metres / 111_320, lng: pickup.lng});
  expect(prefetch.mock.calls.length > 0).toBe(prepares);
});

test('the boarding window leaves a weak line to the map until that has its city, or the car is almost there', () => {
  // The copy inherits from the real navigator and overrides the connection alone.
  vi.stubGlobal('navigator', Object.assign(Object.create(navigator), {connection: {downlink: 0.4}}));
  const prefetch = vi.fn();
  vi.stubGlobal('OstrelBoarding', {prefetch, setRide() {}, suspend() {}, state: () => ({covered: false})});
  const waits = () => page.activeMapComesFirst?.();
  screen.show(ride());
  // 90 seconds are close enough to ask the window to prepare, but the map still comes first. When
  // the map is ready the window is asked once more, which makes the second call.
  screen.scene.options.onEta?.(90, Date.now(), true);
  expect([waits(), prefetch.mock.calls.length]).toEqual([true, 1]);
  screen.scene.options.onStatus?.('ready', '');
  expect([waits(), prefetch.mock.calls.length]).toEqual([false, 2]);

  screen.scene.options.onStatus?.('loading', 'Зареждаме Пловдив');
  expect(waits()).toBe(true);
  // At 30 seconds the map loses its precedence even though it is loading again.
  screen.scene.options.onEta?.(30, Date.now(), true);
  expect(waits()).toBe(false);
});

// Setting off

const ASK = {identity: 'one', rideId: 'r1'};
const anchor = {x: 195, y: 400};

/**
 * Begins with a waiting ride beneath the open boarding window. The map has to be covered at this
 * point, or its uncovering during the handoff would prove nothing.
 */
async function board() {
  screen.show(ride({status: 'waiting'}));
  announce('passenger-boarding-visibility', true);
  expect(screen.called('setCovered').at(-1)).toEqual([true]);
}

test('the map draws under the boarding window and takes the view over once its car is there', async () => {
  await board();
  // The answers below are functions that read these two variables at each call, so the map can
  // move on while prepare() is waiting.
  let readiness = 'pending';
  let drawn: object | null = null;
  Object.assign(screen.scene.answers, {
    departureReadiness: () => readiness,
    prepareDepartureHandoff: () => drawn,
    revealDepartureHandoff: true,
  });
  const answer = page.OstrelBoardingMap?.prepare(ASK);
  await pause(100);
  // Once the handoff is being prepared, the boarding window no longer counts as a cover, and the
  // map can draw beneath it.
  expect(screen.called('setCovered').at(-1)).toEqual([false]);
  readiness = 'ready';
  await pause(100);
  // Readiness alone does not settle the answer; it also takes the anchor, which is null until
  // here.
  drawn = anchor;
  await pause(50);
  await expect(answer).resolves.toEqual({ready: true, durationMs: 1100, anchor});

  // Reveal and cancel ignore a foreign identity. A cancel without one applies to whatever handoff
  // there is, and after it even the right identity reveals nothing.
  expect(page.OstrelBoardingMap?.reveal({identity: 'other'})).toBe(false);
  expect(page.OstrelBoardingMap?.reveal({identity: 'one'})).toBe(true);
  page.OstrelBoardingMap?.cancel({identity: 'other'});
  expect(screen.called('cancelDepartureHandoff')).toHaveLength(0);
  page.OstrelBoardingMap?.cancel();
  expect(screen.called('cancelDepartureHandoff')).toHaveLength(1);
  expect(page.OstrelBoardingMap?.reveal({identity: 'one'})).toBe(false);
  announce('passenger-boarding-visibility', false);
});

// The number is how long the answer may take: a map that stays pending is given up within 2400 ms,
// the other three cases within 50.
test.each<[string, () => void, number]>([
  ['is not ready in time', () => {}, 2400],
  ['can’t', () => Object.assign(screen.scene.answers, {departureReadiness: 'unavailable'}), 50],
  ['is gone', () => page.retireActiveRideMap?.(), 50],
  ['was overtaken by a cancel', () => page.OstrelBoardingMap?.cancel(ASK), 50],
])('the boarding window dissolves when the map %s', async (_, happens, limit) => {
  await board();
  screen.scene.answers.departureReadiness = 'pending';
  const answer = page.OstrelBoardingMap?.prepare(ASK);
  // Lets the preparation start, so that what happens next meets it half way.
  await pause(1);
  happens();
  await pause(limit);
  // No timer advances any more, so an answer that was still open here would never settle and the
  // test would time out.
  await expect(answer).resolves.toEqual({ready: false, fallback: 'dissolve'});
  announce('passenger-boarding-visibility', false);
});
