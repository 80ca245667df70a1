/*
 * Checks the two conversions between Sofia wall time and instants, mostly around the clock changes
 * and on malformed input.
 */
import {expect, test} from 'vitest';
import {passengerLocalDateTime, passengerScheduleInstant} from './sofia-clock.ts';

// Sofia is two hours ahead of UTC in winter and three in summer: 07:30 in January is 05:30Z, 01:00
// in July is 22:00Z of the day before.
test.each([
  ['a winter morning', '2026-01-15T07:30', '2026-01-15T05:30:00.000Z'],
  ['a summer night across midnight UTC', '2026-07-01T01:00', '2026-06-30T22:00:00.000Z'],
  ['the last minute before the summer time', '2026-03-29T02:59', '2026-03-29T00:59:00.000Z'],
  ['the skipped hour', '2026-03-29T03:30', null],
  ['the first minute of the summer time', '2026-03-29T04:00', '2026-03-29T01:00:00.000Z'],
  ['the repeated hour, at its first time', '2026-10-25T03:30', '2026-10-25T00:30:00.000Z'],
  ['the hour after the repeated one', '2026-10-25T04:00', '2026-10-25T02:00:00.000Z'],
  ['a day that no calendar has', '2026-02-30T10:00', null],
  ['a leap day', '2028-02-29T10:00', '2028-02-29T08:00:00.000Z'],
  ['midnight written as 24:00', '2026-05-05T24:00', null],
  ['a time without its zero', '2026-05-05T9:30', null],
  ['a time with seconds', '2026-05-05T09:30:00', null],
])('%s', (_, wall, instant) => {
  expect(passengerScheduleInstant(wall)).toBe(instant);
  // The repeated hour survives the way back too, since 00:30Z and 01:30Z both read 03:30.
  if (instant) expect(passengerLocalDateTime(Date.parse(instant))).toBe(wall);
});

test('midnight reads 00:00 on the new day', () => {
  expect(passengerLocalDateTime(Date.parse('2026-12-31T22:00:00Z'))).toBe('2027-01-01T00:00');
});
