import {RECONNECTED} from '../connection.ts';
import {createBanner} from './banner.ts';

const ANSWER = 4000; // ms
const AGAIN = 15_000; // ms between two checks that fail

/**
 * Tells the passenger while the service cannot be reached, and the page once it can be again. The device's own word
 * starts and ends nothing but checks: only the service's healthy answer ends a time without a connection.
 */
export function watchConnection(): void {
  const banner = createBanner(check);
  let inDoubt = document.documentElement.dataset['offlineShell'] === 'true' || !navigator.onLine;
  let leaving = false;
  let endCheck: (() => void) | null = null;
  let next: ReturnType<typeof setTimeout> | undefined;

  function check(): void {
    if (leaving || document.hidden || !inDoubt || endCheck) return;
    clearTimeout(next);
    const request = new AbortController();
    const limit = setTimeout(() => settle(false), ANSWER);
    const end = () => {
      clearTimeout(limit);
      endCheck = null;
      request.abort();
      banner.setBusy(false);
    };
    endCheck = end;
    banner.setBusy(true);
    void isHealthy(request.signal).then(settle);

    function settle(healthy: boolean) {
      if (endCheck !== end) return; // it was given up
      end();
      if (healthy) {
        inDoubt = false;
        banner.drop();
        dispatchEvent(new Event(RECONNECTED.service));
        return;
      }
      banner.show();
      if (navigator.onLine) next = setTimeout(check, AGAIN);
    }
  }

  function stop() {
    clearTimeout(next);
    endCheck?.();
  }

  addEventListener('offline', () => {
    if (leaving) return;
    stop();
    inDoubt = true;
    banner.show();
  });
  addEventListener('online', check);
  // A device says that it is online before anything gets through; the line for live events knows better.
  addEventListener(RECONNECTED.live, () => {
    stop();
    check();
  });
  document.addEventListener('screenchange', banner.place);
  document.addEventListener('passenger-auth-visibility', banner.place);
  document.addEventListener('visibilitychange', () => (document.hidden ? stop() : check()));
  addEventListener('pagehide', () => {
    leaving = true;
    stop();
  });
  addEventListener('pageshow', () => {
    leaving = false;
    check();
  });
  navigator.serviceWorker?.addEventListener('message', ({data}) => {
    if (data?.type !== 'OSTREL_OFFLINE_API' || leaving) return;
    const known = inDoubt;
    inDoubt = true;
    if (!navigator.onLine) banner.show();
    else if (!known) check();
  });

  if (!navigator.onLine) banner.show();
  check();
}

async function isHealthy(signal: AbortSignal): Promise<boolean> {
  try {
    const answer = await fetch('/api/health', {
      cache: 'no-store',
      credentials: 'same-origin',
      mode: 'same-origin',
      redirect: 'error',
      signal,
    });
    return answer.ok && (await answer.json())?.ok === true;
  } catch {
    return false;
  }
}
