import type {Feature} from 'geojson';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import {statedNumber} from '../roads/stated-number.ts';
import type {LngLat} from '../types.ts';
import {boundsMeet, type MetreBounds, usableBounds} from './metre-bounds.ts';
import {
  basinCoping,
  featureWidth,
  isAncientStone,
  isArea,
  isRoad,
  isStonePaved,
  pedestrianClearance,
  type SurfaceFeature,
  surfaceMaterial,
  surfaceOrder,
  WORLD_SURFACE_LAYERS,
} from './surface-features.ts';

/*
 * The same street may arrive from several tiles and sources. A record says which deliveries are the same mapped surface,
 * which of them is the best, and in which order surfaces are painted.
 */

export interface SurfaceRecord {
  readonly feature: SurfaceFeature;
  /** Equal for two deliveries of one mapped surface. */
  readonly identity: string;
  /** Of equal identities the higher stays; then the smaller `tie`. */
  readonly priority: number;
  readonly tie: string;
  readonly material: number;
  readonly order: number;
  /** Names its geometry in caches. */
  readonly key: string;
  /** Null for a feature without a valid position. */
  readonly bounds: MetreBounds | null;
}

/** A feature that was never in view has only its bounds. */
type KnownRecord = SurfaceRecord | {readonly bounds: MetreBounds | null};

export interface RecordCache {
  get(feature: SurfaceFeature): KnownRecord | undefined;
  set(feature: SurfaceFeature, record: KnownRecord): unknown;
}

interface RecordOptions {
  clipBounds?: MetreBounds | null;
  recordCache?: RecordCache | null;
  /** Kerbs, and mapped grounds in their own colours. */
  relief?: boolean;
}

/** One record for each mapped surface within the bounds, in painting order. */
export function worldSurfaceFeatureRecords(
  features: readonly SurfaceFeature[],
  {clipBounds = null, recordCache = null, relief = true}: RecordOptions = {},
): SurfaceRecord[] {
  const clip = usableBounds(clipBounds);
  const records: SurfaceRecord[] = [];

  const admit = (feature: SurfaceFeature) => {
    const known = recordCache?.get(feature);
    const bounds = known ? known.bounds : surfaceBounds(feature);
    if (!known) recordCache?.set(feature, {bounds});
    if (!boundsMeet(bounds, clip)) return; // before any of its long texts is written
    const record = known && 'key' in known ? known : recordOf(feature, bounds, relief);
    if (record !== known) recordCache?.set(feature, record);
    records.push(record);
  };

  for (const feature of features) {
    if (!feature.geometry || !WORLD_SURFACE_LAYERS.includes(feature.layer?.id)) continue;
    if (!relief && isAncientStone(feature)) continue;
    admit(feature);
    const coping = relief && basinCoping(feature);
    if (coping) admit(coping);
  }
  return worldSurfaceSelectRecords(records);
}

export function worldSurfaceSelectRecords(
  records: readonly SurfaceRecord[],
  {clipBounds = null}: {clipBounds?: MetreBounds | null} = {},
): SurfaceRecord[] {
  const clip = usableBounds(clipBounds);
  const best = new Map<string, SurfaceRecord>();
  for (const record of records) {
    if (!boundsMeet(record.bounds ?? surfaceBounds(record.feature), clip)) continue;
    const held = best.get(record.identity);
    const wins =
      !held || record.priority > held.priority || (record.priority === held.priority && record.tie < held.tie);
    if (wins) best.set(record.identity, record);
  }
  return [...best.values()].sort(inPaintingOrder);
}

export function inPaintingOrder(a: SurfaceRecord, b: SurfaceRecord): number {
  return a.order - b.order || (a.identity < b.identity ? -1 : a.identity > b.identity ? 1 : 0);
}

/** Tree cover that is handed over instead of read from the map, and stays until other cover comes. */
export function persistentCanopyRecords(features: readonly Feature[]): SurfaceRecord[] {
  return features.flatMap(({id, properties, geometry}, i) => {
    if (geometry?.type !== 'Polygon' && geometry?.type !== 'MultiPolygon') return [];
    const layer = {id: 'canopy-cover-flat'};
    const feature: SurfaceFeature = {type: 'Feature', properties: properties ?? {}, geometry, layer};
    const bounds = surfaceBounds(feature);
    if (!bounds) return [];
    const identity = `canopy:${id ?? properties?.['id'] ?? i}`;
    const material = surfaceMaterial(feature);
    const key = JSON.stringify([identity, material, geometry]);
    return [{feature, identity, priority: 0, tie: '', material, order: surfaceOrder(feature), key, bounds}];
  });
}

