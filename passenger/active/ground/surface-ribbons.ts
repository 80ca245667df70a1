import {gradeRouteMetresPerPixel} from '../layer/local-metre-frame.ts';
import type {GroundPoint, PreparedSurface} from './prepared-surface.ts';
import {
  featureWidth,
  isArea,
  isTunnel,
  pedestrianClearance,
  RELIEF,
  roadReliefStyle,
  type SurfaceFeature,
} from './surface-features.ts';
import type {SurfaceRecord} from './surface-records.ts';

/*
 * Lines that become ribbons: where exactly they run, how round their joins are, and what their ends meet.
 */

export type GroundLine = readonly GroundPoint[];

interface SurfaceEntry {
  readonly record: SurfaceRecord;
  readonly prepared: PreparedSurface;
}

const NO_LENGTH = 1e-6; // m

/** The lines along which a feature is paved; none for areas. */
export function surfaceLines(feature: SurfaceFeature, {coordinates}: PreparedSurface): readonly GroundLine[] {
  const lines = mappedLines(feature, {coordinates});
  const offset = pedestrianClearance(feature.properties)?.offset;
  return offset ? lines.map(line => offsetSurfaceLine(line, offset)) : lines;
}

function mappedLines({geometry}: SurfaceFeature, {coordinates}: Pick<PreparedSurface, 'coordinates'>) {
  const isLine = geometry.type === 'LineString' || geometry.type === 'MultiLineString';
  return isLine ? coordinates.flat() : [];
}

/** The line moved sideways, to the right of its direction for a positive distance. */
export function offsetSurfaceLine(points: GroundLine, distance: number): GroundLine {
  if (!distance || points.length < 2) return points;
  const normals = points.slice(1).map(([x, y], i): GroundPoint | null => {
    const [px, py] = points[i] as GroundPoint;
    const length = Math.hypot(x - px, y - py);
    return length > NO_LENGTH ? [(py - y) / length, (x - px) / length] : null;
  });
  /** A segment without a length borrows the direction of the nearest one. */
  const normalOf = (segment: number): GroundPoint => {
    for (let step = 0; step < normals.length; step++) {
      const found = normals[segment - step] ?? normals[segment + step];
      if (found) return found;
    }
    return [0, 0];
  };

  return points.map(([x, y], i): GroundPoint => {
    const before = normalOf(Math.max(0, i - 1));
    const after = normalOf(Math.min(normals.length - 1, i));
    const [sumX, sumY] = [before[0] + after[0], before[1] + after[1]];
    const sum = Math.hypot(sumX, sumY);
    if (sum < NO_LENGTH) return [x + before[0] * distance, y + before[1] * distance]; // it turns right back
    const [mitreX, mitreY] = [sumX / sum, sumY / sum];
    const reach = distance / Math.max(0.5, mitreX * before[0] + mitreY * before[1]);
    return [x + mitreX * reach, y + mitreY * reach];
  });
}

// ── Round joins ──────────────────────────────────────────────────────────────────────────────────────────────────

const USUAL_SEGMENTS = 24;

/** Segments of a whole circle that stay within a quarter of a pixel of it. */
export function worldSurfaceCapSegments(half: number, latitude: number, zoom: number): number {
  if (![half, latitude, zoom].every(Number.isFinite) || half <= 0) return USUAL_SEGMENTS;
  const sagitta = Math.max(0.001, gradeRouteMetresPerPixel(zoom, latitude) / 4);
  if (sagitta >= half) return 8;
  return Math.min(48, Math.max(8, Math.ceil(Math.PI / Math.acos(1 - sagitta / half))));
}

const circles = new Map<number, readonly GroundPoint[]>();

/** The last direction repeats the first. */
export function unitCircle(segments: number): readonly GroundPoint[] {
  let circle = circles.get(segments);
  if (!circle) {
    circle = Array.from({length: segments + 1}, (_, i): GroundPoint => {
      const angle = ((i % segments) * 2 * Math.PI) / segments;
      return [Math.cos(angle), Math.sin(angle)];
    });
    circles.set(segments, circle);
  }
  return circle;
}

// ── Ends that stop square ────────────────────────────────────────────────────────────────────────────────────────

/** Bits of a line's ends. */
export const FIRST = 1;
export const LAST = 2;

const SAME_PLACE = 0.05; // m
const MEETING = 0.5; // m; a place that two sources share differs by so much once each has rounded it to its own grid
const CELL = 0.5; // m

/** Finds what lies at a place, whose position is never quite the same in two tiles. */
class Places<Value> {
  readonly #cells = new Map<number, {at: GroundPoint; value: Value}[]>();

  add(at: GroundPoint, value: Value): void {
    const cell = cellOf(at, 0, 0);
    const list = this.#cells.get(cell);
    if (list) list.push({at, value});
    else this.#cells.set(cell, [{at, value}]);
  }

