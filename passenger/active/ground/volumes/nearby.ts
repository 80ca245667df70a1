// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {RendererMap} from '../../types.ts';

/** Degrees. */
export interface DegreeBounds {
  readonly west: number;
  readonly east: number;
  readonly south: number;
  readonly north: number;
}

/**
 * Metres along one degree of a great circle, about 111,195; a degree of longitude is shorter away
 * from the equator.
 */
export const METRES_IN_DEGREE = (6_371_008.8 * Math.PI) / 180;

/**
 * What is no array gives two undefined values, which fail the finite test.
 */
export function isPlace(position: unknown): boolean {
  const [lng, lat] = Array.isArray(position) ? position : [];
  return Number.isFinite(lng) && Number.isFinite(lat) && Math.abs(lng) <= 180 && Math.abs(lat) <= 85;
}

/**
 * Hands back the same object or null. A window from 170 to -170, across the date line, is refused
 * as west exceeds east.
 */
export function usableWindow(bounds: DegreeBounds | null | undefined): DegreeBounds | null {
  if (!bounds) return null;
  const {west, east, south, north} = bounds;
  return [west, east, south, north].every(Number.isFinite) && west <= east && south <= north ? bounds : null;
}

/**
 * Windows that only touch at an edge overlap too.
 */
export const overlaps = (a: DegreeBounds, b: DegreeBounds) =>
  a.west <= b.east && a.east >= b.west && a.south <= b.north && a.north >= b.south;

export function degreeBoundsOf(map: RendererMap): DegreeBounds {
  const bounds = map.getBounds();
  return {west: bounds.getWest(), east: bounds.getEast(), south: bounds.getSouth(), north: bounds.getNorth()};
}
