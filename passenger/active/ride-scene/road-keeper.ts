import {unit} from '../../../shared/clamp.ts';
import {metresApart} from '../../../shared/ground.ts';
import {nearestRoutePoint, roadHeading, shortestAngle, splitRoute} from '../route/geometry.ts';
import type {LatLng, LngLat, VehiclePose} from '../types.ts';

/** m from a road within which a position still means that road: receivers err by as much between houses. */
const BESIDE = 35;
const SAME = 3; // m; the shown car stands on the road
const STANDS = 1; // m/s
const FASTEST = 30; // m/s
/** How much of a step is the car's speed, and how much the difference between two positions. */
const TRUST = 0.5;
const CONTRADICTION = 40; // m; then the speed is wrong, not the position

const place = ([lng, lat]: LngLat): LatLng => ({lng, lat});

export interface Step {
  road: readonly LngLat[];
  fix: LatLng & {speed?: number | null; heading?: number | null};
  /** Where the last fix had put the car, and how fast that was. */
  previous: VehiclePose | null;
  previousSpeed: number;
  /** Seconds between the two. */
  gap: number;
}

/**
 * Where on its road an erring position puts the car: never back, never into the houses beside it, and on at the pace at
 * which it drives. Answers `previous` itself for a car that stays, and null for one that is not on this road.
 */
export function keepToRoad({road, fix, previous, previousSpeed, gap}: Step): VehiclePose | null {
  if (road.length < 2) return null;
  const known = previous && nearestRoutePoint(road, previous).distanceM <= SAME ? previous : null;
  const speed = Math.max(0, fix.speed ?? previousSpeed);
  if (!known) {
    const {distanceM, index, point} = nearestRoutePoint(road, fix);
    const pose = distanceM <= BESIDE ? onLeg(road, index, point) : null;
    return pose && speed < STANDS ? facing(pose, fix.heading) : pose;
  }
  const {remaining} = splitRoute(road, known);
  const driven = ((speed + previousSpeed) / 2) * gap;
  // First where its speed can have taken it: further on, the road may come back on the other side of the street.
  for (const reach of [driven + CONTRADICTION, 20 + FASTEST * gap]) {
    const ahead = stretch(remaining, reach);
    const {distanceM, index, point} = nearestRoutePoint(ahead, fix);
    if (!(distanceM <= BESIDE)) continue;
    if (speed < STANDS && previousSpeed < STANDS) return known;
    const measured = lengthOf([...ahead.slice(0, index + 1), point]);
    const trust = Math.abs(measured - driven) < CONTRADICTION ? TRUST : 0;
    const step = measured + (driven - measured) * trust;
    return step < 0.5 ? known : endOf(ahead, step);
  }
  return null;
}

function lengthOf(road: readonly LngLat[]): number {
  return road.slice(1).reduce((sum, to, i) => sum + metresApart(place(road[i] ?? to), place(to)), 0);
}

/** The first part of a road. */
function stretch(road: readonly LngLat[], metres: number): LngLat[] {
  const part: LngLat[] = [];
  let left = metres;
  for (const [i, to] of road.entries()) {
    const from = road[i - 1];
    const length = from ? metresApart(place(from), place(to)) : 0;
    if (from && length > left) {
      const share = unit(left / length);
      part.push([from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share]);
      break;
    }
    left -= length;
    part.push(to);
  }
  return part;
}

function endOf(road: readonly LngLat[], metres: number): VehiclePose | null {
  const driven = stretch(road, metres);
  const end = driven.at(-1);
  return end ? onLeg(road, driven.length - 2, end) : null;
}

/** A waiting car need not stand the way in which the trip will begin. */
function facing(pose: VehiclePose, measured: number | null | undefined): VehiclePose {
  const turned = typeof measured === 'number' && Math.abs(shortestAngle(pose.heading, measured)) > 105;
  return turned ? {...pose, heading: (pose.heading + 180) % 360} : pose;
}

/** Facing along the road. */
function onLeg(road: readonly LngLat[], index: number, [lng, lat]: LngLat): VehiclePose | null {
  const heading = roadHeading(road, index);
  return heading === null ? null : {lng, lat, heading};
}
