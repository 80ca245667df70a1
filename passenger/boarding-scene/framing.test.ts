/*
 * Checks the geometry of framing with plain numbers and no renderer. It projects the car's corners
 * through the aligned camera and measures their box in pixels, tries the limits on what a map may
 * say of a car's size, and follows the camera to the end of a departure.
 */
import {PerspectiveCamera, Vector3} from 'three';
import {expect, test} from 'vitest';
import {boardingPose} from '../boarding-door/boarding-door.ts';
import {alignVehicle, handoffTarget} from './framing.ts';
import {approachSight, sightOf} from './sights.ts';

const CORNERS = [-0.95, 0.95].flatMap(x => [0, 1.5].flatMap(y => [-2.2, 2.2].map(z => new Vector3(x, y, z))));
const STAGE = {width: 390, height: 844};

test.each([0, 5])('the car lies within its frame, in its middle, %s m down the road', travel => {
  const camera = new PerspectiveCamera(30, STAGE.width / STAGE.height, 0.1, 80);
  camera.position.set(-7.2, 2.1, 9);
  camera.lookAt(0, 0.6, 0.35);
  const frame = {x: 195, y: 300, width: 340, height: 200};
  alignVehicle(camera, STAGE, CORNERS, travel, frame);
  const seen = CORNERS.map(corner =>
    corner
      .clone()
      .setZ(corner.z + travel)
      .project(camera),
  );
  const [across, down] = [seen.map(({x}) => (x + 1) * 195), seen.map(({y}) => (1 - y) * 422)];
  const [left, right, top, bottom] = [Math.min(...across), Math.max(...across), Math.min(...down), Math.max(...down)];
  expect((left + right) / 2).toBeCloseTo(frame.x);
  expect((top + bottom) / 2).toBeCloseTo(frame.y);
  // The car keeps its proportions: the tighter side fills the frame, and the other may stay
  // smaller.
  expect(Math.max((right - left) / frame.width, (bottom - top) / frame.height)).toBeCloseTo(1);
});

const anchor = {x: 100, y: 200, vehicleWidthPx: 40, vehicleHeightPx: 60, relativeHeadingDeg: 0, pitch: 60};

// Sizes are held between 12 px and a share of the stage, here 0.6 × 844 = 506.4 for the height. A
// width of 0 falls back to the height, but a height of 0 voids the anchor.
test.each([
  [{}, {width: 40, height: 60}],
  [{vehicleHeightPx: 5}, {width: 40, height: 12}],
  [{vehicleHeightPx: 2000}, {width: 40, height: 506.4}],
  [
    {vehicleWidthPx: 0, vehicleHeightPx: 5},
    {width: 12, height: 12},
  ],
  [{vehicleHeightPx: 0}, null],
  [{x: Number.NaN}, null],
])('a car that the map shows with %j is taken for %j', (change, size) => {
  const target = handoffTarget({...anchor, ...change}, STAGE);
  if (size) expect(target).toMatchObject(size);
  else expect(target).toBeNull();
});

test.each([
  [0, 60, [0, -1]],
  [90, 60, [-1, 0]],
  [-45, 0, [Math.SQRT1_2, -Math.SQRT1_2]],
])('the camera ends where the map has it: a car heading %s° seen at a pitch of %s°', (heading, pitch, behind) => {
  // Far beyond the 2450 ms of a departure, so the camera has arrived.
  const pose = boardingPose('departing', 9999);
  const handoff = {...anchor, width: 40, height: 60, relativeHeadingDeg: heading, pitch};
  const {eye, target} = sightOf('departing', pose, 1, approachSight(1), handoff);
  const from = eye.sub(target);
  // The map's pitch counts from straight above, so 60 means 30° above the road. A pitch of 0 would
  // be 90° and stops at 89.5, which leaves a level part to read the heading from.
  expect((Math.asin(from.y / from.length()) * 180) / Math.PI).toBeCloseTo(Math.min(89.5, 90 - pitch));
  const level = Math.hypot(from.x, from.z);
  expect([from.x / level, from.z / level].map(value => Math.round(value * 1e6) / 1e6)).toEqual(
    behind.map(value => expect.closeTo(value, 4)),
  );
});
