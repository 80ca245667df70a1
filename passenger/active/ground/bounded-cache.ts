import type {CacheOwner} from '../types.ts';

export const MIB = 1_048_576;

/** A stated limit as a whole number within its range. */
export function limit(value: number, {least, most, otherwise}: {least: number; most: number; otherwise: number}) {
  return Number.isFinite(value) ? Math.min(most, Math.max(least, Math.trunc(value))) : otherwise;
}

interface Entry<Value> {
  readonly value: Value;
  readonly bytes: number;
}

/**
 * Keeps what was used last, within its own limits and those of the map's budget. A value that finds no room is simply
 * not kept.
 */
export class BoundedCache<Value> {
  /** The least recently used first. */
  readonly #entries = new Map<string, Entry<Value>>();
  readonly #maxBytes: number;
  readonly #maxEntries: number;
  readonly #owner: CacheOwner | undefined;
  #bytes = 0;
  #hits = 0;
  #misses = 0;
  #evictions = 0;

  constructor(maxBytes: number, maxEntries: number, owner: CacheOwner | undefined) {
    this.#maxBytes = maxBytes;
    this.#maxEntries = maxEntries;
    this.#owner = owner;
  }

  /** `isCurrent` may refuse a value that no longer fits; the caller then brings a new one. */
  get(key: string, isCurrent: (value: Value) => boolean = () => true): Value | undefined {
    const entry = this.#entries.get(key);
    if (!entry || !isCurrent(entry.value)) {
      this.#misses++;
      return undefined;
    }
    this.#hits++;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    this.#owner?.touch(entry);
    return entry.value;
  }

  put(key: string, value: Value, bytes: number): void {
    this.delete(key);
    if (!(bytes <= this.#maxBytes)) return;
    const entry = {value, bytes};
    const evicted = () => {
      this.#evictions++;
      this.#forget(key, entry);
    };
    if (this.#owner && !this.#owner.admit(entry, bytes, evicted)) return;
    this.#entries.set(key, entry);
    this.#bytes += bytes;
    for (const oldest of this.#entries.keys()) {
      if (this.#bytes <= this.#maxBytes && this.#entries.size <= this.#maxEntries) break;
      this.#evictions++;
      this.delete(oldest);
    }
  }

  delete(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    this.#forget(key, entry);
    this.#owner?.release(entry);
  }

  deleteWhere(matches: (value: Value) => boolean): void {
    for (const [key, {value}] of [...this.#entries]) if (matches(value)) this.delete(key);
  }

  #forget(key: string, entry: Entry<Value>): void {
    this.#entries.delete(key);
    this.#bytes -= entry.bytes;
  }

  clear(): void {
    this.#owner?.clear();
    this.#entries.clear();
    this.#bytes = 0;
    this.#hits = 0;
    this.#misses = 0;
    this.#evictions = 0;
  }

  destroy(): void {
    this.clear();
    this.#owner?.destroy();
  }

  stats() {
    return {
      entries: this.#entries.size,
      bytes: this.#bytes,
      hits: this.#hits,
      misses: this.#misses,
      evictions: this.#evictions,
    };
  }
}
