/*
 * Turns shadow polygons in degrees into a flat list of triangles in local metres, and keeps the
 * result per caster and level of detail. A polygon is checked, opened into corners, filled by
 * earcut and then given its feather; sets that live for one mesh stop the same polygon, edge or
 * corner from being drawn twice. The cache pairs an index, `known`, with a `RecentlyUsed` store
 * that decides what stays; dropping an entry there removes it from the index through `forget`. A
 * batch is a copy of the meshes laid end to end.
 */
import earcut from 'earcut';
import type {Polygon, Position} from 'geojson';
import {retainedGeometryBytes} from '../cost/retained-geometry-bytes.ts';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {MapResourceBudget} from '../types.ts';
import {passengerBuildingShadowLod, type ShadowLod} from './building-shadow-lod.ts';
import {type Kept, limitOf, RecentlyUsed} from './recently-used.ts';

/*
 * Triangles that say how deep in shadow the ground is: 1 inside, falling to 0 across a narrow feather outside. Where
 * they overlap the largest value counts. The shadow worker runs this too, so keep the page and the renderer out of it.
 */

export const PASSENGER_GROUND_SHADOW_FEATHER_METRES = 0.8;

export interface ShadowCoverageMesh {
  /** Metres east, metres south, coverage; nine numbers for each triangle. */
  vertices: Float32Array<ArrayBuffer>;
  /**
   * Those that gave triangles; unusable and repeated ones are not counted.
   */
  polygons: number;
  triangles: number;
  featherMetres: number;
}

/** A caster's stretch of the batch, in vertices. */
interface ShadowGroupRange {
  /**
   * Place of the caster in the `groups` given to `build`, also when no keys were given.
   */
  keyIndex: number;
  /**
   * Counted in vertices, as `drawArrays` wants it, not in floats.
   */
  first: number;
  count: number;
}

/**
 * The vertices are a new array for each build, so handing them over or changing them leaves the
 * kept meshes as they are.
 */
export interface ShadowCoverageBatch {
  vertices: Float32Array<ArrayBuffer>;
  polygons: number;
  triangles: number;
  groupRanges: ShadowGroupRange[];
}

/** The shadow of one caster, or of several, as polygons in degrees. */
export interface ShadowGroup {
  features: readonly {geometry: {type: string; coordinates?: unknown}}[];
}

interface Corner {
  /**
   * Equal for corners in the same place, but only within one mesh, as each mesh numbers its own.
   */
  id: number;
  x: number;
  y: number;
}

/**
 * Fills the usable polygons and feathers their rings. What repeats is left out within this
 * collection alone; two groups with the same polygon both draw it.
 */
