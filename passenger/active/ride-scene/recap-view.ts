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

const GAP = 150; // m between two positions, from which on a straight line would lead through houses
const ON_ROAD = 60; // m; pickups lie beside it

/**
 * The way as a line on the map. Where nobody saw the car for a while, in a tunnel or on a page that was opened anew, it
 * follows the planned road, provided that the car was on it before and after.
 */
export function tripLine(points: readonly LatLng[], planned: Route): LngLat[] {
  return points.flatMap((point, i): LngLat[] => {
    const here: LngLat = [point.lng, point.lat];
    const next = points[i + 1];
    if (!next || planned.length < 2 || metresApart(point, next) < GAP) return [here];
    const from = nearestRoutePoint(planned, point);
    const to = nearestRoutePoint(planned, next);
    if (from.distanceM > ON_ROAD || to.distanceM > ON_ROAD || to.index <= from.index) return [here];
    return [here, from.point, ...planned.slice(from.index + 1, to.index + 1), to.point];
  });
}

const SPACING = 25; // m
const MOST = 400; // points

/** The way that a ride has really taken, thinned as it grows. */
export class TripRecord {
  #points: LatLng[] = [];

  get points(): readonly LatLng[] {
    return this.#points;
  }

  record({lat, lng}: LatLng): void {
    const last = this.#points.at(-1);
    if (last && metresApart({lat, lng}, last) < SPACING) return;
    this.#points.push({lat, lng});
    if (this.#points.length <= MOST) return;
    const end = this.#points.length - 1;
    this.#points = this.#points.filter((_, index) => index % 2 === 0 || index === end);
  }

  forget(): void {
    this.#points = [];
  }
}
