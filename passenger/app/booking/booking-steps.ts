import type {BookingPoint} from '../../../shared/records.ts';
import {pickupFieldText} from '../formats.ts';
import {saveFavorite} from '../home/home.ts';
import {element, isVisible} from '../library.ts';
import {openPin} from '../pin/pin.ts';
import {confirmDestinationEdit} from '../ride/ride-changes.ts';
import {booking, shell} from '../state.ts';
import {type AddressField, destinationAccess, objectCenter, streetWithoutNumber} from './address-rows.ts';
import {stopDestinationDistances} from './driving-distances.ts';
import {gotoOptions} from './quote.ts';
import {
  activeAddressField,
  currentSearchGeneration,
  openDest,
  queueDestinationSearch,
  renderDestMessage,
  returnQuery,
} from './search.ts';
import {applyBookingStop} from './stops.ts';

/** The search and the pin set something beside the booking: a home or work address, or a running ride's destination. */
const besideBooking = () => booking.favoriteTarget !== null || shell.destinationEditRide !== null;

/** An order is on its way, so the booking that it was made from stays as it is. */
export const bookingLocked = (): boolean => booking.passengerOrderPending && !besideBooking();

/** Takes a result of the search: at its drop-off point where it has one, on the map where that is still to be found. */
export function selectBookingSuggestion(target: AddressField, place: BookingPoint): void {
  if (bookingLocked()) return;
  stopDestinationDistances();
  const saving = booking.favoriteTarget !== null;

  const access = destinationAccess(place, {field: target, saving});
  if (access) {
    const {lat, lng, address} = access;
    setPoint(target, {...(place.name && {name: place.name}), address, lat, lng, dropoff_access: access});
    return;
  }
  if (!place.confirm_dropoff_on_map || (target === 'pickup' && !saving)) {
    setPoint(target, place);
    return;
  }
  if (booking.stopAddressEditor) {
    booking.stopAddressEditor.point = {...place};
    openPin('stop', {destinationLandmark: place});
  } else {
    openPin('dropoff', {destinationLandmark: place});
  }
}

/** Applies a chosen point and moves the booking on. A street without a number first goes to the map. */
export function setPoint(which: AddressField, point: BookingPoint): void {
  if (bookingLocked()) return;

  const editor = booking.stopAddressEditor;
  if (editor) {
    if (streetWithoutNumber(point)) {
      editor.point = {...point};
      openPin('stop');
    } else {
      applyBookingStop(point);
    }
    return;
  }

  if (streetWithoutNumber(point)) {
    if (besideBooking()) {
      openPin(which, {start: point}); // the booking's own places stay what they are
      return;
    }
    booking[which] = {...point};
    if (which === 'pickup') booking.pickupConfirmed = false;
    openPin(which);
    return;
  }

  if (shell.destinationEditRide) {
    confirmDestinationEdit(point);
    return;
  }
  if (booking.favoriteTarget) {
    void saveFavorite(point);
    return;
  }

  booking[which] = {...point};
  if (which === 'pickup') {
    booking.pickupConfirmed = !objectCenter(point);
    element<HTMLInputElement>('inp-pickup').value = pickupFieldText(point.address);
    if (!booking.pickupConfirmed) {
      openPin('pickup');
      return;
    }
  } else {
    element<HTMLInputElement>('inp-dropoff').value = point.address;
  }
  advance();
}

/** The next step of the booking: search, pin or options. */
export function advance(): void {
  const interrupted = returnQuery();
  if (
    interrupted?.session === shell.api.sessionIdentity &&
    booking.pickupConfirmed &&
    activeAddressField() === 'pickup'
  ) {
    openDest('dropoff');
    element<HTMLInputElement>('inp-dropoff').value = interrupted.query;
    queueDestinationSearch(interrupted.query, 'dropoff');
    return;
  }
  const {dropoff} = booking;
  if (!dropoff) {
    openDest('dropoff');
    return;
  }
  if (booking.pickupConfirmed) {
    void gotoOptions();
    return;
  }

  const locating = booking.pickupLocationOperation;
  const screen = isVisible('s-dest') ? 's-dest' : 's-home';
  if (locating?.initial && isVisible(screen)) {
    locating.destination = {point: dropoff, search: currentSearchGeneration(), screen};
    if (screen === 's-dest') renderDestMessage('Търсим местоположението ти…');
  } else {
    openPin('pickup');
  }
}
