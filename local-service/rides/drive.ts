import type {LatLng, LatLngPair} from '../../shared/records.ts';
import type {CityRoute} from '../city/city.ts';
import {METRES_PER_DEGREE} from '../city/plane.ts';
import type {Pace} from './pace.ts';

/** A route that a car is on, since a moment of the ride clock. */
export interface Drive {
  route: CityRoute;
  since: number;
  /** Without one the car goes evenly. */
  pace?: Pace;
}

export interface OnRoad extends LatLng {
  /** degrees clockwise from north */
  heading: number;
  /** m/s */
  speed: number;
  /** What still lies ahead, from the car on. */
  ahead: LatLngPair[];
  left_s: number;
  /** In a tunnel. */
  covered: boolean;
}

export const lasting = ({route, pace}: Drive): number => pace?.duration_s ?? route.duration_s;

/** Where the car is at a moment of the ride clock. */
export function onRoad(drive: Drive, now: number): OnRoad {
  const seconds = now - drive.since;
  if (!drive.pace) return along(drive.route, seconds);
  const {even_s, speed} = drive.pace.at(seconds);
  return {...along(drive.route, even_s), speed};
}

/** Where a car is `seconds` after it set off; at the end of the route it stands. */
export function along(route: CityRoute, seconds: number): OnRoad {
  const {geometry, times_s, tunnels} = route;
  const end = geometry.length - 1;
  const later = times_s.findIndex(time => time > seconds);
  const next = later === -1 ? end : Math.max(1, later);
  const from = geometry[next - 1] ?? geometry[0] ?? [0, 0];
  const to = geometry[next] ?? from;
  const start = times_s[next - 1] ?? 0;
  const took = (times_s[next] ?? start) - start;
  const share = took > 0 ? Math.min(1, Math.max(0, (seconds - start) / took)) : 1;
  const lat = from[0] + (to[0] - from[0]) * share;
  const lng = from[1] + (to[1] - from[1]) * share;
  const left_s = Math.max(0, route.duration_s - seconds);
  return {
    lat,
    lng,
    heading: bearing(from, to),
    speed: left_s > 0 && took > 0 ? metres(from, to) / took : 0,
    ahead: [[lat, lng], ...geometry.slice(next)],
    left_s,
    covered: tunnels.some(([first, last]) => seconds > first && seconds < last),
  };
}

export function metres([lat, lng]: LatLngPair, [toLat, toLng]: LatLngPair): number {
  const east = (toLng - lng) * Math.cos((lat * Math.PI) / 180);
  return Math.hypot(toLat - lat, east) * METRES_PER_DEGREE;
}

export function bearing([lat, lng]: LatLngPair, [toLat, toLng]: LatLngPair): number {
  const east = (toLng - lng) * Math.cos((lat * Math.PI) / 180);
  return ((Math.atan2(east, toLat - lat) * 180) / Math.PI + 360) % 360;
}
