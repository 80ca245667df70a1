import {
  buildingShadowMaskSize,
  fitShadowAtlas,
  type GeographicRectangle,
  type GroundRectangle,
  maskCoverageBounds,
  PASSENGER_GROUND_SHADOW_TEXTURE_LIMIT,
  type ShadowAtlasLattice,
  type ShadowMaskBounds,
  shadowAtlasBounds,
  shadowAtlasLattice,
} from './shadow-atlas.ts';

export interface MaskView {
  /** Pixels of the drawing buffer. */
  width: number;
  height: number;
  /** Of them to a pixel of the layout. */
  ratio: number;
  zoom: number;
  moving: boolean;
  /** The ground is flat and seen as a plane. */
  onPlane: boolean;
}

/**
 * Decides where the mask lies: on the ground wherever it fits, else over the screen. While the camera moves, its texels
 * keep their size, so that no shadow changes its edge under the passenger's hand.
 */
export class ShadowMaskPlacement {
  /** Null over the screen. */
  lattice: ShadowAtlasLattice | null = null;
  /** Of the mask, in texels; null before the first one. */
  size: readonly [columns: number, rows: number] | null = null;
  /** Where the mask fades out. */
  bounds: ShadowMaskBounds | null = null;
  #coverage: GeographicRectangle | null = null;
  #casters: GeographicRectangle | null = null;
  #source: GroundRectangle | null = null;
  #viewport = {width: 0, height: 0};

  /** True when other ground, or other casters, are to be shown than before. */
  cover(coverage: GeographicRectangle | null, casters: GeographicRectangle | null): boolean {
    if (coverage === this.#coverage && casters === this.#casters) return false;
    this.#coverage = coverage;
    this.#casters = casters;
    this.bounds = maskCoverageBounds(coverage);
    this.#source = shadowAtlasBounds(this.bounds, maskCoverageBounds(casters));
    return true;
  }

  /** True when the mask has another place than before; null when there is none for it. */
  place(view: MaskView): boolean | null {
    const {width, height, zoom, moving, onPlane} = view;
    const held = this.size !== null && moving && width === this.#viewport.width && height === this.#viewport.height;
    this.#viewport = {width, height};

    const source = onPlane ? this.#source : null;
    const lattice = held
      ? this.#heldLattice(source, view)
      : shadowAtlasLattice(source, width, height, zoom, view.ratio);
    const screen = held && !this.lattice ? this.size : buildingShadowMaskSize(width, height, zoom);
    const size = lattice?.size ?? screen;
    if (!size) return null;

    const moved = !isSame(lattice, this.lattice);
    this.lattice = lattice;
    this.size = size;
    return moved;
  }

  #heldLattice(source: GroundRectangle | null, {width, height}: MaskView): ShadowAtlasLattice | null {
    if (!source || !this.lattice) return null;
    if (contains(this.lattice.bounds, source)) return this.lattice;
    const limit = Math.min(PASSENGER_GROUND_SHADOW_TEXTURE_LIMIT, 2 * Math.max(width, height));
    return fitShadowAtlas(source, this.lattice.texel, limit);
  }
}

function contains(outer: GroundRectangle, inner: GroundRectangle): boolean {
  return (
    outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right && outer.bottom >= inner.bottom
  );
}

function isSame(a: ShadowAtlasLattice | null, b: ShadowAtlasLattice | null): boolean {
  if (!a || !b) return a === b;
  return (
    a.texel === b.texel &&
    a.bounds.left === b.bounds.left &&
    a.bounds.top === b.bounds.top &&
    a.size[0] === b.size[0] &&
    a.size[1] === b.size[1]
  );
}
