import {unit} from '../../../shared/clamp.ts';
import {metresApart} from '../../../shared/ground.ts';
import {
  cumulativeLengths,
  isRestOf,
  lengthOf,
  metresBetween,
  nearestRoutePoint,
  type Route,
  roadHeading,
  shortestAngle,
} from '../route/geometry.ts';
import type {LatLng, LngLat, VehiclePose} from '../types.ts';

const REMEMBERED = 1000; // m of way behind the newest road
const SAME = 3; // m; two roads run through one place
const SIDE_STREET = 60; // m
/** Of a road that begins wherever the service has seen the car: how long that piece is, and how far beside the street, m. */
const BEGINS = {metres: 100, beside: 55};
const ON_IT = 0.2; // m by which one place on a way may be nearer than another
const STREET = 8; // m; two roads run along one street
const SLANT = 10; // m along the street for each one to its side
const STEP = 1; // m; two roads join without a leg across that would turn the car
const ERRS = 30; // m along the street by which a position may be wrong
const EDGE = 0.01; // m; the nearest point of a leg is its end

/** Where the way comes by a position: a street that it takes twice has two. */
export interface Pass {
  /** m from where the way began. */
  along: number;
  distance: number;
  heading: number | null;
}

interface Join {
  way: CarWay;
  /** Where on it the other road begins. */
  begins: number;
}

const place = ([lng, lat]: LngLat): LatLng => ({lng, lat});
const apart = (a: LngLat | undefined, b: LngLat | undefined) => (a && b ? metresBetween(a, b) : 0);

/**
 * What a car drives: the road that the service plans, and before it the one that the car has come. A place on it is a
 * distance, since the way may come by the same house again.
 */
export class CarWay {
  readonly #points: Route;
  /** Of each point, m. */
  readonly #alongs: readonly number[];

  constructor(points: Route, start = 0) {
    this.#points = points;
    this.#alongs = cumulativeLengths(points).map(metres => start + metres);
  }

  get start(): number {
    return this.#alongs[0] ?? 0;
  }

  get end(): number {
    return this.#alongs.at(-1) ?? 0;
  }

