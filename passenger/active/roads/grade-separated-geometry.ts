import type {FeatureCollection} from 'geojson';
import {smoothUnit, unit} from '../../../shared/clamp.ts';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {LatLng, LngLat, QualityTier} from '../types.ts';
import {measureRoad, type RoadWidthSource} from './surface-road-width.ts';

/*
 * Bridges, footbridges and tunnels as lines in local metres, and how high a deck stands at each place of its line. Free
 * ends lie on the ground and climb to the deck; ends that meet another bridge stay up, so that a chain is one deck.
 */

export type GroundPoint = readonly [x: number, y: number];
export type DeckPoint = readonly [x: number, y: number, z: number];

/** What the map data says of a structure, once it was accepted. */
type StructureProperties = Readonly<{
  structure_kind: 'bridge' | 'walkway' | 'tunnel';
  feature_kind?: string;
  class?: string;
  surface?: string;
  /** Metres. */
  width_m: number;
  /** Top of the deck above the ground, metres; tunnels have none. */
  deck_height_m?: number;
  deck_height_estimated?: boolean;
  deck_thickness_m?: number;
}>;

export interface RoadStructure {
  readonly id: string | number | undefined;
  readonly properties: StructureProperties;
  readonly coordinates: readonly LngLat[];
  readonly points: readonly GroundPoint[];
  /** Metres along the line at each point. */
  readonly lengths: readonly number[];
  readonly length: number;
  readonly width: number;
  readonly bounds: readonly [west: number, north: number, east: number, south: number];
  /** The end lies on the ground. */
  readonly startExposed: boolean;
  readonly endExposed: boolean;
}

export interface RoadStructureIndex {
  readonly bridges: readonly RoadStructure[];
  readonly walkways: readonly RoadStructure[];
  readonly tunnels: readonly RoadStructure[];
}

/** A place on a map; without a heading every deck suits it. */
export interface RoadPose extends LatLng {
  heading?: number | null;
}

type Properties = Readonly<Record<string, unknown>>;

const VEHICLES = 'motorway trunk primary secondary tertiary minor residential service'.split(' ');
const WALKERS = 'path track pedestrian'.split(' ');

// ── Reading the file ─────────────────────────────────────────────────────────────────────────────────────────────

const WIDTH_SOURCES: Readonly<Record<RoadWidthSource, string>> = {
  width: 'osm-width',
  lanes: 'mapped-lanes-cartographic-width-estimate',
  class: 'road-class-cartographic-width-estimate',
};

const ESTIMATED_DECK = {
  deck_height_m: 5,
  deck_height_source: 'layer-one-cartographic-elevation-estimate',
  deck_height_estimated: true,
  deck_thickness_m: 0.6,
  deck_thickness_source: 'cartographic-slab-thickness-estimate',
};

/** Gives a plain road of the map what a surveyed structure says of itself; every other record stays as it is. */
export function gradeRoadProperties(properties: Properties = {}): Properties {
  const {structure_kind, feature_kind, brunnel, layer} = properties;
  if (structure_kind || feature_kind !== 'road') return properties;
  const kind = String(properties['class']);
  const vehicle = VEHICLES.includes(kind);
  const walking = WALKERS.includes(kind);
  const bridge = brunnel === 'bridge' && layer === 1 && (vehicle || walking);
  const tunnel = brunnel === 'tunnel' && typeof layer === 'number' && layer < 0 && vehicle;
  if (!bridge && !tunnel) return properties;

  const {metres, source} = measureRoad(properties);
  return {
    ...properties,
    structure_kind: bridge && walking ? 'walkway' : brunnel,
    width_m: metres,
    width_source: WIDTH_SOURCES[source],
    width_estimated: source !== 'width',
    ...(bridge && ESTIMATED_DECK),
  };
}

export function isPosition(position: unknown): position is LngLat {
  return (
    Array.isArray(position) &&
    position.length === 2 &&
    position.every(Number.isFinite) &&
    Math.abs(position[0]) <= 180 &&
    Math.abs(position[1]) < 85
  );
}

const isWithin = (value: unknown, least: number, most: number): value is number =>
  typeof value === 'number' && value >= least && value <= most;