export function buildingShadowMaterialGeometry(
  collection: ShadowGroup,
  {cornerSegments = 12}: {cornerSegments?: number} = {},
): ShadowCoverageMesh {
  const fan = fanOffsets(cornerSegments);
  // In floats, nine to a triangle. One square needs 58 × 9 = 522, so its 288 are doubled once to
  // 576. The minimum keeps an empty collection from starting at 0, which doubling could not
  // enlarge.
  const mesh = new TriangleList(Math.max(144, 288 * collection.features.length));
  const cornerOf = cornerReader();
  const seenPolygons = new Set<string>();
  const seenEdges = new Set<string>();
  const seenCorners = new Set<number>();
  let polygons = 0;

  for (const {geometry} of collection.features) {
    for (const rings of polygonsOf(geometry)) {
      if (!isUsable(rings)) continue;
      // Equal only with the same points in the same order; a ring that starts at another corner
      // counts as another polygon.
      const identity = JSON.stringify(rings);
      if (seenPolygons.has(identity)) continue;
      seenPolygons.add(identity);

      const outline = rings.map(ring => openRing(ring).map(cornerOf));
      // A closed ring of three points has two left once opened. `cover` runs before the feather,
      // so an outline without area gets no soft edge either.
      if (outline.some(ring => ring.length < 3) || !cover(outline)) continue;
      polygons++;
      // The first ring is the outer one, the others are holes.
      outline.forEach((ring, i) => {
        feather(ring, i > 0);
      });
    }
  }
  const vertices = mesh.take();
  return {
    vertices,
    polygons,
    triangles: vertices.length / 9,
    featherMetres: PASSENGER_GROUND_SHADOW_FEATHER_METRES,
  };

  // Fills the outline with coverage 1 and tells whether there was anything to fill.
  function cover(outline: Corner[][]): boolean {
    const corners = outline.flat();
    const holes: number[] = [];
    let first = 0;
    for (const ring of outline) {
      // earcut wants the index of the corner at which each hole starts. An outer ring of 4 and a
      // hole of 4 give `[4]`.
      if (first > 0) holes.push(first);
      first += ring.length;
    }
    const indices = earcut(
      corners.flatMap(({x, y}) => [x, y]),
      holes,
    );
    for (const index of indices) {
      const corner = corners[index];
      if (corner) mesh.corner(corner.x, corner.y, 1);
    }
    return indices.length > 0;
  }

  /** A band along each edge and a fan around each corner, on the side without shadow. */
  function feather(ring: readonly Corner[], hole: boolean): void {
    // The feather lies outside an outer ring but inside a hole. With y to the south, the ring
    // (0,0), (10,0), (10,10) has a positive area; its first edge then gets the normal (0, −1),
    // which points out. The sign makes the direction of drawing irrelevant.
    const side = signedArea(ring) > 0 === hole ? -1 : 1;
    ring.forEach((a, i) => {
      const b = ring[(i + 1) % ring.length] ?? a;
      const length = Math.hypot(b.x - a.x, b.y - a.y);
      // Without length there is no normal, and dividing by 0 would put NaN into the mesh. The fan
      // is left to the next corner, which lies in the same place.
      if (length < 1e-6) return;
      const [nx, ny] = [(side * (b.y - a.y)) / length, (-side * (b.x - a.x)) / length];
      // The normal is part of the key, so two shadows that share a wall still get a band on both
      // sides of it.
      const edge = `${a.id}:${b.id}:${nx.toFixed(5)}:${ny.toFixed(5)}`;
      if (!seenEdges.has(edge)) {
        seenEdges.add(edge);
        const [ox, oy] = [nx * PASSENGER_GROUND_SHADOW_FEATHER_METRES, ny * PASSENGER_GROUND_SHADOW_FEATHER_METRES];
        mesh.corner(a.x, a.y, 1);
        mesh.corner(b.x, b.y, 1);
        mesh.corner(b.x + ox, b.y + oy, 0);
        mesh.corner(a.x, a.y, 1);
        mesh.corner(b.x + ox, b.y + oy, 0);
        mesh.corner(a.x + ox, a.y + oy, 0);
      }
      // The fan is a full circle that doesn't depend on the edges, so one is enough for all rings
      // that meet here. The part that lies inside the shadow changes nothing, as the largest value
      // counts.
      if (seenCorners.has(a.id)) return;
      seenCorners.add(a.id);
      // The last point of the fan repeats the first, so 12 segments have 13 points and give 12
      // triangles.
      for (let k = 0; k < fan.length - 1; k++) {
        mesh.corner(a.x, a.y, 1);
        for (const [x, y] of fan.slice(k, k + 2)) mesh.corner(a.x + x, a.y + y, 0);
      }
    });
  }
}

/** One array that grows, instead of one for each polygon. */
class TriangleList {
  #floats: Float32Array<ArrayBuffer>;
  #used = 0;

  /**
   * `capacity` must be 3 or more, or doubling it would not make room for another corner.
   */
  constructor(capacity: number) {
    this.#floats = new Float32Array(capacity);
  }

