import {metresApart} from '../../../shared/ground.ts';
import type {LatLng, LatLngPair, NavigationSnapshot, RideStatus} from '../../../shared/records.ts';
import {ASSIGNED_AT, fixAt} from './ride.fixture.ts';

/** Blocks of a way through town, with a detour around one-way streets. */
const WAY: [heading: number, metres: number][] = [
  [255, 310],
  [345, 240],
  [340, 180],
  [72, 420],
  [95, 160],
  [165, 95],
  [75, 260],
  [350, 330],
];
const LIGHTS = [
  {at: 545, red: 24},
  {at: 1660, red: 15},
];
const PACE = 11; // m/s
const TICK = 100; // ms

const ROAD: LatLng[] = [{lat: 42.142, lng: 24.752}];
for (const [heading, metres] of WAY) {
  const {lat, lng} = ROAD.at(-1) as LatLng;
  const angle = (heading * Math.PI) / 180;
  const degrees = metres / 111_320;
  const narrow = Math.cos((lat * Math.PI) / 180);
  ROAD.push({lat: lat + Math.cos(angle) * degrees, lng: lng + (Math.sin(angle) * degrees) / narrow});
}
const STARTS = WAY.map((_, i) => WAY.slice(0, i).reduce((sum, [, metres]) => sum + metres, 0));
const LENGTH = WAY.reduce((sum, [, metres]) => sum + metres, 0);

export const DRIVE_END = {...(ROAD.at(-1) as LatLng), address: 'ул. „Гладстон“ 12'};

function along(metres: number) {
  const i = Math.max(
    0,
    STARTS.findLastIndex(start => start <= metres),
  );
  const [heading = 0, length = 1] = WAY[i] ?? [];
  const [from, to] = [ROAD[i] ?? DRIVE_END, ROAD[i + 1] ?? DRIVE_END];
  const share = Math.min(1, (metres - (STARTS[i] ?? 0)) / length);
  const lat = from.lat + (to.lat - from.lat) * share;
  return {lat, lng: from.lng + (to.lng - from.lng) * share, heading, ahead: ROAD.slice(i + 1)};
}

/** How far a place lies from the road, m. */
export function besideRoad(place: LatLng): number {
  const off = ROAD.slice(1).map((to, i) => {
    const from = ROAD[i] ?? to;
    const length = metresApart(from, to);
    const [a, b] = [metresApart(from, place), metresApart(to, place)];
    const ahead = Math.min(length, Math.max(0, (a * a - b * b + length * length) / (2 * length)));
    return Math.sqrt(Math.max(0, a * a - ahead * ahead));
  });
  return Math.min(...off);
}

/**
 * A drive as a phone in a car reports it: a fix every 2 to 5 s that is 5 to 25 m wrong, none in the tunnel, and while the
 * car stands at a light, a position that wanders.
 */
export function recordedDrive(status: RideStatus, {tunnel = [900, 1050], seed = 7} = {}) {
  let state = seed;
  const random = () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
  const lights = LIGHTS.map(light => ({...light}));
  let [metres, speed, nextFix] = [0, 0, 0];
  let last: ReturnType<typeof fixAt> | null = null;

  return {
    /** What the server knows. */
    snapshot(): NavigationSnapshot {
      const {lat, lng, ahead} = along(metres);
      const geometry = [{lat, lng}, ...ahead].map((place): LatLngPair => [place.lat, place.lng]);
      const assignment = {driver_id: 'd_1', assigned_at: ASSIGNED_AT};
      const route = {geometry, approximate: false, duration_s: 300};
      return {ride_id: 'r_1', status, assignment, route, ...(last && {position: last}), eta_s: 120};
    },
    /** Drives on for a tick; answers the fix that is due. */
    drive(): ReturnType<typeof fixAt> | null {
      const seconds = TICK / 1000;
      const light = lights.find(({at, red}) => metres < at && metres > at - 25 && red > 0);
      if (light) light.red -= seconds;
      speed = Math.max(0, speed + Math.max(-4, Math.min(2, (light ? 0 : PACE) - speed)) * seconds);
      metres += speed * seconds;
      nextFix -= TICK;
      const [enters = 0, leaves = 0] = tunnel;
      if (nextFix > 0 || (metres > enters && metres < leaves)) return null;
      nextFix = 2000 + random() * 3000;
      const {lat, lng, heading} = along(metres);
      const accuracy = 5 + random() * 20;
      const error = () => ((random() - 0.5) * accuracy) / 111_320;
      const course = speed > 1 ? heading + (random() - 0.5) * 20 : null;
      last = fixAt({lat: lat + error(), lng: lng + error()}, 0, {accuracy, speed, heading: course});
      return last;
    },
    get arrived() {
      return metres >= LENGTH;
    },
    TICK,
  };
}