/** The structures of a file; records that cannot be used are left out. */
export function createGradeRoadIndex(collection: Partial<FeatureCollection> | null | undefined): RoadStructureIndex {
  const raised: RoadStructure[] = [];
  const tunnels: RoadStructure[] = [];
  const ends = new Map<string, number>();

  for (const {id, geometry, properties: given} of collection?.features ?? []) {
    const properties = gradeRoadProperties(given ?? {});
    const {structure_kind: kind, layer, width_m: width, deck_height_m: height, source_feature_id: source} = properties;
    const coordinates: unknown[] = geometry?.type === 'LineString' ? geometry.coordinates : [];
    if (coordinates.length < 2 || !coordinates.every(isPosition)) continue;
    if (!isWithin(width, kind === 'walkway' ? 1 : 2, 40)) continue;
    const points = coordinates.map(toLocalMetres);
    const lengths = lengthsAlong(points);
    const length = lengths.at(-1) ?? 0;
    if (!isWithin(length, 2, 4000) || typeof layer !== 'number') continue;

    const structure: RoadStructure = {
      id: id || (source as RoadStructure['id']),
      properties: properties as StructureProperties,
      coordinates,
      points,
      lengths,
      length,
      width,
      bounds: boundsOf(points),
      startExposed: false,
      endExposed: false,
    };
    if ((kind === 'bridge' || kind === 'walkway') && isWithin(height, Number.MIN_VALUE, 30) && layer > 0) {
      raised.push(structure);
      for (const end of endKeys(structure)) ends.set(end, (ends.get(end) ?? 0) + 1);
    } else if (kind === 'tunnel' && layer < 0) {
      tunnels.push(structure);
    }
  }

  const decks = raised.map(structure => {
    const [startExposed = false, endExposed = false] = endKeys(structure).map(end => ends.get(end) === 1);
    return lowered({...structure, startExposed, endExposed});
  });
  const ofKind = (kind: StructureProperties['structure_kind']) =>
    decks.filter(({properties}) => properties.structure_kind === kind);
  return {bridges: ofKind('bridge'), walkways: ofKind('walkway'), tunnels};
}

/** The two ends of a line; lines of one kind that meet there have the same text. */
export function endKeys({coordinates, properties}: RoadStructure): string[] {
  return [coordinates[0], coordinates.at(-1)].map(position =>
    [properties.structure_kind, ...(position ?? []).map(degrees => degrees.toFixed(7))].join(':'),
  );
}

/** A short bridge of its own, whose height nobody measured, is no higher than its ramps can reach. */
function lowered(structure: RoadStructure): RoadStructure {
  const {properties, startExposed, endExposed, length} = structure;
  const guessed = properties.feature_kind === 'road' && properties.deck_height_estimated === true;
  if (!startExposed || !endExposed || !guessed) return structure;
  const deck_height_m = Math.min(deckHeight(structure), 0.18 * rampLength(length));
  return {...structure, properties: {...properties, deck_height_m}};
}

function lengthsAlong(points: readonly GroundPoint[]): number[] {
  let total = 0;
  return points.map(([x, y], i) => {
    const [px, py] = points[i - 1] ?? [x, y];
    total += Math.hypot(x - px, y - py);
    return total;
  });
}

