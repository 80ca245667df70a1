/*
 * Runs `roundedRectPath` on a context without `roundRect`, so that the drawn-by-hand branch is the
 * one under test, and compares the points where its steps end.
 */
import {expect, test} from 'vitest';
import {roundedRectPath} from './canvas-path.ts';

/** A canvas that cannot round corners itself; keeps the end of every step. */
function oldCanvas() {
  const path: number[][] = [];
  // The last two values are the end point, also for a curve. Adding 0 turns -0 into 0, which
  // `toEqual` would tell apart.
  const step = (...values: number[]) => void path.push(values.slice(-2).map(value => Number(value.toFixed(2)) + 0));
  return {path, context: {moveTo: step, lineTo: step, quadraticCurveTo: step, closePath() {}}};
}

test('corners that do not fit shrink together, and the path runs round once', () => {
  const {path, context} = oldCanvas();
  // Radii of 8 and 8 need 16 on a side of 10, so all shrink by 0.625 to 5.
  roundedRectPath(context, 0, 0, 10, 40, [8, 8]);
  expect(path).toEqual([
    ...[
      [5, 0],
      [5, 0],
      [8.54, 1.46],
      [10, 5],
    ], // up to here the top and its right corner
    ...[
      [10, 35],
      [8.54, 38.54],
      [5, 40],
    ],
    ...[
      [5, 40],
      [1.46, 38.54],
      [0, 35],
    ],
    ...[
      [0, 5],
      [1.46, 1.46],
      [5, 0],
    ],
  ]);
});

test('each corner has its own radius', () => {
  const {path, context} = oldCanvas();
  roundedRectPath(context, 8, 3, 24, 65, [10, 10, 6, 6]);
  expect(path[0]).toEqual([18, 3]);
  expect(path).toContainEqual([32, 62]);
  expect(path).toContainEqual([14, 68]);
});