  /** `reach` is no more than a cell. */
  near(at: GroundPoint, reach = SAME_PLACE): Value[] {
    const found: Value[] = [];
    for (let right = -1; right <= 1; right++) {
      for (let down = -1; down <= 1; down++) {
        for (const place of this.#cells.get(cellOf(at, right, down)) ?? []) {
          if (Math.hypot(place.at[0] - at[0], place.at[1] - at[1]) <= reach) found.push(place.value);
        }
      }
    }
    return found;
  }
}

const cellOf = ([x, y]: GroundPoint, right: number, down: number) =>
  (Math.floor(x / CELL) + right) * 2 ** 26 + Math.floor(y / CELL) + down;

const samePlace = (a: GroundPoint, b: GroundPoint) => Math.hypot(a[0] - b[0], a[1] - b[1]) <= SAME_PLACE;

function endsOf(line: GroundLine): readonly (readonly [bit: number, at: GroundPoint])[] {
  const [first, last] = [line[0], line.at(-1)];
  if (!first || !last || (line.length > 2 && samePlace(first, last))) return []; // a ring has no end
  return [
    [FIRST, first],
    [LAST, last],
  ];
}

/** A round end would lie over the mouth. The edge of a tile may cut a street shortly before it. */
function leadsInto(mouth: GroundPoint, end: GroundPoint, inner: GroundPoint, half: number): boolean {
  const [x, y] = [mouth[0] - end[0], mouth[1] - end[1]];
  if (Math.hypot(x, y) <= MEETING) return true;
  if (Math.hypot(x, y) > half) return false;
  const [dx, dy] = [end[0] - inner[0], end[1] - inner[1]];
  const length = Math.hypot(dx, dy);
  return x * dx + y * dy > 0 && Math.abs(x * dy - y * dx) <= MEETING * length;
}

/**
 * Streets stop square at a tunnel's mouth, and promenades where they are not continued. For each entry the ends of each
 * of its lines, or null where all are round. `portals` leaves the tunnels out.
 */
export function worldSurfaceSquareEnds(
  entries: readonly SurfaceEntry[],
  {portals = true}: {portals?: boolean} = {},
): (readonly number[] | null)[] {
  const mouths: GroundPoint[] = [];
  const promenades = new Places<unknown>();
  const walkways = new Places<unknown>();
  const hasMouths = portals && entries.some(({record}) => isTunnel(record.feature));
  for (const {record, prepared} of entries) {
    const {feature} = record;
    if (isArea(feature)) continue;
    const way = feature.properties['source_feature_id'] ?? record;
    const isPromenade = pedestrianClearance(feature.properties) !== null;
    const isWalkway = hasMouths && roadReliefStyle(feature) === RELIEF.walkway;
    const isMouth = hasMouths && isTunnel(feature);
    if (!isPromenade && !isWalkway && !isMouth) continue;
    for (const line of mappedLines(feature, prepared)) {
      for (const [, end] of endsOf(line)) {
        if (isMouth) mouths.push(end);
        if (isPromenade) promenades.add(end, way);
      }
      if (isWalkway) for (const point of line) walkways.add(point, way);
    }
  }

  return entries.map(({record, prepared}) => {
    const {feature} = record;
    if (isArea(feature)) return null;
    const way = feature.properties['source_feature_id'] ?? record;
    const style = hasMouths ? roadReliefStyle(feature) : RELIEF.none;
    const isPromenade = pedestrianClearance(feature.properties) !== null;
    if (!style && !isPromenade) return null;
    const goesOn = (ways: Places<unknown>, end: GroundPoint) => ways.near(end).some(other => other !== way);
    const half = featureWidth(feature) / 2;
    const entersTunnel = (end: GroundPoint, inner: GroundPoint) =>
      style !== RELIEF.none && mouths.some(mouth => leadsInto(mouth, end, inner, half));
    const isSquare = (end: GroundPoint, inner: GroundPoint) =>
      (entersTunnel(end, inner) && !(style === RELIEF.walkway && goesOn(walkways, end))) ||
      (isPromenade && !goesOn(promenades, end));
    const ends = mappedLines(feature, prepared).map(line =>
      endsOf(line).reduce((bits, [bit, end]) => {
        const inner = line.at(bit === FIRST ? 1 : -2) ?? end;
        return isSquare(end, inner) ? bits | bit : bits;
      }, 0),
    );
    return ends.some(Boolean) ? ends : null;
  });
}

// ── Where kerbed ribbons meet ────────────────────────────────────────────────────────────────────────────────────

/** A neighbouring point of a ribbon, seen from a point that other ribbons may share. */
interface NodeCut {
  readonly dx: number;
  readonly dy: number;
  readonly length: number;
  /** Of the ribbon's width. */
  readonly half: number;
  /** Carriageways and walkways never cut each other. */
  readonly isWalkway: boolean;
  readonly record: SurfaceRecord;
}

