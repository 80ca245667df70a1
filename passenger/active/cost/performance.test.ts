/*
 * Feeds hand-made clocks and samples to the functions that measure frames and choose quality,
 * pixel density, tile cache and driver map. The timing tests share a running `now` between calls,
 * since a window only sees the differences. The density tests keep one budget through a whole
 * sequence, because its counters and present ratio carry over from sample to sample, so the order
 * of the calls is part of what they check.
 */
import {expect, test} from 'vitest';
import type {FrameSample} from '../types.ts';
import {
  constrainedDriverMap,
  FrameTimingWindow,
  mobilityRasterBudget,
  mobilityTileStreamingProfile,
  qualityAfterFrameSample,
  qualityPixelRatio,
} from './performance.ts';

/**
 * By default every frame takes the average time, so 50 fps gives a `p95Ms` of 20; a NaN rate makes
 * both NaN.
 */
const frames = (fps: number, p95Ms = 1000 / fps, slowRatio = 0): FrameSample => ({
  fps,
  p95Ms,
  slowRatio,
  maxMs: p95Ms,
  frames: 100,
  activeMs: 2000,
  poseCpuMs: 0,
});
/**
 * Passes the limits of both users: below 40 fps for pixel density and below 48 for the tier, with
 * 40 ms over 32 and 0.5 over 0.2.
 */
const OVERLOADED = frames(30, 40, 0.5);
const SMOOTH = frames(60, 17);

test('a sample covers two seconds of movement, without the time spent waiting', () => {
  const timing = new FrameTimingWindow();
  let now = 0;
  const run = (until: number) => {
    for (; now < until; now += 20) expect(timing.record(now, true)).toBeNull();
  };
  run(1000);
  expect(timing.record(now, false)).toBeNull();
  now += 5000;
  run(now + 1020); // 980 ms before the pause, 1000 after it
  // The 99 intervals so far make 1980 ms; this one brings the sum to exactly 2000.
  expect(timing.record(now, true)).toMatchObject({frames: 100, activeMs: 2000, fps: 50, maxMs: 20});
  expect(timing.record(now + 20, true)).toBeNull();
});

test('the 95th percentile is a frame that was really drawn, and slow frames are those over 32 ms', () => {
  const timing = new FrameTimingWindow(5050);
  timing.notePoseCost(1);
  timing.notePoseCost(2);
  timing.notePoseCost(-5);
  let now = 0;
  let sample = timing.record(now, true);
  // Intervals of 100 down to 1 ms add up to 5050, so only the last call completes the window.
  // Sorted, the 95th is 95 ms, and 33 to 100 are the 68 slow ones.
  for (let interval = 100; interval >= 1; interval--) {
    now += interval;
    sample = timing.record(now, true);
  }
  expect(sample).toMatchObject({p95Ms: 95, maxMs: 100, slowRatio: 0.68, frames: 100, poseCpuMs: 1.5});
});

test('two long frames are no sample yet', () => {
  const timing = new FrameTimingWindow();
  // The first call only sets the start. At 3000 the time is long enough, but there are two
  // intervals and a sample needs three.
  expect([0, 1500, 3000].map(now => timing.record(now, true))).toEqual([null, null, null]);
  expect(timing.record(3010, true)).toMatchObject({frames: 3});
});

// The limits themselves still pass: a slow ratio of 0.2 keeps the tier, 0.21 lowers it.
test.each([
  ['auto', 'ultra', frames(47), 'high'],
  ['auto', 'high', frames(60, 40, 0.2), 'high'],
  ['auto', 'medium', frames(60, 40, 0.21), 'low'],
  ['auto', 'low', OVERLOADED, 'low'],
  ['ultra', 'ultra', OVERLOADED, 'ultra'],
  ['auto', 'high', null, 'high'],
] as const)('under %s, %s after %j is %s', (preference, quality, sample, next) => {
  expect(qualityAfterFrameSample(preference, quality, sample)).toBe(next);
});

test('a tier never draws more pixels than the device has', () => {
  expect(qualityPixelRatio('ultra', 2)).toBe(2);
  expect(qualityPixelRatio('ultra', 3)).toBe(2.5);
  expect(qualityPixelRatio('medium', 3)).toBe(1.5);
  expect(qualityPixelRatio('high', 0)).toBe(1);
  expect(qualityPixelRatio('high', undefined)).toBe(1);
});

test('pixel density falls after two overloaded samples and comes back after four smooth ones', () => {
  const budget = mobilityRasterBudget({nativeRatio: 2.5, memory: 8, cores: 8});
  const feed = (sample: FrameSample, times: number) => Array.from({length: times}, () => budget.sample(sample, 2.5));
  expect([budget.ceiling(), budget.floor()]).toEqual([2, 1.5]);
  // The second sample moves 2 to the next step, 1.5, which is also the floor, so further load
  // changes nothing.
  expect(feed(OVERLOADED, 4)).toEqual([2, 1.5, 1.5, 1.5]);
  expect(feed(SMOOTH, 3)).toEqual([1.5, 1.5, 1.5]);
  budget.sample(frames(50), 2.5); // neither: counting starts again
  expect(feed(SMOOTH, 4)).toEqual([1.5, 1.5, 1.5, 2]);
  // An unreadable sample returns the present ratio before any counting.
  budget.sample(frames(Number.NaN), 2.5);
  expect(budget.ratio()).toBe(2);
});

test('a weak device starts at 1.25 and may fall to 1', () => {
  const budget = mobilityRasterBudget({nativeRatio: 2.5, memory: 4});
  expect([budget.ceiling(), budget.floor()]).toEqual([1.25, 1]);
  budget.sample(OVERLOADED, 2.5);
  expect(budget.sample(OVERLOADED, 2.5)).toBe(1);
  expect(budget.restore()).toBe(1.25);
});

test('the ceiling follows the tier without raising what load has lowered', () => {
  const budget = mobilityRasterBudget({nativeRatio: 2});
  // A ceiling of 1 pulls the ratio down with it; raising the ceiling again leaves the ratio at 1
  // until `restore`.
  expect(budget.syncNative(1)).toBe(1);
  expect(budget.syncNative(2)).toBe(1);
  expect(budget.restore()).toBe(2);
});

// A wish to save data outranks good hardware. Unknown or unusable hints count as neither weak nor
// capable, hence 112.
test.each([
  [{memory: 8, cores: 8, saveData: true}, 48],
  [{memory: 8, cores: 4}, 64],
  [{memory: 6, cores: 6}, 144],
  [{memory: 8}, 112],
  [{memory: 0, cores: Number.NaN}, 112],
])('a device with %j keeps %d tiles', (device, tiles) => {
  const profile = mobilityTileStreamingProfile(device);
  expect(profile.maxTileCacheSize).toBe(tiles);
  expect(profile.cancelPendingTileRequestsWhileZooming).toBe(tiles === 48);
});

test("a driver's device that does not report itself gets the lean map", () => {
  expect(constrainedDriverMap({memory: 8, cores: 8})).toBe(false);
  expect(constrainedDriverMap({memory: 8})).toBe(true);
  expect(constrainedDriverMap({memory: 8, cores: 4})).toBe(true);
});
