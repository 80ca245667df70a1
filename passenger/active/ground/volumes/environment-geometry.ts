// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {Feature, FeatureCollection, Position} from 'geojson';
import type {LngLat, QualityTier} from '../../types.ts';
import {featuresOf} from './canopy-geometry.ts';
import {type DegreeBounds, isPlace, METRES_IN_DEGREE, overlaps, usableWindow} from './nearby.ts';

/** Trees, hedges and street furniture: what stands where, how large, and which of it is near the view. */

type EnvironmentKind =
  | 'tree'
  | 'tree_row'
  | 'hedge'
  | 'bench'
  | 'street_lamp'
  | 'bollard'
  | 'fountain'
  | 'drinking_water'
  | 'waste_basket'
  | 'planter'
  | 'rock';

/**
 * Whether a kind is a line also decides which geometry it may have: points for objects, lines for
 * rows and hedges.
 */
interface UsualSize {
  readonly isLine: boolean;
  /** Metres. */
  readonly height: number;
  /** Diameter of a crown, width of a row, size of furniture; metres. */
  readonly crown: number;
}

const point = (height: number, crown: number): UsualSize => ({isLine: false, height, crown});
const line = (height: number, crown: number): UsualSize => ({isLine: true, height, crown});

/**
 * A Map rather than a plain object, so that a kind such as 'constructor' finds nothing instead of
 * an inherited member.
 */
const USUAL = new Map<unknown, UsualSize>([
  ['tree', point(5, 3.4)],
  ['tree_row', line(4, 3)],
  ['hedge', line(1.25, 0.7)],
  ['bench', point(0.85, 1.7)],
  ['street_lamp', point(5, 0.3)],
  ['bollard', point(0.85, 0.18)],
  ['fountain', point(0.6, 2.5)],
  ['drinking_water', point(1, 0.22)],
  ['waste_basket', point(0.65, 0.42)],
  ['planter', point(0.6, 0.85)],
  ['rock', point(0.55, 1.1)],
]);

const BUDGETS: Partial<Record<QualityTier, {readonly objects: number; readonly distance: number}>> = {
  ultra: {objects: 1400, distance: 1000},
  high: {objects: 850, distance: 750},
};

export const environmentBudget = (quality: QualityTier) => BUDGETS[quality] ?? {objects: 0, distance: 0};

interface EnvironmentDimensions {
  readonly height: number;
  readonly crown: number;
  readonly heightEstimated: boolean;
  readonly crownEstimated: boolean;
}

type Properties = Readonly<Record<string, unknown>> | null | undefined;

/**
 * Gives null for an unknown kind, which is how createEnvironmentIndex drops features that are not
 * street objects.
 */
export function environmentDimensions(kind: unknown, properties: Properties): EnvironmentDimensions | null {
  const usual = USUAL.get(kind);
  if (!usual) return null;
  const {height_m: height, crown_m: crown, dimension_estimated: isGuess} = properties ?? {};
  // Above 0 and up to 120 m. Text such as '12' and NaN are refused too, and the usual size steps
  // in: a tree of 121 m stands 5 m high.
  const isSize = (value: unknown): value is number => typeof value === 'number' && value > 0 && value <= 120;
  return {
    height: isSize(height) ? height : usual.height,
    crown: isSize(crown) ? crown : usual.crown,
    heightEstimated: isGuess === true || !isSize(height),
    crownEstimated: isGuess === true || !isSize(crown),
  };
}

/** An object, or a stretch of a row or hedge. */
export interface EnvironmentItem extends EnvironmentDimensions, DegreeBounds {
  /**
   * Unique within a kind only: a tree and a bench may both be '7'. A stretch adds its line and the
   * number of its end position, as in 'h:0:2'.
   */
  readonly id: string;
  readonly kind: EnvironmentKind;
  readonly start: LngLat;
  /** The same place for an object. */
  readonly end: LngLat;
  /** Degrees. */
  readonly heading: number;
  readonly segment: boolean;
  /**
   * Position in the index's list of items.
   */
  readonly index: number;
}

