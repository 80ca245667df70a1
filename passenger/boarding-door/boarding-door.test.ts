/*
 * Checks the timing of the boarding poses and the cutting of body triangles along the door. The
 * poses are sampled as pure functions of phase and elapsed time; the cuts are judged by the number
 * of pieces and by their total area.
 */
import {expect, test} from 'vitest';
import {boardingPose, DEPARTURE_DURATION, type Point, type StagePhase, splitDoorTriangle} from './boarding-door.ts';

const PHASES: StagePhase[] = ['approach', 'arriving', 'boarding', 'departing'];

test('the car brakes evenly to its stop and stays there', () => {
  const travel = (elapsed: number) => boardingPose('arriving', elapsed).travel;
  // Even braking leaves a quarter of the way at half the time: 8.5 / 4 = 2.125.
  expect([0, 875, 1750, 9000].map(travel)).toEqual([-8.5, -2.125, 0, 0]);
  expect(boardingPose('arriving', 1749).done).toBe(false);
  expect(boardingPose('arriving', 1750).done).toBe(true);
});

test('a departure can rest with its door shut before the car drives off', () => {
  expect(boardingPose('departing', 0)).toMatchObject({door: 1, light: 1, travel: 0, lift: 0});
  // The whole pose is compared: the door is shut, nothing has moved yet, and the phase is not
  // done.
  expect(boardingPose('departing', 750)).toEqual({door: 0, light: 0, travel: 0, view: 0, lift: 0, done: false});
  expect(boardingPose('departing', DEPARTURE_DURATION - 1).done).toBe(false);
  expect(boardingPose('departing', DEPARTURE_DURATION)).toMatchObject({view: 1, lift: 1, done: true});
});

test('no pose jumps, runs over its ends or is done before it rests', () => {
  for (const phase of PHASES) {
    let before = boardingPose(phase, 0);
    for (let elapsed = 16; elapsed < 3000; elapsed += 16) {
      const pose = boardingPose(phase, elapsed);
      for (const part of ['door', 'light', 'view', 'lift'] as const) {
        expect(pose[part]).toBeGreaterThanOrEqual(0);
        expect(pose[part]).toBeLessThanOrEqual(1);
        // At under 0.09 per 16 ms, a full change from 0 to 1 takes at least 12 samples. `travel`
        // is left out because it is not a share from 0 to 1.
        expect(Math.abs(pose[part] - before[part])).toBeLessThan(0.09);
      }
      // Once done, a pose must stay exactly as it is.
      if (before.done) expect(pose).toEqual(before);
      before = pose;
    }
    expect(before.done).toBe(true);
  }
});

/**
 * Half the length of the summed cross products of neighbouring corners is the area of a flat
 * polygon, wherever it lies and however it is tilted.
 */
const area = (polygon: Point[]) => {
  const total = [0, 0, 0];
  polygon.forEach((a, index) => {
    const b = polygon[(index + 1) % polygon.length] ?? a;
    total[0] = (total[0] ?? 0) + a[1] * b[2] - a[2] * b[1];
    total[1] = (total[1] ?? 0) + a[2] * b[0] - a[0] * b[2];
    total[2] = (total[2] ?? 0) + a[0] * b[1] - a[1] * b[0];
  });
  return Math.hypot(...total) / 2;
};

// The large triangle is cut by five of the six planes, each leaving one piece outside. The plane
// at z = -0.237 cuts nothing, as all its corners lie at -0.7 or further back.
test.each<[string, Point[], number, number]>([
  [
    'in the door',
    [
      [-1, 0.6, -0.5],
      [-1, 0.8, -0.5],
      [-1, 0.6, -0.7],
    ],
    0,
    1,
  ],
  [
    'in another panel',
    [
      [1, 0.6, -0.5],
      [1, 0.8, -0.5],
      [1, 0.6, -0.7],
    ],
    1,
    0,
  ],
  [
    'across the door',
    [
      [-1, -2, -0.7],
      [-1, 4, -0.7],
      [-1, 0.7, -9],
    ],
    5,
    1,
  ],
])('a triangle %s is cut without loss', (_, triangle, stays, swings) => {
  const {body, door} = splitDoorTriangle(triangle);
  expect([body.length, door.length]).toEqual([stays, swings]);
  // Lost pieces would make the sum too small, and overlapping ones too large.
  expect([...body, ...door].reduce((sum, piece) => sum + area(piece), 0)).toBeCloseTo(area(triangle));
});
