// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {mountBoardingScene, warmBoardingScene} from './boarding-scene.ts';
import type {StageOptions} from './stage.ts';

/**
 * Mocks are hoisted above the imports, so the list that the mock's factory fills has to be hoisted
 * with them. It holds the stages in the order in which they were created.
 */
const stages = vi.hoisted(
  () =>
    [] as {
      modelUrl: string;
      warm: boolean;
      end(ready: boolean, slow?: boolean): void;
      api: {destroy(): void};
      told: string[];
    }[],
);

// Draws nothing: a test decides with `end` when `settled` resolves and to what. `gone` reads the
// log in `told`, so a `destroy` through `api` is enough to make a stage count as lost.
vi.mock('./stage.ts', () => ({
  createBoardingStage(_: Element, {modelUrl}: StageOptions, {warm = false} = {}) {
    let settle = (_: boolean) => {};
    let slow = false;
    const settled = new Promise<boolean>(resolve => {
      settle = resolve;
    });
    const told: string[] = [];
    // `slow` is set before the promise resolves, because `tooSlow()` is asked in the callback of
    // `settled`.
    const end = (ready: boolean, tooSlow = false) => {
      slow = tooSlow;
      settle(ready);
    };
    const api = {destroy: () => void told.push('destroy')};
    const adopt = () => {
      told.push('adopt');
      return api;
    };
    stages.push({modelUrl, warm, end, api, told});
    return {api, settled, tooSlow: () => slow, gone: () => told.includes('destroy'), adopt};
  },
}));

const [A, B] = ['/models/a.glb', '/models/b.glb'];
const place = document.createElement('div');
let ride: AbortController;
const mount = (modelUrl: string, onFailure = () => {}) => mountBoardingScene(place, {modelUrl, onFailure});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  // The warm stage and the mark of a slow device live in the module and would leak into the next
  // test; mounting a model that no test warms clears both. It adds a stage of its own, so the list
  // is emptied after it.
  mount('/models/none.glb'); // whatever a test left warm goes
  stages.length = 0;
  vi.useRealTimers();
});

test('the stage that was built ahead is the one that is shown', async () => {
  const warm = warmBoardingScene({modelUrl: A});
  expect(warmBoardingScene({modelUrl: A})).toBe(warm);
  stages[0]?.end(true);
  expect(await warm).toEqual({ready: true});
  mount(A);
  // Twice the lifetime of a warm stage: had adoption left its timer running, a `destroy` would
  // follow the `adopt`.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(stages.map(({warm, told}) => [warm, told])).toEqual([[true, ['adopt']]]);
});

test.each<[string, () => unknown]>([
  ['another car is warmed up', () => void warmBoardingScene({modelUrl: B})],
  ['another car is shown', () => mount(B)],
  ['no taxi has come for long', () => vi.advanceTimersByTime(150_000)],
  ['the ride is off', () => ride.abort()],
])('a warm stage goes when %s', (_, happens) => {
  ride = new AbortController();
  void warmBoardingScene({modelUrl: A, signal: ride.signal});
  happens();
  expect(stages[0]?.told).toEqual(['destroy']);
});

// The second request at 120 s starts a new lifetime of 150 s, so the stage outlives 240 s and goes
// at 270 s.
test('a taxi that is held up keeps its stage for as long as it is asked for', () => {
  void warmBoardingScene({modelUrl: A});
  vi.advanceTimersByTime(120_000);
  void warmBoardingScene({modelUrl: A});
  vi.advanceTimersByTime(120_000);
  expect(stages.map(({told}) => told)).toEqual([[]]);
  vi.advanceTimersByTime(30_000);
  expect(stages.map(({told}) => told)).toEqual([['destroy']]);
});

test('a stage that lost its graphics while it waited is built anew for the taxi', async () => {
  const warm = warmBoardingScene({modelUrl: A});
  stages[0]?.end(true);
  await warm;
  stages[0]?.api.destroy();
  mount(A);
  // The lost stage is disposed of once more when the mount finds it gone, so only the absence of
  // `adopt` is checked.
  expect(stages.map(({warm, told}) => [warm, told.includes('adopt')])).toEqual([
    [true, false],
    [false, false],
  ]);
});

test('a device that was too slow for a car keeps its picture once, and does not wait', async () => {
  const warm = warmBoardingScene({modelUrl: A});
  stages[0]?.end(false, true);
  await warm;
  const failed = vi.fn();
  // `false` comes from the stub that takes the place of a stage. Its failure is told in a
  // microtask, so the caller holds the api before `onFailure` runs. This mount also clears the
  // mark, which is why the next one builds.
  expect(mount(A, failed).setTheme('light')).toBe(false);
  expect(failed).not.toHaveBeenCalled();
  await Promise.resolve();
  expect(failed).toHaveBeenCalledTimes(1);
  expect(stages).toHaveLength(1);
  mount(A);
  expect(stages).toHaveLength(2);
});

// The mark ends when 150 s have passed, by a strict comparison, so 150_000 ms are just enough. The
// abort clears it although the failed stage has been disposed of already.
test.each<[string, () => unknown]>([
  ['some minutes have passed', () => vi.advanceTimersByTime(150_000)],
  ['the ride is off', () => ride.abort()],
])('a device that was too slow tries again once %s', async (_, happens) => {
  ride = new AbortController();
  const warm = warmBoardingScene({modelUrl: A, signal: ride.signal});
  stages[0]?.end(false, true);
  await warm;
  happens();
  mount(A);
  expect(stages).toHaveLength(2);
});
