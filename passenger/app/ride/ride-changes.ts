import {esc} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {AddressChangeAnswer, AddressChangeRequest, BookingPoint, Id, RideRecord} from '../../../shared/records.ts';
import {element, isVisible, messageOf, toast} from '../../page/library.ts';
import {destinationChangeable, isDriverBound} from '../../page/ride-record.ts';
import {rideFrom} from '../answers.ts';
import {ask, CHANGE_LIMIT} from '../ask.ts';
import {closeModal, modal} from '../dialog.ts';
import {passengerMoneyRange, passengerQuoteCurrency} from '../formats.ts';
import {go} from '../screen-table.ts';
import {booking, passengerSession, TRIP} from '../state.ts';
import {currentRide} from './known-rides.ts';
import {checkRides, lookWhatBecame} from './server-rides.ts';

/* What the passenger may do to an order that is running: cancel it, and send it somewhere else. */

/** Work on the current ride: whether it is still that ride, in the session in which the passenger asked. */
function workOn({id}: RideRecord): () => boolean {
  const session = passengerSession();
  return () => currentRide?.id === id && session();
}

// Cancelling

const UNNOTICED = 800; // ms

let cancelling: {id: Id} | null = null;

/** On the ride screen the question, with its buttons, has closed, and a driver can accept while the answer is due. */
export function remindOfCancelling(): void {
  if (cancelling && cancelling.id === currentRide?.id && isVisible('s-active')) toast('Отменяме поръчката…');
}

export async function cancelRide(): Promise<void> {
  const ride = currentRide;
  if (!ride) return;
  if (cancelling?.id === ride.id) {
    remindOfCancelling();
    return;
  }
  const mine = {id: ride.id};
  cancelling = mine;
  const current = workOn(ride);
  const button = element('btn-cancel-search');
  button.ariaBusy = 'true';
  const slow = setTimeout(() => current() && remindOfCancelling(), UNNOTICED);
  try {
    const path = `/api/rides/${encodeURIComponent(ride.id)}/cancel`;
    const cancelled = await ask('POST', path, {body: {}, limit: CHANGE_LIMIT, read: rideFrom});
    if (!current()) return;
    go.ride(cancelled);
  } catch (failure) {
    await lookWhatBecame(failure);
    if (current()) toast(messageOf(failure), 'error');
  } finally {
    clearTimeout(slow);
    if (cancelling === mine) {
      cancelling = null;
      button.ariaBusy = null;
    }
  }
}

const expected = ({status}: Pick<RideRecord, 'status'>) => status === 'assigned' || status === 'waiting';

const activeCancelTitle = (status: string) => (status === 'waiting' ? 'Шофьорът те чака.' : 'Шофьорът вече идва.');

/** Asks first when a driver is on the way or waits. */
export function confirmActiveCancel(): void {
  const ride = currentRide;
  if (!ride) return;
  if (!expected(ride)) {
    void cancelRide();
    return;
  }
  const {id, status} = ride;
  modal(`
    <section id="active-cancel-confirm" data-ride-id="${esc(id)}" data-status="${esc(status)}">
      <header class="dialog-head"><h2>${activeCancelTitle(status)}</h2></header>
      <button class="btn btn-main" type="button" id="active-cancel-keep">Запази поръчката</button>
      <button class="btn btn-danger" type="button" id="active-cancel-yes">Отмени все пак</button>
    </section>`);
  const keep = element('active-cancel-keep');
  keep.addEventListener('click', closeModal);
  keep.focus();
  element('active-cancel-yes').addEventListener('click', () => {
    closeModal();
    const now = currentRide;
    if (now?.id === id && expected(now)) void cancelRide();
  });
}

/** Keeps an open question about cancelling true to the ride. */
export function syncActiveCancelConfirm(ride: RideRecord): void {
  const question = document.getElementById('active-cancel-confirm');
  if (!question) return;
  const {dataset} = question;
  if (dataset['rideId'] !== String(ride.id) || !expected(ride)) {
    closeModal({instant: true});
    return;
  }
  if (dataset['status'] === ride.status) return;
  dataset['status'] = ride.status;
  const title = question.querySelector('h2');
  if (title) title.textContent = activeCancelTitle(ride.status);
}

// Another destination

const ADDRESS_CHANGE_ERRORS = new Map([
  ['ADDRESS_VERSION_CHANGED', 'Дестинацията беше променена междувременно. Провери и опитай пак.'],
  ['ADDRESS_CHANGE_STATUS', 'Промяната вече не е възможна за този курс.'],
  ['ADDRESS_CHANGE_RACED', 'Курсът се обновява. Опитай отново след момент.'],
  ['OUTSIDE_SERVICE_AREA', 'Адресът е извън зоната на обслужване.'],
  ['ROUTE_PLAN_CHANGED', 'Маршрутът беше обновен междувременно. Опитай отново.'],
  ['ROUTE_PLAN_UNAVAILABLE', 'Маршрутът не може да се изчисли сега.'],
]);

/** The change that is on its way, so that its own announcement is not taken for somebody else's. */
let ownAddressChange: {rideId: Id; version: number} | null = null;

/** The address search, for the one question where the running ride shall go. */
export function openDestinationEdit(): void {
  if (!destinationChangeable(currentRide)) {
    toast('Промяната на дестинацията не е достъпна за този курс.');
    return;
  }
  page.closeActiveDetails?.();
  go.search('dropoff', {purpose: {for: 'ride', ride: currentRide}});
}

