/*
 * Turns the chosen surfaces of a city into one vertex array that can be drawn in a single batch. A
 * generator goes over the records twice: the first pass prepares those near the centre, the second
 * makes their meshes. Joints, cuts and promenades are worked out between the passes, because they
 * depend on the whole set of neighbours. The meshes then go through a budget that drops whole
 * surfaces but keeps the painting order, and are copied end to end behind the plain. Every offset
 * in the result rests on that order.
 */
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {LngLat} from '../types.ts';
import {clipSurfaceMesh, dropDuplicateReliefTriangles} from './mesh-cutting.ts';
import {boundsMeet, type MetreBounds, usableBounds} from './metre-bounds.ts';
import {type PreparedSurface, prepareSurface} from './prepared-surface.ts';
import {isGreen, SURFACE, type SurfaceFeature} from './surface-features.ts';
import {type SurfaceMesh, surfaceMesh, TRIANGLE, VERTEX} from './surface-mesh.ts';
import {type SurfaceRecord, surfaceBounds, worldSurfaceFeatureRecords} from './surface-records.ts';
import {promenadesOf, worldSurfaceNodeCuts, worldSurfaceSquareEnds} from './surface-ribbons.ts';
import type {SurfaceGeometryCache} from './world-surface-cache.ts';

/** The ground of a view: one plain, then every surface in painting order, four floats for each vertex. */
export interface WorldSurfaceBatch {
  readonly vertices: Float32Array;
  /** Four floats for each vertex from `reliefStart` on. */
  readonly edges: Float32Array;
  /** The first vertex of a ribbon that has an edge; the number of all vertices where none has. */
  readonly reliefStart: number;
  /** The first vertex of a carriageway, counted from there: walkways lie below carriageways. */
  readonly roadStart: number;
  /**
   * Triangles from `reliefStart` to the end of the batch.
   */
  readonly reliefTriangles: number;
  readonly features: number;
  readonly roads: number;
  readonly areas: number;
  readonly waterways: number;
  /**
   * Counts the two triangles of the plain as well.
   */
  readonly triangles: number;
}

interface GeometryOptions {
  /** Metres around the centre. */
  radius?: number;
  /**
   * Counts whole surfaces; the plain is not one of them.
   */
  maxFeatures?: number;
  /**
   * Includes the six vertices of the plain.
   */
  maxVertices?: number;
  cache?: Pick<SurfaceGeometryCache, 'get' | 'put'> | null;
  lod?: {readonly zoom: number} | null;
  /** The chosen surfaces; otherwise they are chosen from `features`. */
  records?: readonly SurfaceRecord[] | null;
  /**
   * In local metres. Also sets the size of the plain, which otherwise reaches `FARTHEST` to each
   * side.
   */
  clipBounds?: MetreBounds | null;
  relief?: boolean;
}

/** Vertices of the plain under everything, which come first. */
export const GROUND_PLANE = 6;
const FARTHEST = 12_000; // m

interface Candidate {
  readonly record: SurfaceRecord;
  mesh: SurfaceMesh;
}

const verticesOf = ({mesh}: Candidate) => mesh.vertices.length / VERTEX;

/**
 * Runs the steps to their end without a pause. The loop is written by hand because `for...of`
 * would throw away the value that the generator returns.
 */
export function worldSurfaceGeometry(
  features: readonly SurfaceFeature[],
  center: LngLat,
  options: GeometryOptions = {},
): WorldSurfaceBatch {
  const steps = worldSurfaceGeometrySteps(features, center, options);
  for (;;) {
    const {done, value} = steps.next();
    if (done) return value;
  }
}

/** The same in small steps, between which the page may do something else. */
export function* worldSurfaceGeometrySteps(
  features: readonly SurfaceFeature[],
  center: LngLat,
  options: GeometryOptions = {},
): Generator<void, WorldSurfaceBatch> {
  const {radius = 1100, maxFeatures = 2400, maxVertices = 160_000, cache = null, lod = null, relief = true} = options;
  const origin = toLocalMetres(center);
  const clip = usableBounds(options.clipBounds);
  const records = options.records ?? worldSurfaceFeatureRecords(features, {clipBounds: clip});

  const entries: {record: SurfaceRecord; prepared: PreparedSurface; extent: MetreBounds | null}[] = [];
  for (const record of records) {
    const extent = record.bounds ?? surfaceBounds(record.feature);
    // Tested before the cache and the preparation, so a surface outside the clip costs neither.
    // Such a record is also passed without a pause.
    if (!boundsMeet(extent, clip)) continue;
    const prepared = cache?.get(record.key) ?? prepareSurface(record);
    if (!prepared) continue;
    const {minX, maxX, minY, maxY} = prepared;
    const [x, y] = origin;
    // Compares boxes, not outlines. With a radius of 1100 and the centre at x = 0, a box that
    // begins at 1100 stays and one that begins at 1101 is left out.
    if (minX > x + radius || maxX < x - radius || minY > y + radius || maxY < y - radius) {
      // Kept although it is too far away now, so that a later call with a nearer centre finds it
      // prepared.
      cache?.put(record.key, prepared);
    } else {
      entries.push({record, prepared, extent});
    }
    yield;
  }

  // `ends` is read by the index of the entry below, so `entries` must keep its order from here on.
  const ends = worldSurfaceSquareEnds(entries, {portals: relief});
  const cuts = relief ? worldSurfaceNodeCuts(entries) : null;
  const promenades = relief ? promenadesOf(entries) : null;
  const candidates: Candidate[] = [];
  for (const [i, {record, prepared, extent}] of entries.entries()) {
    const whole = surfaceMesh(record, prepared, {origin, lod}, {butt: ends[i] ?? null, relief, cuts, promenades});
    cache?.put(record.key, prepared); // it has grown
    const mesh = whole && clipSurfaceMesh(whole, clip, extent);
    if (mesh?.vertices.length) candidates.push({record, mesh});
    yield;
  }

  const painted = withinBudget(candidates, maxFeatures, maxVertices);
  // Nothing is returned that is used here: the candidates are changed in place, and this has to
  // happen before `joined` counts their vertices.
  if (relief) dropDuplicateReliefTriangles(painted);
  const [x, y] = origin;
  // Local y grows southwards, so north is the smaller value.
  const around = {west: x - FARTHEST, east: x + FARTHEST, north: y - FARTHEST, south: y + FARTHEST};
  return joined(painted, clip ?? around);
}

