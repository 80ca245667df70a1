import type {CanonicalTile} from '../map-data/source-tile-coherence.ts';
import type {RendererMap} from '../types.ts';

/*
 * What the renderer tells in another form than the city's own layers ask for.
 */

/**
 * The tile that a queried feature was read from. Features of a source carry it openly, those of a picture only in the
 * fields from which the renderer works out their places.
 */
export function reportedTile(feature: object): CanonicalTile | null {
  const {tile, _z: z, _x: x, _y: y} = feature as {tile?: unknown; _z?: unknown; _x?: unknown; _y?: unknown};
  return [tile, {z, x, y}].find(isCoordinate) ?? null;
}

function isCoordinate(value: unknown): value is CanonicalTile {
  const {z, x, y} = (value ?? {}) as Partial<CanonicalTile>;
  return Number.isInteger(z) && Number.isInteger(x) && Number.isInteger(y);
}

/**
 * The box around a queried feature in normalised Web Mercator, without decoding its geometry. Null for features that
 * came from no vector tile.
 */
export function reportedBox(feature: object): [west: number, north: number, east: number, south: number] | null {
  const {_vectorTileFeature: raw} = feature as {_vectorTileFeature?: {extent?: number; bbox?: () => number[]}};
  const tile = reportedTile(feature);
  if (!tile || !raw?.extent || typeof raw.bbox !== 'function') return null;
  const [west = Number.NaN, north = Number.NaN, east = Number.NaN, south = Number.NaN] = raw.bbox();
  const place = (origin: number, units: number) => (origin + units / Number(raw.extent)) / 2 ** tile.z;
  return [place(tile.x, west), place(tile.y, north), place(tile.x, east), place(tile.y, south)];
}

/** The renderer names its projection only once somebody has chosen one; until then it is Web Mercator. */
export function isMercator(map: Pick<RendererMap, 'getProjection'>): boolean {
  return (map.getProjection()?.type ?? 'mercator') === 'mercator';
}

/** What is drawn right after the topmost of these layers; undefined when that is the last one. */
export function layerAbove(map: Pick<RendererMap, 'getLayersOrder'>, ...ids: string[]): string | undefined {
  const order = map.getLayersOrder();
  const top = Math.max(...ids.map(id => order.indexOf(id)));
  return top < 0 ? undefined : order[top + 1];
}
