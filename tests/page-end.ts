import {afterAll} from 'vitest';

/*
 * A page that closes takes its timers along. The page of a test is only an object within a process that lives on: a timer
 * that is left would disturb the next test's page, or find no document any more.
 */

let present = 0;

/** What the timers of the page would still do is for a passenger who is gone. */
export function closePage(): void {
  present++;
}

if ('document' in globalThis) {
  for (const name of ['setTimeout', 'setInterval', 'setImmediate'] as const) {
    const real = globalThis[name] as (work: (...args: unknown[]) => void, ...more: unknown[]) => unknown;
    const ofThisPage: typeof real = (work, ...more) => {
      const page = present;
      return real((...args) => page !== present || work(...args), ...more);
    };
    Object.assign(globalThis, {[name]: ofThisPage});
  }

  afterAll(() => {
    present = Number.NaN; // no page opens in this process again
  });
}
