import earcut from 'earcut';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import {
  type BuildingBody,
  type BuildingSide,
  boxOf,
  type GroundPoint,
  type Normal,
  type RoofDetail,
  type RoofDetailVertex,
  type ShoulderVertex,
  type Triangle,
} from './building-body.ts';
import {PASSENGER_BUILDING_CORNER_METRES, roundedBuildingRings} from './building-corners.ts';
import {type BuildingPart, standingHeights} from './building-parts.ts';
import {buildingRoofShoulders, keptShoulders, widenedShoulder} from './building-roof-shoulders.ts';
import {keptWalls} from './building-roof-walls.ts';
import {isCut, ownerTile, type TileSquare, tileSquare, toGrid} from './owner-tile.ts';

/**
 * Floats of a vertex: position (3, local metres), normal (3), height above the part's base, and what the roof's
 * surroundings leave of the ambient and of the key light. Three vertices are a triangle; their winding means nothing.
 */
export const BUILDING_MATERIAL_STRIDE = 9;

/** Facets up to this length belong to a rounded corner. */
const SMALL_FACET = Math.max(0.8, 1.6 * PASSENGER_BUILDING_CORNER_METRES); // m
/** Walls that meet at a sharper angle keep a hard edge between them. */
const HARD_CORNER = Math.cos((55 * Math.PI) / 180);
/** How far a roof reaches over its walls. */
const EAVES = 0.12; // m
const UP: Normal = [0, 0, 1];

export interface PreparedBuildingPart {
  /** Both cut to the owner tile. */
  walls: Float32Array<ArrayBuffer>;
  /** With its shoulders. */
  roof: Float32Array<ArrayBuffer>;
  materialClip: TileSquare | null;
  /** Whole, also where the mesh is cut. */
  building: BuildingBody;
  roofShoulderTriangles: number;
}

/** Null for what does not stand or has nothing within its own tile. */
export function prepareBuildingMaterial(
  {properties, geometry}: BuildingPart,
  detailed = true,
): PreparedBuildingPart | null {
  const heights = standingHeights(properties);
  if (!heights || geometry.type !== 'Polygon') return null;
  const {height, base} = heights;

  const {rings: positions, rounded} = roundedBuildingRings(geometry.coordinates, properties);
  const rings = positions.map(ring => ring.slice(0, -1).map(([lng = 0, lat = 0]) => toLocalMetres([lng, lat])));
  if (!rings.length || rings.some(ring => ring.length < 3 || !ring.flat().every(Number.isFinite))) return null;

  const sidesByRing = rings.map((ring, r) => {
    const cuts = positions[r]?.slice(1).map((to, i) => buildingTileCutEdge(positions[r]?.[i] ?? to, to, properties));
    return sidesOf(ring, r > 0, cuts ?? [], rounded);
  });
  const corners = triangulated(rings);
  const roof = trianglesOf(rings, corners);
  const eaves = trianglesOf(
    rings.map((ring, r) => eavesOf(ring, sidesByRing[r] ?? [])),
    corners,
  );
  const shoulders = detailed ? buildingRoofShoulders(rings, sidesByRing, roof) : [];

  const materialClip = buildingMaterialTileBounds(properties);
  const source = {height, base, rings, sidesByRing, eaves, shoulders};
  const mesh = {
    walls: clippedMaterialTriangles(wallMesh(source), materialClip),
    roof: clippedMaterialTriangles(roofMesh(source), materialClip),
  };
  if (!mesh.walls.length && !mesh.roof.length) return null;
  const building: BuildingBody = {
    height,
    base,
    walls: keptWalls(rings, sidesByRing),
    roofTriangles: detailed ? roof : [],
    shoulders: keptShoulders(shoulders),
    bounds: boxOf(rings[0] ?? []),
  };
  return {...mesh, materialClip, building, roofShoulderTriangles: shoulders.length};
}

/**
 * The roof's own outline. Neighbours round their common wall each to the grid, and between their roofs the wall would
 * show through as a dotted line.
 */
function eavesOf(ring: readonly GroundPoint[], sides: readonly BuildingSide[]): GroundPoint[] {
  return ring.map((point, i): GroundPoint => {
    const normals = [sides.at(i - 1), sides[i]].flatMap(side => side?.normal ?? []);
    const [ax = 0, ay = 0, , bx = ax, by = ay] = normals;
    const reach = EAVES / Math.max(0.5, 1 + ax * bx + ay * by); // along both normals together
    return [point[0] + (ax + bx) * reach, point[1] + (ay + by) * reach];
  });
}

