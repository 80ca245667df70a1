import type {BookingPoint} from '../../../shared/records.ts';
import {element, isVisible} from '../../page/library.ts';
import {pickupFieldText} from '../formats.ts';
import {saveFavorite} from '../home/home-places.ts';
import {waitForPickup} from '../home/pickup.ts';
import {confirmDestinationEdit} from '../ride/ride-changes.ts';
import {go} from '../screen-table.ts';
import {booking, shell} from '../state.ts';
import {type AddressField, destinationAccess, objectCenter, streetWithoutNumber} from './address-rows.ts';
import {stopDestinationDistances} from './driving-distances.ts';
import {orderRunning} from './edit-lock.ts';
import {renderDestMessage} from './search-message.ts';
import {addressSearch} from './search-state.ts';
import {applyBookingStop} from './stops.ts';

/** The search and the pin set something beside the booking: a home or work address, or a running ride's destination. */
const besideBooking = () => ['saved place', 'ride'].includes(booking.purpose.for);

/** The search and the pin may go on for a saved place or a running ride while an order is on its way. */
export const bookingLocked = (): boolean => !besideBooking() && orderRunning();

/** Takes a result of the search: at its drop-off point where it has one, on the map where that is still to be found. */
export function selectBookingSuggestion(target: AddressField, place: BookingPoint): void {
  if (bookingLocked()) return;
  stopDestinationDistances();
  const {purpose} = booking;
  const saving = purpose.for === 'saved place';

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
  if (purpose.for === 'stop') {
    purpose.point = {...place};
    go.pin('stop', {destinationLandmark: place});
  } else {
    go.pin('dropoff', {destinationLandmark: place});
  }
}

/** Applies a chosen point and moves the booking on. A street without a number first goes to the map. */
export function setPoint(which: AddressField, point: BookingPoint): void {
  if (bookingLocked()) return;

  const {purpose} = booking;
  if (purpose.for === 'stop') {
    if (streetWithoutNumber(point)) {
      purpose.point = {...point};
      go.pin('stop');
    } else {
      applyBookingStop(point);
    }
    return;
  }

  if (streetWithoutNumber(point)) {
    if (besideBooking()) {
      go.pin(which, {start: point}); // the booking's own places stay what they are
      return;
    }
    booking[which] = {...point};
    if (which === 'pickup') booking.pickupConfirmed = false;
    go.pin(which);
    return;
  }

  if (purpose.for === 'ride') {
    confirmDestinationEdit(point);
    return;
  }
  if (purpose.for === 'saved place') {
    void savePlace(which, point);
    return;
  }

  booking[which] = {...point};
  if (which === 'pickup') {
    booking.pickupConfirmed = !objectCenter(point);
    element<HTMLInputElement>('inp-pickup').value = pickupFieldText(point.address);
    if (!booking.pickupConfirmed) {
      go.pin('pickup');
      return;
    }
  } else {
    element<HTMLInputElement>('inp-dropoff').value = point.address;
  }
  advance();
}

/** The results make room for the wait, so that nobody saves a second one, and are back when the first was not taken. */
async function savePlace(which: AddressField, point: BookingPoint): Promise<void> {
  const {purpose} = booking;
  renderDestMessage('Запазваме адреса…', true);
  const saved = await saveFavorite(point);
  const query = element<HTMLInputElement>(`inp-${which}`).value;
  if (!saved && booking.purpose === purpose && isVisible('s-dest')) go.search(which, {purpose, query});
}

/** The next step of the booking: search, pin or options. */
export function advance(): void {
  const {returnTo, field, generation} = addressSearch;
  if (returnTo?.session === shell.api.sessionIdentity && booking.pickupConfirmed && field === 'pickup') {
    go.search('dropoff', {query: returnTo.query});
    return;
  }
  const {dropoff} = booking;
  if (!dropoff) {
    go.search('dropoff');
    return;
  }
  if (booking.pickupConfirmed) {
    void go.options();
    return;
  }

  const locating = booking.pickupLocationOperation;
  const screen = isVisible('s-dest') ? 's-dest' : 's-home';
  if (locating?.initial && isVisible(screen)) {
    waitForPickup(locating, {point: dropoff, search: generation, screen});
    if (screen === 's-dest') renderDestMessage('Търсим местоположението ти…');
  } else {
    go.pin('pickup');
  }
}
