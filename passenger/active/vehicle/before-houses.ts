/** Up to this size a car fits its street, and whatever hides the street hides the car. */
const STREET_SCALE = 1.65;
/** For each time that a car is too large: as it grows over the street's houses, it must pass their roofs too. */
const HOUSE_METRES = 12;

/**
 * Seen from afar a car is drawn larger than its street, and the houses beside it would cut it to pieces. Its depth then
 * counts from so many metres in front of where it is; the picture's geometry stays the same.
 */
export const metresBeforeHouses = (scale: number): number => HOUSE_METRES * Math.max(0, scale - STREET_SCALE);
