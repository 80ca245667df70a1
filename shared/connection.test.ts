// @vitest-environment happy-dom
import {expect, test, vi} from 'vitest';
import {announceReconnection, growingPauses, nextReconnection} from './connection.ts';

test('whoever asks without end asks ever more rarely, and at once when the connection is back', async () => {
  vi.useFakeTimers();
  const pause = growingPauses(1000);
  const asked: number[] = [];
  const start = performance.now();
  void (async () => {
    for (;;) {
      asked.push(performance.now() - start);
      await pause();
    }
  })();
  await vi.advanceTimersByTimeAsync(400_000);
  // The pauses double from 1 to 64 s; the next would be 128 s and is held at 120, hence 127, 247,
  // 367.
  expect(asked.map(at => at / 1000)).toEqual([0, 1, 3, 7, 15, 31, 63, 127, 247, 367]);

  announceReconnection();
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked.slice(10).map(at => at / 1000)).toEqual([400, 401]);
  vi.useRealTimers();
});

test('whoever learns late of a loss still hears of the connection that came back before', async () => {
  const back = nextReconnection();
  // Announced before the await: the promise has listened since `nextReconnection` was called, so
  // it still settles.
  announceReconnection();
  await back;
});
