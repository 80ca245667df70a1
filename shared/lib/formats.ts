/*
 * Turns raw numbers and ISO times into the short texts shown to people, and holds the shared
 * tables for ride statuses and classes. The formatters keep one rule: an absent value becomes a
 * dash, while zero counts as a value and is written out. Times pass through the one Sofia
 * formatter, so the device's own zone has no influence on them.
 */
import {kilometresText} from '../distance-text.ts';
import {whenNeeded} from '../when-needed.ts';

const NOTHING = '—';

/** Dates and times of the service: Sofia's clock, whatever the device's own time zone. */
export const serviceTimestamp = whenNeeded(
  () => new Intl.DateTimeFormat('bg-BG', {timeZone: 'Europe/Sofia', dateStyle: 'short', timeStyle: 'short'}),
);

export function fmtKm(metres: number | null | undefined): string {
  // The loose comparison matches null and undefined but not 0, which still reads as a distance.
  return metres == null ? NOTHING : kilometresText(metres);
}

/** Whole minutes, rounded up, and never less than one. */
export function fmtMin(seconds: number | null | undefined): string {
  // 61 seconds give ceil(1.02) = 2; 0 seconds give 0, which Math.max lifts to 1.
  return seconds == null ? NOTHING : `${Math.max(1, Math.ceil(seconds / 60))} мин`;
}

/**
 * The currency picks a label and converts nothing: EUR keeps its code, anything else is written as
 * лв.
 */
export function fmtLv(amount: number | null | undefined, currency = 'BGN'): string {
  return amount == null ? NOTHING : `${amount.toFixed(2)} ${currency === 'EUR' ? 'EUR' : 'лв.'}`;
}

export function fmtTime(iso: string | null | undefined): string {
  const instant = iso ? new Date(iso) : null;
  // Text that cannot be parsed gives a Date whose time is NaN, and format() would throw a
  // RangeError on it.
  return instant && Number.isFinite(instant.getTime()) ? serviceTimestamp().format(instant) : NOTHING;
}

export type RideStatus = 'searching' | 'assigned' | 'waiting' | 'in_progress' | 'completed' | 'cancelled' | 'no_show';

export const STATUS_BG: Readonly<Record<RideStatus, string>> = Object.freeze({
  searching: 'Търсим автомобил',
  assigned: 'Колата пътува към вас',
  waiting: 'Колата ви чака',
  in_progress: 'Пътуване',
  completed: 'Приключен',
  cancelled: 'Отменен',
  no_show: 'Клиентът не се яви',
});

export const STATUS_BADGE: Readonly<Record<RideStatus, string>> = Object.freeze({
  searching: 'orange',
  assigned: 'blue',
  waiting: 'orange',
  in_progress: 'blue',
  completed: 'green',
  cancelled: 'red',
  no_show: 'gray',
});

type RideClass = 'standard' | 'comfort' | 'xl' | 'green';

/** Ride classes of the driver and dispatcher apps: label and icon name. */
export const CATEGORY_BG: Readonly<Record<RideClass, {readonly label: string; readonly icon: string}>> = Object.freeze({
  standard: {label: 'Стандарт', icon: 'car'},
  comfort: {label: 'Комфорт', icon: 'car-suv'},
  xl: {label: 'XL', icon: 'car-garage'},
  green: {label: 'Електрически', icon: 'bolt'},
});

/** Centre of the service area: latitude, longitude. */
export const PLOVDIV = [42.1354, 24.7453] as const;

declare global {
  interface PageNames {
    fmtKm: typeof fmtKm;
    fmtMin: typeof fmtMin;
    fmtLv: typeof fmtLv;
    fmtTime: typeof fmtTime;
    /**
     * Page code gets the formatter itself, while modules import the function that returns it.
     */
    serviceTimestamp: ReturnType<typeof serviceTimestamp>;
    STATUS_BG: typeof STATUS_BG;
    STATUS_BADGE: typeof STATUS_BADGE;
    CATEGORY_BG: typeof CATEGORY_BG;
    PLOVDIV: typeof PLOVDIV;
  }
}
