import earcut from 'earcut';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import {STONE_SURFACE_OFFSET} from '../roads/pavement.ts';
import type {GroundPoint, PreparedSurface} from './prepared-surface.ts';
import {
  featureWidth,
  isAncientStone,
  isArea,
  isStonePaved,
  RELIEF,
  roadReliefStyle,
  type SurfaceFeature,
} from './surface-features.ts';
import type {SurfaceRecord} from './surface-records.ts';
import {
  cutsAt,
  FIRST,
  type GroundLine,
  LAST,
  type NodeCuts,
  type Promenades,
  stopAtPromenades,
  surfaceLines,
  unitCircle,
  worldSurfaceCapSegments,
} from './surface-ribbons.ts';

/** Floats of a vertex: x, y, z, material; and of its rim. */
export const VERTEX = 4;
export const TRIANGLE = 3 * VERTEX;

/** How a rim's last float packs the edge's style and the mark of a round join with half the ribbon's width. */
export const ROAD_RELIEF_SCALE = 100;
export const ROAD_RELIEF_CAP = 1000;

const HEIGHT = {area: 0.008, line: 0.028}; // m above the ground
const KEPT_MESHES = 4;

/** Triangles of one surface. They are shared, so nobody changes them. */
export interface SurfaceMesh {
  readonly vertices: Float32Array;
  /** A rim for each vertex, where the ribbon has an edge of its own. */
  readonly edges: Float32Array | null;
  /** A line that is no watercourse. */
  readonly road: boolean;
  readonly carriageway: boolean;
  readonly waterway: boolean;
}

/** From how far a ribbon is seen decides how round its joins are. */
interface MeshView {
  readonly origin: GroundPoint;
  readonly lod: {readonly zoom: number} | null;
}

interface MeshNeighbours {
  /** Bits of the ends of each line that stop square. */
  readonly butt?: readonly number[] | null;
  /** Edges are drawn, and end where another ribbon begins. */
  readonly relief?: boolean;
  readonly cuts?: NodeCuts | null;
  readonly promenades?: Promenades | null;
}

/** Null for a feature whose geometry does not suit its layer. */
export function surfaceMesh(
  record: SurfaceRecord,
  prepared: PreparedSurface,
  view: MeshView,
  neighbours: MeshNeighbours = {},
): SurfaceMesh | null {
  const {feature} = record;
  if (isArea(feature)) {
    const {type} = feature.geometry;
    if (type !== 'Polygon' && type !== 'MultiPolygon') return null;
    return remembered(prepared, 'area', () => areaMesh(prepared, surfaceCode(record, 0)));
  }
  const lines = surfaceLines(feature, prepared);
  if (!lines.length) return null;

  const {butt = null, relief = false, cuts = null, promenades = null} = neighbours;
  const style = roadReliefStyle(feature);
  const hasFans = relief && style !== RELIEF.none;
  const isOdd = hasFans && isOddTile(feature);
  const ribbon: Ribbon = {
    half: featureWidth(feature) / 2,
    style,
    code: surfaceCode(record, isOdd ? 0.5 : 0),
    hasFans,
  };
  const isCarriageway = style === RELIEF.pavedKerb || style === RELIEF.kerb;
  const parts = lines.map((mapped, i): RibbonPart => {
    const [line, stopped] = promenades && isCarriageway ? stopAtPromenades(record, mapped, promenades) : [mapped, 0];
    const isRing = hasFans && line.length > 3 && samePoint(line[0], line.at(-1));
    const others = line.map(point => (hasFans && cuts ? outerDirections(record, ribbon, cuts, point) : []));
    const segments = capSegments(mapped, ribbon.half, view);
    return {line, isRing, butt: (butt?.[i] ?? 0) | stopped, stopped, segments, others};
  });
  return remembered(prepared, keyOf(parts, hasFans, isOdd), () => ribbonMesh(feature, ribbon, parts));
}

function surfaceCode({feature, material}: SurfaceRecord, mark: number): number {
  return material + (isStonePaved(feature) || isAncientStone(feature) ? STONE_SURFACE_OFFSET : 0) + mark;
}

/** Neighbouring tiles both hold the ways along their border: the mark decides whose edge is drawn. */
const isOddTile = ({tile}: SurfaceFeature) =>
  Number.isInteger(tile?.x) && Number.isInteger(tile?.y) && ((tile?.x ?? 0) + (tile?.y ?? 0)) % 2 === 1;

const samePoint = (a: GroundPoint | undefined, b: GroundPoint | undefined) => a?.[0] === b?.[0] && a?.[1] === b?.[1];

