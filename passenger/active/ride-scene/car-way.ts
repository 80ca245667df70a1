import {unit} from '../../../shared/clamp.ts';
import {
  cumulativeLengths,
  isRestOf,
  lengthOf,
  metresBetween,
  nearestRoutePoint,
  type Route,
  roadHeading,
} from '../route/geometry.ts';
import type {LatLng, LngLat, VehiclePose} from '../types.ts';

const REMEMBERED = 1000; // m of way behind the newest road
const SAME = 3; // m; two roads run through one place
const SIDE_STREET = 60; // m
const EDGE = 0.01; // m; the nearest point of a leg is its end

/** Where the way comes by a position: a street that it takes twice has two. */
export interface Pass {
  /** m from where the way began. */
  along: number;
  distance: number;
  heading: number | null;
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
  onto(road: Route, near: number): {way: CarWay; begins: number} | null {
    if (isRestOf(this.#points, road)) return {way: this, begins: this.end - lengthOf(road)};
    const [first] = road;
    if (!first) return null;
    const leaves = (within: number) =>
      nearest(
        near,
        this.passes(place(first), within).map(({along}) => along),
      );
    const last = leaves(SAME) ?? leaves(SIDE_STREET);
    if (last === null) return null;
    const behind = this.between(Math.max(this.start, last - REMEMBERED), last);
    const way = new CarWay([...behind, ...road], last - lengthOf(behind));
    return {way, begins: last + apart(behind.at(-1), first)};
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
