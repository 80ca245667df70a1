import {pointerFrom, type RideUpdatePointer, type Role} from './lease.ts';

/** What this device remembers of a lease from one load of the page to the next. */
export function createLeaseMemory(storage: Storage | null, origin: string, appRole: Role) {
  const pointerKey = `kx_native_ride_updates_${appRole}`;
  const declinedKey = `${pointerKey}_declined`;

  function stored(key: string): string | null {
    try {
      return storage?.getItem(key) ?? null;
    } catch {
      return null;
    }
  }

  function store(key: string, value: string | null): void {
    try {
      if (value === null) storage?.removeItem(key);
      else storage?.setItem(key, value);
    } catch {
      // then it lives as long as the page
    }
  }

  const lease = () => pointerFrom(stored(pointerKey), origin, appRole);

  return {
    lease,
    keep: (pointer: RideUpdatePointer) => store(pointerKey, JSON.stringify(pointer)),
    /** A newer one of another tab stays. */
    forget(requestId?: string): void {
      const saved = lease();
      if (!saved || !requestId || saved.requestId === requestId) store(pointerKey, null);
    },
    /** What the passenger has switched off. */
    declined: () => stored(declinedKey),
    decline: (scope: string | null) => store(declinedKey, scope),
  };
}
