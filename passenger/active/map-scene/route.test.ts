// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../../shared/page-scope.ts';
import type {LatLngPair} from '../types.ts';
import type {RouteMotionLayer} from './city-parts.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

// The fake clock also moves performance.now(), from which the route takes a position's age and the
// moment of a reveal, so advancing the timers is enough to make either grow old.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const METRE = 1 / 111_320;
const at = (metres: number): LatLngPair => [42.14 + metres * METRE, 24.75];
/**
 * Its points share one longitude, so latitude alone says how far along the road a point lies.
 */
const ROAD = [at(0), at(200), at(400)];

/**
 * A source that was not written, or that holds no line, gives an empty list. Coordinates come as
 * [lng, lat], hence the skipped first element.
 */
const drawn = (data: Record<string, GeoJSON.FeatureCollection>, source: string) => {
  const [feature] = data[source]?.features ?? [];
  return feature?.geometry.type === 'LineString' ? feature.geometry.coordinates.map(([, lat = 0]) => lat) : [];
};
/**
 * Inverse of `at`; rounding to whole metres hides floating-point remainders.
 */
const metres = (latitudes: number[]) => latitudes.map(lat => Math.round((lat - 42.14) / METRE));

test('the same road again stays the same; only an exact one is drawn', async () => {
  const onStatus = vi.fn();
  const {scene, map} = await sceneOnFakeMap({onStatus});
  scene.setRoute(ROAD);
  const {routeRevision} = scene.route;
  // New arrays with equal numbers: roads are compared by value, so the revision must not rise.
  scene.setRoute(ROAD.map(([lat, lng]) => [lat, lng]));
  expect(scene.route.routeRevision).toBe(routeRevision);
  expect(metres(drawn(map.data, 'journey-route'))).toEqual([0, 200, 400]);

  // An approximate road is replaced by an empty one before it is stored, which is why the source
  // ends up without a line.
  scene.setRoute(ROAD, {approximate: true});
  expect(onStatus).toHaveBeenLastCalledWith('route', 'Пътният маршрут временно не е достъпен');
  expect(drawn(map.data, 'journey-route')).toEqual([]);
  scene.setRoute(ROAD);
  expect(onStatus).toHaveBeenLastCalledWith('route', '');
});

test('the car divides the road', async () => {
  const {scene, map} = await sceneOnFakeMap();
  scene.setRoute(ROAD);
  scene.setPose({lat: at(100)[0], lng: 24.75, ts: 1000});
  await vi.advanceTimersByTimeAsync(50);
  // The split point belongs to both halves: the driven part ends at 100 and the rest begins there.
  expect(metres(drawn(map.data, 'journey-completed'))).toEqual([0, 100]);
  expect(metres(drawn(map.data, 'journey-route'))).toEqual([100, 200, 400]);
});

test('a finished trip is drawn whole, and a road that stays is written once', async () => {
  const {scene, map} = await sceneOnFakeMap();
  scene.setRoute(ROAD);
  scene.setPose({lat: at(100)[0], lng: 24.75, ts: 1000});
  await vi.advanceTimersByTimeAsync(50);
  const written = map.data['journey-route'];
  // Revision and car position make up the key of what is shown; with neither changed, the update
  // returns before it writes, and the source keeps the very same object.
  scene.updateRoute();
  expect(map.data['journey-route']).toBe(written);
  // With a recap there is no progress position, so the key changes although the revision does not,
  // and the road is written undivided.
  scene.route.recapRoute = [...scene.route.coordinates];
  scene.updateRoute();
  expect(metres(drawn(map.data, 'journey-route'))).toEqual([0, 200, 400]);
});

test('a change of theme touches nothing but colours', async () => {
  const {scene, map} = await sceneOnFakeMap();
  // Emptying the recorded calls makes each look cover only what was painted since the previous
  // one.
  const changed = () => new Set(map.setPaintProperty.mock.calls.splice(0).map(([, name]) => name));
  scene.route.applyRouteMaterial();
  expect(changed().size).toBeGreaterThan(1);
  scene.route.applyRouteMaterial({themeOnly: true, themeWeight: 1});
  expect([...changed()]).toEqual(['line-color']);
});

