import type {Instant} from '../../shared/records.ts';
import {whenNeeded} from '../../shared/when-needed.ts';

/** Rides are planned on the clock of the city, wherever the device believes to be. */
const sofia = whenNeeded(
  () =>
    new Intl.DateTimeFormat('en-GB', {
      timeZone: 'Europe/Sofia',
      calendar: 'gregory',
      numberingSystem: 'latn',
      year: 'numeric',
      month: '2-digit',
      day: '2-digit',
      hour: '2-digit',
      minute: '2-digit',
      hourCycle: 'h23',
    }),
);

const DAY = 86_400_000; // ms

/** The city's wall time at an instant: YYYY-MM-DDTHH:MM. */
export function passengerLocalDateTime(instant: number | Date): string {
  const parts = new Map(
    sofia()
      .formatToParts(instant)
      .map(({type, value}) => [type, value]),
  );
  const {year, month, day, hour, minute} = Object.fromEntries(parts);
  return `${year?.padStart(4, '0')}-${month}-${day}T${hour}:${minute}`;
}

/**
 * The instant of a wall time, or null when the city's clocks never show it. When they show it twice, as the summer time
 * ends, it means the first time.
 */
export function passengerScheduleInstant(wall: string): Instant | null {
  if (!/^\d{4}-\d\d-\d\dT([01]\d|2[0-3]):[0-5]\d$/.test(wall)) return null;
  const anchor = Date.parse(`${wall}Z`);
  if (Number.isNaN(anchor)) return null;
  for (const probe of [anchor - DAY, anchor + DAY]) {
    const offset = Date.parse(`${passengerLocalDateTime(probe)}Z`) - probe;
    const candidate = anchor - offset;
    if (passengerLocalDateTime(candidate) === wall) return new Date(candidate).toISOString();
  }
  return null;
}
