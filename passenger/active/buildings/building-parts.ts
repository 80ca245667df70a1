import type {Feature, Polygon, Position} from 'geojson';
import {METRES_PER_DEGREE} from '../../../shared/ground.ts';
import {GRAPHITE_LIGHT} from '../style/graphite-materials.ts';

/** What the mesh of a part is made from; everything else of its properties is only carried along. */
const MESH_PROPERTIES = [
  'render_height', // metres above the ground
  'render_min_height',
  'hide_3d',
  'geometry_tile_z',
  'geometry_tile_x',
  'geometry_tile_y',
  'geometry_tile_extent',
] as const;

type Properties = Readonly<Record<string, unknown>>;

/** One polygon of one building, with its heights and the tile that owns this copy of it. */
export type BuildingPart = Feature<Polygon, Properties>;

export interface BuildingPartRecord {
  feature: BuildingPart;
  key: string;
}

/** A source feature; the renderer's own carry more. */
export interface BuildingSource {
  properties?: Properties | null;
  geometry?: {type: string; coordinates?: unknown} | null;
}

export interface GeographicBox {
  west: number;
  south: number;
  east: number;
  north: number;
}

/**
 * Equal exactly for equal parts. Neighbouring tiles carry a building each on its own, cut outside its own square, so
 * the tile belongs to the identity.
 */
export function buildingMaterialFeatureKey({properties, geometry}: BuildingSource): string {
  const p = properties ?? {};
  return JSON.stringify([
    p['render_height'],
    p['render_min_height'] ?? 0,
    p['hide_3d'] === true,
    p['geometry_tile_z'],
    p['geometry_tile_x'],
    p['geometry_tile_y'],
    p['geometry_tile_extent'],
    geometry?.type,
    geometry?.coordinates,
  ]);
}

export function visibleBuildingMaterialParts(
  features: Iterable<BuildingSource>,
  bounds?: GeographicBox | null,
): BuildingPart[] {
  return visibleBuildingMaterialRecords(features, bounds).map(({feature}) => feature);
}

/**
 * The valid parts whose volume or ground shadow reaches into the bounds, each once, in the order of their sources.
 * `meshOnly` leaves names and credits behind, which keeps messages to the mesh worker small.
 */
export function visibleBuildingMaterialRecords(
  features: Iterable<BuildingSource>,
  bounds?: GeographicBox | null,
  {meshOnly = false} = {},
): BuildingPartRecord[] {
  const view = bounds && isBox(bounds) ? bounds : null;
  const records: BuildingPartRecord[] = [];
  const seen = new Set<string>();

  for (const source of features) {
    const properties = source.properties ?? {};
    const heights = standingHeights(properties);
    if (!heights) continue;
    const {height, base} = heights;

    const owned = isOwned(properties);
    let partProperties: Properties | null = meshOnly ? null : properties;
    for (const polygon of polygonsOf(source.geometry)) {
      const box = outerBox(polygon);
      if (!box || (view && !overlap(withShadow(box, height), view))) continue;

      partProperties ??= meshSnapshot(properties);
      const feature: BuildingPart = {
        type: 'Feature',
        properties: partProperties,
        geometry: {type: 'Polygon', coordinates: polygon},
      };
      const key = buildingMaterialFeatureKey(feature);
      const identity = owned ? key : JSON.stringify([height, base, polygon]);
      if (seen.has(identity)) continue;
      seen.add(identity);
      records.push({feature, key});
    }
  }
  return records;
}

/** Its volume or its ground shadow reaches into the bounds. */
export function reaches({properties, geometry}: BuildingPart, bounds: GeographicBox): boolean {
  const box = outerBox(geometry.coordinates);
  const heights = standingHeights(properties);
  return box !== null && heights !== null && overlap(withShadow(box, heights.height), bounds);
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** Metres above the ground; null for what does not stand there. */
export function standingHeights(properties: Properties | null | undefined): {height: number; base: number} | null {
  const height = properties?.['render_height'];
  const base = properties?.['render_min_height'] ?? 0;
  if (properties?.['hide_3d'] === true || !isNumber(height) || !isNumber(base)) return null;
  return height > base && base >= 0 && height <= 500 ? {height, base} : null;
}

export function isBox({west, south, east, north}: GeographicBox): boolean {
  return [west, south, east, north].every(isNumber) && west <= east && south <= north;
}

export function polygonsOf(geometry: BuildingSource['geometry']): Position[][][] {
  if (geometry?.type === 'Polygon') return [geometry.coordinates as Position[][]];
  return geometry?.type === 'MultiPolygon' ? (geometry.coordinates as Position[][][]) : [];
}

/** The tile properties that tell copies of one building apart are all there. */
function isOwned(properties: Properties): boolean {
  const [z, x, y, extent] = ['z', 'x', 'y', 'extent'].map(name => properties[`geometry_tile_${name}`]);
  const whole = (value: unknown, least: number, most: number) =>
    Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
  if (!whole(z, 0, 24)) return false;
  const last = 2 ** (z as number) - 1;
  return whole(x, 0, last) && whole(y, 0, last) && whole(extent, 256, Number.MAX_SAFE_INTEGER);
}

function meshSnapshot(properties: Properties): Properties {
  return Object.fromEntries(
    MESH_PROPERTIES.filter(name => properties[name] !== undefined).map(name => [name, properties[name]]),
  );
}

/** Of the outer ring; null when any ring of the polygon is unusable. */
export function outerBox(polygon: Position[][]): GeographicBox | null {
  const box = {west: Infinity, south: Infinity, east: -Infinity, north: -Infinity};
  for (const [index, ring] of polygon.entries()) {
    if (ring.length < 4) return null;
    for (const [lng, lat] of ring) {
      if (!isNumber(lng) || !isNumber(lat) || Math.abs(lat) > 85) return null;
      if (index > 0) continue;
      box.west = Math.min(box.west, lng);
      box.east = Math.max(box.east, lng);
      box.south = Math.min(box.south, lat);
      box.north = Math.max(box.north, lat);
    }
  }
  return polygon.length > 0 ? box : null;
}

const RADIANS = Math.PI / 180;

interface GroundShadow {
  /** Metres for each metre of height. */
  east: number;
  north: number;
}

/** The light is fixed to the world; a bearing other than 0 would turn it with the view. */
export function groundShadow(bearing = 0): GroundShadow {
  const angle = (GRAPHITE_LIGHT.azimuth + bearing) * RADIANS;
  const slope = Math.tan(GRAPHITE_LIGHT.polar * RADIANS);
  return {east: -Math.sin(angle) * slope, north: -Math.cos(angle) * slope};
}

const SHADOW = groundShadow();

/** The box with the reach of its shadow, and `around` metres more on every side. */
export function withShadow(box: GeographicBox, height: number, shadow = SHADOW, around = 0): GeographicBox {
  const narrowing = Math.min(Math.cos(box.south * RADIANS), Math.cos(box.north * RADIANS));
  const degreesEast = 1 / (METRES_PER_DEGREE * narrowing);
  const degreesNorth = 1 / METRES_PER_DEGREE;
  return {
    west: box.west + (Math.min(0, shadow.east * height) - around) * degreesEast,
    east: box.east + (Math.max(0, shadow.east * height) + around) * degreesEast,
    south: box.south + (Math.min(0, shadow.north * height) - around) * degreesNorth,
    north: box.north + (Math.max(0, shadow.north * height) + around) * degreesNorth,
  };
}

/** Touching counts. */
export function overlap(a: GeographicBox, b: GeographicBox): boolean {
  return a.west <= b.east && a.east >= b.west && a.south <= b.north && a.north >= b.south;
}
