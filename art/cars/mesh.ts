/*
 * Builds, cuts, joins and thins triangle meshes that carry one normal per vertex. `surface` turns
 * a signed field into triangles, `split` divides them along a line, `refined` adds corners that
 * are pulled back onto the field, and `simplified` welds a mesh before it drops triangles.
 * `openEdges` finds the rims from which `walls` grows side faces, and `smoothed` softens the flat
 * normals these get. The functions return their result and leave the input as it was, but results
 * may share arrays or points with it, so a mesh must not be changed in place once it has been
 * passed on.
 */
import {MeshoptSimplifier} from 'meshoptimizer';
import {at, type Point3} from './curves.ts';

/**
 * Three indices that count for `points` and `normals` alike.
 */
export type Face = readonly [number, number, number];

/** Triangles over shared vertices, counter-clockwise seen from outside. */
export interface Mesh {
  /**
   * Runs parallel to `normals`: the same index gives a vertex's place and its direction. A sharp
   * edge therefore needs two vertices at one place, each with its own normal.
   */
  points: Point3[];
  normals: Point3[];
  faces: Face[];
}

/** Signed distance to a body's surface, negative inside; near the surface it may be off by some percent. */
export type Field = (x: number, y: number, z: number) => number;

export const add = (a: Point3, b: Point3, scale = 1): Point3 => [
  a[0] + b[0] * scale,
  a[1] + b[1] * scale,
  a[2] + b[2] * scale,
];
export const minus = (a: Point3, b: Point3): Point3 => add(a, b, -1);
export const dot = (a: Point3, b: Point3) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const cross = (a: Point3, b: Point3): Point3 => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];
/**
 * A zero vector stays zero instead of turning into NaN, because its length is replaced by 1.
 */
export function unit(a: Point3): Point3 {
  const length = Math.hypot(...a) || 1;
  return [a[0] / length, a[1] / length, a[2] / length];
}

/**
 * Central differences, at the price of six field calls. The result isn't scaled to length 1; for a
 * true distance it comes out close to that by itself.
 */
export function gradient(field: Field, [x, y, z]: Point3, reach = 0.0015): Point3 {
  return [
    (field(x + reach, y, z) - field(x - reach, y, z)) / (2 * reach),
    (field(x, y + reach, z) - field(x, y - reach, z)) / (2 * reach),
    (field(x, y, z + reach) - field(x, y, z - reach)) / (2 * reach),
  ];
}

/** The nearest point of the surface, about. */
export function settle(field: Field, point: Point3, rounds = 3): Point3 {
  let here = point;
  for (let round = 0; round < rounds; round++) {
    const slope = gradient(field, here);
    // A Newton step along the slope. Where the field reads 0.02 and its slope is (2, 0, 0), the
    // point moves by -0.02 * 2 / 4 = -0.01 in x. The floor of 0.05 keeps a nearly flat field from
    // throwing the point far away.
    here = add(here, slope, -field(...here) / Math.max(0.05, dot(slope, slope)));
  }
  return here;
}

export const join = (...parts: Mesh[]): Mesh => {
  const whole: Mesh = {points: [], normals: [], faces: []};
  for (const {points, normals, faces} of parts) {
    // Taken before the points go in, since it shifts this part's face indices. Points are pushed
    // singly because spreading a very long array into one call can exceed the engine's argument
    // limit.
    const first = whole.points.length;
    for (const point of points) whole.points.push(point);
    for (const normal of normals) whole.normals.push(normal);
    for (const [a, b, c] of faces) whole.faces.push([a + first, b + first, c + first]);
  }
  return whole;
};

/**
 * `turn` may be left to its default only if `place` suits directions too, as a mirroring does; a
 * shift must pass its own, as `moved` shows. The faces are handed on unchanged, so a mirroring
 * also has to reverse them.
 */
export const mapped = (mesh: Mesh, place: (point: Point3) => Point3, turn = place): Mesh => ({
  points: mesh.points.map(place),
  normals: mesh.normals.map(turn),
  faces: mesh.faces,
});

export const moved = (mesh: Mesh, by: Point3): Mesh =>
  mapped(
    mesh,
    point => add(point, by),
    normal => normal,
  );

/** The same part on the other side of the car. */
export const mirrored = (mesh: Mesh): Mesh => ({
  ...mapped(mesh, ([x, y, z]) => [-x, y, z]),
  faces: mesh.faces.map(([a, b, c]) => [a, c, b]),
});

/**
 * Turns a mesh inside out. Normals and winding must change together, or shading and the visible
 * side would disagree.
 */
