import {page, publish} from './page-scope.ts';
import {steadyNow} from './steady-clock.ts';

const EXACT = 3000; // ms; the service tells its time in whole seconds

/**
 * The present moment by the service's clock. Moments that the service names are compared with this one: by a phone's own
 * clock, when that is wrong, the car would have been lost for long, or would come from the future.
 */
export const serviceNow = (): number => Date.now() + (page.serviceAhead ?? 0);

/** Learns the time from an answer that no cache has given; `asked` is when the question left, by `steadyNow()`. */
export function readServiceClock({headers}: Response, asked: number): void {
  const told = Date.parse(headers.get('Date') ?? '');
  if (Number.isNaN(told)) return;
  const underWay = steadyNow() - asked;
  const ahead = told - Date.now() + underWay / 2;
  const doubt = EXACT + underWay / 2;
  // A slow answer doesn't undo what a quick one has told.
  if (Math.abs(ahead - (page.serviceAhead ?? 0)) < doubt) return;
  publish({serviceAhead: Math.abs(ahead) < doubt ? 0 : ahead});
}

declare global {
  interface PageNames {
    /** By how much the service's clock is ahead of the phone's, in ms; 0 while the phone's is right. */
    serviceAhead: number;
  }
}
