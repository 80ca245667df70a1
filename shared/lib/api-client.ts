import {LOST} from '../in-time.ts';
import type {RefreshAnswer, UserRecord} from '../records.ts';
import {ApiError} from './api-error.ts';
import {createStoredSession, type SessionMoment, type SessionPlatform, sameSession} from './stored-session.ts';
import {guardTab} from './tab-guard.ts';
import {createTokenRefresh, inFlight, isRefusal} from './token-refresh.ts';

export type {ApiError} from './api-error.ts';

interface Attended {
  signal?: AbortSignal | null | undefined;
  /** Called with every part of the answer that arrives: over a bad line a large one is slow, and not lost. */
  heard?: (() => void) | undefined;
}

/** Talks to the server as one app role. `Answer` is what the caller expects; null is an empty or unreadable body. */
export interface ApiClient {
  readonly accessToken: string | null;
  readonly refreshToken: string | null;
  /** New on every sign-in, kept by token refreshes. With the user's id it tells one session from another. */
  readonly sessionIdentity: string | null;
  readonly user: UserRecord | null;
  /** null after a success, 401 or 403 when the session is over, 0 when the server was not reached. */
  readonly lastRefreshFailure: number | null | undefined;
  saveSession(grant: RefreshAnswer, options?: {refresh?: boolean}): void;
  clearSession(): void;
  /** Called after the client itself ended the session. */
  onLogout: () => void;
  tryRefresh(): Promise<boolean>;
  request<Answer = unknown>(
    method: string,
    path: string,
    body?: unknown,
    isRetry?: boolean,
    options?: Attended,
  ): Promise<Answer | null>;
  get<Answer = unknown>(path: string, options?: Attended): Promise<Answer | null>;
  post<Answer = unknown>(path: string, body?: unknown, options?: Attended): Promise<Answer | null>;
  patch<Answer = unknown>(path: string, body?: unknown): Promise<Answer | null>;
}

/**
 * The one client through which a page speaks to the server. It signs requests with the stored session, renews the
 * tokens once when they are refused, and never hands out an answer that belongs to a session which changed meanwhile.
 */
export function createApi(role: string, platform: SessionPlatform = pagePlatform()): ApiClient {
  const session = createStoredSession(role, platform);
  session.identify();
  // the passenger page has a fuller guard of its own
  const guard = role === 'passenger' ? null : guardTab(session, () => api.onLogout());
  const renewal = createTokenRefresh({role, session, platform, save: grant => saveSession(grant, {refresh: true})});

  function saveSession(grant: RefreshAnswer, {refresh = false} = {}) {
    if (!refresh) renewal.forgive();
    session.save(grant, {renewal: refresh});
    guard?.bind();
  }

  async function request<Answer>(
    method: string,
    path: string,
    body?: unknown,
    isRetry = false,
    options: Attended = {},
  ): Promise<Answer | null> {
    inFlight.count++;
    try {
      return await exchange<Answer>(method, path, body, isRetry, options);
    } finally {
      inFlight.count--;
    }
  }

  async function exchange<Answer>(
    method: string,
    path: string,
    body: unknown,
    isRetry: boolean,
    {signal, heard}: Attended,
  ): Promise<Answer | null> {
    const began = session.moment();
    refuseAborted(signal);

    const answer = await received(
      platform.fetch(path, {
        method,
        headers: {
          'Content-Type': 'application/json',
          ...(began.access && {Authorization: `Bearer ${began.access}`}),
        },
        body: body == null ? null : JSON.stringify(body),
        signal: signal ?? null,
        keepalive: method === 'DELETE', // what the passenger takes back goes, also from a page that is closing
      }),
      signal,
    );
    refuseOvertaken(began, signal);

    if (answer.status === 401 && !isRetry && session.refresh) {
      const renewed = await renewedSince(began, signal);
      if (renewed) return request<Answer>(method, path, body, true, {signal, heard});

      if (!isRefusal(renewal.lastFailure)) throw new Error(LOST);
      session.clear();
      api.onLogout();
      throw new Error('Сесията е изтекла.');
    }

    const content = parsed(await received(textOf(answer, heard), signal));
    refuseOvertaken(began, signal);
    if (!answer.ok) throw new ApiError(answer.status, content);
    return content as Answer | null;
  }

  /** Whether there are newer tokens to try again with: renewed meanwhile, by this refresh, or by another tab. */
  async function renewedSince(began: SessionMoment, signal: AbortSignal | null | undefined): Promise<boolean> {
    if (session.access && session.access !== began.access) return true;
    const spent = session.refresh;
    const refreshed = await renewal.tryRefresh();
    refuseOvertaken(began, signal);
    return refreshed || session.refresh !== spent;
  }

  function refuseOvertaken(began: SessionMoment, signal: AbortSignal | null | undefined) {
    refuseAborted(signal);
    const now = session.moment();
    if (sameSession(began, now) && (now.access || !began.access)) return;
    throw new Error('Сесията е променена. Обновете приложението.');
  }

  const api: ApiClient = {
    get accessToken() {
      return session.access;
    },
    get refreshToken() {
      return session.refresh;
    },
    get sessionIdentity() {
      return session.identity;
    },
    get user() {
      return session.user;
    },
    get lastRefreshFailure() {
      return renewal.lastFailure;
    },
    saveSession,
    clearSession: session.clear,
    onLogout: () => location.reload(),
    tryRefresh: renewal.tryRefresh,
    request,
    get: (path, options) => request('GET', path, undefined, false, options),
    post: (path, body, options) => request('POST', path, body ?? {}, false, options),
    patch: (path, body) => request('PATCH', path, body ?? {}),
  };
  return api;
}

function pagePlatform(): SessionPlatform {
  return {
    get storage() {
      return localStorage;
    },
    fetch: (path, init) => fetch(path, init),
    locks: navigator.locks,
    notices: window,
  };
}

function refuseAborted(signal: AbortSignal | null | undefined) {
  if (signal?.aborted) throw signal.reason ?? new DOMException('Заявката е отменена.', 'AbortError');
}

/** An answer that never came, or broke off half-way, is a lost connection and never an empty answer. */
async function received<Part>(part: Promise<Part>, signal: AbortSignal | null | undefined): Promise<Part> {
  try {
    return await part;
  } catch (cause) {
    refuseAborted(signal);
    throw new Error(LOST, {cause});
  }
}

async function textOf(answer: Response, heard: (() => void) | undefined): Promise<string> {
  if (!heard || !answer.body) return answer.text();
  const parts = answer.body.getReader();
  const decoder = new TextDecoder();
  let text = '';
  for (let part = await parts.read(); !part.done; part = await parts.read()) {
    heard();
    text += decoder.decode(part.value, {stream: true});
  }
  return text + decoder.decode();
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

declare global {
  interface PageNames {
    createApi: typeof createApi;
    /** Requests and token refreshes in flight on this page. */
    readonly ostrelActiveRequests: number;
  }
}
