import {element} from '../../page/library.ts';
import {booking, shell} from '../state.ts';
import {paintDropoffRoadChoice} from './dropoff-choice.ts';
import {refreshPassengerOrderButton} from './order-button.ts';
import type {OrderLimit} from './quote-rules.ts';
import {hideSummary} from './quote-summary.ts';
/** The line between price and button. */
export function notice(content: string | Node, {role = 'status', kind = '', busy = false} = {}): void {
  const line = element('opt-meta');
  line.role = role;
  line.ariaBusy = String(busy);
  line.dataset['kind'] = kind;
  line.replaceChildren(content);
}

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
  if (element('opt-meta').dataset['kind'] === 'limit') notice('');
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
