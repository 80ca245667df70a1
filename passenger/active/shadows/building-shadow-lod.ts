import {PASSENGER_CITY_MESH_DETAIL_ZOOM} from '../appearance/scene-detail.ts';

/** How much a view spends on its shadows. Which buildings are drawn never depends on it. */
export interface ShadowLod {
  readonly key: 'detail' | 'neighborhood' | 'overview';
  /** The most buildings that cast a shadow in one view. */
  readonly maxPolygons: number;
  /** Of the round feather at each corner. */
  readonly cornerSegments: number;
  /** The longest side of the mask, texels. */
  readonly textureLimit: number;
  /** From a move of the camera to the next choice of buildings. */
  readonly refreshMs: number;
  /** The camera counts as still within so many pixels. */
  readonly viewCellPixels: number;
}

const DETAIL: ShadowLod = Object.freeze({
  key: 'detail',
  maxPolygons: 800,
  cornerSegments: 12,
  textureLimit: 2048,
  refreshMs: 140,
  viewCellPixels: 8,
});

const NEIGHBORHOOD: ShadowLod = Object.freeze({
  key: 'neighborhood',
  maxPolygons: 400,
  cornerSegments: 6,
  textureLimit: 1280,
  refreshMs: 180,
  viewCellPixels: 16,
});

const OVERVIEW: ShadowLod = Object.freeze({
  key: 'overview',
  maxPolygons: 180,
  cornerSegments: 4,
  textureLimit: 896,
  refreshMs: 220,
  viewCellPixels: 24,
});

export const SHADOW_LODS: readonly ShadowLod[] = [DETAIL, NEIGHBORHOOD, OVERVIEW];

export function passengerBuildingShadowLod(zoom = 18): ShadowLod {
  if (!Number.isFinite(zoom) || zoom >= PASSENGER_CITY_MESH_DETAIL_ZOOM) return DETAIL;
  return zoom >= 16.5 ? NEIGHBORHOOD : OVERVIEW;
}
