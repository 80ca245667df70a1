// @vitest-environment happy-dom
import type {Feature} from 'geojson';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {wrappedDifference} from '../camera/camera.ts';
import {groundPoint} from '../camera/ground-fit.ts';
import {ASSIGNED_AT, fixAt, rideRecord, rideScene} from './ride.fixture.ts';
import {RIDE_PARTS} from './ride-parts.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000}));
afterEach(() => void vi.useRealTimers());

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const CAR = {lat: 42.14, lng: 24.75};
const assignment = {driver_id: 'd_1', assigned_at: ASSIGNED_AT};
/**
 * Answers longitude first, as GeoJSON wants it; the route below takes the latitude out by index
 * and puts it first.
 */
const metres = (east: number, north: number) => groundPoint(CAR, {east, north});

test('the map says that the coming car stands, until it arrives or nobody hears of it', async () => {
  const said: string[] = [];
  const {scene} = await rideScene({rideParts: RIDE_PARTS, options: {announceApproach: text => said.push(text)}});
  // Undefined means that no label is in the document at all, not that its text is empty.
  const label = () => document.querySelector('.ride-road-marker')?.textContent;
  // Two reports from one place, 6 s apart and both with speed 0, make a car that stands.
  const stand = async () => {
    await pass(1000);
    scene.position(fixAt(CAR, 0, {speed: 0}));
    await pass(6000);
    scene.position(fixAt(CAR, 0, {speed: 0}));
  };
  scene.setRide(rideRecord());
  await stand();
  expect(label()).toBe('Спряла кола');
  scene.connection(false);
  expect(label()).toBeUndefined();
  scene.connection(true);
  // The lost connection took the label away, so the standing is reported anew before it is
  // expected again.
  await stand();
  expect(label()).toBe('Спряла кола');
  // No report comes in these 25 s, and the label goes although the connection is up.
  await pass(25_000);
  expect(label()).toBeUndefined();
  await stand();
  scene.setRide(rideRecord({status: 'waiting', version: 2}));
  expect(label()).toBeUndefined();
  // Each label is announced once, and each removal by an empty text: for the lost connection, for
  // the silence and for the arrival.
  expect(said).toEqual(['Колата е спряла', '', 'Колата е спряла', '', 'Колата е спряла', '']);
});

test('the camera comes round behind the car where a house would hide it', async () => {
  // The road leads due north, so a camera straight behind the car has bearing 0, and the
  // difference from 0 tells how far aside it looks.
  const route = {
    approximate: false,
    geometry: [0, 300].map((north): [number, number] => [metres(0, north)[1], CAR.lng]),
  };
  const {scene, map} = await rideScene({rideParts: RIDE_PARTS, snapshot: () => ({assignment, route})});
  // The empty ring gives the house no outline at first. The wall can be drawn only when it is
  // known to which side the camera has turned.
  const house: Feature = {
    type: 'Feature',
    properties: {render_height: 40},
    geometry: {type: 'Polygon', coordinates: [[]]},
  };
  const query = vi.fn(() => [house]);
  Object.assign(map, {queryRenderedFeatures: query});
  map.layers.add('buildings-3d');
  scene.setRide(rideRecord({status: 'in_progress'}));
  scene.position(fixAt(CAR));
  await pass(3000);
  const aside = wrappedDifference(0, map.camera.bearing);
  expect(Math.abs(aside)).toBeGreaterThan(5);

  const side = Math.sign(aside); // a wall along the street, on the side from which the camera looks
  // The wall begins 3 m beside the road and reaches from 3 to 100 m behind the car and 90 m
  // outwards, right where the camera looks from. Its first point is repeated below because a
  // GeoJSON ring must be closed.
  const wall = [metres(side * 3, -100), metres(side * 3, -3), metres(side * 90, -3), metres(side * 90, -100)];
  house.geometry = {type: 'Polygon', coordinates: [[...wall, metres(side * 3, -100)]]};
  const asked = query.mock.calls.length;
  // Changed building data makes the scene ask for the houses again, and exactly once in the 3 s
  // that follow, however many frames are drawn.
  map.fire('sourcedata', {sourceId: 'building-overrides', sourceDataType: 'content'});
  await pass(3000);
  expect(query.mock.calls.length).toBe(asked + 1);
  // The camera need not end straight behind the car, but it must have come more than 3° nearer to
  // that.
  expect(Math.abs(wrappedDifference(0, map.camera.bearing))).toBeLessThan(Math.abs(aside) - 3);
});
