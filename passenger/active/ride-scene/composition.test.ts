// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {focalLength, groundOffset, groundPoint, metreScale, seenFrom} from '../camera/ground-fit.ts';
import type {CameraFrame, LatLng} from '../types.ts';
import {ASSIGNED_AT, fixAt, PICKUP, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000}));
afterEach(() => void vi.useRealTimers());

/** px from the left and the top of a screen */
function onScreen({center: [lng, lat], bearing, zoom, pitch, padding}: CameraFrame, place: LatLng, size: number[]) {
  const [width = 0, height = 0] = size;
  const scale = metreScale(zoom, lat);
  const {right, forward} = seenFrom(bearing, groundOffset({lng, lat}, place));
  const [focal, tilt] = [focalLength(height), (pitch * Math.PI) / 180];
  // Perspective shrinks what lies ahead on a tilted map: a positive forward offset pushes this
  // factor below 1. At pitch 0 the sine is 0 and the factor stays 1.
  const near = focal / (focal + forward * scale * Math.sin(tilt));
  // The frame's centre is drawn in the middle of what the padding leaves, so top 72 and bottom 423
  // on 844 px put it at y 246.5.
  return {
    x: (padding.left + width - padding.right) / 2 + right * scale * near,
    y: (padding.top + height - padding.bottom) / 2 - forward * scale * Math.cos(tilt) * near,
  };
}

/**
 * The panel argument is the y of the panel's upper edge; the bottom padding ends the free map 14
 * px above it. The offsets 0.6 and 0.8 make the distance exact: 500 m becomes 300 m west and 400 m
 * south.
 */
async function approaching(metres: number, [width = 0, height = 0]: number[], panel: number) {
  const headerGap = () => ({top: 0, left: 155, right: width - 64});
  const {scene, map} = await rideScene({options: {headerGap}});
  scene.car.size = {width, height};
  scene.camera.cameraPadding = {top: 72, bottom: height - panel + 14, left: 16, right: 16};
  scene.setRide(rideRecord());
  const [lng, lat] = groundPoint(PICKUP, {east: -metres * 0.6, north: -metres * 0.8});
  scene.position(fixAt({lat, lng}));
  await vi.advanceTimersByTimeAsync(3000);
  return {scene, frame: map.camera, map, car: {lat, lng}};
}

// The tightest case, 553 px with the panel at 215, has only 129 px between the paddings. The
// flag's room then starts at 12 instead of 72, which gives 189 px, more than the 160 that car and
// pickup need together.
test.each([
  [[390, 844], 435],
  [[360, 700], 343],
  [[320, 640], 259],
  [[375, 553], 215],
])('a taxi 500 m away and its pickup are seen from close by on a phone of %o', async (size, panel) => {
  const {frame, car} = await approaching(500, size, panel);
  expect(frame.zoom).toBeGreaterThan(13.9);
  const [taxi, pickup] = [onScreen(frame, car, size), onScreen(frame, PICKUP, size)];
  expect(taxi.y).toBeLessThan(panel - 20);
  expect(pickup.y).toBeGreaterThan(40); // its flag stands on the screen, too
  for (const {x} of [taxi, pickup]) expect(Math.abs(x - (size[0] ?? 0) / 2)).toBeLessThan((size[0] ?? 0) / 2 - 30);
});

test('the pickup makes room for the note that the taxi was last seen long ago', async () => {
  const {car, map} = await approaching(300, [390, 844], 435);
  const pickup = () => onScreen(map.camera, PICKUP, [390, 844]).y;
  const before = pickup();
  // No new fix arrives in this time, so the note takes its 56 px and the room for the flag starts
  // at 146 instead of 90.
  await vi.advanceTimersByTimeAsync(62_000);
  expect(pickup()).toBeGreaterThan(before + 25);
  expect(onScreen(map.camera, car, [390, 844]).y).toBeLessThan(435);
});

// A panel at 130 leaves 104 px even with the lowered top, under the 110 where the pair begins to
// count, so the plain follow view remains.
test('where the panel leaves only a strip, the taxi alone is shown, and large', async () => {
  const {frame, car} = await approaching(500, [375, 553], 130);
  expect(frame.zoom).toBeGreaterThan(17);
  const {x, y} = onScreen(frame, car, [375, 553]);
  // Negative precision widens the tolerance: -1 allows 5 px, -1.5 about 16.
  expect([x, y]).toEqual([expect.closeTo(187, -1), expect.closeTo(97, -1.5)]);
});

test('the taxi is drawn larger only from afar, where the view is flatter, too', async () => {
  const seen = async (metres: number) => {
    const {scene, map} = await approaching(metres, [390, 844], 435);
    // Read before the zoom is overwritten below, as the scale is asked for again there.
    const near = {scale: scene.passengerVehicleScale(), pitch: map.camera.pitch};
    map.camera = {...map.camera, zoom: 14.5};
    scene.stopFollow();
    return {...near, route: scene.passengerVehicleScale()};
  };
  const [near, far] = [await seen(400), await seen(1600)];
  expect(near).toEqual({scale: 1.65, pitch: expect.closeTo(58, 0), route: expect.closeTo(11.25, 1)});
  expect(far.scale).toBeGreaterThan(10);
  expect(far.pitch).toBeLessThanOrEqual(40);
});
