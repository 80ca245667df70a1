// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {fetchAhead, fetchWhole, importWhole} from './whole-files.ts';

const ran = vi.fn();
const request = vi.fn<typeof fetch>();
const lost = async () => new Response('', {status: 503});
let count = 0;
/** Each module runs once, so each test has its own. */
const module = () => `data:text/javascript,ran();export const number = ${++count};//engine.js`;

beforeEach(() => {
  vi.stubGlobal('fetch', request);
  vi.stubGlobal('ran', ran);
  document.documentElement.dataset['moduleParts'] = 'guide chunk-C, engine chunk-A chunk-B';
  request.mockImplementation(async () => new Response('whole'));
});
afterEach(() => {
  vi.useRealTimers();
  // Resetting the mocks also drops one-time answers that a test left unused; beforeEach then sets
  // the usual answer again.
  vi.unstubAllGlobals();
  vi.resetAllMocks();
});

test('a module runs only once all of it is there, and what failed on the way is fetched once more', async () => {
  const address = module();
  // This chunk is lost at every try, so fetching it once more doesn't help and the module must not
  // run.
  request.mockImplementation(async asked => (String(asked).includes('chunk-B') ? lost() : new Response('whole')));
  await expect(importWhole(address)).rejects.toThrow('/shared/maps/chunks/chunk-B.js: 503');
  expect(ran).not.toHaveBeenCalled();

  // Only the first request fails here, so the import can succeed only by repeating it.
  request.mockImplementation(async () => new Response('whole')).mockImplementationOnce(lost);
  await expect(importWhole(address)).resolves.toMatchObject({number: count});
  request.mockClear();
  await importWhole(address);
  expect(request).not.toHaveBeenCalled();
});

test('what the page has begun to fetch is taken over by the first who asks for it', async () => {
  // The second fetchWhole makes a request of its own, because the one begun ahead serves a single
  // taker.
  void fetchAhead('/worker.js');
  await fetchWhole('/worker.js');
  expect(request).toHaveBeenCalledOnce();
  await fetchWhole('/worker.js');
  expect(request).toHaveBeenCalledTimes(2);
});

test('what was lost before anybody asked for it is fetched anew', async () => {
  // Two losses use up the first try and its repeat, so fetchAhead fails and the next call meets
  // the usual answer.
  request.mockImplementationOnce(lost).mockImplementationOnce(lost);
  await expect(fetchAhead('/engine.js')).rejects.toThrow('503');
  await fetchWhole('/engine.js');
});

test('a file may take its time as long as something of it comes', async () => {
  vi.useFakeTimers();
  let more = () => {};
  request.mockImplementation(async (_, options) => {
    const body = new ReadableStream({
      start(file) {
        more = () => file.enqueue(new Uint8Array(1));
        // The invented body has to fail on abort by itself, or the reader would wait on it for
        // ever.
        options?.signal?.addEventListener('abort', () => file.error(new Error('silent')));
      },
    });
    return new Response(body);
  });
  const outcome = vi.fn();
  fetchWhole('/engine.js').catch(outcome);
  // Five pieces 19 s apart take 95 s in all, yet no silence reaches the 20 s that end a try. After
  // the last piece 19 s and 1 s do, which starts the second request, and 20 s more of silence end
  // that one too.
  for (let piece = 0; piece < 5; piece++) {
    await vi.advanceTimersByTimeAsync(19_000);
    more();
  }
  await vi.advanceTimersByTimeAsync(19_000);
  expect(outcome).not.toHaveBeenCalled();
  expect(request).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(1000);
  expect(request).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(outcome).toHaveBeenCalledOnce();
});

test('where fetched files may be forgotten a module is imported at once, and under another address if that one hangs', async () => {
  vi.useFakeTimers();
  vi.spyOn(navigator, 'vendor', 'get').mockReturnValue('Apple Computer, Inc.');
  await importWhole(module());
  expect(request).not.toHaveBeenCalled();

  // The module waits for ever unless its address ends with exactly this many again marks, so the
  // argument sets how many further addresses an import needs.
  const hangs = (tries: number) =>
    `data:text/javascript,if (!import.meta.url.endsWith('${'&again'.repeat(tries)}')) await new Promise(() => {});//?engine.js`;
  const outcome = vi.fn();
  importWhole(hangs(1)).then(outcome);
  await vi.advanceTimersByTimeAsync(149_000);
  expect(outcome).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  // The import itself doesn't run on the fake clock, so its outcome has to be waited for.
  await vi.waitFor(() => expect(outcome).toHaveBeenCalledOnce());

  importWhole(hangs(2)).catch(outcome);
  // Two tries of 150 s each hang, and the import fails. The next call succeeds at once, which
  // shows that it goes on with a third address and doesn't return to the first.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(outcome).toHaveBeenCalledTimes(2);
  await importWhole(hangs(2));
  expect(request).not.toHaveBeenCalled();
});
