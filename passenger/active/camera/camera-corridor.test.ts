/*
 * Checks the sight line from camera to car among houses laid out in metres around it, then the
 * corridor that turns the view to keep that line free. The corridor tests pass the time in
 * milliseconds, swap the houses and call invalidate so that they are looked at again. Because the
 * corridor keeps its held offset, waits and turns between calls, the order and times of the calls
 * matter.
 */
import type {Feature} from 'geojson';
import {expect, test, vi} from 'vitest';
import type {LngLat} from '../types.ts';
import {PassengerCameraCorridor} from './camera-corridor.ts';
import {groundOffset, groundPoint} from './ground-fit.ts';
import {buildingCameraOccluder, passengerCameraSweepClear, routeCameraFocus} from './sight-lines.ts';

const CAR = {lng: 24.7496, lat: 42.1437, heading: 0};

type Box = [west: number, south: number, east: number, north: number];

const ring = ([west, south, east, north]: Box): LngLat[] =>
  [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
    [west, south],
  ].map(([x = 0, y = 0]) => groundPoint(CAR, {east: x, north: y}));

interface House {
  height?: number;
  courtyard?: Box;
  /** More properties of the drawn feature. */
  [property: string]: unknown;
}

/** A house with straight walls, in metres from the car. */
function house(walls: Box, {height = 20, courtyard, ...properties}: House = {}) {
  return {
    type: 'Feature',
    id: 7,
    properties: {render_height: height, ...properties},
    geometry: {type: 'Polygon', coordinates: [ring(walls), ...(courtyard ? [ring(courtyard)] : [])]},
  } as Feature;
}

/** Seen from behind the car, at a slope of 45°: the line to the camera is as high as it is long. */
const hides = (feature: Feature, change: object = {}) =>
  buildingCameraOccluder([feature], CAR, {bearing: 0, pitch: 45, ...change});

test('a house behind the car hides it, and the nearest one counts', () => {
  // The far house is listed first and is taller, so neither order nor height decides, only the
  // wall at 10 m against the one at 10.5 m.
  const near = house([-5, -20, 5, -10], {source_feature_id: 'near'});
  const far = house([-5, -60, 5, -10.5], {height: 200});
  const occluder = buildingCameraOccluder([far, near], CAR, {bearing: 0, pitch: 45});
  expect(occluder).toMatchObject({sourceFeatureId: 'near', height: 20, base: 0});
  expect(occluder?.distance).toBeCloseTo(10, 5);
  expect(occluder?.rayHeight).toBeCloseTo(11.5, 5);
});

// The line is 11.5 m high at the wall 10 m away and 16.5 m high at 15 m, where the pillared houses
// end: a base at 17 m lets it out below, one at 16 m does not.
test.each<[string, Feature, boolean]>([
  ['lower than the line by more than the margin', house([-5, -20, 5, -10], {height: 10.3}), false],
  ['lower than the line within the margin', house([-5, -20, 5, -10], {height: 10.6}), true],
  ['on pillars above the line', house([-5, -15, 5, -10], {height: 40, render_min_height: 17}), false],
  ['on pillars that the line meets', house([-5, -15, 5, -10], {height: 40, render_min_height: 16}), true],
  ['around the car, with a courtyard', house([-90, -90, 90, 90], {height: 60, courtyard: [-80, -80, 80, 80]}), false],
  ['beside the line', house([5, -20, 15, -10]), false],
  ['that is not drawn', house([-5, -20, 5, -10], {hide_3d: true}), false],
  ['too tall to be true', house([-5, -20, 5, -10], {height: 501}), false],
])('a house %s: hidden is %s', (_, feature, hidden) => {
  expect(hides(feature) !== null).toBe(hidden);
});

test('from a bridge the camera looks over lower houses', () => {
  const feature = house([-5, -20, 5, -10], {height: 12});
  expect(hides(feature)).not.toBeNull();
  // The altitude lifts the line from 11.5 m to 17.5 m at the wall, over the 12 m house.
  expect(buildingCameraOccluder([feature], {...CAR, altitude: 6}, {bearing: 0, pitch: 45})).toBeNull();
});

test('a turn is free of houses only when none comes near any line on its way', () => {
  const between = house([-12, -50, -8, -45]); // some 12° to the left, seen from the car
  const clear = (from: number, to: number, feature = between) => passengerCameraSweepClear([feature], [CAR], from, to);
  // The camera stands opposite its bearing, so the house is in the way at about 12. From 350 to 5
  // the sweep takes the short 15° through north; the long way round would meet it.
  expect([clear(0, 30), clear(0, 5), clear(350, 5), clear(0, 91)]).toEqual([false, true, true, false]);
  const broken = house([500, 500, 510, 510]);
  broken.geometry = {type: 'Polygon', coordinates: [[[Number.NaN, 0]]]};
  // A ring that cannot be read counts as in the way, however far off the house was.
  expect(clear(0, 5, broken)).toBe(false);
});

test('the road ahead is looked up by its length, and a short one ends at its end', () => {
  const road: LngLat[] = [
    [CAR.lng, CAR.lat],
    groundPoint(CAR, {east: 0, north: 10}),
    groundPoint(CAR, {east: 9, north: 10}),
  ];
  // The road is 19 m long, so 15 m ends 5 m into its eastward leg and 30 m at its last point.
  const ahead = (metres: number) => groundOffset(CAR, routeCameraFocus(road, metres) ?? CAR);
  expect(ahead(15).east).toBeCloseTo(5, 3);
  expect(ahead(30).east).toBeCloseTo(9, 3);
  expect(routeCameraFocus([[1, 2]])).toBeNull();
  expect(
    routeCameraFocus([
      [1, 2],
      [Number.NaN, 2],
    ]),
  ).toBeNull();
});

