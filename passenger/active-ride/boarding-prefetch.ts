import {metresApart} from '../../shared/ground.ts';
import {page} from '../../shared/page-scope.ts';
import type {LatLng} from '../../shared/records.ts';
import {activeRoadStop} from './ride-words.ts';

const ARRIVAL_PREFETCH_SECONDS = 120;
const ARRIVAL_PREFETCH_METRES = 600;

/** Lets the boarding window prepare its scene while the car is on the last few hundred metres. */
export function prefetchArrivalWhenClose({eta, position}: {eta?: number; position?: LatLng}): void {
  const ride = page.currentRide;
  const boarding = page.OstrelBoarding;
  if (ride?.status !== 'assigned' || !boarding?.prefetch) return;
  const soon = eta !== undefined && eta <= ARRIVAL_PREFETCH_SECONDS;
  const near = position && metresApart(activeRoadStop(ride) ?? ride.pickup, position) <= ARRIVAL_PREFETCH_METRES;
  if (soon || near) boarding.prefetch(ride);
}
