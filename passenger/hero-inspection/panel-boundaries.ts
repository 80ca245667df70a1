import {Box3, BufferGeometry, Float32BufferAttribute, Vector3} from 'three';

const WELD = 100_000; // points that share a cell of 10 µm are one
const PROUD = 0.0018; // m that the lines stand off the surface

/** What is shorter, narrower or lower than this is no panel, but a clip or a bolt; metres. */
const PANEL = {length: 0.32, extent: 0.17, top: 0.42};
/** A body rounds over from its top to its side; only what bends more sharply than this is a fold. */
const FOLD = Math.cos(Math.PI / 9);

interface Corner {
  at: Vector3;
  /** Sum over the faces that meet here. */
  normal: Vector3;
  edges: Edge[];
}

interface Edge {
  ends: readonly [Corner, Corner];
  faces: number;
  /** Where the first of them looks to. */
  facing: Vector3;
  /** The second bends away from it, and one of the two looks up. */
  folded: boolean;
  taken: boolean;
}

/**
 * Lines where a surface ends and where it folds over from its top to its side, as one would draw a car; none of the edges
 * within. The cabin that shares a surface with the roof has none. Null when nothing is left to draw.
 */
export function panelBoundaries(source: BufferGeometry): BufferGeometry | null {
  const edges = countedEdges(source).filter(({faces, folded}) => faces === 1 || (faces === 2 && folded));
  for (const edge of edges) for (const end of edge.ends) end.edges.push(edge);

  const points = edges.flatMap(edge => {
    const path = edge.taken ? [] : takePath(edge);
    return isPanel(path) ? path.flatMap(({ends}) => ends.flatMap(raised)) : [];
  });
  if (points.length === 0) return null;
  const lines = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(points, 3));
  lines.computeBoundingSphere();
  return lines;
}

function countedEdges(source: BufferGeometry): Edge[] {
  const {position, normal, _ostrel_cabin: cabin} = source.attributes;
  if (!position) return [];
  const corners = new Map<string, Corner>();
  const numbers = new Map<Corner, number>();

  const welded = Array.from({length: position.count}, (_, vertex) => {
    const at = new Vector3().fromBufferAttribute(position, vertex);
    const key = at
      .toArray()
      .map(value => Math.round(value * WELD) + 0)
      .join(); // + 0, because -0 is 0
    const known = corners.get(key);
    if (known) return known;
    const corner: Corner = {at, normal: new Vector3(), edges: []};
    numbers.set(corner, corners.size);
    corners.set(key, corner);
    return corner;
  });

  const edges = new Map<number, Edge>();
  const order = source.index;
  const count = order?.count ?? position.count;
  const smooth = new Vector3();
  for (let first = 0; first + 2 < count; first += 3) {
    const face = [0, 1, 2].map(side => order?.getX(first + side) ?? first + side);
    if (cabin && face.every(vertex => cabin.getX(vertex) > 0.5)) continue;
    const [p, q, r] = face.map(vertex => welded[vertex]);
    if (!p || !q || !r) continue;
    if (normal) {
      for (const vertex of face) welded[vertex]?.normal.add(smooth.fromBufferAttribute(normal, vertex));
    }
    const facing = q.at.clone().sub(p.at).cross(smooth.subVectors(r.at, p.at));
    const upward = looksUp(facing);
    for (const ends of [
      [p, q],
      [q, r],
      [r, p],
    ] as const) {
      const [a = 0, b = 0] = ends.map(end => numbers.get(end));
      if (a === b) continue;
      const key = Math.min(a, b) * corners.size + Math.max(a, b);
      const edge = edges.get(key);
      if (edge) {
        edge.faces++;
        const bend = edge.facing.dot(facing) / (edge.facing.length() * facing.length());
        edge.folded = looksUp(edge.facing) !== upward && !(bend > FOLD);
      } else edges.set(key, {ends, faces: 1, facing, folded: false, taken: false});
    }
  }
  return [...edges.values()];
}

const looksUp = ({y}: Vector3) => y > 1e-9;

/** Everything that hangs together with this edge. */
function takePath(first: Edge): Edge[] {
  const path = [first];
  first.taken = true;
  for (const edge of path) {
    for (const next of edge.ends.flatMap(end => end.edges)) {
      if (next.taken) continue;
      next.taken = true;
      path.push(next); // the list grows as we go
    }
  }
  return path;
}

function isPanel(path: Edge[]): boolean {
  const box = new Box3();
  let length = 0;
  for (const {ends} of path) {
    for (const {at} of ends) box.expandByPoint(at);
    length += ends[0].at.distanceTo(ends[1].at);
  }
  const {x, z} = box.getSize(new Vector3());
  return length >= PANEL.length && Math.max(x, z) >= PANEL.extent && box.max.y >= PANEL.top;
}

const raised = ({at, normal}: Corner) => normal.clone().normalize().multiplyScalar(PROUD).add(at).toArray();
