import type {CacheOwner} from '../types.ts';

export interface Kept {
  /** In the unit of the store's own limit. */
  readonly weight: number;
  /** In the map's budget; asked for only where there is one. */
  readonly bytes: () => number;
  /** Takes the entry out of its owner's index. */
  readonly forget: () => void;
}

/** A whole number of 0 or more; what is no number gives the usual limit. */
export function limitOf(value: number | undefined, usual: number): number {
  return value !== undefined && Number.isFinite(value) ? Math.max(0, Math.floor(value)) : usual;
}

/** Bounds what is kept for later, in number, in weight and in the map's budget. What was longest unused goes first. */
export class RecentlyUsed<Entry extends Kept> {
  readonly #entries = new Set<Entry>();
  readonly #limits: {entries: number; weight: number};
  readonly #budget: CacheOwner | undefined;
  #weight = 0;

  constructor(limits: {entries: number; weight: number}, budget?: CacheOwner) {
    this.#limits = limits;
    this.#budget = budget;
  }

  get size(): number {
    return this.#entries.size;
  }

  get weight(): number {
    return this.#weight;
  }

  touch(entry: Entry): void {
    this.#entries.delete(entry);
    this.#entries.add(entry);
    this.#budget?.touch(entry);
  }

  /** False when the entry cannot be kept; its owner then goes on without keeping it. */
  admit(entry: Entry): boolean {
    const {entries, weight} = this.#limits;
    if (entries === 0 || entry.weight > weight) return false;
    for (const oldest of this.#entries) {
      if (this.size < entries && this.#weight + entry.weight <= weight) break;
      this.#drop(oldest);
      this.#budget?.release(oldest);
    }
    if (this.#budget && !this.#budget.admit(entry, entry.bytes(), () => this.#drop(entry))) return false;
    this.#entries.add(entry);
    this.#weight += entry.weight;
    return true;
  }

  #drop(entry: Entry): void {
    if (!this.#entries.delete(entry)) return;
    this.#weight -= entry.weight;
    entry.forget();
  }

  clear(): void {
    this.#budget?.clear();
    for (const entry of [...this.#entries]) this.#drop(entry);
  }

  destroy(): void {
    this.clear();
    this.#budget?.destroy();
  }
}
