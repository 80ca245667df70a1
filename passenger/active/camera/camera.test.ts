/*
 * Fixes the numbers of the ride camera: which state a ride is in, how far the view zooms, tilts
 * and turns for it, and how one view passes into another. Many rows give partial options, so they
 * also pin the defaults of what they leave out. The zoom camera remembers between calls, so the
 * order of lines matters in its test.
 */
import {expect, test} from 'vitest';
import type {CameraFrame} from '../types.ts';
import {
  blendCameraFrames,
  mobilityZoomCamera,
  mobilityZoomPitchLimit,
  PassengerFollowReturn,
  passengerCameraProfile,
  passengerCameraTransition,
  passengerFollowCamera,
  passengerOverviewCamera,
  passengerPitch,
  poseTransitionTiming,
  rideCameraState,
  wrappedDifference,
} from './camera.ts';

const POSE = {lat: 42.14, lng: 24.75, heading: 90};
const TURN = {distance: 18, incomingHeading: 90, outgoingHeading: 180, angle: 90};
const near = (value: number) => expect.closeTo(value, 9);

// Rows come in pairs around a limit. 90 and 900 both belong to the framing, an unknown distance
// counts as far, and a waiting car is near at any distance. In a ride, arrival at 320 beats a turn
// at 50, and a turn below 120 beats speed.
test.each([
  [{status: 'assigned', targetDistance: 89.9}, 'CAR_NEARBY'],
  [{status: 'assigned', targetDistance: 90}, 'APPROACH_FRAMING'],
  [{status: 'assigned', targetDistance: 900}, 'APPROACH_FRAMING'],
  [{status: 'assigned', targetDistance: 900.1}, 'CAR_APPROACHING'],
  [{status: 'assigned'}, 'CAR_APPROACHING'],
  [{status: 'waiting', targetDistance: 5000}, 'CAR_NEARBY'],
  [{status: 'in_progress', targetDistance: 320, nextTurnDistance: 50}, 'ARRIVAL'],
  [{status: 'in_progress', targetDistance: 321, nextTurnDistance: 119, speed: 20}, 'UPCOMING_TURN'],
  [{status: 'in_progress', nextTurnDistance: 120, speed: 11.1}, 'OPEN_ROAD'],
  [{status: 'in_progress', speed: 11}, 'ACTIVE_RIDE'],
  [{status: 'searching'}, 'PICKUP_OVERVIEW'],
  [{status: 'completed'}, 'PICKUP_OVERVIEW'],
  [{}, 'IDLE_CITY'],
] as const)('a ride with %j is %s', (ride, state) => {
  expect(rideCameraState(ride)).toBe(state);
});

// An exact half turn comes out as -180, not 180. 10 - 350 = -340 becomes 20, and a heading past
// 360 needs no wrapping first.
test('half a turn reads backwards, everything else takes the shorter way', () => {
  expect([wrappedDifference(180, 0), wrappedDifference(10, 350), wrappedDifference(350, 370)]).toEqual([-180, 20, -20]);
});

test.each([
  ['high', 'navigation', '2d', true, 0],
  ['low', 'approach', '3d', true, 36],
  ['low', 'approach', '3d', false, 0],
  ['medium', 'approach', '3d', false, 60],
  ['ultra', 'navigation', '3d', false, 56],
] as const)('%s %s %s with native 3D %s tilts by %d', (quality, mode, display, native, pitch) => {
  expect(passengerPitch(quality, mode, display, native)).toBe(pitch);
});

test('the tilt limit opens towards the street', () => {
  // 14.7 is midway between 13, where the limit is 0, and 16.4, where it is 62, hence 31. A zoom
  // that is no number gets the full 62.
  expect([12, 13, 14.7, 16.4, 19, Number.NaN].map(zoom => mobilityZoomPitchLimit(zoom))).toEqual([
    0,
    0,
    near(31),
    near(62),
    62,
    62,
  ]);
  // An overview may tilt earlier: 26 at 12.5, where the street limit is still 0. Zoom 14 lies
  // 0.411 of the way from 12.5 to 16.15; smoothstep makes that 0.368, and 26 + 36 * 0.368 = 39.24.
  const overview = [11.3, 12.35, 12.5, 14, 16.15].map(zoom => mobilityZoomPitchLimit(zoom, true));
  expect(overview).toEqual([0, near(26), 26, expect.closeTo(39.24, 2), near(62)]);
});

