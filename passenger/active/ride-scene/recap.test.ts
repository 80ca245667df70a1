// @vitest-environment happy-dom
import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import {nearestRoutePoint} from '../route/geometry.ts';
import {recapView, TripRecord, tripLine} from './recap-view.ts';
import {ASSIGNED_AT, fixAt, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000}));
afterEach(() => void vi.useRealTimers());

const ROOM = {width: 326, height: 300};
/**
 * The same metres per degree of latitude as in `recapView`. Such trips run due north, so their
 * width is 0 and the height of the room alone decides the zoom.
 */
const north = (metres: number) => ({lat: 42.14 + metres / 110_540, lng: 24.75});
/**
 * A point every 100 m with both ends counted: 300 m give 4 points, 5000 m give 51.
 */
const trip = (metres: number) => Array.from({length: metres / 100 + 1}, (_, i) => north(i * 100));

describe('the view of a trip', () => {
  test('is whole where it fits, and never closer than a street', () => {
    // 300 m on 300 px need 1 m per pixel, and log2(78,271.517 × cos 42.14°) is about 15.82,
    // between the limits 15.5 and 17.
    expect(recapView(trip(300), ROOM)).toMatchObject({shown: 4, zoom: expect.closeTo(15.8, 0)});
    // Two equal points have no extent, so the zoom is the upper limit instead of a logarithm of a
    // division by zero.
    expect(recapView([north(0), north(0)], ROOM)).toMatchObject({zoom: 17, center: north(0)});
  });

  test('otherwise shows the longest stretch that ends at the car', () => {
    const {zoom, shown, center} = recapView(trip(5000), ROOM);
    expect(zoom).toBe(15.5);
    expect(shown).toBeLessThan(51);
    // At zoom 15.5 a pixel is about 1.25 m and the room about 375 m high. The last 4 points, 300
    // m, fit, and a fifth would make it 400 m.
    const stretch = (shown - 1) * 100;
    expect(center.lat).toBeCloseTo(north(5000 - stretch / 2).lat, 6);
    const pixel = (78_271.517 * Math.cos((north(5000).lat * Math.PI) / 180)) / 2 ** 15.5;
    expect(stretch / pixel).toBeLessThanOrEqual(ROOM.height);
    expect((stretch + 100) / pixel).toBeGreaterThan(ROOM.height);
  });
});

test('a trip is remembered every 25 m, and thinned when it grows long', () => {
  const record = new TripRecord();
  // Steps of 13 m are too short for the spacing of 25 m, so every second one is kept: 10,400 / 26
  // + 1 = 401 points. That is one above the limit of 400, and a single thinning of the straight
  // line leaves the 201 even indexes, the last point among them.
  for (let metres = 0; metres <= 400 * 26; metres += 13) record.record(north(metres));
  expect(record.points).toHaveLength(201);
  expect(record.points.at(-1)).toEqual(north(400 * 26));
});

test('a trip keeps the corners between two positions, also when it was thinned', () => {
  const record = new TripRecord();
  // A staircase: about 41 m across, then 40 m north, with a right angle at each point.
  const zigzag = Array.from({length: 600}, (_, i): [number, number] => {
    const {lat, lng} = north(Math.floor(i / 2) * 40);
    return [lng + (Math.ceil(i / 2) % 2) * 0.0005, lat];
  });
  const middle = (i: number) => {
    const [[lng = 0, lat = 0] = [], [nextLng = 0, nextLat = 0] = []] = [zigzag[i], zigzag[i + 1]];
    return {lat: (lat + nextLat) / 2, lng: (lng + nextLng) / 2};
  };
  // The car is reported only in the middle of each crossing street, so two corners lie between
  // neighbouring reports and must come from the road. With three points a step, 190 reports exceed
  // 400 points and force a thinning, which may drop the middles but not the corners.
  for (let i = 0; i < 380; i += 2) record.record(middle(i), zigzag);
  const driven = record.points.map(({lng, lat}): [number, number] => [lng, lat]);
  // The slice stays inside the driven part, which runs from the middle of the first street to that
  // of the street at 378.
  for (const [lng, lat] of zigzag.slice(2, 370))
    expect(nearestRoutePoint(driven, {lng, lat}).distanceM).toBeLessThan(2);
});

test('where nobody saw the car, its way follows the planned road and not a line through the houses', () => {
  const east = (point: {lat: number; lng: number}) => ({...point, lng: point.lng + 0.004});
  const place = ({lat, lng}: {lat: number; lng: number}): [number, number] => [lng, lat];
  const corner = north(300);
  const planned = [north(0), corner, east(corner)].map(place);
  const [start, end] = [north(100), east(corner)];
  // Both places lie on the planned road, on different legs, so the corner between them is put in.
  expect(tripLine([start, end], planned)).toContainEqual(place(corner));
  expect(tripLine([end, start], planned)).toEqual([end, start].map(place)); // it drove another way
  // The gap of 60 m is long enough to look at the road, but both places are found on the same leg
  // and nothing is added.
  expect(tripLine([north(240), corner], planned)).toEqual([north(240), corner].map(place));
});

test('the end of a ride draws its whole way and looks at it from above, whoever still reports a position', async () => {
  const {scene, map, requests} = await rideScene();
  expect(await scene.recap()).toBeUndefined(); // nothing to show yet
  scene.setRide(rideRecord({status: 'in_progress'}));
  // Steps of 40 m exceed the spacing of 25 m, so no report is dropped for being too near the last
  // one.
  for (let metres = 0; metres < 200; metres += 40) {
    scene.position(fixAt(north(metres)));
    await vi.advanceTimersByTimeAsync(3000);
  }
  // Not awaited yet: the camera's 800 ms pass only when the fake clock is moved on below.
  const done = scene.recap({durationMs: 800, padding: {bottom: 480}});
  // Emptied so that the last expectation counts only what the late position causes.
  requests.length = 0;
  scene.position(fixAt(north(220)));
  await vi.advanceTimersByTimeAsync(850);
  await done;
  // The bottom is as wished and the sides are the fixed 32 px. The top of 68 is 8 % of the view's
  // height, as that is more than the least of 48.
  expect(map.camera).toMatchObject({pitch: 0, bearing: 0, padding: {bottom: 480, top: 68, left: 32, right: 32}});
  expect(scene.route.recapRoute?.length).toBeGreaterThan(5);
  expect([scene.camera.follow, requests]).toEqual([false, []]);
});
