/*
 * Checks the memory budget by its visible effects: which entries are evicted, what is accepted and
 * what the counters say. Most tests take a fresh budget of 100 bytes with two cache owners, so the
 * sums can be followed by hand. Evictions are recorded by name through the callbacks given on
 * admission, which also shows when an entry left without one.
 */
import {expect, test} from 'vitest';
import {mapResourceBudget, mapResourceProfile} from './map-resource-budget.ts';

const MIB = 1_048_576;

// Missing cores, or values such as NaN and -1, leave the device unknown rather than constrained.
test.each([
  [{memory: 4, cores: 8}, 'constrained', 64, 16, 4],
  [{memory: 8, cores: 6}, 'capable', 128, 32, 8],
  [{memory: 8}, 'unknown', 96, 24, 6],
  [{memory: Number.NaN, cores: -1}, 'unknown', 96, 24, 6],
])('a device with %j is %s', (device, profile, cold, building, shadow) => {
  expect(mapResourceProfile(device)).toEqual({
    profile,
    coldBytes: cold * MIB,
    buildingWorkerBytes: building * MIB,
    shadowWorkerBytes: shadow * MIB,
  });
});

/**
 * Calling gone('a') records nothing yet; it makes the callback that will.
 */
function fixture(maxBytes = 100) {
  const budget = mapResourceBudget({maxBytes});
  const evicted: string[] = [];
  const buildings = budget.cacheOwner('building-source');
  const ground = budget.cacheOwner('world-source');
  return {budget, evicted, buildings, ground, gone: (name: string) => () => void evicted.push(name)};
}

// a and b take 80, and c would make 120. Touching a has left b the oldest, so b goes and 80
// remain.
test('the least recently used entry makes room, whoever owns it', () => {
  const {budget, evicted, buildings, ground, gone} = fixture();
  buildings.admit('a', 40, gone('a'));
  ground.admit('b', 40, gone('b'));
  buildings.touch('a');
  expect(ground.admit('c', 40, gone('c'))).toBe(true);
  expect(evicted).toEqual(['b']);
  expect(budget.stats()).toMatchObject({localCacheEstimatedBytes: 80, cacheEntries: 2, evictions: 1});
});

// The worker leaves 96 - 24 = 72 for caches. 80 is refused before anything is evicted, while 72
// fits exactly once a is gone.
test('what can never fit evicts nothing', () => {
  const {budget, evicted, buildings, gone} = fixture(96);
  buildings.admit('a', 70, gone('a'));
  budget.reserveWorker('building-mesh', 24);
  expect(buildings.admit('huge', 80, gone('huge'))).toBe(false);
  expect(evicted).toEqual([]);
  expect(buildings.admit('big', 72, gone('big'))).toBe(true);
  expect(evicted).toEqual(['a']);
});

// The second a replaces the 40 by 60, and the other owner's a is a separate entry of 10: together
// 70. One cache owner is left because the other was destroyed.
test('a replaced, released or cleared entry is not told of an eviction', () => {
  const {budget, evicted, buildings, ground, gone} = fixture();
  buildings.admit('a', 40, gone('old a'));
  buildings.admit('a', 60, gone('a'));
  ground.admit('a', 10, gone('other a'));
  expect(budget.stats().localCacheEstimatedBytes).toBe(70);
  buildings.release('a');
  ground.clear();
  ground.destroy();
  expect(ground.admit('b', 1, gone('b'))).toBe(false);
  expect(evicted).toEqual([]);
  expect(budget.stats()).toMatchObject({localCacheEstimatedBytes: 0, cacheOwners: 1});
});

// 90 + 20 exceeds 100, so the cached entry goes. A further 81 would make 101 with no cache left to
// evict, so the answer is null.
test("a worker's quota goes before cached data and bounds what it may hold", () => {
  const {budget, evicted, buildings, gone} = fixture();
  buildings.admit('a', 90, gone('a'));
  const worker = budget.reserveWorker('building-shadow', 20);
  expect(evicted).toEqual(['a']);
  expect(budget.reserveWorker('building-mesh', 81)).toBeNull();

  // A report replaces the one before: 15 and then 5 count as 5, not 20.
  worker?.report(15);
  worker?.report(5);
  expect(budget.stats()).toMatchObject({workerReservedBytes: 20, workerReportedEstimatedBytes: 5});
  expect(() => worker?.report(21)).toThrow('Worker retained memory exceeds its reserved quota');
  worker?.release();
  // Neither a second release nor a later report may move the counters, which would otherwise go
  // below zero or count memory of a worker that is gone.
  worker?.release();
  worker?.report(10);
  expect(budget.stats()).toMatchObject({committedColdBytes: 0, workerReportedEstimatedBytes: 0, workerOwners: 0});
});

// 500 is far above the limit of 100 and still accepted. Setting a key again replaces its amount,
// and 0 removes it, so 300 remain.
test('memory in use is counted beside the limit and evicts nothing', () => {
  const {budget, evicted, buildings, gone} = fixture();
  buildings.admit('a', 100, gone('a'));
  const display = budget.protectedOwner('building-display');
  display.set('upload', 500);
  display.set('upload', 300);
  display.set('buffer', 50);
  display.set('buffer', 0);
  expect(budget.stats()).toMatchObject({protectedEstimatedBytes: 300, committedColdBytes: 100});
  expect(evicted).toEqual([]);
  display.destroy();
  display.set('upload', 10);
  expect(budget.stats()).toMatchObject({protectedEstimatedBytes: 0, protectedOwners: 0});
});

// Handles obtained before the end stay callable but change nothing, and new owners accept nothing.
// The last check lists every counter that is not zero, so a late call that slipped through would
// appear there.
test('the end of a map evicts everything once, and nothing is accepted afterwards', () => {
  const {budget, evicted, buildings, gone} = fixture();
  buildings.admit('a', 10, gone('a'));
  buildings.admit('b', 10, gone('b'));
  const worker = budget.reserveWorker('building-mesh', 10);
  budget.destroy();
  budget.destroy();
  expect(evicted).toEqual(['a', 'b']);

  worker?.report(5);
  worker?.release();
  budget.protectedOwner('late').set('x', 5);
  expect(buildings.admit('c', 1, gone('c'))).toBe(false);
  expect(budget.cacheOwner('late').admit('c', 1, gone('c'))).toBe(false);
  expect(budget.reserveWorker('late', 1)).toBeNull();
  expect(Object.entries(budget.stats()).filter(([, value]) => value !== 0)).toEqual([
    ['coldLimitBytes', 100],
    ['evictions', 2],
  ]);
});

// Bad amounts throw, except in a worker's request, which is answered with null.
test('amounts that are no amounts fail at once', () => {
  const {budget, buildings} = fixture();
  expect(() => mapResourceBudget({maxBytes: 0.5})).toThrow('Invalid map resource budget');
  expect(() => buildings.admit('a', -1, () => {})).toThrow('Invalid retained cache entry');
  expect(() => budget.protectedOwner('x').set('a', Number.NaN)).toThrow('Invalid protected resource estimate');
  expect(budget.reserveWorker('x', 1.5)).toBeNull();
});
