import type {CityRoute} from '../../../local-service/city/city.ts';
import {lasting, onRoad} from '../../../local-service/rides/drive.ts';
import {paceOf} from '../../../local-service/rides/pace.ts';
import {type Reading, Receiver} from '../../../local-service/rides/receiver.ts';
import {metresApart} from '../../../shared/ground.ts';
import type {LatLng, LatLngPair, NavigationSnapshot, RideStatus} from '../../../shared/records.ts';
import {ASSIGNED_AT, fixAt} from './ride.fixture.ts';

type Steps = readonly (readonly [heading: number, metres: number])[];

/** Blocks of a way through town, with a detour around one-way streets. */
const WAY: Steps = [
  [255, 310],
  [345, 240],
  [340, 180],
  [72, 420],
  [95, 160],
  [165, 95],
  [75, 260],
  [350, 330],
];
const PACE = 9; // m/s, lights not counted
const TICK = 100; // ms

/** The corners of a way. */
function corners(steps: Steps): LatLng[] {
  const road: LatLng[] = [{lat: 42.142, lng: 24.752}];
  for (const [heading, metres] of steps) {
    const {lat, lng} = road.at(-1) as LatLng;
    const angle = (heading * Math.PI) / 180;
    const degrees = metres / 111_320;
    const narrow = Math.cos((lat * Math.PI) / 180);
    road.push({lat: lat + Math.cos(angle) * degrees, lng: lng + (Math.sin(angle) * degrees) / narrow});
  }
  return road;
}

const ROAD = corners(WAY);
const lengths = (steps: Steps) =>
  [0, ...steps].map((_, i) => steps.slice(0, i).reduce((sum, [, metres]) => sum + metres, 0));
const LENGTHS = lengths(WAY);

export const DRIVE_END = {...(ROAD.at(-1) as LatLng), address: 'ул. „Гладстон“ 12'};

/** How far a place lies from the road, and how far along it, m. */
export function onDrive(place: LatLng): {beside: number; along: number} {
  const legs = ROAD.slice(1).map((to, i) => {
    const from = ROAD[i] ?? to;
    const length = metresApart(from, to);
    const [a, b] = [metresApart(from, place), metresApart(to, place)];
    const ahead = Math.min(length, Math.max(0, (a * a - b * b + length * length) / (2 * length)));
    return {beside: Math.sqrt(Math.max(0, a * a - ahead * ahead)), along: (LENGTHS[i] ?? 0) + ahead};
  });
  return legs.reduce((nearest, leg) => (leg.beside < nearest.beside ? leg : nearest));
}

/** A way without lights and tunnels. */
export function streetsOf(steps: Steps): CityRoute {
  const alongs = lengths(steps);
  const distance_m = alongs.at(-1) ?? 0;
  return {
    geometry: corners(steps).map(({lat, lng}): LatLngPair => [lat, lng]),
    times_s: alongs.map(metres => metres / PACE),
    distance_m,
    duration_s: distance_m / PACE,
    signals: [],
    tunnels: [],
  };
}

const streets = (tunnel?: [number, number]): CityRoute => ({
  ...streetsOf(WAY),
  signals: [ROAD[2], ROAD[6]].filter(place => place !== undefined),
  tunnels: tunnel ? [tunnel] : [],
});

/** 6 km to the north at 30 m/s, with a slight bend every 150 m. */
export const MOTORWAY: CityRoute = {
  geometry: Array.from({length: 41}, (_, i) => [42.14 + (i * 150) / 111_320, 24.75 + 0.002 * Math.sin(i / 8)]),
  times_s: Array.from({length: 41}, (_, i) => i * 5),
  distance_m: 6000,
  duration_s: 200,
  signals: [],
  tunnels: [],
};

interface Recording {
  seed?: number;
  tunnel?: [number, number];
  route?: CityRoute;
  /** The share of the drive that is over when the passenger opens the map. */
  joined?: number;
  /** What the phone makes of its receiver's reading. */
  phone?: (reading: Reading) => Reading;
}

/** Says every 50 s for a while where it was before, as if that were new. */
export function forgetful(): (reading: Reading) => Reading {
  let told: Reading | null = null;
  return reading => {
    if (!told || reading.at % 50 > 15) told = reading;
    return {...told, at: reading.at};
  };
}

/** A drive with lights, read by a receiver that errs, pauses and is blind in a tunnel (seconds of even driving). */
export function recordedDrive(
  status: RideStatus,
  {seed = 1, tunnel, route = streets(tunnel), joined = 0, phone = reading => reading}: Recording = {},
) {
  const drive = {route, since: 0, pace: paceOf(route, seed)};
  const receiver = new Receiver(drive, seed);
  let seconds = lasting(drive) * joined;
  let last: ReturnType<typeof fixAt> | null = null;
  const read = () => {
    const reading = receiver.read(seconds);
    if (!reading) return null;
    const {at, ...position} = phone(reading);
    last = fixAt(position, seconds - at, position);
    return last;
  };
  if (joined > 0) read();

  return {
    TICK,
    /** What the server knows. */
    snapshot(): NavigationSnapshot {
      const assignment = {driver_id: 'd_1', assigned_at: ASSIGNED_AT};
      const way = {geometry: onRoad(drive, seconds).ahead, approximate: false, duration_s: 300};
      return {ride_id: 'r_1', status, assignment, route: way, ...(last && {position: last}), eta_s: 120};
    },
    /** Drives on for a tick; answers the fix that is due. */
    drive(): ReturnType<typeof fixAt> | null {
      seconds += TICK / 1000;
      return read();
    },
    /** Where the car really is. */
    get place(): LatLng {
      return onRoad(drive, seconds);
    },
    get arrived() {
      return seconds >= lasting(drive);
    },
  };
}
