import {metresApart} from '../../../shared/ground.ts';
import {shortestAngle} from '../route/geometry.ts';
import type {LatLng} from '../types.ts';
import type {CarWay, Pass} from './car-way.ts';

/** m from a road within which a position still means that road: receivers err by as much between houses. */
export const BESIDE = 35;

/** What a phone calls its accuracy holds for two positions of three: how far the others may lie, and at most, m. */
const ERRS = {times: 1.5, most: 70};

const ERROR = 12; // m that a position is usually off
const FASTEST = 45; // m/s

/*
 * How much speaks against a place is a plain number: 1 for what happens all the time, 3 for what hardly ever does.
 */
const AGAINST = 3; // the car would drive against its measured heading
/** m that the car may have driven beyond what two positions are apart: this, and more for each second between them. */
const DETOUR = {once: 10, perSecond: 4};
/** m from the beginning of the road that is planned for the car; each one beyond speaks against the place, up to a limit. */
const PLANNED = {within: 60, perMetre: 1 / 40, most: 4};
/** m from a position to the beginning of the way that the car has reached since. */
const BEFORE = {least: 15, most: 300, against: 3, perMetre: 1 / 100};
/** m from where the car is shown. */
const CHANGE = {perMetre: 1 / 40, most: 3};

export interface Seen extends LatLng {
  heading?: number | null;
  speed?: number | null;
  accuracy?: number | null;
}

interface Sight {
  /** Seconds since the last position. */
  gap: number;
  /** Where the car is shown. */
  near: number;
  /** Where the road begins that is planned for it. */
  begins: number;
}

interface Guess {
  along: number;
  against: number;
}

/**
 * Where on its way a car is. One position can't tell where a street is driven twice, so every pass stays open until the
 * positions that follow decide.
 */
export class Whereabouts {
  #guesses: Guess[] = [];
  #last: LatLng | null = null;
  /** Seconds for which the phone has told the last place again and again: the car may have driven all the while. */
  #repeated = 0;

  forget(): void {
    this.#guesses = [];
    this.#last = null;
    this.#repeated = 0;
  }

  /** The service plans a road from here on, so this is about where the car is. */
  notePlanned(begins: number): void {
    for (const guess of this.#guesses) guess.against += farFromPlan(guess.along, begins);
  }

  /** m along the way; null for a position off it, and 'before' for one from streets that lie before it. */
  see(way: CarWay, fix: Seen, {gap, near, begins}: Sight): number | 'before' | null {
    const known = this.#guesses;
    const moved = this.#last ? metresApart(this.#last, fix) : 0;
    const silent = this.#repeated + gap;
    const reached = (along: number) =>
      known.length === 0
        ? farFromPlan(along, begins)
        : Math.min(...known.map(guess => guess.against + driven(along - guess.along, moved, silent)));

    const passes = way
      .passes(fix, Math.max(BESIDE, Math.min(ERRS.times * (fix.accuracy ?? 0), ERRS.most)))
      .map(pass => ({along: pass.along, against: misses(pass, fix), before: false}));
    const waits = near === begins && begins === way.start; // nothing is known of the streets before
    const guesses = [...passes, ...(waits ? liesBefore(way, fix) : [])]
      .map(guess => ({...guess, against: guess.against + reached(guess.along)}))
      .filter(({against}) => against < Number.POSITIVE_INFINITY);
    const least = Math.min(...guesses.map(({against}) => against));
    this.#guesses = guesses.map(({along, against}) => ({along, against: against - least}));
    this.#last = {lat: fix.lat, lng: fix.lng};
    this.#repeated = moved === 0 ? silent : 0;

    // In doubt the car stays on the pass that it is shown on.
    const change = ({along, before}: (typeof guesses)[number]) =>
      before ? CHANGE.most : Math.min(CHANGE.most, Math.abs(along - near) * CHANGE.perMetre);
    const [likeliest] = guesses.sort((a, b) => a.against + change(a) - b.against - change(b));
    return likeliest?.before ? 'before' : (likeliest?.along ?? null);
  }
}

function misses({distance, heading}: Pass, fix: Seen): number {
  const turned = typeof fix.heading === 'number' && heading !== null ? shortestAngle(heading, fix.heading) : 0;
  return (distance / ERROR) ** 2 / 2 + (AGAINST * (1 - Math.cos((turned * Math.PI) / 180))) / 2;
}

function driven(metres: number, moved: number, gap: number): number {
  if (Math.abs(metres) > FASTEST * gap + 2 * BESIDE) return Number.POSITIVE_INFINITY;
  return Math.abs(metres - moved) / (DETOUR.once + DETOUR.perSecond * gap);
}

function farFromPlan(along: number, begins: number): number {
  return Math.min(PLANNED.most, Math.max(0, Math.abs(along - begins) - PLANNED.within) * PLANNED.perMetre);
}

/** A position is older than the road, and may lie on streets of which nothing is known: the car is about to come over its beginning. */
function liesBefore(way: CarWay, fix: Seen) {
  const metres = metresApart(way.at(way.start), fix);
  const possible = metres > BEFORE.least && metres < BEFORE.most;
  return possible ? [{along: way.start, against: BEFORE.against + metres * BEFORE.perMetre, before: true}] : [];
}
