import type {LatLng} from '../../../shared/records.ts';
import {says} from '../../../shared/shown-text.ts';
import {element, isVisible} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {request} from '../ask.ts';
import {passengerSession, shell} from '../state.ts';

const COUNT_AGAIN = 10_000; // ms

let nearbyTimer: ReturnType<typeof setTimeout> | undefined;

let nearbyRevision = 0;

/** Counts the free cars around a place, by default where the map looks, and again for as long as home is shown. */
export function refreshNearby(center?: LatLng | null): void {
  void countCars(center ?? shell.passengerMap?.getCenter());
}

async function countCars(center: LatLng | undefined): Promise<void> {
  clearTimeout(nearbyTimer);
  const arriving = motion()?.pendingScreen?.() === 's-home';
  if (!center || (!isVisible('s-home') && !arriving)) return;

  const revision = ++nearbyRevision;
  const session = passengerSession();
  const query = new URLSearchParams({lat: String(center.lat), lng: String(center.lng), view: 'availability'});
  let cars: number | null;
  try {
    cars = carsIn(await request('GET', `/api/nearby?${query}`));
  } catch {
    cars = null;
  }
  if (revision !== nearbyRevision || !session() || !isVisible('s-home')) return;

  paintCars(cars);
  nearbyTimer = setTimeout(countAgain, COUNT_AGAIN);
}

/** Nobody reads the line on a page in the background; it is counted at once when the passenger is back. */
function countAgain(): void {
  if (document.hidden) document.addEventListener('visibilitychange', countAgain, {once: true});
  else refreshNearby();
}

/** A server of the previous release answers with the cars themselves. */
function carsIn(answer: unknown): number {
  if (Array.isArray(answer)) return answer.length;
  const {count}: {count?: unknown} = Object(answer);
  return Number.isSafeInteger(count) && Number(count) > 0 ? Number(count) : 0;
}

/** Null when the fleet could not be asked. */
function paintCars(cars: number | null): void {
  const line = element('home-cars-chip');
  let text = cars === 1 ? '1 свободна кола наблизо' : `${cars} свободни коли наблизо`;
  if (cars === null) text = 'Няма връзка с автопарка';
  if (cars === 0) text = '';
  if (!says(line, text)) line.textContent = text; // it is read out at every change
  line.hidden = cars === 0;
  line.dataset['state'] = cars === null ? 'error' : cars > 0 ? 'available' : 'empty';
}
