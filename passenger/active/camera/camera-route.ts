import {smoothUnit} from '../../../shared/clamp.ts';
import type {RideStatus} from '../../../shared/records.ts';
import type {LatLng, LngLat, NavigationCue} from '../types.ts';
import {type TurnFraming, wrappedDifference} from './camera.ts';
import {direction, type GroundOffset, groundOffset, isGroundPoint} from './ground-fit.ts';

/*
 * What the road ahead looks like, for the camera and for the turn that the passenger is shown. It is read once for each
 * accepted fix, never on a frame. Roads are in map order, longitude first, from the car on; lengths are metres.
 */

type Road = readonly LngLat[];

const CAMERA_ROAD = {length: 500, points: 256};
const FITS = 25; // between the car and the first point of a road that is its own
const LEG = 3; // a shorter piece says nothing about a direction

const BEND = {
  within: 220,
  angle: 0.52, // radians
};

const TURN = {
  least: 250, // how far the road is read at a stand
  haste: 150, // and so much further at full speed
  fullSpeed: 22, // m/s
  road: 80, // of road that must be there
  within: 160,
  angle: 30, // degrees
  keeps: 20, // degrees that the outgoing street may sway
  street: 80, // of it that is read
  noise: 20, // a shorter street is none
};

const CUE = {age: 60_000, accuracy: 60, offRoad: 45, least: 80};

const place = ([lng, lat]: LngLat): LatLng => ({lng, lat});
const length = ({east, north}: GroundOffset) => Math.hypot(east, north);
const compass = (offset: GroundOffset) => (direction(offset) + 360) % 360;

function isRoadPoint(point: unknown): point is LngLat {
  if (!Array.isArray(point)) return false;
  const [lng, lat] = point;
  return Number.isFinite(lng) && Number.isFinite(lat) && Math.abs(lng) <= 180 && Math.abs(lat) < 85;
}

/** A split route may still be the whole planned line, far from the car: good for an overview, not for this camera. */
export function passengerCameraRouteFits(road: Road, position: LatLng | null | undefined): boolean {
  const [first] = road;
  if (!isGroundPoint(position) || road.length < 2 || !isRoadPoint(first)) return false;
  return length(groundOffset(position, place(first))) <= FITS;
}

/** The near part of a road, cut exactly; empty when that part holds anything but places. */
export function passengerCameraRoute(road: Road): LngLat[] {
  const [first] = road;
  if (!isRoadPoint(first)) return [];
  const near = [first];
  let travelled = 0;
  let from = first;
  for (let i = 1; i < road.length && near.length < CAMERA_ROAD.points && travelled < CAMERA_ROAD.length; i++) {
    const to = road[i];
    if (!isRoadPoint(to)) return [];
    const step = length(groundOffset(place(from), place(to)));
    const left = CAMERA_ROAD.length - travelled;
    if (step > left) {
      const share = left / step;
      near.push([from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share]);
      break;
    }
    near.push(to);
    travelled += step;
    from = to;
  }
  return near;
}

interface Leg extends GroundOffset {
  /** Along the road. */
  start: number;
  length: number;
  heading: number;
}

function* steps(road: Road): Generator<GroundOffset> {
  let from: LatLng | null = null;
  for (const point of road) {
    const to = place(point);
    if (from) yield groundOffset(from, to);
    from = to;
  }
}

/** 0 when a point of it is none. */
export function remainingRouteDistance(road: Road): number {
  let distance = 0;
  for (const step of steps(road)) distance += length(step);
  return Number.isFinite(distance) ? distance : 0;
}