// ── What was made before ─────────────────────────────────────────────────────────────────────────────────────────

function remembered(prepared: PreparedSurface, key: string, make: () => SurfaceMesh): SurfaceMesh {
  const {meshes} = prepared;
  const known = meshes.get(key);
  if (known) {
    meshes.delete(key);
    meshes.set(key, known);
    return known;
  }
  const mesh = make();
  meshes.set(key, mesh);
  for (const oldest of meshes.keys()) {
    if (meshes.size <= KEPT_MESHES) break;
    meshes.delete(oldest);
  }
  prepared.byteLength = prepared.pointBytes;
  prepared.retainedBytes = prepared.baseBytes;
  for (const [name, {vertices, edges}] of meshes) {
    const bytes = vertices.byteLength + (edges?.byteLength ?? 0);
    prepared.byteLength += bytes;
    prepared.retainedBytes += bytes + 2 * name.length + 384;
  }
  return mesh;
}

/** Everything that a ribbon's mesh takes from its view and its neighbours. */
function keyOf(parts: readonly RibbonPart[], hasFans: boolean, isOdd: boolean): string {
  const text = (name: string, write: (part: RibbonPart) => string | number, between = '|') =>
    `|${name}:${parts.map(write).join(between)}`;
  const direction = ([x, y]: GroundPoint) => `${Math.round(x * 1e6)},${Math.round(y * 1e6)}`;
  return [
    parts.map(({segments}) => segments.join(',')).join('|'),
    parts.some(({butt}) => butt) && text('butt', ({butt}) => butt, ','),
    parts.some(({stopped}) => stopped) &&
      text('stop', ({line, stopped}) => (stopped ? [line[0], line.at(-1)].map(at => at?.map(Math.fround)).join() : '')),
    parts.some(({isRing}) => isRing) && text('ring', ({isRing}) => Number(isRing), ','),
    isOdd && '|odd',
    hasFans && '|fans',
    parts.some(({others}) => others.some(list => list.length)) &&
      text('cuts', ({others}) => others.map(list => list.map(direction).join(';')).join('/'), '#'),
  ]
    .filter(Boolean)
    .join('');
}

// ── Areas ────────────────────────────────────────────────────────────────────────────────────────────────────────

function areaMesh({coordinates}: PreparedSurface, code: number): SurfaceMesh {
  const vertices: number[] = [];
  for (const polygon of coordinates) {
    const rings = polygon.map(ring => (ring.length > 1 && samePoint(ring[0], ring.at(-1)) ? ring.slice(0, -1) : ring));
    if (rings.some(ring => ring.length < 3)) continue;
    const points = rings.flat();
    const holes: number[] = [];
    for (let i = 1, start = 0; i < rings.length; i++) {
      start += rings[i - 1]?.length ?? 0;
      holes.push(start);
    }
    for (const corner of earcut(points.flat(), holes, 2)) {
      const [x, y] = points[corner] as GroundPoint;
      vertices.push(x, y, HEIGHT.area, code);
    }
  }
  return {vertices: new Float32Array(vertices), edges: null, road: false, carriageway: false, waterway: false};
}

// ── Ribbons ──────────────────────────────────────────────────────────────────────────────────────────────────────

interface Ribbon {
  readonly half: number;
  readonly style: number;
  readonly code: number;
  readonly hasFans: boolean;
}

interface RibbonPart {
  readonly line: GroundLine;
  /** Its first and last point are one join. */
  readonly isRing: boolean;
  readonly butt: number;
  /** Ends that were moved back. */
  readonly stopped: number;
  /** Of the whole circle at each point. */
  readonly segments: readonly number[];
  /** Directions of the ribbons that take over at each point. */
  readonly others: readonly (readonly GroundPoint[])[];
}

function capSegments(line: GroundLine, half: number, {origin, lod}: MeshView): number[] {
  const latitude = fromLocalMetres(line[0] ?? origin)[1];
  if (lod && Number.isFinite(lod.zoom)) {
    const segments = worldSurfaceCapSegments(half, latitude, lod.zoom);
    return line.map(() => segments);
  }
  const enough = worldSurfaceCapSegments(half, latitude, 20);
  return line.map(([x, y]) => {
    const distance = Math.hypot(x - origin[0], y - origin[1]);
    return Math.min(enough, distance <= 250 ? 24 : distance <= 650 ? 16 : 8);
  });
}

