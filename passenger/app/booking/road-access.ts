/*
 * Finds out for a pair of pickup and destination whether a car can stop at the pin, and leads the
 * passenger through the answer. A review starts as 'checking' and becomes 'at_meeting', 'nearby'
 * or 'unavailable'; agreeing turns 'nearby' into 'selected', and a later refusal by the server
 * turns that into 'unavailable'. Reviews are kept in the booking and changed in place, and the
 * card is painted from the current one. Both 'at_meeting' and an acceptance go on through
 * go.options(). Presses and reconnections have an effect only after bindRoadAccess has run.
 */
import {whenReconnected} from '../../../shared/connection.ts';
import {validPosition} from '../../../shared/ground.ts';
import {esc, icon} from '../../../shared/lib/page.ts';
import type {LatLng, PickupAccessAnswer} from '../../../shared/records.ts';
import {element, isVisible} from '../../page/library.ts';
import {ask} from '../ask.ts';
import {mapFor} from '../map-host.ts';
import {go} from '../screen-table.ts';
import {booking, type PickupRoadReview} from '../state.ts';
import {orderRunning} from './edit-lock.ts';
import {refreshPassengerOrderButton} from './order-button.ts';
import {currentPickupRoadReview, pickupRoadKey} from './pickup-review.ts';
import {focusPickupRoadChoice, renderBookingPoints} from './quote-map.ts';
import {invalidatePassengerQuote} from './shown-quote.ts';

/*
 * The pin says where the passenger waits, which need not be where a car can stop. The server judges the pin for the way
 * to the destination; when it proposes a place on a road nearby, the passenger has to agree before a price is asked for.
 */

const MOST_REVIEWS = 8;
const ON_ROAD = 2; // m
/**
 * Also serves as a mark: the reconnection handler compares a review's message with this text to
 * recognise a check that failed.
 */
const CHECK_FAILED = 'Проверката на мястото за спиране не успя. Провери отново или избери друга точка.';

/** Asks whether a car can stop at the pickup. */
export async function checkPickupRoadAccess({retry = false} = {}): Promise<void> {
  const key = pickupRoadKey();
  const {pickup, dropoff, pickupRoadReviews: reviews} = booking;
  if (key === null || !pickup || !dropoff || booking.passengerOrderPending || !isVisible('s-options')) return;
  const known = reviews.get(key);
  // A review that is still 'checking' counts as known, so a second call does not ask twice. A
  // retry replaces only 'unavailable' and cannot undo a proposal or an acceptance.
  if (known && !(retry && known.status === 'unavailable')) return;

  const review: PickupRoadReview = {status: 'checking'};
  // Setting an existing key would leave it at its old position in the map. Deleting it first moves
  // it to the end, so that the first key is the oldest one.
  reviews.delete(key);
  reviews.set(key, review);
  const [oldest] = reviews.keys();
  if (reviews.size > MOST_REVIEWS && oldest !== undefined) reviews.delete(oldest);
  paintPickupRoadChoice();

  const place = ({lat, lng}: LatLng) => ({lat, lng});
  try {
    const body = {pickup: place(pickup), dropoff: place(dropoff)};
    // Fills the object that is already in the map instead of replacing it; the identity check
    // below depends on that.
    Object.assign(review, await ask('POST', '/api/rides/pickup-access/preview', {body, read: verdict}));
  } catch {
    review.status = 'unavailable';
    review.message = CHECK_FAILED;
  }
  // During the request the pair may have changed, a newer review may have begun or the screen may
  // have been left. The result stays in its review, but nothing is painted.
  if (currentPickupRoadReview() !== review || !isVisible('s-options')) return;

  if (review.status === 'at_meeting') {
    void go.options();
    return;
  }
  paintPickupRoadChoice();
  const map = mapFor('map-options')?.map;
  if (!map) return;
  renderBookingPoints(map);
  if (review.status === 'nearby') focusPickupRoadChoice(map);
}

/**
 * An object that fits neither good case becomes 'unavailable': 'at_meeting' with an offset of 3 m
 * does, and so does 'nearby' with an empty token. Null is kept for an answer that is no object at
 * all.
 */
function verdict(answer: unknown): PickupRoadReview | null {
  if (typeof answer !== 'object' || answer === null) return null;
  const {road_access, road_observation: observed, candidate} = answer as Partial<PickupAccessAnswer>;
  if (road_access === 'at_meeting' && validPickupRoadPoint(observed) && observed.offset_m <= ON_ROAD) {
    return {status: 'at_meeting'};
  }
  const usable = validPickupRoadPoint(candidate) && typeof candidate.token === 'string' && candidate.token !== '';
  return road_access === 'nearby' && usable ? {status: 'nearby', candidate} : {status: 'unavailable'};
}

