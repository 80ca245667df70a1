import type {ScreenPoint} from '../types.ts';

/** The upright rectangle around the drawn car, CSS pixels of the map's container; `x` and `y` are its middle. */
export interface VehicleScreenBox extends ScreenPoint {
  vehicleWidthPx: number;
  vehicleHeightPx: number;
}

export type Corner = readonly [x: number, y: number, z: number];

/**
 * Where a car's box stands on the screen. `matrix` is the very one with which the car was drawn, so tilt, size and insets
 * need no correction. Null when any corner lies behind the eye.
 */
export function vehicleScreenProjection(
  corners: readonly Corner[] | null | undefined,
  matrix: ArrayLike<number> | null | undefined,
  width: number,
  height: number,
): VehicleScreenBox | null {
  if (!corners?.length || matrix?.length !== 16 || !(width > 0) || !(height > 0)) return null;
  const m = (index: number) => matrix[index] ?? Number.NaN;
  let [left, right, top, bottom] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const [x, y, z] of corners) {
    const w = m(3) * x + m(7) * y + m(11) * z + m(15);
    if (!(w > 0)) return null;
    const across = (((m(0) * x + m(4) * y + m(8) * z + m(12)) / w + 1) * width) / 2;
    const down = ((1 - (m(1) * x + m(5) * y + m(9) * z + m(13)) / w) * height) / 2;
    if (!Number.isFinite(across) || !Number.isFinite(down)) return null;
    left = Math.min(left, across);
    right = Math.max(right, across);
    top = Math.min(top, down);
    bottom = Math.max(bottom, down);
  }
  return {x: (left + right) / 2, y: (top + bottom) / 2, vehicleWidthPx: right - left, vehicleHeightPx: bottom - top};
}