export function cancelDestinationEdit(): void {
  booking.purpose = TRIP;
  const ride = currentRide;
  if (ride && isDriverBound(ride)) go.ride(ride);
  else void go.home();
}

/**
 * Asks whether the driver shall be sent there. The change carries the route's revision that the passenger decided on,
 * so the service refuses it when somebody else has changed the route meanwhile.
 */
export function confirmDestinationEdit(point: BookingPoint): void {
  const {purpose} = booking;
  booking.purpose = TRIP;
  const ride = currentRide;
  if (!ride || purpose.for !== 'ride' || ride.id !== purpose.ride.id || !destinationChangeable(ride)) {
    toast('Промяната вече не е възможна за този курс.');
    cancelDestinationEdit();
    return;
  }
  go.ride(ride);

  const current = workOn(ride);
  const {lat, lng, address} = point;
  const change: AddressChangeRequest = {
    expected_version: Number(ride.address_version),
    dropoff: {lat, lng, address},
    reason: 'Промяна от пътника',
  };
  modal(`
    <section>
      <header class="dialog-head"><h2>Промяна на дестинацията</h2></header>
      <p class="note">Нова дестинация</p>
      <p><b data-i18n-skip>${esc(address)}</b></p>
      <p class="note">Шофьорът ще бъде уведомен. Крайната сума е по апарата.</p>
      <p id="address-change-result" role="status"></p>
      <button class="btn btn-main" type="button" id="address-change-confirm">Потвърди промяната</button>
      <button class="btn btn-quiet" type="button" id="address-change-cancel">Отказ</button>
    </section>`);
  const confirm = element<HTMLButtonElement>('address-change-confirm');
  const result = element('address-change-result');
  const refuse = element('address-change-cancel');
  refuse.addEventListener('click', closeModal);
  confirm.addEventListener('click', send);

  async function send() {
    if (confirm.disabled || !current() || !ride) return;
    confirm.disabled = true;
    confirm.ariaBusy = 'true';
    const own = {rideId: ride.id, version: change.expected_version + 1};
    ownAddressChange = own;
    try {
      const path = `/api/rides/${encodeURIComponent(ride.id)}/address`;
      const answer = await ask('POST', path, {body: change, limit: CHANGE_LIMIT, read: changeFrom});
      if (!current()) return;
      changed(passengerEstimateRange(answer.new_estimate));
      void checkRides();
    } catch (failure) {
      const {code}: {code?: unknown} = Object(failure);
      const explained = typeof code === 'string' && ADDRESS_CHANGE_ERRORS.has(code);
      if (!explained) await lookWhatBecame(failure);
      const arrived = !explained && currentRide?.address_version === own.version;
      if (!arrived && ownAddressChange === own) ownAddressChange = null;
      if (!current()) return;
      if (arrived) changed(null);
      else refused(failure);
    } finally {
      confirm.ariaBusy = null;
    }
  }

  function changed(range: string | null) {
    result.textContent = destinationChangeResult(range);
    confirm.textContent = 'Готово';
    confirm.disabled = false;
    confirm.removeEventListener('click', send);
    confirm.addEventListener('click', closeModal);
    refuse.hidden = true;
  }

  function refused(failure: unknown) {
    const {code}: {code?: string} = Object(failure);
    if (code === 'RIDE_TOO_SHORT') {
      result.textContent = `${messageOf(failure)} Дестинацията остава без промяна.`;
      return;
    }
    toast(ADDRESS_CHANGE_ERRORS.get(code ?? '') ?? messageOf(failure), 'error');
    if (confirm.isConnected) closeModal({instant: true});
    void checkRides();
  }
}

/** A range in lev already ends with the full stop of its currency. */
export function destinationChangeResult(range: string | null): string {
  if (!range) return 'Дестинацията е променена.';
  return `Дестинацията е променена. Нова прогноза ≈ ${range}${range.endsWith('.') ? '' : '.'}`;
}

const changeFrom = (answer: unknown) =>
  typeof answer === 'object' && answer !== null ? (answer as AddressChangeAnswer) : null;

type NewEstimate = AddressChangeAnswer['new_estimate'];

/** What the trip will cost, as far as that is more than a guess. */
export function passengerEstimateRange(estimate: NewEstimate): string | null {
  if (!estimate || estimate.fare_available === false || estimate.approximate === true) return null;
  const low = [estimate.price_min, estimate.price, estimate.estimate].find(value => Number.isFinite(value));
  const currency = passengerQuoteCurrency(estimate);
  if (low === undefined || !currency) return null;
  return passengerMoneyRange(low, Number.isFinite(estimate.price_max) ? estimate.price_max : low, currency);
}

/** Whether the message only repeats the passenger's own change; one change answers for one message. */
export function ownAddressChangeEcho(message: {
  ride_id: Id;
  address_version: number;
  actor_type?: string | null;
}): boolean {
  const own = ownAddressChange;
  const byPassenger = (message.actor_type ?? 'passenger') === 'passenger';
  if (own?.rideId !== message.ride_id || own.version !== message.address_version || !byPassenger) return false;
  ownAddressChange = null;
  return true;
}
