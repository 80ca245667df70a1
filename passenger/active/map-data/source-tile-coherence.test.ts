/*
 * Checks how source tiles are matched to geometry prepared earlier: which tile a feature belongs
 * to, which events concern a single tile, and when such a tile is far enough away to be ignored.
 * The cases lean to caution, so unreadable or missing input never counts as apart.
 */
import {expect, test} from 'vitest';
import {isStreamedSourceTile, sourceGeometryTile, sourceTileDisjointFromCoverage} from './source-tile-coherence.ts';

const arrived = (z: number, x: number, y: number, more = {}) => ({coord: {wrap: 0, canonical: {z, x, y}}, ...more});
const NEAR_TRIMONTIUM = {west: 24.74, east: 24.76, south: 42.14, north: 42.15};
const TILE = {z: 14, x: 9318, y: 6073}; // holds the middle of it

test('a feature names the tile of its geometry, else the one that it was queried from', () => {
  const tile = {z: 14, x: 1, y: 2};
  const properties = {geometry_tile_z: 13, geometry_tile_x: 4, geometry_tile_y: 5};
  expect(sourceGeometryTile({properties, tile})).toEqual({z: 13, x: 4, y: 5});
  // Zoom 13 has columns 0 to 8191, so 8192 is refused and the queried tile itself is returned.
  expect(sourceGeometryTile({properties: {...properties, geometry_tile_x: 2 ** 13}, tile})).toBe(tile);
  expect(sourceGeometryTile({properties: {}, tile: {z: 1, x: 2, y: 0}})).toBeNull();
});

test('only one tile of the first world copy counts as streamed', () => {
  expect(isStreamedSourceTile(arrived(14, 1, 1))).toBe(true);
  expect(isStreamedSourceTile(arrived(14, 1, 1, {sourceDataType: 'metadata'}))).toBe(false);
  expect(isStreamedSourceTile(arrived(14, 1, 1, {sourceDataChanged: true}))).toBe(false);
  // A missing wrap is not taken for the first world copy.
  expect(isStreamedSourceTile({coord: {canonical: {z: 14, x: 1, y: 1}}})).toBe(false);
  expect(isStreamedSourceTile({})).toBe(false);
});

test('a tile leaves prepared geometry alone only from a safe distance', () => {
  const apart = (x: number, selected?: unknown[]) =>
    sourceTileDisjointFromCoverage(arrived(TILE.z, x, TILE.y), [NEAR_TRIMONTIUM], selected as never);
  expect(apart(TILE.x)).toBe(false);
  // The neighbour begins at about 24.763, east of the area's 24.76; an eighth of a tile and 400 m
  // bring it to about 24.756, which overlaps.
  expect(apart(TILE.x + 1)).toBe(false);
  expect(apart(TILE.x + 3)).toBe(true);
  expect(apart(TILE.x + 3, [{...TILE, x: TILE.x + 3}])).toBe(false);
  expect(apart(TILE.x + 3, [{...TILE, x: -1}])).toBe(false); // an unreadable tile proves nothing
  // Without any prepared area there is nothing to be apart from, so the answer stays false.
  expect(sourceTileDisjointFromCoverage(arrived(14, 0, 0), [])).toBe(false);
});

test('the date line separates nothing', () => {
  const eastEnd = {west: 179.99, east: 180, south: 0, north: 1};
  // Ten rows above the equator, within the area's latitudes, so longitude alone decides.
  const equator = 2 ** 13 - 10;
  // Column 0 starts at -180 and its margin passes beyond; shifted by 360 it meets the area at
  // 179.99.
  expect(sourceTileDisjointFromCoverage(arrived(14, 0, equator), [eastEnd])).toBe(false);
  expect(sourceTileDisjointFromCoverage(arrived(14, 40, equator), [eastEnd])).toBe(true);
});
