// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../shared/page-scope.ts';
import type {FlatMap, MapSceneOptions, MobilitySceneProxy} from '../active/types.ts';
import {
  bindPosition,
  paintPassengerGps,
  stopPassengerGpsWatch,
  syncPassengerGpsWatch,
  updatePassengerGpsFix,
} from './device-position.ts';
import * as home from './home/home.ts';
import * as pickup from './home/pickup.ts';
import {bindMapControls, bindMapHost, mapFor} from './map-host.ts';
import {fakeMap, openShell, position, SESSION_CHANGES, settled, text} from './shell.fixture.ts';
import {booking, shell} from './state.ts';

// With `spy` the real functions still run but are recorded, and `beforeEach` can replace the two
// that would lead into whole screens.
vi.mock('./home/home.ts', {spy: true});
vi.mock('./home/pickup.ts', {spy: true});

// Bound once for all tests: `bindMapHost` listens on `document`, which they share, so binding
// before each test would pile up listeners.
bindPosition();
bindMapHost();

let page: ReturnType<typeof openShell>;
/** What the shell gave the map that was created last. */
let options: Partial<MapSceneOptions>;
/**
 * In order of creation, so `made[0]` is the first map of a test and `made[1]` its replacement.
 */
let made: MobilitySceneProxy[];
/**
 * Overrides for the fake maps still to be made; a test has to set them before the `mapFor` that
 * creates the map.
 */
let nextMap: Partial<MobilitySceneProxy>;

const layer = {set: vi.fn(), clear: vi.fn(), destroy: vi.fn()};
/**
 * Takes the place of `navigator.geolocation`. Nothing is reported by itself: a test calls `report`
 * or `fail`, and the size of `watches` tells how many watches are running.
 */
const device = {
  report: (_position: GeolocationPosition) => {},
  fail: (_failure: object) => {},
  watches: new Set<number>(),
  watchPosition(report: PositionCallback, fail: PositionErrorCallback) {
    // Only the callbacks of the latest watch are kept. `clearWatch` leaves them in place, so a
    // test can also deliver a report that comes too late.
    Object.assign(device, {report, fail});
    const id = Math.random();
    device.watches.add(id);
    return id;
  },
  clearWatch: (id: number) => void device.watches.delete(id),
};
const root = () => document.getElementById('mobility-map-root') as HTMLElement;
const press = (id: string) => document.getElementById(id)?.click();
const hidePage = (hidden: boolean) => {
  // An own property hides the getter that `document` inherits; `configurable` lets the next call
  // define it again.
  Object.defineProperty(document, 'hidden', {value: hidden, configurable: true});
  document.dispatchEvent(new Event('visibilitychange'));
};

beforeEach(() => {
  // The first light waits for 1500 ms, which the tests step through by hand.
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.stubGlobal('navigator', {...navigator, geolocation: device});
  vi.mocked(home.goHome).mockResolvedValue();
  vi.mocked(pickup.resumeHomePickup).mockImplementation(() => {});
  device.watches.clear();
  made = [];
  nextMap = {};
  page = openShell();
  // Called by `mapFor` when the shell has no map. Keeping the given options lets a test play the
  // map's part and call `onStatus` or `onDisplayMode` itself.
  scope.createMobilityScene = (_container, given) => {
    options = given ?? {};
    const map = fakeMap(nextMap);
    made.push(map);
    return map;
  };
  shell.passengerGpsLayer = layer;
  stopPassengerGpsWatch();
  bindMapControls();
});

