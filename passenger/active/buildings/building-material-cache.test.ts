import {expect, test} from 'vitest';
import {mapResourceBudget} from '../cost/map-resource-budget.ts';
import {buildingMaterialGeometryCache, type RoofLighting} from './building-material-cache.ts';

const MIB = 1_048_576;
const lighting = (floats = 100): RoofLighting => ({
  vertices: new Float32Array(floats),
  roofContactTriangles: 1,
  roofKeyShadowTriangles: 0,
});

test.each([
  [undefined, undefined, 16_384, 64 * MIB],
  [1, 100, 2, 256],
  [3, 200 * MIB, 2, 64 * MIB],
  [2.5, Number.NaN, 16_384, 64 * MIB],
  [100, 0, 100, 0],
])('a cache of %d entries and %d bytes has %d and %d', (entries, bytes, capacity, maxBytes) => {
  const options = bytes === undefined ? {} : {maxBytes: bytes};
  expect(buildingMaterialGeometryCache(entries, options).stats()).toMatchObject({capacity, maxBytes});
});

test('the entry that was used longest ago goes first, and one too heavy replaces the old one by nothing', () => {
  const cache = buildingMaterialGeometryCache(4, {maxBytes: 20_000}); // 5,000 for roofs
  cache.putRoof('a', lighting());
  cache.putRoof('b', lighting());
  cache.getRoof('a');
  cache.putRoof('c', lighting());
  expect(['a', 'b', 'c'].map(key => cache.getRoof(key) !== undefined)).toEqual([true, false, true]);
  cache.putRoof('c', lighting(2000));
  expect(cache.getRoof('c')).toBeUndefined();
  expect(cache.stats()).toMatchObject({roofs: 1, roofHits: 3, roofMisses: 2});
  cache.clear();
  expect(cache.stats()).toMatchObject({roofs: 0, bytes: 0, roofHits: 0, roofMisses: 0});
});

test('what the map’s budget takes back is gone from the cache, and a released cache leaves nothing in it', () => {
  const budget = mapResourceBudget({maxBytes: 1500});
  const cache = buildingMaterialGeometryCache(100, {resourceBudget: budget});
  for (const key of ['a', 'b', 'c', 'd']) cache.putRoof(key, lighting());
  const {bytes, roofs} = cache.stats();
  expect(roofs).toBeLessThan(4);
  expect(budget.stats()).toMatchObject({localCacheEstimatedBytes: bytes, cacheEntries: roofs});
  cache.destroy();
  expect(budget.stats()).toMatchObject({localCacheEstimatedBytes: 0, cacheOwners: 0});
});
