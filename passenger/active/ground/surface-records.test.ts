/*
 * Checks how map features become painted surfaces, from the width and clearance read off their
 * properties to the finished records. `worldSurfaceFeatureRecords` drops what misses the bounds,
 * keeps the best record of each identity and sorts the rest, so the tests hand it features out of
 * order and compare what comes back. The last test passes one cache through three calls that build
 * on each other.
 */
import type {MultiLineString} from 'geojson';
import {expect, test} from 'vitest';
import {BUILDING_MATERIAL_WORLD} from '../layer/local-metre-frame.ts';
import {road, square} from './ground.fixture.ts';
import {pedestrianClearance, surfaceMaterial, surfaceRoadWidth} from './surface-features.ts';
import {worldSurfaceFeatureRecords} from './surface-records.ts';

// Numeric text counts, while 0.5 and 'wide' fall back to the 7.4 of the class; `width` is not
// consulted once `width_m` is present. 'constructor' must get the plain 5.2, not something that
// every object inherits.
test.each([
  [{class: 'primary', width_m: '12'}, 12],
  [{class: 'primary', width_m: 0.5}, 7.4],
  [{class: 'primary', width_m: 'wide', width: 8}, 7.4],
  [{class: 'minor', lanes: 2}, 6.6],
  [{class: 'path', subclass: 'fountain_coping', width_m: 3}, 0.6],
  [{class: 'pedestrian', subclass: 'pedestrian', source_feature_id: 'way:219208076'}, 14],
  [{class: 'pedestrian', subclass: 'pedestrian', source_feature_id: 'way:219208076', lanes: 1}, 3.55],
  [{class: 'constructor'}, 5.2],
])('%o is so many metres wide', (properties, metres) => {
  expect(surfaceRoadWidth(properties)).toBeCloseTo(metres, 6);
});

test('a promenade is paved between its houses, beside its mapped line', () => {
  const street = {class: 'pedestrian', subclass: 'pedestrian', source_feature_id: 'way:219208076'};
  // Half the width is 7, so with the offset the paving reaches from 1 m on one side of the line to
  // 13 m on the other.
  expect(pedestrianClearance(street)).toEqual({width: 14, offset: 6});
  expect(pedestrianClearance({...street, source_feature_id: 'toString'})).toBeNull();
});

test('a road that two sources have is drawn once, by whoever knows its width best', () => {
  const line: [number, number][] = [
    [0, 0],
    [50, 10],
    [90, 0],
  ];
  const base = road(line, {width_m: undefined, lanes: 2});
  const detail = road([...line].reverse(), {width_m: undefined, lanes: 2}, {}, 'roads-detail');
  const measured = road(line, {width_m: 9});
  const best = (...features: (typeof base)[]) => worldSurfaceFeatureRecords(features).map(({feature}) => feature);
  // The reversed line shares the identity because the lesser text of both directions is used. Two
  // lanes give 10 points, the detail layer one more, a width of 9 gives 20.
  expect(best(base, detail)).toEqual([detail]);
  expect(best(detail, measured, base)).toEqual([measured]);
  // `brunnel` is part of the identity, so a tunnel does not displace the street on the same line.
  expect(best(base, road(line, {brunnel: 'tunnel'}))).toHaveLength(2);
});

test('surfaces are painted from the ground up, and tunnels below all of it', () => {
  const mapped = (kind: string, half: number) => square('environment-surfaces', half, {kind});
  const main = road(
    [
      [0, 0],
      [9, 0],
    ],
    {class: 'primary'},
  );
  const tunnel = road(
    [
      [0, 0],
      [0, 9],
    ],
    {brunnel: 'tunnel'},
    {},
    'roads-tunnel',
  );
  const lane = road([
    [0, 0],
    [5, 5],
  ]);
  const [park, lawn, plaza, ruins] = ['park', 'grass', 'pedestrian_area', 'ruins'].map((kind, i) =>
    mapped(kind, 50 - i),
  );
  const lake = square('water', 5);
  // The filter only satisfies the type checker, for which destructured names may be undefined.
  const features = [main, lake, lane, plaza, lawn, park, tunnel].filter(feature => feature !== undefined);
  expect(worldSurfaceFeatureRecords(features).map(({feature}) => feature)).toEqual([
    ...[tunnel, park, lawn, plaza, lake],
    ...[lane, main],
  ]);
  // A plain map has neither ruins nor the greens' own colours.
  expect(
    worldSurfaceFeatureRecords(
      [lawn, ruins].filter(feature => feature !== undefined),
      {relief: false},
    ),
  ).toMatchObject([{material: 4, order: 4}]);
});

test('a basin has a stone rim, which does not follow the cuts of its tile', () => {
  const basin = square('environment-surfaces', 10, {kind: 'fountain'});
  const rim = worldSurfaceFeatureRecords([basin]).find(({feature}) => feature.layer.id === 'paths');
  expect(rim?.feature.geometry).toMatchObject({type: 'MultiLineString', coordinates: [{length: 5}]});
  expect(surfaceMaterial(basin)).toBe(7);

  // The border of this tile runs 1 m south of the basin's middle; its southern edge is a cut.
  const [x, y] = BUILDING_MATERIAL_WORLD.map(share => Math.floor(share * 2 ** 20));
  const cut = {...basin, tile: {z: 20, x: x ?? 0, y: y ?? 0}};
  const [cutRim] = worldSurfaceFeatureRecords([cut]).filter(({feature}) => feature.layer.id === 'paths');
  const {coordinates = []} = (cutRim?.feature.geometry ?? {}) as Partial<MultiLineString>;
  // A line has one edge fewer than points, so this counts 3 of the 4 sides however the rim is
  // split.
  expect(coordinates.reduce((edges, line) => edges + line.length - 1, 0)).toBe(3);
});

test('records outside the view cost no more than their bounds', () => {
  const known = new Map();
  const far = road([
    [5000, 0],
    [5050, 0],
  ]);
  const clipBounds = {west: -100, east: 100, north: -100, south: 100};
  expect(worldSurfaceFeatureRecords([far], {clipBounds, recordCache: known})).toEqual([]);
  // Lacking a `key`, this entry is not taken for a full record, and the next call completes it.
  expect(Object.keys(known.get(far))).toEqual(['bounds']);
  const [record] = worldSurfaceFeatureRecords([far], {recordCache: known});
  expect(worldSurfaceFeatureRecords([far], {recordCache: known})[0]).toBe(record);
});
