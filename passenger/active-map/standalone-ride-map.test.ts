// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import type {DriverPosition, NavigationSnapshot, RideRecord} from '../../shared/records.ts';
import type {FakeMap} from '../active/map-scene/renderer.fixture.ts';
import type {StandaloneRideMapOptions} from './standalone-ride-map.ts';

/**
 * Fills up over the whole run and is not emptied between tests, so a test takes the newest map
 * with `at(-1)` and compares lengths with an earlier count.
 */
const maps: FakeMap[] = [];
vi.mock('maplibre-gl', async () => {
  const {FakeMap, Marker} = await import('../active/map-scene/renderer.fixture.ts');
  class CityMap extends FakeMap {
    constructor() {
      super();
      maps.push(this);
    }
    addControl() {}
    /**
     * One feature is enough for `hasGeography`, so a loaded fake map counts as showing the city.
     */
    queryRenderedFeatures = () => [{}];
    removeLayer = (id: string) => void this.layers.delete(id);
    setLayoutProperty = vi.fn();
    override addLayer = vi.fn(({id}: {id: string}) => void this.layers.add(id));
  }
  return {Map: CityMap, Marker, AttributionControl: class {}};
});
/**
 * Keeps the callback that the scene hands to the layer, so a test decides when the car model has
 * loaded.
 */
const car: {ready?: () => void} = {};
vi.mock('./car-layer.ts', () => ({
  carLayer(_pose: unknown, ready: () => void) {
    car.ready = ready;
    return {id: 'vehicle-3d'};
  },
}));
/**
 * Loaded down here, when `maps` and `car` exist and both mocks are registered.
 */
const {StandaloneRideMap} = await import('./standalone-ride-map.ts');

const NOW = Date.parse('2026-05-04T10:00:00Z');
/**
 * The longitude is the same everywhere, so a place can be told by its latitude alone.
 */
const place = (lat: number) => ({lat, lng: 24.75});
/**
 * The slash in the id is there to show that the path is encoded: the request must ask for `r%2F1`.
 */
const RIDE = {id: 'r/1', status: 'assigned', driver: {id: 'd1'}, pickup: place(42.15), dropoff: place(42.16)};
const ride = (changes: object = {}) => ({...RIDE, ...changes}) as unknown as RideRecord;
/**
 * A fix dated `ms` from NOW; a negative number lies in the past.
 */
const fix = (ms: number, lat: number, more: Partial<DriverPosition> = {}): DriverPosition => ({
  ride_id: RIDE.id,
  ...place(lat),
  ts: new Date(NOW + ms).toISOString(),
  ...more,
});

