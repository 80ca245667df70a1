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
