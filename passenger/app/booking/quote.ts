/*
 * Turns the present booking into one estimate request and its answer into a price, a drawn route
 * and an order button. gotoOptions opens a new visit by raising a counter, drops the old quote,
 * paints what is known and hands the inputs, their key and a check of validity to requestQuote.
 * Whatever comes back after a wait is measured against these before it may touch the screen. The
 * shared booking holds the pending key, the running request and the accepted quote with its
 * fingerprint. Buttons, a restored connection and a return to the page lead back into the same
 * path.
 */
import {whenReconnected} from '../../../shared/connection.ts';
import type {Estimate, Instant, QuoteRequest} from '../../../shared/records.ts';
import {steadyNow} from '../../../shared/steady-clock.ts';
import {element, isVisible, show} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {isLive} from '../../page/ride-record.ts';
import {quoteFrom} from '../answers.ts';
import {ask} from '../ask.ts';
import {paintPassengerGps} from '../device-position.ts';
import {currentRide} from '../ride/known-rides.ts';
import {go} from '../screen-table.ts';
import {booking, passengerSession, passengerSessionCurrent, shell} from '../state.ts';
import {bindDriverNote, paintDriverNote} from './driver-note.ts';
import {confirmDropoffAccess, paintDropoffRoadChoice} from './dropoff-choice.ts';
import {mayEdit} from './edit-lock.ts';
import {refreshPassengerOrderButton} from './order-button.ts';
import {renderPayList} from './payment.ts';
import {currentPickupRoadReview} from './pickup-review.ts';
import {scheduledTime} from './planned.ts';
import {passengerQuoteInputs, plannedInstant, stoppingPlaceKnown} from './quote-inputs.ts';
import {drawOnQuoteMap, fitQuoteRoute, focusPickupRoadChoice, renderBookingPoints} from './quote-map.ts';
import {acceptedQuote, passengerEstimateError, passengerOrderLimit, quoteInputKey} from './quote-rules.ts';
import {bindQuoteCues, notice, paintItinerary, playQuoteCue, quoteWaiting, renderTaxiSummary} from './quote-summary.ts';
import {checkPickupRoadAccess, paintPickupRoadChoice, rejectVehiclePickup} from './road-access.ts';
import {invalidatePassengerQuote, showPassengerOrderLimit} from './shown-quote.ts';
import {renderStopsChips} from './stops.ts';

/*
 * The last step before the order. A price is only ever shown, and an order only ever possible, for exactly what would be
 * ordered: whatever changes the trip calls `gotoOptions`, which drops the old quote first and asks for a new one.
 */

const LASTS = 120_000; // ms; cars, traffic and fares are others after a while

/** When the shown quote came. */
let quotedAt = 0;

/** The visit to the options in which the pending quote was asked for. */
let pendingVisit = 0;

