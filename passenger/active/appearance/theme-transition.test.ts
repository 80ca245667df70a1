/*
 * Steps a theme transition through chosen times, with expected weights that follow from its 360 ms
 * default.
 */
import {expect, test} from 'vitest';
import {passengerThemeTransition} from './theme-transition.ts';

test('a theme change eases to its end and rests there', () => {
  const clock = passengerThemeTransition('dark');
  clock.set('light', 1000);
  expect(clock.update(1180)).toBe(0.5);
  // The target is unchanged, so the clock does not restart and still ends at 1000 + 360.
  clock.set('light', 1200);
  expect(clock.update(1360)).toBe(1);
  expect(clock.moving).toBe(false);
});

test('a change of mind eases back from where the scene stands', () => {
  const clock = passengerThemeTransition('dark');
  clock.set('light', 1000);
  clock.set('dark', 1090);
  // 90 of 360 ms is 0.25, smoothed to 3 · 0.0625 − 2 · 0.015625 = 0.15625; the way back starts
  // there and takes a full 360 ms.
  expect(clock.weight).toBe(0.15625);
  expect(clock.update(1270)).toBe(0.078125);
  expect(clock.update(1450)).toBe(0);
  expect(clock.moving).toBe(false);
});

test('an immediate change jumps, and a weight of its own is an end like the themes', () => {
  const clock = passengerThemeTransition('light', {durationMs: 0});
  clock.set('auto', 10, true);
  expect([clock.weight, clock.moving]).toEqual([0, false]);
  clock.set(0.25, 20);
  // A duration of 0 counts as 1 ms, so one millisecond finishes the change.
  expect(clock.update(21)).toBe(0.25);
  clock.set(Number.NaN, 30, true);
  expect(clock.weight).toBe(0);
});
