import {clockText} from '../../../shared/clock-text.ts';
import type {Estimate, Instant} from '../../../shared/records.ts';
import {says} from '../../../shared/shown-text.ts';
import {element, isVisible} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {bookingPlace, passengerMoneyRange} from '../formats.ts';
import {booking} from '../state.ts';
import {walkingMetric} from './address-rows.ts';
import {fareBounds, rideTimes} from './quote-rules.ts';

/* What the options screen shows of a trip and of its quote. */

const PLACEHOLDER_AFTER = 300; // ms; a price that comes sooner needs none
const CLOCK = 15_000; // ms between two looks at the clock while a quote is shown

export function paintItinerary(): void {
  const {pickup, dropoff} = booking;
  element('quote-pickup-label').textContent = pickup
    ? bookingPlace(pickup, 'Избрано място за вземане')
    : 'Избери място на вземане';
  const destination = dropoff ? bookingPlace(dropoff, 'Избрана дестинация') : 'Избери дестинация';
  const name = dropoff?.name?.trim() ?? '';
  const named = name !== '' && destination.startsWith(name) ? name.length : destination.length;
  const address = document.createElement('span'); // follows the name more quietly
  address.textContent = destination.slice(named).replace(/^[\s,·]+/, '');
  element('quote-dropoff-label').replaceChildren(destination.slice(0, named), '\u2002 ', address);

  const walk = element('quote-destination-walk');
  const access = dropoff?.dropoff_access;
  walk.innerHTML = access ? walkingMetric(access) : '';
  walk.hidden = walk.innerHTML === '';
}

/** Price, times and free cars, for now or for the planned time. */
export function renderTaxiSummary(quote: Estimate, scheduledFor: Instant | null): void {
  const {pickup, carNearby} = rideTimes(quote, scheduledFor);
  const waitUnknown = !scheduledFor && carNearby && pickup === null;
  const cars = element('quote-arrival');
  cars.textContent = waitUnknown ? 'Има свободна кола наблизо' : '';
  cars.hidden = !waitUnknown;
  showTimes(quote, scheduledFor);

  quoteWaiting(false);
  const metered = quote.fare_available === false;
  const {low, high} = fareBounds(quote);
  const price = element('quote-price-value');
  price.dataset['metered'] = String(metered);
  price.textContent = metered ? 'По таксиметровия апарат' : `≈ ${passengerMoneyRange(low, high, quote.currency)}`;
  const row = element('quote-price');
  row.hidden = false;
  motion()?.reveal?.(row);
}

/** The line between price and button. */
export function notice(content: string | Node, {role = 'status', kind = '', busy = false} = {}): void {
  const line = element('opt-meta');
  line.role = role;
  line.ariaBusy = String(busy);
  line.dataset['kind'] = kind;
  line.replaceChildren(content);
}

let clock: ReturnType<typeof setTimeout> | undefined;

/** A car for now comes the later the longer the passenger thinks about it. */
function showTimes(quote: Estimate, scheduledFor: Instant | null): void {
  const {pickup, arrival} = rideTimes(quote, scheduledFor);
  showQuoteTime('quote-pickup-time', pickup, scheduledFor === null);
  showQuoteTime('quote-dropoff-time', arrival, true);
  clearTimeout(clock);
  if (!scheduledFor) clock = setTimeout(showTimes, CLOCK, quote, scheduledFor);
}

function showQuoteTime(id: string, millis: number | null, approximate: boolean): void {
  if (millis === null || !Number.isFinite(millis)) return;
  const time = element<HTMLTimeElement>(id);
  const hour = clockText(millis);
  const text = approximate ? `≈ ${hour}` : hour;
  if (!time.hidden && says(time, text)) return;
  time.dateTime = new Date(millis).toISOString();
  time.textContent = text;
  if (approximate) time.ariaLabel = `Около ${hour}`;
  else time.ariaLabel = null;
  time.hidden = false;
}

export function hideSummary(): void {
  quoteWaiting(false);
  clearTimeout(clock);
  element('quote-price-value').textContent = '';
  for (const id of ['quote-price', 'quote-arrival', 'quote-pickup-time', 'quote-dropoff-time']) {
    element(id).hidden = true;
  }
}

let placeholder: ReturnType<typeof setTimeout> | undefined;

/** The hidden price keeps its place; after a moment that place shows that something is on its way. */
export function quoteWaiting(waiting: boolean): void {
  clearTimeout(placeholder);
  const row = element('quote-price');
  if (!waiting) {
    delete row.dataset['loading'];
    return;
  }
  placeholder = setTimeout(() => {
    if (row.hidden && isVisible('s-options')) row.dataset['loading'] = '';
  }, PLACEHOLDER_AFTER);
}

/** Draws attention to what has changed, once; the styles know the attribute. */
export function playQuoteCue(target: Element | null, attribute: string): void {
  const still =
    document.documentElement.dataset['iosReducedMotion'] === 'true' ||
    window.matchMedia('(prefers-reduced-motion: reduce)').matches;
  if (!document.hidden && !still) target?.setAttribute(attribute, '');
}

/** By the last animation of each cue, after which it can play again. */
const CUES: Record<string, string> = {
  'quote-arrival-mark': 'data-route-cue',
  'quote-ready-lift': 'data-ready-cue',
  'quote-stop-mark': 'data-stop-updated',
};

export function bindQuoteCues(): void {
  const screen = element('s-options');
  for (const end of ['animationend', 'animationcancel'] as const) {
    screen.addEventListener(end, ({animationName, target}) => {
      const cue = CUES[animationName];
      if (cue && target instanceof Element) target.closest(`[${cue}]`)?.removeAttribute(cue);
    });
  }
}
