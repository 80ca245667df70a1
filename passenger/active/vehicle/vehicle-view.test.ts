/*
 * Checks the matrices that VehicleView builds, by sending points of the car through them and
 * comparing where they land. Each check calls place, which sets the car in the world, and then
 * look, which fills clip and the camera; the tests read both afterwards. One view is made afresh
 * before each test and reused within it, so a later place replaces the earlier one. The first
 * tests use identity matrices to read plain world positions, the last two a perspective.
 */
import {Matrix4, Vector3} from 'three';
import {beforeEach, expect, test} from 'vitest';
import {buildingMaterialHeightUnits} from '../layer/custom-layer-frame.ts';
import type {VehiclePose} from '../types.ts';
import {metresBeforeHouses} from './before-houses.ts';
import {VehicleView} from './vehicle-view.ts';

const AT = {lat: 42.1425, lng: 24.7536};
const metre = buildingMaterialHeightUnits(AT.lat) ?? 0;
let view: VehicleView;
beforeEach(() => {
  view = new VehicleView();
});

/** Where a point of the car lands, in metres east, north and up of the place where it stands. */
function landed(point: [number, number, number], pose: Partial<VehiclePose>, scale = 1) {
  // An identity main matrix leaves clip equal to the car's own placement, so the points come out
  // in world units and can be turned back into metres.
  const identity = new Matrix4().elements;
  const place = (heading: number, at: [number, number, number], values: Partial<VehiclePose>) => {
    view.place({...AT, heading, ...values}, scale, 0, true);
    view.look({defaultProjectionData: {mainMatrix: identity}, projectionMatrix: identity} as never, true);
    return new Vector3(...at).applyMatrix4(view.clip);
  };
  const origin = place(0, [0, 0, 0], {});
  const {x, y, z} = place(0, point, pose).sub(origin).divideScalar(metre);
  // World y grows southwards, so its sign is turned to give north. Adding 0 makes -0 into 0, which
  // toEqual tells apart.
  return [x, -y, z].map(value => Number(value.toFixed(3)) + 0);
}

const NOSE: [number, number, number] = [0, 0, 2];
const LEFT: [number, number, number] = [1, 0, 0];

test.each([
  [0, [0, 2, 0], [-1, 0, 0]],
  [90, [2, 0, 0], [0, 1, 0]],
  [180, [0, -2, 0], [1, 0, 0]],
  [270, [-2, 0, 0], [0, -1, 0]],
])('heading %i: the nose points there, and the left side is the left side', (heading, nose, left) => {
  expect(landed(NOSE, {heading})).toEqual(nose);
  expect(landed(LEFT, {heading})).toEqual(left);
  expect(landed([0, 1, 0], {heading})).toEqual([0, 0, 1]);
});

test('on a slope the nose rises; slopes and heights that no bridge has leave the car level on the road', () => {
  // At 0.1 radians the nose, 2 m ahead, rises 2 × sin 0.1 ≈ 0.1997 m.
  expect(landed(NOSE, {gradePitch: 0.1})[2]).toBeCloseTo(2 * Math.sin(0.1), 3);
  // 0.8 is just over π/4 ≈ 0.785, so the slope counts as 0 instead of being cut to the limit.
  expect(landed(NOSE, {gradePitch: 0.8})).toEqual([0, 2, 0]);
  expect([12, 31, -1, Number.NaN].map(altitude => landed([0, 0, 0], {altitude})[2])).toEqual([12, 0, 0, 0]);
});

test('paint is seen from the real eye, and the picture stays the same', () => {
  const projectionMatrix = new Matrix4().makePerspective(-1, 1, 1, -1, 1, 100).elements;
  // The flipped y cancels the mirrored scale inside place, which is why the determinant below can
  // be positive.
  const northUp = new Matrix4().makeTranslation(0.1, 0.2, -5).scale(new Vector3(1, -1, 1));
  const mainMatrix = new Matrix4().fromArray(projectionMatrix).multiply(northUp).elements;
  view.place({...AT, heading: 40}, 1.65, 0.035, true);
  view.look({defaultProjectionData: {mainMatrix}, projectionMatrix} as never, true);
  const {camera, clip} = view;
  const through = new Matrix4().multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse);
  through.elements.forEach((value, index) => {
    expect(value).toBeCloseTo(clip.elements[index] ?? 0, 12);
  });
  expect(camera.matrixWorldInverse.determinant()).toBeGreaterThan(0); // else every face would be inside out
});

test('a car that is larger than its street comes before the houses beside it, in the same picture', () => {
  const projectionMatrix = new Matrix4().makePerspective(-0.5, 0.5, 0.5, -0.5, 1, 1000).elements;
  const [x, y] = [(AT.lng + 180) / 360, (1 - Math.asinh(Math.tan((AT.lat * Math.PI) / 180)) / Math.PI) / 2];
  // Hangs the eye 500 m straight above the car, with one unit to the metre.
  const above = new Matrix4()
    .makeTranslation(0, 0, -500)
    .scale(new Vector3(1 / metre, -1 / metre, 1 / metre))
    .multiply(new Matrix4().makeTranslation(-x, -y, 0));
  const mainMatrix = new Matrix4().fromArray(projectionMatrix).multiply(above).elements;
  const drawn = (scale: number) => {
    view.place({...AT, heading: 40}, scale, 0, true, metresBeforeHouses(scale));
    view.look({defaultProjectionData: {mainMatrix}, projectionMatrix} as never, true);
    const {projectionMatrix: projection, matrixWorldInverse} = view.camera;
    const at = new Vector3(1, 0, 2).applyMatrix4(matrixWorldInverse).applyMatrix4(projection);
    const exact = new Vector3(1, 0, 2).applyMatrix4(view.clip);
    expect([at.x, at.y]).toEqual([expect.closeTo(exact.x, 9), expect.closeTo(exact.y, 9)]);
    // The point lies at road height, exactly 500 m from the eye, so this difference is the depth
    // gained.
    return exact.z - at.z;
  };
  const depth = (distance: number) =>
    new Vector3(0, 0, -distance).applyMatrix4(new Matrix4().fromArray(projectionMatrix)).z;
  expect(drawn(1.65)).toBeCloseTo(0, 9);
  expect(drawn(2.1)).toBeCloseTo(0, 9); // it would hang on the front of a house close by
  // The shift is 30 + 100.2 = 130.2 m, below the cap of half the distance (250 m), so the car gets
  // the depth of something 369.8 m away.
  expect(drawn(10)).toBeCloseTo(depth(500) - depth(500 - 30 - 12 * 8.35), 9);
});