test.each([
  ['a new mode', ({scene}: Awaited<ReturnType<typeof sceneOnFakeMap>>) => scene.setMode('navigation')],
  ['a fix after a long silence', ({scene}) => scene.setPose({lat: at(300)[0], lng: 24.75, ts: 60_000})],
])('with %s the old road behind the car goes', async (_, change) => {
  const made = await sceneOnFakeMap({mode: 'approach'});
  const {scene, map} = made;
  const whole = () => metres([...drawn(map.data, 'journey-completed'), ...drawn(map.data, 'journey-route')]);
  scene.setRoute(ROAD);
  scene.setPose({lat: at(100)[0], lng: 24.75, ts: 1000});
  await vi.advanceTimersByTimeAsync(50);
  scene.setRoute([at(130), at(400)]);
  // The new road starts at 130, so a point at 56, which is 44 m behind the car, can only come from
  // the stretch kept of the old road.
  expect(whole()).toContain(56);
  change(made);
  expect(whole()).not.toContain(56);
});

// Old road is kept only while the car's position is at most 15,000 ms old and not marked stale:
// 2000 passes, 2000 with the stale mark fails, and so does 16,000.
test.each([
  [2000, false, [56, 130, 400]],
  [2000, true, [130, 400]],
  [16_000, false, [130, 400]],
])('%i ms after a fix (stale: %s), a road that begins ahead of the car is drawn so', async (age, stale, expected) => {
  const {scene, map} = await sceneOnFakeMap();
  scene.route.presentationStale = stale;
  scene.setRoute(ROAD);
  scene.setPose({lat: at(100)[0], lng: 24.75, ts: 1000});
  await vi.advanceTimersByTimeAsync(age);
  scene.setRoute([at(130), at(400)]);
  const whole = [...drawn(map.data, 'journey-completed'), ...drawn(map.data, 'journey-route')];
  // The car's own place is left out, since it is there only as the cut between the two halves.
  expect([...new Set(metres(whole))].filter(place => place !== 100)).toEqual(expected);
});

function ribbon() {
  const layer = {
    // A ready ribbon takes over the drawing: updateRoute then hands it the road and leaves the
    // native sources alone.
    ready: () => true,
    setRoute: vi.fn(),
    setPose: vi.fn(),
    endReveal: vi.fn(),
    reveal: vi.fn((_: Parameters<RouteMotionLayer['reveal']>[0]) => true),
  };
  return layer as typeof layer & RouteMotionLayer;
}

/** Starts of an element's animations: what they change, their length and their delay, ms. */
function watchAnimations() {
  const started: [part: string, changes: string, duration: unknown, delay: unknown][] = [];
  // An ordinary function, because an arrow would not receive the animated element as `this`.
  const animate = function (this: Element, frames: Keyframe[], {duration, delay = 0}: KeyframeAnimationOptions) {
    started.push([this.className, Object.keys(frames[0] ?? {}).join(), duration, delay]);
    return {cancel() {}};
  };
  Object.assign(Element.prototype, {animate});
  return started;
}

async function revealed(tier: 'high' | 'balanced' | 'low') {
  // Motion is read at the moment of the reveal, so the tier has to be in place before setRoute and
  // can go afterwards.
  page.OstrelUiMotion = {current: () => ({tier, reduced: false}) as never};
  const made = await sceneOnFakeMap();
  const layer = ribbon();
  // Ribbon and target must both precede the route: without a ready ribbon nothing is revealed, and
  // without a target the flag is not held.
  made.scene.layers.routeMotion = layer;
  made.scene.setTarget({lat: 42.15, lng: 24.75}, {label: 'Гара'});
  made.scene.setRoute(ROAD, {reveal: true});
  // Scenes made earlier in the same document may have left their flags, so the last one counts.
  const flags = [...document.querySelectorAll<HTMLElement>('.mobility-flag')];
  delete page.OstrelUiMotion;
  return {...made, layer, flag: () => flags.at(-1)?.dataset['flag']};
}

test('the flag waits for its road, also on a map that stops drawing', async () => {
  const {layer, flag} = await revealed('balanced');
  expect(layer.reveal).toHaveBeenCalledWith(expect.objectContaining({durationMs: 527, mode: 'draw', comet: true}));
  expect(flag()).toBe('held');
  // This ribbon does not report its end by itself, so the fallback timer has to raise the flag:
  // 527 * 4 + 1000 = 3108 ms, one more than is waited here.
  await vi.advanceTimersByTimeAsync(3107);
  expect(flag()).toBe('held');
  await vi.advanceTimersByTimeAsync(1);
  expect(flag()).toBeUndefined();

  const arrived = await revealed('high');
  const animations = watchAnimations();
  // Reporting the end by hand raises the flag and also clears the fallback timer, hence no timers
  // left.
  arrived.layer.reveal.mock.lastCall?.[0].onEnd?.();
  expect(arrived.flag()).toBeUndefined();
  expect(vi.getTimerCount()).toBe(0);
  // Only a held flag pops with animation; this second call must add nothing to the five entries
  // below.
  arrived.scene.route.popFlag(); // stands already
  expect(animations).toEqual([
    ['mobility-flag-stalk', 'scale', 330, 0],
    ['mobility-flag-head', 'scale', 265, 165],
    ['mobility-flag-head', 'opacity', 133, 165],
    ['mobility-flag-label', 'scale', 265, 165],
    ['mobility-flag-label', 'opacity', 133, 165],
  ]);
});

