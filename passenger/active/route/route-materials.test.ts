/*
 * Pins the widths, blurs and colours of the route's layers to exact numbers, and evaluates the
 * renderer's zoom expressions at the same zooms as the plain functions, so that the two cannot
 * drift apart there. The profiles are built once, when their module loads, and are looked up by
 * step; two theme weights that round to one step therefore give the same object, which the colour
 * test checks by identity.
 */
import {describe, expect, test} from 'vitest';
import {evaluate} from '../../../tests/style-evaluation.ts';
import {
  passengerRouteBlur,
  passengerRouteBlurExpression,
  passengerRouteColor,
  passengerRouteProfile,
  passengerRouteWidth,
  passengerRouteWidthExpression,
} from './route-materials.ts';

describe('the route keeps its width on the ground', () => {
  // For navigation the body stays at its floor of 3.2 px up to a zoom of about 16.07. From there
  // it doubles with each level, 6.104 at 17 and 8 times that at 20, and stops growing at 22. The
  // casing adds 1.4 px to the body; the core takes 0.24 of it.
  test.each([
    ['navigation', 'line', 10, 3.2],
    ['navigation', 'line', 16, 3.2],
    ['navigation', 'line', 17, 6.104358],
    ['navigation', 'line', 20, 48.83486],
    ['navigation', 'line', 23, 195.339441],
    ['navigation', 'line', Number.NaN, 6.104358],
    ['navigation', 'casing', 17, 7.504358],
    ['navigation', 'core', 17, 1.465046],
    ['approach', 'shadow', 12, 4.8],
    ['explore', 'casing', 22, 105.904515],
    ['explore', 'toString', 17, 0],
  ])('%s %s at zoom %d: %d px', (mode, layer, zoom, width) => {
    expect(passengerRouteWidth(mode, layer, zoom)).toBeCloseTo(width, 5);
  });

  test('and the renderer draws the same at every zoom between the stops', () => {
    for (const mode of ['navigation', 'approach', 'explore']) {
      for (const layer of ['shadow', 'line', 'core']) {
        const drawn = passengerRouteWidthExpression(mode, layer);
        const blurred = passengerRouteBlurExpression(mode, layer);
        // The navigation core's soft share overtakes its fixed 0.35 px where the core is 3.5 px
        // wide, near zoom 18.26, so 17.9 and 19.2 lie on either side of that stop.
        for (const zoom of [11, 14.3, 16.5, 17.9, 19.2, 22]) {
          expect(evaluate(drawn, {zoom})).toBeCloseTo(passengerRouteWidth(mode, layer, zoom), 6);
          expect(evaluate(blurred, {zoom})).toBeCloseTo(passengerRouteBlur(mode, layer, zoom), 6);
        }
      }
    }
  });
});

test('only the core of the active route grows softer from close by', () => {
  expect(passengerRouteBlur('navigation', 'core', 17)).toBe(0.35);
  expect(passengerRouteBlur('navigation', 'core', 20)).toBeCloseTo(1.172037, 6);
  expect(passengerRouteBlurExpression('navigation', 'line')).toBe(0);
  expect(passengerRouteBlurExpression('approach', 'shadow')).toBe(1.5);
  expect(passengerRouteBlurExpression('approach', 'rim')).toBe(0);
});

test('colours move from night to day in 64 steps', () => {
  const night = passengerRouteProfile();
  // 0.0078 times 64 is 0.4992 and rounds to step 0, the night profile itself; 0.0079 gives 0.5056
  // and thus step 1.
  for (const weight of [-1, Number.NaN, 0.0078]) expect(passengerRouteProfile('dispatch', weight)).toBe(night);
  expect(passengerRouteProfile('navigation', 0.0079)).not.toBe(night);
  expect(passengerRouteProfile('navigation', 1.5)).toBe(passengerRouteProfile('navigation', 1));

  const colors = (mode: string) => Object.values(passengerRouteProfile(mode, 0.5).layers).map(({color}) => color);
  expect(colors('navigation')).toEqual(['#050505', '#67d587', '#163c29', '#4fa068', '#c5f4bc']);
  expect(colors('approach')).toEqual(['#02050a', '#92b6b0', '#2d4546', '#6e8183', '#d1e3e2']);
  expect(colors('explore')).toEqual(['#0d0d10', '#e4dfda', '#8c898f', '#868284', '#e4dfda']);
  expect(passengerRouteColor('#8ceaa1').map(channel => Number(channel.toFixed(6)))).toEqual([
    0.54902, 0.917647, 0.631373,
  ]);
});
