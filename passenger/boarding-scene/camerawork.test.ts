// @vitest-environment happy-dom
import {PerspectiveCamera, Vector3} from 'three';
import {expect, test} from 'vitest';
import {Camerawork} from './camerawork.ts';
import {Choreography} from './choreography.ts';

/**
 * The eight corners of a box 1.9 m wide, 1.5 m high and 4.4 m long that stands on the road.
 */
const CORNERS = [-0.95, 0.95].flatMap(x => [0, 1.5].flatMap(y => [-2.2, 2.2].map(z => new Vector3(x, y, z))));
const ROOM = {x: 195, y: 300, width: 340, height: 200};
const ANCHOR = {x: 120, y: 500, vehicleWidthPx: 40, vehicleHeightPx: 60, relativeHeadingDeg: 0, pitch: 50};

/** Where the middle of the car's box is on a screen of 390 × 844, so many ms into the phase. */
function filmed(play: Choreography) {
  const work = new Camerawork();
  const camera = new PerspectiveCamera(30, 390 / 844, 0.1, 80);
  // Without a size and a room `aim` turns the camera but fits the car into no frame, so both are
  // set before the first step.
  work.size = {width: 390, height: 844};
  work.leaveRoom(ROOM);
  const after = (ms: number) => {
    play.pass(ms);
    const pose = play.show();
    work.aim(camera, play, pose, CORNERS);
    camera.updateMatrixWorld();
    // `aim` knows nothing of `behind`, so what is left of an interrupted arrival shows as a
    // distance from the frame.
    const travel = pose.travel + play.behind;
    const seen = CORNERS.map(({x, y, z}) => new Vector3(x, y, z + travel).project(camera));
    const middle = (values: number[]) => (Math.min(...values) + Math.max(...values)) / 2;
    // Projected values run from -1 to 1 with y upwards; half the screen's width and height, 195
    // and 422, turn them into pixels from the top left.
    return {x: (middle(seen.map(({x}) => x)) + 1) * 195, y: (1 - middle(seen.map(({y}) => y))) * 422};
  };
  return {work, after};
}

const near = ({x, y}: {x: number; y: number}) => ({x: expect.closeTo(x, 1), y: expect.closeTo(y, 1)});

test('a car that rolls in comes from outside of its room and stops in the middle of it', () => {
  const {after} = filmed(new Choreography(true, () => {}));
  // At 0 ms the car is 8.5 m short of the kerb, while the camera is fitted to where it will stop.
  expect(Math.abs(after(0).x - ROOM.x)).toBeGreaterThan(100);
  expect(after(1750)).toEqual(near(ROOM));
});

test('a ride that starts while its car rolls in lets it roll on to the kerb', () => {
  // The callback runs when a phase begins, by which time `work` has been assigned.
  const play: Choreography = new Choreography(true, () => work.begin());
  const {work, after} = filmed(play);
  // These two places, 50 ms apart, give the pace at which the car was rolling; no later step may
  // be much longer. At 350 ms it has 5.44 m and 1400 ms to go, which the 1500 ms of the loop
  // cover.
  const places = [after(300), after(50)];
  play.ask('departing');
  play.held = true; // for the map's word
  for (let ms = 0; ms < 1500; ms += 50) places.push(after(50));
  const steps = places.slice(1).map(({x, y}, i) => Math.hypot(x - (places[i]?.x ?? 0), y - (places[i]?.y ?? 0)));
  expect(Math.max(...steps)).toBeLessThan(1.5 * (steps[0] ?? 0));
  expect(steps.at(-1)).toBeLessThan(1);
  expect(places.at(-1)).toEqual(near(ROOM));
});

// An anchor without a usable x is refused and leaves the earlier target in force, whereas null
// sends the car to the away frame: half of 390, and 0.48 of 844.
test.each([
  ['lands on the car that the map shows', [ANCHOR], ANCHOR],
  ['keeps to it when the map then tells nonsense', [ANCHOR, {...ANCHOR, x: Number.NaN}], ANCHOR],
  ['drives to the middle of a screen without a map', [null], {x: 195, y: 405.12}],
])('a leaving car %s', (_, told, lands) => {
  const play = new Choreography(false, () => {});
  play.ask('departing');
  const {work, after} = filmed(play);
  // Until the door has shut at 750 ms the car keeps its place on the screen; 1700 ms more complete
  // the departure's 2450.
  expect(after(750)).toEqual(near(ROOM));
  for (const anchor of told) work.handOver(anchor);
  expect(after(1700)).toEqual(near(lands));
});

test('a ride that starts while the car still stands in its picture moves it from there', () => {
  const play: Choreography = new Choreography(false, () => work.begin());
  const {work, after} = filmed(play);
  const picture = {
    hidden: false,
    naturalWidth: 2,
    naturalHeight: 1,
    getBoundingClientRect: () => new DOMRect(60, 90, 200, 100),
  };
  const container = {parentElement: {querySelector: () => picture}, getBoundingClientRect: () => new DOMRect()};
  // Asked for before the picture is matched, since beginning a phase forgets the picture. Matching
  // in turn works only before the first `aim`.
  play.ask('boarding');
  work.matchPicture(container as unknown as Element, '/models/passenger-hyundai-boarding.glb', CORNERS);
  const standing = after(0);
  expect(Math.abs(standing.y - ROOM.y)).toBeGreaterThan(100);
  play.ask('departing');
  // The departure starts from the frame shown last, so the car must not jump to its room, neither
  // at once nor while the door closes.
  expect(after(0)).toEqual(near(standing));
  expect(after(750)).toEqual(near(standing));
});
