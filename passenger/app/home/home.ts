import type {BookingPoint, LatLng, NearbyAnswer} from '../../../shared/records.ts';
import {says} from '../../../shared/shown-text.ts';
import {paintMenuName} from '../account/account.ts';
import {bindPlanned, renderSchedBanner} from '../booking/planned.ts';
import {openDest} from '../booking/search.ts';
import {element, isVisible, show} from '../library.ts';
import {clearLayers, mapFor, paintPassengerGps} from '../map-host.ts';
import {motion} from '../neighbours.ts';
import {isLive} from '../ride/ride-record.ts';
import {renderRide} from '../ride/ride-status.ts';
import {afterHop} from '../screens.ts';
import {booking, passengerSession, shell} from '../state.ts';
import {bindHomePlaces, loadRecents, loadSavedPlaces} from './home-places.ts';
import {requestInitialPickup} from './pickup.ts';

export {
  editFavorite,
  loadRecents,
  loadSavedPlaces,
  recentAddressButton,
  recentAddressPoints,
  renderHomeRecents,
  savedPlaceAt,
  saveFavorite,
} from './home-places.ts';

const PICKUP_ZOOM = 16.2;
const COUNT_AGAIN = 10_000; // ms
const FRAME_LIMIT = 300; // ms; the receipt does not wait longer for the map beneath it

/** Shows home, or the live ride when there is one. */
export async function goHome({refreshRecents = true, preserveCamera = false} = {}): Promise<void> {
  booking.stopAddressEditor = null;
  if (shell.currentRide && isLive(shell.currentRide)) {
    renderRide(shell.currentRide);
    return;
  }
  const mapBeneath = prepareHomeUnderReceipt();
  if (mapBeneath !== true && !(await mapBeneath)) return;

  show('s-home');
  const swap = motion()?.swapPending?.();
  if (swap) {
    await swap;
    if (!isVisible('s-home')) return;
  }

  element('home-greeting').textContent = '';
  renderHomePickup();
  renderSchedBanner();

  const host = mapFor('map');
  clearLayers(host);
  host?.map.setMode('explore');
  paintPassengerGps('s-home');

  const {pickup} = booking;
  if (!pickup) requestInitialPickup();
  else if (!preserveCamera) {
    afterHop(() => {
      if (!isVisible('s-home') || booking.pickup !== pickup) return;
      void host?.map.setCenter([pickup.lat, pickup.lng], PICKUP_ZOOM, {offset: homeFocus()});
    });
  }
  refreshNearby(pickup);
  if (refreshRecents) void loadRecents();
  void loadSavedPlaces();
}

/**
 * The finish screen sinks away over the map, so the map must show the present city before it does. False when the
 * passenger has left the finish screen another way meanwhile.
 */
export function prepareHomeUnderReceipt(): true | Promise<boolean> {
  const root = element('mobility-map-root');
  const map = shell.passengerMap;
  const sinks = map && root.hidden && isVisible('s-rate') && motion()?.pushAllowed?.('s-rate', 's-home');
  if (!sinks) return true;

  root.style.visibility = 'hidden';
  root.hidden = false;
  map.resize();
  const drawn = map.whenRendered().catch(() => undefined);
  const late = new Promise(resolve => setTimeout(resolve, FRAME_LIMIT));
  return Promise.race([drawn, late]).then(() => {
    if (isVisible('s-rate')) return true;
    if (root.style.visibility === 'hidden') {
      root.hidden = true;
      root.style.removeProperty('visibility');
    }
    return false;
  });
}

/** Puts a place into the middle of what a sheet leaves free of the map: pixels from the middle of the window. */
export function homeFocus(sheet = element('passenger-booking-dock')): [x: number, y: number] {
  const dock = sheet.getBoundingClientRect();
  if (dock.height === 0) return [0, 0];
  if (window.matchMedia('(orientation: landscape) and (min-width: 480px)').matches)
    return [Math.round(dock.right / 2), 0];
  const covered = Math.min(window.innerHeight - dock.top, window.innerHeight * 0.6);
  return [0, -Math.round(covered / 2)];
}

/** How a point is called on every booking screen. */
export function bookingPlace(point: Partial<BookingPoint> | null | undefined, fallback: string): string {
  const address = point?.address;
  return !address || address.startsWith('Избрана точка:') ? fallback : address;
}

export function renderHomePickup(): void {
  const caption = element('home-pickup-caption');
  const label = element('home-pickup-label');
  caption.hidden = !booking.pickup;
  if (!booking.pickup) {
    const searching = booking.pickupLocationOperation?.initial;
    label.textContent = searching ? 'Търсим местоположението ти…' : 'Избери място на вземане';
    return;
  }
  const address = bookingPlace(booking.pickup, 'Избрано място за вземане');
  const [, near] = /^(?:Близо|Точка) до (.+)$/.exec(address) ?? [];
  caption.textContent = near ? 'Вземане близо до' : 'Вземане от';
  label.textContent = near ?? address;
}

// Free cars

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
    cars = carsIn(await shell.api.get<NearbyAnswer | unknown[]>(`/api/nearby?${query}`));
  } catch {
    cars = null;
  }
  if (revision !== nearbyRevision || !session() || !isVisible('s-home')) return;

  paintCars(cars);
  nearbyTimer = setTimeout(refreshNearby, COUNT_AGAIN);
}

/** A server of the previous release answers with the cars themselves. */
function carsIn(answer: NearbyAnswer | unknown[] | null): number {
  if (Array.isArray(answer)) return answer.length;
  const count = answer?.count;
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

export function bindHome(): void {
  bindHomePlaces();
  bindPlanned();
  element('btn-where').addEventListener('click', () => openDest());
  element('btn-home-pickup').addEventListener('click', () => openDest('pickup'));
  element('btn-menu').addEventListener('click', () => {
    paintMenuName();
    show('s-menu');
  });
}
