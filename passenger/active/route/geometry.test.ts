/*
 * Pins down, with planar scenes laid out in metres, how a driver's fix becomes the drawn car.
 * Small helpers turn metre offsets near the equator into coordinates and back, so each bound can
 * be probed from both sides. The cases run from angle and matching primitives, through filtering a
 * fix against the previous pose and joining an old road to a new one, to timed movement along a
 * path. Many expectations use `toBe`, because returning the very same pose or route is how the
 * functions say that nothing changed.
 */
import {expect, test} from 'vitest';
import {validPosition} from '../../../shared/ground.ts';
import type {LngLat, VehiclePose} from '../types.ts';
import {
  chooseQuality,
  interpolatePose,
  isRestOf,
  type MeasuredFix,
  nearestRoutePoint,
  passengerVehiclePose,
  type Route,
  retainRoutePresentation,
  routeCoordinates,
  routePoseTransition,
  shortestAngle,
  splitRoute,
} from './geometry.ts';

/** Metres east and north of a point near the equator, where both axes have one scale. */
const DEGREE = 111_320;
const m = (east: number, north: number): LngLat => [east / DEGREE, north / DEGREE];
const at = (east: number, north: number, heading = 0): VehiclePose => ({
  lng: east / DEGREE,
  lat: north / DEGREE,
  heading,
});
const metres = ({lng, lat}: {lng: number; lat: number}) => [lng * DEGREE, lat * DEGREE];
const near = (value: number, digits = 3) => expect.closeTo(value, digits);

test('headings turn the shorter way', () => {
  // Half a turn gives (180 + 540) % 360 − 180 = −180, so the sign of an exact reversal is fixed.
  expect([shortestAngle(0, 180), shortestAngle(350, 10), shortestAngle(10, 350)]).toEqual([-180, 20, -20]);
  expect(interpolatePose(at(0, 0, 350), at(10, 0, 10), 0.5)).toMatchObject({heading: 0});
  // The share is limited to 1, so a late animation frame cannot overshoot the target pose.
  expect(interpolatePose(at(0, 0, 350), at(10, 0, 10), 2)).toEqual(at(10, 0, 10));
});

test('a route from the server is turned round and loses what is no position', () => {
  // A latitude of 95 is out of range and strings are not coerced; a third element is ignored.
  expect(routeCoordinates([[42.15, 24.75], [95, 24.7], [42.16, 24.76, 3], ['42', 24], null])).toEqual([
    [24.75, 42.15],
    [24.76, 42.16],
  ]);
  expect(routeCoordinates('42.15,24.75')).toEqual([]);
  expect([validPosition({lat: 90, lng: 180}), validPosition({lat: 90.1, lng: 0}), validPosition(null)]).toEqual([
    true,
    false,
    false,
  ]);
});

test('of two segments at the same distance the earlier one wins', () => {
  const route = [m(0, 0), m(100, 0), m(0, 0)];
  expect(nearestRoutePoint(route, at(50, 5))).toMatchObject({index: 0, distanceM: near(5)});
  // Course 270 runs against the eastbound segment, which scores 5 + 5 = 10 m while the westbound
  // one stays at 5. The penalty affects only the choice: `distanceM` remains the real distance.
  expect(nearestRoutePoint(route, at(50, 5), 270)).toMatchObject({index: 1, distanceM: near(5)});
  // A NaN vertex makes a NaN score, which fails `score < best` and cannot displace a good match.
  expect(nearestRoutePoint([...route, [Number.NaN, 0]], at(50, 5)).index).toBe(0);
});

test('a car keeps the street it is on while its course turns, and else takes the carriageway of its course', () => {
  const route = [m(0, 0), m(200, 0), m(200, 2), m(0, 2)];
  // Within 0.08 m the 5 m penalty shrinks to 0.005 m, so segment 0 scores 0.055 against 1.95. At
  // 0.1 m the full penalty applies, and 5.1 loses to 1.9.
  expect(nearestRoutePoint(route, at(100, 0.05), 270).index).toBe(0);
  expect(nearestRoutePoint(route, at(100, 0.1), 270).index).toBe(2);
});

