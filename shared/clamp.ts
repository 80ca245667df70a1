export function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(most, value));
}

/** Into 0 to 1; what is no number counts as 0. */
export function unit(x: number): number {
  return x > 0 ? Math.min(1, x) : 0;
}

/** From 0 to 1, flat at both ends. */
export function smoothUnit(x: number): number {
  const t = unit(x);
  return t * t * (3 - 2 * t);
}
