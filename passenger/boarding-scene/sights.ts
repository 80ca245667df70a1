import {MathUtils, Vector3} from 'three';
import type {BoardingPose, StagePhase} from '../boarding-door/boarding-door.ts';
import type {HandoffTarget, Sight} from './framing.ts';

/*
 * Where the camera stands and what it looks at, in metres around the car's stop at the kerb. `distance` is 1, and more
 * on a narrow screen.
 */

export const distanceFor = (aspect: number) => Math.max(1, 0.86 / aspect);

const sight = (eye: [number, number, number], target: [number, number, number]): Sight => ({
  eye: new Vector3(...eye),
  target: new Vector3(...target),
});

const towards = (from: Sight, to: Sight, t: number): Sight => ({
  eye: from.eye.clone().lerp(to.eye, t),
  target: from.target.clone().lerp(to.target, t),
});

/** The car from the pavement ahead of it. */
export const approachSight = (distance: number, view = 0, travel = 0): Sight =>
  sight(
    [(-7.2 + 0.45 * view) * distance, 2.12 - 0.16 * view, (9 - 0.45 * view) * distance],
    [-0.12, 0.6, 0.35 + 0.18 * travel], // the camera turns a little after the car that rolls in
  );

/** Higher up, so that the open door shows its cabin. */
const boardingSight = (distance: number) => sight([-7.7 * distance, 3.2, 7.9 * distance], [-0.25, 0.62, 0.1]);

/** Up behind the leaving car. */
function leavingSight(distance: number, lift: number, travel: number): Sight {
  return sight(
    [(-5.9 + 5.9 * lift) * distance, 3.4 + 19.6 * lift, (-5.9 - 10.1 * lift) * distance + 0.88 * travel],
    [-0.14 * (1 - lift), 0.56, 0.88 * travel + 0.2],
  );
}

const MAP_DISTANCE = 12; // metres

/** Up to where the map's camera sees the same car from. */
function mapSight(
  distance: number,
  {lift, travel}: BoardingPose,
  {pitch, relativeHeadingDeg}: Pick<HandoffTarget, 'pitch' | 'relativeHeadingDeg'>,
): Sight {
  const elevation = MathUtils.degToRad(Math.min(89.5, 90 - pitch)); // from straight above, nothing would point up
  const around = MathUtils.degToRad(180 + relativeHeadingDeg);
  const radius = MAP_DISTANCE * distance;
  const from = new Vector3(-5.9 * distance, 3.4, -5.9 * distance + travel);
  const to = new Vector3(
    Math.sin(around) * Math.cos(elevation) * radius,
    Math.sin(elevation) * radius + 0.65,
    Math.cos(around) * Math.cos(elevation) * radius + travel,
  );
  return {eye: from.lerp(to, lift), target: new Vector3(-0.14 * (1 - lift), 0.65, travel + 0.2 * (1 - lift))};
}

/** What a phase shows at a pose; `start` is where it found the camera. */
export function sightOf(
  phase: StagePhase,
  pose: BoardingPose,
  distance: number,
  start: Sight,
  handoff: HandoffTarget | null,
): Sight {
  if (phase === 'boarding') return towards(start, boardingSight(distance), pose.view);
  if (phase !== 'departing') return approachSight(distance, pose.view, pose.travel);
  const known = handoff && Number.isFinite(handoff.pitch) && Number.isFinite(handoff.relativeHeadingDeg);
  const path = known ? mapSight(distance, pose, handoff) : leavingSight(distance, pose.lift, pose.travel);
  return towards(start, path, pose.view);
}
