/*
 * Pins down the geometry and timing of the guide's animation with worked numbers: the road, the
 * car's pose and wheels, the camera, the houses and the clock. Except for the clock, the functions
 * are asked for a step, distance or elapsed time and answer directly, so the tests need no
 * rendering.
 */
import {expect, test} from 'vitest';
import {
  architecturalGuideLayout,
  architecturalGuidePose,
  createGuideClock,
  createGuideWheelMotion,
  GUIDE_ROUTE_LENGTH,
  guideBuildingRoadClearance,
  guideCameraForAspect,
  guideRoadPose,
  guideRoadSamples,
} from './architectural-guide-motion.ts';

/**
 * Three digits allow a difference of less than 0.0005.
 */
const near = (values: Record<string, number>) =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, expect.closeTo(value, 3)]));

// Distances before the start, and NaN, give the start; those past the end give the end. Each bend
// is 7.2431871 long, with a straight metre between the two.
test.each([
  [-3, -5, -10, 0],
  [Number.NaN, -5, -10, 0],
  [5 + 7.2431871, -0.5, -0.5, Math.PI / 2],
  [13.2431871 + 7.2431871, 5, 4, 0],
  [1000, 5, 9, 0],
])('the road at %d m', (distance, x, z, heading) => {
  expect(guideRoadPose(distance)).toEqual(near({x, z, heading}));
});

test('the road is continuous, and as long as it says', () => {
  const samples = guideRoadSamples(512);
  const step = GUIDE_ROUTE_LENGTH / 512;
  for (const [index, {x, z}] of samples.entries()) {
    const from = samples[index - 1];
    // The first sample has no predecessor to measure from.
    if (from) expect(Math.hypot(x - from.x, z - from.z)).toBeCloseTo(step, 3);
  }
});

test('the car drives off and arrives with the camera that its end and beginning ask for', () => {
  const start = architecturalGuidePose({step: 3});
  // The car stands 1.345 ahead of its road point: -10 + 1.345 = -8.655 here, and 9 + 1.345 =
  // 10.345 at the end.
  expect(start).toMatchObject({...near({x: -5, z: -8.655}), camera: {fov: 40}});
  expect(start.camera.position).toEqual([-1, 4.25, -16.055].map(value => expect.closeTo(value, 3)));
  const end = architecturalGuidePose({step: 3, limited: true});
  expect(end).toMatchObject({...near({x: 5, z: 10.345}), done: true, camera: {fov: 44}});
  expect(end.camera.position).toEqual([6.2, 13.8, 5.345].map(value => expect.closeTo(value, 3)));
  // Half of the route: 5 + 7.2431871 + 1 + 7.2431871 + 5 = 25.4864, halved 12.7432.
  expect(architecturalGuidePose({step: 3, elapsedMs: 3950}).distance).toBeCloseTo(12.7432, 3);
});

test.each([
  [297, 0],
  [1350, 0.92],
])('%d ms after the car stopped its door stands open by %d', (elapsedMs, door) => {
  expect(architecturalGuidePose({step: 2, elapsedMs}).door).toBeCloseTo(door, 6);
});

test('an unknown step is the first one', () => {
  for (const step of [7, -1, 1.5]) {
    expect(architecturalGuidePose({step}).context).toBe('request');
    expect(architecturalGuideLayout(step).context).toBe('request');
  }
});

test('the inner wheel of a turn steers more and rolls less, and the rear ones never steer', () => {
  const middle = 5 + 7.2431871 / 2;
  const [innerFront, outerFront] = [0.8, -0.8].map(side => createGuideWheelMotion(side, 3 - 1.345));
  expect(innerFront?.(middle).steering).toBeCloseTo(0.7442, 3);
  expect(outerFront?.(middle).steering).toBeCloseTo(0.5532, 3);
  expect(innerFront?.(GUIDE_ROUTE_LENGTH).distance).toBeCloseTo(28.5293, 3);
  const [innerRear, outerRear] = [0.8, -0.8].map(side => createGuideWheelMotion(side, -1.345));
  // Halfway through the bend the rear wheels have rolled 7.9933 and 9.2499, whose mean is the
  // 8.6216 of the road itself.
  expect(innerRear?.(middle)).toEqual(near({steering: 0, distance: 7.9933}));
  expect(outerRear?.(middle)).toEqual(near({steering: 0, distance: 9.2499}));
  // The two bends turn opposite ways, so what a rear wheel gains in one it loses in the other.
  expect(outerRear?.(GUIDE_ROUTE_LENGTH).distance).toBeCloseTo(GUIDE_ROUTE_LENGTH, 3);
});

test.each([
  [2, 0.3, 2.7556],
  [3, 0.3, 2.4],
  [0, 0.3, 2.3111],
  [2, 3, 1.1],
  [0, 0, 1.04],
])('step %d in a picture of the shape %d is seen from %d times as far', (step, aspect, retreat) => {
  const pose = architecturalGuidePose({step});
  // Moving the camera back along its line of sight scales its height above the target by the same
  // factor, so the ratio of heights gives the retreat.
  const height = ({position, target}: typeof pose.camera) => position[1] - target[1];
  expect(height(guideCameraForAspect(pose, aspect)) / height(pose.camera)).toBeCloseTo(retreat, 3);
});

test.each([
  [0, 5.54],
  [1, 6.2],
  [2, 6.1],
  [3, 4.49],
])('no house of step %d stands on a footway', (step, clearance) => {
  const {buildings, roads, halfWidth, sidewalkWidth} = architecturalGuideLayout(step);
  // The smallest clearance is compared, so a single house too near the road fails the step.
  const least = Math.min(...buildings.map(building => guideBuildingRoadClearance(building, roads)));
  expect(least).toBeCloseTo(clearance, 1);
  expect(least).toBeGreaterThan(halfWidth + sidewalkWidth);
});

test('time stands still while nobody looks, and a stall counts for a moment only', () => {
  const clock = createGuideClock();
  // The first call only sets the starting point. The next gap of 250 counts as 100, and a time
  // that runs backwards adds nothing.
  expect([clock.advance(1000), clock.advance(1250), clock.advance(1200)]).toEqual([0, 100, 100]);
  clock.pause();
  // After a pause the first call again only marks the time, so the long gap is lost and just the
  // following 16 ms count.
  expect([clock.advance(9000), clock.advance(9016)]).toEqual([100, 116]);
  clock.reset();
  expect(clock.advance(9100)).toBe(0);
});
