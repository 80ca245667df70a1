import {clamp} from '../../../shared/clamp.ts';
import {
  type BuildingSide,
  boxesMeet,
  boxOf,
  cross,
  type GroundPoint,
  type Normal,
  type RoofDetail,
  type ShoulderVertex,
  type Triangle,
} from './building-body.ts';

/** Width of the soft edge of a roof. */
export const PASSENGER_ROOF_SHOULDER_METRES = 0.7;
/** How far the light sees the roof lean outwards at its very edge, in degrees. The roof itself stays flat. */
export const PASSENGER_ROOF_SHOULDER_ANGLE = 32;

/** How far a normal leans out at the very edge. */
const EDGE_LEAN = Math.sin((PASSENGER_ROOF_SHOULDER_ANGLE * Math.PI) / 180);

const TINY = 1e-8;
const INSIDE = 1e-7; // of a triangle's share; a point on an edge belongs to both sides

/** What of a band lies within a triangle, as a polygon that may be empty. */
export function clipRoofBandToTriangle(band: readonly GroundPoint[], [a, b, c]: Triangle): readonly GroundPoint[] {
  const orientation = cross(a, b, c) > 0 ? 1 : -1;
  return clipToEdge(clipToEdge(clipToEdge(band, a, b, orientation), b, c, orientation), c, a, orientation);
}

function clipToEdge(polygon: readonly GroundPoint[], from: GroundPoint, to: GroundPoint, orientation: 1 | -1) {
  const clipped: GroundPoint[] = [];
  let previous = polygon.at(-1);
  if (!previous) return clipped;

  let before = cross(from, to, previous) * orientation;
  for (const point of polygon) {
    const after = cross(from, to, point) * orientation;
    if (before >= -TINY !== after >= -TINY) {
      const ratio = before / (before - after);
      clipped.push([previous[0] + (point[0] - previous[0]) * ratio, previous[1] + (point[1] - previous[1]) * ratio]);
    }
    if (after >= -TINY) clipped.push(point);
    previous = point;
    before = after;
  }
  return clipped;
}

/**
 * Cuts bands into triangles that each lie within one triangle of the roof: none crosses a courtyard or a notch, and none
 * leaves the roof's plane.
 */
export function roofBands(roofTriangles: readonly Triangle[], tiny = TINY, margin = tiny) {
  const roof = roofTriangles.map(triangle => ({triangle, box: boxOf(triangle)}));
  return (band: readonly GroundPoint[]): Triangle[] => {
    const pieces: Triangle[] = [];
    const bandBox = boxOf(band);
    for (const {triangle, box} of roof) {
      if (!boxesMeet(box, bandBox, margin)) continue;
      for (const piece of fan(clipRoofBandToTriangle(band, triangle))) {
        if (Math.abs(cross(...piece)) > tiny) pieces.push(piece);
      }
    }
    return pieces;
  };
}

function fan([first, ...others]: readonly GroundPoint[]): Triangle[] {
  const triangles: Triangle[] = [];
  let previous: GroundPoint | undefined;
  for (const point of others) {
    if (first && previous) triangles.push([first, previous, point]);
    previous = point;
  }
  return triangles;
}

/** A band whose pieces fill it completely lies on the roof as it is, and needs a fifth of the triangles. */
function undivided(band: readonly GroundPoint[], pieces: Triangle[]): Triangle[] {
  const whole = fan(band);
  const area = (triangles: Triangle[]) => triangles.reduce((sum, triangle) => sum + Math.abs(cross(...triangle)), 0);
  const isFolded = new Set(whole.map(triangle => cross(...triangle) > 0)).size > 1;
  return isFolded || Math.abs(area(whole) - area(pieces)) > 1e-6 ? pieces : whole;
}

interface ShoulderOptions {
  width?: number;
  angle?: number;
}

