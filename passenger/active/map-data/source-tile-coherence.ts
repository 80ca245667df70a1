import {METRES_PER_DEGREE} from '../../../shared/ground.ts';
/** A tile without its world copy. */
export interface CanonicalTile {
  z: number;
  x: number;
  y: number;
}

/** Degrees. */
export interface GeographicBounds {
  west: number;
  east: number;
  south: number;
  north: number;
}

export interface TileEvent {
  sourceDataType?: string;
  /** The source's data as a whole are others. */
  sourceDataChanged?: boolean;
  coord?: {wrap?: number; canonical?: unknown};
  tile?: {tileID?: {wrap?: number; canonical?: unknown}};
}

/** Source tiles carry their neighbours' rims. */
const BUFFER = 1 / 8; // tiles
/** How far light and contact shading reach beyond a footprint. */
const REACH = 400; // m

const isTile = (tile: unknown): tile is CanonicalTile => {
  const {z, x, y} = Object(tile) as CanonicalTile;
  if (!Number.isInteger(z) || z < 0 || z > 24) return false;
  return [x, y].every(value => Number.isInteger(value) && value >= 0 && value < 2 ** z);
};

const isBounds = (bounds: unknown): bounds is GeographicBounds => {
  const {west, east, south, north} = Object(bounds) as GeographicBounds;
  if (![west, east, south, north].every(Number.isFinite)) return false;
  return west >= -180 && east <= 180 && west <= east && south >= -90 && north <= 90 && south <= north;
};

/** The tile that the geometry of a queried feature came from. */
export function sourceGeometryTile(feature: {
  properties?: Record<string, unknown> | null;
  tile?: unknown;
}): CanonicalTile | null {
  const {geometry_tile_z: z, geometry_tile_x: x, geometry_tile_y: y} = feature.properties ?? {};
  return [{z, x, y}, feature.tile].find(isTile) ?? null;
}

const eventTile = ({coord, tile}: TileEvent) => coord ?? tile?.tileID;

/** The one tile that an event is about; null when it may be about more. */
export const streamedTile = (event: TileEvent): CanonicalTile | null =>
  isStreamedSourceTile(event) ? (eventTile(event)?.canonical as CanonicalTile) : null;

/** One tile arrived, and nothing else changed about its source. */
export function isStreamedSourceTile(event: TileEvent): boolean {
  if (event.sourceDataType === 'metadata' || event.sourceDataChanged) return false;
  const tile = eventTile(event);
  return tile?.wrap === 0 && isTile(tile.canonical);
}

/**
 * A streamed tile cannot touch what was prepared for these areas from these tiles. False means a possible relation, after
 * which the owner refreshes; it never asks the renderer anything.
 */
export function sourceTileDisjointFromCoverage(
  event: TileEvent,
  coverages: readonly unknown[],
  selectedTiles: readonly unknown[] = [],
): boolean {
  if (!isStreamedSourceTile(event)) return false;
  if (!Array.isArray(coverages) || coverages.length === 0 || !coverages.every(isBounds)) return false;
  if (!Array.isArray(selectedTiles) || !selectedTiles.every(isTile)) return false;

  const reach = widened(tileBounds(eventTile(event)?.canonical as CanonicalTile, BUFFER));
  return ![...coverages, ...selectedTiles.map(tile => tileBounds(tile))].some(area => reaches(reach, area));
}

function tileBounds({z, x, y}: CanonicalTile, margin = 0): GeographicBounds {
  const size = 2 ** z;
  const longitude = (column: number) => (column / size) * 360 - 180;
  const latitude = (row: number) => (Math.atan(Math.sinh(Math.PI * (1 - (2 * row) / size))) * 180) / Math.PI;
  return {
    west: longitude(x - margin),
    east: longitude(x + 1 + margin),
    north: latitude(y - margin),
    south: latitude(y + 1 + margin),
  };
}

function widened({west, east, south, north}: GeographicBounds): GeographicBounds {
  const up = REACH / METRES_PER_DEGREE;
  const [bottom, top] = [south - up, north + up];
  const cosine = (degrees: number) => Math.cos((degrees * Math.PI) / 180);
  const aside = REACH / (METRES_PER_DEGREE * Math.max(0.0001, Math.min(cosine(bottom), cosine(top))));
  return {west: west - aside, east: east + aside, south: bottom, north: top};
}

/** They touch or overlap; an area that passes the date line counts on both sides of it. */
function reaches(area: GeographicBounds, other: GeographicBounds): boolean {
  if (area.south > other.north || area.north < other.south) return false;
  const shifts = [0, ...(area.west < -180 ? [360] : []), ...(area.east > 180 ? [-360] : [])];
  return shifts.some(shift => area.west + shift <= other.east && area.east + shift >= other.west);
}