export const flipped = (mesh: Mesh): Mesh => ({
  points: mesh.points,
  normals: mesh.normals.map(([x, y, z]) => [-x, -y, -z]),
  faces: mesh.faces.map(([a, b, c]) => [a, c, b]),
});

/** One vertex for those that share place and normal; triangles that shrink to a line go. */
export function welded(mesh: Mesh): Mesh {
  const known = new Map<string, number>();
  const result: Mesh = {points: [], normals: [], faces: []};
  const place = mesh.points.map((point, index) => {
    const normal = at(mesh.normals, index);
    // Places count as equal on a grid of 0.01 mm, normals on steps of 0.05: components 0.98 and
    // 0.99 both round to 20, while 0.97 gives 19 and stays apart. The first vertex with a key
    // supplies the exact values.
    const key = [...point.map(value => Math.round(value * 1e5)), ...normal.map(value => Math.round(value * 20))].join();
    const found = known.get(key);
    if (found !== undefined) return found;
    known.set(key, result.points.length);
    result.normals.push(normal);
    return result.points.push(point) - 1;
  });
  for (const face of mesh.faces) {
    const [a, b, c] = [at(place, face[0]), at(place, face[1]), at(place, face[2])];
    if (a !== b && b !== c && c !== a) result.faces.push([a, b, c]);
  }
  return result;
}

/** Cuts a mesh along the line where `side` is 0; gives the part where it is below `low` and the one above `high`. */
export function split(mesh: Mesh, side: (point: Point3, normal: Point3) => number, gap = 0): [Mesh, Mesh] {
  // With a gap of 0.004, the first part ends where `side` is -0.002 and the second starts at
  // +0.002; the strip between belongs to neither. The sign is read at vertices only and the cut
  // runs straight through a triangle, so a curved line is followed just as finely as the mesh is
  // divided.
  const values = mesh.points.map((point, index) => side(point, at(mesh.normals, index)));
  return [
    part(
      mesh,
      values.map(value => value + gap / 2),
    ),
    part(
      mesh,
      values.map(value => gap / 2 - value),
    ),
  ];
}

/** What lies where the values are negative. */
function part(mesh: Mesh, values: number[]): Mesh {
  // Both maps hold indices into the result, so that neighbouring triangles share their corners and
  // the cut edge stays connected.
  const result: Mesh = {points: [], normals: [], faces: []};
  const kept = new Map<number, number>();
  const cuts = new Map<number, number>();
  const keep = (index: number) => {
    let place = kept.get(index);
    if (place === undefined) {
      place = result.points.push(at(mesh.points, index)) - 1;
      result.normals.push(at(mesh.normals, index));
      kept.set(index, place);
    }
    return place;
  };
  const cut = (from: number, to: number) => {
    // Two neighbours pass the same edge in opposite directions. Sorting its ends gives both the
    // same key and the same point; the key is unique because `b` is below the number of points.
    const [a, b] = from < to ? [from, to] : [to, from];
    const key = a * mesh.points.length + b;
    let place = cuts.get(key);
    if (place === undefined) {
      // Values of -1 and 3 give -1 / -4 = 0.25, a quarter of the way from `a` to `b`. The divisor
      // can't be 0, since exactly one of the two values is negative.
      const share = at(values, a) / (at(values, a) - at(values, b));
      const between = (list: Point3[]) => add(at(list, a), minus(at(list, b), at(list, a)), share);
      place = result.points.push(between(mesh.points)) - 1;
      result.normals.push(unit(between(mesh.normals)));
      cuts.set(key, place);
    }
    return place;
  };
  for (const face of mesh.faces) {
    const corners: number[] = [];
    for (let side = 0; side < 3; side++) {
      const [from, to] = [at(face, side), at(face, (side + 1) % 3)];
      // Going round the triangle in order keeps its winding. One corner inside yields three
      // corners, two inside yield four, which the fan below turns into two triangles; with none
      // inside, nothing is added. A value of exactly 0 counts as outside.
      if (at(values, from) < 0) corners.push(keep(from));
      if (at(values, from) < 0 !== at(values, to) < 0) corners.push(cut(from, to));
    }
    for (let corner = 2; corner < corners.length; corner++) {
      result.faces.push([at(corners, 0), at(corners, corner - 1), at(corners, corner)]);
    }
  }
  return result;
}

/**
 * Fewer triangles for the same shape: no point moves further than `error` metres. `shading` is how many metres a wholly
 * turned normal counts for, so that reflections stay where they are.
 * With `drop`, pieces smaller than `error` go altogether.
 */
