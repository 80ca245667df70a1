/*
 * Poses a car made of one box, one wheel and one door at moments of the guide and compares where
 * points of its parts lie in the world. `place` poses the same car anew on each call but returns a
 * fresh vector, so two results can be subtracted to get a movement.
 */
import {BoxGeometry, Group, Mesh, MeshStandardMaterial, Object3D, Vector3} from 'three';
import {expect, test} from 'vitest';
import {
  architecturalGuidePose,
  GUIDE_DRIVE_DURATION,
} from '../architectural-guide-motion/architectural-guide-motion.ts';
import {makeGuideCar} from './guide-car.ts';

function car() {
  const wheel = new Object3D();
  // `makeGuideCar` finds wheels and door by these names.
  wheel.name = 'OstrelBoardingWheel front left';
  wheel.position.set(0.785, 0.3169, 1.345);
  const door = new Object3D();
  door.name = 'OstrelBoardingRearDoor';
  door.position.set(-0.85, 0, -0.24);
  const body = new Mesh(new BoxGeometry(1.82, 1.4, 4.47).translate(0, 0.7, 0), new MeshStandardMaterial());
  const made = makeGuideCar(new Group().add(body, wheel, door));
  /** Where a point of a part is at a moment of a step. */
  const place = (name: string, step: number, elapsedMs: number, x = 0, y = 0, z = 0) => {
    made.pose(architecturalGuidePose({step, elapsedMs}));
    made.group.updateMatrixWorld(true);
    // A part that is not found yields NaN, which fails the comparisons below.
    return made.group.getObjectByName(name)?.localToWorld(new Vector3(x, y, z)) ?? new Vector3(Number.NaN);
  };
  return {made, wheel: wheel.name, door: door.name, place};
}

test('a wheel rolls where it is steered, in both turns', () => {
  const {wheel, place} = car();
  for (const share of [0.3, 0.4, 0.6, 0.7]) {
    const now = share * GUIDE_DRIVE_DURATION;
    // The movement over 10 ms gives the direction of travel, which must be at right angles to the
    // axle.
    const way = place(wheel, 3, now + 5).sub(place(wheel, 3, now - 5));
    const axle = place(wheel, 3, now, 1).sub(place(wheel, 3, now));
    expect(way.normalize().dot(axle)).toBeCloseTo(0, 2);
  }
});

test('what touches the road stands still on it while the car moves on', () => {
  const {made, wheel, place} = car();
  const now = 1600;
  const ground = place(wheel, 1, now).setY(0);
  // Holds the touching point in the wheel's own coordinates; this must come before `moved` poses
  // the car again.
  const {x, y, z} = made.group.getObjectByName(wheel)?.worldToLocal(ground) ?? new Vector3();
  const moved = (...point: number[]) => place(wheel, 1, now + 5, ...point).sub(place(wheel, 1, now - 5, ...point)).z;
  expect(moved(x, y, z) / moved()).toBeCloseTo(0, 2);
});

test('the door opens towards the kerb', () => {
  const {door, place} = car();
  // A point 1 m behind the hinge: with the car straight, a shift of 0.7 takes about 44 degrees.
  const edge = (elapsedMs: number) => place(door, 2, elapsedMs, 0, 0, -1).x;
  expect(edge(1350)).toBeLessThan(edge(0) - 0.7);
});