/** Shows the options and asks for a quote of the present booking. */
export async function gotoOptions(): Promise<void> {
  if (shell.sessionInvalidated) return;
  if (currentRide && isLive(currentRide)) {
    go.ride(currentRide); // nobody orders a second one beside it
    return;
  }
  // The order that is on its way was made from the quote on the screen.
  if (booking.passengerOrderPending && isVisible('s-options')) return;
  const inputs = passengerQuoteInputs();
  const key = quoteInputKey(inputs);
  // Incomplete inputs have a null key and never count as a repetition. The visit has to match too:
  // an answer to an earlier visit will be dropped, so the same trip must be asked for again.
  if (key !== null && key === booking.passengerQuotePending && pendingVisit === shell.optionsGeneration) return;

  // Raising the number makes the check of each earlier call fail from here on.
  const visit = ++shell.optionsGeneration;
  const boot = shell.bootGeneration;
  const session = passengerSession();
  const current = () => visit === shell.optionsGeneration && boot === shell.bootGeneration && session();

  // Both are read before the old quote is dropped and the screen is shown, because those steps
  // change what they tell.
  const entering = !isVisible('s-options');
  const routeShown = (booking.estimate?.route_geometry?.length ?? 0) > 0;
  invalidatePassengerQuote();
  booking.passengerQuotePending = key;
  pendingVisit = visit;

  if (entering) show('s-options');
  paintBooking(inputs !== null);
  const swap = entering && motion()?.swapPending?.(); // a page of the account may still be sliding away
  if (swap) {
    await swap;
    // Another call may have started during the wait, and it does the painting and asking itself.
    if (visit !== shell.optionsGeneration) return;
  }

  drawOnQuoteMap(map => {
    if (entering) {
      map.setMode('explore');
      map.setFleet([]);
    }
    // A route is cleared only where one may be on the map: from its use before this visit or from
    // the last quote.
    if (entering || routeShown) map.setRoute([]);
    map.setTarget(booking.dropoff);
    paintPassengerGps();
    renderBookingPoints(map);
    // Without inputs no quote will come to frame the trip, so it is framed here, at once. With
    // inputs that is left to requestQuote.
    if (!inputs && !focusNearby(map)) fitQuoteRoute(map, 0);
  });

  if (!inputs) {
    // The time is asked for only once the stopping place is known; until then the road check is
    // what the quote waits for.
    const timeMissing = booking.scheduleEnabled && stoppingPlaceKnown();
    notice(timeMissing ? 'Избери валиден час на вземане.' : '');
    if (!currentPickupRoadReview()) void checkPickupRoadAccess();
    return;
  }
  if (!session()) {
    // No request follows, and a key left here would make the next call take this one for a request
    // under way.
    booking.passengerQuotePending = null;
    notice('Влез отново, за да получиш актуална прогноза.');
    return;
  }
  await requestQuote(inputs, key, current);
}

async function requestQuote(inputs: QuoteRequest, key: string | null, current: () => boolean): Promise<void> {
  notice('', {busy: true});
  quoteWaiting(true);
  const request = new AbortController();
  booking.passengerEstimateRequest = request;

  let quote: Estimate;
  try {
    const answer = await ask('POST', '/api/rides/estimate', {
      body: inputs,
      signal: request.signal,
      read: quoteFrom,
    });
    // Asked before the answer is judged, so that an outdated one cannot even show an error. The
    // key is built afresh from the booking, which also catches a change that did not go through
    // gotoOptions.
    if (!current() || quoteInputKey(passengerQuoteInputs()) !== key) return;
    quote = acceptedQuote(answer);
  } catch (failure) {
    // An aborted request was ended on purpose and is no failure to report.
    if (!request.signal.aborted && current()) quoteFailed(failure, current);
    return;
  } finally {
    // A newer request may already have taken this place, and it must remain there to be aborted.
    if (booking.passengerEstimateRequest === request) booking.passengerEstimateRequest = null;
  }
  if (!confirmDropoffAccess(quote)) return;

  // The quote and its fingerprint are stored before anything is shown, since the order button,
  // refreshed last, depends on them.
  booking.estimate = quote;
  booking.passengerQuotePending = null;
  booking.passengerQuoteFingerprint = key;
  quotedAt = steadyNow();
  showQuote(quote, inputs.scheduled_for);
  drawOnQuoteMap(map => {
    // The map work may run much later; by then the booking can hold another quote or none.
    if (booking.estimate !== quote) return;
    map.setRoute(quote.route_geometry, {approximate: quote.approximate === true, reveal: true});
    fitQuoteRoute(map);
  });
  refreshPassengerOrderButton();
}

/** Asks anew for a passenger who comes back to a price of some time ago, unless they were choosing something for it. */
function renewQuote(): void {
  const {estimate} = booking;
  // A trip below the shortest distance shows no price that could grow old, so it is not asked for
  // again.
  const shown = !document.hidden && isVisible('s-options') && estimate && !passengerOrderLimit(estimate);
  if (shown && steadyNow() - quotedAt > LASTS && !document.querySelector('dialog[open]')) void gotoOptions();
}

function showQuote(quote: Estimate, scheduledFor: Instant | null): void {
  const limit = passengerOrderLimit(quote);
  if (limit) {
    showPassengerOrderLimit(limit);
    return;
  }
  paintDropoffRoadChoice();
  renderTaxiSummary(quote, scheduledFor);
  notice(trafficNotice(quote));
  void renderPayList();
}

