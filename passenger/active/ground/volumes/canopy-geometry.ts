// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import earcut from 'earcut';
import type {Feature, FeatureCollection, Position} from 'geojson';
import {smoothUnit} from '../../../../shared/clamp.ts';
import type {LngLat, QualityTier} from '../../types.ts';
import {type DegreeBounds, isPlace, METRES_IN_DEGREE, overlaps, usableWindow} from './nearby.ts';

/*
 * Tree cover as low volumes: a cap over each observed stand that falls towards its outline. Nobody has measured the
 * trees, so all stands are equally high.
 */

export const CANOPY_SYMBOL_HEIGHT = 2; // m
/**
 * The wall ends at this height and the cap starts from it, so the two meet along the outline
 * without a step.
 */
export const CANOPY_EDGE_HEIGHT = 0.32; // m
export const CANOPY_EDGE_BLEND = 3.5; // m from the outline up to the cap
/**
 * Triangles whose longest edge is over this are halved in standOf, so a smaller value costs
 * triangles quickly.
 */
const ROOF_EDGE_METERS = 8; // longer ones are cut, or a long triangle looks like a tent

/**
 * Limits for one view. The vertices are corners of outlines and clearings, not of the finished
 * mesh; the triangles bound first the estimate in visibleCanopyParts and later, through
 * maxTriangles, the real mesh.
 */
interface CanopyBudget {
  readonly vertices: number;
  readonly triangles: number;
  readonly parts: number;
  /** Metres from the middle of the view. */
  readonly distance: number;
  readonly minZoom: number;
}

const BUDGETS: Partial<Record<QualityTier, CanopyBudget>> = {
  ultra: {vertices: 4000, triangles: 34_000, parts: 300, distance: 1000, minZoom: 16.5},
  high: {vertices: 2000, triangles: 17_000, parts: 160, distance: 750, minZoom: 16.5},
};
/**
 * A tier without an entry gets zero parts, which ends the selection early, and a zoom that no map
 * reaches.
 */
const NO_BUDGET: CanopyBudget = {vertices: 0, triangles: 0, parts: 0, distance: 0, minZoom: Infinity};

export const canopyBudget = (quality: QualityTier): CanopyBudget => BUDGETS[quality] ?? NO_BUDGET;

/** One stand of trees. */
export interface CanopyPart extends DegreeBounds {
  readonly id: string;
  /** The outline, then the clearings; none repeats its first position. */
  readonly rings: readonly (readonly LngLat[])[];
  readonly vertices: number;
  /**
   * A guess for the selection: 8 per corner and 12 per clearing. A plain square gives 32, while
   * its smallest mesh has 14 (two triangles split in three, and eight for the walls). A wide stand
   * can exceed the guess once its long edges are cut, so standOf counts again.
   */
  readonly estimatedTriangles: number;
  readonly heightEstimated: true;
}

type Features = Pick<FeatureCollection, 'features'> | readonly Feature[] | null | undefined;

/**
 * Accepts a collection, a bare list, or nothing, which counts as an empty list.
 */
export const featuresOf = (input: Features): readonly Feature[] =>
  Array.isArray(input) ? input : ((input as FeatureCollection | null)?.features ?? []);

/**
 * Turns the canopy_area features into parts, one for each polygon, so that a MultiPolygon can be
 * shown in pieces. Features of other kinds or shapes are passed over.
 */
export function createCanopyIndex(input: Features): CanopyPart[] {
  const parts = new Map<string, CanopyPart>();
  for (const {id, geometry, properties} of featuresOf(input)) {
    if (properties?.['kind'] !== 'canopy_area') continue;
    if (geometry?.type !== 'Polygon' && geometry?.type !== 'MultiPolygon') continue;
    const polygons = geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates;
    // Without an id the coordinates themselves serve as one, so the same shape given twice still
    // becomes one part.
    const identity = String(id ?? properties['id'] ?? JSON.stringify(geometry.coordinates));
    for (const [i, polygon] of polygons.entries()) {
      const name = `${identity}:${i}`;
      const rings = Array.isArray(polygon) ? polygon.map(copyRing) : [];
      const [outline] = rings;
      // The first usable polygon of a name stays. One bad ring drops its whole polygon, a clearing
      // included, since the cap would otherwise cover the clearing.
      if (!outline || parts.has(name) || !rings.every(ring => ring !== null)) continue;
      // The outline alone gives the bounds, as the clearings lie inside it.
      const [longitudes, latitudes] = [outline.map(([lng]) => lng), outline.map(([, lat]) => lat)];
      const vertices = rings.reduce((sum, ring) => sum + ring.length, 0);
      parts.set(name, {
        id: name,
        rings,
        west: Math.min(...longitudes),
        east: Math.max(...longitudes),
        south: Math.min(...latitudes),
        north: Math.max(...latitudes),
        vertices,
        estimatedTriangles: 8 * vertices + 12 * (rings.length - 1),
        heightEstimated: true,
      });
    }
  }
  return [...parts.values()];
}

