/*
 * Checks the shadow triangles and their cache by what they yield: coverage sampled at a place,
 * triangle counts, ranges and hit counts. `coverageAt` does in plain arithmetic what the mask does
 * on the GPU, taking the largest value where triangles overlap. The cache tests make a new cache
 * for themselves, so their counts start at 0.
 */
import type {Position} from 'geojson';
import {expect, test} from 'vitest';
import {mapResourceBudget} from '../cost/map-resource-budget.ts';
import {passengerBuildingShadowLod} from './building-shadow-lod.ts';
import {
  buildingShadowMaterialGeometry,
  buildingShadowMaterialGeometryCache,
  type ShadowCoverageMesh,
  type ShadowGroup,
} from './shadow-coverage-mesh.ts';
import {square} from './shadows.fixture.ts';

const group = (...polygons: Position[][][]): ShadowGroup => ({
  features: polygons.map(coordinates => ({geometry: {type: 'Polygon', coordinates}})),
});

/** The deepest shadow at a place, in metres, as a mask would hold it. */
function coverageAt({vertices}: Pick<ShadowCoverageMesh, 'vertices'>, x: number, y: number): number {
  let deepest = 0;
  for (let i = 0; i < vertices.length; i += 9) {
    const [ax = 0, ay = 0, a = 0, bx = 0, by = 0, b = 0, cx = 0, cy = 0, c = 0] = vertices.subarray(i, i + 9);
    // Twice the signed area, so the weights come out right for triangles wound either way. A flat
    // triangle divides by 0 and then fails the comparison below.
    const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
    const v = ((x - ax) * (cy - ay) - (cx - ax) * (y - ay)) / area;
    const w = ((bx - ax) * (y - ay) - (x - ax) * (by - ay)) / area;
    // The slack keeps a place on a shared edge from falling between two triangles.
    if (v >= -1e-6 && w >= -1e-6 && v + w <= 1 + 1e-6) deepest = Math.max(deepest, a * (1 - v - w) + b * v + c * w);
  }
  return deepest;
}

test.each([
  ['one way', square(0, 0)],
  ['the other way', square(0, 0).reverse()],
])('a shadow drawn %s fades over 0.8 m outside its edges and around its corners', (_, outline) => {
  const mesh = buildingShadowMaterialGeometry(group([outline]));
  // 2 triangles inside, 2 for the band at each of 4 edges and 12 for the fan at each of 4 corners:
  // 2 + 8 + 48 = 58.
  expect(mesh).toMatchObject({polygons: 1, triangles: 58, featherMetres: 0.8});
  expect(coverageAt(mesh, 5, 5)).toBe(1);
  expect(coverageAt(mesh, 10.4, 5)).toBeCloseTo(0.5, 2);
  expect(coverageAt(mesh, 5, -0.4)).toBeCloseTo(0.5, 2);
  // The corner is 0.42 m away, which gives 0.47 on a true circle; the straight chords of the fan
  // give about 0.45, hence the loose precision.
  expect(coverageAt(mesh, -0.3, -0.3)).toBeCloseTo(0.47, 1);
  expect(coverageAt(mesh, 10.9, 5)).toBe(0);
});

test('light comes through a courtyard, with a soft edge inside it', () => {
  const mesh = buildingShadowMaterialGeometry(group([square(0, 0, 20), square(5, 5).reverse()]));
  expect(coverageAt(mesh, 2, 10)).toBe(1);
  // 0.4 m into the courtyard is half the feather.
  expect(coverageAt(mesh, 5.4, 10)).toBeCloseTo(0.5, 2);
  expect(coverageAt(mesh, 10, 10)).toBe(0);
});

test('what two shadows share is drawn once, and what is no shadow not at all', () => {
  const alone = buildingShadowMaterialGeometry(group([square(0, 0)]));
  expect(buildingShadowMaterialGeometry(group([square(0, 0)], [square(0, 0)])).triangles).toBe(alone.triangles);
  // 4 + 16 + 72: both squares draw a band at the edge they share, on opposite sides, but there are
  // only 6 distinct corners to get a fan.
  expect(buildingShadowMaterialGeometry(group([square(0, 0)], [square(10, 0)])).triangles).toBe(92);
  // In turn: no ring, too few points, a latitude beyond the limit, and a jump across the 180th
  // meridian.
  const broken = group(
    [],
    [square(0, 0).slice(0, 2)],
    [
      [
        [0, 86],
        [1, 86],
        [1, 85],
        [0, 86],
      ],
    ],
    [
      [
        [179, 0],
        [-179, 0],
        [0, 1],
      ],
    ],
  );
  expect(buildingShadowMaterialGeometry(broken)).toMatchObject({polygons: 0, triangles: 0});
});

test('a batch keeps each caster in its own range and builds only new ones', () => {
  const cache = buildingShadowMaterialGeometryCache({maxEntries: 2});
  const [a, b, nothing] = [group([square(0, 0)]), group([square(20, 0)]), group()];
  const batch = cache.build([a, nothing, b]);
  // 58 triangles are 174 vertices; the empty group keeps its place with a count of 0.
  expect(batch.groupRanges).toEqual([
    {keyIndex: 0, first: 0, count: 174},
    {keyIndex: 1, first: 174, count: 0},
    {keyIndex: 2, first: 174, count: 174},
  ]);
  expect(batch).toMatchObject({polygons: 2, triangles: 116});
  expect(cache.build([b])).toMatchObject({groupRanges: [{keyIndex: 0, first: 0, count: 174}]});
  // With room for two, admitting `b` pushed out `a`, and `b` was still there for the second build.
  expect(cache.stats()).toEqual({builds: 3, hits: 1});
  cache.build([b], passengerBuildingShadowLod(16)); // coarser corners are another mesh
  expect(cache.stats().builds).toBe(4);
});

test('a copy of a caster is known by its key', () => {
  const cache = buildingShadowMaterialGeometryCache();
  // Both passes make a new group object, so without the key there would be two builds.
  for (const _ of [1, 2]) cache.build([group([square(0, 0)])], undefined, {keys: ['house']});
  expect(cache.stats()).toEqual({builds: 1, hits: 1});
});

test('a mesh that the budget has no room for is still drawn', () => {
  const resourceBudget = mapResourceBudget({maxBytes: 1000});
  const cache = buildingShadowMaterialGeometryCache({resourceBudget});
  // The vertices take 58 × 36 = 2088 bytes, more than the whole budget.
  expect(cache.build([group([square(0, 0)])]).triangles).toBe(58);
  expect(cache.metrics()).toEqual({bytes: 0, entries: 0, hits: 0, misses: 1});
});

test('the page builds a few casters itself and leaves many, or a very detailed one, to the worker', () => {
  const cache = buildingShadowMaterialGeometryCache();
  const houses = Array.from({length: 49}, (_, i) => group([square(20 * i, 0)]));
  // 48 new casters are still allowed and 49 are not, until one of them has been built.
  expect(cache.needsWorker(houses.slice(1))).toBe(false);
  expect(cache.needsWorker(houses)).toBe(true);
  cache.build(houses.slice(0, 1));
  expect(cache.needsWorker(houses)).toBe(false);
  // 401 rings of five points make 2005, above the limit of 2000.
  expect(cache.needsWorker([group(Array(401).fill(square(0, 0)))])).toBe(true);
});