function trafficNotice({fare_available, traffic_pricing: traffic}: Estimate): string {
  // Where the meter decides, there is no quoted price that traffic could be part of.
  if (fare_available === false || !traffic?.included) return '';
  return traffic.forecast_available ? 'С обичайния трафик за часа' : 'С текущия трафик';
}

function quoteFailed(failure: unknown, current: () => boolean): void {
  booking.passengerQuotePending = null;
  quoteWaiting(false);
  // When this takes the failure over, the line is only emptied, which also ends its busy state,
  // and no retry is offered.
  if (rejectVehiclePickup(failure)) {
    notice('');
    return;
  }
  const words = document.createElement('span');
  words.textContent = passengerEstimateError(failure);
  const retry = document.createElement('button');
  Object.assign(retry, {
    type: 'button',
    id: 'passenger-estimate-retry',
    className: 'btn btn-quiet btn-small',
    textContent: 'Опитай отново',
  });
  retry.addEventListener('click', () => {
    // A button left from an earlier visit does nothing.
    if (current()) void gotoOptions();
  });
  const alert = document.createElement('span');
  alert.className = 'alert';
  alert.append(words, retry);
  notice(alert, {role: 'alert'});
  const pay = element('pay-list');
  pay.replaceChildren();
  pay.hidden = true;
  refreshPassengerOrderButton();
}

function paintBooking(waiting: boolean): void {
  const {pickup, dropoff, scheduleEnabled} = booking;
  if (pickup && dropoff) {
    // Only the two ends count: a new stop or another time does not play the route cue again.
    const endpoints = JSON.stringify([pickup.lat, pickup.lng, dropoff.lat, dropoff.lng]);
    if (endpoints !== booking.lastQuoteEndpoints) {
      booking.lastQuoteEndpoints = endpoints;
      playQuoteCue(element('s-options'), 'data-route-cue');
    }
  }
  renderStopsChips();
  element('btn-toggle-sched').dataset['scheduled'] = String(scheduleEnabled);
  const planned = plannedInstant();
  element('quote-schedule-label').textContent = planned ? scheduledTime(planned) : 'Насрочи';
  paintDriverNote();
  const order = element('btn-order').querySelector('span');
  if (order) order.textContent = scheduleEnabled ? 'Планирай пътуването' : 'Поръчай такси';

  paintItinerary();
  paintPickupRoadChoice();
  // Payment belongs to a quote, and showQuote fills the list again once there is one.
  element('pay-list').replaceChildren();
  const line = element('opt-meta');
  line.role = 'status';
  line.ariaBusy = String(waiting);
}

function focusNearby(map: Parameters<typeof focusPickupRoadChoice>[0]): boolean {
  // False also when there is no stopping place to frame, and then the callers frame the whole
  // trip.
  return currentPickupRoadReview()?.status === 'nearby' && focusPickupRoadChoice(map);
}

export function bindQuote(): void {
  const edit = (field: 'pickup' | 'dropoff') => () => {
    // Asked at each click, as the answer can change after binding.
    if (mayEdit()) go.search(field);
  };
  element('btn-opt-back').addEventListener('click', () => go.search());
  element('btn-quote-pickup').addEventListener('click', edit('pickup'));
  element('btn-quote-dropoff').addEventListener('click', edit('dropoff'));
  element('btn-quote-center').addEventListener('click', () => {
    const map = shell.passengerMap;
    if (!map || !passengerSessionCurrent() || !isVisible('s-options')) return;
    if (!focusNearby(map)) fitQuoteRoute(map);
  });
  element('pay-list').hidden = true; // until it is known that there is a choice
  whenReconnected(() => {
    if (!isVisible('s-options')) return;
    // Each button exists only while its own failure is shown; a missing one is passed over.
    for (const id of ['passenger-estimate-retry', 'pay-retry']) document.getElementById(id)?.click();
  });
  document.addEventListener('visibilitychange', renewQuote);
  bindDriverNote();
  bindQuoteCues();
}
