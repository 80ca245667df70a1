import {metresApart} from '../../../shared/ground.ts';
import type {OrderRequest, RideRecord} from '../../../shared/records.ts';
import {element, messageOf, toast, visibleScreen} from '../../page/library.ts';
import {isLive} from '../../page/ride-record.ts';
import {rideFrom} from '../answers.ts';
import {ask, CHANGE_LIMIT, isRefusal} from '../ask.ts';
import {currentRide, keepPlanned, scheduledRides} from '../ride/known-rides.ts';
import {follow, lookWhatBecame} from '../ride/server-rides.ts';
import {go, SCREENS} from '../screen-table.ts';
import {booking, passengerSession, shell} from '../state.ts';
import {refreshPassengerOrderButton} from './order-button.ts';
import {renderSchedBanner} from './planned.ts';
import {passengerQuoteInputs} from './quote-inputs.ts';
import {passengerOrderLimit} from './quote-rules.ts';
import {rejectVehiclePickup} from './road-access.ts';
import {openPassengerSchedule} from './schedule.ts';
import {showPassengerOrderLimit} from './shown-quote.ts';

const SAME_PLACE = 50; // m; the service may have moved the end of a trip to the road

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
  booking.passengerOrderPending = true;
  refreshPassengerOrderButton();
  try {
    const order = {...body, client_request_id: clientRequestId(body)};
    const ride = await ask('POST', '/api/rides', {body: order, limit: CHANGE_LIMIT, read: rideFrom});
    booking.passengerOrderPending = false; // what follows may begin the next booking
    if (session()) ordered(ride, body);
  } catch (failure) {
    const found = session() && (await findOrder(failure, body));
    if (found || !session()) return;
    if (visit === shell.optionsGeneration) refused(failure);
    else if (isLive(currentRide)) toast(messageOf(failure), 'error'); // another ride has come in between
  } finally {
    booking.passengerOrderPending = false;
    if (session()) refreshPassengerOrderButton();
  }
}

/** Wherever the passenger went meanwhile, a taxi is on its way. */
function ordered(ride: RideRecord, {scheduled_for}: OrderBody): void {
  // The ride's own event, or a reading of the rides, can come before this answer: what they brought is as new or newer.
  const known = currentRide?.id === ride.id || scheduledRides.has(ride.id);
  follow(ride.id);
  delete booking.pay.voucher; // it pays for one ride
  booking.lostOrder = null;
  if (!(ride.scheduled_pending ?? scheduled_for !== null)) {
    if (!known) go.ride(ride);
    return;
  }
  if (!known) keepPlanned(ride);
  go.anew(false);
  const screen = visibleScreen();
  if (screen && SCREENS[screen].position) void go.home();
  else renderSchedBanner();
}

/** An order without a plain answer may have arrived all the same, and then its ride is shown instead of a failure. */
async function findOrder(failure: unknown, order: OrderBody): Promise<boolean> {
  if (isRefusal(failure)) return false;
  booking.lostOrder = order;
  await lookWhatBecame(failure);
  return booking.lostOrder !== order || answersOrder(currentRide, order);
}

const answersOrder = (ride: RideRecord | null, {scheduled_for, dropoff}: OrderBody) =>
  ride !== null &&
  isLive(ride) &&
  scheduled_for === null &&
  !ride.scheduled_for &&
  metresApart(ride.dropoff, dropoff) < SAME_PLACE;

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