test('a route is cut at a car that is within 75 m of it', () => {
  const route = [m(0, 0), m(100, 0), m(200, 0)];
  const {completed, remaining} = splitRoute(route, at(150, 74.99));
  // The cut point ends one half and begins the other, so the two lines meet without a gap.
  expect(completed).toEqual([route[0], route[1], [near(150 / DEGREE, 9), 0]]);
  expect(remaining).toEqual([completed[2], route[2]]);
  expect(splitRoute(route, at(150, 75.01))).toEqual({completed: [], remaining: route});
  expect(splitRoute([m(0, 0)], at(0, 0))).toEqual({completed: [], remaining: [m(0, 0)]});
  expect(splitRoute(route, null).remaining).toBe(route);
});

const STREET = [m(0, 0), m(1000, 0)];
const fix = (east: number, north: number, more: Partial<MeasuredFix> = {}): MeasuredFix => ({
  ...m(0, 0),
  lng: east / DEGREE,
  lat: north / DEGREE,
  ...more,
});

// The joining bound is accuracy + 4, held between 8 and 27 m. Accuracy 2 gives 8, a missing one
// counts as 10 and gives 14, and 30 is capped at 27.
test.each([
  [{accuracy: 2}, 7.9, 8.1],
  [{accuracy: 10}, 13.9, 14.1],
  [{}, 13.9, 14.1],
  [{accuracy: 30}, 26.9, 27.1],
])('a fix with %j joins the road from %d m and not from %d m', (accuracy, inside, outside) => {
  expect(metres(passengerVehiclePose(STREET, fix(500, inside, accuracy)))).toEqual([near(500), near(0)]);
  expect(metres(passengerVehiclePose(STREET, fix(500, outside, accuracy)))).toEqual([near(500), near(outside)]);
});

test.each([
  ['parked, 11.4 m of drift', {accuracy: 10, speed: 0}, 11.4, true],
  ['parked, 11.6 m', {accuracy: 10, speed: 0}, 11.6, false],
  ['driving, 3.1 m', {accuracy: 10, speed: 9}, 3.1, true],
  ['driving, 3.3 m', {accuracy: 10, speed: 9}, 3.3, false],
  ['driving with a poor fix, 22.4 m', {accuracy: 30, speed: 9}, 22.4, true],
  ['driving with a poor fix, 22.6 m', {accuracy: 30, speed: 9}, 22.6, false],
  ['parked with a hopeless fix, 55.1 m', {accuracy: 100, speed: 0}, 55.1, false],
])('%s', (_, measured, east, held) => {
  const previous = at(0, 0, 90);
  expect(passengerVehiclePose([], fix(east, 0, measured), previous) === previous).toBe(held);
});

test('a car never flips on the spot nor slips back a little', () => {
  const previous = at(0, 0, 0);
  const driving = {accuracy: 3, speed: 5};
  expect(passengerVehiclePose([], fix(0, 0.03, {...driving, heading: 120}), previous)).toBe(previous);
  // 5 m exceeds the driving noise of 1.5 m, but a step against the heading is also held up to
  // max(6, 1.5 × 3) = 6 m. At 7 m the car really moves back.
  expect(passengerVehiclePose([], fix(0, -5, driving), previous)).toBe(previous);
  expect(metres(passengerVehiclePose([], fix(0, -7, driving), previous))).toEqual([0, near(-7)]);
});

test('a car that drives back along a street faces its travel', () => {
  // The 30 m travelled west outweigh the 8 m threshold and set the course. It differs from the
  // road's 90 by more than 105 degrees, so the road heading is reversed.
  expect(passengerVehiclePose(STREET, fix(470, 1, {accuracy: 5, speed: 8}), at(500, 0, 90)).heading).toBeCloseTo(
    270,
    6,
  );
});

