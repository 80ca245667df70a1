/*
 * Drives the two camera classes with made-up frames instead of a map and a clock. `follow` feeds
 * every answer of `SteadyCamera` back in as the frame that is shown, as a map would, while `look`
 * gives `SteadyAim` a row of bearings 40 ms apart. Time comes in as `now`, so the results depend
 * on neither the machine nor its speed.
 */
import {expect, test} from 'vitest';
import type {CameraFrame, LatLng} from '../types.ts';
import {wrappedDifference} from './camera.ts';
import {SteadyAim, SteadyCamera} from './steady-camera.ts';

const START = {lat: 42.14, lng: 24.75};
const north = (metres: number) => ({...START, lat: START.lat + metres / 111_320});
const over = ({lng, lat}: LatLng, more: Partial<CameraFrame> = {}): CameraFrame => ({
  center: [lng, lat],
  bearing: 0,
  zoom: 18,
  pitch: 50,
  padding: {top: 0, bottom: 0, left: 0, right: 0},
  ...more,
});

/** Follows a car that drives north at 15 m/s; answers the frame after so many seconds. */
function follow(seconds: number, fps: number, wish: Partial<CameraFrame>, shown = over(START)) {
  const camera = new SteadyCamera();
  let frame = shown;
  let car = START;
  // The first step has no frame before it and counts as 1/60 s; the later ones count by `now`.
  for (let t = 0; t <= seconds * 1000; t += 1000 / fps) {
    car = north((15 * t) / 1000);
    frame = camera.sample(frame, over(car, wish), car, {now: t});
  }
  return {frame, behind: (car.lat - frame.center[1]) * 111_320, camera};
}

test('a car at full speed stays where it is in the picture', () => {
  for (const fps of [60, 12]) expect(Math.abs(follow(3, fps, {}).behind)).toBeLessThan(0.1);
});

test('a phone that draws a frame every other second comes after all the same', () => {
  // Frames come 2 s apart but count for 0.5 s at most: six of them make 3 s of movement. The car
  // drives 30 m between two, which is beyond `JUMP`.
  const {frame} = follow(12, 0.5, {zoom: 16});
  expect(frame.zoom).toBeCloseTo(16, 1);
});

test('another picture is reached within a good second, on a slow phone too, and never overshot', () => {
  const wish = {zoom: 16, bearing: 350, pitch: 20};
  for (const fps of [60, 12]) {
    const {frame} = follow(0.5, fps, wish);
    // After half a second the zoom is near 17.25 on its way from 18 to 16, so the bounds catch
    // both a jump and a crawl.
    expect(frame.zoom).toBeGreaterThan(16.6);
    expect(frame.zoom).toBeLessThan(17.7);
  }
  const {frame, camera} = follow(4, 60, wish);
  // Exact values are right here: once settled, `sample` returns the wanted frame itself.
  expect([frame.zoom, frame.pitch, camera.settled]).toEqual([16, 20, true]);
});

/** Where the camera looks at last, and by how much it has turned, while it should look in one direction after the other. */
function look(bearings: number[], speed = 10) {
  const aim = new SteadyAim();
  let turned = 0;
  let last = bearings[0] ?? 0;
  for (const [i, bearing] of bearings.entries()) {
    const {bearing: now} = aim.hold(over(START, {bearing}), north(speed * i * 0.04), {now: i * 40, calm: false, speed});
    turned += Math.abs(wrappedDifference(now, last));
    last = now;
  }
  return {last, turned, settled: aim.settled};
}

test('the view turns with a corner and hardly with a winding street, and looks straight ahead once the car stands', () => {
  const winding = Array.from({length: 500}, (_, i) => (360 + 12 * Math.sin((i * 40) / 1300)) % 360);
  // At speed 0 the car stays in one place, so the aim makes up 1.6° a step and keeps up with the
  // bends.
  expect(look(winding).turned).toBeLessThan(0.45 * look(winding, 0).turned);
  const corner = Array.from({length: 100}, (_, i) => (330 + Math.min(90, 3 * i)) % 360);
  // The turn leaves the view 8° behind; the 69 steps after it, at 0.04° each, bring that to about
  // 5°.
  expect(Math.abs(wrappedDifference(look(corner).last, 60))).toBeLessThan(8);
  expect(look([...corner, ...corner.map(() => 60)], 0)).toMatchObject({last: 60, settled: true});
});