test("zooming out flattens the view and zooming in brings the passenger's tilt back", () => {
  const camera = mobilityZoomCamera();
  expect(camera.update({zoom: 17, pitch: 50})).toEqual({pitch: 50});
  expect(camera.update({zoom: 14.7, pitch: 50}).pitch).toBeCloseTo(31, 9);
  expect(camera.update({zoom: 14, pitch: 31}).pitch).toBeLessThan(31);
  // This pitch is exactly the limit at 14, so it passes for the camera's own flattening and the
  // earlier 50 comes back. The 20 on the next line is the passenger's and replaces it.
  expect(camera.update({zoom: 17, pitch: mobilityZoomPitchLimit(14)})).toEqual({pitch: 50});
  expect(camera.update({zoom: 17, pitch: 20})).toEqual({pitch: 20});
  expect(camera.update({zoom: 17, pitch: 60}, {pitchScale: 0.5})).toEqual({pitch: 31});

  // Without the spatial view no pitch is set, and the remembered 60 is forgotten: the 31 that
  // follows stays 31.
  expect(camera.update({zoom: 17, pitch: 60}, {spatial: false})).toEqual({});
  expect(camera.update({zoom: 17, pitch: 31})).toEqual({pitch: 31});
  expect(camera.update({zoom: 17, pitch: Number.NaN})).toEqual({});
});

test('discrete moves take their own time, and none under reduced motion', () => {
  const actions = ['projection', 'center', 'frame', 'recenter'] as const;
  expect(actions.map(action => passengerCameraTransition(action).duration)).toEqual([320, 360, 440, 440]);
  expect(passengerCameraTransition('frame', true).duration).toBe(0);
  // A cubic ease-out: 1 - 0.5 ** 3 = 0.875.
  expect(passengerCameraTransition('frame').easing(0.5)).toBe(0.875);
});

// The time follows the gap between fixes, held between 350 and 5000 ms. After 16 s the car jumps,
// yet a path of 33 lets even 20 s be interpolated, and a path of 231 may take 7 s. Immediate and
// reduced motion still count as interpolated, but over 0 ms.
test.each([
  [{elapsedMs: 200}, true, 350],
  [{elapsedMs: 4000}, true, 4000],
  [{elapsedMs: 12_000}, true, 5000],
  [{elapsedMs: 15_000}, true, 5000],
  [{elapsedMs: 16_000}, false, 0],
  [{elapsedMs: 0}, false, 0],
  [{elapsedMs: Number.NaN}, false, 0],
  [{elapsedMs: 4000, hasPrevious: false}, false, 0],
  [{elapsedMs: 4000, immediate: true}, true, 0],
  [{elapsedMs: 4000, reducedMotion: true}, true, 0],
  [{elapsedMs: 20_000, path: 33}, true, 5000],
  [{elapsedMs: 20_000, path: 170}, false, 0],
  [{elapsedMs: 2000, path: 231}, true, 7000],
  [{elapsedMs: 2000, path: 225, speed: 30}, true, 3000],
  [{elapsedMs: 1000, path: 39, speed: 39}, true, 1000],
])('a fix after %j: interpolate %s over %d ms', (fix, interpolate, duration) => {
  expect(poseTransitionTiming({hasPrevious: true, ...fix})).toEqual({interpolate, duration});
});

