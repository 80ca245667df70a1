import {
  type BuildingSide,
  boxesMeet,
  boxOf,
  clamp,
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

const TINY = 1e-8;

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
      const [first, second, ...others] = clipRoofBandToTriangle(band, triangle);
      if (!first || !second) continue;
      let previous = second;
      for (const point of others) {
        if (Math.abs(cross(first, previous, point)) > tiny) pieces.push([first, previous, point]);
        previous = point;
      }
    }
    return pieces;
  };
}

type Ring = readonly GroundPoint[];

/** Triangles along the roof's real edges whose normals lean outwards, so that light rolls off the edge. */
export function buildingRoofShoulders(
  rings: readonly Ring[],
  sidesByRing: readonly (readonly BuildingSide[])[],
  roofTriangles: readonly Triangle[],
  {width = PASSENGER_ROOF_SHOULDER_METRES, angle = PASSENGER_ROOF_SHOULDER_ANGLE} = {},
): RoofDetail<ShoulderVertex>[] {
  if (!(width > 0 && width < Infinity) || !(angle > 0 && angle <= 45)) return [];
  const piecesOf = roofBands(roofTriangles);
  const widthOf = ({length}: BuildingSide) => Math.min(width, 0.2 * length);

  return rings.flatMap((ring, index) => {
    const sides = sidesByRing[index] ?? [];
    if (sides.length !== ring.length) return [];

    return sides.flatMap((side, i) => {
      const start = ring[i];
      const end = ring[(i + 1) % ring.length];
      if (!start || !end || !side.normal || side.cut || widthOf(side) < 0.01) return [];

      const before = innerCorner(start, side, sides.at(i - 1), widthOf);
      const after = innerCorner(end, side, sides[(i + 1) % sides.length], widthOf);
      const shade = shoulderShade(start, end, side, side.normal, widthOf(side), angle);
      return piecesOf([start, end, after, before]).map(([a, b, c]) => [shade(a), shade(b), shade(c)] as const);
    });
  });
}

/** Where the inner lines of two shoulders meet, near their common corner. */
function innerCorner(
  [x, y]: GroundPoint,
  side: BuildingSide,
  neighbour: BuildingSide | undefined,
  widthOf: (side: BuildingSide) => number,
): GroundPoint {
  const n = side.normal;
  if (!n) return [x, y];
  const width = widthOf(side);
  const m = neighbour?.normal;
  if (!neighbour || !m || neighbour.cut) return [x - n[0] * width, y - n[1] * width];

  const other = widthOf(neighbour);
  const det = n[0] * m[1] - n[1] * m[0];
  const isStraight = Math.abs(det) < 1e-4;
  const inX = isStraight ? -n[0] * width : (-width * m[1] + other * n[1]) / det;
  const inY = isStraight ? -n[1] * width : (-n[0] * other + m[0] * width) / det;
  // A sharp corner would send the band across the roof.
  const length = Math.hypot(inX, inY);
  const longest = 2 * Math.min(width, other);
  const scale = length > longest && length > TINY ? longest / length : 1;
  return [x + inX * scale, y + inY * scale];
}

function shoulderShade(
  [ax, ay]: GroundPoint,
  [bx, by]: GroundPoint,
  {length, startNormal, endNormal}: BuildingSide,
  normal: Normal,
  width: number,
  angle: number,
) {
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