test('at a corner a precise fix may turn the car before the road does', () => {
  const corner = [m(0, 0), m(100, 0), m(100, 100)];
  const precise = {accuracy: 5, speed: 4, heading: 60};
  // The vertex is 5 m away, within the 7 m reach, and the measured yaw of −30 has the sign of the
  // −90 bend and does not exceed it. The next two cases break one condition each: distance, then
  // direction.
  expect(passengerVehiclePose(corner, fix(95, 0, precise), at(90, 0, 90)).heading).toBe(60);
  expect(passengerVehiclePose(corner, fix(50, 0, precise), at(45, 0, 90)).heading).toBeCloseTo(90, 6);
  expect(passengerVehiclePose(corner, fix(95, 0, {...precise, heading: 120}), at(90, 0, 90)).heading).toBeCloseTo(
    90,
    6,
  );
  const braked = {...precise, speed: 0};
  // The previous speed of 4 keeps this stopped sample precise. Otherwise the 5 m step would fall
  // within the parked noise of 5.75 m and the old pose would stay.
  expect(passengerVehiclePose(corner, fix(95, 0, braked), at(90, 0, 90), 4).heading).toBe(60);
});

test('a new route that starts ahead of the car keeps the road between them', () => {
  const old = [m(0, 0), m(100, 0), m(200, 0), m(300, 0), m(300, 200)];
  const next = [m(250, 0.5), m(300, 0), m(300, 200)];
  // The kept road starts 44 m behind the car, at 150 − 44 = 106, and takes the old vertices before
  // the join at 250.
  const drawn = retainRoutePresentation(old, next, at(150, 0));
  expect(drawn.map(([lng, lat]) => metres({lng, lat}))).toEqual(
    [
      [106, 0],
      [200, 0],
      [250, 0.5],
      [300, 0],
      [300, 200],
    ].map(point => point.map(value => near(value))),
  );
});

// In order, the rows fail on: no road ahead, a join over 1 m off, a first probe 5 m off the old
// road, progress that decreases, a join behind the car, 700 m ahead, and no walked length.
test.each([
  ['starts where the car is', [m(150, 0), m(300, 0)]],
  ['starts 1.5 m beside the old road', [m(250, 1.5), m(300, 0)]],
  ['turns off the old road', [m(250, 0), m(250, 100)]],
  ['runs backwards', [m(250, 0), m(200, 0)]],
  ['starts behind the car', [m(100, 0), m(300, 0)]],
  ['joins more than 650 m ahead', [m(850, 0), m(900, 0)]],
  ['has no length', [m(250, 0), m(250, 0)]],
])('a new route that %s stands alone', (_, next) => {
  expect(retainRoutePresentation([m(0, 0), m(1000, 0)], next, at(150, 0))).toBe(next);
});

// Matching runs from the last vertex backwards. Extra points may lie within 1 m of the piece
// between two vertices, but a skipped corner leaves the next point compared with the wrong piece.
test.each([
  ['begins between two corners', [m(250, 0), m(300, 0), m(300, 200)], true],
  ['carries points of its straight pieces', [m(150, 0), m(250, 0.5), m(300, 0), m(300, 100), m(300, 200)], true],
  ['leaves a corner out', [m(250, 0), m(300, 200)], false],
  ['ends elsewhere', [m(250, 0), m(300, 0), m(300, 190)], false],
  ['begins before it', [m(-50, 0), m(0, 0), m(300, 0), m(300, 200)], false],
  ['is none', [], false],
])('a road that %s', (_, rest, expected) => {
  expect(isRestOf([m(0, 0), m(300, 0), m(300, 200)], rest)).toBe(expected);
});

test('a detour of the old road is not put back', () => {
  const detour = [m(0, 0), m(0, 100), m(50, 100), m(50, 0), m(50, -100)];
  const next = [m(50, 0), m(50, -100)];
  // The join lies 250 m along the old road but only 50 m away directly, beyond the limit of 3 × 50
  // = 150 m.
  expect(retainRoutePresentation(detour, next, at(0, 0))).toBe(next);
});

const CORNER: Route = [m(0, 0), m(50, 0), m(50, 50)];

