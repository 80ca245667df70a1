import {page} from './page-scope.ts';

const SLEPT = 1000; // ms that the time of day runs ahead of the page's own clock

/**
 * Milliseconds for pauses: how long ago something was asked, when to try again. The device's time of day may be set while
 * a pause runs, and the service's is learned late; the page's own clock may stand still while the phone sleeps. This one
 * starts with the time of day, never runs back, and counts sleep.
 */
export function steadyNow(): number {
  const [day, own] = [Date.now(), performance.now()];
  page.steadyClock ??= {day, own, start: day - own};
  const clock = page.steadyClock;
  const asleep = day - clock.day - (own - clock.own);
  if (asleep > SLEPT) clock.start += asleep;
  Object.assign(clock, {day, own});
  return clock.start + own;
}

declare global {
  interface PageNames {
    /** One for all scripts of the page: both clocks when they were last read, and what to add to the page's own. */
    steadyClock: {day: number; own: number; start: number};
  }
}
