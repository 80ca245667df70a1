import {LOST} from '../../shared/in-time.ts';
import {shell} from './state.ts';

/* Every question of the shell to the server: it ends after a bounded silence, and only an answer that can be read is one. */

const LIMIT = 12_000; // ms
export const CHANGE_LIMIT = 20_000; // ms for what must not be broken off lightly: an order, a cancellation

interface RequestOptions {
  body?: unknown;
  signal?: AbortSignal | undefined;
  /** ms without a word of the answer */
  limit?: number;
  /** What to say when the time is over. */
  late?: string;
}

/** The answer as it came; null for an empty or garbled one. */
export async function request(
  method: string,
  path: string,
  {body, signal, limit = LIMIT, late = LOST}: RequestOptions = {},
): Promise<unknown> {
  const ending = new AbortController();
  const abort = () => ending.abort(signal?.reason);
  if (signal?.aborted) abort();
  signal?.addEventListener('abort', abort);
  let deadline: ReturnType<typeof setTimeout> | undefined;
  const heard = () => {
    clearTimeout(deadline);
    deadline = setTimeout(() => ending.abort(new Error(late)), limit);
  };
  heard();
  const ended = new Promise<never>((_, reject) => {
    ending.signal.addEventListener('abort', () => reject(ending.signal.reason));
  });
  try {
    // A token that is being renewed on the way does not hear the signal.
    return await Promise.race([shell.api.request(method, path, body, false, {signal: ending.signal, heard}), ended]);
  } finally {
    clearTimeout(deadline);
    signal?.removeEventListener('abort', abort);
  }
}

/** `read` takes the answer apart and gives null when it is not what was asked for: that is a failure like any other. */
export async function ask<Answer>(
  method: string,
  path: string,
  {read, ...options}: RequestOptions & {read(answer: unknown): Answer | null},
): Promise<Answer> {
  const answer = read(await request(method, path, options));
  if (answer === null) throw new Error(LOST);
  return answer;
}

/** The server refused, so nothing was done. After any other failure of a change nobody knows what became of it. */
export function isRefusal(failure: unknown): boolean {
  const {status}: {status?: unknown} = Object(failure);
  return typeof status === 'number' && status >= 400 && status < 500 && ![408, 409, 429].includes(status);
}
