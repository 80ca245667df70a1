/*
 * Sets the time of day apart from the page's own clock in the middle of a pause and checks what
 * `steadyNow()` makes of the gap.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from './page-scope.ts';
import {steadyNow} from './steady-clock.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  delete page.steadyClock;
});

test.each([
  ['goes on while the time of day is set back', -600_000, 0],
  ['counts the sleep through which the page itself stood still', 600_000, 600_000],
])('a pause %s', (_, change, counted) => {
  const began = steadyNow();
  vi.advanceTimersByTime(2000);
  vi.setSystemTime(Date.now() + change);
  vi.advanceTimersByTime(3000);
  expect(steadyNow() - began).toBe(5000 + counted);
  vi.advanceTimersByTime(1000);
  // A further read must not count the same sleep twice; it doesn't, because each read stores both
  // clocks anew.
  expect(steadyNow() - began).toBe(6000 + counted);
});
