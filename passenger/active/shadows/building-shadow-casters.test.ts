/*
 * Checks which buildings are chosen to throw a shadow, how far that shadow falls and how long its
 * projection is kept. Houses are placed in local metres and turned into map coordinates. They then
 * go through the projection, through the direct choice of parts, or through a snapshot that is
 * queried by view and focus. The direct choice and the snapshot share the same search for reaching
 * parts, so some tests ask both.
 */
import {expect, test} from 'vitest';
import type {GeographicBox} from '../buildings/building-parts.ts';
import {fromLocalMetres, toLocalMetres} from '../layer/local-metre-frame.ts';
import {
  buildingShadowCasterBounds,
  buildingShadowQuerySnapshot,
  visibleBuildingParts,
  visibleBuildingShadowRecords,
} from './building-shadow-casters.ts';
import {buildingShadowGeometry, buildingShadowProjectionCache} from './building-shadow-projection.ts';
import {house, square} from './shadows.fixture.ts';

/** How far east and north a shadow falls for each metre of height. */
const REACH = Math.tan((34 * Math.PI) / 180) * Math.SQRT1_2;

/**
 * Since y grows to the south, top is the smaller number and becomes the north edge.
 */
function ground(left: number, top: number, right: number, bottom: number): GeographicBox {
  const [[west, north], [east, south]] = [fromLocalMetres([left, top]), fromLocalMetres([right, bottom])];
  return {west, north, east, south};
}

const metres = (position: readonly number[]) => toLocalMetres([position[0] ?? 0, position[1] ?? 0]);

// With REACH at about 0.477, the roof at 10 m lands 4.77 m to the east and north, and the foot of
// the wall at 4 m lands 1.91 m away. The roof comes first in the list, before its walls.
test('a house throws its roof to the north-east and its walls from where they stand', () => {
  const [roof, ...walls] = buildingShadowGeometry([house(0, 0, {render_height: 10, render_min_height: 4})]).features;
  expect(walls).toHaveLength(4);
  const [roofX, roofY] = metres(roof?.geometry.coordinates[0]?.[0] ?? []);
  expect(roofX).toBeCloseTo(10 * REACH, 1);
  expect(roofY).toBeCloseTo(-10 * REACH, 1);
  const wall = walls[0]?.geometry.coordinates[0] ?? [];
  expect(metres(wall[0] ?? [])[0]).toBeCloseTo(4 * REACH, 1); // it hangs in the air
  // The same array and not merely an equal one: walls share their corner positions with the roof,
  // and a ring closes on its own first position.
  expect(wall[3]).toBe(roof?.geometry.coordinates[0]?.[0]);
  expect(wall[4]).toBe(wall[0]);
});

// Projection, bounds and choice must agree on what has no shadow, or a caster could be picked that
// draws nothing.
test.each([
  ['hidden', {hide_3d: true}],
  ['as high as its base', {render_min_height: 10}],
  ['too high to be true', {render_height: 501}],
  ['below the ground', {render_min_height: -1}],
  ['without a height', {render_height: '10'}],
])('a part that is %s throws none', (_, properties) => {
  const part = house(0, 0, properties);
  expect(buildingShadowGeometry([part]).features).toEqual([]);
  expect(buildingShadowCasterBounds(part)).toBeNull();
  expect(visibleBuildingParts([part])).toEqual([]);
});

// Of three polygons one remains: the cut ring is dropped, and the copy has the same heights and
// outline as the first, whatever its name.
test('a broken polygon leaves the other polygons of its building', () => {
  const coordinates = [[square(0, 0)], [square(30, 0).slice(0, 3)]];
  const parts = visibleBuildingParts([
    {properties: {render_height: 5}, geometry: {type: 'MultiPolygon', coordinates}},
    {
      properties: {render_height: 5, name: 'the copy in the next tile'},
      geometry: {type: 'Polygon', coordinates: [square(0, 0)]},
    },
  ]);
  expect(parts).toHaveLength(1);
});

// At 60 m a shadow reaches about 28.6 m east and north. That brings the south-western tower into
// the view, while the other one throws its shadow further away from it.
test('a tower beside the view is chosen only where its shadow reaches the view', () => {
  const tower = (x: number, y: number) => house(x, y, {render_height: 60});
  const view = ground(0, 0, 100, 100);
  const southWest = tower(-30, 110);
  const northEast = tower(120, -30);
  expect(visibleBuildingParts([southWest, northEast], view).map(({geometry}) => geometry)).toEqual([
    southWest.geometry,
  ]);
  const snapshot = buildingShadowQuerySnapshot([southWest, northEast]);
  expect(visibleBuildingShadowRecords(snapshot, view)).toEqual([snapshot[0]]);
});

test('too many casters leave those nearest to the focus, always in the same order', () => {
  const snapshot = buildingShadowQuerySnapshot([80, 0, 40, 20, 60].map(x => house(x, 0)));
  const [lng, lat] = fromLocalMetres([0, 0]);
  const near = visibleBuildingShadowRecords(snapshot, null, 3, {lng, lat});
  // Measured from 0, the houses at 0, 20 and 40 win over 60 and 80. They are compared as a set
  // because the result is sorted by key and not by distance.
  expect(new Set(near)).toEqual(new Set([snapshot[1], snapshot[3], snapshot[2]]));
  expect(near.map(({key}) => key)).toEqual(near.map(({key}) => key).sort());
  expect(visibleBuildingShadowRecords([...snapshot].reverse(), null, 3, {lng, lat})).toEqual(near);

  // Without a focus the middle of the view decides: it lies at x = 45, so the house at 40 is the
  // one that stays.
  const middle = visibleBuildingParts(
    [80, 0, 40].map(x => house(x, 0)),
    ground(-10, -10, 100, 20),
    0,
    1,
  );
  expect(middle[0]?.geometry).toEqual(house(40, 0).geometry);
});

test('an unchanged house keeps its projection until others push it out', () => {
  const cache = buildingShadowProjectionCache({maxEntries: 2});
  const first = cache.project(house(0, 0));
  expect(cache.project(house(0, 0, {name: 'renamed'}))).toBe(first);
  cache.project(house(20, 0));
  cache.project(house(0, 0)); // used again, so the other one is older
  cache.project(house(40, 0));
  expect(cache.project(house(0, 0))).toBe(first);
  // The renamed house and both later calls for the first one are the hits; the houses at 0, 20 and
  // 40 are the builds. The two that stay have 25 points each: a roof and four walls of five.
  expect(cache.stats()).toEqual({entries: 2, points: 50, hits: 3, builds: 3});
  expect(cache.project(house(20, 0))).toEqual(cache.project(house(20, 0)));
});
