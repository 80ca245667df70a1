/** A unit vector on the ground, x east and y south; both are 0 for a segment of no length. */
export type Direction = readonly [x: number, y: number];

export function directionOf(from: ArrayLike<number>, to: ArrayLike<number>): Direction {
  const x = (to[0] ?? 0) - (from[0] ?? 0);
  const y = (to[1] ?? 0) - (from[1] ?? 0);
  const length = Math.hypot(x, y);
  return length ? [x / length, y / length] : [0, 0];
}

/**
 * From a point of a line to its right edge, in half widths. A bend lengthens the vector so that the strip keeps its
 * width through it, up to half as much again: a hairpin would otherwise grow a spike.
 */
export function ribbonSide(before: Direction, after: Direction): Direction {
  const right: Direction = [-after[1], after[0]];
  const x = right[0] - before[1];
  const y = right[1] + before[0];
  const length = Math.hypot(x, y);
  if (length < 1e-6) return right;
  const cosine = (x * right[0] + y * right[1]) / length;
  const stretch = Math.min(1.5, 1 / Math.max(0.1, cosine)) / length;
  return [x * stretch, y * stretch];
}

const FOLD = Math.cos((110 * Math.PI) / 180);

/** Whether a line turns back so sharply that one strip through its corner would narrow to nothing. */
export const foldsBack = (before: Direction, after: Direction): boolean =>
  before[0] * after[0] + before[1] * after[1] < FOLD;