/** Where a ribbon of the same kind goes on that is at least as wide, this one's round end has no part. */
function outerDirections(record: SurfaceRecord, {half, style}: Ribbon, cuts: NodeCuts, at: GroundPoint): GroundPoint[] {
  const isWalkway = style === RELIEF.walkway;
  return cutsAt(cuts, at)
    .filter(cut => cut.record !== record && cut.isWalkway === isWalkway)
    .filter(cut => cut.half >= half - 1e-9 && cut.length >= half)
    .map(({dx, dy, length}): GroundPoint => [dx / length, dy / length]);
}

function ribbonMesh({layer}: SurfaceFeature, ribbon: Ribbon, parts: readonly RibbonPart[]): SurfaceMesh {
  const {half, style, code} = ribbon;
  const vertices: number[] = [];
  const edges: number[] = [];
  const rim = half + ROAD_RELIEF_SCALE * style;
  const put = (x: number, y: number, edgeX: number, edgeY: number, side: number, edgeCode: number) => {
    vertices.push(x, y, HEIGHT.line, code);
    if (style) edges.push(edgeX, edgeY, side, edgeCode);
  };

  const quad = (a: GroundPoint, b: GroundPoint) => {
    const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
    const length = Math.hypot(dx, dy);
    if (length < 0.01) return;
    const [nx, ny] = [-dy / length, dx / length];
    const corner = ([x, y]: GroundPoint, side: number) =>
      put(x + nx * half * side, y + ny * half * side, nx, ny, side, rim);
    corner(a, 1);
    corner(a, -1);
    corner(b, -1);
    corner(a, 1);
    corner(b, -1);
    corner(b, 1);
  };

  const fan = (
    at: GroundPoint,
    segments: number,
    neighbours: readonly GroundPoint[],
    others: readonly GroundPoint[],
  ) => {
    const circle = unitCircle(segments);
    const ends = ribbon.hasFans
      ? [...neighbours, ...others.map(([x, y]): GroundPoint => [x * half, y * half])].filter(
          ([x, y]) => x * x + y * y >= half * half - 1e-9,
        )
      : [];
    for (let i = 0; i < segments; i++) {
      let wedge: readonly [GroundPoint, GroundPoint] | null = [circle[i] as GroundPoint, circle[i + 1] as GroundPoint];
      if (neighbours.some(towards => segmentCoversWedge(towards, half, wedge as [GroundPoint, GroundPoint]))) continue;
      for (const end of ends) wedge = wedge && behindEnd(wedge, end);
      if (!wedge) continue;
      put(at[0], at[1], 0, 0, 1, rim + ROAD_RELIEF_CAP);
      for (const [x, y] of wedge) put(at[0] + x * half, at[1] + y * half, x, y, 1, rim + ROAD_RELIEF_CAP);
    }
  };

  for (const {line, isRing, butt, segments, others} of parts) {
    for (let i = 1; i < line.length; i++) quad(line[i - 1] as GroundPoint, line[i] as GroundPoint);
    const last = line.length - 1;
    for (const [i, at] of line.entries()) {
      if (isRing && i === last) break;
      if ((i === 0 && butt & FIRST) || (i === last && butt & LAST)) continue;
      const before = isRing && i === 0 ? line[last - 1] : line[i - 1];
      const neighbours = [before, line[i + 1]].map(
        (point): GroundPoint => (point ? [point[0] - at[0], point[1] - at[1]] : [0, 0]),
      );
      fan(at, segments[i] ?? 8, neighbours, others[i] ?? []);
    }
  }
  const waterway = layer.id === 'waterway';
  return {
    vertices: new Float32Array(vertices),
    edges: style ? new Float32Array(edges) : null,
    road: !waterway,
    carriageway: style === RELIEF.pavedKerb || style === RELIEF.kerb,
    waterway,
  };
}

const dot = (a: GroundPoint, b: GroundPoint) => a[0] * b[0] + a[1] * b[1];

/** The wedge lies within the straight piece that leads to the neighbouring point. */
function segmentCoversWedge(towards: GroundPoint, half: number, wedge: readonly GroundPoint[]): boolean {
  const square = dot(towards, towards);
  return (
    square >= 0.0001 &&
    wedge.every(rim => {
      const along = dot(rim, towards) * half;
      return along >= 0 && along <= square;
    })
  );
}

/** The part of a wedge that does not reach over the line on which a straight piece begins. */
function behindEnd(
  [a, b]: readonly [GroundPoint, GroundPoint],
  towards: GroundPoint,
): [GroundPoint, GroundPoint] | null {
  const [ta, tb] = [dot(a, towards), dot(b, towards)];
  if (ta <= 0 && tb <= 0) return [a, b];
  if (ta > 0 && tb > 0) return null;
  const t = ta / (ta - tb);
  const crossing: GroundPoint = [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
  return ta > 0 ? [crossing, b] : [a, crossing];
}