/** Without its closing position and repeated ones; null for a ring that is none. */
function copyRing(ring: Position[]): LngLat[] | null {
  // A closed ring needs four positions, the smallest being a triangle with its first corner
  // repeated.
  if (!Array.isArray(ring) || ring.length < 4 || !ring.every(isPlace)) return null;
  const same = (a: Position | undefined, b: Position | undefined) => a?.[0] === b?.[0] && a?.[1] === b?.[1];
  if (!same(ring[0], ring.at(-1))) return null;
  // Compares neighbours only: A, B, B, C, A becomes A, B, C. A repeated corner would otherwise be
  // an edge without length.
  const kept = ring.slice(0, -1).filter((position, i, all) => i === 0 || !same(position, all[i - 1]));
  // Fewer than three corners enclose nothing. The mapping also leaves out an altitude, so that a
  // position is exactly two numbers.
  return kept.length < 3 ? null : kept.map(([lng = 0, lat = 0]) => [lng, lat]);
}

interface CanopySelection {
  readonly parts: readonly CanopyPart[];
  /** In reach, but more than the budget holds. */
  readonly omitted: number;
  readonly vertices: number;
}

interface CanopyView {
  center: LngLat;
  bounds?: DegreeBounds | null;
  quality?: QualityTier;
}

/** The nearest stands that fit, each whole. */
export function visibleCanopyParts(
  index: readonly CanopyPart[],
  {center, bounds, quality = 'high'}: CanopyView,
): CanopySelection {
  // An unusable centre gives the same empty answer as a tier without a budget. Without a usable
  // window the distance alone decides what is near.
  const budget = canopyBudget(quality);
  if (!budget.parts || !isPlace(center)) return {parts: [], omitted: 0, vertices: 0};
  const window = usableWindow(bounds);
  const [lng, lat] = center;
  // A degree of longitude shrinks with the cosine of the latitude; at 60° it is half as long as
  // one of latitude.
  const narrowing = Math.cos((lat * Math.PI) / 180);
  // Distance to the bounding box, and 0 inside it. For a box from 24.00 to 24.01 and a centre at
  // 24.03 the larger of -0.03, 0 and 0.02 is 0.02 degrees, which is then narrowed and turned into
  // metres.
  const distanceTo = ({west, east, south, north}: CanopyPart) =>
    Math.hypot(Math.max(west - lng, 0, lng - east) * narrowing, Math.max(south - lat, 0, lat - north)) *
    METRES_IN_DEGREE;
  // Equal distances are settled by id, so the same view gives the same order; the layer compares
  // that order to see whether it needs a new mesh.
  const near = index
    .filter(part => !window || overlaps(part, window))
    .map(part => ({part, distance: distanceTo(part)}))
    .filter(({distance}) => distance <= budget.distance)
    .sort((a, b) => a.distance - b.distance || a.part.id.localeCompare(b.part.id));

  const parts: CanopyPart[] = [];
  let vertices = 0;
  let triangles = 0;
  // A stand that does not fit is skipped and the search goes on. With 1800 of 2000 vertices taken,
  // a stand of 300 is left out, but a farther one of 150 still gets in.
  for (const {part} of near) {
    if (parts.length >= budget.parts || vertices + part.vertices > budget.vertices) continue;
    if (triangles + part.estimatedTriangles > budget.triangles) continue;
    parts.push(part);
    vertices += part.vertices;
    triangles += part.estimatedTriangles;
  }
  return {parts, omitted: near.length - parts.length, vertices};
}

// ── Mesh ─────────────────────────────────────────────────────────────────────────────────────────────────────────

type Metres = readonly [east: number, south: number];
type Vector = readonly [east: number, up: number, south: number];

interface Vertex {
  readonly position: Vector;
  readonly normal: Vector;
}

