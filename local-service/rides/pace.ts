import {type Chance, chanceFrom} from '../city/chance.ts';
import type {CityRoute} from '../city/city.ts';
import {at} from '../city/plane.ts';
import {bearing, metres} from './drive.ts';

/** How a car really gets along a route: it brakes for corners, stands at red lights and picks up speed again. */
export interface Pace {
  duration_s: number;
  /** After so many seconds: the moment of the even drive at which it would be in the same place, and m/s. */
  at(seconds: number): {even_s: number; speed: number};
}

const STEP = 10; // m between two stations
const SPEED_UP = 1.5; // m/s²
const SLOW_DOWN = 1.9; // m/s²
const LIGHT = 9; // s that the even drive counts for a traffic light
const STOP_LINE = 11; // m before the middle of the crossing
const WALKING = 1.4; // m/s; slower than this nobody rolls

interface Station {
  along: number;
  even_s: number;
  /** The most that the road allows here, m/s. */
  speed: number;
  /** Seconds that the car stands. */
  stands: number;
}

export function paceOf(route: CityRoute, seed: number): Pace {
  const stations = layStations(route, chanceFrom(`pace ${seed}`));
  for (let i = 1; i < stations.length; i++) limit(at(stations, i), at(stations, i - 1), SPEED_UP);
  for (let i = stations.length - 2; i >= 0; i--) limit(at(stations, i), at(stations, i + 1), SLOW_DOWN);

  const moments: {seconds: number; even_s: number; speed: number}[] = [];
  let seconds = 0;
  stations.forEach(({along, even_s, speed, stands}, i) => {
    const before = stations[i - 1];
    if (before) seconds += (along - before.along) / Math.max(WALKING, (speed + before.speed) / 2);
    moments.push({seconds, even_s, speed});
    if (!stands) return;
    seconds += stands;
    moments.push({seconds, even_s, speed: 0});
  });

  return {
    duration_s: seconds,
    at(asked) {
      const later = moments.findIndex(moment => moment.seconds > asked);
      if (later <= 0) return later === 0 ? {even_s: 0, speed: 0} : {even_s: route.duration_s, speed: 0};
      const [from, to] = [at(moments, later - 1), at(moments, later)];
      const share = (asked - from.seconds) / (to.seconds - from.seconds);
      const mix = (one: number, other: number) => one + (other - one) * share;
      return {even_s: mix(from.even_s, to.even_s), speed: mix(from.speed, to.speed)};
    },
  };
}

/** Nobody gets faster or slower than a car can between two stations. */
function limit(station: Station, neighbour: Station, change: number) {
  const reach = Math.sqrt(neighbour.speed ** 2 + 2 * change * Math.abs(station.along - neighbour.along));
  station.speed = Math.min(station.speed, reach);
}

function layStations({geometry, times_s, signals}: CityRoute, chance: Chance): Station[] {
  const lit = (spot: (typeof geometry)[number]) => signals.some(({lat, lng}) => metres(spot, [lat, lng]) < 1);
  const stations: Station[] = [{along: 0, even_s: 0, speed: 0, stands: 0}];
  let along = 0;
  for (let i = 1; i < geometry.length; i++) {
    const [from, to] = [at(geometry, i - 1), at(geometry, i)];
    const length = metres(from, to);
    const [start, end] = [at(times_s, i - 1), at(times_s, i)];
    const light = lit(to);
    const speed = length / Math.max(0.5, end - start - (light ? LIGHT : 0));
    const pieces = Math.max(1, Math.ceil(length / STEP));
    for (let k = 1; k <= pieces; k++) {
      const share = k / pieces;
      stations.push({along: along + length * share, even_s: start + (end - start) * share, speed, stands: 0});
    }
    along += length;
    const next = geometry[i + 1];
    if (next) at(stations, -1).speed = Math.min(speed, cornerSpeed(bearing(from, to), bearing(to, next)));
    if (light && chance.likely(0.55)) {
      const line = stations.findLast(station => station.along <= along - STOP_LINE);
      if (line) Object.assign(line, {speed: 0, stands: chance.range(7, 36)});
    }
  }
  Object.assign(at(stations, -1), {speed: 0});
  return stations;
}

function cornerSpeed(before: number, after: number): number {
  const turn = Math.abs(((after - before + 540) % 360) - 180);
  return turn < 12 ? Number.POSITIVE_INFINITY : Math.max(3.5, 15 - turn / 7);
}
