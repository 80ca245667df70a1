import {clamp} from '../../shared/clamp.ts';

/*
 * The street that the guide's ride takes: straight on, a turn to the left, a few steps, a turn back, straight on.
 * Metres; x and z lie on the ground, a heading is measured in radians from +z towards +x.
 */

export interface RoadSample {
  readonly x: number;
  readonly z: number;
  readonly heading: number;
}

/** How far each turn leads sideways, and as far ahead. */
const TURN_OFFSET = 4.5;
/** Share of a turn, at each end, in which the wheel is turned in and out again. */
const TURN_RAMP = 0.12;
const TURN_ANGLE = Math.PI / 2;
const ENTRY = 5;
const CROSSING = 1;
const EXIT = 5;

/** Heading gained for each whole turn's length while the curve is at its tightest. */
const TURN_RATE = TURN_ANGLE / (1 - TURN_RAMP);
const TURN_LENGTH = TURN_OFFSET / turnPosition(1).x;
const SECOND_TURN = ENTRY + TURN_LENGTH + CROSSING;

export const GUIDE_ROUTE_LENGTH = SECOND_TURN + TURN_LENGTH + EXIT;
/** How far the route and its pin reach beyond the end of the drive. */
export const GUIDE_ROUTE_AHEAD = 8.8;
/** From the rear axle, which follows the road, ahead to the middle of the car. */
export const GUIDE_REAR_AXLE_OFFSET = 1.345;

const onRoad = (distance: number) => (Number.isFinite(distance) ? clamp(distance, 0, GUIDE_ROUTE_LENGTH) : 0);

/** Along one turn, from 0 at its start to 1 at its end. */
function turnHeading(t: number): number {
  if (t < TURN_RAMP) return (TURN_RATE * t ** 2) / (2 * TURN_RAMP);
  if (t > 1 - TURN_RAMP) return TURN_ANGLE - (TURN_RATE * (1 - t) ** 2) / (2 * TURN_RAMP);
  return TURN_RATE * (t - TURN_RAMP / 2);
}

/** In lengths of the turn. The three pieces are summed apart, because the curve's tightness has a corner between them. */
function turnPosition(t: number): {x: number; z: number} {
  const steps = 12;
  const end = {x: 0, z: 0};
  for (const [from, to] of [
    [0, TURN_RAMP],
    [TURN_RAMP, 1 - TURN_RAMP],
    [1 - TURN_RAMP, 1],
  ] as const) {
    if (from >= t) break;
    const step = (Math.min(t, to) - from) / steps;
    for (let index = 0; index <= steps; index++) {
      const weight = index === 0 || index === steps ? 1 : index % 2 ? 4 : 2;
      const heading = turnHeading(from + index * step);
      end.x += (Math.sin(heading) * weight * step) / 3;
      end.z += (Math.cos(heading) * weight * step) / 3;
    }
  }
  return end;
}

const turnCurvature = (t: number) =>
  (TURN_RATE / TURN_LENGTH) * clamp(Math.min(t / TURN_RAMP, (1 - t) / TURN_RAMP), 0, 1);

/** Per metre; positive towards +x. */
const roadCurvature = (distance: number) =>
  turnCurvature((distance - ENTRY) / TURN_LENGTH) - turnCurvature((distance - SECOND_TURN) / TURN_LENGTH);

export function guideRoadPose(distance: number): RoadSample {
  const d = onRoad(distance);
  if (d <= ENTRY) return {x: -5, z: d - 10, heading: 0};
  if (d < ENTRY + TURN_LENGTH) {
    const t = (d - ENTRY) / TURN_LENGTH;
    const {x, z} = turnPosition(t);
    return {x: -5 + x * TURN_LENGTH, z: -5 + z * TURN_LENGTH, heading: turnHeading(t)};
  }
  if (d <= SECOND_TURN) return {x: -0.5 + (d - ENTRY - TURN_LENGTH), z: -0.5, heading: TURN_ANGLE};
  if (d < SECOND_TURN + TURN_LENGTH) {
    const t = (d - SECOND_TURN) / TURN_LENGTH;
    const {x, z} = turnPosition(t); // the first turn in a mirror
    return {x: 0.5 + z * TURN_LENGTH, z: -0.5 + x * TURN_LENGTH, heading: TURN_ANGLE - turnHeading(t)};
  }
  return {x: 5, z: 9 - (GUIDE_ROUTE_LENGTH - d), heading: 0};
}

export function guideRoadSamples(count = 192): RoadSample[] {
  const pieces = Number.isFinite(count) ? clamp(Math.trunc(count), 8, 512) : 192;
  return Array.from({length: pieces + 1}, (_, index) => guideRoadPose((GUIDE_ROUTE_LENGTH * index) / pieces));
}

/**
 * How one wheel steers, and how far it has rolled, when the rear axle is this far along the road: the inner wheel of a
 * turn steers more and rolls less. The wheel's place is the one in the car's own frame.
 */
export function createGuideWheelMotion(lateral: number, longitudinal: number) {
  const ahead = longitudinal + GUIDE_REAR_AXLE_OFFSET;
  const pieces = 192;
  const piece = GUIDE_ROUTE_LENGTH / pieces;

  const speed = (distance: number) => {
    const curvature = roadCurvature(distance);
    return Math.hypot(1 - curvature * lateral, curvature * ahead);
  };
  const rolled = (from: number, to: number) =>
    ((to - from) * (speed(from) + 4 * speed((from + to) / 2) + speed(to))) / 6;

  const upTo = [0];
  for (let index = 0; index < pieces; index++) {
    upTo.push((upTo[index] ?? 0) + rolled(index * piece, (index + 1) * piece));
  }

  return (distance: number): {steering: number; distance: number} => {
    const d = onRoad(distance);
    const index = Math.min(pieces - 1, Math.floor(d / piece));
    const curvature = roadCurvature(d);
    return {
      steering: Math.atan2(curvature * ahead, 1 - curvature * lateral),
      distance: (upTo[index] ?? 0) + rolled(index * piece, d),
    };
  };
}
