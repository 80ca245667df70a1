/*
 * Checks street objects from the map feature to the pieces that are drawn. Small builders make
 * features around a fixed centre, and the tests pass them through the index, the selection near a
 * view and the split into pieces. They cover which sizes are believed, what counts as a duplicate,
 * how the nearest objects are chosen, and whether shapes meet the ground. No map and no graphics
 * context is needed, as these steps are plain functions.
 */
import type {Feature, Geometry} from 'geojson';
import {expect, test} from 'vitest';
import {CENTRE, places} from '../ground.fixture.ts';
import {createEnvironmentIndex, environmentDimensions, visibleEnvironment} from './environment-geometry.ts';
import {environmentPieces} from './environment-shapes.ts';

const thing = (kind: string, geometry: Geometry, properties = {}): Feature => ({
  type: 'Feature',
  properties: {kind, ...properties},
  geometry,
});
const at = (x: number, y = 0): Geometry => ({type: 'Point', coordinates: places([x, y])[0] ?? []});
const line = (...points: [number, number][]): Geometry => ({type: 'LineString', coordinates: places(...points)});

// The limits of belief: 121 m is just too high, and dimension_estimated marks both sizes as
// guessed although the given height is still used.
test.each([
  [
    {height_m: 12, crown_m: 4},
    {height: 12, crown: 4, heightEstimated: false, crownEstimated: false},
  ],
  [{height_m: 121}, {height: 5, crown: 3.4, heightEstimated: true, crownEstimated: true}],
  [
    {height_m: 12, dimension_estimated: true},
    {height: 12, crown: 3.4, heightEstimated: true, crownEstimated: true},
  ],
])('a tree with %o stands as %o', (properties, expected) => {
  expect(environmentDimensions('tree', properties)).toEqual(expected);
});

test('each object stands once, and a hedge is its stretches', () => {
  const {items} = createEnvironmentIndex([
    thing('tree', at(0), {id: 7}),
    thing('tree', at(5), {id: 7}),
    thing('bench', at(5), {id: 7, heading: 'north', direction: 90}),
    thing('hedge', line([0, 0], [0, 0], [9, 0]), {id: 'h'}),
    thing('hedge', at(1)),
    thing('constructor', at(1)),
    thing('rock', {type: 'Point', coordinates: [24, 89]}),
  ]);
  // The second tree 7 is a duplicate, but the bench 7 is not. The hedge's first stretch has no
  // length, so its id ends in 2. A hedge on a point, an unknown kind and a rock at latitude 89
  // leave nothing.
  expect(items.map(({id, kind, heading}) => [id, kind, heading])).toEqual([
    ['7', 'tree', 0],
    ['7', 'bench', 90],
    ['h:0:2', 'hedge', 0],
  ]);
});

test('the nearest objects are shown, also a long hedge that only passes by', () => {
  const far = Array.from({length: 900}, (_, i) => thing('rock', at(100 + i / 10), {id: i}));
  // Both ends lie far out of reach, and the hedge spans too many cells, so it is found through the
  // broad list and by its distance to the line.
  const hedge = thing('hedge', line([-90_000, 20], [90_000, 20]), {id: 'long'});
  const index = createEnvironmentIndex([...far, hedge, thing('tree', at(800), {id: 'away'})]);
  const seen = visibleEnvironment(index, {center: CENTRE});
  // 850 is the limit of the high tier, which 900 rocks exceed. The hedge passes at 20 and comes
  // before the first rock at 100.
  expect([seen.length, seen[0]?.id, seen[1]?.id]).toEqual([850, 'long:0:1', '0']);
  // Ultra has room for all 902 and reaches 1000 m, so the tree at 800 comes last; high ends at 750
  // m.
  expect(visibleEnvironment(index, {center: CENTRE, quality: 'ultra'}).at(-1)?.id).toBe('away');
  const [lng, lat] = CENTRE;
  // A window that starts north of everything here: being near the centre is not enough.
  const bounds = {west: lng - 0.001, east: lng + 0.001, south: lat + 0.001, north: lat + 0.002};
  expect(visibleEnvironment(index, {center: CENTRE, bounds})).toEqual([]);
});

test('a tree stands on the ground, and a hedge lies between its ends', () => {
  const [tree, hedge] = createEnvironmentIndex([thing('tree', at(0)), thing('hedge', line([0, 0], [6, 8]))]).items;
  if (!tree || !hedge) throw new Error('nothing there');
  const [trunk, crown] = environmentPieces(tree, [3, 4], [3, 4]);
  expect((trunk?.centre[1] ?? 0) - (trunk?.size[1] ?? 0) / 2).toBe(0);
  // The crown's size is a radius, so its top is the centre plus the whole size.
  expect((crown?.centre[1] ?? 0) + (crown?.size[1] ?? 0)).toBeCloseTo(5, 6);
  expect(environmentPieces(hedge, [0, 0], [6, 8])).toMatchObject([
    {pool: 'row', centre: [3, 0.625, 4], size: [0.7, 1.25, 10], turn: Math.atan2(6, 8)},
  ]);
});
