/*
 * Cuts triangle meshes to a rectangle of ground, and removes triangles that several relief meshes
 * repeat. Both work on flat float arrays in which vertices and rims run in parallel, so that one
 * offset finds a triangle in either. Neither writes into the arrays it is given: clipping answers
 * with the same mesh or a new one, and dropping copies puts a new mesh into the painted item.
 * Copies are recognised bit by bit, which is why triangles that need no cut are passed on
 * unchanged.
 */
import {boundsHold, boundsMeet, type MetreBounds} from './metre-bounds.ts';
import {type SurfaceMesh, TRIANGLE, VERTEX} from './surface-mesh.ts';

// ── At the border of the view ────────────────────────────────────────────────────────────────────────────────────

/** x, y and, where there are rims, their x, y and side. */
type Corner = readonly number[];
/** An edge of the bounds: what lies beyond it has a negative sign. */
type Side = readonly [axis: 0 | 1, sign: 1 | -1, limit: number];

/** The part of a mesh within the bounds; `extent` is where the mesh lies. */
export function clipSurfaceMesh(
  mesh: SurfaceMesh,
  bounds: MetreBounds | null,
  extent: MetreBounds | null = null,
): SurfaceMesh {
  // Callers may get their own mesh back, not a copy. `extent` is taken at its word: if it were
  // smaller than the mesh, parts beyond the bounds would stay or parts within them would be lost.
  if (!bounds || (extent && boundsHold(bounds, extent))) return mesh;
  const {vertices, edges} = mesh;
  if (extent && !boundsMeet(extent, bounds)) {
    return {...mesh, vertices: new Float32Array(), edges: edges && new Float32Array()};
  }

  // A corner is inside where sign * (value - limit) is not negative. North has the positive sign
  // because y grows to the south.
  const sides: readonly Side[] = [
    [0, 1, bounds.west],
    [0, -1, bounds.east],
    [1, 1, bounds.north],
    [1, -1, bounds.south],
  ];
  const keptVertices: number[] = [];
  const keptEdges: number[] = [];
  let isCut = false;
  for (let at = 0; at < vertices.length; at += TRIANGLE) {
    let crossed: Side[] | null = null;
    let isBeyond = false;
    for (const side of sides) {
      const [axis, sign, limit] = side;
      let outside = 0;
      for (let corner = at + axis; corner < at + TRIANGLE; corner += VERTEX) {
        if (sign * ((vertices[corner] ?? 0) - limit) < 0) outside++;
      }
      if (!outside) continue;
      // All three corners beyond one side put the whole triangle outside. One that passes a corner
      // of the bounds can be outside without this, and is then cut down to nothing below.
      if (outside === 3) isBeyond = true;
      crossed = [...(crossed ?? []), side];
    }
    if (!crossed) {
      for (let i = at; i < at + TRIANGLE; i++) {
        keptVertices.push(vertices[i] ?? 0);
        if (edges) keptEdges.push(edges[i] ?? 0);
      }
      continue;
    }
    isCut = true;
    if (isBeyond) continue;

    let polygon: Corner[] = [0, 1, 2].map(corner => {
      const from = at + corner * VERTEX;
      return [...vertices.subarray(from, from + 2), ...(edges?.subarray(from, from + 3) ?? [])];
    });
    for (const side of crossed) polygon = cutPolygon(polygon, side);
    // Height, material and the rim's code are read from the first corner and given to every piece,
    // so the three corners of a triangle have to agree on them. Only position and the first three
    // rim floats are interpolated.
    const [z = 0, material = 0] = vertices.subarray(at + 2, at + 4);
    const code = edges?.[at + 3] ?? 0;
    const put = ([x = 0, y = 0, edgeX = 0, edgeY = 0, side = 0]: Corner) => {
      keptVertices.push(x, y, z, material);
      if (edges) keptEdges.push(edgeX, edgeY, side, code);
    };
    // A fan around the first corner, which works because a cut triangle stays convex. One corner
    // cut off leaves four corners and so two triangles; fewer than three corners yield none.
    for (let i = 2; i < polygon.length; i++) {
      for (const corner of [polygon[0], polygon[i - 1], polygon[i]]) if (corner) put(corner);
    }
  }
  if (!isCut) return mesh;
  return {...mesh, vertices: new Float32Array(keptVertices), edges: edges && new Float32Array(keptEdges)};
}

