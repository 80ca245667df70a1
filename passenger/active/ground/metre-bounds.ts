/** A rectangle of ground in metres of the local frame, in which y grows to the south. */
export interface MetreBounds {
  readonly west: number;
  readonly east: number;
  readonly north: number;
  readonly south: number;
}

/** A rectangle that something can be cut to; anything else cuts nothing. */
export function usableBounds(bounds: MetreBounds | null | undefined): MetreBounds | null {
  if (!bounds) return null;
  const {west, east, north, south} = bounds;
  return [west, east, north, south].every(Number.isFinite) && west < east && north < south ? bounds : null;
}

/** They overlap or touch. */
export function boundsMeet(bounds: MetreBounds | null, other: MetreBounds | null): boolean {
  if (!bounds) return false;
  if (!other) return true;
  return (
    bounds.east >= other.west && bounds.west <= other.east && bounds.south >= other.north && bounds.north <= other.south
  );
}

export function boundsHold(bounds: MetreBounds, inner: MetreBounds): boolean {
  return (
    inner.west >= bounds.west && inner.east <= bounds.east && inner.north >= bounds.north && inner.south <= bounds.south
  );
}
