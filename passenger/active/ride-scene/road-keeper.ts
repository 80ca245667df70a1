import {unit} from '../../../shared/clamp.ts';
import {metresApart} from '../../../shared/ground.ts';
import {nearestRoutePoint, roadHeading, shortestAngle, splitRoute} from '../route/geometry.ts';
import type {LatLng, LngLat, VehiclePose} from '../types.ts';

type Road = readonly LngLat[];

/** m from a road within which a position still means that road: receivers err by as much between houses. */
const BESIDE = 35;
const SAME = 3; // m; the shown car stands on the road
const STANDS = 1; // m/s
const FASTEST = 30; // m/s
/** How much of a step is the car's speed, and how much the difference between two positions. */
const TRUST = 0.5;
const CONTRADICTION = 40; // m; then the speed is wrong, not the position
const ACCURACY = 10; // m, of a phone that tells none
const REMEMBERED = 300; // vertices of the road behind

/** How far a car that stands may seem to move (m), and how fast one still does that has stopped (m/s). */
const WANDERS = {told: {far: CONTRADICTION, fast: 3}, untold: {far: 8, fast: 1.5}};

/**
 * Fixes in a row, each further back by so many metres, that mean a car which drives back. One that also faces back counts
 * twice, and is enough after so many seconds of silence.
 */
const RETURN = {fixes: 3, metres: 5, silence: 15};

const place = ([lng, lat]: LngLat): LatLng => ({lng, lat});

/** m/s; 0 for a phone that says nothing, or that the car stands. */
const driving = (speed: number | null | undefined) => (speed && speed >= STANDS ? speed : 0);

export interface Step {
  road: Road;
  fix: LatLng & {speed?: number | null; heading?: number | null; accuracy?: number | null};
  /** Where the last fix had put the car. */
  previous: VehiclePose | null;
  /** Seconds between the two. */
  gap: number;
}

type Drive = Omit<Step, 'previous'>;

/**
 * Finds where on its road an erring position puts the car: never back, never into the houses beside it, and on at the pace
 * at which it drives. Many phones tell no speed, and some repeat an old place with the speed that the car had there.
 */
export class RoadKeeper {
  /** Holds until another one is known: while a route is planned anew, there is none for a moment. */
  #road: Road = [];
  /** The road behind the shown car, up to it. */
  #driven: Road = [];
  /** m/s; 0 of a car that stands. */
  #speed = 0;
  /** From the shown car to where its phone has seen it, m along the road; a car that stands was seen there when it stopped. */
  #lead = 0;
  /** Fixes in a row that lay ever further back. */
  #returns = 0;

  /** The car has been put onto a road. */
  get keeps(): boolean {
    return this.#road.length > 1;
  }

  forget(): void {
    this.#road = [];
    this.#driven = [];
    this.#speed = this.#lead = this.#returns = 0;
  }

  /** Answers `previous` itself for a car that stays, and null for one that has left this road or drives back on it. */
  next({previous, ...step}: Step): VehiclePose | null {
    const road = step.road.length > 1 ? step.road : this.#road;
    if (road.length < 2) return null;
    const known = previous && nearestRoutePoint(road, previous).distanceM <= SAME;
    const pose = known ? this.#follow({...step, road}, previous) : this.#begin({...step, road});
    this.#road = pose ? road : [];
    return pose;
  }