function boundsOf(points: readonly GroundPoint[]): RoadStructure['bounds'] {
  const xs = points.map(([x]) => x);
  const ys = points.map(([, y]) => y);
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

// ── Height ───────────────────────────────────────────────────────────────────────────────────────────────────────

const deckHeight = ({properties}: RoadStructure) => properties.deck_height_m ?? 0;
const rampLength = (length: number) => Math.min(35, length / 2);

/** How far up its ramps a place is, 0 to 1 from each end. */
function climb({length, startExposed, endExposed}: RoadStructure, along: number): [start: number, end: number] {
  const ramp = rampLength(length);
  return [startExposed ? unit(along / ramp) : 1, endExposed ? unit((length - along) / ramp) : 1];
}

/** Metres of the deck above the ground at a distance along the structure. */
export function gradeRoadElevation(item: RoadStructure, along: number): number {
  return deckHeight(item) * smoothUnit(Math.min(...climb(item, along)));
}

/** Metres that the deck rises with each metre in the direction of its line. */
export function gradeRoadSlope(item: RoadStructure, along: number): number {
  const [start, end] = climb(item, along);
  const share = Math.min(start, end);
  return (Math.sign(end - start) * deckHeight(item) * 6 * share * (1 - share)) / rampLength(item.length);
}

/** The line with its heights: its own points, and on ramps one more every few metres. */
export function sampled(item: RoadStructure, step = 5): DeckPoint[] {
  const {points, lengths, length, startExposed, endExposed} = item;
  const ramp = rampLength(length);
  const count = Math.ceil(ramp / step);
  const ramps = Array.from({length: count}, (_, i) => (ramp * (i + 1)) / count);
  const stations = [
    ...(startExposed ? ramps : []),
    ...(endExposed ? ramps.map(distance => length - distance).reverse() : []),
  ];

  const line: DeckPoint[] = [];
  let emitted = Number.NEGATIVE_INFINITY;
  const emit = ([x, y]: GroundPoint, along: number) => {
    line.push([x, y, gradeRoadElevation(item, along)]);
    emitted = along;
  };
  let next = 0;
  for (let i = 1; i < points.length; i++) {
    const [a, b] = [points[i - 1] as GroundPoint, points[i] as GroundPoint];
    const [start = 0, end = 0] = [lengths[i - 1], lengths[i]];
    if (end - start <= 1e-6) continue;
    if (!line.length) emit(a, start);
    for (; next < stations.length; next++) {
      const station = stations[next] ?? 0;
      if (station >= end - 1e-6) break;
      if (station <= start + 1e-6 || station - emitted <= 1e-6) continue;
      const t = (station - start) / (end - start);
      emit([a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t], station);
    }
    emit(b, end);
  }
  return line;
}

// ── The deck under a pose ────────────────────────────────────────────────────────────────────────────────────────

interface LineMatch {
  /** Metres from the line. */
  distance: number;
  /** Metres along it. */
  along: number;
  /** Of the nearest segment, degrees clockwise from north. */
  heading: number;
}

export function headingOf([ax, ay]: GroundPoint, [bx, by]: GroundPoint): number {
  return (Math.atan2(bx - ax, ay - by) * 180) / Math.PI;
}

function nearest([x, y]: GroundPoint, {points, lengths}: RoadStructure): LineMatch {
  let best = {distance: Number.POSITIVE_INFINITY, along: 0, segment: 1};
  for (let i = 1; i < points.length; i++) {
    const [[ax, ay], [bx, by]] = [points[i - 1] as GroundPoint, points[i] as GroundPoint];
    const [dx, dy] = [bx - ax, by - ay];
    const t = unit(((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy || 1));
    const distance = Math.hypot(x - ax - dx * t, y - ay - dy * t);
    if (distance < best.distance) {
      best = {distance, along: (lengths[i - 1] ?? 0) + Math.hypot(dx, dy) * t, segment: i};
    }
  }
  const {distance, along, segment} = best;
  return {distance, along, heading: headingOf(points[segment - 1] as GroundPoint, points[segment] as GroundPoint)};
}

function isNear([x, y]: GroundPoint, {bounds: [west, north, east, south]}: RoadStructure, margin: number): boolean {
  return x >= west - margin && x <= east + margin && y >= north - margin && y <= south + margin;
}

const BESIDE = 0.6; // metres beyond the deck's edge
const ALONG = Math.cos((40 * Math.PI) / 180); // whoever crosses more steeply drives below or above the deck

interface DeckMatch {
  item: RoadStructure;
  match: LineMatch;
  /** 1 along the structure's line, −1 against it. */
  alignment: number;
}

type Bridges = Pick<RoadStructureIndex, 'bridges'>;

function roadMatch({bridges}: Bridges, {lng, lat, heading}: RoadPose): DeckMatch | null {
  if (!Number.isFinite(lng) || !Number.isFinite(lat)) return null;
  const point = toLocalMetres([lng, lat]);
  let best: DeckMatch | null = null;
  for (const item of bridges) {
    const reach = item.width / 2 + BESIDE;
    if (!isNear(point, item, reach)) continue;
    const match = nearest(point, item);
    if (match.distance > reach || match.distance >= (best?.match.distance ?? Number.POSITIVE_INFINITY)) continue;
    const alignment =
      typeof heading === 'number' && Number.isFinite(heading)
        ? Math.cos(((heading - match.heading) * Math.PI) / 180)
        : 1;
    if (Math.abs(alignment) >= ALONG) best = {item, match, alignment};
  }
  return best;
}

/** The bridges that a straight stretch may run on, so that a long route asks few of them. */
export function bridgesAlong({bridges}: Bridges, [ax, ay]: GroundPoint, [bx, by]: GroundPoint): RoadStructure[] {
  return bridges.filter(({width, bounds: [west, north, east, south]}) => {
    const reach = width / 2 + BESIDE;
    const isBeside = Math.max(ax, bx) < west - reach || Math.min(ax, bx) > east + reach;
    return !isBeside && Math.max(ay, by) >= north - reach && Math.min(ay, by) <= south + reach;
  });
}

/** Metres of the deck that carries the pose, or 0 on the ground. */
export function gradeRoadAltitude(index: Bridges, pose: RoadPose): number {
  const found = roadMatch(index, pose);
  return found ? gradeRoadElevation(found.item, found.match.along) : 0;
}

/** How a car stands there: its height in metres, and its nose up or down in radians. */
export function gradeRoadVisualPose(index: Bridges, pose: RoadPose): {altitude: number; gradePitch: number} {
  const found = roadMatch(index, pose);
  if (!found) return {altitude: 0, gradePitch: 0};
  const {item, match, alignment} = found;
  return {
    altitude: gradeRoadElevation(item, match.along),
    gradePitch: Math.atan(gradeRoadSlope(item, match.along) * alignment),
  };
}

const DRAWN = 96; // decks at once

/** The decks around the middle of the view, in an order that depends on nothing but which they are. */
export function visibleGradeRoads(
  {bridges, walkways = []}: Bridges & Partial<RoadStructureIndex>,
  centre: LngLat,
  quality: QualityTier = 'high',
): RoadStructure[] {
  if (quality === 'low' || !isPosition(centre)) return [];
  const point = toLocalMetres(centre);
  const reach = quality === 'ultra' ? 1600 : 1000;
  return [...bridges, ...walkways]
    .filter(item => isNear(point, item, reach))
    .map(item => ({item, distance: nearest(point, item).distance}))
    .filter(({distance}) => distance < reach)
    .sort((a, b) => a.distance - b.distance)
    .slice(0, DRAWN)
    .map(({item}) => item)
    .sort((a, b) => String(a.id).localeCompare(String(b.id)));
}
