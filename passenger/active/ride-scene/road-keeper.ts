import {metresApart} from '../../../shared/ground.ts';
import type {Drive} from '../map-scene/vehicle-motion.ts';
import {BEHIND, lengthOf, nearestRoutePoint, shortestAngle} from '../route/geometry.ts';
import type {LngLat, VehiclePose} from '../types.ts';
import {CarWay, nearest} from './car-way.ts';
import {BESIDE, type Seen, Whereabouts} from './whereabouts.ts';

type Road = readonly LngLat[];

const PLACE = 1; // m; a shorter road tells where the car is and not where it drives
const STANDS = 1; // m/s
const FASTEST = 30; // m/s
/** How much of a step is the car's speed, and how much the difference between two positions. */
const TRUST = 0.5;
const CONTRADICTION = 40; // m; then the speed is wrong, not the position
const ACCURACY = 10; // m, of a phone that tells none
/** A first position from before the road, but as young and near as this, means a car that has come onto it meanwhile. */
const ARRIVES = {seconds: 5, metres: 50};
const ROUND_A_CORNER = 90; // m
const LATER = 25; // m that the service may have seen the car further on than its phone tells
const DRAWN = 3; // m; the car is seen on its way
const SHOWN = 1; // m; its way has a road drawn on it
const AT_ITS_ROAD = 5; // m before the beginning of the road on which a car sets off
/** How much way the car is seen to drive at once: so many metres, or seconds at its speed. */
const CATCHES_UP = {metres: 250, seconds: 10};

/** How far a car that stands may seem to move (m), and how fast one still does that has stopped (m/s). */
const WANDERS = {told: {far: CONTRADICTION, fast: 3}, untold: {far: 8, fast: 1.5}};

/**
 * Fixes in a row, each further back by so many metres, that mean a car which drives back. One that also faces back counts
 * twice, and is enough after so many seconds of silence.
 */
const RETURN = {fixes: 3, metres: 5, silence: 15};

/** m/s; 0 for a phone that says nothing, or that the car stands. */
const driving = (speed: number | null | undefined) => (speed && speed >= STANDS ? speed : 0);

export interface Step {
  /** Planned from where the service last saw the car. */
  road: Road;
  fix: Seen;
  /** Seconds between the last fix and this one. */
  gap: number;
  /** Seconds since this one. */
  age: number;
  /** Where the passenger sees the car. */
  drawn: VehiclePose | null;
  /** The trip has begun: a car that still stands is about to set off. */
  setsOff?: boolean;
}

export interface Kept {
  /** The same one again for a car that stays. */
  pose: VehiclePose;
  /** How it gets there from where it is drawn; null where it has not been on its way before. */
  drive: Drive | null;
}

/**
 * Finds where on its way an erring position puts the car: never back, never into the houses beside it, and on at the pace
 * at which it drives. Many phones tell no speed, and some repeat an old place with the speed that the car had there.
 */
export class RoadKeeper {
  /** Holds until another one is known: while a road is planned anew, there is none for a moment. */
  #way: CarWay | null = null;
  #road: Road = [];
  /** Where on the way the newest road begins. */
  #begins = 0;
  readonly #whereabouts = new Whereabouts();

  /** The car as it was last shown, and where on the way that is; null for one that is off it. */
  #pose: VehiclePose | null = null;
  #along = 0;
  /** A position was held against a way before. */
  #met = false;
  /** The car is still drawn on the streets before the way. */
  #comes = false;
  /** m/s; 0 of a car that stands, null of one that nobody has seen drive or stand. */
  #speed: number | null = null;
  /** The lesser of its last two speeds, m/s: a single one may come from a position that has jumped. */
  #pace = 0;
  /** From the shown car to where its phone has seen it, m along the way; a car that stands was seen there when it stopped. */
  #lead = 0;
  /** Where on the way the last fix lay. */
  #last = 0;
  /** Fixes in a row that lay ever further back. */
  #returns = 0;

  /** The car has been put onto a road. */
  get keeps(): boolean {
    return this.#pose !== null;
  }

  forget(): void {
    this.#way = null;
    this.#road = [];
    this.#met = false;
    this.#leave();
  }

