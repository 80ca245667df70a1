/*
 * Prices a ride in euro from its distance, duration and start, by a day or night tariff that
 * follows the hour in Sofia.
 */
import type {FareView} from '../../shared/records.ts';

const FEES = {
  app_call: 0.5,
  dispatcher_call: 0.5,
  initial_day: 1.7,
  initial_night: 1.9,
  waiting_day: 0.16,
  waiting_night: 0.16,
  waiting_per_minute: 0.16,
};

/** Euro. */
export const FARES: FareView = {
  available: true,
  currency: 'EUR',
  provenance: {kind: 'recorded_operator_entry'},
  tariff: {day: {per_km: 0.85}, night: {per_km: 0.95}, fees: FEES},
};

/**
 * With `h23` midnight is 00 and not 24, so it counts as night below.
 */
const sofiaHour = new Intl.DateTimeFormat('en-GB', {timeZone: 'Europe/Sofia', hour: '2-digit', hourCycle: 'h23'});

/** What the taximeter will show for a ride in euro, and the most it shows when the traffic is slow. */
export function fare(distanceM: number, durationS: number, at: Date): {price: number; most: number} {
  const hour = Number(sofiaHour.format(at));
  const night = hour >= 22 || hour < 6;
  const initial = night ? FEES.initial_night : FEES.initial_day;
  const price = FEES.app_call + initial + (distanceM / 1000) * (night ? 0.95 : 0.85);
  const standing = (durationS / 60) * 0.35 * FEES.waiting_per_minute;
  // By day, 5 km in 10 min cost 0.5 + 1.7 + 4.25 = 6.45, plus 0.56 for standing: 7.01, and at most
  // 8.02.
  return {price: cents(price + standing), most: cents((price + standing * 2) * 1.06)};
}

const cents = (euro: number) => Math.round(euro * 100) / 100;
