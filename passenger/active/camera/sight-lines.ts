import type {Feature, Position} from 'geojson';
import {localMetres, metresApart} from '../../../shared/ground.ts';
import type {LatLng, LngLat} from '../types.ts';
import {wrappedDifference} from './camera.ts';
import {groundPoint} from './ground-fit.ts';

const TALLEST = 500; // m; a house beyond that is a mistake in the data
const NOTHING = 1e-8;

const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** A place with a direction; `altitude` is that of a road on a bridge, in metres above the ground. */
export interface CorridorPose extends LatLng {
  heading: number;
  altitude?: number | null;
}

export interface SightTarget extends CorridorPose {
  /** Metres above the place. */
  height: number;
}

/** The house that stands in a line of sight. */
export interface Occluder {
  /** Metres from the target to where the line enters the house. */
  distance: number;
  height: number;
  base: number;
  /** Of the line where it enters, metres. */
  rayHeight: number;
  sourceFeatureId: unknown;
}

type Point = readonly [x: number, y: number];
type Ring = readonly Position[];

interface Solid {
  height: number;
  base: number;
  id: unknown;
  polygons: Polygon[];
}

interface Polygon {
  /** The outline, and the courtyards in it. */
  rings: readonly Ring[];
  box: Box;
  /** Without gaps in its data, in the outline and everywhere. */
  outlined: boolean;
  whole: boolean;
}

interface Box {
  west: number;
  south: number;
  east: number;
  north: number;
}

export const isCorridorPose = ({lng, lat, heading}: CorridorPose): boolean =>
  Number.isFinite(lng) && Math.abs(lat) < 85 && Number.isFinite(heading);

/** The place so many metres along a road, or its end. */
export function routeCameraFocus(route: unknown, distance = 15): LatLng | null {
  if (!Array.isArray(route) || route.length < 2 || !route.every(isPoint)) return null;
  if (!(distance >= 0) || !Number.isFinite(distance)) return null;
  const road = route as LngLat[];
  let left = distance;
  for (let i = 1; i < road.length; i++) {
    const [[lng, lat], [nextLng, nextLat]] = [road[i - 1] as LngLat, road[i] as LngLat];
    const length = metresApart({lng, lat}, {lng: nextLng, lat: nextLat});
    if (length < 0.01) continue;
    if (left <= length) {
      const share = left / length;
      return {lng: lng + (nextLng - lng) * share, lat: lat + (nextLat - lat) * share};
    }
    left -= length;
  }
  const [lng, lat] = road.at(-1) as LngLat;
  return {lng, lat};
}

const isPoint = (point: unknown): boolean =>
  Array.isArray(point) && point.length >= 2 && Number.isFinite(point[0]) && Number.isFinite(point[1]);

/** The nearest house between a target and a camera that looks at it along `bearing`, with `pitch` degrees of slope. */
export function buildingCameraOccluder(
  features: readonly Feature[],
  target: CorridorPose,
  {
    bearing,
    pitch,
    range = 120,
    roofMargin = 1,
    targetHeight = 1.5,
  }: {bearing: number; pitch: number; range?: number; roofMargin?: number; targetHeight?: number},
): Occluder | null {
  if (!isCorridorPose(target) || !Number.isFinite(bearing) || !(pitch > 0 && pitch < 90)) return null;
  const far: Point = [-Math.sin(radians(bearing)) * range, -Math.cos(radians(bearing)) * range];
  const sight = boxOf([[target.lng, target.lat], groundPoint(target, {east: far[0], north: far[1]})]);
  const metres = localMetres(target);
  const start = (target.altitude ?? 0) + targetHeight;
  const rise = range / Math.tan(radians(pitch)); // m over the whole line

  let nearest: Occluder | null = null;
  for (const {height, base, id, polygons} of solidsOf(features)) {
    for (const polygon of polygons) {
      if (!polygon.whole || !overlap(polygon.box, sight)) continue;
      const rings = polygon.rings.map(ring => ring.map(([lng = 0, lat = 0]) => metres({lng, lat})));
      for (const [enters, leaves] of stretchesInside(rings, far)) {
        const rayHeight = start + rise * enters;
        if (rayHeight > height + roofMargin || start + rise * leaves < base) continue;
        const distance = enters * range;
        if (!nearest || distance < nearest.distance) {
          nearest = {distance, height, base, rayHeight, sourceFeatureId: id};
        }
      }
    }
  }
  return nearest;
}

/** The parts of the line from the origin to `far` that lie in a house and in none of its courtyards, as shares of it. */
function stretchesInside(rings: readonly (readonly Point[])[], far: Point): [enters: number, leaves: number][] {
  const crossings = [0, 1];
  for (const ring of rings) {
    for (const [a, b] of edgesOf(ring)) {
      const edge: Point = [b[0] - a[0], b[1] - a[1]];
      const turn = cross(far, edge);
      if (Math.abs(turn) < NOTHING) continue;
      const along = cross(a, edge) / turn;
      const within = cross(a, far) / turn;
      if (along >= 0 && along <= 1 && within >= 0 && within <= 1) crossings.push(along);
    }
  }
  crossings.sort((a, b) => a - b);

  const inside: [number, number][] = [];
  const [outline = [], ...holes] = rings;
  for (let i = 1; i < crossings.length; i++) {
    const [from, to] = [crossings[i - 1] ?? 0, crossings[i] ?? 0];
    if (to - from < NOTHING) continue;
    const middle: Point = [(far[0] * (from + to)) / 2, (far[1] * (from + to)) / 2];
    if (contains(outline, middle) && !holes.some(hole => contains(hole, middle))) inside.push([from, to]);
  }
  return inside;
}

