import {directionOf} from './ribbon-side.ts';
import type {MotionRun, PathPoint} from './route-motion-geometry.ts';

const BESIDE = 8; // metres; the same street may come from two sources
const SAME_WAY = Math.cos(Math.PI / 4); // a route that turns further from a line does not run along it
const CROSSING = 25; // metres; a shorter touch does not count as a drive along the line

/** Metres of route from which and up to which it runs along a line, and the metres of the line that lie beside them. */
interface Stretch {
  from: number;
  to: number;
  lineFrom: number;
  lineTo: number;
}

/**
 * Every stretch on which a route runs along a line, in either direction: where it drives a street twice, the later
 * drive lies over the earlier one. None unless the route follows the whole line; only what lies behind its start or
 * beyond its end may be missing.
 */
export function stretchesAlong(route: MotionRun, line: MotionRun): [from: number, to: number][] {
  const routeEnd = route.at(-1)?.[3] ?? 0;
  const lineEnd = line.at(-1)?.[3] ?? 0;
  const reversed = line.map(([x, y, z, metres]): PathPoint => [x, y, z, lineEnd - metres]).reverse();
  const stretches = [line, reversed].flatMap(way => joined(sharedPieces(route, way)));
  const whole = stretches.filter(
    ({from, to, lineFrom, lineTo}) =>
      Math.min(from, lineFrom) <= BESIDE && Math.min(routeEnd - to, lineEnd - lineTo) <= BESIDE,
  );
  if (whole.length === 0) return [];
  return stretches
    .filter(stretch => whole.includes(stretch) || stretch.to - stretch.from >= CROSSING)
    .map(({from, to}) => [from, to]);
}

/** Where a segment of the route lies beside one of the line and leads the same way, in the order of the route. */
function sharedPieces(route: MotionRun, line: MotionRun): Stretch[] {
  const pieces: Stretch[] = [];
  for (let i = 1; i < route.length; i++) {
    const a = route[i - 1] as PathPoint;
    const b = route[i] as PathPoint;
    for (let j = 1; j < line.length; j++) {
      const c = line[j - 1] as PathPoint;
      const d = line[j] as PathPoint;
      const piece = areApart(a, b, c, d, 0) || areApart(a, b, c, d, 1) ? null : sharedPiece(a, b, c, d);
      if (piece) pieces.push(piece);
    }
  }
  return pieces.sort((one, other) => one.from - other.from);
}

/** Spares nearly every pair of segments the arithmetic. */
const areApart = (a: PathPoint, b: PathPoint, c: PathPoint, d: PathPoint, axis: 0 | 1) =>
  Math.min(a[axis], b[axis]) - BESIDE > Math.max(c[axis], d[axis]) ||
  Math.max(a[axis], b[axis]) + BESIDE < Math.min(c[axis], d[axis]);

function sharedPiece(a: PathPoint, b: PathPoint, c: PathPoint, d: PathPoint): Stretch | null {
  const [x, y] = directionOf(a, b);
  const way = directionOf(c, d);
  if (x * way[0] + y * way[1] < SAME_WAY) return null;

  const ahead = (point: PathPoint) => (point[0] - a[0]) * x + (point[1] - a[1]) * y;
  const aside = (point: PathPoint) => (point[1] - a[1]) * x - (point[0] - a[0]) * y;
  const start = ahead(c);
  const end = ahead(d);
  const from = Math.max(0, start);
  const to = Math.min(b[3] - a[3], end);
  if (from >= to) return null;

  const between = (metres: number, atStart: number, atEnd: number) =>
    atStart + ((atEnd - atStart) * (metres - start)) / (end - start);
  if (Math.abs(between((from + to) / 2, aside(c), aside(d))) > BESIDE) return null;
  return {from: a[3] + from, to: a[3] + to, lineFrom: between(from, c[3], d[3]), lineTo: between(to, c[3], d[3])};
}

/** Pieces that follow on one another count as one; corners leave small gaps between them. */
function joined(pieces: readonly Stretch[]): Stretch[] {
  const stretches: Stretch[] = [];
  for (const piece of pieces) {
    const last = stretches.at(-1);
    if (!last || piece.from - last.to > BESIDE) stretches.push({...piece});
    else if (piece.to > last.to) Object.assign(last, {to: piece.to, lineTo: piece.lineTo});
  }
  return stretches;
}
