import {metresApart} from '../../../shared/ground.ts';
import {nearestRoutePoint, type Route} from '../route/geometry.ts';
import type {LatLng, LngLat} from '../types.ts';

/** Wide enough to be an overview, close enough for the ride map's own detail, which begins at zoom 15. */
export const RECAP_ZOOM = {min: 15.5, max: 17};

const METRES = {lng: 111_320, lat: 110_540}; // of a degree
const PIXEL_METRES = 78_271.517; // at zoom 0 on the equator

interface Room {
  width: number;
  height: number;
}

/**
 * How a finished trip is looked at: whole where it fits, else the longest last stretch of it. The last point is the car.
 */
export function recapView(points: readonly LatLng[], room: Room): {center: LatLng; zoom: number; shown: number} {
  const narrow = Math.cos(((points.at(-1)?.lat ?? 0) * Math.PI) / 180);
  const look = (count: number) => {
    const tail = points.slice(-count);
    const [lats, lngs] = [tail.map(({lat}) => lat), tail.map(({lng}) => lng)];
    const [south, north, west, east] = [Math.min(...lats), Math.max(...lats), Math.min(...lngs), Math.max(...lngs)];
    const width = (east - west) * METRES.lng * narrow;
    const height = (north - south) * METRES.lat;
    const need = Math.max(width / room.width, height / room.height);
    const zoom = need > 0 ? Math.log2((PIXEL_METRES * narrow) / need) : RECAP_ZOOM.max;
    return {center: {lng: (west + east) / 2, lat: (south + north) / 2}, zoom, shown: count};
  };

  const whole = look(points.length);
  if (whole.zoom >= RECAP_ZOOM.min) return {...whole, zoom: Math.min(RECAP_ZOOM.max, whole.zoom)};
  let [low, high] = [1, points.length - 1];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (look(middle).zoom >= RECAP_ZOOM.min) low = middle;
    else high = middle - 1;
  }
  return {...look(low), zoom: RECAP_ZOOM.min};
}

const GAP = 30; // m between two positions, from which on a straight line may lead through houses
/** m from the road, at most and for each metre of the gap: pickups lie beside it. */
const ON_ROAD = {most: 60, share: 0.35};

/**
 * The way as a line on the map. Where nobody saw the car for a while, in a tunnel or on a page that was opened anew, it
 * follows the planned road, provided that the car was on it before and after.
 */
export function tripLine(points: readonly LatLng[], planned: Route): LngLat[] {
  return points.flatMap((point, i): LngLat[] => {
    const here: LngLat = [point.lng, point.lat];
    const next = points[i + 1];
    const gap = next ? metresApart(point, next) : 0;
    if (!next || planned.length < 2 || gap < GAP) return [here];
    const from = nearestRoutePoint(planned, point);
    const to = nearestRoutePoint(planned, next);
    const beside = Math.max(from.distanceM, to.distanceM);
    if (beside > Math.min(ON_ROAD.most, gap * ON_ROAD.share) || to.index <= from.index) return [here];
    return [here, from.point, ...planned.slice(from.index + 1, to.index + 1), to.point];
  });
}

const SPACING = 25; // m
const MOST = 400; // points
const ON_STREET = 3; // m; the shown car keeps to its road

/** What lies between two places of a road on the way from one to the other; nothing where that is not sure. */
function roadBetween(road: Route, from: LatLng, to: LatLng): LatLng[] {
  if (road.length < 2) return [];
  const [start, end] = [nearestRoutePoint(road, from), nearestRoutePoint(road, to)];
  if (start.distanceM > ON_STREET || end.distanceM > ON_STREET) return [];
  const between = road.slice(start.index + 1, end.index + 1).map(([lng, lat]) => ({lat, lng}));
  const way = [from, ...between, to];
  const length = way.slice(1).reduce((sum, place, i) => sum + metresApart(way[i] ?? place, place), 0);
  return length <= 60 + 3 * metresApart(from, to) ? between : [];
}

/** The way that a ride has really taken, corner by corner, thinned as it grows. */
export class TripRecord {
  #points: LatLng[] = [];
  #last: LatLng | null = null;

  get points(): readonly LatLng[] {
    return this.#points;
  }

  /** The car is shown at another place of this road. */
  record({lat, lng}: LatLng, road: Route = []): void {
    const here = {lat, lng};
    const between = this.#last ? roadBetween(road, this.#last, here) : [];
    this.#last = here;
    const recorded = this.#points.at(-1);
    if (between.length === 0 && recorded && metresApart(here, recorded) < SPACING) return;
    this.#points.push(...between, here);
    for (let metres = 1; this.#points.length > MOST; metres *= 2) this.#points = withoutStraights(this.#points, metres);
  }

  forget(): void {
    this.#points = [];
    this.#last = null;
  }
}

/** Leaves out every other point, unless the way bends there by more than so many metres. */
function withoutStraights(points: readonly LatLng[], metres: number): LatLng[] {
  return points.filter((point, i) => {
    const [before, after] = [points[i - 1], points[i + 1]];
    if (i % 2 === 0 || !before || !after) return true;
    const chord: LngLat[] = [before, after].map(({lng, lat}) => [lng, lat]);
    return nearestRoutePoint(chord, point).distanceM > metres;
  });
}
