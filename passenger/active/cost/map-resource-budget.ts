/*
 * Keeps the books for one map's memory and decides what may stay cached. Cache owners admit
 * entries into a common list, and workers reserve quotas; both draw on the same limit, and room is
 * made by evicting the oldest entries through their callbacks. Protected owners merely add to a
 * separate counter. Every handle shares the counters in the closure, so each change of a set must
 * go with its change of a sum, and handles that outlive the budget must leave both alone.
 */
import type {
  CacheOwner,
  DeviceHints,
  MapResourceBudget,
  MapResourceProfile,
  ProtectedOwner,
  WorkerReservation,
} from '../types.ts';
import {capable, constrained} from './performance.ts';

const MIB = 1_048_576;
const COLD = {constrained: 64 * MIB, capable: 128 * MIB, unknown: 96 * MIB};

/**
 * Constrained is tested first and wins over capable. The worker amounts are a quarter and a
 * sixteenth: 96 MiB gives 24 and 6.
 */
export function mapResourceProfile({memory, cores}: Pick<DeviceHints, 'memory' | 'cores'> = {}): MapResourceProfile {
  const device = {memory, cores};
  const profile = constrained(device) ? 'constrained' : capable(device) ? 'capable' : 'unknown';
  const coldBytes = COLD[profile];
  return {
    profile,
    coldBytes,
    buildingWorkerBytes: Math.floor(coldBytes / 4),
    shadowWorkerBytes: Math.floor(coldBytes / 16),
  };
}

/**
 * Carries its owner's map and its key, so that an eviction caused by another owner can remove it
 * there too.
 */
interface Entry {
  bytes: number;
  held: Map<unknown, Entry>;
  key: unknown;
  onEvict: () => void;
}

/**
 * Bounds the reusable memory that one map keeps outside the renderer. The caches of the page share one list, least
 * recently used first; a worker reserves its whole quota, so that it can never race them for the same bytes. Memory
 * in use is counted but never evicted. All amounts are the owners' estimates.
 */
