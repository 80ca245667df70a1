/** A number of the map data, which may come as text; anything else is no number. */
export function statedNumber(value: unknown): number {
  if (typeof value === 'string' && value.trim()) return Number(value);
  return typeof value === 'number' ? value : Number.NaN;
}
