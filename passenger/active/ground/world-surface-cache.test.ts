/*
 * Checks both ground caches, the one for meshed surfaces and the one for decoded tiles, along with
 * the view profile and key that tell when ground is drawn anew. Byte sizes are set by hand, so
 * that each limit is crossed at a known entry. Decoding is counted by a mock whose calls add up
 * through the test, so the order of the questions there matters.
 */
import {expect, test, vi} from 'vitest';
import {mapResourceBudget} from '../cost/map-resource-budget.ts';
import {road} from './ground.fixture.ts';
import {prepareSurface} from './prepared-surface.ts';
import {type RawFeature, worldSourceGroupCache} from './world-source-cache.ts';
import {worldSurfaceGeometryCache, worldSurfaceViewKey, worldSurfaceViewProfile} from './world-surface-cache.ts';

function prepared() {
  const surface = prepareSurface({
    feature: road([
      [0, 0],
      [9, 9],
    ]),
  });
  if (!surface) throw new Error('unusable');
  return surface;
}

test('the surface that was used last stays the longest', () => {
  const cache = worldSurfaceGeometryCache(1024);
  // An entry costs its bytes and two for each letter of its key, here 402. Two make 804 and fit in
  // 1024; a third would make 1206. Reading 'a' leaves 'b' as the oldest, so 'b' goes.
  const big = () => ({...prepared(), byteLength: 400});
  for (const key of ['a', 'b']) cache.put(key, big());
  cache.get('a');
  cache.put('c', big());
  expect([cache.get('a') !== undefined, cache.get('b'), cache.get('c') !== undefined]).toEqual([true, undefined, true]);
  // Larger than the whole cache, it is not kept, and the older 'a' goes with it. Only 'c' with its
  // 402 bytes is left, and the loss of 'a' is not counted as an eviction.
  cache.put('a', {...prepared(), byteLength: 5000});
  expect(cache.get('a')).toBeUndefined();
  expect(cache.stats()).toMatchObject({entries: 1, bytes: 402, evictions: 1});
});

test("the map's budget takes back memory, and a cache that is gone keeps nothing", () => {
  const resourceBudget = mapResourceBudget({maxBytes: 2000});
  const cache = worldSurfaceGeometryCache(undefined, {resourceBudget});
  // With a budget the retained bytes count instead of the byte length: 1202 here. The 1500 of the
  // other owner would bring the sum to 2702, over 2000, so 'a' has to go.
  cache.put('a', {...prepared(), retainedBytes: 1200});
  const other = resourceBudget.cacheOwner('other');
  expect(other.admit('b', 1500, () => {})).toBe(true);
  expect([cache.get('a'), cache.stats().bytes]).toEqual([undefined, 0]);
  other.destroy();
  cache.destroy();
  cache.put('a', prepared());
  expect(cache.stats().entries).toBe(0);
});

test('a close view is drawn anew for every step, a far one for each cell of the city', () => {
  // The level steps down to half zooms: 17.49 becomes 17 and 15.99 becomes 15.5.
  expect([17.5, 17.49, 15.99].map(zoom => worldSurfaceViewProfile(zoom))).toMatchObject([
    {overview: false, cadence: 140, lod: null},
    {overview: true, cadence: 220, cellMetres: 60, lod: {zoom: 17}},
    {overview: true, cadence: 280, cellMetres: 100, lod: {zoom: 15.5}},
  ]);
  const key = (lat: number, zoom: number) => worldSurfaceViewKey({lng: 24.7512345, lat}, zoom, 12.36, 60, 3, 'high');
  expect(key(42.1498765, 18.04)).toBe('24.7512:42.1499:18.0:12.4:60.0:3:high');
  // Close up, four decimals of a degree count: 42.1500 against 42.1501. From afar the same step of
  // about 11 m stays within one cell of 60 m.
  expect(key(42.15001, 18)).not.toBe(key(42.15011, 18));
  expect(key(42.15001, 17)).toBe(key(42.15011, 17));
});

test('a tile is decoded once, until it has other features or its source says so', () => {
  const cache = worldSourceGroupCache();
  const raw = (x: number): RawFeature => ({
    geometry: road([
      [0, 0],
      [9, 9],
    ]).geometry,
    tile: {z: 14, x, y: 3},
  });
  const decode = vi.fn((group: readonly RawFeature[]) =>
    group.map(() =>
      road([
        [0, 0],
        [9, 9],
      ]),
    ),
  );
  const ask = (...features: RawFeature[]) => cache.features('city', 'water', 'all', features, decode).length;
  // Two tiles make two calls; the second question finds both, whatever their order.
  expect([ask(raw(1), raw(2)), ask(raw(2), raw(1)), decode.mock.calls.length]).toEqual([2, 2, 2]);
  // Tile 1 now has two features where one was stored, so it is decoded again.
  ask(raw(1), raw(1));
  expect(decode).toHaveBeenCalledTimes(3);

  const tile = (x: number, wrap = 0) => ({coord: {wrap, canonical: {z: 14, x, y: 3}}});
  cache.invalidate({sourceId: 'other', ...tile(2)});
  cache.invalidate({sourceId: 'city', ...tile(3)});
  ask(raw(2));
  expect(decode).toHaveBeenCalledTimes(3);
  cache.invalidate({sourceId: 'city', ...tile(2)});
  ask(raw(2));
  expect(decode).toHaveBeenCalledTimes(4);
  cache.invalidate({sourceId: 'city', ...tile(9, 1)}); // of another copy of the world: the whole source
  ask(raw(2));
  expect(decode).toHaveBeenCalledTimes(5);

  // Without a tile nothing is stored, so both questions decode: 5 becomes 7.
  const placeless = {geometry: raw(1).geometry};
  ask(placeless);
  ask(placeless);
  expect(decode).toHaveBeenCalledTimes(7);
});
