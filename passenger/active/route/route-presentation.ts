import type {Feature, LineString, MultiLineString, Position} from 'geojson';

/*
 * The route as it is drawn: isolated turns become short arcs, and the samples that a router leaves on straight roads
 * go, since they would keep the next turn from getting its arc. Routing, GPS and bridges keep their own geometry.
 */

const METRES_PER_DEGREE = (2 * Math.PI * 6371008.8) / 360;
const TANGENT_METRES = 6; // the most that an arc takes from a leg
const MIN_LEG_METRES = 8;
const CURVE_SEGMENTS = 12;
const TURN = {least: 45, most: 110, tolerance: 1e-7}; // degrees; below is a bend, above a U-turn
const STRAIGHT = {leg: 6, cosine: Math.cos((3 * Math.PI) / 180), offset: 0.25}; // metres
const NOTHING = 1e-6; // metres

type Line = readonly Position[];
type Offset = readonly [east: number, north: number];

const lng = (point: Position) => point[0] ?? 0;
const lat = (point: Position) => point[1] ?? 0;

/** Metres from one position to another, flat around `at`. */
function metres(from: Position, to: Position, at: Position): Offset {
  const east = METRES_PER_DEGREE * Math.cos((lat(at) * Math.PI) / 180);
  return [(lng(to) - lng(from)) * east, (lat(to) - lat(from)) * METRES_PER_DEGREE];
}

function cosine(u: Offset, v: Offset): number {
  const lengths = Math.hypot(...u) * Math.hypot(...v);
  return lengths ? (u[0] * v[0] + u[1] * v[1]) / lengths : -1;
}

function isRedundant(a: Position, b: Position, c: Position): boolean {
  const u = metres(a, b, b);
  const v = metres(b, c, b);
  const before = Math.hypot(...u);
  const after = Math.hypot(...v);
  const chord = Math.hypot(u[0] + v[0], u[1] + v[1]);
  const offset = chord ? Math.abs(u[0] * v[1] - u[1] * v[0]) / chord : Number.POSITIVE_INFINITY;
  return (
    Math.min(before, after) > NOTHING &&
    Math.min(before, after) <= STRAIGHT.leg &&
    cosine(u, v) >= STRAIGHT.cosine &&
    offset <= STRAIGHT.offset
  );
}

/** The line without its redundant samples; never two in a row, so that a dense curve stays a curve. */
export function straightJoinSamples<Coordinates extends Line>(coordinates: Coordinates): Coordinates | Position[] {
  const kept: Position[] = [];
  let dropped = false;
  for (const [i, b] of coordinates.entries()) {
    const a = kept.at(-1);
    const c = coordinates[i + 1];
    dropped = !dropped && a !== undefined && c !== undefined && isRedundant(a, b, c);
    if (!dropped) kept.push(b);
  }
  return kept.length === coordinates.length ? coordinates : kept;
}

/** A corner of a drawn line: the metres of its two legs, and its turn in degrees. */
export interface Corner {
  before: number;
  after: number;
  turn: number;
  /** Next to the line's first or last point. */
  isFirst: boolean;
  isLast: boolean;
}

/** How much of each leg the corner's arc takes, at most `longest`; 0 for a corner that stays as it is. */
export function cornerTrim({before, after, turn, isFirst, isLast}: Corner, longest: number): number {
  // The end legs shrink and grow as the car moves along them: they are trimmed less and less, not all at once.
  const entry = before >= MIN_LEG_METRES || (isFirst && after >= MIN_LEG_METRES);
  const exit = after >= MIN_LEG_METRES || (isLast && before >= MIN_LEG_METRES);
  if (!entry || !exit || Math.min(before, after) <= NOTHING) return 0;
  if (turn < TURN.least - TURN.tolerance || turn > TURN.most + TURN.tolerance) return 0;
  return Math.min(longest, before / 4, after / 4);
}

export function roundedLine<Coordinates extends Line>(coordinates: Coordinates): Coordinates | Position[] {
  if (coordinates.length < 3) return coordinates;
  const line = straightJoinSamples(coordinates);
  const rounded: Position[] = [];
  let changed = false;

  for (const [i, b] of line.entries()) {
    const a = line[i - 1];
    const c = line[i + 1];
    if (!a || !c) {
      rounded.push(b);
      continue;
    }
    const incoming = metres(a, b, b);
    const outgoing = metres(b, c, b);
    const before = Math.hypot(...incoming);
    const after = Math.hypot(...outgoing);
    const turn = (Math.acos(Math.min(1, Math.max(-1, cosine(incoming, outgoing)))) * 180) / Math.PI;
    const corner = {before, after, turn, isFirst: i === 1, isLast: i === line.length - 2};
    const trim = cornerTrim(corner, TANGENT_METRES);
    if (!trim) {
      rounded.push(b);
      continue;
    }
    changed = true;
    const eastMetres = METRES_PER_DEGREE * Math.cos((lat(b) * Math.PI) / 180);
    for (let step = 0; step <= CURVE_SEGMENTS; step++) {
      const s = step / CURVE_SEGMENTS;
      const entry = (-trim / before) * (1 - s) ** 2;
      const exit = (trim / after) * s ** 2;
      const east = incoming[0] * entry + outgoing[0] * exit;
      const north = incoming[1] * entry + outgoing[1] * exit;
      rounded.push([lng(b) + east / eastMetres, lat(b) + north / METRES_PER_DEGREE]);
    }
  }
  return changed ? rounded : line;
}

/** Two plain coordinates each and no jump across the date line: anything else is left alone. */
function safeLine(line: unknown): line is Position[] {
  return (
    Array.isArray(line) &&
    line.every(
      (point, i) =>
        Array.isArray(point) &&
        point.length === 2 &&
        point.every(Number.isFinite) &&
        Math.abs(point[0]) <= 180 &&
        Math.abs(point[1]) < 85 &&
        (i === 0 || Math.abs(point[0] - line[i - 1][0]) <= 180),
    )
  );
}

/** The feature with its turns rounded; the very same one when nothing changes. */
export function passengerRouteFeature<Given>(feature: Given): Given {
  const {type, geometry} = (feature ?? {}) as Partial<Feature<LineString | MultiLineString>>;
  if (type !== 'Feature' || !geometry) return feature;

  if (geometry.type === 'LineString' && safeLine(geometry.coordinates)) {
    const coordinates = roundedLine(geometry.coordinates);
    return coordinates === geometry.coordinates ? feature : {...feature, geometry: {...geometry, coordinates}};
  }
  if (
    geometry.type === 'MultiLineString' &&
    Array.isArray(geometry.coordinates) &&
    geometry.coordinates.every(safeLine)
  ) {
    const coordinates = geometry.coordinates.map(line => roundedLine(line));
    const same = coordinates.every((line, i) => line === geometry.coordinates[i]);
    return same ? feature : {...feature, geometry: {...geometry, coordinates}};
  }
  return feature;
}