/** Triangles along the roof's real edges whose normals lean outwards, so that light rolls off the edge. */
export function buildingRoofShoulders(
  rings: readonly (readonly GroundPoint[])[],
  sidesByRing: readonly (readonly BuildingSide[])[],
  roofTriangles: readonly Triangle[],
  {width = PASSENGER_ROOF_SHOULDER_METRES, angle = PASSENGER_ROOF_SHOULDER_ANGLE}: ShoulderOptions = {},
): RoofDetail<ShoulderVertex>[] {
  if (!(width > 0 && width < Infinity) || !(angle > 0 && angle <= 45)) return [];
  const piecesOf = roofBands(roofTriangles);

  return rings.flatMap((ring, r) => {
    const sides = sidesByRing[r] ?? [];
    if (sides.length !== ring.length) return [];
    const edges = sides.map((side, i): RoofEdge => {
      const start = ring[i] ?? [0, 0];
      return {start, end: ring[i + 1] ?? ring[0] ?? start, side, width: Math.min(width, 0.2 * side.length)};
    });

    return edges.flatMap((edge, i) => {
      const {start, end, side} = edge;
      if (!side.normal || side.cut) return [];
      const before = wallFrom(edges, i, -1);
      const after = wallFrom(edges, i, 1);
      const isFacet = before !== edge && after !== edge;
      const shoulder = isFacet ? Math.min(before.width, after.width) : edge.width;
      if (shoulder < 0.01) return [];

      const inner = isFacet
        ? [innerCorner(before, after, end)]
        : [innerCorner(edge, wallFrom(edges, i + 1, 1), end), innerCorner(edge, wallFrom(edges, i - 1, -1), start)];
      const shade = shoulderShade(edge, side.normal, shoulder, angle);
      const band = [start, end, ...inner];
      return undivided(band, piecesOf(band)).map(([a, b, c]) => [shade(a), shade(b), shade(c)] as const);
    });
  });
}

/** The same shoulder on a roof that reaches so many metres further. */
export function widenedShoulder({point, normal}: ShoulderVertex, metres: number): ShoulderVertex {
  const [x, y] = normal;
  const lean = Math.hypot(x, y);
  if (lean < EDGE_LEAN - 1e-4) return {point, normal}; // not at the edge
  return {point: [point[0] + (x / lean) * metres, point[1] + (y / lean) * metres], normal};
}

interface RoofEdge {
  start: GroundPoint;
  end: GroundPoint;
  side: BuildingSide;
  /** Of its shoulder; a short edge has a narrow one. */
  width: number;
}

/**
 * The next wall, this edge included. The facets of a rounded corner are too short for a shoulder of their own: they carry
 * the one of the walls that they join around the corner.
 */
function wallFrom(edges: readonly RoofEdge[], i: number, step: 1 | -1): RoofEdge {
  const first = edges.at(i % edges.length) as RoofEdge;
  for (let n = 0; n < edges.length; n++) {
    const edge = edges.at((i + n * step) % edges.length) as RoofEdge;
    const {normal, startNormal, endNormal} = edge.side;
    if (startNormal === normal || endNormal === normal) return edge;
  }
  return first;
}

/** Where the inner lines of two shoulders meet. `corner` is where the first edge ends. */
function innerCorner(edge: RoofEdge, neighbour: RoofEdge, corner: GroundPoint): GroundPoint {
  const n = edge.side.normal;
  const m = neighbour.side.normal;
  if (!n) return corner;
  const straight: GroundPoint = [corner[0] - n[0] * edge.width, corner[1] - n[1] * edge.width];
  if (!m || neighbour.side.cut) return straight;
  const det = n[0] * m[1] - n[1] * m[0];
  if (Math.abs(det) < 1e-4) return straight;

  /** The point that lies so far out of both walls. */
  const meeting = (out: number, otherOut: number): GroundPoint => [
    (out * m[1] - otherOut * n[1]) / det,
    (otherOut * n[0] - out * m[0]) / det,
  ];
  const outOf = (wall: RoofEdge, normal: Normal) => wall.start[0] * normal[0] + wall.start[1] * normal[1];
  const [x, y] = meeting(outOf(edge, n), outOf(neighbour, m));
  const [inX, inY] = meeting(-edge.width, -neighbour.width);
  // A sharp corner would send the band across the roof.
  const scale = Math.min(1, (2 * Math.min(edge.width, neighbour.width)) / Math.hypot(inX, inY));
  return [x + inX * scale, y + inY * scale];
}

