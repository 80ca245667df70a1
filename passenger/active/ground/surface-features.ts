import type {Feature, Geometry, MultiLineString, Position} from 'geojson';
import {mercator} from '../layer/local-metre-frame.ts';
import type {CanonicalTile} from '../map-data/source-tile-coherence.ts';
import {isStonePaving, MAPPED_SURFACES, roadMaterial} from '../roads/pavement.ts';
import {PEDESTRIAN_CLEARANCE, PEDESTRIAN_CLEARANCE_OFFSET} from '../roads/pedestrian-clearance.ts';
import {measureRoad} from '../roads/surface-road-width.ts';
import {surfaceWaterwayWidth} from '../style/waterway-width.ts';
import type {LngLat} from '../types.ts';

/*
 * How a feature of the map looks as ground: what it is made of, how wide it lies and what edge it has.
 */

type Properties = Readonly<Record<string, unknown>>;

/** A feature that the map has loaded, filed under the style layer that it stands for. */
export interface SurfaceFeature {
  readonly type: 'Feature';
  readonly id?: Feature['id'];
  readonly properties: Properties;
  readonly geometry: Geometry;
  readonly layer: {readonly id: string};
  /** Where it was read from. */
  readonly tile?: CanonicalTile | null;
}

/** The style layers that the ground's coat draws anew, lowest first. */
export const WORLD_SURFACE_LAYERS: readonly string[] = Object.freeze([
  'land-use',
  'land',
  'parks',
  'canopy-cover-flat',
  'environment-surfaces',
  'parking-surfaces',
  'water',
  'waterway',
  'paths',
  'roads',
  'roads-detail',
  'roads-tunnel',
]);

const AREAS = WORLD_SURFACE_LAYERS.slice(0, 7);

/** Kinds of old stone that lies open. */
export const ANCIENT_STONE_KINDS: readonly unknown[] = Object.freeze(['amphitheatre', 'archaeological_site', 'ruins']);

/** Stone along the rim of a fountain's basin. */
export const FOUNTAIN_COPING_METRES = 0.6;
const COPING = 'fountain_coping';

/** What a ribbon's edge looks like. */
export const RELIEF = {none: 0, pavedKerb: 1, kerb: 2, walkway: 3} as const;
type ReliefStyle = (typeof RELIEF)[keyof typeof RELIEF];

export const isArea = ({layer}: SurfaceFeature) => AREAS.includes(layer.id);
export const isRoad = ({layer}: SurfaceFeature) => ['roads', 'roads-detail', 'roads-tunnel'].includes(layer.id);
export const isTunnel = ({layer, properties}: SurfaceFeature) =>
  layer.id === 'roads-tunnel' || (layer.id === 'paths' && properties['brunnel'] === 'tunnel');
export const isAncientStone = ({layer, properties}: SurfaceFeature) =>
  layer.id === 'environment-surfaces' && ANCIENT_STONE_KINDS.includes(properties['kind']);
export const isStonePaved = (feature: SurfaceFeature) =>
  (isRoad(feature) || feature.layer.id === 'paths') && isStonePaving(feature.properties);

const among = (value: unknown, names: string) => typeof value === 'string' && names.split(' ').includes(value);

// ── Material ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** Numbers below 10 are those of the city's material tables. */
export const SURFACE = {local: 3, park: 4, industrial: 5, parking: 6, water: 7, built: 8, path: 9} as const;

const GREEN: readonly number[] = [SURFACE.park, MAPPED_SURFACES.grass, MAPPED_SURFACES.woodland, MAPPED_SURFACES.park];
export const isGreen = (material: number) => GREEN.includes(material);

const REFINED: ReadonlyMap<unknown, number> = new Map([
  ['grass', MAPPED_SURFACES.grass],
  ['woodland', MAPPED_SURFACES.woodland],
  ['scrub', MAPPED_SURFACES.woodland],
  ['pedestrian_area', MAPPED_SURFACES.pedestrian_area],
  ['park', MAPPED_SURFACES.park],
  ['garden', MAPPED_SURFACES.park],
]);

/** The number of a feature's material. `refined` tells mapped lawns, woods and squares apart. */
export function surfaceMaterial({layer: {id}, properties}: SurfaceFeature, refined = true): number {
  const {class: kindOfClass, kind, amenity} = properties;
  const mapped = id === 'environment-surfaces';
  if (id === 'water' || id === 'waterway' || kind === 'fountain') return SURFACE.water;
  if (id === 'parking-surfaces' || [kindOfClass, amenity, kind].includes('parking')) return SURFACE.parking;
  const own = refined && mapped ? REFINED.get(kind) : undefined;
  if (own !== undefined) return own;
  if (
    id === 'parks' ||
    id === 'canopy-cover-flat' ||
    among(kindOfClass, 'wood grass scrub park forest') ||
    among(kind, 'grass park garden woodland scrub')
  ) {
    return SURFACE.park;
  }
  if (among(kindOfClass, 'industrial commercial retail railway')) return SURFACE.industrial;
  if (id === 'paths' || (mapped && kind === 'amphitheatre')) return SURFACE.path;
  if (id === 'roads-tunnel') return SURFACE.local;
  if (id === 'roads' || id === 'roads-detail') return roadMaterial(properties);
  return SURFACE.built;
}