export interface EnvironmentIndex {
  readonly items: readonly EnvironmentItem[];
  /**
   * Keyed by column and row. An item is listed in each cell that its bounding box touches.
   */
  readonly cells: ReadonlyMap<string, readonly EnvironmentItem[]>;
  /** Too long for the cells. */
  readonly broad: readonly EnvironmentItem[];
}

/**
 * About 220 m from south to north, so a reach of 1000 m covers some ten rows.
 */
const CELL = 0.002; // degrees
/**
 * An item over more cells goes to the broad list, which each search looks through in full.
 */
const MOST_CELLS = 128;
const SHORTEST = 0.08; // m

/**
 * Rounds down below zero as well: -0.001 falls in column -1, not in column 0.
 */
const columnsOf = ({west, east, south, north}: DegreeBounds) =>
  [west, east, south, north].map(degrees => Math.floor(degrees / CELL)) as [number, number, number, number];

/**
 * Both ends are included, so a single point still has its one cell.
 */
function* cellsOf(bounds: DegreeBounds): Generator<string> {
  const [west, east, south, north] = columnsOf(bounds);
  for (let column = west; column <= east; column++) for (let row = south; row <= north; row++) yield `${column}:${row}`;
}

/**
 * Counts without listing, so a hedge across a country costs no more than a short one. From 24.001
 * to 24.005 are the columns 12000 to 12002; within one row that makes 3.
 */
function cellCount(bounds: DegreeBounds): number {
  const [west, east, south, north] = columnsOf(bounds);
  return (east - west + 1) * (north - south + 1);
}

export function createEnvironmentIndex(
  input: Pick<FeatureCollection, 'features'> | readonly Feature[] | null | undefined,
): EnvironmentIndex {
  const items: EnvironmentItem[] = [];
  const cells = new Map<string, EnvironmentItem[]>();
  const broad: EnvironmentItem[] = [];
  const seen = new Set<string>();

  for (const {id, geometry, properties} of featuresOf(input)) {
    const {kind, heading, direction, id: ownId} = properties ?? {};
    const dimensions = environmentDimensions(kind, properties);
    // A GeometryCollection has no coordinates of its own and is left out here.
    if (!geometry || !dimensions || !('coordinates' in geometry)) continue;
    const identity = String(id ?? ownId ?? JSON.stringify([kind, geometry.coordinates]));
    // The kind is part of the name, so objects of different kinds may share an id.
    const name = `${kind}:${identity}`;
    if (seen.has(name)) continue;
    seen.add(name);

    // Adds one item and files it, either by cell or as broad. Its index is the length of the list
    // before the push.
    const add = (own: string, start: LngLat, end: LngLat, turn: number, segment: boolean) => {
      const item: EnvironmentItem = {
        ...{id: own, kind, start, end, heading: turn, segment, index: items.length, ...dimensions},
        ...{west: Math.min(start[0], end[0]), east: Math.max(start[0], end[0])},
        ...{south: Math.min(start[1], end[1]), north: Math.max(start[1], end[1])},
      };
      items.push(item);
      if (cellCount(item) > MOST_CELLS) broad.push(item);
      else for (const cell of cellsOf(item)) cells.set(cell, [...(cells.get(cell) ?? []), item]);
    };

    if (!USUAL.get(kind)?.isLine) {
      if (geometry.type !== 'Point' || !isPlace(geometry.coordinates)) continue;
      const at = placeOf(geometry.coordinates);
      // The first of the two that is a finite number, without conversion: heading 'north' with
      // direction 90 gives 90. With neither it is 0.
      add(identity, at, at, [heading, direction].find(Number.isFinite) ?? 0, false);
      continue;
    }
    if (geometry.type !== 'LineString' && geometry.type !== 'MultiLineString') continue;
    const lines = geometry.type === 'LineString' ? [geometry.coordinates] : geometry.coordinates;
    for (const [i, positions] of lines.entries()) {
      // One bad position drops its line, but the other lines of a MultiLineString stay.
      if (!Array.isArray(positions) || !positions.every(isPlace)) continue;
      const places = positions.map(placeOf);
      for (const [k, end] of places.entries()) {
        const start = places[k - 1];
        // The first position has no predecessor and starts nothing. Stretches under 8 cm are
        // dropped, repeated positions among them. The turn is 0 because environmentPieces takes
        // the direction from the two ends.
        if (start && environmentDistance(start, end) >= SHORTEST) add(`${identity}:${i}:${k}`, start, end, 0, true);
      }
    }
  }
  return {items, cells, broad};
}

