import {afterAll} from 'vitest';

/*
 * A page that closes takes its timers along. The page of a test file is only an object within a process that lives on for
 * a moment, in which a timer that is left would find no document any more.
 */

if ('document' in globalThis) {
  let closed = false;

  for (const name of ['setTimeout', 'setInterval', 'setImmediate'] as const) {
    const real = globalThis[name] as (work: (...args: unknown[]) => void, ...more: unknown[]) => unknown;
    const untilClosed: typeof real = (work, ...more) => real((...args) => closed || work(...args), ...more);
    Object.assign(globalThis, {[name]: untilClosed});
  }

  afterAll(() => {
    closed = true;
  });
}
