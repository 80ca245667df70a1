import {smoothUnit} from '../../../shared/clamp.ts';

/** Up to this size a car fits its street, and whatever hides the street hides the car; a little larger, it still does. */
const STREET_SCALE = 1.65;
const TOLERATED = 0.5;
const ROOFS = 30; // m; more than any house beside a street takes away
const GROWTH = 12; // m for each time that a car is too large: it grows over the next houses, too

/**
 * The houses beside a street hide a car, but would cut it to pieces where it is drawn larger than the street. Its depth
 * then counts from so many metres in front of where it is; the picture's geometry stays the same.
 */
export function metresBeforeHouses(scale: number): number {
  const excess = Math.max(0, scale - STREET_SCALE);
  return (ROOFS + GROWTH * excess) * smoothUnit((excess - TOLERATED) / TOLERATED);
}