export async function simplified(mesh: Mesh, error: number, shading = 0.008, drop = false): Promise<Mesh> {
  // So small a mesh comes back as the same object, unwelded.
  if (mesh.faces.length < 3) return mesh;
  // The simplifier is WebAssembly, and calls have to wait until it is loaded.
  await MeshoptSimplifier.ready;
  // Corners that differ by rounding alone would look like open borders to the simplifier and
  // hinder it.
  const whole = welded(mesh);
  const positions = new Float32Array(whole.points.flat());
  // The simplifier weighs attributes relative to the mesh's extent, so metres are divided by that:
  // 0.008 on a part with a scale of 2 becomes 0.004.
  const weight = shading / MeshoptSimplifier.getScale(positions, 3);
  // The target of 0 indices can hardly be met, which leaves `error` to decide where the thinning
  // stops.
  const [indices] = MeshoptSimplifier.simplifyWithAttributes(
    new Uint32Array(whole.faces.flat()),
    positions,
    3,
    new Float32Array(whole.normals.flat()),
    3,
    [weight, weight, weight],
    null,
    0,
    error,
    drop ? ['ErrorAbsolute', 'Prune'] : ['ErrorAbsolute'],
  );
  return compact(whole, indices);
}

/** The same for a mesh that keeps its vertices: only other triangles between them. */
export async function thinned(
  indices: Uint32Array,
  {positions, normals}: {positions: Float32Array; normals: Float32Array},
  {error, shading}: {error: number; shading: number},
): Promise<Uint32Array> {
  await MeshoptSimplifier.ready;
  const weight = shading / MeshoptSimplifier.getScale(positions, 3);
  const weights = [weight, weight, weight];
  const simplify = MeshoptSimplifier.simplifyWithAttributes;
  // The indices returned still refer to the given positions and normals, so these buffers mustn't
  // be compacted or reordered without them. Unlike in `simplified`, small loose pieces may always
  // go.
  return simplify(indices, positions, 3, normals, 3, weights, null, 0, error, ['ErrorAbsolute', 'Prune'])[0];
}

/**
 * Copies just the vertices that the indices use, numbered in the order of their first use.
 */
function compact(mesh: Mesh, indices: Uint32Array): Mesh {
  const result: Mesh = {points: [], normals: [], faces: []};
  const places = new Map<number, number>();
  const place = (index: number) => {
    let found = places.get(index);
    if (found === undefined) {
      found = result.points.push(at(mesh.points, index)) - 1;
      result.normals.push(at(mesh.normals, index));
      places.set(index, found);
    }
    return found;
  };
  for (let index = 0; index < indices.length; index += 3) {
    result.faces.push([place(at(indices, index)), place(at(indices, index + 1)), place(at(indices, index + 2))]);
  }
  return result;
}

