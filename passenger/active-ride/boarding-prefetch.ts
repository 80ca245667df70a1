import {metresApart} from '../../shared/ground.ts';
import {page} from '../../shared/page-scope.ts';
import type {Id, LatLng} from '../../shared/records.ts';
import {steadyNow} from '../../shared/steady-clock.ts';
import {isLineWeak} from '../../shared/weak-line.ts';
import {activeRoadStop} from './ride-words.ts';
import {active} from './state.ts';

const CLOSE = {seconds: 120, metres: 600};
/** From here on the scene is needed before anything else. */
const AT_THE_KERB = {seconds: 30, metres: 150};
const MAP_FIRST = 60_000; // ms that a map without its city may hold the scene back

/** The approach of the car that is close. */
let last: {ride: Id; since: number; atTheKerb: boolean} | null = null;

/** Lets the boarding window prepare its scene while the car is on the last few hundred metres. */
export function prefetchArrivalWhenClose({eta, position}: {eta?: number; position?: LatLng}): void {
  const ride = page.currentRide;
  if (ride?.status !== 'assigned') return;
  const distance = position && metresApart(activeRoadStop(ride) ?? ride.pickup, position);
  const within = ({seconds, metres}: typeof CLOSE) =>
    (eta !== undefined && eta <= seconds) || (distance !== undefined && distance <= metres);
  if (!within(CLOSE)) return;
  if (last?.ride !== ride.id) last = {ride: ride.id, since: steadyNow(), atTheKerb: false};
  last.atTheKerb ||= within(AT_THE_KERB);
  page.OstrelBoarding?.prefetch?.(ride);
}

/**
 * Whether the boarding window has to leave the line to the ride's map: on a weak one its scene would hold the first of the
 * city up for half a minute.
 */
export function activeMapComesFirst(): boolean {
  if (active.activeMapReady || !last || last.atTheKerb) return false;
  return steadyNow() - last.since < MAP_FIRST && isLineWeak();
}

/** The map has its city, and the boarding window may go on. */
export function prefetchHeldArrival(): void {
  const ride = page.currentRide;
  if (ride?.status === 'assigned' && last?.ride === ride.id) page.OstrelBoarding?.prefetch?.(ride);
}
