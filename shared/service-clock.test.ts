/*
 * Checks how the `Date` header of an answer, and the steady time at which its question left,
 * become the offset that `serviceNow()` adds to the phone's clock. Fake timers hold the phone's
 * clock at a chosen error from `TRUTH`, so the offset can be worked out by hand.
 */
import {afterEach, expect, test, vi} from 'vitest';
import {page} from './page-scope.ts';
import {readServiceClock, serviceNow} from './service-clock.ts';
import {steadyNow} from './steady-clock.ts';

// The offset and the steady clock outlive a test on the shared `page`. An offset left behind would
// be what the next answer is compared with.
afterEach(() => {
  vi.useRealTimers();
  delete page.serviceAhead;
  delete page.steadyClock;
});

const TRUTH = Date.parse('2026-06-01T09:00:00Z');

// Columns: the phone's error, how long the question took and the offset expected, all in ms. In
// the slow row the header says 4 s, as the half second is cut off: 4000 - 9000 + 4500 = -500, well
// within the doubt of 7500, so no offset is published.
test.each([
  ['right', 0, 0, 0],
  ['right, behind a slow line', 0, 9000, 0],
  ['a day late', -86_400_000, 200, 86_400_000],
  ['ten minutes early', 600_000, 200, -600_000],
])('a phone clock that is %s is read as the service means it', (_, wrong, underWay, ahead) => {
  vi.useFakeTimers({now: TRUTH + wrong + underWay});
  const answer = new Response('', {headers: {Date: new Date(TRUTH + underWay / 2).toUTCString()}});
  readServiceClock(answer, steadyNow() - underWay);
  expect(Math.abs((page.serviceAhead ?? 0) - ahead)).toBeLessThanOrEqual(1000);
  expect(Math.abs(serviceNow() - TRUTH - underWay)).toBeLessThanOrEqual(1000);

  readServiceClock(new Response(''), steadyNow()); // says nothing about the time
  expect(Math.abs(serviceNow() - TRUTH - underWay)).toBeLessThanOrEqual(1000);
});

test('an answer that took long does not undo what a quick one has told', () => {
  vi.useFakeTimers({now: TRUTH - 6000});
  const answer = () => new Response('', {headers: {Date: new Date(TRUTH).toUTCString()}});
  readServiceClock(answer(), steadyNow());
  // The quick answer gave 6000. This one works out at 6000 + 5000 = 11000, but its doubt is 3000 +
  // 5000 = 8000, and the two differ by only 5000, so 6000 stays.
  readServiceClock(answer(), steadyNow() - 10_000);
  expect(serviceNow()).toBe(TRUTH);
});

test('a phone clock that is set while the question is under way is read as it is then', () => {
  vi.useFakeTimers({now: TRUTH + 600_000});
  // Taken by `steadyNow()`, the way lasts 0 ms although the clock is then set back ten minutes.
  // Measured with `Date.now()` it would last -600000 ms and shift the offset by half of that.
  const asked = steadyNow();
  vi.setSystemTime(TRUTH);
  readServiceClock(new Response('', {headers: {Date: new Date(TRUTH).toUTCString()}}), asked);
  expect(serviceNow()).toBe(TRUTH);
});
