/*
 * Pins the frame's origin, unit and axis directions to fixed numbers, then checks that a position
 * survives the way into metres and back.
 */
import {expect, test} from 'vitest';
import {
  BUILDING_MATERIAL_ORIGIN,
  BUILDING_MATERIAL_UNITS,
  BUILDING_MATERIAL_WORLD,
  fromLocalMetres,
  toLocalMetres,
} from './local-metre-frame.ts';

test('the frame stands in the city, in metres, with y to the south', () => {
  // (24.75 + 180) / 360 is exactly 0.56875.
  expect(BUILDING_MATERIAL_WORLD[0]).toBe(0.56875);
  expect(BUILDING_MATERIAL_WORLD[1]).toBeCloseTo(0.370693157033849, 15);
  expect(BUILDING_MATERIAL_UNITS).toBeCloseTo(3.365198395960889e-8, 22);

  expect(toLocalMetres(BUILDING_MATERIAL_ORIGIN)).toEqual([0, 0]);
  expect(toLocalMetres([24.76, 42.14])[0]).toBeCloseTo(825.4425, 4);
  // A hundredth of a degree north is slightly longer here than one south, because Mercator
  // stretches towards the pole while the frame keeps one unit.
  expect(toLocalMetres([24.75, 42.15])[1]).toBeCloseTo(-1113.2828, 4);
  expect(toLocalMetres([24.75, 42.13])[1]).toBeCloseTo(1113.107, 4);
});

test('positions come back from the frame', () => {
  const [lng, lat] = fromLocalMetres(toLocalMetres([24.6789, 42.2345]));
  expect([lng, lat]).toEqual([expect.closeTo(24.6789, 11), expect.closeTo(42.2345, 11)]);
});
