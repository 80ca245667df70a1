import type {OrderRequest, RideRecord} from '../../../shared/records.ts';
import {goHome} from '../home/home.ts';
import {element, isVisible, messageOf, toast} from '../library.ts';
import {renderRide, resetOrderState} from '../ride/ride-status.ts';
import {booking, passengerSession, shell} from '../state.ts';
import {refreshPassengerOrderButton} from './order-button.ts';
import {passengerQuoteInputs} from './quote-inputs.ts';
import {passengerOrderLimit} from './quote-rules.ts';
import {rejectVehiclePickup} from './road-access.ts';
import {openPassengerSchedule} from './schedule.ts';
import {showPassengerOrderLimit} from './shown-quote.ts';

type OrderBody = Omit<OrderRequest, 'client_request_id'>;

function orderBody(): OrderBody | null {
  const inputs = passengerQuoteInputs();
  if (!inputs) return null;
  const {method, voucher, center} = booking.pay;
  const corporate = method === 'corporate';
  return {
    ...inputs,
    note: element<HTMLInputElement>('inp-note').value,
    payment_method: corporate ? 'corporate' : 'cash',
    ...(corporate && voucher && {corporate_voucher_code: voucher.code}),
    ...(corporate && center && {corporate_cost_center: center}),
    card_id: null,
    pin_required: false,
    rider_name: null,
    rider_phone: null,
  };
}

/** The same order sent again keeps its id, so that the server knows it even when its first answer was lost. */
function clientRequestId(body: OrderBody): string {
  const owner = shell.api.user?.id ?? null;
  const identity = shell.api.sessionIdentity;
  const fingerprint = JSON.stringify(body);
  const known = booking.passengerBookingRequest;
  if (known?.owner === owner && known.identity === identity && known.fingerprint === fingerprint) return known.key;

  const key = newKey();
  booking.passengerBookingRequest = {owner, identity, fingerprint, key};
  return key;
}

function newKey(): string {
  // Only pages with a secure address have it.
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID();
  const digits = () => Math.random().toString(36).slice(2);
  return `booking_${Date.now().toString(36)}_${digits()}_${digits()}`;
}

async function placeOrder(): Promise<void> {
  refreshPassengerOrderButton();
  const body = element<HTMLButtonElement>('btn-order').disabled ? null : orderBody();
  if (!body) return;

  const session = passengerSession();
  const visit = shell.optionsGeneration;
  const boot = shell.bootGeneration;
  const sameBoot = () => boot === shell.bootGeneration && session();
  const current = () => visit === shell.optionsGeneration && sameBoot();

  booking.passengerOrderPending = true;
  refreshPassengerOrderButton();
  const answer = shell.api
    .post<RideRecord>('/api/rides', {...body, client_request_id: clientRequestId(body)})
    .finally(() => {
      booking.passengerOrderPending = false; // what follows may begin the next booking
    });
  try {
    const ride = await answer;
    if (ride && sameBoot()) ordered(ride, current());
  } catch (failure) {
    if (current()) refused(failure);
  } finally {
    refreshPassengerOrderButton();
  }
}

/**
 * The ride's own live event can come before this answer and have moved the page on; what it brought is then as new as
 * the answer or newer. A passenger who left the options otherwise hears of the ride through its events.
 */
function ordered(ride: RideRecord, onOptions: boolean): void {
  shell.ws?.subscribeRide(ride.id);
  const announced = shell.currentRide?.id === ride.id || shell.scheduledRides.has(ride.id);
  if (!onOptions && !announced) return;

  delete booking.pay.voucher; // it pays for one ride
  if (!booking.scheduleEnabled) {
    if (!announced) renderRide(ride);
    return;
  }
  if (!announced) shell.scheduledRides.set(ride.id, ride);
  resetOrderState(false);
  if (onOptions || isVisible('s-home')) void goHome();
}

function refused(failure: unknown): void {
  const {estimate} = booking;
  const {code}: {code?: unknown} = Object(failure);
  if (code === 'RIDE_TOO_SHORT' && estimate) {
    estimate.min_distance = {satisfied: false, notice: messageOf(failure)};
    const limit = passengerOrderLimit(estimate);
    if (limit) showPassengerOrderLimit(limit);
  } else if (!rejectVehiclePickup(failure)) {
    toast(messageOf(failure), 'error');
  }
}

export function bindOrder(): void {
  element('btn-order').addEventListener('click', () => void placeOrder());
  element('btn-toggle-sched').addEventListener('click', () => openPassengerSchedule());
}
