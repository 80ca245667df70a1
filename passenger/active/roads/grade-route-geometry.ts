import type {Feature, LineString, MultiLineString} from 'geojson';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import {type Direction, directionOf, ribbonSide} from '../route/ribbon-side.ts';
import type {MotionRun, PathPoint} from '../route/route-motion-geometry.ts';
import type {LngLat} from '../types.ts';
import {DeckMesh, trianglesIn} from './deck-mesh.ts';
import {
  bridgesAlong,
  type DeckPoint,
  type GroundPoint,
  gradeRoadAltitude,
  headingOf,
  isPosition,
  type RoadStructureIndex,
} from './grade-separated-geometry.ts';

type Bridges = Pick<RoadStructureIndex, 'bridges'>;
export type GroundFeature = Feature<LineString | MultiLineString>;

/** A route cut where decks carry it. */
export interface RoutePartition {
  /** Stretches on decks, each within one segment of the route. */
  readonly elevated: readonly (readonly DeckPoint[])[];
  readonly groundFeature: GroundFeature;
  /** Every stretch with its metres of route, in no order; null where there are no bridges. */
  readonly motionRuns: readonly MotionRun[] | null;
}

const SAMPLE = 2; // metres between questions for a deck
const MOST_SAMPLES = 500; // in a segment
const RAISED = 0.04; // metres; below that the route is on the ground

/**
 * Cuts a route into its stretches on the ground and on decks, which share the positions where they meet. Each segment
 * asks with its own heading: the route is raised where it follows a deck, never where it passes below one.
 */
export function gradeRoutePartition({bridges}: Bridges, route: readonly LngLat[]): RoutePartition {
  if (!bridges.length)
    return {elevated: [], groundFeature: groundFeature(route.length > 1 ? [route] : []), motionRuns: null};

  const elevated: DeckPoint[][] = [];
  const motionRuns: MotionRun[] = [];
  const parts: LngLat[][] = [];
  let ground: LngLat[] = [];
  let groundRun: PathPoint[] = [];
  let travelled = 0;

  const closeGround = () => {
    if (ground.length > 1) {
      parts.push(ground);
      motionRuns.push(groundRun);
    }
    ground = [];
    groundRun = [];
  };

  for (let i = 1; i < route.length; i++) {
    const [a, b] = [route[i - 1], route[i]];
    if (!isPosition(a) || !isPosition(b)) {
      closeGround();
      continue;
    }
    const [from, to] = [toLocalMetres(a), toLocalMetres(b)];
    const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
    if (length < 1e-6) continue;

    const at = (t: number): LngLat => (t === 0 ? a : t === 1 ? b : [mix(a[0], b[0], t), mix(a[1], b[1], t)]);
    const groundPoint = (t: number): PathPoint => [...toLocalMetres(at(t)), 0, travelled + length * t];
    const addGround = (start: number, end: number) => {
      if (end - start < 1e-12) return;
      const last = ground.at(-1);
      if (last && !isSame(last, at(start))) closeGround();
      for (const t of [start, end]) {
        const before = ground.at(-1);
        if (before && isSame(before, at(t))) continue;
        ground.push(at(t));
        groundRun.push(groundPoint(t));
      }
    };

    const near = bridgesAlong({bridges}, from, to);
    let cursor = 0;
    for (const {start, end, points} of near.length
      ? deckStretches({bridges: near}, at, length, headingOf(from, to))
      : []) {
      elevated.push(points.map(({x, y, z}): DeckPoint => [x, y, z]));
      motionRuns.push(points.map(({x, y, z, t}): PathPoint => [x, y, z, travelled + length * t]));
      addGround(cursor, start);
      closeGround();
      cursor = end;
    }
    addGround(cursor, 1);
    travelled += length;
  }
  closeGround();
  return {elevated, groundFeature: groundFeature(parts), motionRuns};
}

interface Sample {
  /** Share of the segment. */
  t: number;
  x: number;
  y: number;
  z: number;
}

/** Where a segment of the route runs on a deck. */
function deckStretches(index: Bridges, at: (t: number) => LngLat, length: number, heading: number) {
  const stretches: {start: number; end: number; points: Sample[]}[] = [];
  let run: Sample[] = [];
  const close = () => {
    const [first, last] = [run[0], run.at(-1)];
    // A deck that a single sample touches is not worth a cut.
    if (first && last && run.length > 1) stretches.push({start: first.t, end: last.t, points: run});
    run = [];
  };
  const count = Math.min(MOST_SAMPLES, Math.max(1, Math.ceil(length / SAMPLE)));
  for (let i = 0; i <= count; i++) {
    const t = i / count;
    const [lng, lat] = at(t);
    const z = gradeRoadAltitude(index, {lng, lat, heading});
    if (z > RAISED) {
      const [x, y] = toLocalMetres([lng, lat]);
      run.push({t, x, y, z});
    } else {
      close();
    }
  }
  close();
  return stretches;
}

