import {PLOVDIV} from '../../../shared/lib/formats.ts';
import {page} from '../../../shared/page-scope.ts';
import type {BookingPoint, ReverseAnswer} from '../../../shared/records.ts';
import type {MobilitySceneProxy} from '../../active/types.ts';
import {element, isVisible, toast, visibleScreen} from '../../page/library.ts';
import {addressFrom} from '../answers.ts';
import {ask} from '../ask.ts';
import {orderRunning} from '../booking/edit-lock.ts';
import {addressSearch} from '../booking/search-state.ts';
import {followPosition, paintPassengerGps, syncPassengerGpsWatch, updatePassengerGpsFix} from '../device-position.ts';
import {pickupFieldText} from '../formats.ts';
import {homeFocus, mapFor} from '../map-host.ts';
import {currentRide} from '../ride/known-rides.ts';
import {go} from '../screen-table.ts';
import {
  booking,
  type GpsObservation,
  type LocateOperation,
  passengerSession,
  passengerSessionCurrent,
  shell,
} from '../state.ts';
import {refreshNearby} from './free-cars.ts';
import {renderHomePickup} from './pickup-card.ts';
import {ACCURACY, acquireAutomaticPickupFix} from './pickup-fix.ts';
import {improveAutomaticPickupLabel, pickupAddressAtFix, refinePickupLabelFromGps} from './pickup-label.ts';

const STALE = 60_000; // ms; a passenger who was away that long may stand elsewhere
const REVERSE_LIMIT = 8000; // ms
const LONGEST_WAIT = 9000; // ms that a chosen destination waits; the phone's question for the position may stay unanswered

const NO_PERMISSION = 'Разреши достъп до местоположението от настройките на приложението.';
const NO_GEOLOCATION = 'Разреши местоположението в настройките на телефона или избери адрес.';
const NO_ANSWER = 'GPS не отговори навреме. Опитай отново или избери точка на картата.';
const NO_FIX = 'GPS още не е достатъчно точен. Излез на открито или посочи мястото на картата.';
const OUTSIDE = 'Местоположението е извън зоната на обслужване. Избери адрес в Пловдив.';
const NO_ADDRESS = 'Адресът не се зареди. Опитай отново или посочи място на картата.';
const NO_LOCATION = 'Не получихме местоположение. Избери адрес ръчно.';

/** Finds the pickup from the device's position, once, when home opens without one. */
export function requestInitialPickup(): void {
  const wanted =
    !booking.initialPickupRequested &&
    !booking.pickup &&
    !booking.pickupLocationOperation &&
    !currentRide &&
    !document.hidden;
  const possible = !page.OstrelIOSPassenger && 'geolocation' in navigator && passengerSessionCurrent();
  if (!wanted || !possible) return;
  booking.initialPickupRequested = true;
  void locatePassengerPickup(false, true);
}

/** The destination that was waiting for an automatic pickup when the page went away. */
let interrupted: LocateOperation['destination'];

const stillWaits = (destination: LocateOperation['destination']) =>
  destination !== undefined &&
  booking.dropoff === destination.point &&
  destination.search === addressSearch.generation &&
  isVisible(destination.screen);

/** The booking goes on once the pickup is found, or asks for it when that takes too long. */
export function waitForPickup(operation: LocateOperation, destination: NonNullable<typeof interrupted>): void {
  operation.destination = destination;
  setTimeout(() => {
    const waits = booking.pickupLocationOperation === operation && operation.destination === destination;
    if (!waits || !stillWaits(destination) || !passengerSessionCurrent()) return;
    stopPassengerLocate();
    go.on();
  }, LONGEST_WAIT);
}

/** Looks again after the page was away. */
export function resumeHomePickup(): void {
  const waiting = interrupted;
  interrupted = undefined;
  if (stillWaits(waiting) && passengerSessionCurrent()) {
    requestInitialPickup();
    go.on();
    return;
  }
  const free = !booking.pickupLocationOperation && !currentRide;
  if (!shell.passengerBootReady || !isVisible('s-home') || !free) return;
  forgetStalePickup();
  requestInitialPickup();
}

