/*
 * Projects one small box through matrices simple enough to work out by hand, then through a
 * perspective and through input that must give null.
 */
import {Matrix4} from 'three';
import {expect, test} from 'vitest';
import {type Corner, vehicleScreenProjection} from './vehicle-screen-projection.ts';

const BOX: Corner[] = [-1, 1].flatMap(x => [0, 1].flatMap(y => [-2, 2].map((z): Corner => [x, y, z])));
const camera = (distance: number) =>
  new Matrix4().makePerspective(-1, 1, 1, -1, 1, 100).multiply(new Matrix4().makeTranslation(0, 0, -distance)).elements;

test('the box around the car is measured from the top left of the map, also where it leaves it', () => {
  // Without perspective w stays 1: x of ±0.5 falls on 100 and 300 px, y of 0 and 0.5 on 100 and
  // 50.
  const flat = new Matrix4().makeScale(0.5, 0.5, 0.1).elements;
  expect(vehicleScreenProjection(BOX, flat, 400, 200)).toEqual({
    x: 200,
    y: 75,
    vehicleWidthPx: 200,
    vehicleHeightPx: 50,
  });
  // One unit is half the map's width, so the box spans 300 to 500 px and is not cut at 400.
  const aside = new Matrix4().makeTranslation(1, 0, 0).multiply(new Matrix4().fromArray(flat)).elements;
  expect(vehicleScreenProjection(BOX, aside, 400, 200)).toMatchObject({x: 400, vehicleWidthPx: 200});
});

test('there is no answer without a car, a map or a clear view', () => {
  expect(vehicleScreenProjection(BOX, camera(10), 400, 200)).not.toBeNull();
  // Here w is the distance less z: 1 - 2 = -1, while at 10 it is at least 8.
  expect(vehicleScreenProjection(BOX, camera(1), 400, 200)).toBeNull(); // a corner lies behind the eye
  expect(vehicleScreenProjection(BOX, camera(10), 0, 200)).toBeNull();
  expect(vehicleScreenProjection(BOX, camera(10).slice(1), 400, 200)).toBeNull();
  expect(vehicleScreenProjection([], camera(10), 400, 200)).toBeNull();
  expect(vehicleScreenProjection([[Infinity, Infinity, Infinity]], camera(10), 400, 200)).toBeNull();
});
