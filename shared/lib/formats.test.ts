/*
 * Pins the exact text the formatters give for ordinary, boundary and absent values, and the time
 * zone behind the times.
 */
import {expect, test} from 'vitest';
import {fmtKm, fmtLv, fmtMin, fmtTime, serviceTimestamp} from './formats.ts';

test.each([
  [fmtKm(0), '0,0 км'],
  [fmtKm(999), '1,0 км'],
  [fmtKm(1500), '1,5 км'],
  [fmtKm(12345), '12,3 км'],
  [fmtKm(null), '—'],
  [fmtMin(0), '1 мин'],
  [fmtMin(60), '1 мин'],
  [fmtMin(61), '2 мин'],
  [fmtMin(3600), '60 мин'],
  [fmtMin(undefined), '—'],
  [fmtLv(12.5, 'EUR'), '12.50 EUR'],
  [fmtLv(0), '0.00 лв.'],
  [fmtLv(1, 'USD'), '1.00 лв.'],
  [fmtLv(null), '—'],
  [fmtTime(''), '—'],
  [fmtTime('tomorrow'), '—'],
])('%s is written as %s', (written, expected) => {
  expect(written).toBe(expected);
});

test('a time is read on the clock in Sofia, wherever the device is', () => {
  // Sofia is two hours ahead of UTC in January, so 10:00Z must read 12:00; toContain leaves the
  // date part free.
  expect(fmtTime('2026-01-05T10:00:00Z')).toContain('12:00');
  expect(serviceTimestamp().resolvedOptions().timeZone).toBe('Europe/Sofia');
});
