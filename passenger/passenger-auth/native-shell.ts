import {page} from '../../shared/page-scope.ts';

/** The browser that a native shell opens for signing in with Google. */
export interface NativeIdentity {
  available(): boolean;
  /** True when the shell has taken the request; `ostrel:native-identity` then tells how it went. */
  open(requestId: string, browserTicket: string): boolean;
}

declare global {
  interface PageNames {
    OstrelNativeIdentity: NativeIdentity;
    /** Its presence marks a native shell whose bridge is still on its way. */
    OstrelNativeIdentityInternal: unknown;
  }
}

export type Surroundings = typeof globalThis & Partial<PageNames>;

export const inIosShell = () => page.OstrelIOSPassenger !== undefined;

export function nativeBridge({OstrelNativeIdentity: bridge}: Surroundings): NativeIdentity | null {
  try {
    return bridge?.available() === true ? bridge : null;
  } catch {
    return null;
  }
}

export function inNativeShell(global: Surroundings): boolean {
  const {OstrelNativeIdentity: bridge, OstrelNativeIdentityInternal: internal, navigator} = global;
  return bridge !== undefined || internal !== undefined || /;\s*wv\b|Version\/4\.0.*Android/i.test(navigator.userAgent);
}

export const googleSupported = (global: Surroundings) =>
  !inIosShell() && (!inNativeShell(global) || nativeBridge(global) !== null);

function accepts(bridge: NativeIdentity | null, requestId: string, ticket: string): boolean {
  try {
    return bridge?.open(requestId, ticket) === true;
  } catch {
    return false;
  }
}

interface LaunchOptions {
  global: Surroundings;
  /** Of the request ids. */
  prefix: string;
  opened(): void;
  /** The shell could not open a browser. */
  refused(): void;
  /** The shell has not said within 10 s whether it opened one. */
  unconfirmed(): void;
}

/** Has the native shell open a browser and waits for its word that it did. */
export function createNativeLaunch({global, prefix, opened, refused, unconfirmed}: LaunchOptions) {
  let pending: string | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function drop() {
    clearTimeout(timer);
    pending = null;
  }

  return {
    drop,

    open(ticket: string) {
      drop();
      const id = global.crypto?.randomUUID?.() ?? `${prefix}${Date.now()}-${Math.random().toString(36).slice(2)}`;
      pending = id;
      timer = setTimeout(() => {
        drop();
        unconfirmed();
      }, 10_000);
      // the shell may answer while it is still being asked, so everything stands ready before
      if (accepts(nativeBridge(global), id, ticket)) return;
      drop();
      throw new Error('Браузърът не се отвори. Опитай отново.');
    },

    heard(event: Event) {
      const {request_id, status} = ((event as CustomEvent).detail ?? {}) as {request_id?: unknown; status?: unknown};
      if (pending === null || request_id !== pending || (status !== 'opened' && status !== 'error')) return;
      drop();
      if (status === 'opened') opened();
      else refused();
    },
  };
}
