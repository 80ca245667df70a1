import type {LngLat} from '../types.ts';

/*
 * The one flat frame of everything that the map's own layers build: metres from a point in the city, x east, y SOUTH,
 * z up. So close to the city positions fit into 32-bit floats to a few millimetres, and each layer draws with one
 * matrix. A unit is a metre along the origin's parallel; heights are true metres.
 */

export const BUILDING_MATERIAL_ORIGIN: Readonly<LngLat> = Object.freeze<LngLat>([24.75, 42.14]);

/** The origin in normalised Web Mercator. */
export const BUILDING_MATERIAL_WORLD: Readonly<LngLat> = Object.freeze(mercator(BUILDING_MATERIAL_ORIGIN));

export const EQUATOR_METRES = 40_075_016.686;

/** Normalised Web Mercator units in a metre of the frame. */
export const BUILDING_MATERIAL_UNITS = 1 / (EQUATOR_METRES * Math.cos((BUILDING_MATERIAL_ORIGIN[1] * Math.PI) / 180));

/** 0 to 1 over the world; y grows towards the south. */
export function mercator([lng, lat]: Readonly<LngLat>): [x: number, y: number] {
  const phi = (lat * Math.PI) / 180;
  return [(lng + 180) / 360, (1 - Math.log(Math.tan(phi) + 1 / Math.cos(phi)) / Math.PI) / 2];
}

export function toLocalMetres(position: Readonly<LngLat>): [x: number, y: number] {
  const [x, y] = mercator(position);
  return [
    (x - BUILDING_MATERIAL_WORLD[0]) / BUILDING_MATERIAL_UNITS,
    (y - BUILDING_MATERIAL_WORLD[1]) / BUILDING_MATERIAL_UNITS,
  ];
}

export function fromLocalMetres([x, y]: readonly [x: number, y: number]): LngLat {
  const worldX = BUILDING_MATERIAL_WORLD[0] + x * BUILDING_MATERIAL_UNITS;
  const worldY = BUILDING_MATERIAL_WORLD[1] + y * BUILDING_MATERIAL_UNITS;
  return [360 * worldX - 180, (Math.atan(Math.sinh(Math.PI * (1 - 2 * worldY))) * 180) / Math.PI];
}

/** Metres of ground in a CSS pixel of the renderer's world; 0 where there is no answer. */
export function gradeRouteMetresPerPixel(zoom: number, latitude: number): number {
  if (!Number.isFinite(zoom) || !(Math.abs(latitude) < 85)) return 0;
  return (EQUATOR_METRES * Math.cos((latitude * Math.PI) / 180)) / (512 * 2 ** zoom);
}
