import {smoothUnit} from '../../../shared/clamp.ts';

/** Up to this size a car fits its street, and whatever hides the street hides the car. */
const STREET_SCALE = 1.65;
/** Metres of ground in a pixel between which the passenger's own taxi steps out from behind the houses. */
const AFAR = {from: 0.17, to: 0.22};
const ROOFS = 30; // m; more than any house beside a street takes away
const GROWTH = 12; // m for each time that a car is too large: it grows over the next houses, too

/**
 * The houses beside a street hide a car, or cut it to pieces where it is drawn larger than the street. Seen from afar its
 * depth therefore counts from so many metres in front of where it is; the picture's geometry stays the same.
 * `metresPerPixel` is told of the one car that must never be lost.
 */
export function metresBeforeHouses(scale: number, metresPerPixel = 0): number {
  const excess = Math.max(0, scale - STREET_SCALE);
  const afar = smoothUnit((metresPerPixel - AFAR.from) / (AFAR.to - AFAR.from));
  return ROOFS * Math.max(afar, smoothUnit(excess)) + GROWTH * excess;
}
