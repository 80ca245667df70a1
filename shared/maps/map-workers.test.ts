// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../page-scope.ts';
import {startMapWorkers} from './map-workers.ts';

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory needs these objects.
 */
const maps = vi.hoisted(() => {
  const active: Record<string, boolean> = {};
  const pool = {
    active,
    start: vi.fn(),
    restart: vi.fn(),
    // Looks up `start` when called, so it goes through the version that `startMapWorkers` puts in
    // its place.
    acquire: (_map: string): Promise<EventTarget[]> => pool.start(),
  };
  return {pool, ping: vi.fn()};
});
const {pool, ping} = maps;
vi.mock('maplibre-gl', () => ({
  prewarm: () => void pool.start(),
  getGlobalDispatcher: () => ({workerPool: pool, ping}),
}));

const made = vi.fn();
let worker: EventTarget;
const fetchWhole = vi.fn<() => Promise<void>>();

beforeEach(() => {
  vi.useFakeTimers();
  worker = new EventTarget();
  pool.start = made.mockImplementation(async () => [worker]);
  // Never settles, which leaves the outcome to the worker's events unless a test says otherwise.
  ping.mockReturnValue(new Promise(() => {}));
  fetchWhole.mockResolvedValue(undefined);
  page.fetchWhole = fetchWhole;
});
afterEach(() => {
  vi.useRealTimers();
  vi.resetAllMocks();
  delete page.fetchWhole;
});

test('no map gets workers before their file is there', async () => {
  // The first fetch fails, so the file is asked for again after 5000 ms; until then both
  // prewarming and the map's own request wait.
  fetchWhole.mockRejectedValueOnce(new Error('no answer'));
  void startMapWorkers('/worker.js');
  const ofMap = pool.start();
  await vi.advanceTimersByTimeAsync(4999);
  expect(made).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(await ofMap).toEqual([worker]);
});

test('a map that is closed before there are workers hears of none', async () => {
  void startMapWorkers('/worker.js');
  const heard = vi.fn();
  pool.active['open'] = true;
  for (const map of ['open', 'closed']) void pool.acquire(map).then(() => heard(map));
  await vi.advanceTimersByTimeAsync(0);
  expect(heard.mock.calls).toEqual([['open']]);
});

test.each([
  ['that give no answer', async () => void ping.mockResolvedValueOnce(false)],
  [
    'whose file was lost',
    async () => {
      // Lets the start get as far as listening to the worker. The event carries no message, which
      // counts as a lost file.
      await vi.advanceTimersByTimeAsync(0);
      worker.dispatchEvent(new Event('error'));
    },
  ],
])('workers %s are replaced, those that run never', async (_, fail) => {
  const started = startMapWorkers('/worker.js');
  await fail();
  await vi.advanceTimersByTimeAsync(0);
  expect(pool.restart).toHaveBeenCalledOnce();

  // This news from the replaced workers ends the loop, so the later error changes nothing, even
  // after 5000 ms.
  worker.dispatchEvent(new Event('message'));
  await started;
  worker.dispatchEvent(new Event('error'));
  await vi.advanceTimersByTimeAsync(5000);
  expect(pool.restart).toHaveBeenCalledOnce();
});