function recordOf(feature: SurfaceFeature, bounds: MetreBounds | null, refined: boolean): SurfaceRecord {
  const {layer, properties, geometry} = feature;
  const material = surfaceMaterial(feature, refined);
  const lines = linesOf(feature);
  // Its coordinates are written once: they are most of a feature, and of the time that it takes.
  const texts = lines.map(line => JSON.stringify(line));
  const places = geometry.type === 'LineString' ? (texts[0] ?? '') : `[${texts.join()}]`;
  const look = [layer.id, properties['class'], featureWidth(feature), isStonePaved(feature), geometry.type];
  const tie = `${JSON.stringify(look)}${places}`;
  return {
    feature,
    identity: surfaceIdentity(feature, lines, texts, places),
    priority: dimensionPriority(feature),
    tie,
    material,
    order: surfaceOrder(feature, refined),
    key: `${material}:${tie}`,
    bounds,
  };
}

/** The lines of a line, the rings of an area, or the areas of several. */
function linesOf({geometry}: SurfaceFeature): readonly (readonly unknown[])[] {
  if (!('coordinates' in geometry)) return [];
  return geometry.type === 'LineString' ? [geometry.coordinates] : (geometry.coordinates as unknown[][]);
}

function surfaceIdentity(
  feature: SurfaceFeature,
  lines: readonly (readonly unknown[])[],
  texts: readonly string[],
  places: string,
): string {
  const {layer, properties, geometry} = feature;
  const isLine = geometry.type === 'LineString' || geometry.type === 'MultiLineString';
  if (!isRoad(feature) || !isLine) {
    const kind = layer.id === 'environment-surfaces' ? `${properties['kind'] ?? ''}:` : '';
    return `${layer.id}:${kind}${places}`;
  }
  // Two sources may have drawn one road in opposite directions.
  const parts = lines.map((line, i) => [texts[i] ?? '', JSON.stringify([...line].reverse())].sort()[0]);
  return `road:${properties['brunnel'] ?? ''}:${statedNumber(properties['layer']) || 0}:${parts.sort().join('|')}`;
}

/** How well its width is known. */
function dimensionPriority(feature: SurfaceFeature): number {
  const {layer, properties} = feature;
  const width = statedNumber(properties['width_m'] ?? properties['width']);
  const lanes = statedNumber(properties['lanes']);
  const stated = width >= 1 && width <= 50 ? 20 : lanes >= 1 && lanes <= 12 ? 10 : 0;
  return stated + (isStonePaved(feature) ? 2 : 0) + (layer.id === 'roads-detail' ? 1 : 0);
}

// ── Places ───────────────────────────────────────────────────────────────────────────────────────────────────────

type Nested = readonly (number | Nested)[];

const coordinatesOf = ({geometry}: SurfaceFeature): Nested =>
  'coordinates' in geometry ? (geometry.coordinates as Nested) : [];

export function isPosition([lng, lat]: readonly unknown[]): boolean {
  return typeof lng === 'number' && typeof lat === 'number' && Math.abs(lng) <= 180 && Math.abs(lat) < 85;
}

export function surfaceBounds(feature: SurfaceFeature): MetreBounds | null {
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity];
  const reach = (part: Nested) => {
    if (typeof part[0] !== 'number') {
      for (const inner of part) if (Array.isArray(inner)) reach(inner);
    } else if (isPosition(part)) {
      const [lng, lat] = part as LngLat;
      west = Math.min(west, lng);
      east = Math.max(east, lng);
      south = Math.min(south, lat);
      north = Math.max(north, lat);
    }
  };
  reach(coordinatesOf(feature));
  if (west > east) return null;

  const [left, top] = toLocalMetres([west, north]);
  const [right, bottom] = toLocalMetres([east, south]);
  const aside = Math.abs(pedestrianClearance(feature.properties)?.offset ?? 0);
  const margin = isArea(feature) ? 0 : featureWidth(feature) / 2 + aside;
  return {west: left - margin, east: right + margin, north: top - margin, south: bottom + margin};
}
