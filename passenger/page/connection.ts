const LIVE_AGAIN = 'passenger-live-again';

/** Runs the work each time the service can be reached again after it could not, by whichever way that shows. */
export function whenReconnected(work: () => void, options: {signal?: AbortSignal} = {}): void {
  for (const news of ['ostrel-connection-restored', LIVE_AGAIN]) window.addEventListener(news, () => work(), options);
}

/** The line for live events is open again. */
export function announceReconnection(): void {
  window.dispatchEvent(new Event(LIVE_AGAIN));
}
