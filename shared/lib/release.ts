import {readServiceClock} from '../service-clock.ts';
import {steadyNow} from '../steady-clock.ts';
import {inFlight} from './token-refresh.ts';
import {trackEdits} from './unsent-edits.ts';

const RELEASE = {
  every: 60_000, // ms between two checks
  answer: 5_000, // ms for the server's answer
};

const VERSIONED = /^\/(?!\/|(?:api|map-tiles)(?:\/|$))[^?#]*\.(?:js|mjs|css|glb|hdr|png|jpe?g|webp|svg|woff2?|json)$/;

const isVersion = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{20}$/.test(value);

function pageVersion(): string | null {
  const version = document.documentElement.dataset['assetVersion'];
  return isVersion(version) ? version : null;
}

/** The address of one of the release's own files with the release in it, so that two releases never mix. */
export function ostrelAssetUrl(path: string): string {
  const version = pageVersion();
  return version && VERSIONED.test(path) ? `${path}?v=${version}` : path;
}

export interface ReleaseWatch {
  /** Answers true when it has started to reload the page. */
  check(): Promise<boolean>;
  close(): void;
}

interface ReleaseWatchOptions {
  /** True while a reload would interrupt something that only the page knows of. */
  isBusy?: () => boolean;
}

interface Check {
  outcome: Promise<boolean>;
  cancel(): void;
}

/**
 * Takes the page into a new release, at a moment when the reload loses nothing: in view, online and idle. A tab
 * goes into one release once only, or a cache that still serves the old page would reload it for ever.
 */
export function watchClientVersion(
  {isBusy = () => false}: ReleaseWatchOptions = {},
  enter: (address: string) => void = address => location.replace(address),
): ReleaseWatch {
  const current = pageVersion();
  if (!current) return {check: async () => false, close() {}};

  const ended = new AbortController();
  const edits = trackEdits(ended.signal);
  const entered = tabMemory(`kx_client_reload_${appRole()}`);
  let running: Check | null = null;
  let unanswered = false; // a request can outlive its own abort
  let timer: ReturnType<typeof setTimeout> | undefined;
  let away = false;
  let reloading = false;
  let pending: string | null = null;

  function check(): Promise<boolean> {
    if (away || reloading || ended.signal.aborted || document.hidden || !navigator.onLine)
      return Promise.resolve(false);
    if (running) return running.outcome;
    if (unanswered) {
      checkLater();
      return Promise.resolve(false);
    }

    const mine = begin();
    running = mine;
    return mine.outcome;
  }

  function begin(): Check {
    const request = new AbortController();
    const limit = setTimeout(() => request.abort(), RELEASE.answer);
    let cancelled = false;
    const mine: Check = {
      outcome: Promise.race([newestVersion(request.signal), aborted(request.signal)]).then(version => {
        clearTimeout(limit);
        const entering = !cancelled && consider(version);
        if (running === mine) running = null;
        checkLater();
        return entering;
      }),
      cancel() {
        cancelled = true;
        running = null;
        request.abort();
      },
    };
    return mine;
  }

  async function newestVersion(signal: AbortSignal): Promise<unknown> {
    unanswered = true;
    const asked = steadyNow();
    try {
      const answer = await fetch('/api/public/client-version', {
        cache: 'no-store',
        credentials: 'same-origin',
        mode: 'same-origin',
        redirect: 'error',
        signal,
      });
      readServiceClock(answer, asked);
      return answer.ok ? (await answer.json())?.version : null;
    } catch {
      return null;
    } finally {
      unanswered = false;
    }
  }

  function consider(version: unknown): boolean {
    const baseline = document.documentElement.dataset['installedWebBaseline'];
    pending = isVersion(version) && version !== current && version !== baseline ? version : null;
    if (!pending || !isIdle() || entered.read() === pending) return false;

    entered.write(pending);
    reloading = true;
    const address = new URL(location.href);
    address.searchParams.set('__app_version', pending);
    enter(address.href);
    return true;
  }

  function isIdle(): boolean {
    try {
      return (
        !document.hidden &&
        navigator.onLine &&
        inFlight.count === 0 &&
        !isBusy() &&
        !document.querySelector('dialog[open], #modal-holder > *') &&
        !edits.unsent()
      );
    } catch {
      return false;
    }
  }

  function checkLater() {
    clearTimeout(timer);
    if (!away && !reloading && !ended.signal.aborted) timer = setTimeout(check, RELEASE.every);
  }

  function leave() {
    away = true;
    clearTimeout(timer);
    running?.cancel();
  }

  const checkPending = () => void (pending && check());
  const {signal} = ended;
  document.addEventListener('visibilitychange', () => (document.hidden ? running?.cancel() : check()), {signal});
  document.addEventListener('screenchange', checkPending, {signal});
  window.addEventListener('focus', checkPending, {signal});
  window.addEventListener('ostrel-native-resume', check, {signal});
  window.addEventListener('online', check, {signal});
  window.addEventListener('offline', () => running?.cancel(), {signal});
  window.addEventListener('pagehide', leave, {signal});
  window.addEventListener(
    'pageshow',
    () => {
      away = false;
      void check();
    },
    {signal},
  );
  navigator.serviceWorker?.addEventListener('controllerchange', check, {signal});

  if (entered.read() === current) entered.write(null);
  void check();
  checkLater();

  return {
    check,
    close() {
      ended.abort();
      leave();
    },
  };
}

const aborted = (signal: AbortSignal) =>
  new Promise<null>(resolve => signal.addEventListener('abort', () => resolve(null), {once: true}));

function appRole(): string {
  return /^\/(admin|driver)/.exec(location.pathname)?.[1] ?? 'passenger';
}

/** A value of this tab that survives its reloads; without storage it is merely forgotten. */
function tabMemory(key: string) {
  return {
    read(): string | null {
      try {
        return sessionStorage.getItem(key);
      } catch {
        return null;
      }
    },
    write(value: string | null) {
      try {
        if (value === null) sessionStorage.removeItem(key);
        else sessionStorage.setItem(key, value);
      } catch {
        // the release is entered all the same
      }
    },
  };
}

declare global {
  interface PageNames {
    ostrelAssetUrl: typeof ostrelAssetUrl;
    watchClientVersion: typeof watchClientVersion;
  }
}
