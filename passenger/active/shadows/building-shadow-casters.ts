import type {Feature, Polygon, Position} from 'geojson';
import {
  type BuildingSource,
  type GeographicBox,
  groundShadow,
  isBox,
  outerBox,
  overlap,
  polygonsOf,
  standingHeights,
  withShadow,
} from '../buildings/building-parts.ts';
import type {QualityTier} from '../types.ts';

/*
 * Which buildings throw a shadow on a piece of ground. The limits on their number save work on shadows only: what the
 * city draws of its buildings never depends on them.
 */

/** All that a shadow needs to know of a building; the owner tile tells which news concern it. */
const CASTER_PROPERTIES = [
  'render_height',
  'render_min_height',
  'hide_3d',
  'geometry_tile_z',
  'geometry_tile_x',
  'geometry_tile_y',
  'geometry_tile_extent',
];

const MAX_POLYGONS = 800;
const CONTACT_METRES = 1;

/** A source feature, with the tile that it was read from where the renderer tells it. */
type BuildingFeature = BuildingSource & {tile?: unknown};

export type ShadowCaster = Feature<Polygon, Readonly<Record<string, unknown>>> & {tile?: unknown};

export interface ShadowCasterRecord {
  building: ShadowCaster;
  /** Equal for equal heights and outlines, whichever tile brought them. */
  key: string;
  /** Null near the poles, where a shadow has no useful box. */
  bounds: GeographicBox | null;
}

interface FocusPoint {
  lng: number;
  lat: number;
}

/** The outline with all of its shadow and a metre around it. */
export function buildingShadowCasterBounds({properties, geometry}: BuildingSource): GeographicBox | null {
  const heights = standingHeights(properties);
  if (!heights || geometry?.type !== 'Polygon') return null;
  const box = {west: Infinity, south: Infinity, east: -Infinity, north: -Infinity};
  for (const ring of geometry.coordinates as Position[][]) {
    for (const [lng = Number.NaN, lat = Number.NaN] of ring) {
      if (!Number.isFinite(lng) || !(Math.abs(lat) < 85)) return null;
      box.west = Math.min(box.west, lng);
      box.east = Math.max(box.east, lng);
      box.south = Math.min(box.south, lat);
      box.north = Math.max(box.north, lat);
    }
  }
  return isBox(box) ? withShadow(box, heights.height, undefined, CONTACT_METRES) : null;
}

interface ReachingPart {
  part: ShadowCaster;
  reach: GeographicBox;
}

function reachingParts(
  buildings: Iterable<BuildingFeature>,
  view: GeographicBox | null,
  bearing: number,
): ReachingPart[] {
  const shadow = groundShadow(bearing);
  const parts: ReachingPart[] = [];
  const seen = new Set<string>();
  for (const building of buildings) {
    const heights = standingHeights(building.properties);
    if (!heights) continue;
    for (const coordinates of polygonsOf(building.geometry)) {
      const box = outerBox(coordinates);
      const reach = box && withShadow(box, heights.height, shadow);
      if (!reach || (view && !overlap(reach, view))) continue;

      // Tiles repeat their neighbours' buildings.
      const identity = JSON.stringify([heights.height, heights.base, coordinates]);
      if (seen.has(identity)) continue;
      seen.add(identity);
      const part: ShadowCaster = {
        type: 'Feature',
        properties: building.properties ?? {},
        geometry: {type: 'Polygon', coordinates},
      };
      if (building.tile) part.tile = building.tile;
      parts.push({part, reach});
    }
  }
  return parts;
}

/** The parts whose outline or shadow reaches the bounds; when there are too many, those nearest to their middle. */
export function visibleBuildingParts(
  buildings: Iterable<BuildingFeature>,
  bounds?: GeographicBox | null,
  bearing = 0,
  maxPolygons = MAX_POLYGONS,
): ShadowCaster[] {
  const view = bounds && isBox(bounds) ? bounds : null;
  const parts = reachingParts(buildings, view, bearing);
  const limit = Number.isFinite(maxPolygons) ? Math.max(0, Math.floor(maxPolygons)) : MAX_POLYGONS;
  return nearest(parts, limit, view && middle(view), ({reach}) => reach).map(({part}) => part);
}

