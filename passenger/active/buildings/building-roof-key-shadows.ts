import {clamp} from '../../../shared/clamp.ts';
import {
  type BuildingBody,
  boxesMeet,
  boxOf,
  type GroundPoint,
  type RoofDetail,
  type RoofDetailVertex,
} from './building-body.ts';
import {groundShadow} from './building-parts.ts';
import {buildingRoofSurfaceAt} from './building-roof-contact.ts';
import {roofBands} from './building-roof-shoulders.ts';
import {
  cellsOf,
  LEAST_RISE,
  type RoofWall,
  type RoofWallIndex,
  standingWalls,
  WallCells,
} from './building-roof-walls.ts';

/** What is left of the key light in full shadow. */
export const PASSENGER_ROOF_KEY_VISIBILITY = 0.45;
/** Width of the soft far edge of a shadow. */
export const PASSENGER_ROOF_KEY_PENUMBRA_METRES = 0.7;

const TINY = 1e-7;

/** Where shadows fall, as a unit direction, and how long they are for each metre of height. */
const SHADOW = keyShadowDirection();

export function keyShadowDirection() {
  const {east, north} = groundShadow();
  const slope = Math.hypot(east, north);
  return {x: east / slope, y: -north / slope, slope};
}

/** A wall that faces away from the light: there its building's shadow begins. Its bounds hold the whole shadow. */
interface ShadowWall extends RoofWall {
  /** Cosine between the wall's normal and the shadow. */
  exit: number;
}

const along = ([x, y]: GroundPoint, metres: number): GroundPoint => [x + SHADOW.x * metres, y + SHADOW.y * metres];

/** Between which distances from the wall, along the shadow, a roof of this height is dark. */
function reachOn(roofHeight: number, {height, base}: RoofWall): [near: number, far: number] {
  return [Math.max(0, base - roofHeight) * SHADOW.slope, (height - roofHeight) * SHADOW.slope];
}

/** Pauses after each cell in which a wall was noted. */
export function* buildingRoofKeyShadowIndexSteps(
  bodies: Iterable<BuildingBody>,
): Generator<void, RoofWallIndex<ShadowWall>> {
  const cells = new WallCells<ShadowWall>();
  let wallCount = 0;
  for (const body of bodies) {
    for (const wall of standingWalls(body)) {
      const exit = wall.normal[0] * SHADOW.x + wall.normal[1] * SHADOW.y;
      if (exit <= TINY) continue; // its shadow falls through its own building
      wallCount++;
      const {a, b} = wall;
      const length = wall.height * SHADOW.slope;
      const shadowWall = {...wall, exit, bounds: boxOf([a, b, along(a, length), along(b, length)])};
      for (const key of cellsOf(shadowWall.bounds)) {
        cells.put(key, shadowWall);
        yield;
      }
    }
  }
  return {
    wallCount,
    cellCount: cells.size,
    query: receiver =>
      cells.under(receiver.bounds, wall => {
        if (wall.building === receiver || wall.height <= receiver.height + LEAST_RISE) return false;
        if (!boxesMeet(wall.bounds, receiver.bounds, TINY)) return false; // spares most of them the rest
        const [near, far] = reachOn(receiver.height, wall);
        const {a, b} = wall;
        const shaded = boxOf([along(a, near), along(b, near), along(a, far), along(b, far)]);
        return boxesMeet(shaded, receiver.bounds, TINY);
      }),
  };
}

/** Overlapping shadows are no darker than the darkest of them. */
export function buildingRoofKeyVisibilityAt(
  [x, y]: GroundPoint,
  roofHeight: number,
  walls: readonly ShadowWall[],
): number {
  let visibility = 1;
  for (const wall of walls) {
    const {a, b, exit} = wall;
    const [wx, wy] = [b[0] - a[0], b[1] - a[1]];
    const [px, py] = [x - a[0], y - a[1]];
    const det = wx * SHADOW.y - wy * SHADOW.x;
    if (Math.abs(det) < TINY) continue;

    const share = (px * SHADOW.y - py * SHADOW.x) / det;
    const ray = (wx * py - wy * px) / det;
    const [near, far] = reachOn(roofHeight, wall);
    if (share < -TINY || share > 1 + TINY || ray < near - TINY || ray >= far) continue;

    const depth = clamp(((far - ray) * exit) / PASSENGER_ROOF_KEY_PENUMBRA_METRES, 0, 1);
    const left = 1 - (1 - PASSENGER_ROOF_KEY_VISIBILITY) * depth;
    visibility = Math.min(visibility, Math.max(PASSENGER_ROOF_KEY_VISIBILITY, left));
  }
  return visibility;
}

/** The shadows that higher parts cast on a roof, with the shoulders and contact strips that lie beneath them. */
export function buildingRoofKeyShadows(
  receiver: BuildingBody,
  index: RoofWallIndex<ShadowWall>,
  contactIndex?: RoofWallIndex | null,
  {walls = index.query(receiver), contactWalls = contactIndex?.query(receiver) ?? []}: ShadowCandidates = {},
): {triangles: RoofDetail[]; candidateWalls: number} {
  const triangles: RoofDetail[] = [];
  if (!walls.length) return {triangles, candidateWalls: 0};

  const piecesOf = roofBands(receiver.roofTriangles, TINY);
  const shade = (point: GroundPoint): RoofDetailVertex => ({
    point,
    ...buildingRoofSurfaceAt(receiver, contactWalls, point),
    keyVisibility: buildingRoofKeyVisibilityAt(point, receiver.height, walls),
  });
  for (const wall of walls) {
    const {a, b, exit} = wall;
    const [near, far] = reachOn(receiver.height, wall);
    const soft = Math.max(near, far - PASSENGER_ROOF_KEY_PENUMBRA_METRES / exit);
    const bands = soft > near + TINY ? [[near, soft] as const, [soft, far] as const] : [[near, far] as const];
    for (const [from, to] of bands) {
      for (const [p, q, r] of piecesOf([along(a, from), along(b, from), along(b, to), along(a, to)])) {
        const piece = [shade(p), shade(q), shade(r)] as const;
        if (piece.some(({keyVisibility}) => keyVisibility < 0.9999)) triangles.push(piece);
      }
    }
  }
  return {triangles, candidateWalls: walls.length};
}

interface ShadowCandidates {
  walls?: ShadowWall[];
  contactWalls?: RoofWall[];
}
