import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {LatLng, LngLat} from '../types.ts';
import {type Direction, directionOf, foldsBack, ribbonSide} from './ribbon-side.ts';
import {cornerTrim} from './route-presentation.ts';

/*
 * The route as one still ribbon, and the car's place on it as one number: the metres that it has driven of the route.
 * A fix moves that number; the mesh waits for another route or for other bridges.
 */

/** Local metres, the height above the ground, and the metres of route up to here. */
export type PathPoint = readonly [x: number, y: number, z: number, metres: number];

/** One stretch of the route, on the ground or on a deck. */
export type MotionRun = readonly PathPoint[];

/** The progress of a car that is not on the route. */
export const UNSTARTED = -1e8;

/** Floats of a ribbon vertex: position (3), way out to the edge (2), metres of route, edge, cap. */
export const STRIDE = 8;

const CURVE_BUDGET = 96; // rounded corners in a mesh
const TANGENT_METRES = 3; // the ribbon never leaves the car's path by more than half the car's width
const CURVE_SEGMENTS = 12;
const SEGMENTS_PER_BLOCK = 32;
const REACH = 75; // metres from the route at which a car still belongs to it
const SAME = 1e-6;
const SILL = 0.5; // metres; a deck's first sample stands so little above the ground that the ribbon goes on over it

/** The route on the ground; empty when a position of it cannot be used. */
export function routeMotionPath(coordinates: readonly LngLat[]): PathPoint[] {
  const path: PathPoint[] = [];
  let total = 0;
  for (const position of coordinates) {
    if (!isOnMap(position[0], position[1])) return [];
    const [x, y] = toLocalMetres(position);
    const last = path.at(-1);
    const step = last ? Math.hypot(x - last[0], y - last[1]) : 0;
    if (last && step < 1e-7) continue;
    total += step;
    path.push([x, y, 0, total]);
  }
  return path;
}

function isOnMap(lng: number, lat: number): boolean {
  return Number.isFinite(lng) && Math.abs(lat) < 85;
}

type Box = readonly [west: number, north: number, east: number, south: number];

/** Where a car must be for each block of segments to matter; null for a path that is searched whole as quickly. */
export function routeMotionBounds(points: MotionRun): Box[] | null {
  if (points.length <= 2 * SEGMENTS_PER_BLOCK) return null;
  const boxes: Box[] = [];
  for (let start = 0; start < points.length - 1; start += SEGMENTS_PER_BLOCK) {
    const block = points.slice(start, start + SEGMENTS_PER_BLOCK + 1);
    const xs = block.map(([x]) => x);
    const ys = block.map(([, y]) => y);
    const margin = REACH + 1;
    boxes.push([
      Math.min(...xs) - margin,
      Math.min(...ys) - margin,
      Math.max(...xs) + margin,
      Math.max(...ys) + margin,
    ]);
  }
  return boxes;
}

/**
 * Metres of route at the point nearest to the car. Where the route crosses itself, the car stays on the branch on which
 * it was.
 */
export function routeMotionProgress(
  points: MotionRun,
  pose: LatLng | null | undefined,
  previous = UNSTARTED,
  bounds: readonly Box[] | null = null,
): number {
  if (points.length < 2 || !pose || !isOnMap(pose.lng, pose.lat)) return UNSTARTED;
  const [x, y] = toLocalMetres([pose.lng, pose.lat]);
  let best = UNSTARTED;
  let bestError = REACH * REACH;

  for (let i = 1; i < points.length; i++) {
    const box = (i - 1) % SEGMENTS_PER_BLOCK === 0 ? bounds?.[(i - 1) / SEGMENTS_PER_BLOCK] : undefined;
    if (box && (x < box[0] || y < box[1] || x > box[2] || y > box[3])) {
      i += SEGMENTS_PER_BLOCK - 1;
      continue;
    }
    const a = points[i - 1] as PathPoint;
    const b = points[i] as PathPoint;
    const dx = b[0] - a[0];
    const dy = b[1] - a[1];
    const t = Math.min(1, Math.max(0, ((x - a[0]) * dx + (y - a[1]) * dy) / (dx * dx + dy * dy || 1)));
    const error = (x - a[0] - dx * t) ** 2 + (y - a[1] - dy * t) ** 2;
    const progress = a[3] + (b[3] - a[3]) * t;
    const nearer = error < bestError - 0.01;
    const alike = Math.abs(error - bestError) <= 0.01;
    if (nearer || (alike && Math.abs(progress - previous) < Math.abs(best - previous))) {
      best = progress;
      bestError = error;
    }
  }
  return best;
}

/** Corners that may still be rounded in a mesh. */
interface CurveBudget {
  remaining: number;
}

/**
 * A run with its isolated corners rounded where it is flat. Its metres go along with the curve, so that the car's
 * progress on the straight path fits it. A run that is none comes back empty.
 */
export function routeMotionCurve(points: MotionRun, budget: CurveBudget = {remaining: CURVE_BUDGET}): MotionRun {
  if (!isRun(points)) return [];
  if (points.length < 3) return points;
  const {remaining} = budget;
  let left = Number.isFinite(remaining) ? Math.min(CURVE_BUDGET, Math.max(0, Math.trunc(remaining))) : 0;
  const rounded: PathPoint[] = [];

  for (const [i, b] of points.entries()) {
    const a = points[i - 1];
    const c = points[i + 1];
    const trim = a && c && left > 0 && isFlat(a, b, c) ? trimAt(a, b, c, i === 1, i === points.length - 2) : 0;
    if (!a || !c || !trim) {
      rounded.push(b);
      continue;
    }
    left--;
    const entry = between(b, a, trim / groundDistance(a, b));
    const exit = between(b, c, trim / groundDistance(b, c));
    for (let step = 0; step <= CURVE_SEGMENTS; step++) {
      const s = step / CURVE_SEGMENTS;
      rounded.push(between(between(entry, b, s), between(b, exit, s), s));
    }
  }
  budget.remaining = left;
  return rounded.length === points.length ? points : rounded;
}