// The turn zone spans 12 of 100 m. At 3000 ms its share of time is capped at 0.4, reserving 0.4 −
// 0.12 = 0.28, so metre 44 comes at 0.72 × 0.44 = 0.3168. At 6000 ms the share is 0.25 and the
// reserve 0.13.
test.each([
  [3000, 0.3168],
  [6000, 0.3828],
])('in %d ms the car takes the corner slowly, from %d of the time on', (durationMs, begins) => {
  const move = routePoseTransition(CORNER, at(0, 0, 90), at(50, 50, 0), {durationMs});
  const east = (t: number) => metres(move?.(t) ?? at(0, 0));
  expect(east(0.5)).toEqual([near(50, 2), near(0, 2)]);
  expect(east(begins)).toEqual([near(44, 2), near(0, 2)]);
  expect(east(1 - begins)).toEqual([near(50, 2), near(6, 2)]);
  expect(move?.(0.5).heading).toBeCloseTo(45, 1);
  expect(move?.(begins - 0.01).heading).toBeCloseTo(90, 1);
  expect([move?.(0), move?.(1)]).toEqual([at(0, 0, 90), at(50, 50, 0)]);
});

test('vertices on a straight road neither slow the car nor turn it', () => {
  const sampled = Array.from({length: 21}, (_, i) => m(i * 5, 0));
  // Legs whose headings differ by less than 0.5 degrees merge, so no turn is found and time maps
  // linearly to distance.
  const move = routePoseTransition(sampled, at(0, 0, 90), at(100, 0, 90), {durationMs: 3000});
  expect(metres(move?.(0.25) ?? at(0, 0))).toEqual([near(25, 2), near(0)]);
  expect(move?.(0.25).heading).toBeCloseTo(90, 6);
});

test('a few metres follow the road but turn straight', () => {
  // The path is 6 m, under the 8 m from which the road sets the heading, so the heading is
  // interpolated: 90 − 90 × 0.25 = 67.5.
  const move = routePoseTransition(CORNER, at(47, 0, 90), at(50, 3, 0), {durationMs: 1000});
  expect(metres(move?.(0.5) ?? at(0, 0))).toEqual([near(50, 2), near(0, 2)]);
  expect(move?.(0.25).heading).toBeCloseTo(67.5, 6);
});

test('only a pose that was put on the road before may drive back along it', () => {
  const back = (matched: boolean) =>
    routePoseTransition(CORNER, at(50, 40, 0), at(10, 0, 90), {durationMs: 0, matched});
  expect(back(false)).toBeNull();
  expect(metres(back(true)?.(0.5) ?? at(0, 0))).toEqual([near(50, 2), near(0, 2)]);
  const sameStreet = {durationMs: 1000, matched: false};
  // Both ends match one segment, so the order shows only in their distances from its first vertex.
  expect(routePoseTransition(STREET, at(100, 0), at(50, 0), sameStreet)).toBeNull();
});

test('off the route, or round a long way, the car rather moves straight', () => {
  const loop = [m(0, 0), m(0, 75), m(50, 75), m(50, 0)];
  const far = [m(0, 0), m(700, 0)];
  const go = (route: Route, from: VehiclePose, to: VehiclePose, matched = false) =>
    routePoseTransition(route, from, to, {durationMs: 1000, matched}) !== null;
  expect(go(STREET, at(0, 29), at(100, 29))).toBe(true);
  // Matched poses must lie within 3 m of the route, unmatched ones within 30.
  expect(go(STREET, at(0, 29), at(100, 29), true)).toBe(false);
  expect(go(STREET, at(0, 31), at(100, 0))).toBe(false);
  // The way round is 200 m for 50 m direct, over the limit of 150; the next route exceeds the
  // absolute cap of 650 m.
  expect(go(loop, at(0, 0), at(50, 0))).toBe(false);
  expect(go(far, at(0, 0), at(700, 0))).toBe(false);
  expect(go(STREET, at(5, 0), at(5, 0))).toBe(false);
  expect(go([m(0, 0)], at(0, 0), at(5, 0))).toBe(false);
});

// Zero counts as unreported, and either value alone can lower the tier. Data saving is tested
// first, so it overrides strong hardware.
test.each([
  [{}, 'high'],
  [{memory: 2, cores: 8}, 'low'],
  [{memory: 8, cores: 4}, 'medium'],
  [{memory: 6, cores: 6}, 'high'],
  [{memory: 0, cores: 0}, 'high'],
  [{reducedMotion: true}, 'medium'],
  [{memory: 16, cores: 16, saveData: true}, 'low'],
])('a device with %j starts at %s', (device, quality) => {
  expect(chooseQuality(device)).toBe(quality);
});