// 0.352 is smoothstep at 0.4, so that row takes only part of a half-level step back. The last row
// shows that a turn without a usable angle is ignored: it equals the plain active ride.
test.each([
  [{mode: 'approach', state: 'CAR_APPROACHING'}, 17.7, 60, 18],
  [{mode: 'approach', state: 'CAR_NEARBY', speed: 22}, 18.82, 62, 18],
  [{mode: 'approach', state: 'UPCOMING_TURN', speed: 22, nextTurnDistance: 18}, 17.67, 58.5, 19],
  [{state: 'ARRIVAL'}, 18.35, 53, 10],
  [{state: 'ACTIVE_RIDE'}, 17.95, 56, 12],
  [{state: 'OPEN_ROAD', speed: 22, routeAheadDistance: 500}, 17.7, 59, 14],
  [{speed: 22, routeAheadDistance: 500}, 17.4, 59, 14],
  [{routeAheadDistance: 200, nextTurnDistance: 170}, 17.825, 56, 12],
  [{routeAheadDistance: 500, nextTurnDistance: 160}, 17.95 - 0.5 * 0.352, 56, 12],
  [{state: 'UPCOMING_TURN', nextTurnDistance: 18, turnFraming: TURN}, 17.5, 55, 10],
  [{state: 'ACTIVE_RIDE', speed: 22, nextTurnDistance: 18, turnFraming: TURN}, 17.4, 58, 12],
  [{state: 'ACTIVE_RIDE', turnFraming: {...TURN, angle: Number.NaN}}, 17.95, 56, 12],
] as const)('the profile of %j', (context, zoom, pitch, bearingOffset) => {
  const profile = passengerCameraProfile(context);
  expect(profile.zoom).toBeCloseTo(zoom, 4);
  expect(profile.pitch).toBeCloseTo(pitch, 4);
  expect(profile.bearingOffset).toBeCloseTo(bearingOffset, 4);
});

const phone = {pose: POSE, width: 390, height: 844};

// The heading is 90. Tilted views stand 12 or 8 degrees to one side of it, and a framed right turn
// swings them past it, to 100 or 110. Flat views, and low quality even when tilted, keep 90.
test.each([
  [{state: 'ACTIVE_RIDE'}, 17.95, 56, 78],
  [{near: true, mode: 'approach'}, 18.95, 48, 82],
  [{near: true}, 19.06, 48, 82],
  [{near: true, speed: 22}, 18.9, 50, 82],
  [{near: true, turnFraming: {...TURN, distance: 8}}, 18.78, 46, 100],
  [{near: true, displayMode: '2d', turnFraming: {...TURN, distance: 8}}, 18.28, 0, 90],
  [{near: true, quality: 'low', native3dOnLow: true}, 17.65, 36, 90],
  [{quality: 'low', state: 'ARRIVAL'}, 16.4, 0, 90],
  [{displayMode: '2d', state: 'OPEN_ROAD', speed: 22}, 17, 0, 90],
  [{displayMode: '2d', state: 'ARRIVAL'}, 17.6, 0, 90],
  [{displayMode: '2d', state: 'UPCOMING_TURN', turnFraming: TURN}, 17.17, 0, 90],
  [{state: 'UPCOMING_TURN', nextTurnDistance: 18, turnFraming: TURN}, 17.5, 55, 110],
] as const)('following with %j', (options, zoom, pitch, bearing) => {
  const frame = passengerFollowCamera({...phone, ...options});
  expect(frame.center).toEqual([24.75, 42.14]);
  expect(frame.zoom).toBeCloseTo(zoom, 9);
  expect(frame.pitch).toBeCloseTo(pitch, 9);
  expect(frame.bearing).toBeCloseTo(bearing, 9);
});

test('the car stands low in the clear part of the screen', () => {
  // 844 - 84 - 160 leaves 600 clear, and a share of that is added on top. With 84 + 216 = 300
  // above and 160 below, the middle of the free area is at 492, under the screen's middle at 422.
  const bottom = {left: 0, right: 0, bottom: 160};
  expect(passengerFollowCamera(phone).padding).toEqual({...bottom, top: 84 + 600 * 0.36});
  expect(passengerFollowCamera({...phone, near: true}).padding).toEqual({...bottom, top: 84 + 600 * 0.08});
  expect(passengerFollowCamera({...phone, width: 1000, height: 832}).padding).toEqual({
    top: 72 + 600 * 0.3,
    bottom: 160,
    left: 16,
    right: 16,
  });
  expect(passengerFollowCamera({...phone, insets: {top: -5, bottom: 844}}).padding).toEqual({
    top: 0,
    bottom: 844,
    left: 0,
    right: 0,
  });
});

