// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {TrafficSnapshot} from '../types.ts';
import {labelShift} from './destination-flag.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

// Vitest lifts this call above the imports, so the scene built by the fixture already gets the
// fake renderer when it loads maplibre-gl.
vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

// Flags and rings are counted through document queries, so markers from an earlier test must be
// gone. Emptying the body does not touch the attributes of the root element; a test that sets one
// there has to delete it itself.
beforeEach(() => {
  vi.useFakeTimers();
  document.body.replaceChildren();
});
afterEach(() => void vi.useRealTimers());

const HERE = {lat: 42.14, lng: 24.75};
const THERE = {lat: 42.15, lng: 24.74};

// With a margin of 12 px and half a label of 50 px, the label's centre has to stay between 62 and
// 298. So 5 gives 62 - 5 = 57, 330 gives 298 - 330 = -32, and 180 needs no shift. 400 lies past
// the right edge, and NaN fails the range comparison, so both give null.
test.each([
  [5, 57],
  [180, 0],
  [330, -32],
  [400, null],
  [Number.NaN, null],
])('a label of 100 px over a flag at %d of 360 px moves by %s', (x, shift) => {
  expect(labelShift(x, 360, 100)).toBe(shift);
});

test('the booking map shows no fleet, a dispatcher every car with a place', async () => {
  // Car 6 has latitude 99, which no place on earth has; the office map is therefore expected to
  // draw five of the six.
  const fleet = [1, 2, 3, 4, 5].map(id => ({id, ...HERE})).concat({id: 6, lat: 99, lng: 0});
  const booking = await sceneOnFakeMap({bookingMap: true});
  booking.scene.setFleet(fleet);
  expect(booking.map.data['fleet']?.features).toEqual([]);
  // The kept list is empty too, not just the drawn one, so a later replay cannot bring the cars
  // back.
  expect(booking.scene.content.fleet).toEqual([]);

  const office = await sceneOnFakeMap({appearance: 'office'});
  office.scene.setFleet(fleet);
  expect(office.map.data['fleet']?.features).toHaveLength(5);
  expect(office.map.data['fleet']?.features[0]).toMatchObject({id: 1, properties: {selected: false}});

  // Whether a source clusters is decided when it is added, so the test reads the options from that
  // call instead of the data filled in later.
  const clustered = ({map}: typeof office) =>
    map.addSource.mock.calls.find(([id]) => id === 'fleet')?.[1] as {cluster: boolean} | undefined;
  expect(clustered(office)?.cluster).toBe(true);
  expect(clustered(await sceneOnFakeMap({appearance: 'office', mode: 'dispatch'}))?.cluster).toBe(false);
});

test('demand is drawn in proportion to its largest number', async () => {
  const {scene, map} = await sceneOnFakeMap();
  // Zero and NaN are dropped before weighing. The largest count left is 6, so 3 weighs 3 / 6 = 0.5
  // and 6 weighs 1.
  const points = [3, 6, 0, Number.NaN].map(count => ({...HERE, count}));
  scene.setDemand(points);
  expect(map.data['pickup-demand']?.features.map(({properties}) => properties?.['weight'])).toEqual([0.5, 1]);
});

test('the ring goes out from the pickup only while a driver is looked for', async () => {
  const {scene} = await sceneOnFakeMap({bookingMap: true});
  const rings = () => [...document.querySelectorAll('.mobility-pickup-ring')];
  const points = [{...THERE}, {...HERE, kind: 'pickup'}];
  scene.setPoints(points);
  expect(rings()).toHaveLength(0);

  // The phase lives on the root element. The points are set again after each change of it, because
  // that call is what brings the ring up to date.
  document.documentElement.dataset['journeyPhase'] = 'searching';
  scene.setPoints(points);
  const [ring] = rings();
  scene.setPoints([{...THERE, kind: 'pickup'}]);
  // A pickup that moves still has one ring, not a second one at the new place.
  expect(rings()).toEqual([ring]);
  scene.content.leaveMap();
  expect(rings()).toHaveLength(0);
  // Leaving the map took the ring off, but the same content object can put one up again on the
  // next call.
  scene.setPoints(points);
  expect(rings()).toHaveLength(1);
  delete document.documentElement.dataset['journeyPhase'];
  scene.setPoints(points);
  expect(rings()).toHaveLength(0);
});

