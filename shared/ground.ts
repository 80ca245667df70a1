import type {LatLng, LatLngPair} from './records.ts';

/** Of latitude, and of longitude at the equator. */
export const METRES_PER_DEGREE = 111_320;

/** Metres east and north of an origin, as if the ground were flat: good for a few streets. */
export function localMetres(origin: LatLng): (point: LatLng) => [east: number, north: number] {
  const eastward = METRES_PER_DEGREE * Math.cos((origin.lat * Math.PI) / 180);
  return ({lat, lng}) => [(lng - origin.lng) * eastward, (lat - origin.lat) * METRES_PER_DEGREE];
}

export function metresApart(origin: LatLng, point: LatLng): number {
  return Math.hypot(...localMetres(origin)(point));
}

/** Whether a place has coordinates, and ones that lie on the earth. */
export function validPosition<Place extends Partial<LatLng>>(place: Place | null | undefined): place is Place & LatLng {
  const {lat, lng} = place ?? {};
  return Number.isFinite(lat) && Number.isFinite(lng) && Math.abs(Number(lat)) <= 90 && Math.abs(Number(lng)) <= 180;
}

/** The same of a point in a line. */
export const validPair = (point: unknown): point is LatLngPair =>
  Array.isArray(point) && point.length === 2 && validPosition({lat: point[0], lng: point[1]});
