import type {RefreshAnswer} from '../records.ts';
import {
  rotatedSince,
  type SessionMoment,
  type SessionPlatform,
  type StoredSession,
  sameSession,
} from './stored-session.ts';

const REFRESH = {
  answer: 12_000, // ms for the server's answer
  rotation: 3_000, // ms in which another tab's renewal can still show up in the storage
  settling: 150, // ms until other tabs surely see what this one stored; the lock reaches them sooner
  doubt: 500, // ms to look for another tab's renewal after a refusal although tabs take turns
  look: 50, // ms between looks at the storage meanwhile
};

/** API requests and token refreshes in flight on this page; a new release waits until there are none. */
export const inFlight = {count: 0};

export const isRefusal = (failure: number | null | undefined) => failure === 401 || failure === 403;

interface TokenRefreshOptions {
  role: string;
  session: StoredSession;
  platform: SessionPlatform;
  save(grant: RefreshAnswer): void;
}

/**
 * Renews the token pair. The server takes each refresh token once, so all requests of a page share one renewal, and
 * tabs take turns under a lock and look first whether another one has done the work.
 */
export function createTokenRefresh({role, session, platform, save}: TokenRefreshOptions) {
  let running: {identity: string | null; outcome: Promise<boolean>} | null = null;
  /** null after a success, else the refusal's status, or 0 when the server was not reached. */
  let lastFailure: number | null | undefined;

  function tryRefresh(): Promise<boolean> {
    const began = session.moment();
    if (running && running.identity === began.identity) return running.outcome;
    if (!began.refresh) {
      lastFailure = 401;
      return Promise.resolve(false);
    }

    inFlight.count++;
    const mine = {
      identity: began.identity,
      outcome: inTurn(() => renew(began))
        .catch(() => 0)
        .then(failure => {
          if (running === mine) {
            if (session.identity === began.identity) lastFailure = failure;
            running = null;
          }
          inFlight.count--;
          return failure === null;
        }),
    };
    running = mine;
    return mine.outcome;
  }

  /** Tabs take turns, and the next turn waits until the storage has carried this one's tokens to the other tabs. */
  function inTurn(renewal: () => Promise<number | null>): Promise<number | null> {
    const {locks} = platform;
    if (!locks) return renewal();
    return new Promise((resolve, reject) => {
      const turn = async () => {
        const before = session.refresh;
        resolve(await renewal());
        if (session.refresh !== before) await new Promise(settled => setTimeout(settled, REFRESH.settling));
      };
      locks.request(`kx_${role}_refresh-lock`, turn).catch(reject);
    });
  }

  /** Answers null when a valid pair of the same session is stored, else what stood against it. */
  async function renew(began: SessionMoment): Promise<number | null> {
    const now = session.moment();
    if (!sameSession(began, now) || !now.access || !now.refresh) return 401;
    if (rotatedSince(began, now)) return null;

    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(), REFRESH.answer);
    try {
      const answer = await platform.fetch('/api/auth/refresh', {
        method: 'POST',
        headers: {'Content-Type': 'application/json'},
        body: JSON.stringify({refresh_token: began.refresh}),
        signal: limit.signal,
      });
      if (rotatedSince(began, session.moment())) return null;
      if (!answer.ok) {
        const patience = platform.locks ? REFRESH.doubt : REFRESH.rotation;
        return isRefusal(answer.status) && (await rotatedElsewhere(began, patience)) ? null : answer.status;
      }

      const grant: unknown = await answer.json();
      const later = session.moment();
      if (!sameSession(began, later) || later.refresh !== began.refresh) return rotatedSince(began, later) ? null : 401;
      if (!isGrant(grant)) return 0;
      if (grant.user && grant.user.id !== began.userId) return 401;

      save(grant);
      return null;
    } finally {
      clearTimeout(timer);
    }
  }

  /** Two tabs can have spent the same token; the one that lost waits for the winner's pair. */
  function rotatedElsewhere(began: SessionMoment, patience: number): Promise<boolean> {
    return new Promise(resolve => {
      const decide = (rotated: boolean) => {
        clearInterval(looks);
        clearTimeout(limit);
        deafen();
        resolve(rotated);
      };
      const look = () => {
        const now = session.moment();
        const rotated = rotatedSince(began, now);
        const untouched = sameSession(began, now) && now.refresh === began.refresh && now.access !== null;
        if (rotated || !untouched) decide(rotated);
      };
      const looks = setInterval(look, REFRESH.look);
      const limit = setTimeout(() => decide(rotatedSince(began, session.moment())), patience);
      const deafen = session.heed(look);
      look();
    });
  }

  return {
    tryRefresh,
    get lastFailure() {
      return lastFailure;
    },
    /** A fresh sign-in owes nothing to the failures before it. */
    forgive() {
      lastFailure = null;
    },
  };
}

function isGrant(answer: unknown): answer is RefreshAnswer {
  const {access_token, refresh_token} = (answer ?? {}) as Partial<RefreshAnswer>;
  return (
    typeof access_token === 'string' && access_token !== '' && typeof refresh_token === 'string' && !!refresh_token
  );
}
