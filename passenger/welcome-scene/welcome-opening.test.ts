/*
 * Samples welcomeOpening at both ends and in the middle of the roll, and compares only the fields
 * that a row names.
 */
import {expect, test} from 'vitest';
import {welcomeOpening} from './welcome-opening.ts';

// NaN counts as 0 ms. At 1450 ms, (1450 - 200) / 2500 is 0.5, so half of the 1.8 m is left.
test.each([
  [0, {travel: -1.8, wheelAngle: -5.68, dolly: 1.12, beam: 0.1, key: 0.28, done: false}],
  [Number.NaN, {travel: -1.8, wheelAngle: -5.68, dolly: 1.12, beam: 0.1, key: 0.28, done: false}],
  [1450, {travel: -0.9}],
  [2700, {travel: 0, wheelAngle: 0, dolly: 1.0036, beam: 1, key: 1, done: false}],
  [3200, {travel: 0, dolly: 1, beam: 1, key: 1, done: true}],
])('after %s ms', (elapsed, expected) => {
  const sample = welcomeOpening(elapsed);
  for (const [name, value] of Object.entries(expected)) {
    const found = sample[name as keyof typeof sample];
    if (typeof value === 'number') expect(found, name).toBeCloseTo(value, 3);
    else expect(found, name).toBe(value);
  }
});
