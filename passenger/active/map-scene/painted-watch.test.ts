// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {RendererMap} from '../types.ts';
import type {CityParts} from './city-parts.ts';
import {watchPainted} from './painted-watch.ts';
import type {FakeMap} from './renderer.fixture.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));
vi.mock('../../../shared/weak-line.ts', () => ({isLineWeak: () => true}));

// The timers must be fake before the scene is built, or the waits of 12 and 30 seconds would run
// in real time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function watched(parts: CityParts = {}) {
  const reports: string[] = [];
  const onStatus = (kind: string, text: string) => reports.push(`${kind} ${text}`.trim());
  const {scene, map} = await sceneOnFakeMap({onStatus}, parts);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Whatever was reported while the scene started is dropped, so the tests see only what follows.
  reports.length = 0;
  // Two switches the tests turn: painted decides whether the renderer finds any features, missing
  // whether the data counts as incomplete.
  const city = {painted: false, missing: false};
  map.layers.add('roads');
  Object.assign(map, {queryRenderedFeatures: () => (city.painted ? [{}] : [])});
  vi.spyOn(scene.data, 'missing', 'get').mockImplementation(() => city.missing);
  const renderer = map as unknown as RendererMap;
  const watch = watchPainted(scene, renderer, () => !scene.destroyed && scene.map === renderer);
  return {scene, map, city, reports, watch};
}

test('the map is ready with its first painted street, and says so once', async () => {
  const {map, city, reports} = await watched();
  map.fire('idle');
  expect(reports).toEqual([]);
  city.painted = true;
  map.fire('idle');
  map.fire('idle');
  // Going past the 12 s deadline shows that becoming ready has cancelled it.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(reports).toEqual(['ready']);
});

test('a city that does not come within 12 s is reported, and the map goes on', async () => {
  const {map, city, reports} = await watched();
  await vi.advanceTimersByTimeAsync(12_000);
  city.painted = true;
  map.fire('idle');
  expect(reports).toEqual(['error Картата не отговаря. Опитай отново.', 'ready']);
});

// No idle event is fired here: the deadline itself takes a last full look before it would report
// an error.
test('a city that nobody has seen come is found after 12 s', async () => {
  const {map, city, reports} = await watched();
  city.painted = true;
  map.triggerRepaint.mockClear();
  await vi.advanceTimersByTimeAsync(12_000);
  expect([reports, map.triggerRepaint.mock.calls.length]).toEqual([['ready'], 1]);
});

test('a city that could not come without a connection has its time anew once there is one', async () => {
  const {watch, city, reports} = await watched();
  await vi.advanceTimersByTimeAsync(12_000);
  watch.reconnected();
  // The second call does nothing, since the first has already cleared the overdue mark. The empty
  // error takes the old message back, and the new deadline falls 11 900 + 100 ms later.
  watch.reconnected();
  await vi.advanceTimersByTimeAsync(11_900);
  const late = 'error Картата не отговаря. Опитай отново.';
  expect(reports).toEqual([late, 'error']);
  await vi.advanceTimersByTimeAsync(100);
  expect(reports).toEqual([late, 'error', late]);
  city.painted = true;
  watch.publish();
  watch.reconnected();
  expect(reports).toEqual([late, 'error', late, 'ready']);
});

test('lost tiles matter only when the whole city is gone', async () => {
  const {scene, map, city, reports} = await watched();
  // An error sets a check 2500 ms ahead. As data is missing, the idle that follows does not cancel
  // it, so the check runs at the end of this wait.
  const lose = async () => {
    city.missing = true;
    map.fire('error', {sourceId: 'city', error: new Error('503')});
    map.fire('idle'); // the renderer rests also where it has given up
    await vi.advanceTimersByTimeAsync(2500);
  };
  city.painted = true;
  map.fire('idle');
  await lose();
  expect(reports).toEqual(['ready']);

  city.painted = false;
  scene.gestures.mapGestureActive = true;
  await lose();
  expect(reports).toEqual(['ready']); // nobody looks under a moving hand
  scene.gestures.mapGestureActive = false;
  // During the gesture the check puts itself off by 250 ms at a time, so one such step after the
  // hand has gone it reports the loss.
  await vi.advanceTimersByTimeAsync(250);
  expect(reports).toEqual(['ready', 'degraded Някои картови данни липсват']);

  // The degraded report also cleared the ready state; that is why the same map may say ready a
  // second time.
  city.painted = true;
  map.fire('idle');
  expect(reports.at(-1)).toBe('ready');
});

test('a map that comes to rest after an error is sound', async () => {
  const {map, reports} = await watched();
  map.fire('error', {sourceId: 'city', error: new Error('503')});
  map.fire('idle');
  // With nothing missing, idle cancels the check. Nothing is painted, so a check left running
  // would have reported degraded at 2500 ms; 5 s is still short of the 12 s deadline.
  await vi.advanceTimersByTimeAsync(5000);
  expect(reports).toEqual([]);
});

test('after newer data the city is looked for again, and one more frame is drawn for what waits for it', async () => {
  const {scene, map, city, reports} = await watched();
  city.painted = true;
  map.fire('idle');
  // Only the availability is reset, not the ready state, so the city is found again without a
  // second ready.
  scene.geography.geographyAvailable = false;
  map.triggerRepaint.mockClear();
  map.fire('idle');
  map.fire('idle');
  expect([scene.geography.geographyAvailable, reports]).toEqual([true, ['ready']]);
  expect(map.triggerRepaint).toHaveBeenCalledTimes(1);
});

test('a coarse tile that failed lets the fine ones inside it go', async () => {
  const {scene, map} = await watched();
  const accept = vi.fn();
  scene.regional.priority = {accept, request: () => undefined, destroy() {}};
  const tile = {state: 'errored'};
  map.fire('error', {sourceId: 'regional-startup', tile, error: new Error('503')});
  // The priority gets the event without its error, and it needs the tile to know which one failed.
  expect(accept).toHaveBeenCalledWith({sourceId: 'regional-startup', tile});
});

// The order of the cases matters: a tile of a vector source marks the city as come for the whole
// module, and later watches would no longer wait. The case with the timer leaves that mark alone,
// so it goes first.
test.each<[string, (map: FakeMap) => unknown]>([
  ['half a minute in which none of the city came', () => vi.advanceTimersByTimeAsync(30_000)],
  ['the first of it', map => map.fire('sourcedata', {sourceId: 'city', tile: {}})],
])('on a weak line the car’s model is fetched after %s', async (_, arrive) => {
  // The promise never settles, so the test sees the request alone and nothing of a loaded model.
  const loadVehicle = vi.fn(() => new Promise<never>(() => {}));
  const {scene, map} = await watched({loadVehicle});
  Object.assign(map, {
    zoom: 18,
    // Only 'city' is a vector source; the tile of 'journey-route' below must not end the wait.
    getSource: (id: string) => ({type: id === 'city' ? 'vector' : 'geojson', setData() {}}),
  });
  scene.setPose({lat: 42.14, lng: 24.75, heading: 0, ts: 1000}, true);
  map.fire('sourcedata', {sourceId: 'journey-route', tile: {}});
  // One second short of the 30 s limit, so only the step that follows can release the model.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(loadVehicle).not.toHaveBeenCalled();
  await arrive(map);
  expect(loadVehicle).toHaveBeenCalledOnce();
});