test('a short clear strip steps back until the whole car fits', () => {
  const zoom = (clear: number) =>
    passengerFollowCamera({...phone, near: true, insets: {bottom: 844 - clear}}).zoom - 19.06;
  // One zoom level halves the scale, so the step back is a log2. A strip of 140 needs none; one of
  // 50 is counted as 72, which limits the step to about 0.96.
  expect([zoom(140), zoom(50)]).toEqual([near(0), near(Math.log2(72 / 140))]);
});

test('the whole route is seen from the north', () => {
  expect(passengerOverviewCamera()).toEqual({
    padding: {top: 100, bottom: 260, left: 48, right: 48},
    pitch: 36,
    bearing: 0,
    maxZoom: 16.6,
  });
  const pitch = (options: Parameters<typeof passengerOverviewCamera>[0]) => passengerOverviewCamera(options).pitch;
  expect([pitch({quality: 'low', native3dOnLow: true}), pitch({quality: 'low'}), pitch({displayMode: '2d'})]).toEqual([
    24, 0, 0,
  ]);
});

const frame = (values: Partial<CameraFrame>): CameraFrame => ({
  center: [0, 0],
  bearing: 0,
  zoom: 16,
  pitch: 0,
  padding: {top: 0, bottom: 0, left: 0, right: 0},
  ...values,
});

test('a blend turns the shorter way and zooms through ground coverage', () => {
  const from = frame({bearing: 350, zoom: 18, pitch: 40});
  const to = frame({center: [1, 2], bearing: 30, zoom: 14, padding: {top: 100, bottom: 0, left: 0, right: 0}});
  // Bearing goes 350, 370, which is 10. Zoom 14 covers 16 times the width of 18; the mean is 8.5,
  // and 18 - log2(8.5) = 14.9125, not the plain 16.
  expect(blendCameraFrames(from, to, 0.5)).toEqual({
    center: [0.5, 1],
    bearing: 10,
    zoom: expect.closeTo(14.9125, 4),
    pitch: 20,
    padding: {top: 50, bottom: 0, left: 0, right: 0},
  });
  expect(blendCameraFrames(from, to, -1)).toBe(from);
  expect(blendCameraFrames(from, to, 2)).toBe(to);
});

test('a return to the car starts where the camera is and travels with the car', () => {
  const origin = {center: {lng: 24.76, lat: 42.14}, bearing: 60, zoom: 15, pitch: 20, padding: {top: 10}};
  const back = new PassengerFollowReturn({origin, pose: POSE, now: 1000});
  const moved = {...POSE, lng: 24.8, heading: 100};
  const destination = frame({center: [24.8, 42.14], bearing: 90, zoom: 18, pitch: 56});

  // The start is kept relative to the car: 0.01 degrees east of it and 30 short of its heading.
  // The car has since moved to 24.8 and turned to 100, hence 24.81 and 70. Missing paddings become
  // 0.
  expect(back.sample({destination, pose: moved, now: 1000})).toEqual({
    options: frame({
      center: [near(24.81), 42.14],
      bearing: 70,
      zoom: 15,
      pitch: 20,
      padding: {top: 10, bottom: 0, left: 0, right: 0},
    }),
    done: false,
  });
  // 400 of 800 ms is half the time but 0.875 of the way after easing. Zoom runs straight here, 15
  // + 2.625, unlike in the blend above.
  const halfway = back.sample({destination, pose: moved, now: 1400}).options;
  expect([halfway.bearing, halfway.zoom]).toEqual([near(70 + 0.875 * 20), near(15 + 0.875 * 3)]);
  const end = back.sample({destination, pose: moved, now: 1800});
  expect(end.options).toBe(destination);
  expect(end.done).toBe(true);
});
