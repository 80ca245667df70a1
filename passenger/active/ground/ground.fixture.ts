/*
 * Builds small map features from metres around the local frame's origin, and measures triangle
 * meshes in metres. Shapes go out as longitude and latitude, while the measuring half reads plain
 * vertex floats, three corners in a row for each triangle. Properties that a caller passes are
 * spread after the defaults and win over them.
 */
import type {Geometry} from 'geojson';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import type {LngLat} from '../types.ts';
import type {SurfaceFeature} from './surface-features.ts';
import {VERTEX} from './surface-mesh.ts';

type Metres = readonly [x: number, y: number];

/** Metres east and south of the frame's origin. */
export const places = (...points: Metres[]): LngLat[] => points.map(point => fromLocalMetres(point));

/** The same metres again, as positions are exact only to parts of a micrometre. */
export const CENTRE = fromLocalMetres([0, 0]);

export function surface(layer: string, geometry: Geometry, properties = {}, more = {}): SurfaceFeature {
  return {type: 'Feature', layer: {id: layer}, geometry, properties, ...more};
}

export const road = (points: Metres[], properties = {}, more = {}, layer = 'roads') =>
  surface(
    layer,
    {type: 'LineString', coordinates: places(...points)},
    {class: 'minor', width_m: 6, ...properties},
    more,
  );

/**
 * A `half` of 5 outlines 100 square metres, and a `hole` of 2 takes 16 of them out again.
 */
export const square = (layer: string, half: number, properties = {}, hole = 0) => {
  const ring = (size: number) => places([-size, -size], [size, -size], [size, size], [-size, size], [-size, -size]);
  return surface(layer, {type: 'Polygon', coordinates: [ring(half), ...(hole ? [ring(hole)] : [])]}, properties);
};

type Corner = readonly [x: number, y: number];

function* triangles(vertices: Float32Array): Generator<[Corner, Corner, Corner]> {
  for (let at = 0; at < vertices.length; at += 3 * VERTEX) {
    const corner = (i: number): Corner => [vertices[at + i * VERTEX] ?? 0, vertices[at + i * VERTEX + 1] ?? 0];
    yield [corner(0), corner(1), corner(2)];
  }
}

/**
 * Twice the signed area: (0, 0), (4, 0), (0, 3) gives 12, and the reverse order -12.
 */
const turn = ([ax, ay]: Corner, [bx, by]: Corner, [cx, cy]: Corner) => (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);

/** Square metres of all triangles together; what overlaps counts twice. */
export function paved(vertices: Float32Array): number {
  let sum = 0;
  for (const triangle of triangles(vertices)) sum += Math.abs(turn(...triangle)) / 2;
  return sum;
}

/** How many triangles lie over a place. */
export function depthAt(vertices: Float32Array, place: Corner): number {
  let count = 0;
  for (const [a, b, c] of triangles(vertices)) {
    // Either winding counts, but the signs must be strict: a place exactly on an edge belongs to
    // no triangle, so probe beside shared edges. Triangles without area never count.
    const sides = [turn(a, b, place), turn(b, c, place), turn(c, a, place)];
    if (sides.every(side => side > 0) || sides.every(side => side < 0)) count++;
  }
  return count;
}