afterEach(() => {
  // The overridden `hidden` would outlast its test and leave the next one on a hidden page.
  hidePage(false);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('all booking screens share one map, and the first of them adopts the preview of the start', () => {
  const preview = mapFor('map', true);
  expect(shell.passengerMapIsBootPreview).toBe(true);
  expect(mapFor('map')).toBe(preview);
  expect(shell.passengerMapIsBootPreview).toBe(false);
  // Each screen has a host of its own, so only the maps inside are compared.
  expect(mapFor('map-pin')?.map).toBe(preview?.map);
  expect(made).toHaveLength(1);
});

test('the options are flat without changing what the passenger likes', () => {
  mapFor('map');
  // Plays the map's report, which sets the mode that `mapFor('map-options')` then remembers.
  options.onDisplayMode?.('3d');
  mapFor('map-options');
  // The second call must change nothing: `displayBeforeQuote` is no longer null, so '2d' is
  // neither requested again nor remembered in place of '3d'.
  mapFor('map-options');
  const [map] = made;
  expect(map?.setDisplayMode).toHaveBeenCalledExactlyOnceWith('2d', expect.objectContaining({persist: false}));
  expect(shell.displayBeforeQuote).toBe('3d');
});

test('the city appears with its first whole picture, or after a second and a half without one', async () => {
  let rest = (_state: 'idle') => {};
  // The first picture stays pending until `rest` is called, so in the first half only the timer
  // can reveal the city.
  nextMap = {
    whenFirstIdle: () =>
      new Promise(resolve => {
        rest = resolve;
      }),
  };
  mapFor('map');
  // One millisecond short of the limit the attribute is still there; the next one completes the
  // 1500.
  await vi.advanceTimersByTimeAsync(1499);
  expect(root().hasAttribute('data-first-light')).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  expect(root().hasAttribute('data-first-light')).toBe(false);

  const firstLight = vi.fn(() => true);
  // Returning true means that the motion takes the reveal over, and the map host then leaves the
  // attribute alone.
  scope.PassengerJourneyMotion = {firstLight};
  // The first reveal took the attribute away, and without it the next map would not arm a first
  // light.
  root().setAttribute('data-first-light', '');
  shell.passengerMap = null;
  mapFor('map');
  rest('idle');
  // Goes past the 1500 ms limit to show that the timer does not reveal a second time after the
  // picture did.
  await vi.advanceTimersByTimeAsync(2000);
  expect(firstLight).toHaveBeenCalledOnce();
});

test('service areas belong to the map they were asked for', async () => {
  const areas = {type: 'FeatureCollection', features: []};
  nextMap = {ready: Promise.resolve(undefined)};
  mapFor('map');
  await settled();
  const request = page.request('/api/service-areas');
  // The first map is replaced while its request is still running, so the answer finds another map
  // in the shell and is dropped.
  shell.passengerMap = null;
  mapFor('map');
  await request.answer(areas);
  expect(made[0]?.setZones).not.toHaveBeenCalled();
  await settled();
  await page.request('/api/service-areas').answer(areas);
  expect(made[1]?.setZones).toHaveBeenCalledExactlyOnceWith(areas);
});

test('the map’s line tells the oldest trouble, and offers a retry only for a failed map', () => {
  mapFor('map');
  // Reports a status as the map would and gives back the line's words and the retry button's text,
  // with null for what is hidden.
  const say = (kind: string, words: string) => {
    options.onStatus?.(kind, words);
    return [
      text('passenger-map-status') && document.querySelector('#passenger-map-status span')?.textContent,
      text('passenger-map-retry'),
    ];
  };
  // Loading never reaches the notice, because the first screen shows it.
  expect(say('loading', 'Зарежда се')).toEqual([null, null]);
  expect(say('degraded', 'Картата е опростена.')).toEqual(['Картата е опростена.', null]);
  expect(say('satellite', 'Няма снимки.')).toEqual(['Картата е опростена.', null]);
  // The line keeps the older 'degraded' words, while the retry button depends on the error alone
  // and appears beside them.
  expect(say('error', 'Картата спря.')).toEqual(['Картата е опростена.', 'Опитай отново']);
  // 'ready' ends both the degraded state and the error but not the satellite trouble, which moves
  // up into the line and goes only with its own empty text.
  expect(say('ready', '')).toEqual(['Няма снимки.', null]);
  expect(say('satellite', '')).toEqual([null, null]);

  expect(say('error', 'Картата не се зареди.')).toEqual(['Картата не се зареди.', 'Опитай отново']);
  options.onDisplayMode?.('2d', {fallback: true});
  expect(text('passenger-map-status')).toBeNull(); // the flat map is there in its place
});

test('a failure stays to be read until the flat map in its place has streets, or says why it has none', () => {
  let speaks = () => {};
  const flatMap = {
    // Holds the listener back instead of calling it, so the flat map stays silent until the test
    // calls `speaks`.
    once(_: string, work: () => void) {
      speaks = work;
    },
  };
  nextMap = {getFlatMap: () => flatMap as unknown as FlatMap};
  mapFor('map');
  options.onStatus?.('error', 'Картата не се зареди.');
  options.onDisplayMode?.('2d', {fallback: true});
  expect(text('passenger-map-status')).toContain('Картата не се зареди.');
  speaks();
  expect(text('passenger-map-status')).toBeNull();
});

test('a map whose first try failed gets its areas and offers its photographs with the one that succeeds', async () => {
  const satellite = document.getElementById('passenger-map-satellite') as HTMLElement;
  let start = () => {};
  // Stays open through the failed first try and is resolved after the retry; button and areas both
  // wait for `whenStarted`.
  const started = new Promise<undefined>(resolve => {
    start = () => resolve(undefined);
  });
  nextMap = {whenStarted: () => started, hasSatellite: () => true};
  mapFor('map');
  await settled();
  expect([satellite.hidden, page.requests.length]).toEqual([true, 0]);

  press('passenger-map-retry');
  // The same map is asked to try again, so the work already waiting for its start still applies.
  expect(made[0]?.retry).toHaveBeenCalledOnce();
  start();
  await settled();
  expect(satellite.hidden).toBe(false);
  expect(page.request('/api/service-areas')).toBeDefined();
});

test('the view picker offers the other view and says what it does', () => {
  mapFor('map');
  const toggle = document.getElementById('passenger-map-toggle') as HTMLElement;
  options.onDisplayMode?.('3d');
  expect([toggle.textContent, toggle.title]).toEqual(['2D', 'Премини към 2D карта']);
  toggle.click();
  // The shell was told '3d', so the other mode is '2d'.
  expect(made[0]?.setDisplayMode).toHaveBeenCalledWith('2d', {chunked: true});
  options.onDisplayMode?.('2d', {fallback: true});
  // A fallback changes only the title; the button goes on offering 3D, so that it can be tried
  // again.
  expect([toggle.textContent, toggle.title]).toEqual(['3D', '3D режимът е недостъпен. Можеш да опиташ отново.']);

  const satellite = document.getElementById('passenger-map-satellite') as HTMLElement;
  options.onSatelliteChange?.(true, 'Снимки от 2024 г.');
  expect(satellite.getAttribute('aria-description')).toBe('Снимки от 2024 г.');
  // The report above set `aria-pressed` to "true", so this press asks for false.
  satellite.click();
  expect(made[0]?.setSatellite).toHaveBeenCalledWith(false);
  // The label is given again on purpose: with the photographs off it must not become a
  // description.
  options.onSatelliteChange?.(false, 'Снимки от 2024 г.');
  expect([satellite.title, satellite.hasAttribute('aria-description')]).toEqual(['Сателитна карта в 2D', false]);
});

test.each([true, false])('photographs are offered only on a map that has them (%s)', async has => {
  const satellite = document.getElementById('passenger-map-satellite') as HTMLElement;
  expect(satellite.hidden).toBe(true);
  nextMap = {ready: Promise.resolve(undefined), hasSatellite: () => has};
  mapFor('map');
  await settled();
  expect(satellite.hidden).toBe(!has);
});

test('an older, vague or untimely position never replaces the kept one', () => {
  expect(updatePassengerGpsFix(position(10, {age: 1000}))?.accuracy).toBe(10);
  // More accurate than the kept position, 5 against 10, but a second older, so it is refused.
  expect(updatePassengerGpsFix(position(5, {age: 2000}))).toBeNull();
  expect(updatePassengerGpsFix(position(201))).toBeNull();
  // A negative age puts the reading ahead of the clock, and its good accuracy does not help it.
  expect(updatePassengerGpsFix(position(5, {age: -6000}))).toBeNull();
  expect(shell.pickupGpsFix?.accuracy).toBe(10);
});

test('the device is watched on map screens of a visible page only', () => {
  // Being on a map screen is not enough; no watch starts before the position has been enabled.
  syncPassengerGpsWatch();
  expect(device.watches.size).toBe(0);
  shell.passengerGpsEnabled = true;
  for (const [screen, watches] of [
    ['s-home', 1],
    ['s-pin', 1],
    ['s-active', 1],
    ['s-menu', 0],
    ['s-rate', 0],
    ['s-home', 1],
  ] as const) {
    // The rows run on one shell without a reset, so the last one shows that a watch starts again
    // after screens that had none.
    page.show(screen);
    syncPassengerGpsWatch();
    expect([screen, device.watches.size]).toEqual([screen, watches]);
  }
  device.report(position(10));
  expect(layer.set).toHaveBeenCalledWith(shell.pickupGpsFix);

  hidePage(true);
  expect([device.watches.size, shell.pickupGpsFix]).toEqual([0, null]);
  // The watch comes back through the visibility event alone, without a sync by the test.
  hidePage(false);
  expect(device.watches.size).toBe(1);
});

test('a refusal silences the position until it is asked for again', () => {
  shell.passengerGpsEnabled = true;
  syncPassengerGpsWatch();
  device.report(position(10));
  // Code 3 is a timeout, after which the watch goes on; only the code equal to `PERMISSION_DENIED`
  // ends it and drops the fix.
  device.fail({code: 3, PERMISSION_DENIED: 1});
  expect(device.watches.size).toBe(1);
  device.fail({code: 1, PERMISSION_DENIED: 1});
  expect([device.watches.size, shell.pickupGpsFix]).toEqual([0, null]);
  // A plain sync, as a change of screen would cause, must not bring the watch back after a
  // refusal.
  syncPassengerGpsWatch();
  expect(device.watches.size).toBe(0);
});

test.each(SESSION_CHANGES)('after %s the old session’s watch shows no position', (_, change) => {
  shell.passengerGpsEnabled = true;
  syncPassengerGpsWatch();
  // The session changes while the watch runs, so the report that follows reaches a callback
  // belonging to the old one.
  change(page.session);
  device.report(position(10));
  expect(shell.pickupGpsFix).toBeNull();
  syncPassengerGpsWatch();
  expect(device.watches.size).toBe(0);
});

test('the dot leaves the map with the screens that show one', () => {
  updatePassengerGpsFix(position(10));
  paintPassengerGps('s-home');
  expect(layer.set).toHaveBeenCalledOnce();
  paintPassengerGps('s-history');
  expect(layer.clear).toHaveBeenCalledOnce();
});

test('on the map of a trip the dot only shows away from the pickup', () => {
  updatePassengerGpsFix(position(10));
  const {latitude: lat, longitude: lng} = position(10).coords;
  for (const [north, drawn] of [
    [0, 0],
    [0.001, 1],
  ] as const) {
    // A shift of 0.001 degrees of latitude is about 111 metres, enough for the dot to be drawn;
    // with no shift it would lie on the pickup itself.
    booking.pickup = {lat: lat + north, lng, address: 'ул. „Железарска“ 12'};
    paintPassengerGps('s-options');
    // The calls add up over both rounds: none after the first, one after the second.
    expect(layer.set).toHaveBeenCalledTimes(drawn);
  }
});
