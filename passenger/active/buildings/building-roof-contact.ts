import {clamp} from '../../../shared/clamp.ts';
import {
  type BuildingBody,
  boxesMeet,
  type GroundPoint,
  type Normal,
  type RoofDetail,
  type RoofDetailVertex,
} from './building-body.ts';
import {buildingRoofNormalAt, roofBands} from './building-roof-shoulders.ts';
import {
  LEAST_RISE,
  type RoofWall,
  type RoofWallIndex,
  standingWalls,
  WallCells,
  wallCells,
} from './building-roof-walls.ts';

/** Width of the darker strip that a higher wall leaves on the roof at its foot. */
export const PASSENGER_ROOF_CONTACT_METRES = 1.6;
/** At the very foot of a wall that rises two metres or more above the roof. */
export const PASSENGER_ROOF_CONTACT_DARKENING = 0.2;

/** Two bands for each wall, so that the light between their corners follows the curve of the darkening. */
const BANDS = [
  [0, 0.45 * PASSENGER_ROOF_CONTACT_METRES],
  [0.45 * PASSENGER_ROOF_CONTACT_METRES, PASSENGER_ROOF_CONTACT_METRES],
] as const;
const TINY = 1e-7;

/** Pauses after each wall. */
export function* buildingRoofWallIndexSteps(bodies: Iterable<BuildingBody>): Generator<void, RoofWallIndex> {
  const cells = new WallCells<RoofWall>();
  let wallCount = 0;
  for (const body of bodies) {
    for (const wall of standingWalls(body)) {
      wallCount++;
      wallCells(wall.a, wall.b, key => cells.put(key, wall));
      yield;
    }
  }
  return {
    wallCount,
    cellCount: cells.size,
    query: receiver =>
      cells.under(
        receiver.bounds,
        ({building, height, base, bounds}) =>
          building !== receiver &&
          height > receiver.height + LEAST_RISE &&
          base <= receiver.height &&
          boxesMeet(bounds, receiver.bounds, PASSENGER_ROOF_CONTACT_METRES),
      ),
  };
}

/** How much of the ambient light one wall takes from a point of a roof. */
export function wallDarkening(
  [x, y]: GroundPoint,
  {a, b, normal, length, height}: RoofWall,
  roofHeight: number,
): number {
  const [px, py] = [x - a[0], y - a[1]];
  if (px * normal[0] + py * normal[1] < -TINY) return 0; // inside the higher part

  const [wx, wy] = [b[0] - a[0], b[1] - a[1]];
  const along = clamp((px * wx + py * wy) / length ** 2, 0, 1);
  const distance = Math.hypot(px - along * wx, py - along * wy);
  if (distance >= PASSENGER_ROOF_CONTACT_METRES) return 0;
  const strength = Math.min(1, (height - roofHeight) / 2);
  return PASSENGER_ROOF_CONTACT_DARKENING * strength * (1 - distance / PASSENGER_ROOF_CONTACT_METRES) ** 2;
}

type RoofSurface = Pick<RoofDetailVertex, 'normal' | 'occlusion'>;

/** How a point of a roof takes the light beside these walls. Only the darkest wall counts, so corners never turn black. */
export function buildingRoofSurfaceAt(
  receiver: BuildingBody,
  walls: readonly RoofWall[],
  point: GroundPoint,
): RoofSurface {
  const [x, y] = point;
  const place = {west: x, east: x, south: y, north: y};
  let darkening = 0;
  for (const wall of walls) {
    if (!boxesMeet(wall.bounds, place, PASSENGER_ROOF_CONTACT_METRES)) continue;
    darkening = Math.max(darkening, wallDarkening(point, wall, receiver.height));
  }
  return {normal: buildingRoofNormalAt(point, receiver.shoulders), occlusion: 1 - darkening};
}

/** The darker strips on a roof along the higher walls beside it. */
export function buildingRoofContact(
  receiver: BuildingBody,
  index: RoofWallIndex,
  walls = index.query(receiver),
): {triangles: RoofDetail[]; candidateWalls: number} {
  const triangles: RoofDetail[] = [];
  if (!walls.length) return {triangles, candidateWalls: 0};

  const piecesOf = roofBands(receiver.roofTriangles, TINY, 0);
  const shade = (point: GroundPoint) => ({
    point,
    ...buildingRoofSurfaceAt(receiver, walls, point),
    keyVisibility: 1,
  });
  const offset = ([x, y]: GroundPoint, [outX, outY]: Normal, metres: number) =>
    [x + outX * metres, y + outY * metres] as const;
  for (const {a, b, outwards} of walls) {
    const [atA, atB] = outwards;
    for (const [near, far] of BANDS) {
      const band = [offset(a, atA, near), offset(b, atB, near), offset(b, atB, far), offset(a, atA, far)];
      for (const [p, q, r] of piecesOf(band)) {
        const piece = [shade(p), shade(q), shade(r)] as const;
        if (piece.some(({occlusion}) => occlusion < 0.9999)) triangles.push(piece);
      }
    }
  }
  return {triangles, candidateWalls: walls.length};
}