/** Infinite when no bend is within reach. */
export function nextRouteTurnDistance(road: Road): number {
  let travelled = 0;
  for (let i = 1; i < road.length - 1; i++) {
    const [before, here, after] = [road[i - 1], road[i], road[i + 1]];
    if (!before || !here || !after) break;
    const incoming = length(groundOffset(place(before), place(here)));
    travelled += incoming;
    if (!(travelled <= BEND.within)) break;
    // Both measured at the bend.
    const back = groundOffset(place(here), place(before));
    const out = groundOffset(place(here), place(after));
    if (incoming < LEG || length(out) < LEG) continue;
    const turn = Math.atan2(
      -back.east * out.north + back.north * out.east,
      -back.east * out.east - back.north * out.north,
    );
    if (Math.abs(turn) > BEND.angle) return travelled;
  }
  return Number.POSITIVE_INFINITY;
}

/** The next turn as the camera should frame it; null without a real one. Short noisy legs and sparse lines are none. */
export function passengerRouteTurnFraming(
  road: Road,
  speed = 0,
): (TurnFraming & {horizon: number; extent: number}) | null {
  if (road.length < 3 || !road.every(isRoadPoint)) return null;
  const horizon = TURN.least + TURN.haste * smoothUnit(speed / TURN.fullSpeed);
  const legs: Leg[] = [];
  let extent = 0;
  for (const step of steps(road)) {
    const whole = length(step);
    if (whole < LEG) continue;
    const counted = Math.min(whole, horizon - extent);
    legs.push({...step, start: extent, length: counted, heading: compass(step)});
    extent += counted;
    if (extent >= horizon) break;
  }
  const [incoming, ...later] = legs;
  if (extent < TURN.road || !incoming || later.length === 0) return null;

  for (const [index, {start, heading}] of later.entries()) {
    if (start > TURN.within) return null;
    if (Math.abs(wrappedDifference(heading, incoming.heading)) < TURN.angle) continue;
    const street = streetFrom(later.slice(index));
    if (street.length < TURN.noise) continue;
    return {
      distance: start,
      incomingHeading: incoming.heading,
      outgoingHeading: street.heading,
      angle: wrappedDifference(street.heading, incoming.heading),
      horizon,
      extent,
    };
  }
  return null;
}

/** The stretch that keeps the direction of its first leg. */
function streetFrom(legs: readonly Leg[]): {length: number; heading: number} {
  const [first] = legs;
  let gathered = 0;
  const sum = {east: 0, north: 0};
  for (const leg of legs) {
    if (gathered >= TURN.street || !first || Math.abs(wrappedDifference(leg.heading, first.heading)) > TURN.keeps)
      break;
    const counted = Math.min(leg.length, TURN.street - gathered);
    const share = counted / length(leg);
    sum.east += leg.east * share;
    sum.north += leg.north * share;
    gathered += counted;
  }
  return {length: gathered, heading: compass(sum)};
}

/** The turn that the passenger is shown. It tells the road's shape and nothing else; null where even that is unsure. */
export function passengerRouteGuidance({
  remaining,
  position,
  ageMs,
  status,
  approximate = false,
}: {
  remaining: Road;
  /** The newest fix as it was reported. */
  position: (LatLng & {accuracy?: number | null; speed?: number | null}) | null | undefined;
  ageMs: number;
  status: RideStatus | null | undefined;
  approximate?: boolean;
}): NavigationCue | null {
  const [first] = remaining;
  if (status !== 'in_progress' || approximate || !isGroundPoint(position) || !(ageMs >= 0 && ageMs < CUE.age))
    return null;
  if (!first || remaining.length < 2 || !remaining.every(isRoadPoint)) return null;
  if ((position.accuracy ?? 0) > CUE.accuracy) return null;
  if (length(groundOffset(position, place(first))) > CUE.offRoad) return null;
  const remainingM = remainingRouteDistance(remaining);
  if (remainingM < CUE.least) return null;

  const turn = passengerRouteTurnFraming(remaining, position.speed ?? 0);
  if (!turn) return {direction: 'straight', distanceM: null, remainingM};
  return {direction: turn.angle > 0 ? 'right' : 'left', distanceM: turn.distance, remainingM};
}
