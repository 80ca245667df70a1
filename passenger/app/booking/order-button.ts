/*
 * Works out from the whole booking state whether the order button can be pressed, and what the
 * passenger is told when a fare is missing. Nothing here watches for changes, so whoever changes
 * the booking has to call it. A press relies on it too: placeOrder refreshes first and then reads
 * `disabled`.
 */
import {element, isVisible} from '../../page/library.ts';
import {booking, passengerSessionCurrent, shell} from '../state.ts';
import {passengerQuoteInputs} from './quote-inputs.ts';
import {passengerOrderLimit, quoteInputKey} from './quote-rules.ts';
import {notice, playQuoteCue} from './quote-summary.ts';

export const FARE_NEEDED = 'За служебно плащане е нужна прогнозна цена.';

export function refreshPassengerOrderButton(): void {
  const {estimate, passengerQuoteFingerprint: quoted, pay} = booking;
  const limit = passengerOrderLimit(estimate);
  // A quote counts only for the inputs it was asked with: once they give another key, the button
  // locks.
  const ready =
    shell.passengerBootReady &&
    passengerSessionCurrent() &&
    booking.pickupConfirmed &&
    isVisible('s-options') &&
    estimate !== null &&
    !limit &&
    quoted !== null &&
    quoted === quoteInputKey(passengerQuoteInputs());
  const payable = pay.method !== 'corporate' || estimate?.fare_available !== false;

  const button = element<HTMLButtonElement>('btn-order');
  button.disabled = booking.passengerOrderPending || !ready || !payable;
  button.ariaBusy = booking.passengerOrderPending ? 'true' : null;
  const fareMissing = ready && !payable;
  const told = element('opt-meta').dataset['kind'] === 'fare';
  // Written only when the fare message has to appear or go, so other refreshes leave a different
  // notice in place.
  if (fareMissing !== told) notice(fareMissing ? FARE_NEEDED : '', {kind: fareMissing ? 'fare' : ''});
  if (limit || fareMissing) button.setAttribute('aria-describedby', 'opt-meta');
  else button.removeAttribute('aria-describedby');

  if (button.disabled) {
    button.removeAttribute('data-ready-cue');
  } else if (booking.lastReadyQuote !== quoted) {
    // One cue for each quote: a button that locks and unlocks under the same fingerprint stays
    // quiet.
    booking.lastReadyQuote = quoted;
    playQuoteCue(button, 'data-ready-cue');
  }
}