function shoulderShade({start, end, side}: RoofEdge, normal: Normal, width: number, angle: number) {
  const [ax, ay] = start;
  const [bx, by] = end;
  const {length, startNormal, endNormal} = side;
  const from = startNormal ?? normal;
  const to = endNormal ?? normal;
  return (point: GroundPoint): ShoulderVertex => {
    const [x, y] = [point[0] - ax, point[1] - ay];
    const inward = Math.max(0, -(x * normal[0] + y * normal[1]));
    const along = clamp((x * (bx - ax) + y * (by - ay)) / length ** 2, 0, 1);
    const east = from[0] + (to[0] - from[0]) * along;
    const south = from[1] + (to[1] - from[1]) * along;
    const tilt = ((angle * Math.PI) / 180) * clamp(1 - inward / width, 0, 1);
    const lean = Math.sin(tilt) / (Math.hypot(east, south) || 1);
    return {point, normal: [east * lean, south * lean, Math.cos(tilt)]};
  };
}

// A corner of a kept shoulder is its place and its normal.
const CORNER = 5;
const TRIANGLE = 3 * CORNER;

/** As plain numbers, which take a tenth of the memory. */
export function keptShoulders(shoulders: readonly RoofDetail<ShoulderVertex>[]): Float64Array {
  const kept = new Float64Array(shoulders.length * TRIANGLE);
  let at = 0;
  for (const triangle of shoulders) {
    for (const {point, normal} of triangle) {
      kept.set(point, at);
      kept.set(normal, at + 2);
      at += CORNER;
    }
  }
  return kept;
}

/** Of the roof at a point. Where shoulders overlap the last one counts, as it is drawn over the others. */
export function buildingRoofNormalAt([x, y]: GroundPoint, shoulders: Float64Array): Normal {
  for (let a = shoulders.length - TRIANGLE; a >= 0; a -= TRIANGLE) {
    const ax = (shoulders[a] ?? 0) - x;
    const ay = (shoulders[a + 1] ?? 0) - y;
    const bx = (shoulders[a + CORNER] ?? 0) - x;
    const by = (shoulders[a + CORNER + 1] ?? 0) - y;
    const cx = (shoulders[a + 2 * CORNER] ?? 0) - x;
    const cy = (shoulders[a + 2 * CORNER + 1] ?? 0) - y;
    // The corners' shares of the point. Most triangles are passed over, so nothing is divided before one holds it.
    const ofA = bx * cy - by * cx;
    const ofB = cx * ay - cy * ax;
    const ofC = ax * by - ay * bx;
    const area = ofA + ofB + ofC;
    const sign = area > 0 ? 1 : -1;
    const least = -INSIDE * area * sign;
    if (area * sign < INSIDE || ofA * sign < least || ofB * sign < least || ofC * sign < least) continue;

    return mixedNormal(shoulders, a, ofA / area, ofB / area, ofC / area);
  }
  return [0, 0, 1];
}

function mixedNormal(shoulders: Float64Array, a: number, ofA: number, ofB: number, ofC: number): Normal {
  const at = (place: number) => shoulders[a + place] ?? 0;
  const along = (axis: number) => at(axis) * ofA + at(CORNER + axis) * ofB + at(2 * CORNER + axis) * ofC;
  const [x, y, z] = [along(2), along(3), along(4)];
  const length = Math.hypot(x, y, z);
  return [x / length, y / length, z / length];
}
