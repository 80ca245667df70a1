/*
 * Checks which map records become structures, how high their decks stand, which deck carries a car
 * and which decks are picked for drawing. Records pass through `indexOf`, and the functions under
 * test read the index it returns. Places are written in metres, so the expected heights and slopes
 * can be worked out by hand.
 */
import {describe, expect, test} from 'vitest';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import {
  createGradeRoadIndex,
  gradeRoadAltitude,
  gradeRoadElevation,
  gradeRoadSlope,
  gradeRoadVisualPose,
  type RoadStructure,
  sampled,
  visibleGradeRoads,
} from './grade-separated-geometry.ts';
import {indexOf, mappedRoad, places} from './roads.fixture.ts';

/**
 * Fails the test unless exactly one structure came out, so the cast cannot hide an empty list.
 */
const only = (structures: readonly RoadStructure[]): RoadStructure => {
  expect(structures).toHaveLength(1);
  return structures[0] as RoadStructure;
};
const poseAt = (x: number, y: number, heading?: number) => {
  const [lng, lat] = fromLocalMetres([x, y]);
  return {lng, lat, ...(heading !== undefined && {heading})};
};

describe('reading structures', () => {
  test('a plain road of the map becomes a bridge with estimated measures', () => {
    expect(only(indexOf(mappedRoad()).bridges).properties).toMatchObject({
      structure_kind: 'bridge',
      width_m: 7.4,
      width_source: 'road-class-cartographic-width-estimate',
      width_estimated: true,
      deck_height_m: 5,
      deck_thickness_m: 0.6,
    });
    expect(only(indexOf(mappedRoad({class: 'path'})).walkways).width).toBe(1.3);
    expect(only(indexOf(mappedRoad({brunnel: 'tunnel', layer: -1})).tunnels).width).toBe(7.4);
  });

  // A record with its own `structure_kind` skips the estimates, and a height not marked as
  // estimated is not capped. A walkway may be as narrow as 1 m, where a bridge needs 2 m.
  test('a surveyed structure keeps what it says', () => {
    const surveyed = {structure_kind: 'walkway', width_m: 1.5, deck_height_m: 7, deck_height_estimated: false};
    const {id, width, properties} = only(indexOf(mappedRoad(surveyed)).walkways);
    expect([id, width, properties.deck_height_m]).toEqual(['way:1', 1.5, 7]);
  });

  test.each([
    ['on another layer', mappedRoad({layer: 2})],
    ['whose layer is text', mappedRoad({layer: '1'})],
    ['too narrow for cars', mappedRoad({width_m: 1.5})],
    ['too wide', mappedRoad({width_m: 41})],
    ['for walkers in a tunnel', mappedRoad({brunnel: 'tunnel', layer: -1, class: 'path'})],
    ['with altitudes in its line', mappedRoad({}, [[24.75, 42.14, 3] as never, [24.76, 42.14]])],
    ['shorter than 2 m', mappedRoad({}, places([0, 0], [1.9, 0]))],
    ['longer than 4 km', mappedRoad({}, places([0, 0], [4001, 0]))],
    ['whose deck height is text', mappedRoad({structure_kind: 'bridge', width_m: 8, deck_height_m: '5'})],
  ])('a structure %s is left out', (_, feature) => {
    expect(indexOf(feature)).toEqual({bridges: [], walkways: [], tunnels: []});
  });

  test('a file without features has no structures', () => {
    for (const file of [undefined, null, {}]) {
      expect(createGradeRoadIndex(file)).toEqual({bridges: [], walkways: [], tunnels: []});
    }
  });
});