const placeOf = ([lng = 0, lat = 0]: Position): LngLat => [lng, lat];
const cosine = (degrees: number) => Math.cos((degrees * Math.PI) / 180);

/** Metres. */
export function environmentDistance(a: Readonly<LngLat>, b: Readonly<LngLat>): number {
  // Longitude is narrowed at the mean latitude of both places, so the order of the two does not
  // matter.
  return Math.hypot((b[0] - a[0]) * cosine((a[1] + b[1]) / 2), b[1] - a[1]) * METRES_IN_DEGREE;
}

/**
 * For a stretch, the shortest way to its line rather than to its ends, or a long hedge passing
 * close by would count as far away.
 */
function distanceTo([lng, lat]: LngLat, {start, end, segment}: EnvironmentItem): number {
  if (!segment) return environmentDistance([lng, lat], start);
  const narrowing = cosine(lat);
  const [ax, ay] = [(start[0] - lng) * narrowing, start[1] - lat];
  const [dx, dy] = [(end[0] - start[0]) * narrowing, end[1] - start[1]];
  // With the centre as origin, a start at (-3, 4) and a run of (6, 0) give 18 / 36 = 0.5, so the
  // nearest point is (0, 4). The 1 prevents a division by zero.
  const t = Math.min(1, Math.max(0, -(ax * dx + ay * dy) / (dx * dx + dy * dy || 1)));
  return Math.hypot(ax + dx * t, ay + dy * t) * METRES_IN_DEGREE;
}

interface EnvironmentView {
  center: LngLat;
  bounds?: DegreeBounds | null;
  quality?: QualityTier;
}

/** The nearest objects, as many as the tier can have. */
export function visibleEnvironment(
  {cells, broad}: EnvironmentIndex,
  {center, bounds, quality = 'high'}: EnvironmentView,
): EnvironmentItem[] {
  const {objects, distance: reach} = environmentBudget(quality);
  if (!objects || !isPlace(center)) return [];
  const [lng, lat] = center;
  const up = reach / METRES_IN_DEGREE;
  // More degrees are needed to the side than northwards for the same metres: twice as many at 60°.
  const aside = up / cosine(lat);
  const limits = usableWindow(bounds) ?? {west: -180, east: 180, south: -85, north: 85};
  const window = {
    west: Math.max(lng - aside, limits.west),
    east: Math.min(lng + aside, limits.east),
    south: Math.max(lat - up, limits.south),
    north: Math.min(lat + up, limits.north),
  };
  // Reach and bounds may lie apart, which leaves a west beyond its east or a south beyond its
  // north.
  if (!usableWindow(window)) return [];

  // A set, because an item that spans several cells is met once in each. The cells are coarse, so
  // exact tests follow.
  const candidates = new Set(broad);
  for (const cell of cellsOf(window)) for (const item of cells.get(cell) ?? []) candidates.add(item);
  return [...candidates]
    .filter(({west, east, south, north, crown}) => {
      // Half the width, so that a crown reaching into the window counts although its trunk stands
      // outside: 1.7 m for the usual tree.
      const margin = crown / 2 / METRES_IN_DEGREE;
      return overlaps({west: west - margin, east: east + margin, south: south - margin, north: north + margin}, window);
    })
    .map(item => ({item, distance: distanceTo(center, item)}))
    .filter(({item, distance}) => distance <= reach + item.crown / 2)
    .sort((a, b) => a.distance - b.distance || a.item.id.localeCompare(b.item.id))
    .slice(0, objects)
    .map(({item}) => item);
}