  #begin({road, fix}: Drive): VehiclePose | null {
    this.forget();
    this.#speed = driving(fix.speed);
    const {distanceM, index, point} = nearestRoutePoint(road, fix);
    const pose = distanceM <= BESIDE ? onLeg(road, index, point) : null;
    return pose && this.#speed === 0 ? facing(pose, fix.heading) : pose;
  }

  #follow(step: Drive, previous: VehiclePose): VehiclePose | null {
    const {road, fix, gap} = step;
    const {completed, remaining} = splitRoute(road, previous);
    if (this.#driven.length < 2) this.#driven = completed;
    const told = driving(fix.speed);
    const expected = (((told || this.#speed) + this.#speed) / 2) * gap;
    const measured = ahead(remaining, fix, expected, gap) ?? behind(this.#driven, fix);
    const moved = (measured ?? 0) - this.#lead;
    if (measured === null || this.#drivesBack(step, measured, moved)) {
      this.#driven = [];
      this.#lead = 0;
      return null;
    }

    const wanders = typeof fix.speed === 'number' ? WANDERS.told : WANDERS.untold;
    const still = !told && this.#speed === 0;
    if (still && moved < Math.max(wanders.far, 2 * (fix.accuracy ?? ACCURACY))) return previous;
    const pace = Math.min(FASTEST, moved / gap);
    this.#speed = told || (pace < wanders.fast ? 0 : pace);

    const more = (told ? expected : moved) - measured;
    const metres = more < -CONTRADICTION ? measured : measured + Math.min(more, CONTRADICTION) * TRUST;
    const moves = metres >= 0.5;
    this.#lead = moves ? measured - metres : measured;
    if (!moves) return previous;
    const way = stretch(remaining, metres);
    this.#driven = [...this.#driven, ...way.slice(1)].slice(-REMEMBERED);
    const [lng, lat] = way.at(-1) as LngLat;
    return {lng, lat, heading: roadHeading(remaining, way.length - 2) ?? previous.heading};
  }

  /** An old place that is told once more lies behind the car too, but the one after it no further back. */
  #drivesBack({fix, gap}: Drive, measured: number, moved: number): boolean {
    if (measured >= 0) this.#returns = 0;
    else if (this.#returns < RETURN.fixes) {
      const way = roadHeading(this.#driven, nearestRoutePoint(this.#driven, fix, fix.heading).index);
      const faces = (fix.speed ?? STANDS) >= STANDS && isAgainst(way, fix.heading);
      const counts = faces ? (gap > RETURN.silence ? RETURN.fixes : 2) : 1;
      this.#returns = moved > -RETURN.metres ? 0 : this.#returns + counts;
    }
    return this.#returns >= RETURN.fixes;
  }
}

/** How far ahead on its road a position puts the car, m; null when that is not where it is. */
function ahead(road: Road, fix: LatLng, expected: number, gap: number): number | null {
  // First where its speed can have taken it: further on, the road may come back on the other side of the street.
  for (const reach of [expected + CONTRADICTION, 20 + FASTEST * gap]) {
    const part = stretch(road, reach);
    const {distanceM, index, point} = nearestRoutePoint(part, fix);
    if (distanceM <= BESIDE) return lengthOf([...part.slice(0, index + 1), point]) || null;
  }
  return null;
}

/** How far behind the car a position lies on the road that it has driven, as a negative number. */
function behind(driven: Road, fix: LatLng): number | null {
  if (driven.length < 2) return null;
  const {distanceM, index, point} = nearestRoutePoint(driven, fix);
  return distanceM <= BESIDE ? -lengthOf([point, ...driven.slice(index + 1)]) : null;
}

function lengthOf(road: Road): number {
  return road.slice(1).reduce((sum, to, i) => sum + metresApart(place(road[i] ?? to), place(to)), 0);
}

/** The first part of a road. */
function stretch(road: Road, metres: number): LngLat[] {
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

/** A waiting car need not stand the way in which the trip will begin. */
function facing(pose: VehiclePose, measured: number | null | undefined): VehiclePose {
  return isAgainst(pose.heading, measured) ? {...pose, heading: (pose.heading + 180) % 360} : pose;
}

const isAgainst = (way: number | null, heading: number | null | undefined) =>
  way !== null && typeof heading === 'number' && Math.abs(shortestAngle(way, heading)) > 105;

/** Facing along the road. */
function onLeg(road: Road, index: number, [lng, lat]: LngLat): VehiclePose | null {
  const heading = roadHeading(road, index);
  return heading === null ? null : {lng, lat, heading};
}
