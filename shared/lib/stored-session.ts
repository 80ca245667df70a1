import type {RefreshAnswer, UserRecord} from '../records.ts';

/** What the session needs of the device. Storage that is blocked throws as soon as it is touched, hence the getter. */
export interface SessionPlatform {
  readonly storage: Storage;
  fetch(path: string, init: RequestInit): Promise<Response>;
  /** A lock that all tabs share; absent on old devices and on pages without a secure address. */
  locks?: Pick<LockManager, 'request'> | undefined;
  /** Where notices of what other tabs stored arrive. */
  notices: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>;
}

/** The stored session at one moment, to be compared with later ones. */
export interface SessionMoment {
  identity: string | null;
  userId: string | null;
  access: string | null;
  refresh: string | null;
}

export type StoredSession = ReturnType<typeof createStoredSession>;

/**
 * The signed-in session of one app role as every tab of the device sees it. Nothing is cached: another tab may have
 * written it a moment ago. Storage that cannot be read counts as empty.
 */
export function createStoredSession(role: string, platform: Pick<SessionPlatform, 'storage' | 'notices'>) {
  const keys = {
    identity: `kx_${role}_session_identity`,
    access: `kx_${role}_access`,
    refresh: `kx_${role}_refresh`,
    user: `kx_${role}_user`,
  };

  function read(key: string): string | null {
    try {
      return platform.storage.getItem(key) || null;
    } catch {
      return null;
    }
  }

  function user(): UserRecord | null {
    try {
      const record = JSON.parse(read(keys.user) ?? 'null');
      return record && typeof record === 'object' ? record : null;
    } catch {
      return null;
    }
  }

  const moment = (): SessionMoment => ({
    identity: read(keys.identity),
    userId: user()?.id ?? null,
    access: read(keys.access),
    refresh: read(keys.refresh),
  });

  /** The identity goes first, so that the first notice another tab receives already shows the session as gone. */
  function clear() {
    for (const key of Object.values(keys)) {
      try {
        platform.storage.removeItem(key);
      } catch {
        // what cannot be reached cannot be read either
      }
    }
  }

  /** A sign-in gets a new identity, even of the same user; a renewal keeps the one it has. */
  function save(grant: RefreshAnswer, {renewal = false} = {}) {
    try {
      if (!renewal || !read(keys.identity)) platform.storage.setItem(keys.identity, newIdentity());
      platform.storage.setItem(keys.access, grant.access_token);
      platform.storage.setItem(keys.refresh, grant.refresh_token);
      if (grant.user) platform.storage.setItem(keys.user, JSON.stringify(grant.user));
    } catch (cause) {
      if (!renewal) clear(); // never half of one session and half of another
      throw new Error('Входът не можа да се запази на това устройство.', {cause});
    }
  }

  /** A login stored before identities existed gets one. */
  function identify() {
    const {identity, access, refresh} = moment();
    if (identity || !access || !refresh) return;
    try {
      platform.storage.setItem(keys.identity, newIdentity());
    } catch {
      // full storage: the login works without an identity
    }
  }

  /** Calls back whenever another tab wrote or cleared a part of this session; returns what stops it. */
  function heed(changed: () => void): () => void {
    const names = Object.values(keys);
    const hear = (event: Event) => {
      const {key, storageArea} = event as StorageEvent;
      if (key !== null && !names.includes(key)) return;
      if (isShared(storageArea)) changed();
    };
    platform.notices.addEventListener('storage', hear);
    return () => platform.notices.removeEventListener('storage', hear);
  }

  function isShared(area: Storage | null): boolean {
    try {
      return area === platform.storage;
    } catch {
      return false;
    }
  }

  return {
    get identity() {
      return read(keys.identity);
    },
    get access() {
      return read(keys.access);
    },
    get refresh() {
      return read(keys.refresh);
    },
    get user() {
      return user();
    },
    moment,
    save,
    clear,
    identify,
    heed,
  };
}

export const sameSession = (one: SessionMoment, other: SessionMoment) =>
  one.identity === other.identity && one.userId === other.userId;

/** The tokens were renewed within the same session since `began`. */
export const rotatedSince = (began: SessionMoment, now: SessionMoment) =>
  sameSession(began, now) && now.access !== null && now.refresh !== null && now.refresh !== began.refresh;

function newIdentity(): string {
  return globalThis.crypto?.randomUUID?.() ?? `${Date.now()}-${Math.random()}-${Math.random()}`;
}
