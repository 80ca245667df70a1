/*
 * Checks how ground is given to the shadow mask: the fade at its edges, the snapping of texels,
 * the choice of their size and the size of a mask over the screen. The functions are called with
 * plain numbers. The last two tests drive a `ShadowMaskPlacement`, with `cover` before `place`,
 * and then read its `lattice` and `size`.
 */
import {expect, test} from 'vitest';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import {
  buildingShadowMaskSize,
  fitShadowAtlas,
  type GeographicRectangle,
  maskCoverageBounds,
  shadowAtlasLattice,
} from './shadow-atlas.ts';
import {type MaskView, ShadowMaskPlacement} from './shadow-mask-placement.ts';

/**
 * Local metres grow southwards, so `top + height` gives the southern edge.
 */
function ground(left: number, top: number, width: number, height: number): GeographicRectangle {
  const [west, north] = fromLocalMetres([left, top]);
  const [east, south] = fromLocalMetres([left + width, top + height]);
  return {west, north, east, south};
}

test('the mask fades out over a part of its ground, 24 m at most', () => {
  // 0.18 of the shorter side, 50 m, is 9 m; for 800 m it would be 144 m, so the cap of 24 m holds.
  expect(maskCoverageBounds(ground(0, 0, 100, 50))?.feather).toBeCloseTo(9, 3);
  expect(maskCoverageBounds(ground(0, 0, 1000, 800))?.feather).toBe(24);
  expect(maskCoverageBounds({west: 1, east: 1, south: 0, north: 1})).toBeNull();
});

test('texels keep their place in the city whatever ground is asked for', () => {
  // `left` snaps down to 5 texels, 0.9, and `top` to 11, 1.98. From there 9.1 m need 51 texels and
  // 3.02 m need 17.
  const lattice = fitShadowAtlas({left: 1, top: 2, right: 10, bottom: 5}, 0.18, 2048);
  expect(lattice?.size).toEqual([51, 17]);
  expect(lattice?.bounds.left).toBeCloseTo(0.9);
  expect(lattice?.bounds.bottom).toBeCloseTo(5.04);
});

test('the atlas is as fine as the view can show, or there is none', () => {
  // The limit is 2 × 1000 texels, so 0.25 m is needed; the next size up is 0.18 × 2^(2/4), about
  // 0.2546.
  const lattice = shadowAtlasLattice({left: 0, top: 0, right: 500, bottom: 300}, 1000, 800, 18);
  expect(lattice?.texel).toBeCloseTo(0.25456, 5);
  expect(lattice?.size).toEqual([1965, 1179]);
  // 1500 m over the 1280 texels of zoom 17 would take about 1.17 m each, too coarse.
  expect(shadowAtlasLattice({left: 0, top: 0, right: 1500, bottom: 900}, 1000, 800, 17)).toBeNull();
});

test.each([
  [18, [946, 2048]],
  [17, [591, 1280]],
  [16, [414, 896]],
])('a mask over the screen has at zoom %d no more texels than its level allows', (zoom, size) => {
  // At zoom 18 the scale is 2048 / 2532; 1170 times that is 946.35, rounded down.
  expect(buildingShadowMaskSize(1170, 2532, zoom)).toEqual(size);
});

const VIEW: MaskView = {width: 1000, height: 800, ratio: 1, zoom: 18, moving: false, onPlane: true};

test('texels do not change under the hand, and are chosen afresh when it rests', () => {
  const placement = new ShadowMaskPlacement();
  const casters = ground(0, 0, 500, 300);
  placement.cover(ground(-50, -50, 600, 400), casters);
  expect(placement.place(VIEW)).toBe(true);
  const texel = placement.lattice?.texel ?? 0;

  expect(placement.place({...VIEW, moving: true, zoom: 17})).toBe(false);
  placement.cover(ground(-50, -50, 600, 400), ground(100, 100, 200, 100)); // has room where the mask lies
  expect(placement.place({...VIEW, moving: true, zoom: 17})).toBe(false);
  // These casters reach 520 m, past the 500 m the mask was laid for, so it moves but keeps its
  // texel.
  placement.cover(ground(-50, -50, 600, 400), ground(40, 0, 480, 300));
  expect(placement.place({...VIEW, moving: true, zoom: 17})).toBe(true);
  expect(placement.lattice?.texel).toBe(texel);

  placement.cover(ground(-50, -50, 2600, 400), ground(0, 0, 2500, 300)); // more than fits: over the screen for now
  expect(placement.place({...VIEW, moving: true, zoom: 17})).toBe(true);
  expect(placement.lattice).toBeNull();
  expect(placement.size).toEqual([1000, 800]);
  expect(placement.place({...VIEW, moving: true, zoom: 16})).toBe(false);
  expect(placement.size).toEqual([1000, 800]);
  // At rest the level of zoom 16 counts again: 800 × 896 / 1000 is 716.8, cut to 716.
  placement.place({...VIEW, zoom: 16});
  expect(placement.size).toEqual([896, 716]);
});

test('hilly ground gets its mask over the screen', () => {
  const placement = new ShadowMaskPlacement();
  placement.cover(ground(0, 0, 500, 300), null);
  placement.place({...VIEW, onPlane: false});
  expect(placement.lattice).toBeNull();
});
