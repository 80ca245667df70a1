/*
 * Builds sample shadow casters: square GeoJSON footprints laid out in local metres, with sides of
 * 10 and a render height of 10 unless told otherwise.
 */
import type {Position} from 'geojson';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import type {ShadowCaster} from './building-shadow-casters.ts';

/** Closed, in degrees, from metres east and south of the local frame's origin. */
export function ring(...corners: [x: number, y: number][]): Position[] {
  const positions = corners.map(corner => fromLocalMetres(corner));
  // GeoJSON closes a ring by repeating its first position; the slice adds nothing when there are
  // no corners.
  return [...positions, ...positions.slice(0, 1)];
}

export function square(x: number, y: number, side = 10): Position[] {
  return ring([x, y], [x + side, y], [x + side, y + side], [x, y + side]);
}

export function house(
  x: number,
  y: number,
  {side = 10, ...properties}: {side?: number; [property: string]: unknown} = {},
): ShadowCaster {
  return {
    type: 'Feature',
    properties: {render_height: 10, ...properties},
    geometry: {type: 'Polygon', coordinates: [square(x, y, side)]},
  };
}
