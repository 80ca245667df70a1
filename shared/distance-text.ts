/** Kilometres with one decimal, and without a number formatter, whose first use costs a start 10 ms. */
export function kilometresText(metres: number): string {
  const tenths = Math.round(metres / 100);
  return `${Math.floor(tenths / 10)},${tenths % 10} км`;
}

/** Whole metres, and never a thousand of them. */
export function distanceText(metres: number): string {
  const whole = Math.round(metres);
  return whole < 1000 ? `${whole} м` : kilometresText(metres);
}