test('a weak device fades the road in and lets the flag stand', async () => {
  const {layer, flag} = await revealed('low');
  // A fade takes its fixed 150 ms, not scaled by the tier, and gets no end callback, so nothing
  // holds the flag.
  expect(layer.reveal).toHaveBeenCalledWith(expect.objectContaining({durationMs: 150, mode: 'fade', comet: false}));
  expect(flag()).toBeUndefined();
});

test('the ribbon is cut at the car in the very frame that moves it', async () => {
  const {scene, layer} = await revealed('high');
  scene.setPose({lat: at(100)[0], lng: 24.75, ts: 1000});
  await vi.advanceTimersByTimeAsync(20);
  expect(layer.setPose).toHaveBeenLastCalledWith(scene.car.pose);
  expect(scene.car.pose?.lat).toBe(at(100)[0]);
});

test('a road that only lost what was driven is not made anew; a finished trip and another way are', async () => {
  const {scene, layer} = await revealed('high');
  const made = () => layer.setRoute.mock.lastCall?.[0];
  scene.setPose({lat: at(100)[0], lng: 24.75, ts: 1000});
  await vi.advanceTimersByTimeAsync(20);
  const whole = made();
  // The car at 100 is on the kept stretch and only driven road is missing, so the ribbon keeps its
  // list, by identity.
  scene.setRoute([at(130), at(200), at(400)]);
  scene.setRoute([at(160), at(200), at(400)]);
  expect(made()).toBe(whole);
  // The point at 600 is not in the ribbon's list, so this is no remainder of it.
  scene.setRoute([at(160), at(400), at(600)]);
  expect(made()).not.toBe(whole);

  // This is a tail of the current road too, but a recap has no driven part, and without one the
  // ribbon takes the new list.
  const trip = scene.route.coordinates.slice(1);
  scene.route.recapRoute = trip;
  scene.updateRoute();
  expect(made()).toBe(trip);
});

test('a flag that waited for a drawn road stands when the next road only fades in', async () => {
  const {scene, flag} = await revealed('high');
  page.OstrelUiMotion = {current: () => ({tier: 'low', reduced: false}) as never};
  // The new reveal cancels the earlier fallback timer; as a fade brings no end callback, it must
  // release the flag itself.
  scene.revealRoute();
  delete page.OstrelUiMotion;
  expect(flag()).toBeUndefined();
});

test('a destination that is taken back ends the wait for it', async () => {
  const {scene, flag} = await revealed('high');
  scene.setTarget(null);
  expect(flag()).toBeUndefined();
  expect(vi.getTimerCount()).toBe(0);
});

// A framing borrows the reveal's duration for 34 ms: at 20 it gets 600, at 50 it falls back to its
// own 440.
test.each([
  [20, 600],
  [50, 440],
])('a framing %i ms after the reveal lasts %i ms', async (after, duration) => {
  const {scene, map} = await revealed('high');
  await vi.advanceTimersByTimeAsync(after);
  scene.fitBounds(ROAD);
  expect(map.fitBounds).toHaveBeenLastCalledWith(expect.anything(), expect.objectContaining({duration}));
});

test('without the ribbon, with a single point or on a hidden page nothing is revealed', async () => {
  const {scene, layer: hidden} = await revealed('high');
  const hide = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  expect(scene.revealRoute()).toBe(false);
  expect(hidden.endReveal).toHaveBeenCalled();
  // Left hidden, the page alone would explain the next false result, and the missing ribbon would
  // go untested.
  hide.mockRestore();

  scene.layers.routeMotion = null;
  expect(scene.revealRoute()).toBe(false);
  const layer = ribbon();
  scene.layers.routeMotion = layer;
  // A reveal needs at least two points, so setRoute does not even ask for one here.
  scene.setRoute([at(0)], {reveal: true});
  expect(layer.reveal).not.toHaveBeenCalled();
});
