// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {fetchWhole, importWhole} from './whole-files.ts';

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
  vi.unstubAllGlobals();
  vi.resetAllMocks();
});

test('a browser that keeps lost modules is asked for one only once all of it is there', async () => {
  vi.stubGlobal('mozInnerScreenX', 0);
  const address = module();
  request.mockImplementation(async asked => (String(asked).includes('chunk-B') ? lost() : new Response('whole')));
  await expect(importWhole(address)).rejects.toThrow('/shared/maps/chunks/chunk-B.js: 503');
  expect(ran).not.toHaveBeenCalled();

  request.mockImplementation(async () => new Response('whole'));
  await expect(importWhole(address)).resolves.toMatchObject({number: count});
});

test('any other browser imports at once, and after a failure only what it has fetched', async () => {
  await importWhole(module());
  expect(request).not.toHaveBeenCalled();

  await expect(importWhole('/nowhere/engine.js')).rejects.toThrow();
  expect(request.mock.calls.map(([address]) => address)).toEqual([
    '/nowhere/engine.js',
    '/shared/maps/chunks/chunk-A.js',
    '/shared/maps/chunks/chunk-B.js',
  ]);
});

test('a file may take its time as long as something of it comes', async () => {
  vi.useFakeTimers();
  let more = () => {};
  request.mockImplementation(async (_, options) => {
    const body = new ReadableStream({
      start(file) {
        more = () => file.enqueue(new Uint8Array(1));
        options?.signal?.addEventListener('abort', () => file.error(new Error('silent')));
      },
    });
    return new Response(body);
  });
  const outcome = vi.fn();
  fetchWhole('/engine.js').catch(outcome);
  for (let piece = 0; piece < 5; piece++) {
    await vi.advanceTimersByTimeAsync(11_000);
    more();
  }
  await vi.advanceTimersByTimeAsync(11_000);
  expect(outcome).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect(outcome).toHaveBeenCalledOnce();
});
