import {whenNeeded} from './when-needed.ts';

/* Bulgarian formatting adds "ч." to a time in some browsers and not in others. */
const clock = whenNeeded(
  () =>
    new Intl.DateTimeFormat('en-GB', {timeZone: 'Europe/Sofia', hour: '2-digit', minute: '2-digit', hourCycle: 'h23'}),
);

/** The city's wall time as HH:MM, in every language and wherever the device believes to be. */
export const clockText = (instant: number | Date): string => clock().format(instant);