function cutPolygon(polygon: readonly Corner[], [axis, sign, limit]: Side): Corner[] {
  const within = (corner: Corner) => sign * ((corner[axis] ?? 0) - limit);
  return polygon.flatMap((corner, i) => {
    // For the first corner this wraps round to the last, so the closing edge is cut too.
    const before = polygon.at(i - 1) as Corner;
    const [from, to] = [within(before), within(corner)];
    const kept = to >= 0 ? [corner] : [];
    if (from >= 0 === to >= 0) return kept;
    // The signs differ here, so the divisor is never zero. With a limit of 0 in the west, an edge
    // from x = -2 to x = 4 gives t = -2 / -6, a third of the way along.
    const t = from / (from - to);
    const crossing = corner.map((value, part) => (before[part] ?? 0) + (value - (before[part] ?? 0)) * t);
    crossing[axis] = limit; // neighbouring triangles meet exactly
    return [crossing, ...kept];
  });
}

// ── Ways that came twice ─────────────────────────────────────────────────────────────────────────────────────────

interface PaintedMesh {
  mesh: SurfaceMesh;
}

/** A prime for each float, so that equal triangles land in one bucket; only the floats themselves decide. */
function hash(words: Uint32Array, start: number, seed: number, factor: number): number {
  let value = seed;
  for (let i = start; i < start + TRIANGLE; i++) value = Math.imul(value ^ (words[i] ?? 0), factor);
  return value >>> 0;
}

/**
 * A view of the same memory, not a conversion: 0 and -0 count as different. The byte offset
 * matters for arrays that begin inside a larger buffer.
 */
const wordsOf = (floats: Float32Array) => new Uint32Array(floats.buffer, floats.byteOffset, floats.length);

interface SeenTriangle {
  readonly vertices: Uint32Array;
  readonly edges: Uint32Array;
  readonly at: number;
}

/**
 * Edges are translucent: a triangle that two tiles repeat would be drawn twice as dark. The copy painted last stays.
 * Answers how many went; cached meshes are left as they are.
 */
export function dropDuplicateReliefTriangles(painted: readonly PaintedMesh[]): number {
  const seen = new Map<number, SeenTriangle[]>();
  let dropped = 0;
  // From the last painted to the first, so that the copy met first is the one on top. Within a
  // single mesh the triangles still run forwards, and the first of equal ones is kept.
  for (const item of [...painted].reverse()) {
    const {mesh} = item;
    if (!mesh.edges) continue;
    const [vertices, edges] = [wordsOf(mesh.vertices), wordsOf(mesh.edges)];
    const kept: number[] = [];
    for (let at = 0; at < vertices.length; at += TRIANGLE) {
      // 32 bits of the vertices' hash above 21 bits of the edges' make 53, the most that a number
      // holds exactly.
      const bucket =
        hash(vertices, at, 0x811c9dc5, 16_777_619) * 2 ** 21 + (hash(edges, at, 0x9747b28c, 2_246_822_519) & 0x1fffff);
      const others = seen.get(bucket);
      // Different triangles can share a bucket, so only equal words make a copy.
      const isCopy = others?.some(
        other => sameWords(vertices, at, other.vertices, other.at) && sameWords(edges, at, other.edges, other.at),
      );
      if (isCopy) continue;
      kept.push(at);
      const triangle = {vertices, edges, at};
      if (others) others.push(triangle);
      else seen.set(bucket, [triangle]);
    }
    const missing = vertices.length / TRIANGLE - kept.length;
    if (!missing) continue;
    dropped += missing;
    // The triangles noted in `seen` keep pointing into the old arrays, so their offsets stay
    // right.
    item.mesh = {...mesh, vertices: pick(mesh.vertices, kept), edges: pick(mesh.edges, kept)};
  }
  return dropped;
}

function sameWords(a: Uint32Array, from: number, b: Uint32Array, otherFrom: number): boolean {
  for (let i = 0; i < TRIANGLE; i++) if (a[from + i] !== b[otherFrom + i]) return false;
  return true;
}

function pick(floats: Float32Array, triangles: readonly number[]): Float32Array {
  const picked = new Float32Array(triangles.length * TRIANGLE);
  for (const [i, at] of triangles.entries()) picked.set(floats.subarray(at, at + TRIANGLE), i * TRIANGLE);
  return picked;
}
