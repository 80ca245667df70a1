import {element} from '../../page/library.ts';
import {booking, shell} from '../state.ts';
import {paintDropoffRoadChoice} from './dropoff-choice.ts';
import {refreshPassengerOrderButton} from './order-button.ts';
import type {OrderLimit} from './quote-rules.ts';
import {hideSummary, notice} from './quote-summary.ts';

/** Drops the quote now; its rows are emptied now, or through `deferPaint` unless the options opened again. */
export function invalidatePassengerQuote(deferPaint?: (work: () => void) => void): void {
  resetPassengerQuote();
  if (!deferPaint) {
    paintInvalidatedQuote();
    return;
  }
  const visit = shell.optionsGeneration;
  deferPaint(() => {
    if (visit === shell.optionsGeneration) paintInvalidatedQuote();
  });
}

function resetPassengerQuote(): void {
  booking.passengerEstimateRequest?.abort();
  booking.passengerEstimateRequest = null;
  booking.estimate = null;
  booking.passengerQuoteFingerprint = null;
  booking.passengerQuotePending = null;
  shell.payGeneration++;
}

function paintInvalidatedQuote(): void {
  notice('');
  paintDropoffRoadChoice();
  hideSummary();
  refreshPassengerOrderButton();
}

/** The trip stays on the map, but it has no price and cannot be paid for. */
export function showPassengerOrderLimit({notice: text}: OrderLimit): void {
  notice(text, {kind: 'limit'});
  shell.payGeneration++;
  const pay = element('pay-list');
  pay.replaceChildren();
  pay.hidden = true;
  hideSummary();
  paintDropoffRoadChoice();
  refreshPassengerOrderButton();
}