/** The surface of a field within a box, as even small triangles whose corners and normals are exact. */
export function surface(field: Field, low: Point3, high: Point3, step: number): Mesh {
  const block = 8;
  // Rounded up to whole blocks, so the grid can end beyond `high`: from -0.03 to 1 in steps of
  // 0.03 takes 34.3 steps, which become 40 and reach 1.17.
  const count = low.map((from, axis) => Math.ceil((at(high, axis) - from) / step / block) * block) as [
    number,
    number,
    number,
  ];
  const [nx, ny, nz] = count;
  const index = (i: number, j: number, k: number) => (k * (ny + 1) + j) * (nx + 1) + i;
  const values = new Float32Array((nx + 1) * (ny + 1) * (nz + 1));
  const place = (i: number, j: number, k: number): Point3 => [low[0] + i * step, low[1] + j * step, low[2] + k * step];
  // Half a block's diagonal with a margin of 1.6 for inexact fields; at a step of 0.03 it is about
  // 0.33. If the middle of a block is further from the surface than this, the block's samples all
  // take the middle's value, as only their sign matters. A field that overstates distances by more
  // than the margin would lose pieces of surface here.
  const reach = (Math.sqrt(3) / 2) * block * step * 1.6;
  // Runs up to and including `nz`, because there is one more sample than cells along each axis.
  for (let bk = 0; bk <= nz; bk += block) {
    for (let bj = 0; bj <= ny; bj += block) {
      for (let bi = 0; bi <= nx; bi += block) {
        const middle = field(...place(bi + block / 2, bj + block / 2, bk + block / 2));
        const near = Math.abs(middle) < reach;
        for (let k = bk; k < Math.min(bk + block, nz + 1); k++) {
          for (let j = bj; j < Math.min(bj + block, ny + 1); j++) {
            for (let i = bi; i < Math.min(bi + block, nx + 1); i++) {
              values[index(i, j, k)] = near ? field(...place(i, j, k)) : middle;
            }
          }
        }
      }
    }
  }
  const mesh: Mesh = {points: [], normals: [], faces: []};
  const cells = new Map<number, number>();
  const value = (i: number, j: number, k: number) => values[index(i, j, k)] ?? 1;
  // Bit 0 of the number is x, bit 1 is y and bit 2 is z, so corner 5 is (1, 0, 1). An edge sets
  // one bit that is clear in its first corner, which lists each of the cube's 12 edges once.
  const corners = [0, 1, 2, 3, 4, 5, 6, 7].map(bits => [bits & 1, (bits >> 1) & 1, bits >> 2] as const);
  const edges = corners.flatMap((a, from) =>
    [1, 2, 4].flatMap(bit => (from & bit ? [] : [[a, at(corners, from | bit)] as const])),
  );
  // One vertex for each cell that the surface passes through, shared by the quads around it. It
  // starts at the mean of the crossings on the cell's edges.
  const vertex = (i: number, j: number, k: number) => {
    const key = index(i, j, k);
    const known = cells.get(key);
    if (known !== undefined) return known;
    let sum: Point3 = [0, 0, 0];
    let crossings = 0;
    for (const [a, b] of edges) {
      const [va, vb] = [value(i + a[0], j + a[1], k + a[2]), value(i + b[0], j + b[1], k + b[2])];
      if (va < 0 === vb < 0) continue;
      const share = va / (va - vb);
      sum = add(sum, [a[0] + (b[0] - a[0]) * share, a[1] + (b[1] - a[1]) * share, a[2] + (b[2] - a[2]) * share]);
      crossings++;
    }
    // `crossings` can't be 0: the loops below ask only for cells around a grid edge on which the
    // sign changes. `settle` then takes the mean onto the surface itself.
    const point = settle(field, add(place(i, j, k), sum, step / crossings));
    mesh.normals.push(unit(gradient(field, point)));
    const found = mesh.points.push(point) - 1;
    cells.set(key, found);
    return found;
  };
  const quad = (outwards: boolean, a: number, b: number, c: number, d: number) => {
    const [pa, pb, pc, pd] = [at(mesh.points, a), at(mesh.points, b), at(mesh.points, c), at(mesh.points, d)];
    // Folding the quad along its shorter diagonal avoids needlessly thin triangles.
    const across = Math.hypot(...minus(pa, pc)) < Math.hypot(...minus(pb, pd));
    const faces: Face[] = across
      ? [
          [a, b, c],
          [a, c, d],
        ]
      : [
          [a, b, d],
          [b, c, d],
        ];
    for (const [p, q, r] of faces) mesh.faces.push(outwards ? [p, q, r] : [p, r, q]);
  };
  // Each grid edge whose ends lie on different sides gets a quad through the four cells around it.
  // The loops start at 1 because those cells reach back by one; a surface that runs into the
  // border of the grid is left open there.
  for (let k = 1; k < nz; k++) {
    for (let j = 1; j < ny; j++) {
      for (let i = 1; i < nx; i++) {
        const inside = value(i, j, k) < 0;
        if (inside !== value(i + 1, j, k) < 0) {
          quad(inside, vertex(i, j - 1, k - 1), vertex(i, j, k - 1), vertex(i, j, k), vertex(i, j - 1, k));
        }
        if (inside !== value(i, j + 1, k) < 0) {
          quad(inside, vertex(i - 1, j, k - 1), vertex(i - 1, j, k), vertex(i, j, k), vertex(i, j, k - 1));
        }
        if (inside !== value(i, j, k + 1) < 0) {
          quad(inside, vertex(i - 1, j - 1, k), vertex(i, j - 1, k), vertex(i, j, k), vertex(i - 1, j, k));
        }
      }
    }
  }
  return mesh;
}

