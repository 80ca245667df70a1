import {Box3, BufferGeometry, Float32BufferAttribute, Vector3} from 'three';

const WELD = 100_000; // points that share a cell of 10 µm are one
const PROUD = 0.0018; // m that the lines stand off the surface

/** What is shorter, narrower or lower than this is no panel, but a clip or a bolt; metres. */
const PANEL = {length: 0.32, extent: 0.17, top: 0.42};

/** A body rounds over from its top to its side; only what bends more sharply than this is a fold. */
const FOLD = Math.cos(Math.PI / 9);

type Attribute = BufferGeometry['attributes'][string];

interface Edge {
  /** Its ends, each named by the first vertex that lies there. */
  a: number;
  b: number;
  faces: number;
  /** Where the first of them looks to. */
  x: number;
  y: number;
  z: number;
  /** The second bends away from it, and one of the two looks up. */
  folded: boolean;
}

/**
 * Lines where a surface ends and where it folds over from its top to its side, as one would draw a car; none of the edges
 * within. The cabin that shares a surface with the roof has none. Null when nothing is left to draw.
 */
export function panelBoundaries({attributes, index}: BufferGeometry): BufferGeometry | null {
  const {position, normal, _ostrel_cabin: cabin} = attributes;
  if (!position) return null;
  const places = welded(position);
  const normals = new Map<number, Vector3>();
  const edges: Edge[] = [];
  const faces = outsideFaces(index?.count ?? position.count, index, cabin);
  for (const edge of countedEdges(faces, places, position)) {
    if (edge.faces === 1 || (edge.faces === 2 && edge.folded)) edges.push(edge);
  }
  for (const {a, b} of edges) for (const end of [a, b]) normals.set(end, new Vector3());
  const facing = new Vector3();
  for (const vertex of normal ? faces : []) {
    normals.get(places[vertex] ?? -1)?.add(facing.fromBufferAttribute(normal as Attribute, vertex));
  }
  for (const sum of normals.values()) sum.normalize().multiplyScalar(PROUD);

  const at = new Vector3();
  const points: number[] = [];
  for (const path of connected(edges)) {
    if (!isPanel(path, position)) continue;
    for (const {a, b} of path) {
      for (const end of [a, b]) {
        at.fromBufferAttribute(position, end).add(normals.get(end) ?? facing.set(0, 0, 0));
        points.push(at.x, at.y, at.z);
      }
    }
  }
  if (points.length === 0) return null;
  const lines = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(points, 3));
  lines.computeBoundingSphere();
  return lines;
}

/** For each vertex the first one that lies in the same place. Told by numbers alone: a car has tens of thousands. */
function welded(position: Attribute): Int32Array {
  const {count} = position;
  const cells = new Int32Array(3 * count);
  const size = 2 ** Math.ceil(Math.log2(2 * count + 1));
  const table = new Int32Array(size).fill(-1);
  const first = new Int32Array(count);
  for (let vertex = 0; vertex < count; vertex++) {
    const x = Math.round(position.getX(vertex) * WELD) | 0;
    const y = Math.round(position.getY(vertex) * WELD) | 0;
    const z = Math.round(position.getZ(vertex) * WELD) | 0;
    cells[3 * vertex] = x;
    cells[3 * vertex + 1] = y;
    cells[3 * vertex + 2] = z;
    let slot = (Math.imul(x, 73856093) ^ Math.imul(y, 19349663) ^ Math.imul(z, 83492791)) & (size - 1);
    for (;;) {
      const known = table[slot] ?? -1;
      if (known < 0) table[slot] = vertex;
      if (known < 0 || (cells[3 * known] === x && cells[3 * known + 1] === y && cells[3 * known + 2] === z)) {
        first[vertex] = known < 0 ? vertex : known;
        break;
      }
      slot = (slot + 1) & (size - 1);
    }
  }
  return first;
}

/** Corners of the triangles, three by three, without those that lie wholly in the cabin. */
function outsideFaces(count: number, index: BufferGeometry['index'], cabin: Attribute | undefined): number[] {
  const corners: number[] = [];
  for (let first = 0; first + 2 < count; first += 3) {
    const p = index ? index.getX(first) : first;
    const q = index ? index.getX(first + 1) : first + 1;
    const r = index ? index.getX(first + 2) : first + 2;
    if (cabin && cabin.getX(p) > 0.5 && cabin.getX(q) > 0.5 && cabin.getX(r) > 0.5) continue;
    corners.push(p, q, r);
  }
  return corners;
}

function countedEdges(corners: number[], places: Int32Array, position: Attribute): Iterable<Edge> {
  const edges = new Map<number, Edge>();
  const [p, q, r] = [new Vector3(), new Vector3(), new Vector3()];

  function count(a: number, b: number, {x, y, z}: Vector3): void {
    if (a === b) return;
    const key = a < b ? a * places.length + b : b * places.length + a;
    const edge = edges.get(key);
    if (!edge) {
      edges.set(key, {a, b, faces: 1, x, y, z, folded: false});
      return;
    }
    edge.faces++;
    const bend = (edge.x * x + edge.y * y + edge.z * z) / Math.hypot(edge.x, edge.y, edge.z) / Math.hypot(x, y, z);
    edge.folded = looksUp(edge) !== looksUp({y}) && !(bend > FOLD);
  }

  for (let first = 0; first < corners.length; first += 3) {
    const a = places[corners[first] ?? 0] ?? 0;
    const b = places[corners[first + 1] ?? 0] ?? 0;
    const c = places[corners[first + 2] ?? 0] ?? 0;
    p.fromBufferAttribute(position, a);
    q.fromBufferAttribute(position, b).sub(p);
    const facing = q.cross(r.fromBufferAttribute(position, c).sub(p));
    count(a, b, facing);
    count(b, c, facing);
    count(c, a, facing);
  }
  return edges.values();
}

const looksUp = ({y}: {y: number}) => y > 1e-9;

/** Sorts edges into those that hang together. */
function connected(edges: Edge[]): Edge[][] {
  const meeting = new Map<number, Edge[]>();
  for (const edge of edges) {
    for (const end of [edge.a, edge.b]) {
      const others = meeting.get(end);
      if (others) others.push(edge);
      else meeting.set(end, [edge]);
    }
  }
  const left = new Set(edges);
  const paths: Edge[][] = [];
  for (const start of left) {
    const path = [start];
    left.delete(start);
    for (const {a, b} of path) {
      for (const next of [...(meeting.get(a) ?? []), ...(meeting.get(b) ?? [])]) {
        if (left.delete(next)) path.push(next); // the list grows as we go
      }
    }
    paths.push(path);
  }
  return paths;
}

function isPanel(path: Edge[], position: Attribute): boolean {
  const box = new Box3();
  const [from, to] = [new Vector3(), new Vector3()];
  let length = 0;
  for (const {a, b} of path) {
    from.fromBufferAttribute(position, a);
    to.fromBufferAttribute(position, b);
    length += from.distanceTo(to);
    box.expandByPoint(from).expandByPoint(to);
  }
  const {x, z} = box.getSize(to);
  return length >= PANEL.length && Math.max(x, z) >= PANEL.extent && box.max.y >= PANEL.top;
}
