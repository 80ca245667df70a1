// @vitest-environment happy-dom
import {afterEach, expect, test, vi} from 'vitest';
import {page} from '../page-scope.ts';
import {startMapWorkers} from './map-workers.ts';

const pool = vi.hoisted(() => ({worker: new EventTarget(), start: async () => [pool.worker], restart: vi.fn()}));
vi.mock('maplibre-gl', () => ({prewarm: () => {}, getGlobalDispatcher: () => ({workerPool: pool})}));

afterEach(() => {
  vi.useRealTimers();
  delete page.fetchWhole;
});

test('workers whose file was lost are replaced as soon as it can be had, those that run never', async () => {
  vi.useFakeTimers();
  const fetchWhole = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(undefined);
  page.fetchWhole = fetchWhole;
  const started = startMapWorkers('/worker.js');
  await vi.advanceTimersByTimeAsync(60_000); // on a slow line
  expect(fetchWhole).not.toHaveBeenCalled();

  pool.worker.dispatchEvent(new Event('error'));
  await vi.advanceTimersByTimeAsync(0);
  expect(pool.restart).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(5000);
  expect(pool.restart).toHaveBeenCalledOnce();

  pool.worker.dispatchEvent(new Event('message'));
  await started;
  pool.worker.dispatchEvent(new Event('error'));
  await vi.advanceTimersByTimeAsync(5000);
  expect(pool.restart).toHaveBeenCalledOnce();
});
