import {clockText} from '../../shared/clock-text.ts';
import {page} from '../../shared/page-scope.ts';
import type {BookingPoint, Currency} from '../../shared/records.ts';
import {isBarePin} from '../page/bare-pin.ts';

/** The label of a pickup that was found from the device's position. Booking data keeps it in Bulgarian. */
export const MY_LOCATION_LABEL = 'Моето местоположение';

const NOTHING = '—';

export function passengerLocale(): 'en-GB' | 'bg-BG' {
  return page.OstrelPassengerLocale?.language === 'en' ? 'en-GB' : 'bg-BG';
}

/** For texts that the page's translator never sees: labels on the map, share titles, files. */
export function passengerText(text: string): string {
  return page.OstrelPassengerLocale?.t?.(text) ?? text;
}

/** An automatic pickup label in the reader's language, since a field's value is not translated with the page. */
export function pickupFieldText(address: string | null | undefined): string {
  if (!address) return '';
  const automatic = /^(Близо|Точка) до /.test(address) || address === MY_LOCATION_LABEL;
  return automatic ? passengerText(address) : address;
}

export function passengerDateTime(iso: string | null | undefined): string {
  const instant = new Date(iso ?? '');
  if (Number.isNaN(instant.getTime())) return NOTHING;
  const day = new Intl.DateTimeFormat(passengerLocale(), {dateStyle: 'short', timeZone: 'Europe/Sofia'});
  return `${day.format(instant)}, ${clockText(instant)}`;
}

interface Priced {
  currency?: string;
  price?: unknown;
}

/** Records from before the euro carry no currency. */
export function passengerCurrency(record: Priced | null | undefined): string {
  const price: {currency?: string} = Object(record?.price);
  return record?.currency ?? price.currency ?? 'BGN';
}

/** The currency in which a quote, or one option of it, may be shown; null refuses it. */
export function passengerQuoteCurrency(
  quote: {currency?: string} | null | undefined,
  option?: {currency?: string} | null,
): 'EUR' | null {
  const agrees = !option?.currency || option.currency === quote?.currency;
  return quote?.currency === 'EUR' && agrees ? 'EUR' : null;
}

const amounts = new Map<string, Intl.NumberFormat>();

function passengerAmount(value: number): string {
  const locale = passengerLocale();
  const format =
    amounts.get(locale) ?? new Intl.NumberFormat(locale, {minimumFractionDigits: 2, maximumFractionDigits: 2});
  amounts.set(locale, format);
  return format.format(value);
}

function passengerMoneyLabel(currency: Currency | (string & {}) | null | undefined): string {
  if (currency === 'EUR') return '€';
  if (currency === 'BGN') return passengerLocale() === 'en-GB' ? 'BGN' : 'лв.';
  return '';
}

export function passengerMoney(value: unknown, currency: string | null | undefined): string {
  const label = passengerMoneyLabel(currency);
  const missing = value === null || value === undefined || value === '';
  if (missing || !label || !Number.isFinite(Number(value))) return NOTHING;
  return `${passengerAmount(Number(value))} ${label}`;
}

export function passengerMoneyRange(low: unknown, high: unknown, currency: string | null | undefined): string {
  const label = passengerMoneyLabel(currency);
  if (typeof low !== 'number' || !Number.isFinite(low) || !label) return NOTHING;
  const ranges = typeof high === 'number' && Number.isFinite(high) && high > low;
  return `${passengerAmount(low)}${ranges ? `–${passengerAmount(high)}` : ''} ${label}`;
}

/** How a point is called on every booking screen. */
export function bookingPlace(point: Partial<BookingPoint> | null | undefined, fallback: string): string {
  const address = point?.address;
  return !address || isBarePin(address) ? fallback : address;
}

/** For a name and an address on two lines: "ул." does not stay behind without its street. */
export const unbroken = (address: string): string => address.replace(/( (?:бул|ул|пл)\.) /g, '$1\u00a0');
