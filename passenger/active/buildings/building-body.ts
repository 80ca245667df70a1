/*
 * A building part as a solid in local metres (x east, y south, z up): what its own mesh and the light on its neighbours'
 * roofs are made from.
 */

export type GroundPoint = readonly [x: number, y: number];
export type Normal = readonly [x: number, y: number, z: number];
export type Triangle = readonly [GroundPoint, GroundPoint, GroundPoint];

/** `south` is the least y and `north` the greatest, although y grows to the south. */
export interface BodyBox {
  west: number;
  east: number;
  south: number;
  north: number;
}

/** One edge of a ring. */
export interface BuildingSide {
  length: number;
  /** Out of the solid; null where the edge is too short to have one. */
  normal: Normal | null;
  /** No wall: here the tile cut the building. */
  cut: boolean;
  /** What the wall is lit with at its ends, so that the facets of a rounded corner shade as one curve. */
  startNormal: Normal | null;
  endNormal: Normal | null;
}

/** Thousands are kept at a time, so what is many in them are plain numbers. */
export interface BuildingBody {
  /** Metres above the ground. */
  height: number;
  base: number;
  /** The two ends of each wall, x and y, in such order that the outside lies towards (dy, -dx). */
  walls: Float64Array;
  /** These and the shoulders are empty for a part without roof detail. */
  roofTriangles: readonly Triangle[];
  /** Place (x, y) and normal of each corner of each triangle. */
  shoulders: Float64Array;
  /** Of the outer ring. */
  bounds: BodyBox;
}

/** Lies on the plane of its roof. */
export interface ShoulderVertex {
  point: GroundPoint;
  normal: Normal;
}

export interface RoofDetailVertex extends ShoulderVertex {
  /** What is left of the ambient light beside a higher wall, 1 in the open. */
  occlusion: number;
  /** What is left of the key light in the shadow of a higher part, 1 in the open. */
  keyVisibility: number;
}

export type RoofDetail<Vertex = RoofDetailVertex> = readonly [Vertex, Vertex, Vertex];

export function boxOf(points: readonly GroundPoint[]): BodyBox {
  const box = {west: Infinity, east: -Infinity, south: Infinity, north: -Infinity};
  for (const [x, y] of points) {
    if (x < box.west) box.west = x;
    if (x > box.east) box.east = x;
    if (y < box.south) box.south = y;
    if (y > box.north) box.north = y;
  }
  return box;
}

export function boxesMeet(a: BodyBox, b: BodyBox, margin = 0): boolean {
  return (
    a.west <= b.east + margin && a.east >= b.west - margin && a.south <= b.north + margin && a.north >= b.south - margin
  );
}

/** Twice the signed area of the triangle. */
export function cross(a: GroundPoint, b: GroundPoint, c: GroundPoint): number {
  return (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
}
