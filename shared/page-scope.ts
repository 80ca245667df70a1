/**
 * The names that the page's scripts share. A script adds what it publishes to this type beside its own code:
 *
 *     declare global {
 *       interface PageNames { createApi: typeof createApi }
 *     }
 */
declare global {
  interface PageNames {}
}

/**
 * Everything published so far, looked up by name at the moment of use. A name can be absent (its script did not
 * load, or comes later), so a reader always has an answer for that. Never keep a value read from here: many
 * are replaced during the page's life.
 */
export const page = globalThis as unknown as Partial<PageNames>;

/**
 * Publishes names for the other scripts. Getters and setters stay live, which is how a binding that changes is
 * shared: `publish({get api() { return state.api; }})`.
 */
export function publish(names: Partial<PageNames>): void {
  for (const [name, descriptor] of Object.entries(Object.getOwnPropertyDescriptors(names))) {
    Object.defineProperty(globalThis, name, {...descriptor, configurable: true, enumerable: true});
  }
}