/** By the exact x and then y of a point; texts of them would cost more than everything else here. */
export type NodeCuts = ReadonlyMap<number, ReadonlyMap<number, readonly NodeCut[]>>;

export const cutsAt = (cuts: NodeCuts, [x, y]: GroundPoint): readonly NodeCut[] => cuts.get(x)?.get(y) ?? [];

export function worldSurfaceNodeCuts(entries: readonly SurfaceEntry[]): NodeCuts {
  const nodes = new Map<number, Map<number, NodeCut[]>>();
  for (const [point, cut] of nodeCutsOf(entries)) {
    const column = nodes.get(point[0]) ?? new Map<number, NodeCut[]>();
    const list = column.get(point[1]) ?? [];
    list.push(cut);
    nodes.set(point[0], column.set(point[1], list));
  }
  return nodes;
}

/** Every direction in which a kerbed ribbon leaves one of its points. */
function* nodeCutsOf(
  entries: readonly SurfaceEntry[],
  isWanted: (feature: SurfaceFeature) => boolean = () => true,
): Generator<[GroundPoint, NodeCut]> {
  for (const {record, prepared} of entries) {
    const {feature} = record;
    const style = isArea(feature) ? RELIEF.none : roadReliefStyle(feature);
    if (!style || !isWanted(feature)) continue;
    const ribbon = {half: featureWidth(feature) / 2, isWalkway: style === RELIEF.walkway, record};
    for (const line of surfaceLines(feature, prepared)) {
      for (const [i, point] of line.entries()) {
        for (const neighbour of [line[i - 1], line[i + 1]]) {
          if (!neighbour) continue;
          const [dx, dy] = [neighbour[0] - point[0], neighbour[1] - point[1]];
          const length = Math.hypot(dx, dy);
          if (length >= 0.01) yield [point, {dx, dy, length, ...ribbon}];
        }
      }
    }
  }
}

// ── Streets that end on a promenade ──────────────────────────────────────────────────────────────────────────────

const ACROSS = 0.7; // cosine of the flattest angle at which a street meets a promenade
const KEPT = 1; // m of a street that stay of its last stretch

const isPedestrian = ({layer, properties}: SurfaceFeature) =>
  layer.id === 'paths' && properties['class'] === 'pedestrian';

/** The points of pedestrian streets, and the streets that touch them. */
export type Promenades = Places<NodeCut>;

export function promenadesOf(entries: readonly SurfaceEntry[]): Promenades | null {
  if (!entries.some(({record}) => isPedestrian(record.feature))) return null;
  const stone = new Places<NodeCut>();
  for (const [point, cut] of nodeCutsOf(entries, isPedestrian)) stone.add(point, cut);
  const meetings = new Places<NodeCut>();
  for (const [point, cut] of nodeCutsOf(entries, feature => feature.layer.id !== 'paths')) {
    const met = stone.near(point, MEETING);
    if (!met.length) continue;
    for (const other of [cut, ...met]) meetings.add(point, other);
  }
  return meetings;
}

/**
 * A street that only ends on a pedestrian street stops at its edge, or its kerbs would run to the middle of the stone.
 * Answers the shortened line and the bits of the ends that were cut.
 */
export function stopAtPromenades(
  record: SurfaceRecord,
  line: GroundLine,
  promenades: Promenades,
): [GroundLine, number] {
  const points = [...line];
  const way = record.feature.properties['source_feature_id'] ?? record;
  const isOther = ({record: other}: NodeCut) => (other.feature.properties['source_feature_id'] ?? other) !== way;
  let stopped = 0;
  for (const [bit, end] of endsOf(line)) {
    const [at, next] = bit === FIRST ? [0, 1] : [line.length - 1, line.length - 2];
    const [x, y] = line[next] ?? end;
    const length = Math.hypot(x - end[0], y - end[1]);
    const [ux, uy] = [(x - end[0]) / length, (y - end[1]) / length];
    const others = length > KEPT ? promenades.near(end, MEETING).filter(isOther) : [];
    if (others.some(({isWalkway}) => !isWalkway)) continue;

    let [left, right] = [0, 0]; // how far the stone reaches along the street, on its two sides
    for (const {dx, dy, length: reach, half} of others) {
      const [along, aside] = [(dx * ux + dy * uy) / reach, (dx * uy - dy * ux) / reach];
      if (Math.abs(along) > ACROSS) continue;
      if (aside > 0) left = Math.max(left, half / aside);
      else right = Math.max(right, half / -aside);
    }
    const stone = Math.min(left, right); // it must go on to both sides
    if (!stone || stone > length - KEPT) continue;
    points[at] = [end[0] + ux * stone, end[1] + uy * stone];
    stopped |= bit;
  }
  return stopped ? [points, stopped] : [line, 0];
}