/** The corners of the roof's triangles, as places among the points of all rings. */
function triangulated(rings: readonly (readonly GroundPoint[])[]): number[] {
  const holes: number[] = [];
  let start = 0;
  for (const ring of rings) {
    if (start > 0) holes.push(start);
    start += ring.length;
  }
  return earcut(rings.flat(2), holes);
}

function trianglesOf(rings: readonly (readonly GroundPoint[])[], corners: readonly number[]): Triangle[] {
  const points = rings.flat();
  const placed = corners.map(index => points[index] ?? [0, 0]) as GroundPoint[];
  return Array.from({length: placed.length / 3}, (_, i) => placed.slice(3 * i, 3 * i + 3) as unknown as Triangle);
}

function sidesOf(
  ring: readonly GroundPoint[],
  isHole: boolean,
  cuts: readonly boolean[],
  rounded: boolean,
): BuildingSide[] {
  let area = 0;
  for (const [i, [ax, ay]] of ring.entries()) {
    const [bx, by] = ring[(i + 1) % ring.length] ?? [0, 0];
    area += ax * by - bx * ay;
  }
  const outwards = area > 0 === isHole ? -1 : 1;

  const sides = ring.map(([ax, ay], i): BuildingSide => {
    const [bx, by] = ring[(i + 1) % ring.length] ?? [ax, ay];
    const [dx, dy] = [bx - ax, by - ay];
    const length = Math.hypot(dx, dy);
    const normal = length > 0.01 ? ([(outwards * dy) / length, (outwards * -dx) / length, 0] as const) : null;
    return {length, normal, cut: cuts[i] ?? false, startNormal: normal, endNormal: normal};
  });
  if (!rounded) return sides;
  return sides.map((side, i) => ({
    ...side,
    startNormal: shadingNormal(side, sides.at(i - 1)),
    endNormal: shadingNormal(side, sides[(i + 1) % sides.length]),
  }));
}

function shadingNormal({normal: own, length, cut}: BuildingSide, neighbour?: BuildingSide): Normal | null {
  const other = neighbour?.normal;
  if (!own || !other || length > SMALL_FACET || cut || neighbour.cut) return own;
  if (own[0] * other[0] + own[1] * other[1] < HARD_CORNER) return own;
  if (neighbour.length > SMALL_FACET) return other;

  const [x, y] = [own[0] + other[0], own[1] + other[1]];
  const sum = Math.hypot(x, y);
  return sum > 0.01 ? [x / sum, y / sum, 0] : own;
}

/** The tile cut the building along this edge: neither the renderer nor the coat draws a wall there. */
export function buildingTileCutEdge(
  a: readonly number[],
  b: readonly number[],
  properties: BuildingPart['properties'],
): boolean {
  const tile = ownerTile(properties);
  return tile !== null && isCut(tile, toGrid(tile, [...a]), toGrid(tile, [...b]));
}

/** Null for parts that belong to no tile; they are never cut. */
export function buildingMaterialTileBounds(properties: BuildingPart['properties']): TileSquare | null {
  const tile = ownerTile(properties);
  return tile && tileSquare(tile);
}

type Vertex = Pick<RoofDetailVertex, 'point' | 'normal'> & Partial<RoofDetailVertex>;

/** Writes a part's triangles one after another. */
function triangleWriter(count: number, base: number) {
  const vertices = new Float32Array(count * 3 * BUILDING_MATERIAL_STRIDE);
  let at = 0;
  const put = ({point, normal, occlusion = 1, keyVisibility = 1}: Vertex, z: number) => {
    vertices[at++] = point[0];
    vertices[at++] = point[1];
    vertices[at++] = z;
    vertices[at++] = normal[0];
    vertices[at++] = normal[1];
    vertices[at++] = normal[2];
    vertices[at++] = z - base;
    vertices[at++] = occlusion;
    vertices[at++] = keyVisibility;
  };
  return {vertices, put};
}

interface MeshSource {
  height: number;
  base: number;
  rings: readonly (readonly GroundPoint[])[];
  sidesByRing: readonly (readonly BuildingSide[])[];
  eaves: readonly Triangle[];
  shoulders: readonly RoofDetail<ShoulderVertex>[];
}