/** Every triangle in four, with the new corners on the surface. */
export function refined(mesh: Mesh, field: Field, times = 1): Mesh {
  // The mesh must already lie on the surface of `field`, since new corners are moved there and
  // take its normals. Two rounds make 16 triangles out of one.
  if (times === 0) return mesh;
  const result: Mesh = {points: [...mesh.points], normals: [...mesh.normals], faces: []};
  const halves = new Map<number, number>();
  const half = (a: number, b: number) => {
    const key = Math.min(a, b) * mesh.points.length + Math.max(a, b);
    const known = halves.get(key);
    if (known !== undefined) return known;
    const middle = add(at(mesh.points, a), minus(at(mesh.points, b), at(mesh.points, a)), 0.5);
    // A middle exactly on the car's centre plane isn't settled, so that the seam with the mirrored
    // half can't drift open.
    const point = middle[0] === 0 ? middle : settle(field, middle, 1);
    result.normals.push(unit(gradient(field, point)));
    const found = result.points.push(point) - 1;
    halves.set(key, found);
    return found;
  };
  for (const [a, b, c] of mesh.faces) {
    const [ab, bc, ca] = [half(a, b), half(b, c), half(c, a)];
    // Three triangles at the corners and one in the middle, all wound like the old one.
    result.faces.push([a, ab, ca], [ab, b, bc], [ca, bc, c], [ab, bc, ca]);
  }
  return refined(result, field, times - 1);
}

/** Edges that only one triangle has, in that triangle's direction. */
export function openEdges(mesh: Mesh): (readonly [number, number])[] {
  const places = new Map<string, number>();
  // Vertices are matched by place alone, so a crease with two normals isn't taken for an open
  // edge.
  const place = mesh.points.map((point, index) => {
    const key = point.map(value => Math.round(value * 1e5)).join();
    const first = places.get(key) ?? index;
    places.set(key, first);
    return first;
  });
  const edges = new Map<string, readonly [number, number]>();
  for (const face of mesh.faces) {
    for (let side = 0; side < 3; side++) {
      const [a, b] = [at(face, side), at(face, (side + 1) % 3)];
      const back = `${at(place, b)},${at(place, a)}`;
      // Neighbours with the same winding run along their common edge in opposite directions, so
      // the second one cancels the first. Meshes with mixed winding would leave false edges.
      if (edges.has(back)) edges.delete(back);
      else edges.set(`${at(place, a)},${at(place, b)}`, [a, b]);
    }
  }
  return [...edges.values()];
}

/**
 * Walls from a part's open edges to where `end` puts them: the returns of a sheet of metal, the sides of a recess.
 * They face away from the part. The car's centre line is no edge, and an edge that `end` leaves in place gets no wall.
 */
export function walls(mesh: Mesh, end: (point: Point3, normal: Point3) => Point3): Mesh {
  const result: Mesh = {points: [], normals: [], faces: []};
  for (const [a, b] of openEdges(mesh)) {
    const [pa, pb] = [at(mesh.points, a), at(mesh.points, b)];
    if (Math.abs(pa[0]) < 1e-6 && Math.abs(pb[0]) < 1e-6) continue;
    const [ea, eb] = [end(pa, at(mesh.normals, a)), end(pb, at(mesh.normals, b))];
    // Compares objects, not coordinates: to leave an edge without a wall, `end` must return the
    // very point it was given.
    if (ea === pa && eb === pb) continue;
    // The cross product of the diagonals still gives a direction when one end of the wall has
    // shrunk to a point.
    const facing = unit(cross(minus(eb, pa), minus(pb, ea)));
    const first = result.points.push(pa, pb, eb, ea) - 4;
    result.normals.push(facing, facing, facing, facing);
    result.faces.push([first, first + 3, first + 2], [first, first + 2, first + 1]);
  }
  return result;
}

/** The part moved along its normals; with a positive `by` it stands out, with a negative one it lies deeper. */
export const lifted = (mesh: Mesh, by: number): Mesh => ({
  ...mesh,
  points: mesh.points.map((point, index) => add(point, at(mesh.normals, index), by)),
});

/** Averages the normals of neighbours that point nearly the same way; for walls and other faceted parts. */
export function smoothed(mesh: Mesh, angle = 40): Mesh {
  // The normals must have length 1 for this comparison. At 40 degrees the limit is 0.766, so the
  // faces of a right angle, whose product is 0, stay sharp.
  const limit = Math.cos((angle * Math.PI) / 180);
  const near = new Map<string, Point3[]>();
  const key = (point: Point3) => point.map(value => Math.round(value * 1e5)).join();
  mesh.points.forEach((point, index) => {
    const list = near.get(key(point));
    if (list) list.push(at(mesh.normals, index));
    else near.set(key(point), [at(mesh.normals, index)]);
  });
  const normals = mesh.points.map((point, index) => {
    const own = at(mesh.normals, index);
    const alike = (near.get(key(point)) ?? []).filter(other => dot(own, other) > limit);
    return unit(alike.reduce((sum, other) => add(sum, other), [0, 0, 0] as Point3));
  });
  // Vertices that now agree in place and normal become one again.
  return welded({...mesh, normals});
}
