/*
 * Checks the depth view, the haze curve and the shaded colour against numbers worked out by hand.
 * One steep camera is the base case, and the refused cameras are copies of it with single matrix
 * entries replaced, so each meets one particular guard.
 */
import {expect, test} from 'vitest';
import {cityDepthAmount, cityDepthColor, cityDepthView} from './city-depth.ts';

const SLOPE = Math.SQRT1_2;
/** 100 m above the ground, looking north and 45° down. */
const CAMERA = [1, 0, 0, 0, 0, -SLOPE, SLOPE, 0, 0, SLOPE, SLOPE, 0, 0, 0, 100, 1];
const EYE = [0, 0, 100];

const turned = (changes: Record<number, number>) => CAMERA.map((value, i) => changes[i] ?? value);

test('the view reaches the ground along the line of sight', () => {
  const view = cityDepthView(CAMERA, EYE);
  // The eye is 100 m up and the back axis rises by 0.7071, so the focus lies 100 / 0.7071 =
  // 141.421 m away.
  expect(Array.from(view ?? [])).toEqual([0, -SLOPE, -SLOPE, 141.421].map(value => expect.closeTo(value, 3)));
});

test.each([
  ['below the ground', CAMERA, [0, 0, -1]],
  ['that looks level', turned({9: 1, 10: 0.00005}), EYE],
  ['that looks up', turned({10: -SLOPE}), EYE],
  ['without an axis', turned({0: 0}), EYE],
  ['with flat axes', turned({5: SLOPE, 6: SLOPE}), EYE],
  ['without a place', turned({15: 1e-13}), EYE],
  ['that is none', CAMERA.slice(1), EYE],
])('a camera %s has no depth view and leaves the last one alone', (_, camera, eye) => {
  const last = new Float32Array([1, 2, 3, 4]);
  expect(cityDepthView(camera, eye, last)).toBeNull();
  expect([...last]).toEqual([1, 2, 3, 4]);
});

test('the air is clear up to the focus and thick far behind it', () => {
  const amounts = [0.5, 0.72, 0.8, 1, 1.4, 2, 9].map(ratio => cityDepthAmount(ratio * 300, 300));
  // At ratio 1 the excess is 0.28, which gives 0.68 · (1 − exp(−3 · 0.0784)) ≈ 0.143.
  expect(amounts).toEqual([0, 0, 0.013, 0.143, 0.51, 0.675, 0.68].map(value => expect.closeTo(value, 3)));
  expect([cityDepthAmount(1, 0), cityDepthAmount(Number.NaN, 1)]).toEqual([0, 0]);
});

test('a distant colour fades to the fog', () => {
  const grey = [100 / 255, 100 / 255, 100 / 255];
  const [red = 0] = cityDepthColor(grey, [0, 0, -200], [0, 0, 0], [0, 0, -1, 100]) ?? [];
  // Depth 200 over focus 100 gives an amount of 0.675, hence 100 − 95 · 0.675 ≈ 35.9.
  expect(red * 255).toBeCloseTo(35.9, 1);
  expect(cityDepthColor([...grey, 1], [0, 0, -200], [0, 0, 0], [0, 0, -1, 100])).toBeNull();
});