beforeEach(() => {
  vi.useFakeTimers({now: NOW});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  localStorage.clear();
  // `isVisible` looks for this element and its class. Without them a fix would make the car jump
  // instead of glide.
  document.body.innerHTML = '<div id="s-active" class="visible"></div>';
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Builds a scene with a loaded map and a ride already set. `answer` serves the requests other than
 * the one for the config, and `options` can replace any callback, `request` included.
 */
async function opened(answer: () => unknown = () => ({}), options: Partial<StandaloneRideMapOptions> = {}) {
  const told = new Map<string, string>();
  const onEta = vi.fn();
  const onQuality = vi.fn();
  const request = vi.fn(async (path: string) =>
    path === '/api/public/config' ? {active_ride_map: {vector_url: '/city.json'}} : answer(),
  );
  const scene = new StandaloneRideMap({
    container: document.createElement('div'),
    request,
    onStatus: (kind, text) => void told.set(kind, text),
    onEta,
    onQuality,
    ...options,
  });
  // Lets the config promise settle, because the map is built after it and could not fire `load`
  // before.
  await vi.advanceTimersByTimeAsync(0);
  const map = maps.at(-1) as FakeMap;
  map.fire('load');
  scene.setRide(ride());
  await vi.advanceTimersByTimeAsync(0);
  // The latitude the camera last jumped to. While the scene follows the car, this is where the car
  // is drawn.
  const at = () => map.jumpTo.mock.lastCall?.[0].center[1];
  return {scene, map, told, onEta, onQuality, request, at};
}

test('the car glides to a near fix and jumps after a long gap', async () => {
  const {scene, map, at} = await opened();
  scene.position(fix(-9000, 42.1, {heading: 70}));
  expect(at()).toBe(42.1);
  // This fix is 200 ms younger than the last, which is raised to the least glide of 300 ms: after
  // 150 ms the car is on its way, after 350 ms it has arrived.
  scene.position(fix(-8800, 42.2));
  await vi.advanceTimersByTimeAsync(150);
  expect(at()).toBeGreaterThan(42.1);
  expect(at()).toBeLessThan(42.2);
  await vi.advanceTimersByTimeAsync(200);
  expect(at()).toBe(42.2);
  // A gap of 4000 ms is above the 2500 ms limit, so the car is there without a timer. The fix
  // brings no heading, and the 70 of the first one stays.
  scene.position(fix(-4800, 42.3));
  expect(at()).toBe(42.3);
  expect(map.jumpTo.mock.lastCall?.[0].bearing).toBe(70);
});

test.each([
  ['of another ride', fix(0, 42.3, {ride_id: 'r2'})],
  ['that is no newer', fix(-1000, 42.3)],
  ['from more than half a minute ahead', fix(31_000, 42.3)],
  ['without a time', fix(0, 42.3, {ts: 'soon'})],
  ['without a place', fix(0, Number.NaN)],
])('a fix %s is refused, and the next one still counts', async (_, refused) => {
  const {scene, at} = await opened();
  scene.position(fix(-1000, 42.1));
  scene.position(refused);
  // Long enough for a wrongly accepted fix to finish its glide and show up in `at`.
  await vi.advanceTimersByTimeAsync(3000);
  expect(at()).toBe(42.1);
  // Dated 3000 ms after the accepted fix, so it jumps and can be checked at once. Had the refused
  // fix moved the last time forward, this one could be turned away.
  scene.position(fix(2000, 42.2));
  expect(at()).toBe(42.2);
});

test('an old position says so and promises no arrival', async () => {
  const {scene, told, onEta} = await opened();
  // 61 s old, one second past the limit: the place is shown, the 90 seconds are not passed on.
  scene.position(fix(-61_000, 42.1, {eta_s: 90}));
  expect(told.get('gps')).toBe('Последна известна позиция');
  expect(onEta).not.toHaveBeenCalledWith(90, expect.anything(), expect.anything());
  scene.position(fix(0, 42.1, {eta_s: 80}));
  expect(onEta).toHaveBeenLastCalledWith(80, NOW, false);
  // The check runs every 5 s and wants more than 60 s. At 60 s the fix still passes, at 65 s the
  // estimate is taken back.
  await vi.advanceTimersByTimeAsync(66_000);
  expect(onEta).toHaveBeenLastCalledWith(null, null);
});

test('a rough road is not drawn, and an answer for an earlier status is dropped', async () => {
  const answers: ((snapshot: NavigationSnapshot) => void)[] = [];
  const {scene, map, told, request} = await opened(() => new Promise(resolve => answers.push(resolve)));
  const road = (approximate: boolean): NavigationSnapshot => ({
    route: {
      geometry: [
        [42.1, 24.75],
        [42.2, 24.75],
      ],
      approximate,
      duration_s: 60,
    },
  });
  // The question asked for 'assigned' is still open, so this change raises the version without
  // asking a second one.
  scene.setRide(ride({status: 'waiting'}));
  // Answers the outdated question. Its road must not be drawn, and its end sends the question for
  // 'waiting', which becomes `answers[1]`.
  answers[0]?.(road(false));
  await vi.advanceTimersByTimeAsync(0);
  expect(map.data['route']?.features).toEqual([]);
  expect(request).toHaveBeenLastCalledWith('/api/rides/r%2F1/navigation');

  answers[1]?.(road(false));
  await vi.advanceTimersByTimeAsync(0);
  expect(map.data['route']?.features).toHaveLength(1);
  void scene.refresh();
  answers[2]?.(road(true));
  await vi.advanceTimersByTimeAsync(0);
  expect(map.data['route']?.features).toEqual([]);
  expect(told.get('route')).toBe('Пътният маршрут временно не е достъпен');
});

test('the road is read again on time also by a phone whose clock turns out to be fast', async () => {
  vi.setSystemTime(NOW + 600_000);
  const {scene, request} = await opened();
  const before = request.mock.calls.length;
  // The service time turns out to be ten minutes behind the phone. Measured by the wall clock, the
  // last question would then seem to lie in the future.
  page.serviceAhead = -600_000;
  // One second more than the 45 s after which a fix makes the scene ask again.
  await vi.advanceTimersByTimeAsync(46_000);
  scene.position(fix(46_000, 42.1));
  // `page` is shared by the tests, so the correction must not stay behind.
  delete page.serviceAhead;
  expect(request.mock.calls.length).toBe(before + 1);
});

test('only a close view of high quality shows the model in place of the sprite', async () => {
  const {scene, map} = await opened();
  const sprite = () => document.querySelector('.active-car-sprite') !== null;
  // High quality adds the model layer, and that is what fills `car.ready`.
  scene.setQuality('high');
  car.ready?.();
  scene.position(fix(0, 42.1));
  expect(sprite()).toBe(true);
  // Exactly the zoom from which the model is shown; the limit itself counts.
  map.zoom = 17;
  scene.renderPose();
  expect(sprite()).toBe(false);
  scene.setQuality('medium');
  expect([sprite(), map.layers.has('vehicle-3d')]).toEqual([true, false]);
});

test('a device that cannot keep up gets less to draw, unless the passenger chose', async () => {
  localStorage.setItem('kx_active_quality', 'ultra'); // unknown here: the device decides
  vi.spyOn(navigator, 'hardwareConcurrency', 'get').mockReturnValue(8);
  // A frame each 80 ms is above the 45 ms that count as slow, so nearly all frames of a glide are
  // slow ones.
  vi.stubGlobal('requestAnimationFrame', (step: FrameRequestCallback) => setTimeout(() => step(performance.now()), 80));
  const {scene, onQuality} = await opened();
  // Six fixes, 2 s apart and dated with the current time. The gap stays under 2500 ms, so the car
  // glides and frames are measured.
  const drive = async () => {
    for (let second = 0; second < 12; second += 2) {
      scene.position(fix(Date.now() - NOW, 42.1 + second / 1e4));
      await vi.advanceTimersByTimeAsync(2000);
    }
  };
  await drive();
  // The first 'high' comes from the load, the other two from measured windows, one step down each.
  expect(onQuality.mock.calls.flat()).toEqual(['high', 'medium', 'low']);
  // A chosen quality is kept even though the frames are as slow as before.
  scene.setQuality('high');
  await drive();
  expect(onQuality).toHaveBeenLastCalledWith('high');
  // `restoreAllMocks` does not undo stubbed globals, so this is done here.
  vi.unstubAllGlobals();
});

test('a start that fails says so, and a retry brings the map', async () => {
  // Without a config there is no vector source, and the start fails before a map is built.
  let config: object | null = null;
  const {scene, told} = await opened(() => ({}), {request: async path => (path.endsWith('config') ? config : {})});
  expect(told.get('error')).toBe('3D картата не е достъпна на това устройство');
  const before = maps.length;
  config = {active_ride_map: {vector_url: '/city.json'}};
  scene.retry();
  await vi.advanceTimersByTimeAsync(0);
  expect(maps.length).toBe(before + 1);
  maps.at(-1)?.fire('load');
  // `load` alone does not report success; the first `idle` with something drawn does, with empty
  // texts for both kinds.
  maps.at(-1)?.fire('idle');
  expect([told.get('error'), told.get('ready')]).toEqual(['', '']);
});
