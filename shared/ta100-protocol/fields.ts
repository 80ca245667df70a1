export function refuse(): never {
  throw new Error('Невалиден пакет от TA100.');
}

/** What the meter sends where a clock has nothing to show. */
export const NO_CLOCK = '00-00-2000 00:00:00';

export function integer(text: string, from: number, to: number): number {
  const value = /^\d{1,10}$/.test(text) ? Number(text) : Number.NaN;
  return value >= from && value <= to ? value : refuse();
}

/** Exact, in units of the last of its places: 12.5 with two places is 1250. */
export function decimal(text: string, places: number, most: number): number {
  const [, whole = '', point, fraction = ''] = /^(\d{1,10})(\.(\d+))?$/.exec(text) ?? refuse();
  if (point && fraction.length > places) refuse();
  const value = Number(whole + fraction.padEnd(places, '0'));
  return value <= most ? value : refuse();
}

export const amount = (text: string) => decimal(text, 2, 9_999_999);

/** Minutes and seconds as seconds. */
export function waiting(text: string): number {
  const [, minutes = '', seconds = ''] = /^(\d{1,7}):([0-5]\d)$/.exec(text) ?? refuse();
  return integer(minutes, 0, 1_000_000) * 60 + Number(seconds);
}

/** The meter's own wall clock, as it came. */
export function clock(text: string): string {
  const [, day, month, year, time] =
    /^(\d\d)-(\d\d)-(2[01]\d\d) ((?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d)$/.exec(text) ?? refuse();
  const instant = new Date(`${year}-${month}-${day}T${time}Z`);
  // A day that its month lacks is either no date or one of the next month.
  return !Number.isNaN(instant.getTime()) && instant.getUTCDate() === Number(day) ? text : refuse();
}

export const clockOrEmpty = (text: string) => (text === '' ? null : clock(text));