/** An automatic pickup follows the passenger for as long as nothing is being booked from it. */
export function forgetStalePickup(): void {
  const automatic = booking.lastAutomaticPickup;
  if (automatic && automatic.point === booking.pickup && Date.now() - automatic.time > STALE) {
    booking.pickup = null;
    booking.pickupConfirmed = false;
    booking.initialPickupRequested = false;
    booking.lastAutomaticPickup = null;
    renderHomePickup();
  }
}

/** Ends a running request at once, without a word. */
export function stopPassengerLocate(): void {
  const operation = booking.pickupLocationOperation;
  if (!operation) return;
  booking.pickupLocationOperation = null;
  operation.controller.abort();
  operation.setLoading(false);
}

/** The page was hidden or paused: a running request ends and an automatic one may start again later. */
export function pausePassengerLocate(): void {
  const operation = booking.pickupLocationOperation;
  if (operation?.initial) {
    booking.initialPickupRequested = false;
    interrupted = operation.destination;
  }
  stopPassengerLocate();
}

/**
 * Takes the device's position as the pickup. `initial` is the automatic one of home, which never complains and lets
 * the passenger type a destination meanwhile; `fromSearch` is the search's button, whose point is confirmed on the map.
 */
export async function locatePassengerPickup(fromSearch = false, initial = false): Promise<void> {
  const button = element<HTMLButtonElement>(fromSearch ? 'btn-dest-locate' : 'btn-home-locate');
  if (button.disabled || !passengerSessionCurrent() || (initial ? booking.passengerOrderPending : orderRunning()))
    return;
  if (!('geolocation' in navigator)) {
    toast(NO_GEOLOCATION, 'error');
    return;
  }

  const session = passengerSession();
  const search = addressSearch.generation;
  const {pickup} = booking;
  const controller = new AbortController();
  const operation: LocateOperation = {
    initial,
    controller,
    acceptsScreen: screen => screen === (fromSearch ? 's-dest' : 's-home') || (initial && choosesDestination(screen)),
    setLoading: loading => paintLocating(button, {loading, fromSearch, initial}),
  };
  const current = () =>
    booking.pickupLocationOperation === operation &&
    session() &&
    booking.pickup === pickup &&
    operation.acceptsScreen(visibleScreen() ?? '') &&
    (!fromSearch || (search === addressSearch.generation && addressSearch.field === 'pickup'));
  /** A page that went away in the middle of the automatic request tries again when it is back. */
  const abandoned = () => {
    if (!current()) return true;
    if (!initial || !document.hidden) return false;
    booking.initialPickupRequested = false;
    return true;
  };

  stopPassengerLocate();
  booking.pickupLocationOperation = operation;
  operation.setLoading(true);
  const map = mapFor('map')?.map;

  try {
    let shown: GpsObservation | null = null;
    const fix =
      initial && 'watchPosition' in navigator.geolocation
        ? await acquireAutomaticPickupFix(navigator.geolocation, controller.signal, (better, first) => {
            if (!current() || document.hidden) return;
            if (first) {
              shown = better;
              const zoom = better.accuracy <= ACCURACY.usable ? 17 : 16;
              void map?.setCenter([better.lat, better.lng], zoom, {duration: 0, offset: homeFocus()});
            }
            paintPassengerGps();
          })
        : await onePosition(initial, current);
    if (abandoned()) return;
    if (!fix) throw new Error(NO_FIX);

    shell.passengerGpsEnabled = true;
    syncPassengerGpsWatch();
    if (!fromSearch && fix !== shown) {
      const offset = homeFocus();
      void map?.setCenter([fix.lat, fix.lng], 17, initial ? {duration: 0, offset} : {offset});
    }
    paintPassengerGps();

    if (!fromSearch && pickup && pickup !== booking.lastAutomaticPickup?.point) {
      refreshNearby(fix); // a pickup that the passenger chose stays
      return;
    }
    if (initial && fix.accuracy > ACCURACY.usable) return;

    const answer = await addressAt(fix, initial, controller);
    if (abandoned()) return;
    if (!answer.in_service_area) {
      if (!fromSearch) showCity(map);
      throw new Error(OUTSIDE);
    }

    const previousSelection = {
      pickup,
      confirmed: booking.pickupConfirmed,
      automatic: booking.lastAutomaticPickup,
    };
    const point: BookingPoint = {lat: fix.lat, lng: fix.lng, address: pickupAddressAtFix(answer.address, fix)};
    booking.pickup = point;
    booking.pickupConfirmed = !fromSearch;
    booking.lastAutomaticPickup = fromSearch ? null : {point, time: fix.observed_at, accuracy: fix.accuracy};
    if (initial && isVisible('s-dest')) {
      element<HTMLInputElement>('inp-pickup').value = pickupFieldText(point.address);
    }
    renderHomePickup();

    if (fromSearch) {
      go.pin('pickup', {gpsFix: fix, previousSelection});
    } else {
      improveAutomaticPickupLabel(point, fix);
      refreshNearby(fix);
    }
  } catch (failure) {
    if (!initial && current()) toast(explain(failure), 'error');
  } finally {
    if (booking.pickupLocationOperation === operation) {
      booking.pickupLocationOperation = null;
      operation.setLoading(false);
      if (stillWaits(operation.destination) && session()) go.on();
    }
  }
}