test('the flag stands where the ride ends and says what is there', async () => {
  const {scene} = await sceneOnFakeMap();
  const flag = () => document.querySelector<HTMLElement>('.mobility-destination');
  // The label holds markup on purpose: it has to appear letter for letter as text and must not
  // become elements.
  scene.setTarget(HERE, {kind: 'dropoff', label: '<b>Гара</b>'});
  expect(flag()?.dataset['kind']).toBe('dropoff');
  expect(flag()?.textContent).toBe('<b>Гара</b>');
  // A target that is not null but has no valid position takes the flag down just as null does.
  scene.setTarget({lat: Number.NaN, lng: 0});
  expect(flag()).toBeNull();
  scene.setTarget(THERE);
  expect(flag()?.dataset['kind']).toBeUndefined();
  scene.setTarget(null);
  expect(flag()).toBeNull();
});

test('before there is a map the newest trace is kept for it', async () => {
  const {scene, map} = await sceneOnFakeMap();
  // With the scene not loaded, the setters store what they get and draw nothing until replay.
  scene.loaded = false;
  scene.setTraceSegments([
    {
      geometry: [
        [42.14, 24.75],
        [42.15, 24.75],
      ],
      color: '#ff0000',
    },
  ]);
  // Both trace setters write to the same slot, so this call replaces the red segment. The pair
  // with NaN is dropped, and the rest turns from latitude first to longitude first.
  scene.setTrace([
    [42.14, 24.75],
    [42.16, 24.75],
    [Number.NaN, 1],
  ]);
  scene.loaded = true;
  scene.content.replay();
  const [trace] = map.data['journey-trace']?.features ?? [];
  expect(trace?.geometry).toEqual({
    type: 'LineString',
    coordinates: [
      [24.75, 42.14],
      [24.75, 42.16],
    ],
  });
});

test('live traffic gets its surface with the first news that there is any', async () => {
  const surface = {set: vi.fn(), destroy: vi.fn()};
  const traffic = vi.fn(() => surface);
  const {scene} = await sceneOnFakeMap({}, {traffic});
  const none: TrafficSnapshot = {available: false};
  for (let i = 0; i < 3; i++) scene.setTraffic(none);
  expect(traffic).not.toHaveBeenCalled();
  scene.setTraffic({available: true});
  // Null creates nothing new, but it must reach the surface that exists so that it hears the
  // traffic is gone.
  scene.setTraffic(null);
  expect(traffic).toHaveBeenCalledTimes(1);
  expect(surface.set.mock.calls).toEqual([[{available: true}], [null]]);
});

test('a ride is followed, with or without its car, until another mode', async () => {
  const onFollow = vi.fn();
  const {scene, map} = await sceneOnFakeMap({onFollow});
  scene.setMode('navigation');
  // Repeating the mode without asking to recenter must not report following a second time.
  scene.setMode('navigation');
  expect(onFollow.mock.calls).toEqual([[true]]);
  scene.setMode('explore');
  expect(onFollow).toHaveBeenLastCalledWith(false);
  expect(map.easeTo).toHaveBeenLastCalledWith({pitch: 38, duration: 600});

  scene.setPose({...HERE, ts: 1});
  await vi.advanceTimersByTimeAsync(20);
  // Now there is a valid pose, so the change of mode recenters on the car instead of merely noting
  // that it is to be followed.
  scene.setMode('approach');
  expect(map.easeTo).toHaveBeenLastCalledWith(expect.objectContaining({center: [24.75, 42.14], pitch: 60}));

  scene.setMode('explore');
  scene.setCovered(true);
  const moves = map.easeTo.mock.calls.length;
  // On a covered map following is still switched on and reported, but the camera must not move.
  scene.setMode('navigation');
  expect(onFollow).toHaveBeenLastCalledWith(true);
  expect(map.easeTo).toHaveBeenCalledTimes(moves);
});