describe('height of a deck', () => {
  // A ramp is half the length but at most 35 m, and an estimated deck with two free ends rises at
  // most 0.18 of its ramp: 40 m gives 20 m and 3.6 m. At 100 m the cap would be 6.3 m, so the
  // estimate of 5 m stays.
  test.each([
    [40, 3.6, 20],
    [100, 5, 35],
  ])('a bridge of %i m stands %f m high after ramps of %i m', (length, height, ramp) => {
    const bridge = only(indexOf(mappedRoad({}, places([0, 0], [length, 0]))).bridges);
    expect(gradeRoadElevation(bridge, 0)).toBe(0);
    expect(gradeRoadElevation(bridge, ramp / 2)).toBeCloseTo(height / 2, 5);
    // Halfway up the ramp the slope is 6 × 0.5 × 0.5 = 1.5 times the average rise, height over
    // ramp.
    expect(gradeRoadSlope(bridge, ramp / 2)).toBeCloseTo((1.5 * height) / ramp, 5);
    expect(gradeRoadElevation(bridge, ramp)).toBeCloseTo(height, 5);
    expect(gradeRoadSlope(bridge, length - ramp / 2)).toBeCloseTo((-1.5 * height) / ramp, 5);
    expect(gradeRoadElevation(bridge, length)).toBeCloseTo(0, 9);
  });

  test('bridges that meet are one deck; a footbridge beside them is not part of it', () => {
    const [first, second] = indexOf(
      mappedRoad({}, places([0, 0], [40, 0])),
      mappedRoad({}, places([40, 0], [80, 0])),
      mappedRoad({class: 'path'}, places([80, 0], [120, 0])),
    ).bridges as [RoadStructure, RoadStructure];
    // Two bridges share the end at 40 m, so it is not free and stays up; with one end joined, the
    // 3.6 m cap does not apply either.
    expect([0, 20, 40].map(metres => gradeRoadElevation(first, metres))).toEqual([0, 5, 5]);
    expect([second.startExposed, second.endExposed]).toEqual([false, true]);
  });

  test('a closed bridge has no ramps', () => {
    // First and last point are the same place, which is counted twice, so neither end is free.
    const ring = only(indexOf(mappedRoad({}, places([0, 0], [50, 0], [50, 50], [0, 0]))).bridges);
    expect(gradeRoadElevation(ring, 0)).toBe(5);
  });

  test('only ramps get more points', () => {
    const bridge = only(indexOf(mappedRoad({}, places([0, 0], [10, 0], [100, 0], [200, 0]))).bridges);
    const along = sampled(bridge).map(([x]) => Math.round(x));
    // Each 35 m ramp gets seven steps of 5 m; the one at 10 m falls on a point of the line and
    // appears once.
    expect(along).toEqual([0, 5, 10, 15, 20, 25, 30, 35, 100, 165, 170, 175, 180, 185, 190, 195, 200]);
  });
});

describe('the deck under a car', () => {
  const index = indexOf(mappedRoad({width_m: 8}));

  // Half the width plus 0.6 m reaches 4.6 m, hence 4.59 and 4.61. Heading 0 crosses the eastward
  // line at 90°, more than the 40° allowed.
  test.each([
    ['along it', poseAt(50, 0, 90), 5],
    ['the other way', poseAt(50, 0, 270), 5],
    ['without a heading', poseAt(50, 0), 5],
    ['across it', poseAt(50, 0, 0), 0],
    ['at its edge', poseAt(50, 4.59, 90), 5],
    ['beside it', poseAt(50, 4.61, 90), 0],
    ['nowhere', {lng: Number.NaN, lat: 42}, 0],
  ])('a car %s is at its height', (_, pose, altitude) => {
    expect(gradeRoadAltitude(index, pose)).toBeCloseTo(altitude, 5);
  });

  test('the car climbs with its nose up, whichever way it comes', () => {
    const slope = Math.atan((1.5 * 5) / 35);
    // 17.5 m is the middle of the first ramp and 82.5 m that of the last, which climbs for a car
    // driving west.
    expect(gradeRoadVisualPose(index, poseAt(17.5, 0, 90)).gradePitch).toBeCloseTo(slope, 5);
    expect(gradeRoadVisualPose(index, poseAt(17.5, 0, 270)).gradePitch).toBeCloseTo(-slope, 5);
    expect(gradeRoadVisualPose(index, poseAt(82.5, 0, 270)).gradePitch).toBeCloseTo(slope, 5);
  });
});

test('the decks near the view are the nearest ones, in an order of their own', () => {
  // As 37 and 120 share no factor, each id occurs once, out of step with distance. The farthest
  // bridge starts at 952 m, within the reach of 1000 m, so only the limit of 96 cuts the list.
  const bridges = Array.from({length: 120}, (_, i) =>
    mappedRoad({source_feature_id: `way:${(i * 37) % 120}`}, places([i * 8, 0], [i * 8 + 5, 0])),
  );
  const index = indexOf(...bridges);
  const shown = visibleGradeRoads(index, [24.75, 42.14], 'high');
  expect(new Set(shown)).toEqual(new Set(index.bridges.slice(0, 96)));
  const ids = shown.map(({id}) => String(id));
  expect(ids).toEqual([...ids].sort((a, b) => a.localeCompare(b)));

  const far = indexOf(mappedRoad({}, places([1300, 0], [1400, 0])));
  const count = (quality: Parameters<typeof visibleGradeRoads>[2]) =>
    visibleGradeRoads(far, [24.75, 42.14], quality).length;
  expect([count('low'), count('high'), count('ultra')]).toEqual([0, 0, 1]);
  expect(visibleGradeRoads(index, [24.75, 42.14], 'low')).toEqual([]);
});
