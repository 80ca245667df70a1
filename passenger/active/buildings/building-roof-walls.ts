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

/** All walls of a body, save where the tile cut it and what is too short to have a direction. */
export function keptWalls(
  rings: readonly (readonly GroundPoint[])[],
  sidesByRing: readonly (readonly BuildingSide[])[],
): Float64Array {
  const ends: number[] = [];
  rings.forEach((ring, r) => {
    sidesByRing[r]?.forEach(({normal, cut}, i) => {
      const a = ring[i];
      const b = ring[i + 1] ?? ring[0];
      if (!a || !b || !normal || cut) return;
      const isAhead = normal[0] * (b[1] - a[1]) > normal[1] * (b[0] - a[0]);
      ends.push(...(isAhead ? a : b), ...(isAhead ? b : a));
    });
  });
  return Float64Array.from(ends);
}

export function standingWalls(building: BuildingBody): RoofWall[] {
  const {height, base, walls: ends} = building;
  const walls: RoofWall[] = [];
  for (let i = 0; i < ends.length; i += 4) {
    const a: GroundPoint = [ends[i] ?? 0, ends[i + 1] ?? 0];
    const b: GroundPoint = [ends[i + 2] ?? 0, ends[i + 3] ?? 0];
    const length = Math.hypot(b[0] - a[0], b[1] - a[1]);
    const normal: Normal = [(b[1] - a[1]) / length, (a[0] - b[0]) / length, 0];
    walls.push({a, b, normal, length, height, base, bounds: boxOf([a, b]), building});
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
