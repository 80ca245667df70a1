import type {FareView} from '../../shared/records.ts';

const PUBLISHED_FEE = 0.5; // €

const isEnglish = (locale: string) => /^en(-|$)/i.test(locale);

/** An amount as the reader's language writes it, or null for what is no amount of money. */
export function money(amount: unknown, locale: string, currency: string = 'EUR'): string | null {
  if (typeof amount !== 'number' || !Number.isFinite(amount) || amount < 0) return null;
  if (currency !== 'EUR' && currency !== 'BGN') return null;
  if (!isEnglish(locale)) return new Intl.NumberFormat(locale, {style: 'currency', currency}).format(amount);
  const digits = new Intl.NumberFormat('en-GB', {minimumFractionDigits: 2, maximumFractionDigits: 2}).format(amount);
  return `${digits} ${currency === 'EUR' ? '€' : 'BGN'}`;
}

/** The call-out fee of a recorded euro fare, as long as it is the same for the app and for the telephone. */
export function fromTariff(view: FareView | null | undefined, locale: string): string | null {
  if (view?.available !== true || view.currency !== 'EUR') return null;
  if (view.provenance?.kind !== 'recorded_operator_entry') return null;
  const fees = view.tariff?.fees;
  return fees && fees.app_call === fees.dispatcher_call ? money(fees.app_call, locale) : null;
}

export function publishedBookingFee(locale: string): string | null {
  return money(PUBLISHED_FEE, locale);
}
