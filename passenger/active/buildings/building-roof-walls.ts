import {
  type BodyBox,
  type BuildingBody,
  type BuildingSide,
  boxOf,
  type GroundPoint,
  type Normal,
} from './building-body.ts';

/** A neighbour has to be higher by more than this to change the light on a roof. */
export const LEAST_RISE = 0.05; // m

const CELL = 64; // m

export interface RoofWall {
  a: GroundPoint;
  b: GroundPoint;
  /** Out of the building. */
  normal: Normal;
  /** In which direction its light leaves either end, so that the walls of a rounded corner share theirs. */
  outwards: readonly [atA: Normal, atB: Normal];
  length: number;
  height: number;
  base: number;
  bounds: BodyBox;
  building: BuildingBody;
}

export interface RoofWallIndex<Wall extends RoofWall = RoofWall> {
  wallCount: number;
  cellCount: number;
  /** The walls of other bodies that can change the light on this one's roof. */
  query(receiver: BuildingBody): Wall[];
}

/** Numbers of a kept wall: its two ends, and the outward direction at each. */
const WALL = 8;

/** All walls of a body, save where the tile cut it and what is too short to have a direction. */
export function keptWalls(
  rings: readonly (readonly GroundPoint[])[],
  sidesByRing: readonly (readonly BuildingSide[])[],
): Float64Array {
  const kept: number[] = [];
  rings.forEach((ring, r) => {
    sidesByRing[r]?.forEach(({normal, cut, startNormal, endNormal}, i) => {
      const a = ring[i];
      const b = ring[i + 1] ?? ring[0];
      if (!a || !b || !normal || cut) return;
      const isAhead = normal[0] * (b[1] - a[1]) > normal[1] * (b[0] - a[0]);
      const [fromX, fromY] = startNormal ?? normal;
      const [toX, toY] = endNormal ?? normal;
      kept.push(...(isAhead ? [...a, ...b, fromX, fromY, toX, toY] : [...b, ...a, toX, toY, fromX, fromY]));
    });
  });
  return Float64Array.from(kept);
}

export function standingWalls(building: BuildingBody): RoofWall[] {
  const {height, base, walls: kept} = building;
  const walls: RoofWall[] = [];
  for (let i = 0; i < kept.length; i += WALL) {
    const [ax = 0, ay = 0, bx = 0, by = 0, fromX = 0, fromY = 0, toX = 0, toY = 0] = kept.subarray(i, i + WALL);
    const a: GroundPoint = [ax, ay];
    const b: GroundPoint = [bx, by];
    const length = Math.hypot(bx - ax, by - ay);
    const normal: Normal = [(by - ay) / length, (ax - bx) / length, 0];
    const outwards = [[fromX, fromY, 0] as const, [toX, toY, 0] as const] as const;
    walls.push({a, b, normal, outwards, length, height, base, bounds: boxOf([a, b]), building});
  }
  return walls;
}

/** Walls, found again by the squares of ground in which they matter. */
export class WallCells<Wall extends RoofWall> {
  readonly #cells = new Map<string, Wall[]>();

  get size(): number {
    return this.#cells.size;
  }

  put(key: string, wall: Wall): void {
    const walls = this.#cells.get(key);
    if (walls) walls.push(wall);
    else this.#cells.set(key, [wall]);
  }

  /** Each accepted wall once. */
  under(box: BodyBox, accepts: (wall: Wall) => boolean): Wall[] {
    const found = new Set<Wall>();
    for (const key of cellsOf(box)) {
      for (const wall of this.#cells.get(key) ?? []) if (accepts(wall)) found.add(wall);
    }
    return [...found];
  }
}

const cellAt = (metres: number) => Math.floor(metres / CELL);

export function* cellsOf({west, east, south, north}: BodyBox): Generator<string> {
  for (let x = cellAt(west); x <= cellAt(east); x++) {
    for (let y = cellAt(south); y <= cellAt(north); y++) yield `${x}:${y}`;
  }
}

/**
 * Visits, once each, the cells along a wall and their neighbours: a long diagonal wall stays out of most cells of its
 * box, and one on a border is found from both sides.
 */
export function wallCells(a: GroundPoint, b: GroundPoint, visit: (key: string) => void): void {
  const visited = new Set<string>();
  const x = cellWalk(a[0], b[0]);
  const y = cellWalk(a[1], b[1]);
  for (;;) {
    for (let column = x.cell - 1; column <= x.cell + 1; column++) {
      for (let row = y.cell - 1; row <= y.cell + 1; row++) {
        const key = `${column}:${row}`;
        if (visited.has(key)) continue;
        visited.add(key);
        visit(key);
      }
    }
    const next = Math.min(x.next, y.next);
    if (next === Infinity) return;
    if (x.next === next) x.advance();
    if (y.next === next) y.advance();
  }
}

/** Along one axis; `next` is the share of the segment at which it leaves the cell, infinite in its last one. */
function cellWalk(from: number, to: number) {
  const last = cellAt(to);
  const step = Math.sign(to - from);
  const border = (cell: number) => ((step > 0 ? cell + 1 : cell) * CELL - from) / (to - from);
  const walk = {
    cell: cellAt(from),
    next: Infinity,
    advance() {
      walk.cell += step;
      walk.next = walk.cell === last ? Infinity : border(walk.cell);
    },
  };
  if (walk.cell !== last) walk.next = border(walk.cell);
  return walk;
}