/**
 * Whether the camera can turn from one bearing to another without any house coming near the lines to the targets. Heights
 * don't count: a low house refuses too.
 */
export function passengerCameraSweepClear(
  features: readonly Feature[],
  targets: readonly LatLng[],
  from: number,
  to: number,
  range = 120,
): boolean {
  const turn = wrappedDifference(to, from);
  if (!(Math.abs(turn) <= 90)) return false;
  const wedges = targets.map(target => {
    const behind = (bearing: number, metres: number): Point =>
      groundPoint(target, {east: -Math.sin(radians(bearing)) * metres, north: -Math.cos(radians(bearing)) * metres});
    const middle = behind(from + turn / 2, range / Math.cos(radians(turn / 2)));
    const corners: Point[] = [[target.lng, target.lat], behind(from, range), middle, behind(from + turn, range)];
    return {corners, box: boxOf(corners)};
  });

  for (const {polygons} of solidsOf(features)) {
    for (const {rings, box, outlined} of polygons) {
      if (!outlined) return false;
      const outline = rings[0] as unknown as Point[];
      if (wedges.some(wedge => overlap(box, wedge.box) && touch(outline, wedge.corners))) return false;
    }
  }
  return true;
}

function touch(one: readonly Point[], other: readonly Point[]): boolean {
  if (one.some(corner => contains(other, corner)) || other.some(corner => contains(one, corner))) return true;
  const edges = edgesOf(other);
  return edgesOf(one).some(([a, b]) => edges.some(([c, d]) => meet(a, b, c, d)));
}

/** Two stretches that cross or touch. */
function meet(a: Point, b: Point, c: Point, d: Point): boolean {
  const side = (from: Point, to: Point, point: Point) =>
    Math.sign(cross([to[0] - from[0], to[1] - from[1]], [point[0] - from[0], point[1] - from[1]]));
  return (
    side(a, b, c) * side(a, b, d) <= 0 && side(c, d, a) * side(c, d, b) <= 0 && overlap(boxOf([a, b]), boxOf([c, d]))
  );
}

/** Each look at the houses tries several lines between the same ones, and gets a list of its own. */
const known = new WeakMap<readonly Feature[], Solid[]>();

/** The drawn features that stand in the way as houses do. */
function solidsOf(features: readonly Feature[]): Solid[] {
  const solids = known.get(features) ?? features.flatMap(solidOf);
  known.set(features, solids);
  return solids;
}

function solidOf({id, properties, geometry}: Feature): Solid[] {
  const {render_height: height, render_min_height: base = 0, hide_3d: hidden, source_feature_id} = properties ?? {};
  const stands = Number.isFinite(height) && Number.isFinite(base) && base >= 0 && height > base && height <= TALLEST;
  if (hidden === true || !stands) return [];
  const parts =
    geometry?.type === 'Polygon'
      ? [geometry.coordinates]
      : geometry?.type === 'MultiPolygon'
        ? geometry.coordinates
        : [];
  const polygons = parts.flatMap(rings => {
    const [outline] = rings;
    if (!outline) return [];
    return [{rings, box: boxOf(outline), outlined: outline.every(isPoint), whole: rings.every(isRing)}];
  });
  return [{height, base, id: source_feature_id ?? id ?? null, polygons}];
}

const isRing = (ring: Ring) => ring.length >= 4 && ring.every(isPoint);

const cross = (a: Point, b: Point) => a[0] * b[1] - a[1] * b[0];

/** Closed, whether or not the ring repeats its first point. */
const edgesOf = (ring: readonly Point[]): [Point, Point][] => ring.map((point, i) => [ring.at(i - 1) as Point, point]);

/** By the number of edges that lie to one side. */
function contains(ring: readonly Point[], [x, y]: Point): boolean {
  let inside = false;
  for (const [a, b] of edgesOf(ring)) {
    if (a[1] > y !== b[1] > y && x < a[0] + ((b[0] - a[0]) * (y - a[1])) / (b[1] - a[1])) inside = !inside;
  }
  return inside;
}

function boxOf(points: readonly (Point | Position)[]): Box {
  const box = {west: Infinity, south: Infinity, east: -Infinity, north: -Infinity};
  for (const [x = 0, y = 0] of points) {
    box.west = Math.min(box.west, x);
    box.south = Math.min(box.south, y);
    box.east = Math.max(box.east, x);
    box.north = Math.max(box.north, y);
  }
  return box;
}

const overlap = (a: Box, b: Box) => a.west <= b.east && b.west <= a.east && a.south <= b.north && b.south <= a.north;