const mix = (a: number, b: number, t: number) => a + (b - a) * t;
const isSame = (a: LngLat, b: LngLat) => Math.abs(a[0] - b[0]) < 1e-11 && Math.abs(a[1] - b[1]) < 1e-11;

function groundFeature(parts: readonly (readonly LngLat[])[]): GroundFeature {
  const lines = parts.map(part => [...part]);
  const geometry: GroundFeature['geometry'] =
    lines.length > 1
      ? {type: 'MultiLineString', coordinates: lines}
      : {type: 'LineString', coordinates: lines[0] ?? []};
  return {type: 'Feature', properties: {}, geometry};
}

/** The route without its stretches on decks. */
export function gradeGroundRoute(index: Bridges, route: readonly LngLat[]): GroundFeature {
  return gradeRoutePartition(index, route).groundFeature;
}

// ── The strips on the decks ──────────────────────────────────────────────────────────────────────────────────────

/** The raised stretches as flat strips with round ends, `width` metres wide and `offset` metres above the deck. */
export function gradeRouteGeometry(
  index: Bridges,
  route: readonly LngLat[],
  width = 0.42,
  offset = 0.08,
  partition: Pick<RoutePartition, 'elevated'> = gradeRoutePartition(index, route),
) {
  const mesh = new DeckMesh();
  const usable = width > 0 && Number.isFinite(width) && Number.isFinite(offset);
  const strips = usable ? joinedStrips(partition.elevated, offset) : [];
  for (const strip of strips) routeRibbon(mesh, strip, width);
  const vertices = mesh.vertices();
  return {vertices, parts: strips.length, triangles: trianglesIn(vertices)};
}

function joinedStrips(elevated: RoutePartition['elevated'], offset: number): DeckPoint[][] {
  const strips: DeckPoint[][] = [];
  for (const stretch of elevated) {
    const points = stretch
      .filter((point, i) => i === 0 || groundDistance(point, stretch[i - 1] as DeckPoint) > 1e-7)
      .map(([x, y, z]): DeckPoint => [x, y, z + offset]);
    const [first] = points;
    if (!first || points.length < 2) continue;
    const last = strips.at(-1)?.at(-1);
    if (last && Math.hypot(first[0] - last[0], first[1] - last[1], first[2] - last[2]) < 1e-5) {
      strips.at(-1)?.push(...points.slice(1));
    } else {
      strips.push(points);
    }
  }
  return strips;
}

const groundDistance = (a: GroundPoint | DeckPoint, b: GroundPoint | DeckPoint) => Math.hypot(a[0] - b[0], a[1] - b[1]);

const CAP_TRIANGLES = 12;

/** Its vertices say how far across the strip they are: −1 and 1 at the edges, 1 on the rim of the round ends. */
function routeRibbon(mesh: DeckMesh, points: readonly DeckPoint[], width: number): void {
  const half = width / 2;
  const ways = points.slice(1).map((point, i) => directionOf(points[i] as DeckPoint, point));
  const way = (i: number) => ways[Math.min(ways.length - 1, Math.max(0, i))] as Direction;
  const edges = points.map(([x, y, z], i) => {
    const [sideX, sideY] = ribbonSide(way(i - 1), way(i));
    const at = (edge: number): DeckPoint => [x + sideX * half * edge, y + sideY * half * edge, z];
    return {left: at(-1), right: at(1)};
  });
  for (let i = 1; i < edges.length; i++) {
    const [a, b] = [edges[i - 1], edges[i]];
    if (!a || !b) continue;
    mesh.triangle(a.left, b.left, a.right, -1, -1, 1);
    mesh.triangle(a.right, b.left, b.right, 1, -1, 1);
  }

  const roundEnd = (middle: DeckPoint, [dx, dy]: Direction, turn: number) => {
    const start = Math.atan2(dy, dx) + turn;
    const rim = (k: number): DeckPoint => {
      const angle = start + (k * Math.PI) / CAP_TRIANGLES;
      return [middle[0] + Math.cos(angle) * half, middle[1] + Math.sin(angle) * half, middle[2]];
    };
    for (let k = 0; k < CAP_TRIANGLES; k++) mesh.triangle(middle, rim(k), rim(k + 1), 0, 1, 1);
  };
  roundEnd(points[0] as DeckPoint, way(0), Math.PI / 2);
  roundEnd(points.at(-1) as DeckPoint, way(points.length), -Math.PI / 2);
}