export function mapResourceBudget({maxBytes = COLD.unknown} = {}): MapResourceBudget {
  if (!isAmount(maxBytes)) throw new Error('Invalid map resource budget');

  /** In order of use, oldest first. */
  const entries = new Set<Entry>();
  const caches = new Set<CacheOwner>();
  const workers = new Set<WorkerReservation>();
  const protectedOwners = new Set<ProtectedOwner>();
  // The bytes of all entries. Together with the reserved quotas they may not exceed maxBytes; the
  // reported and protected sums stand outside that limit.
  let local = 0;
  let reserved = 0;
  let reported = 0;
  let inUse = 0;
  let evictions = 0;
  let destroyed = false;

  return {cacheOwner, reserveWorker, protectedOwner, stats, destroy};

  // Deleting from the set doubles as the guard against counting an entry twice. The books are
  // settled before the callback runs, so that it finds them consistent if it calls back in.
  function retire(entry: Entry, evicted = false) {
    if (!entries.delete(entry)) return;
    entry.held.delete(entry.key);
    local -= entry.bytes;
    if (!evicted) return;
    evictions++;
    entry.onEvict();
  }

  function makeRoom(bytes: number): boolean {
    for (const oldest of entries) {
      if (local + reserved + bytes <= maxBytes) break;
      retire(oldest, true);
    }
    // Checked again because a callback in the loop may have admitted something or ended the
    // budget.
    return !destroyed && local + reserved + bytes <= maxBytes;
  }

  // Keys belong to one owner: the same key in two owners means two entries.
  function cacheOwner(): CacheOwner {
    const held = new Map<unknown, Entry>();
    let released = destroyed;
    const owner: CacheOwner = {
      admit(key, bytes, onEvict) {
        if (!isAmount(bytes) || typeof onEvict !== 'function') throw new Error('Invalid retained cache entry');
        // The earlier entry goes first, without a callback, so that its bytes do not count against
        // its replacement. If the new one is then refused, the key stays empty.
        owner.release(key);
        // What can never fit evicts nothing.
        if (destroyed || released || bytes > maxBytes - reserved || !makeRoom(bytes)) return false;
        const entry = {bytes, held, key, onEvict};
        held.set(key, entry);
        entries.add(entry);
        local += bytes;
        return true;
      },
      touch(key) {
        const entry = held.get(key);
        if (!entry) return;
        // A set iterates in order of insertion, so taking the entry out and adding it again makes
        // it the newest.
        entries.delete(entry);
        entries.add(entry);
      },
      release(key) {
        const entry = held.get(key);
        if (entry) retire(entry);
      },
      clear() {
        for (const entry of [...held.values()]) retire(entry);
      },
      destroy() {
        owner.clear();
        released = true;
        caches.delete(owner);
      },
    };
    if (!released) caches.add(owner);
    return owner;
  }

  /** Goes before cached data: it evicts until the whole quota fits. */
  function reserveWorker(_name: string, bytes: number): WorkerReservation | null {
    if (!isAmount(bytes) || bytes > maxBytes || destroyed || !makeRoom(bytes)) return null;
    let retained = 0;
    const reservation: WorkerReservation = {
      maxBytes: bytes,
      report(retainedBytes) {
        if (!workers.has(reservation)) return;
        if (!isAmount(retainedBytes) || retainedBytes > bytes) {
          throw new Error('Worker retained memory exceeds its reserved quota');
        }
        // Adds the difference from the last report: after 15, a report of 5 adds -10.
        reported += retainedBytes - retained;
        retained = retainedBytes;
      },
      release() {
        // Membership in the set tells whether the reservation is alive. It also stops a release
        // after the budget's end, when the sums are already zero.
        if (!workers.delete(reservation)) return;
        reserved -= bytes;
        reported -= retained;
      },
    };
    workers.add(reservation);
    reserved += bytes;
    return reservation;
  }

  function protectedOwner(): ProtectedOwner {
    const estimates = new Map<unknown, number>();
    const owner: ProtectedOwner = {
      set(key, bytes) {
        if (!isAmount(bytes)) throw new Error('Invalid protected resource estimate');
        if (!protectedOwners.has(owner)) return;
        // Replaces the key's former amount: 500 and then 300 leave 300 in the sum.
        inUse += bytes - (estimates.get(key) ?? 0);
        if (bytes === 0) estimates.delete(key);
        else estimates.set(key, bytes);
      },
      clear() {
        // After the budget's end the sum is already zero, and subtracting these estimates would
        // make it negative.
        if (!protectedOwners.has(owner)) return;
        for (const bytes of estimates.values()) inUse -= bytes;
        estimates.clear();
      },
      destroy() {
        owner.clear();
        protectedOwners.delete(owner);
      },
    };
    if (!destroyed) protectedOwners.add(owner);
    return owner;
  }

  // Committed bytes count a worker's whole quota, retained ones just what it last reported, so
  // retained never exceeds committed.
  function stats() {
    return {
      coldLimitBytes: maxBytes,
      localCacheEstimatedBytes: local,
      workerReservedBytes: reserved,
      workerReportedEstimatedBytes: reported,
      committedColdBytes: local + reserved,
      retainedColdEstimatedBytes: local + reported,
      protectedEstimatedBytes: inUse,
      cacheEntries: entries.size,
      cacheOwners: caches.size,
      workerOwners: workers.size,
      protectedOwners: protectedOwners.size,
      evictions,
    };
  }

  function destroy() {
    if (destroyed) return;
    // Set before the evictions, so that a callback cannot admit or reserve anything while the
    // budget is being emptied.
    destroyed = true;
    for (const entry of [...entries]) retire(entry, true);
    caches.clear();
    workers.clear();
    protectedOwners.clear();
    // The local sum is not reset here, since retiring the entries has brought it to zero.
    reserved = 0;
    reported = 0;
    inUse = 0;
  }
}

/**
 * Whole numbers from zero up; NaN, fractions and negative values fail. One NaN in a sum would make
 * each later comparison with the limit false.
 */
function isAmount(bytes: unknown): bytes is number {
  return Number.isSafeInteger(bytes) && (bytes as number) >= 0;
}