  /** Every third one closes a triangle. */
  corner(x: number, y: number, coverage: number): void {
    if (this.#used + 3 > this.#floats.length) {
      const larger = new Float32Array(2 * this.#floats.length);
      larger.set(this.#floats);
      this.#floats = larger;
    }
    this.#floats[this.#used++] = x;
    this.#floats[this.#used++] = y;
    this.#floats[this.#used++] = coverage;
  }

  /**
   * A copy cut to what was used, so the spare room is not kept and `byteLength` is the true size.
   */
  take(): Float32Array<ArrayBuffer> {
    return this.#floats.slice(0, this.#used);
  }
}

/** Corners in the same place, to a thousandth of a millimetre, are one; a shared position object is read only once. */
function cornerReader(): (position: Position) => Corner {
  const read = new Map<Position, Corner>();
  const places = new Map<string, number>();
  return position => {
    const known = read.get(position);
    if (known) return known;
    const [x, y] = toLocalMetres([position[0] ?? 0, position[1] ?? 0]);
    const place = `${x.toFixed(6)}:${y.toFixed(6)}`;
    // The id is shared, while `x` and `y` stay those of the position itself. A new place takes the
    // next number.
    const corner = {id: places.get(place) ?? places.size, x, y};
    places.set(place, corner.id);
    read.set(position, corner);
    return corner;
  };
}

/**
 * Shared by all meshes; the clamp on segments allows nine different fans at most.
 */
const FANS = new Map<number, readonly (readonly [x: number, y: number])[]>();

function fanOffsets(cornerSegments: number): readonly (readonly [x: number, y: number])[] {
  // 2 becomes 4, 7.9 becomes 7, and NaN or infinity gives 12.
  const segments = Number.isFinite(cornerSegments) ? Math.min(12, Math.max(4, Math.floor(cornerSegments))) : 12;
  let fan = FANS.get(segments);
  if (!fan) {
    const radius = PASSENGER_GROUND_SHADOW_FEATHER_METRES;
    fan = Array.from({length: segments + 1}, (_, k) => {
      const angle = (2 * Math.PI * k) / segments;
      return [radius * Math.cos(angle), radius * Math.sin(angle)] as const;
    });
    FANS.set(segments, fan);
  }
  return fan;
}

/**
 * Geometry of other types has no polygons here and is passed over in silence.
 */
function polygonsOf(geometry: {type: string; coordinates?: unknown}): Position[][][] {
  const {type, coordinates} = geometry;
  if (type === 'Polygon') return [coordinates as Polygon['coordinates']];
  return type === 'MultiPolygon' && Array.isArray(coordinates) ? coordinates : [];
}

/**
 * One bad ring refuses the whole polygon: without a hole, for example, its courtyard would be
 * filled with shadow.
 */
function isUsable(rings: unknown): rings is Position[][] {
  return Array.isArray(rings) && rings.length > 0 && rings.every(isUsableRing);
}

function isUsableRing(ring: unknown): boolean {
  if (!Array.isArray(ring) || ring.length < 3) return false;
  return ring.every((point, i) => {
    if (!Array.isArray(point)) return false;
    const [lng, lat] = point;
    // Written as a negation so that NaN and missing numbers fail too.
    if (!(Math.abs(lng) <= 180 && Math.abs(lat) < 85)) return false;
    // A longer step between neighbours would cross the 180th meridian and draw a shadow around the
    // world. `every` stops at the first failure, so the point before is known to be an array.
    return i === 0 || Math.abs(lng - ring[i - 1][0]) <= 180;
  });
}

/**
 * Drops the closing point, which would otherwise add an edge without length.
 */
function openRing(ring: Position[]): Position[] {
  const [first, last] = [ring[0], ring.at(-1)];
  return first?.[0] === last?.[0] && first?.[1] === last?.[1] ? ring.slice(0, -1) : ring;
}

/**
 * Twice the area; `feather` needs its sign alone, which tells the direction of the ring.
 */
function signedArea(ring: readonly Corner[]): number {
  return ring.reduce((sum, a, i) => {
    const b = ring[(i + 1) % ring.length] ?? a;
    return sum + a.x * b.y - b.x * a.y;
  }, 0);
}

// ── Meshes of earlier views ──────────────────────────────────────────────────────────────────────────────────────────

type MeshLod = Pick<ShadowLod, 'key' | 'cornerSegments'>;

export interface ShadowMeshMetrics {
  bytes: number;
  entries: number;
  hits: number;
  misses: number;
}

interface ShadowMeshCache {
  /** Groups are known by their keys where there are any, else by themselves. */
  build(groups: readonly ShadowGroup[], lod?: MeshLod, options?: {keys?: readonly string[]}): ShadowCoverageBatch;
  /** Too much of this is new for the page to build it without a stall. */
  needsWorker(groups: readonly ShadowGroup[], lod?: MeshLod): boolean;
  stats(): {builds: number; hits: number};
  metrics(): ShadowMeshMetrics;
  clear(): void;
  destroy(): void;
}

export interface ShadowMeshCacheOptions {
  /**
   * Undefined, NaN or infinity gives the usual limit; 0 means that nothing is kept.
   */
  maxBytes?: number | undefined;
  maxEntries?: number;
  resourceBudget?: Pick<MapResourceBudget, 'cacheOwner'> | undefined;
}

export const SHADOW_MESH_CACHE_BYTES = 16_777_216;

/** What the page may build by itself. */
const ON_PAGE = {casters: 48, points: 2000};

type KeptMesh = Kept & {mesh: ShadowCoverageMesh};

export function buildingShadowMaterialGeometryCache({
  maxBytes,
  maxEntries,
  resourceBudget,
}: ShadowMeshCacheOptions = {}): ShadowMeshCache {
  // By identity, then by level, so one caster can have meshes for several levels at once.
  const known = new Map<string | ShadowGroup, Map<string, KeptMesh>>();
  const store = new RecentlyUsed<KeptMesh>(
    {entries: limitOf(maxEntries, 1200), weight: limitOf(maxBytes, SHADOW_MESH_CACHE_BYTES)},
    resourceBudget?.cacheOwner('building-shadow-mesh'),
  );
  let hits = 0;
  let builds = 0;

  // Both parts count: the same key with other corner segments is another mesh.
  const levelOf = ({key, cornerSegments}: MeshLod) => `${key}:${cornerSegments}`;

  // Gives the kept mesh or builds one. A mesh that the store refuses is returned all the same and
  // is built again next time.
  function meshOf(group: ShadowGroup, identity: string | ShadowGroup, lod: MeshLod): ShadowCoverageMesh {
    const level = levelOf(lod);
    const entry = known.get(identity)?.get(level);
    if (entry) {
      store.touch(entry);
      hits++;
      return entry.mesh;
    }
    builds++;
    const mesh = buildingShadowMaterialGeometry(group, lod);
    // The vertices, a flat 128 for the entry, and the identity and level it holds on to, with two
    // bytes to a character. A square under the key `house` weighs 2088 + 128 + 10 and its level.
    const weight = mesh.vertices.byteLength + 128 + identityBytes(identity) + 2 * level.length;
    const fresh: KeptMesh = {
      mesh,
      weight,
      bytes: () => weight,
      forget: () => {
        const levels = known.get(identity);
        levels?.delete(level);
        // An empty map left behind would keep the group object itself in memory.
        if (levels?.size === 0) known.delete(identity);
      },
    };
    // Admitting comes first: making room may drop the last other level of this identity, and its
    // map of levels goes with it. Looking that map up afterwards finds the present state.
    if (store.admit(fresh)) known.set(identity, (known.get(identity) ?? new Map()).set(level, fresh));
    return mesh;
  }

  function identityBytes(identity: string | ShadowGroup): number {
    if (typeof identity === 'string') return 2 * identity.length;
    // Measuring a whole geometry is done only where a shared budget asks for it; otherwise a flat
    // 64 stands in.
    return resourceBudget ? retainedGeometryBytes(identity) : 64;
  }

  return {
    build(groups, lod = passengerBuildingShadowLod(), {keys} = {}) {
      // The array holds the meshes until they are copied, so it does no harm if a later caster
      // pushes an earlier one out of the cache.
      const meshes = groups.map((group, i) => meshOf(group, keys?.[i] ?? group, lod));
      const vertices = new Float32Array(meshes.reduce((sum, mesh) => sum + mesh.vertices.length, 0));
      let used = 0;
      const groupRanges = meshes.map((mesh, keyIndex) => {
        vertices.set(mesh.vertices, used);
        // `used` counts floats, three to a vertex: after one square, 522 floats make the next
        // `first` 174.
        const range = {keyIndex, first: used / 3, count: mesh.vertices.length / 3};
        used += mesh.vertices.length;
        return range;
      });
      const polygons = meshes.reduce((sum, mesh) => sum + mesh.polygons, 0);
      return {vertices, polygons, triangles: vertices.length / 9, groupRanges};
    },

    // Builds nothing and leaves the order of use alone. Points are counted as they come, with
    // holes and closing points, and the answer is given as soon as one limit is passed; reaching
    // it exactly is still allowed.
    needsWorker(groups, lod = passengerBuildingShadowLod()) {
      const level = levelOf(lod);
      let casters = 0;
      let points = 0;
      for (const group of groups) {
        if (known.get(group)?.has(level)) continue;
        if (++casters > ON_PAGE.casters) return true;
        for (const {geometry} of group.features) {
          for (const rings of polygonsOf(geometry)) for (const ring of rings) points += ring.length;
        }
        if (points > ON_PAGE.points) return true;
      }
      return false;
    },

    stats: () => ({builds, hits}),
    metrics: () => ({bytes: store.weight, entries: store.size, hits, misses: builds}),
    // Drops the meshes; the counts of hits and builds go on.
    clear: () => store.clear(),
    destroy: () => store.destroy(),
  };
}
