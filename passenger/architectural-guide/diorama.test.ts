/*
 * Checks the street that `makeRoad` builds from real layouts, by reading its geometry instead of
 * drawing it. Markings and kerbs are found by their shape or material, and the route by the
 * texture coordinates along its tube. `showRoute` is then given real poses, and the window it
 * leaves on the route's material is compared with where the car stands.
 */
import {type BufferGeometry, type Group, type Line, type Mesh, Scene, Vector3} from 'three';
import {expect, test} from 'vitest';
import {
  architecturalGuideLayout,
  architecturalGuidePose,
  GUIDE_ROUTE_AHEAD,
  GUIDE_ROUTE_LENGTH,
} from '../architectural-guide-motion/architectural-guide-motion.ts';
import {makeRoad} from './diorama.ts';
import {showRoute} from './guide-scene.ts';

const street = (step: number) => makeRoad(new Scene(), architecturalGuideLayout(step));
/**
 * A dash is told from other lines by having exactly two points.
 */
const dashes = ({children}: Group) =>
  children.filter(child => (child as Line).isLine && (child as Line).geometry.getAttribute('position').count === 2);

test.each([
  [0, 5, true],
  [1, 7, true],
  [2, 7, false],
  [3, 0, true],
])('step %d has its markings, and a route where one is driven', (step, marks, hasRoute) => {
  const {group, route, routeHalo, destination} = street(step);
  expect([dashes(group).length, route !== null, routeHalo !== null, destination !== null]).toEqual([
    marks,
    hasRoute,
    hasRoute,
    step === 0,
  ]);
});

/** Middle of the tube at a share of its length, which is also what its window counts in. */
function onRoute(geometry: BufferGeometry, share: number): [x: number, z: number] {
  const [position, uv] = [geometry.getAttribute('position'), geometry.getAttribute('uv')];
  const middle = new Vector3();
  // Takes one ring of the tube. The corner at uv y = 1 repeats the ring's first and would pull the
  // average towards the seam. The share has to fall on a ring, or there is nothing to average and
  // the result is NaN.
  const corners = Array.from({length: uv.count}, (_, corner) => corner).filter(
    corner => Math.abs(uv.getX(corner) - share) < 1e-6 && uv.getY(corner) < 1,
  );
  for (const corner of corners) middle.add(new Vector3().fromBufferAttribute(position, corner));
  middle.divideScalar(corners.length);
  return [Number(middle.x.toFixed(2)), Number(middle.z.toFixed(2))];
}

test('the route runs evenly from where the ride begins to the pin', () => {
  const order = street(0).route?.geometry;
  const drive = street(3).route?.geometry;
  if (!order || !drive) throw new Error('There is no route.');
  expect([onRoute(order, 0), onRoute(order, 1)]).toEqual([
    [-1.8, -7.7],
    [8.2, 2],
  ]);
  expect([onRoute(drive, 0), onRoute(drive, 1)]).toEqual([
    [-5, -10],
    [5, 17.8],
  ]);
});

test('the route draws itself to its destination, and ends at the heels of the car', () => {
  const at = (step: number, elapsedMs: number) => {
    // A new street for each moment, so no window is left over from the one before.
    const shown = street(step);
    const pose = architecturalGuidePose({step, elapsedMs});
    showRoute(shown, pose);
    const {start, end} = shown.route?.material.userData.guideWindow ?? {};
    return {start: start?.value ?? 0, end: end?.value ?? 0, target: shown.destination?.visible, pose};
  };
  expect(at(0, 0)).toMatchObject({end: -0.02, target: false});
  // 675 ms is half of the step's 1350. The window ends 0.02 before the share revealed, but past
  // the tube's end once the step is done.
  expect(at(0, 675)).toMatchObject({end: 0.48, target: false});
  expect(at(0, 1350)).toMatchObject({end: 1.04, target: true});

  const drive = at(3, 4000);
  // `start` is a share of the whole tube, which reaches 8.8 m beyond the drive; multiplied out it
  // can be taken from the distance of the rear axle.
  const behind = drive.pose.distance - drive.start * (GUIDE_ROUTE_LENGTH + GUIDE_ROUTE_AHEAD);
  const arrival = at(1, 1600);
  // This route runs from z = -12 to 0, so its share becomes a z by 12 m. Here the gap counts from
  // the middle of the car.
  const behindArriving = arrival.pose.z - (-12 + 12 * arrival.start);
  expect([behind, behindArriving]).toEqual([expect.closeTo(0.86, 2), expect.closeTo(0.3, 2)]);
});

test('the kerb lines leave the crossing open', () => {
  const lines = street(0).group.children.filter(child => {
    const {geometry, material} = child as Mesh;
    return (child as Mesh).isMesh && !Array.isArray(material) && material.opacity === 0.68 && geometry.index;
  }) as Mesh[];
  const ends = lines.map(({geometry}, road) => {
    const position = geometry.getAttribute('position');
    // Goes through the index, so that only corners used by a triangle count; a corner left in the
    // positions alone draws nothing.
    const along = [...(geometry.index?.array ?? [])].map(corner =>
      road === 0 ? position.getZ(corner) : position.getX(corner),
    );
    // Where the other road crosses: the first runs along z and is met at 2, the second along x and
    // is met at 0.
    const middle = road === 0 ? 2 : 0;
    return [Math.max(...along.filter(at => at < middle)), Math.min(...along.filter(at => at > middle))];
  });
  // The ends fall on samples of the roads: -23 + 23 × 0.9375 = -1.4375 on the first, and 20 pieces
  // of 46 / 48 m from -23 give -3.8333 on the second.
  expect(ends).toEqual([
    [expect.closeTo(-1.4375, 4), expect.closeTo(6.0625, 4)],
    [expect.closeTo(-3.8333, 4), expect.closeTo(3.8333, 4)],
  ]);
});
