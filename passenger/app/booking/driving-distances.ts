import {distanceText} from '../../../shared/distance-text.ts';
import type {BookingPoint, LatLng} from '../../../shared/records.ts';
import {ask} from '../ask.ts';
import {addressMetric, destinationAccess, streetWithoutNumber} from './address-rows.ts';

let destinationDistanceRequest: AbortController | null = null;

export const measuringDistances = (): boolean => destinationDistanceRequest !== null;

export function stopDestinationDistances(): void {
  destinationDistanceRequest?.abort();
  destinationDistanceRequest = null;
}

/**
 * Adds to each result of a destination search how far the car has to drive. They are a help for choosing among places
 * with the same name: the results never wait for them.
 */
export async function showDrivingDistances(
  places: BookingPoint[],
  origin: LatLng,
  {list, current}: {list: HTMLElement; current(): boolean},
): Promise<void> {
  // Where the passenger will get out is still open for a large place and for a street without a number.
  const reachable = [...places.entries()].flatMap(([index, place]) => {
    const access = destinationAccess(place, {field: 'dropoff', saving: false});
    if (!access && (place.confirm_dropoff_on_map || streetWithoutNumber(place))) return [];
    const {lat, lng} = access ?? place;
    return [{index, lat, lng}];
  });
  if (reachable.length === 0) return;

  stopDestinationDistances();
  const request = new AbortController();
  destinationDistanceRequest = request;
  const body = {
    pickup: {lat: origin.lat, lng: origin.lng},
    destinations: reachable.map(({lat, lng}) => ({lat, lng})),
  };
  const {signal} = request;
  const distances = await ask('POST', '/api/geo/destination-distances', {body, signal, read: distancesFrom}).catch(
    () => null,
  );
  if (destinationDistanceRequest === request) destinationDistanceRequest = null;
  if (signal.aborted || !current()) return;

  let shown = 0;
  for (const [position, {index}] of reachable.entries()) {
    const metres = distances?.[position];
    const metrics = list.querySelector(`[data-index="${index}"] .metrics`);
    if (typeof metres !== 'number' || !Number.isFinite(metres) || metres < 0 || !metrics) continue;
    metrics.insertAdjacentHTML('afterbegin', addressMetric('car', `${distanceText(metres)} с кола`));
    shown++;
  }
  if (shown > 0) return;
  const notice = document.createElement('p');
  notice.className = 'note';
  notice.textContent = 'Разстоянието с кола в момента е недостъпно.';
  list.append(notice);
}

function distancesFrom(answer: unknown): unknown[] | null {
  const {distances_m: distances}: {distances_m?: unknown} = Object(answer);
  return Array.isArray(distances) ? distances : null;
}