// ── Width ────────────────────────────────────────────────────────────────────────────────────────────────────────

interface PedestrianClearance {
  /** Metres between the façades. */
  readonly width: number;
  /** Metres from the mapped line to the middle between them, positive to the right of its direction. */
  readonly offset: number;
}

/** The open space of a pedestrian street that was measured between its houses and states no width itself. */
export function pedestrianClearance(properties: Properties = {}): PedestrianClearance | null {
  const {class: kind, subclass, source_feature_id: way} = properties;
  if (kind !== 'pedestrian' || subclass !== 'pedestrian') return null;
  const width = PEDESTRIAN_CLEARANCE.get(way);
  if (width === undefined || measureRoad(properties).source !== 'class') return null;
  return {width, offset: PEDESTRIAN_CLEARANCE_OFFSET.get(way) ?? 0};
}

/** Metres across a road or path as it lies on the ground. */
export function surfaceRoadWidth(properties: Properties = {}): number {
  if (properties['subclass'] === COPING) return FOUNTAIN_COPING_METRES;
  return pedestrianClearance(properties)?.width ?? measureRoad(properties).metres;
}

export function featureWidth({layer, properties}: SurfaceFeature): number {
  return layer.id === 'waterway' ? surfaceWaterwayWidth(properties) : surfaceRoadWidth(properties);
}

// ── Edge and order ───────────────────────────────────────────────────────────────────────────────────────────────

export function roadReliefStyle({layer: {id}, properties}: SurfaceFeature): ReliefStyle {
  const {brunnel, class: kind} = properties;
  if (!['roads', 'roads-detail', 'paths'].includes(id) || brunnel === 'tunnel' || brunnel === 'bridge') {
    return RELIEF.none;
  }
  if (id === 'paths') return RELIEF.walkway;
  return among(kind, 'motorway trunk service') ? RELIEF.kerb : RELIEF.pavedKerb;
}

/** Lawns lie on their park, a basin on its square. */
const ABOVE: ReadonlyMap<unknown, number> = new Map([
  ['woodland', 0.125],
  ['scrub', 0.125],
  ['grass', 0.25],
  ['pedestrian_area', 0.375],
]);

/** Its place in the painting order; lower ones go first. */
export function surfaceOrder(feature: SurfaceFeature, refined = true): number {
  const {layer, properties} = feature;
  if (isTunnel(feature)) return -0.5; // whatever is mapped above a tunnel covers it
  if (isRoad(feature)) return 20 + 3 - surfaceMaterial(feature, refined); // main roads cross over their junctions
  const order = WORLD_SURFACE_LAYERS.indexOf(layer.id);
  if (layer.id !== 'environment-surfaces') return order;
  if (among(properties['kind'], 'amphitheatre fountain')) return order + 0.5;
  return order + ((refined && ABOVE.get(properties['kind'])) || 0);
}

// ── Fountains ────────────────────────────────────────────────────────────────────────────────────────────────────

const copings = new WeakMap<SurfaceFeature, SurfaceFeature | null>();

/** The stone rim of a fountain's basin; one basin always has the same. */
export function basinCoping(feature: SurfaceFeature): SurfaceFeature | null {
  if (feature.properties['kind'] !== 'fountain') return null;
  const known = copings.get(feature);
  if (known !== undefined) return known;
  const coping = fountainCoping(feature);
  copings.set(feature, coping);
  return coping;
}

function fountainCoping({id, geometry, tile}: SurfaceFeature): SurfaceFeature | null {
  let rings: Position[][] = [];
  if (geometry.type === 'Polygon') rings = geometry.coordinates;
  if (geometry.type === 'MultiPolygon') rings = geometry.coordinates.flat();
  const coordinates = rings.filter(ring => ring.length >= 4).flatMap(ring => (tile ? withoutCuts(ring, tile) : [ring]));
  if (!coordinates.length) return null;
  const rim: MultiLineString = {type: 'MultiLineString', coordinates};
  return {
    type: 'Feature',
    ...(id !== undefined && {id}),
    layer: {id: 'paths'},
    properties: {class: 'path', subclass: COPING, surface: 'paving_stones', width_m: FOUNTAIN_COPING_METRES},
    geometry: rim,
    ...(tile && {tile}),
  };
}

/** Tiles cut areas beyond their own border. Stone there would run across the water; the neighbour has the real rim. */
function withoutCuts(ring: Position[], {z, x, y}: CanonicalTile): Position[][] {
  const places = ring.map(position => {
    const [worldX, worldY] = mercator(position as LngLat);
    return [worldX * 2 ** z - x, worldY * 2 ** z - y] as const; // 0 to 1 within the tile
  });
  const isOutside = (i: number) => {
    const [[ax, ay], [bx, by]] = [places[i - 1] as readonly [number, number], places[i] as readonly [number, number]];
    return Math.max(ax, bx) < 0 || Math.min(ax, bx) > 1 || Math.max(ay, by) < 0 || Math.min(ay, by) > 1;
  };
  const lines: Position[][] = [[]];
  for (const [i, position] of ring.entries()) {
    if (i > 0 && isOutside(i)) lines.push([]);
    lines.at(-1)?.push(position);
  }
  return lines.length === 1 ? [ring] : lines.filter(line => line.length > 1);
}
