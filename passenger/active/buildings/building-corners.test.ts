import {expect, test} from 'vitest';
import {roundedBuildingRings} from './building-corners.ts';
import {box, TILE, tileHouse} from './buildings.fixture.ts';
import {type GridPoint, toGrid} from './owner-tile.ts';

/** Deep enough that a corner's set-back of 65 units does not vanish in the grid. */
const DEEP = {z: 18, x: 149_088, y: 97_168, extent: 8192};

function rounded(ring: GridPoint[], tile = DEEP): GridPoint[] {
  const {geometry, properties} = tileHouse(ring, tile);
  const {rings} = roundedBuildingRings(geometry.coordinates, properties);
  return (rings[0] ?? []).map(position => toGrid(tile, position));
}

test.each<[string, GridPoint[], number]>([
  ['each right angle becomes four points', box(1000, 1000, 3000, 3000), 16],
  [
    'an obtuse one three',
    [
      [1000, 1000],
      [3000, 1000],
      [5000, 3000],
      [1000, 3000],
    ],
    4 + 3 + 6 + 4,
  ],
  [
    'a straight one stays',
    [
      [1000, 1000],
      [2000, 1000],
      [3000, 1000],
      [3000, 3000],
      [1000, 3000],
    ],
    17,
  ],
  ['those beside a cut stay sharp', box(7000, 1000, 8300, 3000), 10],
])('%s', (_, ring, points) => {
  const result = rounded(ring);
  expect(result).toHaveLength(points + 1);
  expect(result.at(-1)).toEqual(result[0]);
});

test('a short edge is shared by its two corners', () => {
  const xs = rounded(box(1000, 1000, 1010, 3000)).map(([x]) => x);
  expect(new Set(xs)).toEqual(new Set([1000, 1001, 1002, 1008, 1009, 1010]));
});

test('what the renderer leaves sharp comes back untouched', () => {
  const coarse = tileHouse(box(1000, 1000, 3000, 3000), {...TILE, extent: 4096});
  for (const properties of [coarse.properties, {}]) {
    const {coordinates} = coarse.geometry;
    expect(roundedBuildingRings(coordinates, properties)).toEqual({rings: coordinates, rounded: false});
  }
});