/**
 * Streets first, then water and planting, each up to a share of its own; what is left over then goes to whatever still
 * fits. A surface is drawn whole or not at all. Main roads are painted last, but it is footways that can be missed.
 */
function withinBudget(candidates: Candidate[], maxFeatures: number, maxVertices: number): Candidate[] {
  const total = candidates.reduce((sum, candidate) => sum + verticesOf(candidate), GROUND_PLANE);
  if (candidates.length <= maxFeatures && total <= maxVertices) return candidates;

  const isWater = ({record}: Candidate) => record.material === SURFACE.water;
  const isPlanting = ({record}: Candidate) => isGreen(record.material);
  const isCanopy = (item: Candidate) => isPlanting(item) && item.record.feature.layer.id === 'canopy-cover-flat';
  const isStreet = ({mesh}: Candidate) => mesh.road;
  const mainRoadsFirst = [...candidates].reverse();

  const available = Math.max(0, maxVertices - GROUND_PLANE);
  // With 2400 features and any planting at all, 960 places are held back, and streets and water
  // share 1440 in their first rounds.
  const reserve = candidates.some(isPlanting) ? Math.max(1, Math.floor(0.4 * maxFeatures)) : 0;
  const others = Math.max(0, maxFeatures - reserve);
  const chosen = new Set<Candidate>();
  let used = GROUND_PLANE;
  // Both limits are for everything chosen so far, not for this kind alone. A surface that is too
  // big is skipped, and a smaller one after it may still fit. The street order is found by
  // comparing functions, so `isStreet` must be passed itself and not wrapped.
  const admit = (belongs: (item: Candidate) => boolean, vertexLimit = maxVertices, featureLimit = maxFeatures) => {
    for (const item of belongs === isStreet ? mainRoadsFirst : candidates) {
      if (chosen.size >= featureLimit) return;
      if (chosen.has(item) || !belongs(item) || used + verticesOf(item) > vertexLimit) continue;
      chosen.add(item);
      used += verticesOf(item);
    }
  };
  // With 160,000 vertices the streets may fill up to 72,003 at first. Water then gets about 23,999
  // more, counted from what the streets really used.
  admit(isStreet, GROUND_PLANE + 0.45 * available, others);
  admit(isWater, used + 0.15 * available, others);
  admit(item => isPlanting(item) && !isCanopy(item));
  admit(isStreet);
  admit(isWater);
  admit(isCanopy);
  admit(item => !isPlanting(item) && !isStreet(item) && !isWater(item));
  // Surfaces were admitted by importance; filtering the original list brings back the painting
  // order.
  return candidates.filter(item => chosen.has(item));
}

/**
 * Lays the meshes end to end. A park of 30 vertices without edges, a walkway of 12 and a
 * carriageway of 24 make 72 with the plain; `reliefStart` is 36, `roadStart` 12 and
 * `reliefTriangles` 12.
 */
function joined(painted: readonly Candidate[], {west, east, north, south}: MetreBounds): WorldSurfaceBatch {
  const meshes = painted.map(({mesh}) => mesh);
  const total = painted.reduce((sum, item) => sum + verticesOf(item), GROUND_PLANE);
  const vertices = new Float32Array(total * VERTEX);
  const corners = [west, north, east, north, east, south, west, north, east, south, west, south];
  // Sets x and y only; the other floats of the plain's vertices stay zero.
  for (let i = 0; i < GROUND_PLANE; i++) vertices.set(corners.slice(2 * i, 2 * i + 2), i * VERTEX);

  let at = GROUND_PLANE;
  // The total stands for "no edges yet". If it stays so, `edges` is empty and `roadStart` is 0
  // unless a carriageway sets it.
  let reliefStart = total;
  let roadStart: number | null = null;
  for (const mesh of meshes) {
    vertices.set(mesh.vertices, at * VERTEX);
    if (mesh.edges && reliefStart === total) reliefStart = at;
    if (mesh.carriageway) roadStart ??= at - reliefStart;
    at += mesh.vertices.length / VERTEX;
  }

  const kerbed = total - reliefStart;
  const edges = new Float32Array(kerbed * VERTEX);
  at = GROUND_PLANE;
  for (const mesh of meshes) {
    // Edges are counted from `reliefStart`, so the flat surfaces before it take no room. A mesh
    // without edges after it keeps zeros.
    if (mesh.edges) edges.set(mesh.edges, (at - reliefStart) * VERTEX);
    at += mesh.vertices.length / VERTEX;
  }
  return {
    vertices,
    edges,
    reliefStart,
    roadStart: roadStart ?? kerbed,
    reliefTriangles: kerbed / 3,
    features: meshes.length,
    roads: meshes.filter(({road}) => road).length,
    areas: meshes.filter(({road, waterway}) => !road && !waterway).length,
    waterways: meshes.filter(({waterway}) => waterway).length,
    triangles: (vertices.length / TRIANGLE) | 0,
  };
}
