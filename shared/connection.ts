/** Both say that the service can be reached, which may not have been so before: its health check, and the line for live events. */
export const RECONNECTED = {service: 'ostrel-connection-restored', live: 'passenger-live-again'};

/**
 * Runs the work each time the service can be reached again, by whichever way that shows. `afterLoss` is false where the
 * line for live events only opens for the first time: something may have failed before, but what is on its way still comes.
 */
export function whenReconnected(work: (afterLoss: boolean) => void, options: {signal?: AbortSignal} = {}): void {
  const tell = (event: Event) => work((event as CustomEvent<{first: boolean} | null>).detail?.first !== true);
  for (const news of Object.values(RECONNECTED)) window.addEventListener(news, tell, options);
}

/**
 * Settles with the next such news. Taken before something is asked for, it also tells whoever then loses that of a
 * connection that was back before the loss showed. With the `signal` nobody listens any more.
 */
export function nextReconnection(signal?: AbortSignal): Promise<void> {
  const heard = new AbortController();
  signal?.addEventListener('abort', () => heard.abort());
  return new Promise<void>(resolve => whenReconnected(() => resolve(), {signal: heard.signal})).then(() =>
    heard.abort(),
  );
}

/** The line for live events opens: for the first time, or after it was lost. */
export function announceReconnection({first = false} = {}): void {
  window.dispatchEvent(new CustomEvent(RECONNECTED.live, {detail: {first}}));
}

export const RECONNECTING = 'Възстановяваме връзката';

const LONGEST = 120_000; // ms

/**
 * The pauses of whoever asks until there is an answer: each lasts twice as long as the one before. A connection that is
 * back ends the present one, and the next is short again.
 */
export function growingPauses(first: number): () => Promise<void> {
  let wait = first;
  return () =>
    new Promise(resolve => {
      const over = new AbortController();
      const end = () => {
        clearTimeout(timer);
        over.abort();
        resolve();
      };
      const timer = setTimeout(end, wait);
      wait = Math.min(2 * wait, LONGEST);
      const again = () => {
        wait = first;
        end();
      };
      whenReconnected(again, {signal: over.signal});
    });
}
