const STORED = 'kx_passenger_request:';

/**
 * The ids under which requests go out until the server has confirmed them. Those that last are still known after a
 * reload; their key names their passenger, so they need not end with the session.
 */
export function createRequestIds(uuid: () => string) {
  const ids = new Map<string, string>();

  return {
    of(key: string, lasting = false): string {
      const id = ids.get(key) ?? (lasting ? stored(key) : null) ?? uuid();
      ids.set(key, id);
      if (lasting) attempt(() => sessionStorage.setItem(STORED + key, id));
      return id;
    },
    confirmed(key: string): void {
      ids.delete(key);
      attempt(() => sessionStorage.removeItem(STORED + key));
    },
    clear: () => ids.clear(),
  };
}

const stored = (key: string) => attempt(() => sessionStorage.getItem(STORED + key));

/** A browser may refuse its storage; the ids then last as long as the page. */
function attempt<Value>(work: () => Value): Value | null {
  try {
    return work();
  } catch {
    return null;
  }
}