/** Somebody far away sees the city in which the taxis drive, since around them there may be no map at all. */
function showCity(map: MobilitySceneProxy | undefined): void {
  const [lat, lng] = PLOVDIV;
  void map?.setCenter([lat, lng], 16.2, {duration: 0, offset: homeFocus()});
  refreshNearby({lat, lng});
}

/** The search for a destination, and for nothing else. */
function choosesDestination(screen: string): boolean {
  return screen === 's-dest' && addressSearch.field === 'dropoff' && booking.purpose.for === 'trip';
}

async function onePosition(initial: boolean, current: () => boolean): Promise<GpsObservation | null> {
  const position = await new Promise<GeolocationPosition>((resolve, reject) => {
    navigator.geolocation.getCurrentPosition(resolve, reject, {
      enableHighAccuracy: true,
      ...(initial ? {timeout: 9000, maximumAge: 5000} : {timeout: 15_000, maximumAge: 3000}),
    });
  });
  return current() ? updatePassengerGpsFix(position) : null;
}

function addressAt({lat, lng}: GpsObservation, initial: boolean, {signal}: AbortController): Promise<ReverseAnswer> {
  const query = new URLSearchParams({lat: String(lat), lng: String(lng), ...(initial && {label: 'street'})});
  return ask('GET', `/api/geo/reverse?${query}`, {signal, limit: REVERSE_LIMIT, late: NO_ADDRESS, read: addressFrom});
}

function paintLocating(
  button: HTMLButtonElement,
  {loading, fromSearch, initial}: {loading: boolean; fromSearch: boolean; initial: boolean},
): void {
  const idle = fromSearch ? 'Моето местоположение' : 'Покажи моето местоположение';
  button.disabled = loading;
  button.ariaBusy = loading ? 'true' : null;
  button.setAttribute('aria-label', loading ? 'Търсим местоположението ти' : idle);
  if (fromSearch) element('dest-locate-label').textContent = loading ? 'Търсим местоположението ти…' : idle;
  element('passenger-locate-status').textContent = loading ? 'Търсим местоположението ти.' : '';
  if (initial) renderHomePickup();
}

/** A position error is no `Error`, and its own message is the platform's English. */
function explain(failure: unknown): string {
  if (failure instanceof Error) return failure.message || NO_LOCATION;
  const {code}: {code?: number} = Object(failure);
  if (code === 1) return NO_PERMISSION;
  return code === 3 ? NO_ANSWER : NO_LOCATION;
}

export function bindPickup(): void {
  followPosition(refinePickupLabelFromGps);
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) pausePassengerLocate();
    else resumeHomePickup();
  });
  element('btn-home-locate').addEventListener('click', () => void locatePassengerPickup());
  element('btn-dest-locate').addEventListener('click', () => void locatePassengerPickup(true));
}
