/*
 * Checks the easing of the daylight weight with hand-given times in milliseconds.
 */
import {expect, test} from 'vitest';
import {daylightClock} from './daylight-clock.ts';

test('a change of daylight eases to its end and rests there', () => {
  const clock = daylightClock(0, 360);
  clock.set(1, 1000);
  clock.update(1180);
  expect(clock.weight).toBe(0.5);
  // Setting the same target again does not restart the change: it still ends at 1000 + 360.
  clock.set(1, 1200);
  clock.update(1360);
  expect([clock.weight, clock.moving]).toEqual([1, false]);
});

test('a change on the way eases back from where the light stands', () => {
  const clock = daylightClock(0, 360);
  clock.set(1, 1000);
  clock.set(0, 1090);
  // A quarter of the way, 90 / 360, eases to 0.25² × (3 - 2 × 0.25) = 0.15625.
  expect(clock.weight).toBe(0.15625);
  clock.update(1270);
  expect(clock.weight).toBe(0.078125);
  clock.update(1450);
  expect([clock.weight, clock.moving]).toEqual([0, false]);
});

test('an immediate change jumps', () => {
  const clock = daylightClock(1, 360);
  clock.set(0.25, 10, true);
  expect([clock.weight, clock.moving]).toEqual([0.25, false]);
});
