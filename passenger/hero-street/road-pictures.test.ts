/*
 * Paints both road pictures into plain arrays, without a canvas, and checks single pixels; the
 * fixed seeds make exact values possible.
 */
import {expect, test} from 'vitest';
import {ASPHALT, HEADLIGHT_WASH, type RoadPicture} from './road-pictures.ts';

function develop({width, height, paint}: RoadPicture) {
  const pixels = new Uint8ClampedArray(width * height * 4);
  paint(pixels);
  return {
    at: (column: number, row: number) => [...pixels.subarray((row * width + column) * 4).subarray(0, 4)],
    alphas: pixels.filter((_, index) => index % 4 === 3),
  };
}

test('the road has an unbroken edge line and a dashed divider', () => {
  const road = develop(ASPHALT);
  // The first grain is 226 / 255, so the stone is 218 + 3.55 = 221.55, stored as 222.
  expect(road.at(0, 0)).toEqual([222, 223, 224, 255]);
  const line = [238, 239, 240, 255];
  expect([road.at(233, 0), road.at(234, 383), road.at(136, 118)]).toEqual([line, line, line]);
  // Row 119 lies at 119.5 / 384 * 9 = 2.801 m, just past the 2.8 m dash.
  expect(road.at(136, 119)[0]).toBeLessThanOrEqual(222);
});

test('the headlamps light the road ahead of the car, further on the side of the kerb', () => {
  const wash = develop(HEADLIGHT_WASH);
  expect(Math.max(...wash.alphas)).toBe(111);
  expect(wash.at(96, 12)).toEqual([221, 236, 225, 0]);
  expect(wash.at(96, 373)[3]).toBe(0);
  const row = Math.round(((11 - 1.9) / 12) * 384);
  const beam = (side: number) => wash.at(Math.round(((side * 0.76 + 3.5) / 7) * 192), row)[3] ?? 0;
  // Grain changes the light by a tenth at most, so a margin of 15 levels cannot come from grain
  // alone.
  expect(beam(-1)).toBeGreaterThan(beam(1) + 15);
});