  /** Every place within some metres of a position from which the way leads off, there and back, in order. */
  passes(position: LatLng, within: number): Pass[] {
    const found: Pass[] = [];
    let closesIn = true;
    for (let i = 1; i < this.#points.length; i++) {
      const leg = this.#points.slice(i - 1, i + 1);
      const [start, end] = [this.#along(i - 1), this.#along(i)];
      if (end <= start) continue;
      const {distanceM: distance, point} = nearestRoutePoint(leg, position);
      const along = start + apart(leg[0], point);
      const came = closesIn || along > start + EDGE;
      closesIn = along > end - EDGE;
      if (!came || (closesIn && end < this.end) || !(distance <= within)) continue;
      found.push({along, distance, heading: roadHeading(this.#points, i - 1)});
    }
    return found;
  }

  /** Facing along the way. */
  at(along: number): VehiclePose {
    const next = Math.min(
      Math.max(
        1,
        this.#alongs.findIndex(later => later >= along),
      ),
      this.#points.length - 1,
    );
    const index = along >= this.end ? this.#points.length - 1 : next;
    const [from, to] = [this.#points[index - 1], this.#points[index]] as [LngLat, LngLat];
    const [start, end] = [this.#along(index - 1), this.#along(index)];
    const share = end > start ? unit((along - start) / (end - start)) : 1;
    const [lng, lat] = [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
    return {lng, lat, heading: roadHeading(this.#points, index - 1) ?? 0};
  }

  /** The points from one place to another, which may lie behind it. */
  between(from: number, to: number): LngLat[] {
    const [low, high] = from <= to ? [from, to] : [to, from];
    const inner = this.#points.filter((_, i) => this.#along(i) > low && this.#along(i) < high);
    const ends = [low, high].map((along): LngLat => {
      const {lng, lat} = this.at(along);
      return [lng, lat];
    });
    const path = [...ends.slice(0, 1), ...inner, ...ends.slice(1)];
    return from <= to ? path : path.reverse();
  }

  /**
   * The way with another road to its end, and where on it that begins: on this way, nearest to `near`, or in a side street
   * into which the car has turned. Null for a road that is elsewhere.
   */
  onto(planned: Route, near: number): Join | null {
    const road = this.#joining(planned, near);
    const join = this.#isEndedBy(road) ?? this.#changesTo(road, near) ?? this.#leavesFor(road, near);
    const skipped = lengthOf(planned) - lengthOf(road);
    return join && {way: join.way, begins: Math.max(join.way.start, join.begins - skipped)};
  }

  /** The road from where it runs along this way, or has come to it; all of one that leads elsewhere. */
  #joining(road: Route, near: number): Route {
    const next = new CarWay(road);
    const first = road.slice(0, -1).filter((_, i) => next.#along(i) <= BEGINS.metres);
    const distances = first.map(point => nearestRoutePoint(this.#points, place(point)).distanceM);
    const least = Math.min(...distances);
    const along = first.findIndex((_, i) => this.#beside(next.at(next.#along(i) + EDGE), near) !== null);
    const joins = along < 0 ? distances.findIndex(distance => distance < least + ON_IT) : along;
    const strays = distances.slice(0, joins).some(distance => distance > BEGINS.beside);
    const elsewhere = (along < 0 && least > SAME) || strays;
    const leadsBack = along < 0 && this.#isBack(road, near);
    const meets = along < 0 && !leadsBack ? this.#meets(next, near) : null;
    if (meets !== null) return next.between(meets, next.end);
    return this.#fromItsFoot(elsewhere || leadsBack ? road : road.slice(joins));
  }

  /** Where a road whose points lie far apart comes to this way between two of them, m. */
  #meets(road: CarWay, near: number): number | null {
    for (let along = STREET / 2; along < Math.min(BEGINS.metres, road.end); along += STREET / 2) {
      const pose = road.at(along);
      if (nearestRoutePoint(this.#points, pose).distanceM > BEGINS.beside) return null;
      if (this.#beside(pose, near) !== null) return along;
    }
    return null;
  }

  /** Whether a road leads back on the way that the car has come, and not only from a position that has erred forwards. */
  #isBack(road: Route, near: number): boolean {
    const {heading, ...position} = new CarWay(road).at(ERRS);
    return this.passes(position, STREET).some(
      pass => pass.along < near && pass.heading !== null && Math.abs(shortestAngle(pass.heading, heading)) > 135,
    );
  }

  /** A road whose first leg leads straight from beside the street to its next corner. */
  #fromItsFoot(road: Route): Route {
    const [first, corner, ...rest] = road;
    if (!first || !corner) return road;
    const {distanceM, point} = nearestRoutePoint(this.#points, place(first));
    const joins = distanceM <= BEGINS.beside && nearestRoutePoint(this.#points, place(corner)).distanceM <= STREET;
    return joins ? [point, corner, ...rest] : road;
  }

  #isEndedBy(road: Route): Join | null {
    return isRestOf(this.#points, road) ? {way: this, begins: this.end - lengthOf(road)} : null;
  }

  /** Onto a road that runs along the same street: straight to a place so far ahead that the car hardly turns. */
  #changesTo(road: Route, near: number): Join | null {
    if (road.length < 2) return null;
    const next = new CarWay(road);
    const begins = this.#beside(next.at(0), near);
    if (begins === null) return null;
    const from = Math.max(near, begins);
    const car = this.at(from + EDGE); // at a corner it faces the street that follows
    const beside = next.#beside(car, from - begins);
    if (beside === null) return null;

    const reach = beside + SLANT * metresApart(car, next.at(beside));
    const first = Math.min(next.#alongs.filter(along => along <= beside).length, road.length - 1);
    const isStraightTo = (end: number) =>
      road.slice(first, end).every(point => {
        const line: Route = [[car.lng, car.lat], road[end] ?? point];
        return nearestRoutePoint(line, place(point)).distanceM <= SAME;
      });
    let vertex = first;
    while (vertex < road.length - 1 && next.#along(vertex) < reach && isStraightTo(vertex + 1)) vertex++;
    return this.#followedBy(road.slice(vertex), from, begins);
  }

  /** Where the way runs beside a car in its direction. */
  #beside({heading, ...position}: VehiclePose, near: number): number | null {
    const passes = this.passes(position, STREET).filter(
      pass => pass.heading !== null && Math.abs(shortestAngle(pass.heading, heading)) < 45,
    );
    const alongs = passes.map(({along}) => along);
    return nearest(near, alongs);
  }

  /** Into another street. */
  #leavesFor(road: Route, near: number): Join | null {
    const [first] = road;
    if (!first) return null;
    const leaves = (within: number) =>
      nearest(
        near,
        this.passes(place(first), within).map(({along}) => along),
      );
    const last = leaves(SAME) ?? leaves(SIDE_STREET);
    if (last === null) return null;
    const begins = last + metresApart(this.at(last), place(first));
    return this.#turnsBack(road, last, near) ?? this.#followedBy(road, last, begins);
  }

  /** Back along the street on which the car has come on since: it turns round where it is. */
  #turnsBack(road: Route, from: number, near: number): Join | null {
    if (near - from < STEP || near - from > SIDE_STREET || !this.#isBack(road, near)) return null;
    const turns = Math.min(near + STEP, this.end);
    return this.#followedBy([...this.between(turns, from), ...road], turns, 2 * turns - from);
  }

  #followedBy(road: Route, from: number, begins: number): Join {
    const behind = this.between(Math.max(this.start, from - REMEMBERED), from);
    const start = from - lengthOf(behind);
    while (behind.length > 1 && apart(behind.at(-1), road[0]) < STEP) behind.pop();
    return {way: new CarWay([...behind, ...road], start), begins};
  }

  #along(index: number): number {
    return this.#alongs[index] ?? 0;
  }
}

/** Of several places of a way the one that lies nearest to another. */
export const nearest = (near: number, alongs: readonly number[]): number | null =>
  alongs.reduce<number | null>(
    (best, along) => (best === null || Math.abs(along - near) < Math.abs(best - near) ? along : best),
    null,
  );
