/*
 * Applies the matrix from onto to the four corners of a 390 × 700 box and expects them on the
 * given points, for an upright, a shifted and a tilted shape.
 */
import {expect, test} from 'vitest';
import {onto} from './old-picture.ts';

/** Where the style puts a point, as a browser would work it out. */
function placed(style: string | null, x: number, y: number): number[] {
  // matrix3d lists its numbers column by column, so x, y and the translation of one row lie at
  // row, row + 4 and row + 12; row 3 is the perspective divisor.
  const m = (style ?? '').slice('matrix3d('.length, -1).split(',').map(Number);
  const at = (row: number) => (m[row] ?? 0) * x + (m[row + 4] ?? 0) * y + (m[row + 12] ?? 0);
  return [at(0) / at(3), at(1) / at(3)].map(value => Math.round(1e6 * value) / 1e6);
}

test('the old picture stays on its ground, tilted or not', () => {
  for (const corners of [
    [0, 0, 390, 0, 390, 700, 0, 700],
    [20, -30, 410, -30, 410, 670, 20, 670],
    [100, 50, 300, 60, 420, 650, -40, 700],
  ]) {
    const [ax = 0, ay = 0, bx = 0, by = 0, cx = 0, cy = 0, dx = 0, dy = 0] = corners;
    const style = onto(390, 700, [
      {x: ax, y: ay},
      {x: bx, y: by},
      {x: cx, y: cy},
      {x: dx, y: dy},
    ]);
    expect([placed(style, 0, 0), placed(style, 390, 0), placed(style, 390, 700), placed(style, 0, 700)].flat()).toEqual(
      corners,
    );
  }
});