/** For details that only matter close to a point, and only on devices that can draw them. */
export function nearBuildingMaterialParts(
  features: Iterable<BuildingFeature>,
  bounds: GeographicBox | null,
  center: FocusPoint | null | undefined,
  quality: QualityTier = 'high',
): ShadowCaster[] {
  if (!center || (quality !== 'high' && quality !== 'ultra')) return [];
  const {metres, parts} = quality === 'ultra' ? {metres: 700, parts: 700} : {metres: 520, parts: 450};
  const near = (metres / 111_320) ** 2;
  return visibleBuildingParts(features, bounds, 0, parts).filter(({geometry}) => {
    const box = outerBox(geometry.coordinates);
    return box !== null && squaredDistance(center, box) < near;
  });
}

/** Everything about the shadows of these buildings that does not depend on the view. */
export function buildingShadowQuerySnapshot(buildings: Iterable<BuildingFeature>): ShadowCasterRecord[] {
  return reachingParts(buildings, null, 0).map(({part}) => {
    const building = {...part, properties: casterProperties(part.properties)};
    return {building, key: casterKey(building), bounds: buildingShadowCasterBounds(building)};
  });
}

function casterProperties(properties: Readonly<Record<string, unknown>>): Record<string, unknown> {
  return Object.fromEntries(
    CASTER_PROPERTIES.filter(name => properties[name] !== undefined).map(name => [name, properties[name]]),
  );
}

export function casterKey({properties, geometry}: BuildingSource): string {
  const {render_height: height, render_min_height: base, hide_3d: hidden} = properties ?? {};
  return JSON.stringify([
    height,
    base || 0,
    hidden ?? null,
    {type: geometry?.type, coordinates: geometry?.coordinates},
  ]);
}

/**
 * The casters that reach the bounds, in an order that depends on nothing but themselves: the same casters always give
 * the same list. When there are too many, those nearest to the focus stay.
 */
export function visibleBuildingShadowRecords(
  snapshot: readonly ShadowCasterRecord[],
  bounds: GeographicBox | null,
  maxPolygons = MAX_POLYGONS,
  focus?: FocusPoint | null,
): ShadowCasterRecord[] {
  const reaching = bounds ? snapshot.filter(record => record.bounds && overlap(record.bounds, bounds)) : snapshot;
  const focused = focus && Number.isFinite(focus.lng) && Number.isFinite(focus.lat) ? focus : null;
  const center = focused ?? (bounds && middle(bounds));
  return [...nearest(reaching, maxPolygons, center, record => record.bounds)].sort((a, b) =>
    a.key < b.key ? -1 : a.key > b.key ? 1 : 0,
  );
}

function middle({west, east, south, north}: GeographicBox): FocusPoint {
  return {lng: (west + east) / 2, lat: (south + north) / 2};
}

/** All of them in their order unless there are more than the limit. */
function nearest<Item>(
  items: readonly Item[],
  limit: number,
  center: FocusPoint | null,
  boxOf: (item: Item) => GeographicBox | null,
): readonly Item[] {
  if (items.length <= limit) return items;
  return items
    .map(item => {
      const box = boxOf(item);
      return {item, distance: center && box ? squaredDistance(center, box) : 0};
    })
    .sort((a, b) => a.distance - b.distance)
    .slice(0, limit)
    .map(({item}) => item);
}

/** In degrees of latitude; 0 inside the box. */
function squaredDistance({lng, lat}: FocusPoint, {west, east, south, north}: GeographicBox): number {
  const x = Math.max(west - lng, 0, lng - east) * Math.cos((lat * Math.PI) / 180);
  const y = Math.max(south - lat, 0, lat - north);
  return x * x + y * y;
}
