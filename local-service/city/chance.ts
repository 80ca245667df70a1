/** Numbers that look random and are the same in every run: the city must not move between two starts. */
export interface Chance {
  /** From 0 up to 1. */
  next(): number;
  range(from: number, to: number): number;
  pick<T>(list: readonly T[]): T;
  likely(share: number): boolean;
  /** The same items in another order. */
  mixed<T>(list: readonly T[]): T[];
}

export function chanceFrom(seed: number | string): Chance {
  let state = 0x9e3779b9;
  for (const sign of String(seed)) state = Math.imul(state ^ (sign.codePointAt(0) ?? 0), 0x01000193) >>> 0;

  const next = () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296;
  };
  return {
    next,
    range: (from, to) => from + next() * (to - from),
    pick: list => {
      const item = list[Math.floor(next() * list.length)];
      if (item === undefined) throw new RangeError('Nothing to pick from.');
      return item;
    },
    likely: share => next() < share,
    mixed: list =>
      list
        .map(item => ({item, place: next()}))
        .sort((a, b) => a.place - b.place)
        .map(({item}) => item),
  };
}
