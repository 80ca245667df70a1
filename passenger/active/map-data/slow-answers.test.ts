// @vitest-environment happy-dom
import type {GlobalDispatcher} from 'maplibre-gl';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {steadyNow} from '../../../shared/steady-clock.ts';
import {hearOfSlowAnswers, type SlowAnswer, tellOfSlowAnswers, whenSlowAnswerMoves} from './slow-answers.ts';

// Fake timers also drive the clocks that words are timed by, so a minute on the line passes at
// once and its times come out exact.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const TILE = 'https://taxi.example/14/1/2.pbf';

/** A page and its renderer's worker, whose line brings a part of each answer after every pause. */
function pageAndWorker({parts = 9, pause = 50} = {}) {
  // Stands in for the message channel: the handler is looked up on sending, so it may be
  // registered after the worker is set up.
  const handlers = new Map<string, (from: string, data: unknown) => unknown>();
  const worker = {actor: {sendAsync: ({type, data}: {type: string; data: unknown}) => handlers.get(type)?.('', data)}};
  const line = vi.fn(async (_: Request, {signal}: RequestInit) => {
    let sent = 0;
    const body = new ReadableStream<Uint8Array>({
      // An aborted download fails its reader, as a real fetch does; a pull that wakes up
      // afterwards must not enqueue, since an errored stream throws.
      start: answer => signal?.addEventListener('abort', () => answer.error(signal.reason)),
      async pull(answer) {
        await new Promise(resolve => setTimeout(resolve, pause));
        if (signal?.aborted) return;
        if (sent < parts) answer.enqueue(new TextEncoder().encode(`${sent++}`));
        else answer.close();
      },
    });
    return new Response(body);
  });
  const scope = {worker, fetch: line as unknown as typeof fetch};
  tellOfSlowAnswers(scope as never);
  hearOfSlowAnswers({registerMessageHandler: handlers.set.bind(handlers)} as unknown as GlobalDispatcher);
  // Goes through scope.fetch, which has been replaced by then. Only arrayBuffer and json carry the
  // content, as the Response behind them has a null body.
  const ask = async (signal?: AbortSignal) => {
    const answer = await scope.fetch(new Request(TILE, signal && {signal}));
    return new TextDecoder().decode(await answer.arrayBuffer());
  };
  return {ask, line};
}

// Words need 1000 ms between them. At 300 ms a part they go out at 1200 and 2400, and the last
// part at 2700 comes too soon; at 5000 ms each of the nine parts gives one.
test.each([
  {line: 'fast', pause: 50, words: 0},
  {line: 'slow', pause: 300, words: 2},
  {line: 'very slow', pause: 5000, words: 9},
])('on a $line line the page hears $words times that an answer moves', async ({pause, words: count}) => {
  const {ask} = pageAndWorker({pause});
  const words: SlowAnswer[] = [];
  const listening = new AbortController();
  whenSlowAnswerMoves(answer => words.push(answer), listening.signal);
  const asked = steadyNow();
  const whole = ask();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await whole).toBe('012345678');
  // Every word yields the same asked, because the age grows just as the page's clock does.
  expect(words).toEqual(Array(count).fill({address: TILE, asked}));
  listening.abort();
});

test('sources that ask for one tile share its bytes, until each of them has left', async () => {
  const {ask, line} = pageAndWorker();
  const [first, second, third] = [new AbortController(), new AbortController(), new AbortController()];
  const left = expect(ask(first.signal)).rejects.toThrow('left the view');
  const shared = ask(second.signal);
  await vi.advanceTimersByTimeAsync(100);
  first.abort(new Error('left the view'));
  await left;
  // The first one's leaving took the shared question off the list, so this asks the line a second
  // time although the first download still runs.
  const anew = expect(ask(third.signal)).rejects.toThrow('stuck');
  await vi.advanceTimersByTimeAsync(100);
  third.abort(new Error('stuck'));
  await anew;
  await vi.advanceTimersByTimeAsync(1000);
  expect(await shared).toBe('012345678');
  // Two downloads for three askers: the first kept its second asker and ran on, the other lost its
  // only one and was aborted.
  expect(line.mock.calls.map(([, {signal}]) => signal?.aborted)).toEqual([false, true]);
});
