import type {Estimate, QuoteRequest} from '../../../shared/records.ts';
import {passengerQuoteCurrency} from '../formats.ts';

const UNAVAILABLE = 'Прогнозата не е налична. Опитай отново.';
const TOO_SHORT = 'Този маршрут е твърде кратък за поръчка през приложението.';
const LONGEST_MESSAGE = 220; // characters

/**
 * Names what a quote was asked for. The pickup's address takes no part: a better name for the same point leaves the
 * price as it is.
 */
export function quoteInputKey(inputs: QuoteRequest | null): string | null {
  if (!inputs) return null;
  const {address: _, ...pickup} = inputs.pickup;
  return JSON.stringify({...inputs, pickup}, sorted);
}

function sorted(_: string, value: unknown): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1)));
}

/** The quote as the options may show it; fails when it could mislead about the price. */
export function acceptedQuote(answer: Estimate | null): Estimate {
  const options = answer?.options;
  const readable =
    answer && Array.isArray(options) && options.every(option => option && passengerQuoteCurrency(answer, option));
  if (!readable || !passengerQuoteCurrency(answer)) throw new Error(UNAVAILABLE);

  // Without a road route the server only guesses.
  if (answer.approximate) {
    return {...answer, fare_available: false, distance_m: null, duration_s: null, route_geometry: []};
  }
  // An answer that promises no fare only quotes an example of the tariff.
  const {price} = answer;
  const fare_available = answer.fare_available ?? false;
  const payable = typeof price === 'number' && Number.isFinite(price) && price >= 0;
  if (typeof fare_available !== 'boolean' || (fare_available && !payable)) throw new Error(UNAVAILABLE);
  return {...answer, fare_available};
}

export interface OrderLimit {
  notice: string;
}

/** Why this trip cannot be ordered here at all, when the server said so. */
export function passengerOrderLimit(quote: Estimate | null): OrderLimit | null {
  if (quote?.min_distance?.satisfied !== false) return null;
  return {notice: quote.min_distance.notice?.trim() || TOO_SHORT};
}

/** The server's own sentence, when it was written for passengers. */
export function passengerEstimateError(failure: unknown): string {
  const text = failure instanceof Error ? failure.message.trim() : '';
  const readable =
    text.length <= LONGEST_MESSAGE && /[а-я]/i.test(text) && !/[<>\r\n]/.test(text) && !/^Грешка \d+$/.test(text);
  return readable ? text : 'Маршрутът не може да се изчисли сега.';
}

/** What the fare may come to: the ride category's own bounds before those of the whole quote. */
export function fareBounds(quote: Estimate): {low: unknown; high: unknown} {
  const service = quote.options?.find(({category}) => category === 'standard');
  const first = (...values: unknown[]) => values.find(value => Number.isFinite(value));
  return {
    low: first(service?.price_min, quote.price_min, quote.price),
    high: first(service?.price_max, quote.price_max),
  };
}

/** When the ride begins and ends, milliseconds since the epoch; null for what cannot be told. */
export function rideTimes(
  quote: Estimate,
  scheduledFor: string | null,
  now = Date.now(),
): {pickup: number | null; arrival: number | null; carNearby: boolean} {
  const service = quote.options?.find(({category}) => category === 'standard');
  const carNearby = Number(service?.cars_nearby) > 0;
  const wait = carNearby ? seconds(service?.pickup_eta_s) : null;
  const soon = wait === null ? null : now + wait * 1000;
  const pickup = scheduledFor ? Date.parse(scheduledFor) : soon;
  const length = seconds(quote.duration_s);
  return {pickup, arrival: pickup === null || length === null ? null : pickup + length * 1000, carNearby};
}

const seconds = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null);