/**
 * Positions and normals hold three numbers per vertex and nine per triangle. There is no index:
 * triangles that share a point hold copies of it.
 */
interface CanopyMesh {
  readonly positions: Float32Array;
  readonly normals: Float32Array;
  readonly triangles: number;
  readonly parts: number;
  /** Unusable, or too many triangles. */
  readonly omitted: number;
  readonly heightEstimated: true;
  readonly symbolHeight: number;
}

/** `project` gives the metres from the mesh's origin. */
export function canopyMeshGeometry(
  parts: readonly CanopyPart[],
  project: (position: LngLat) => readonly number[],
  {maxTriangles = 34_000}: {maxTriangles?: number} = {},
): CanopyMesh {
  const vertices: Vertex[] = [];
  let drawn = 0;
  for (const {rings} of parts) {
    // The cast checks nothing; the next line does, and one point that is not two finite numbers
    // drops the whole stand.
    const projected = rings.map(ring => ring.map(position => project(position) as Metres));
    const isUsable = projected.flat().every(point => point?.length === 2 && point.every(Number.isFinite));
    // Earlier parts take their triangles first, and what they leave is the room for the next. A
    // stand that is refused uses none, so a smaller one after it may still be drawn.
    const mesh = isUsable && standOf(projected, maxTriangles - vertices.length / 3);
    if (!mesh) continue;
    // Pushed one by one, because spreading a large stand into a single call could exceed the
    // engine's limit on arguments.
    for (const vertex of mesh) vertices.push(vertex);
    drawn++;
  }
  return {
    positions: new Float32Array(vertices.flatMap(({position}) => position)),
    normals: new Float32Array(vertices.flatMap(({normal}) => normal)),
    triangles: vertices.length / 3,
    parts: drawn,
    omitted: parts.length - drawn,
    heightEstimated: true,
    symbolHeight: CANOPY_SYMBOL_HEIGHT,
  };
}

/** Cap and wall of a stand; null when they are more than `room` triangles. */
function standOf(rings: readonly (readonly Metres[])[], room: number): Vertex[] | null {
  // The order of this list matters: the indices from earcut point into it, and the clearings
  // follow the outline.
  const corners = rings.flat();
  const walls = 2 * corners.length;
  // Where each clearing starts, counted in corners: rings of 5, 4 and 3 corners give 5 and 9.
  const holes = rings.slice(1).map((_, i) => rings.slice(0, i + 1).reduce((sum, ring) => sum + ring.length, 0));
  const indices = earcut(corners.flat(), holes, 2);
  // A triangle takes three indices and later becomes at least three triangles, so the number of
  // indices is also the smallest size of the cap. A square needs 6 + 8 = 14. No indices means an
  // outline without area.
  if (!indices.length || indices.length + walls > room) return null;

  const open: [Metres, Metres, Metres][] = [];
  for (let i = 0; i < indices.length; i += 3) {
    open.push([0, 1, 2].map(corner => corners[indices[i + corner] ?? 0]) as [Metres, Metres, Metres]);
  }
  const sample = canopySurfaceSampler(rings);
  const vertices: Vertex[] = [];
  // A stack of triangles still to be cut or finished. The count assumes that none of the open ones
  // needs another cut, so it is the least that can result, and a huge stand is given up before its
  // cutting is done.
  for (let triangle = open.pop(); triangle; triangle = open.pop()) {
    if (vertices.length / 3 + 3 * (open.length + 1) + walls > room) return null;
    const [a, b, c] = longestFirst(triangle);
    // An edge is halved only while it is too long, and only at its middle. Two triangles that
    // share it therefore cut it at the same points, and no gap opens between them. An edge of 20 m
    // becomes 10 m and then 5 m.
    if (Math.hypot(b[0] - a[0], b[1] - a[1]) > ROOF_EDGE_METERS) {
      const middle: Metres = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
      open.push([a, middle, c], [middle, b, c]);
      continue;
    }
    // The triangulation's own corners all lie on the outline or a clearing, at the height of the
    // rim. Without a point in the middle, a small stand would be a flat lid.
    const centre = sample([(a[0] + b[0] + c[0]) / 3, (a[1] + b[1] + c[1]) / 3]);
    const rim = triangle.map(sample);
    for (const [i, from] of rim.entries()) vertices.push(...facingUp([from, rim[(i + 1) % 3] ?? from, centre]));
  }
  return [...vertices, ...rings.flatMap(wallOf)];
}

