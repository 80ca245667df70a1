import {BUILDING_MATERIAL_UNITS, toLocalMetres} from '../layer/local-metre-frame.ts';
import {passengerBuildingShadowLod} from './building-shadow-lod.ts';

/*
 * Where the mask of the shadows lies on the ground. Its texels have a fixed place in the city and only a few sizes, so
 * the edge of a shadow looks the same however the camera moves.
 */

/** Metres of the local frame; `top` is the northern edge and the smaller one. */
export interface GroundRectangle {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** The mask fades out inside its edges, over `feather` metres. */
export interface ShadowMaskBounds extends GroundRectangle {
  feather: number;
}

export interface ShadowAtlasLattice {
  bounds: GroundRectangle;
  size: [columns: number, rows: number];
  /** Metres. */
  texel: number;
}

export interface GeographicRectangle {
  west: number;
  east: number;
  south: number;
  north: number;
}

export const PASSENGER_GROUND_SHADOW_TEXTURE_LIMIT = 2048;
export const PASSENGER_SHADOW_TEXEL_BASE = 0.18; // metres
export const PASSENGER_SHADOW_TEXEL_STEP = 2 ** 0.25;
const TEXEL_SIZES = 64;

export function maskCoverageBounds(coverage: GeographicRectangle | null | undefined): ShadowMaskBounds | null {
  if (!coverage) return null;
  const {west, east, south, north} = coverage;
  if (![west, east, south, north].every(Number.isFinite) || west >= east || south >= north) return null;
  const [left, top] = toLocalMetres([west, Math.min(85, north)]);
  const [right, bottom] = toLocalMetres([east, Math.max(-85, south)]);
  const feather = Math.min(24, 0.18 * (right - left), 0.18 * (bottom - top));
  return feather > 0 ? {left, top, right, bottom, feather} : null;
}

/** Ground without a caster in reach needs no texels. */
export function shadowAtlasBounds(
  mask: GroundRectangle | null,
  casters: GroundRectangle | null,
): GroundRectangle | null {
  if (!mask || !casters) return mask;
  const left = Math.max(mask.left, casters.left);
  const top = Math.max(mask.top, casters.top);
  const right = Math.min(mask.right, casters.right);
  const bottom = Math.min(mask.bottom, casters.bottom);
  return left < right && top < bottom ? {left, top, right, bottom} : null;
}

export function fitShadowAtlas(bounds: GroundRectangle, texel: number, limit: number): ShadowAtlasLattice | null {
  const left = Math.floor(bounds.left / texel) * texel;
  const top = Math.floor(bounds.top / texel) * texel;
  const columns = texelCount(bounds.right - left, texel);
  const rows = texelCount(bounds.bottom - top, texel);
  if (columns > limit || rows > limit) return null;
  return {
    bounds: {left, top, right: left + columns * texel, bottom: top + rows * texel},
    size: [columns, rows],
    texel,
  };
}

/** Rounding alone must not add a texel. */
function texelCount(metres: number, texel: number): number {
  return Math.max(1, Math.ceil(metres / texel - 1e-9));
}

/**
 * As fine as the view can show; null where the atlas would have to be coarser than that. Width and height are pixels
 * of the drawing buffer, `ratio` of them to a pixel of the layout.
 */
export function shadowAtlasLattice(
  bounds: GroundRectangle | null,
  width: number,
  height: number,
  zoom: number,
  ratio = 1,
): ShadowAtlasLattice | null {
  if (!bounds || !(width > 0) || !(height > 0)) return null;
  const across = bounds.right - bounds.left;
  const down = bounds.bottom - bounds.top;
  if (!(across > 0) || !(down > 0)) return null;

  const pixel = 1 / (BUILDING_MATERIAL_UNITS * 512 * 2 ** zoom * Math.max(1, ratio));
  const limit = Math.min(passengerBuildingShadowLod(zoom).textureLimit, 2 * Math.max(width, height));
  const required = Math.max(PASSENGER_SHADOW_TEXEL_BASE, pixel, across / limit, down / limit);
  if (required > Math.max(0.85, 1.55 * pixel)) return null;

  const steps = Math.log(required / PASSENGER_SHADOW_TEXEL_BASE) / Math.log(PASSENGER_SHADOW_TEXEL_STEP);
  for (let step = Math.max(0, Math.ceil(steps - 1e-9)); step < TEXEL_SIZES; step++) {
    const lattice = fitShadowAtlas(bounds, PASSENGER_SHADOW_TEXEL_BASE * 2 ** (step / 4), limit);
    if (lattice) return lattice;
  }
  return null;
}

/** Of a mask in the shape of the screen. */
export function buildingShadowMaskSize(
  width: number,
  height: number,
  zoom = 18,
): [columns: number, rows: number] | null {
  if (!(width > 0 && width < Infinity && height > 0 && height < Infinity)) return null;
  const scale = Math.min(1, passengerBuildingShadowLod(zoom).textureLimit / Math.max(width, height));
  return [Math.max(1, Math.floor(width * scale)), Math.max(1, Math.floor(height * scale))];
}