function validPickupRoadPoint<Point extends LatLng & {offset_m: number}>(
  point: Point | null | undefined,
): point is Point {
  // The position is checked first, because point may be null and its offset can be read only after
  // that.
  return validPosition(point) && Number.isFinite(point.offset_m) && point.offset_m >= 0;
}

// The card

let paintedCard = '';

export function paintPickupRoadChoice(): void {
  const review = currentPickupRoadReview();
  // Without a review the card already reads as searching, unless there is no pair to judge, in
  // which case it is hidden.
  const status = review?.status ?? 'checking';
  const card = element('pickup-road-choice');
  const settled = pickupRoadKey() === null || status === 'at_meeting';

  card.dataset['state'] = status;
  card.hidden = settled;
  const markup = settled ? '' : cardMarkup(review ?? {status});
  // Compared with the string written last, as the browser may serialise innerHTML differently. An
  // empty card is filled even if the string is the same.
  if (markup !== paintedCard || !card.hasChildNodes()) card.innerHTML = markup; // it is read out at every change
  paintedCard = markup;

  const waiting = !settled && status === 'nearby';
  const confirm = element<HTMLButtonElement>('btn-road-confirm');
  confirm.hidden = !waiting;
  confirm.disabled = booking.passengerOrderPending;
  // The two buttons are switched together, so no order can be pressed while a proposal waits for
  // consent.
  element('btn-order').hidden = waiting;
}

function cardMarkup({status, candidate, message}: PickupRoadReview): string {
  if (status === 'checking') return '<p>Търсим място за спиране…</p>';
  // The candidate decides, not the status: 'nearby' and 'selected' have one, and whatever has none
  // gets the buttons to move the pin or try again.
  if (!candidate) {
    return `<p>${esc(message ?? 'Избери място на достъпна улица.')}</p>
      <div class="duo"><button class="btn btn-quiet btn-small" type="button" data-pickup-road="edit" data-haptic>Премести маркера</button>
      <button class="btn btn-quiet btn-small" type="button" data-pickup-road="retry" data-haptic>Провери отново</button></div>`;
  }
  const distance = status === 'nearby' ? `<small>${Math.round(candidate.offset_m)} м от адреса</small>` : '';
  return `<div class="row">${icon('map-pin')}<span><small>Спиране за вземане</small><b>${esc(candidate.road_name || 'Близка улица')}</b>${distance}</span>
    <button class="link" type="button" data-pickup-road="edit" data-haptic>Промени</button></div>`;
}

function pressInCard({target}: Event): void {
  const action = target instanceof Element && target.closest<HTMLElement>('[data-pickup-road]');
  if (!action || !currentPickupRoadReview() || !isVisible('s-options') || orderRunning()) return;
  if (action.dataset['pickupRoad'] === 'edit') go.pin('pickup');
  else void checkPickupRoadAccess({retry: true});
}

function acceptStoppingPlace(): void {
  const review = currentPickupRoadReview();
  if (review?.status !== 'nearby' || !isVisible('s-options') || orderRunning()) return;
  // Only the status changes, so the candidate keeps its token for the price request. A second
  // press finds 'selected' and does nothing.
  review.status = 'selected';
  void go.options();
}

// What the server says later

const REFUSALS: Record<string, string> = {
  VEHICLE_PICKUP_CHANGED: 'Мястото за спиране трябва да се провери отново.',
  VEHICLE_PICKUP_ROUTE_UNAVAILABLE: 'В момента няма пътен маршрут до избраното място за спиране.',
};

/** True when it dealt with the failure of a quote or an order: the accepted stopping place is no longer good. */
export function rejectVehiclePickup(failure: unknown): boolean {
  const review = currentPickupRoadReview();
  // Object() turns null and undefined into an empty object, so that any thrown value can be taken
  // apart here.
  const {code}: {code?: unknown} = Object(failure);
  // Only own keys count; a code such as 'toString' would otherwise find an inherited member.
  const message = typeof code === 'string' && Object.hasOwn(REFUSALS, code) ? REFUSALS[code] : undefined;
  if (review?.status !== 'selected' || !message) return false;

  review.status = 'unavailable';
  // With the candidate left in place, the card would go on showing the refused stopping place
  // instead of the message.
  delete review.candidate;
  review.message = message;
  invalidatePassengerQuote();
  paintPickupRoadChoice();
  const map = mapFor('map-options')?.map;
  map?.setRoute([]);
  if (map) renderBookingPoints(map);
  refreshPassengerOrderButton();
  return true;
}

export function bindRoadAccess(): void {
  // The listener sits on the card, which stays while its contents are replaced.
  element('pickup-road-choice').addEventListener('click', pressInCard);
  element('btn-road-confirm').addEventListener('click', acceptStoppingPlace);
  whenReconnected(() => {
    if (currentPickupRoadReview()?.message === CHECK_FAILED) void checkPickupRoadAccess({retry: true});
  });
}