function isRun(points: unknown): points is MotionRun {
  return (
    Array.isArray(points) &&
    points.every(
      (point, i) =>
        Array.isArray(point) &&
        point.length === 4 &&
        point.every(Number.isFinite) &&
        point[3] >= 0 &&
        (i === 0 || point[3] >= points[i - 1][3] - SAME),
    )
  );
}

const groundDistance = (a: PathPoint, b: PathPoint) => Math.hypot(b[0] - a[0], b[1] - a[1]);
const isFlat = (a: PathPoint, b: PathPoint, c: PathPoint) =>
  Math.abs(a[2] - b[2]) <= SAME && Math.abs(c[2] - b[2]) <= SAME;

function between(a: PathPoint, b: PathPoint, t: number): PathPoint {
  return [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, a[2] + (b[2] - a[2]) * t, a[3] + (b[3] - a[3]) * t];
}

function trimAt(a: PathPoint, b: PathPoint, c: PathPoint, isFirst: boolean, isLast: boolean): number {
  const u = directionOf(a, b);
  const v = directionOf(b, c);
  const turn = (Math.acos(Math.min(1, Math.max(-1, u[0] * v[0] + u[1] * v[1]))) * 180) / Math.PI;
  return cornerTrim({before: groundDistance(a, b), after: groundDistance(b, c), turn, isFirst, isLast}, TANGENT_METRES);
}

/**
 * The triangles of the ribbon, `STRIDE` floats a vertex. The partitions are the route's stretches on the ground and on
 * decks; without them it lies on the ground.
 */
export function routeMotionVertices(path: MotionRun, partitions?: readonly MotionRun[] | null): Float32Array {
  const end = path.at(-1);
  if (!end || path.length < 2) return new Float32Array();
  const runs = joinedRuns(partitions?.length ? partitions : [path]).flatMap(unfolded);
  const segments = runs.reduce((sum, {points}) => sum + points.length - 1, 0);
  const vertices = new Float32Array((segments + 2 * runs.length) * 6 * STRIDE);
  let length = 0;

  const vertex = (point: PathPoint, side: Direction, edge: number, cap = 0, ahead: Direction = [0, 0]) => {
    const outward = [side[0] * edge + ahead[0] * cap, side[1] * edge + ahead[1] * cap];
    vertices.set([point[0], point[1], point[2], ...outward, point[3], edge, cap], length);
    length += STRIDE;
  };
  const roundEnd = (point: PathPoint, side: Direction, cap: number, ahead: Direction) => {
    vertex(point, side, -1, cap, ahead);
    vertex(point, side, -1);
    vertex(point, side, 1, cap, ahead);
    vertex(point, side, 1, cap, ahead);
    vertex(point, side, -1);
    vertex(point, side, 1);
  };

  for (const {points: run, folds} of runs) {
    const ways = run.slice(1).map((point, i) => directionOf(run[i] as PathPoint, point));
    const way = (i: number) => ways[Math.min(ways.length - 1, Math.max(0, i))] as Direction;
    const sides = run.map((_, i) => ribbonSide(way(i - 1), way(i)));
    for (let i = 1; i < run.length; i++) {
      const [a, b] = [run[i - 1] as PathPoint, run[i] as PathPoint];
      const [sideA, sideB] = [sides[i - 1] as Direction, sides[i] as Direction];
      vertex(a, sideA, -1);
      vertex(b, sideB, -1);
      vertex(a, sideA, 1);
      vertex(a, sideA, 1);
      vertex(b, sideB, -1);
      vertex(b, sideB, 1);
    }
    const first = run[0] as PathPoint;
    const last = run.at(-1) as PathPoint;
    if (first[3] <= SAME) roundEnd(first, sides[0] as Direction, -1, way(0));
    if (folds || Math.abs(last[3] - end[3]) <= SAME) roundEnd(last, sides.at(-1) as Direction, 1, way(run.length));
  }
  return vertices.slice(0, length);
}

/** In the order of the route, rounded from its head on, and in one piece where one stretch goes on from the last. */
function joinedRuns(partitions: readonly MotionRun[]): PathPoint[][] {
  const budget = {remaining: CURVE_BUDGET};
  const start = (run: MotionRun) => run[0]?.[3] ?? 0;
  const runs: PathPoint[][] = [];
  for (const partition of [...partitions].sort((a, b) => start(a) - start(b))) {
    const run = routeMotionCurve(partition, budget);
    const [first] = run;
    if (!first || run.length < 2) continue;
    const before = runs.at(-1);
    const last = before?.at(-1);
    const goesOn =
      last &&
      Math.abs(first[3] - last[3]) <= SAME &&
      Math.hypot(first[0] - last[0], first[1] - last[1]) <= SAME &&
      Math.abs(first[2] - last[2]) <= SILL;
    if (before && goesOn) before.splice(-1, 1, first[2] > last[2] ? first : last, ...run.slice(1));
    else runs.push([...run]);
  }
  return runs;
}

/** The run in pieces that end, round, wherever it turns back on itself. */
function unfolded(run: MotionRun): {points: MotionRun; folds: boolean}[] {
  const folds = run.flatMap((b, i) => {
    const [a, c] = [run[i - 1], run[i + 1]];
    return a && c && foldsBack(directionOf(a, b), directionOf(b, c)) ? [i] : [];
  });
  return [...folds, run.length - 1].map((end, piece) => ({
    points: run.slice(folds[piece - 1] ?? 0, end + 1),
    folds: piece < folds.length,
  }));
}