function wallMesh({height, base, rings, sidesByRing}: MeshSource) {
  const walls = rings.flatMap((ring, r) =>
    (sidesByRing[r] ?? []).flatMap(({startNormal, endNormal, cut}, i) => {
      const [a, b] = [ring[i], ring[(i + 1) % ring.length]];
      if (!a || !b || cut || !startNormal || !endNormal) return [];
      return [{from: {point: a, normal: startNormal}, to: {point: b, normal: endNormal}}];
    }),
  );
  const {vertices, put} = triangleWriter(2 * walls.length, base);
  for (const {from, to} of walls) {
    put(from, base);
    put(to, base);
    put(from, height);
    put(from, height);
    put(to, base);
    put(to, height);
  }
  return vertices;
}

function roofMesh({height, base, eaves, shoulders}: MeshSource) {
  const {vertices, put} = triangleWriter(eaves.length + shoulders.length, base);
  for (const triangle of eaves) for (const point of triangle) put({point, normal: UP}, height);
  for (const triangle of shoulders) for (const vertex of triangle) put(widenedShoulder(vertex, EAVES), height);
  return vertices;
}

/** Overlays lie on the plane of their roof. */
export function roofDetailMesh(
  triangles: readonly RoofDetail[],
  {building, materialClip}: PreparedBuildingPart,
): Float32Array<ArrayBuffer> {
  const {vertices, put} = triangleWriter(triangles.length, building.base);
  for (const triangle of triangles) {
    for (const vertex of triangle) put({...vertex, ...widenedShoulder(vertex, EAVES)}, building.height);
  }
  return clippedMaterialTriangles(vertices, materialClip);
}

/** What of the triangles lies within the tile, so that copies of one building meet without overlapping. */
export function clippedMaterialTriangles(
  vertices: Float32Array<ArrayBuffer>,
  square: TileSquare | null,
): Float32Array<ArrayBuffer> {
  if (!square || isWithin(vertices, square)) return vertices;

  const clipped: number[] = [];
  for (let at = 0; at < vertices.length; at += 3 * BUILDING_MATERIAL_STRIDE) {
    const triangle = vertices.subarray(at, at + 3 * BUILDING_MATERIAL_STRIDE);
    if (isWithin(triangle, square)) {
      clipped.push(...triangle);
      continue;
    }
    let polygon: MeshVertex[] = [0, 1, 2].map(i =>
      Array.from(triangle.subarray(i * BUILDING_MATERIAL_STRIDE, (i + 1) * BUILDING_MATERIAL_STRIDE)),
    );
    polygon = clippedAt(polygon, 0, square.west, 1);
    polygon = clippedAt(polygon, 0, square.east, -1);
    polygon = clippedAt(polygon, 1, square.north, 1);
    polygon = clippedAt(polygon, 1, square.south, -1);
    const [first = [], ...others] = polygon;
    for (const [i, vertex] of others.entries()) if (i > 0) clipped.push(...first, ...(others[i - 1] ?? []), ...vertex);
  }
  return new Float32Array(clipped);
}

function isWithin(vertices: Float32Array, {west, east, north, south}: TileSquare): boolean {
  for (let at = 0; at < vertices.length; at += BUILDING_MATERIAL_STRIDE) {
    const x = vertices[at] ?? 0;
    const y = vertices[at + 1] ?? 0;
    if (x < west || x > east || y < north || y > south) return false;
  }
  return true;
}

type MeshVertex = number[];

/** Keeps what lies on one side of a line across the axis: above the edge, or below it for `keeps` -1. */
function clippedAt(polygon: readonly MeshVertex[], axis: 0 | 1, edge: number, keeps: 1 | -1): MeshVertex[] {
  const place = (vertex: MeshVertex) => vertex[axis] ?? 0;
  const isInside = (vertex: MeshVertex) => (place(vertex) - edge) * keeps >= 0;
  return polygon.flatMap((vertex, i) => {
    const previous = polygon.at(i - 1) ?? vertex;
    const kept = isInside(vertex) ? [vertex] : [];
    if (isInside(previous) === isInside(vertex)) return kept;

    // Always reckoned from the same end: both tiles that share the edge, and both triangles at it, get one point.
    const [low, high] = place(previous) < place(vertex) ? [previous, vertex] : [vertex, previous];
    const share = (edge - place(low)) / (place(high) - place(low));
    const crossing = low.map((value, component) => value + ((high[component] ?? 0) - value) * share);
    crossing[axis] = edge;
    return [crossing, ...kept];
  });
}