  /** What the passenger's trip was planned to be: on which streets its newest road runs, though that may begin beside them. */
  expect(trip: Road): void {
    if (!this.#way && lengthOf(trip) >= PLACE) this.#way = new CarWay(trip);
  }

  /** Null for a car that has left its way, drives back on it, or has not reached it. */
  next({road, ...step}: Step): Kept | null {
    if (road !== this.#road && lengthOf(road) >= PLACE) this.#plan(road);
    const way = this.#way;
    if (!way) return null;
    const {fix, gap, age, drawn} = step;
    const begins = this.#begins;
    const seen = this.#whereabouts.see(way, fix, {gap, near: this.#pose ? this.#along : begins, begins});
    const near = age <= ARRIVES.seconds && metresApart(way.at(begins), fix) < ARRIVES.metres;
    const arrives = seen === 'before' && near && !this.#met;
    this.#met = true;
    if (seen === null || (seen === 'before' && !this.#pose && !arrives)) {
      this.#leave();
      this.#comes = seen === 'before';
      return null;
    }

    const along = seen === 'before' ? begins : seen;
    const pose = this.#pose;
    if (!pose || isElsewhere(way, this.#along, along)) {
      const path = !pose && this.#comes ? pathOver(way, along, drawn) : null;
      this.#comes = path !== null;
      return {pose: this.#begin(way, drawn ? stays(way, along, drawn) : along, fix), drive: this.#drive(path)};
    }
    // What the service plans no more has been driven.
    const measured = Math.max(along, Math.min(begins, along + LATER)) - this.#along;
    const next = this.#follow(way, step, measured, pose);
    return next && {pose: next, drive: this.#drive(drawn && this.#pathFrom(drawn, way))};
  }

  /**
   * A road with the way to it, from a little behind where the car is drawn. Null for a car that is not on its way there, and
   * where the road that is shown already leads from the way to the car and on.
   */
  reachBack(road: Road, shown: Road, drawn: VehiclePose): Road | null {
    if (!this.#pose || lengthOf(road) < PLACE) return null;
    const way = road === this.#road ? this.#way : this.#way?.onto(road, this.#along)?.way;
    const from = way ? placeOf(way, drawn, this.#along) : null;
    if (!way || from === null) return null;
    const [first] = shown;
    const begins = first && way.passes({lng: first[0], lat: first[1]}, SHOWN).length > 0;
    if (begins && nearestRoutePoint(shown, drawn).distanceM <= SHOWN) return null;
    return way.between(Math.max(way.start, from - BEHIND), way.end);
  }

  #drive(path: Road | null): Drive | null {
    return path && {path, speed: this.#pace};
  }

  #pathFrom(drawn: VehiclePose, way: CarWay): Road | null {
    const to = this.#along;
    const from = placeOf(way, drawn, to);
    if (from === null) return this.#comes ? pathOver(way, to, drawn) : null;
    this.#comes = false;
    const most = Math.max(CATCHES_UP.metres, CATCHES_UP.seconds * (this.#speed ?? 0));
    return from === to || Math.abs(from - to) > most ? null : way.between(from, to);
  }

  #leave(): void {
    this.#whereabouts.forget();
    this.#pose = this.#speed = null;
    this.#lead = this.#returns = 0;
    this.#comes = false;
  }

  #plan(road: Road): void {
    const known = this.#way;
    const onto = known?.onto(road, this.#pose ? this.#along : this.#begins) ?? null;
    this.#road = road;
    this.#begins = onto?.begins ?? 0;
    if (!onto || onto.way !== known) {
      this.#way = onto?.way ?? new CarWay(road);
      this.#whereabouts.forget();
      // The car has not been seen on this road: it stands where it would on it.
      const along = onto && this.#pose ? nearestPass(onto.way, this.#pose, this.#along) : null;
      if (along === null || Math.abs(along - this.#along) > ROUND_A_CORNER) this.#leave();
      else this.#along = along;
    }
    this.#whereabouts.notePlanned(this.#begins);
  }

  #begin(way: CarWay, along: number, {speed, heading}: Seen): VehiclePose {
    this.#along = this.#last = along;
    this.#lead = this.#returns = 0;
    this.#speed = driving(speed) || null;
    this.#pace = this.#speed ?? 0;
    const pose = way.at(along);
    this.#pose = this.#speed === null ? facing(pose, heading) : pose;
    return this.#pose;
  }

  #follow(
    way: CarWay,
    {fix, gap, setsOff}: Omit<Step, 'road'>,
    measured: number,
    previous: VehiclePose,
  ): VehiclePose | null {
    const moved = measured - this.#lead;
    if (this.#drivesBack(way, fix, gap, measured)) {
      this.#leave();
      return null;
    }

    const told = driving(fix.speed);
    const before = this.#speed ?? told;
    const wanders = typeof fix.speed === 'number' ? WANDERS.told : WANDERS.untold;
    if (!told && !this.#speed) {
      // One that nobody has seen stand sets off sooner.
      const accuracy = fix.accuracy ?? ACCURACY;
      const stands = this.#speed === 0;
      const wandered = stands ? Math.max(wanders.far, 2 * accuracy) : Math.max(WANDERS.untold.far, 1.2 * accuracy);
      if (moved < wandered) return setsOff ? this.#facingItsRoad(way, previous) : previous;
    }
    const pace = Math.min(FASTEST, moved / gap);
    this.#speed = told || (pace < wanders.fast ? 0 : pace);
    this.#pace = Math.min(before, this.#speed);

    const further = (told ? ((told + before) / 2) * gap : moved) - measured;
    const turnsOff = metresApart(way.at(this.#along + measured), fix) > BESIDE; // for all that is known
    const more = turnsOff ? Math.min(0, further) : further;
    const metres = more < -CONTRADICTION ? measured : measured + Math.min(more, CONTRADICTION) * TRUST;
    const moves = metres >= 0.5;
    this.#lead = moves ? measured - metres : measured;
    if (!moves) return previous;
    this.#along = Math.min(way.end, this.#along + metres);
    this.#pose = way.at(this.#along);
    return this.#pose;
  }

  /** A trip that leads back turns the car at once, as its phone may stay silent for long. */
  #facingItsRoad(way: CarWay, previous: VehiclePose): VehiclePose {
    const left = this.#begins - this.#along;
    const next = way.at(this.#begins + PLACE / 2);
    if (left <= 0 || left > AT_ITS_ROAD || !isAgainst(next.heading, previous.heading)) return previous;
    this.#along = this.#begins;
    this.#lead -= left;
    this.#pose = next;
    return next;
  }

  /** An old place that is told once more lies behind the car too, but the one after it no further back. */
  #drivesBack(way: CarWay, fix: Seen, gap: number, measured: number): boolean {
    const moved = this.#along + measured - this.#last;
    this.#last += moved;
    if (measured >= 0) this.#returns = 0;
    else if (this.#returns < RETURN.fixes) {
      const faces = (fix.speed ?? STANDS) >= STANDS && isAgainst(way.at(this.#along + measured).heading, fix.heading);
      const counts = faces ? (gap > RETURN.silence ? RETURN.fixes : 2) : 1;
      this.#returns = moved > -RETURN.metres ? 0 : this.#returns + counts;
    }
    return this.#returns >= RETURN.fixes;
  }
}

/** Another pass of the way by the same street: far to drive, and yet beside the car. */
function isElsewhere(way: CarWay, from: number, to: number): boolean {
  return Math.abs(to - from) > ROUND_A_CORNER + 2 * metresApart(way.at(from), way.at(to));
}

function nearestPass(way: CarWay, pose: VehiclePose, near: number): number | null {
  const alongs = way.passes(pose, BESIDE).map(({along}) => along);
  return nearest(near, alongs);
}

/** Where on the way a car is drawn, of several passes the one nearest to a place; null of one that is drawn beside it. */
function placeOf(way: CarWay, drawn: VehiclePose, near: number): number | null {
  const passes = way.passes(drawn, DRAWN).filter(({heading}) => !isAgainst(heading, drawn.heading));
  const alongs = passes.map(({along}) => along);
  return nearest(near, alongs);
}

/** A first position a little further back than the car is drawn may err: it need not turn round for that. */
function stays(way: CarWay, along: number, drawn: VehiclePose): number {
  const from = placeOf(way, drawn, along) ?? along;
  return from - along < LATER ? Math.max(from, along) : along;
}

/** What a car drives that comes onto the way at its beginning; null where it would have to fly. */
function pathOver(way: CarWay, to: number, drawn: VehiclePose | null): Road | null {
  if (!drawn || to <= way.start) return null;
  const path: Road = [[drawn.lng, drawn.lat], ...way.between(way.start, to)];
  const detour = 2 * metresApart(drawn, way.at(to)); // of one that is beside that place already
  return lengthOf(path) < Math.min(CATCHES_UP.metres, detour) ? path : null;
}

/** A waiting car need not stand the way in which the trip will begin. */
function facing(pose: VehiclePose, measured: number | null | undefined): VehiclePose {
  return isAgainst(pose.heading, measured) ? {...pose, heading: (pose.heading + 180) % 360} : pose;
}

const isAgainst = (way: number | null, heading: number | null | undefined) =>
  way !== null && typeof heading === 'number' && Math.abs(shortestAngle(way, heading)) > 105;
