import type {Estimate, QuoteRequest} from '../../shared/records.ts';

/** Shows the options and asks for a quote of the present booking. */
export async function gotoOptions(): Promise<void> {}

/** What a quote is asked for; null while something is missing. */
export function passengerQuoteInputs(): QuoteRequest | null {
  return null;
}

export function quoteInputKey(_inputs: QuoteRequest | null): string | null {
  return null;
}

/** Drops the quote now; its rows are emptied now, or through `deferPaint` unless the options opened again. */
export function invalidatePassengerQuote(_deferPaint?: (work: () => void) => void): void {}

export function refreshPassengerOrderButton(): void {}

export interface OrderLimit {
  notice: string;
}

export function passengerOrderLimit(_quote: Estimate | null): OrderLimit | null {
  return null;
}

export function showPassengerOrderLimit(_limit: OrderLimit): void {}

/** Draws attention to what has changed, once; the styles know the attribute. */
export function playQuoteCue(_element: Element | null, _attribute: string): void {}

export function bindQuote(): void {}