/** Turned so that its longest edge leads from the first corner to the second. */
function longestFirst([a, b, c]: [Metres, Metres, Metres]): [Metres, Metres, Metres] {
  const length = (from: Metres, to: Metres) => Math.hypot(to[0] - from[0], to[1] - from[1]);
  const [ab, bc, ca] = [length(a, b), length(b, c), length(c, a)];
  // The three answers are rotations of one another, so the triangle keeps its direction of
  // turning.
  if (ab >= bc && ab >= ca) return [a, b, c];
  return bc >= ca ? [b, c, a] : [c, a, b];
}

/**
 * Swaps two corners when the upward part of the cross product is negative, so the cap's triangles
 * all turn the same way. With a at (0, 0), b at (1, 0) and c at (0, 1) it is -1, and b and c
 * change places.
 */
function facingUp([a, b, c]: [Vertex, Vertex, Vertex]): [Vertex, Vertex, Vertex] {
  const [[ax, , az], [bx, , bz], [cx, , cz]] = [a.position, b.position, c.position];
  return (bz - az) * (cx - ax) - (bx - ax) * (cz - az) >= 0 ? [a, b, c] : [a, c, b];
}

/** From the ground to the rim of the cap. */
function wallOf(ring: readonly Metres[]): Vertex[] {
  // One upright rectangle of two triangles for each edge, with the last corner joined to the
  // first.
  return ring.flatMap(([ax, az], i) => {
    const [bx, bz] = ring[(i + 1) % ring.length] ?? [ax, az];
    const [dx, dz] = [bx - ax, bz - az];
    const length = Math.hypot(dx, dz);
    // Horizontal, at right angles to the edge and of length 1: an edge 3 m east and 4 m south
    // gives 0.8, 0, -0.6. An edge without length would divide by zero, so it gets a normal that
    // points up.
    const normal: Vector = length ? [dz / length, 0, -dx / length] : [0, 1, 0];
    const at = (x: number, up: number, z: number): Vertex => ({position: [x, up, z], normal});
    const [start, end, top] = [at(ax, 0, az), at(bx, 0, bz), at(bx, CANOPY_EDGE_HEIGHT, bz)];
    return [start, end, top, start, top, at(ax, CANOPY_EDGE_HEIGHT, az)];
  });
}

/** The cap's surface; a point that triangles share has one normal, and no ridge is seen between them. */
export function canopySurfaceSampler(rings: readonly (readonly Metres[])[]): (at: Metres) => Vertex {
  // Edges of clearings count like those of the outline, so the cap falls towards them too.
  const edges = rings.flatMap(ring => ring.map((from, i) => [from, ring[(i + 1) % ring.length] ?? from] as const));
  const rise = CANOPY_SYMBOL_HEIGHT - CANOPY_EDGE_HEIGHT;
  return ([x, z]) => {
    let nearest = {distance: Infinity, dx: 0, dz: 0};
    for (const [[ax, az], [bx, bz]] of edges) {
      const [ex, ez] = [bx - ax, bz - az];
      // The foot of the perpendicular as a share of the edge, held between its ends. For an edge
      // from (0, 0) to (10, 0) and the point (4, 3) it is 0.4, and the distance is 3. The 1 stands
      // in for the squared length of an edge without length.
      const t = Math.min(1, Math.max(0, ((x - ax) * ex + (z - az) * ez) / (ex * ex + ez * ez || 1)));
      const [dx, dz] = [x - ax - ex * t, z - az - ez * t];
      const distance = Math.hypot(dx, dz);
      if (distance < nearest.distance) nearest = {distance, dx, dz};
    }
    const {distance, dx, dz} = nearest;
    const share = Math.min(1, distance / CANOPY_EDGE_BLEND);
    // The steepness, divided by the distance so that dx and dz below become a direction. At 1.75 m
    // the share is 0.5 and the cap climbs 1.68 × 6 × 0.25 / 3.5 = 0.72 m per metre. It is 0 on the
    // outline and from 3.5 m inwards, where the normal points straight up.
    const slope = distance ? (rise * 6 * share * (1 - share)) / CANOPY_EDGE_BLEND / distance : 0; // smoothUnit's
    const length = Math.hypot(slope * dx, 1, slope * dz);
    return {
      position: [x, CANOPY_EDGE_HEIGHT + rise * smoothUnit(share), z],
      normal: [(-slope * dx) / length, 1 / length, (-slope * dz) / length],
    };
  };
}