/**
 * Houses that hide the car from every view with one of these offsets, degrees from the line behind it. Each is a post so
 * far away that it covers about a degree.
 */
const posts = (...offsets: number[]) =>
  offsets.map(offset => {
    // The view with offset 12 has its camera at compass direction 168, so that post stands 21 m
    // east and 98 m south.
    const away = ((180 - offset) * Math.PI) / 180;
    const [x, y] = [100 * Math.sin(away), 100 * Math.cos(away)];
    return house([x - 3, y - 3, x + 3, y + 3], {height: 400});
  });

function street(houses: Feature[] = []) {
  const state = {houses};
  // Reads the state on each call, so a test can replace the houses later; the call count tells how
  // often the corridor inspected them.
  const buildings = vi.fn(() => state.houses);
  const corridor = new PassengerCameraCorridor(buildings);
  const look = (offset: number, now: number, {animate = false, ...pose}: {animate?: boolean; heading?: number} = {}) =>
    corridor.update({...CAR, ...pose}, {bearing: -offset, pitch: 60, animate}, now);
  return {state, buildings, corridor, look};
}

// The steps keep the side of the plan: at −18 with −12 blocked as well, the next is −8. With even
// 0 blocked the view goes there and reports the house.
test.each([
  [12, [12], 8, false],
  [-18, [-18, -12], -8, false],
  [24, [24], 18, false],
  [12, [12, 8, 4, 0], 0, true],
  [12, [], 12, false],
])('planned at %s° with houses at %j the camera looks from %s°', (desired, at, offset, occluded) => {
  const {look} = street(posts(...at));
  expect(look(desired, 0)).toMatchObject({offset, occluded, desiredOccluded: at.length > 0});
});

test('a view far aside is left alone', () => {
  const {look, buildings} = street(posts(50));
  expect(look(50, 0)).toMatchObject({bearing: -50, offset: 50});
  expect(buildings).not.toHaveBeenCalled();
});

test('houses are looked at only after a pause and a change, and a free view follows its plan meanwhile', () => {
  const {look, buildings, corridor} = street();
  look(12, 0);
  expect(look(14, 300).offset).toBe(14);
  // The 600 ms pause is over, but the plan is again that of the look at 0.
  look(12, 700);
  expect(buildings).toHaveBeenCalledTimes(1);
  look(12, 800, {heading: 1});
  corridor.invalidate();
  // Only 500 ms after the look at 800, so the new revision waits until 1400.
  look(12, 1300);
  expect(buildings).toHaveBeenCalledTimes(2);
  look(12, 1400);
  expect(buildings).toHaveBeenCalledTimes(3);
});

test('a narrowed view stays for ten seconds after its reason has gone, also for a car that stands', () => {
  const {state, look, corridor} = street(posts(12));
  look(12, 0);
  state.houses = [];
  corridor.invalidate();
  // The wait starts with the look at 1000, the first to find 12° free; at 11 000 the elapsed time
  // alone makes another look due.
  expect([look(12, 1000), look(12, 10_900), look(12, 11_000)].map(({offset}) => offset)).toEqual([8, 8, 12]);
});

test('between houses with gaps the view widens only as far as it has been free for ten seconds', () => {
  const {state, look, corridor} = street();
  const seen = ([now, ...at]: readonly [number, ...number[]]) => {
    state.houses = posts(...at);
    corridor.invalidate();
    return look(30, now).offset;
  };
  // Each row is a time and the offsets with posts. From 1000 on the view was free to 24, then only
  // to 18, so at 11 000 it opens to 18, although 24 is free again.
  const passing = [[0, 30, 24, 18], [1000, 30], [4000, 30, 24], [8000], [11_000, 30], [12_000], [22_000]] as const;
  expect(passing.map(seen)).toEqual([12, 12, 12, 12, 18, 18, 30]);
});

test('the camera turns gently where the way is free, and at once where a house is in it', () => {
  const {state, look, corridor} = street();
  look(12, 0, {animate: true});
  state.houses = posts(12.5);
  corridor.invalidate();
  expect(look(12, 1000, {animate: true})).toMatchObject({offset: 8, renderOffset: 8}); // the post stands in the way

  state.houses = [];
  corridor.invalidate();
  look(12, 2000, {animate: true});
  // A turn of 4° would take 250 ms at 62.5 ms per degree, but 450 ms is the least; halfway, at 12
  // 225, it shows 10.
  const back = look(12, 12_000, {animate: true});
  expect(back).toMatchObject({offset: 12, renderOffset: 8});
  const during = corridor.rendered(12, 12_225);
  expect(during).toBeCloseTo(10, 5);
  expect(corridor.rendered(12, 12_450)).toBe(12);
  expect(corridor.renderBlend).toBeNull();
});

test('the bearing is that of the line behind the car less the offset', () => {
  const {corridor} = street();
  // The plan is 5 − 350, wrapped to 15, and 5 − 15 = −10 is shown as 350.
  const {bearing} = corridor.update({...CAR, heading: 5}, {bearing: 350, pitch: 60}, 0);
  expect(bearing).toBe(350);
});
