// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {type Pause, Schedule, TooSlow} from './schedule.ts';

let clock = 0;
let frames: FrameRequestCallback[] = [];
let hidden = false;

beforeEach(() => {
  clock = 0;
  frames = [];
  hidden = false;
  // Callbacks only pile up here; nothing runs until frame() hands them the clock, so a test
  // decides how late a frame comes.
  vi.stubGlobal('requestAnimationFrame', (callback: FrameRequestCallback) => frames.push(callback));
  vi.spyOn(performance, 'now').mockImplementation(() => clock);
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => hidden);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** The next frame comes so many ms after the last; then whatever waited for it runs. */
async function frame(after = 16): Promise<void> {
  // A real timer, so pending promises and the schedule's own setTimeout finish: before the frame
  // the next request is queued, after it the next step has run.
  const rest = () => new Promise(resolve => setTimeout(resolve));
  await rest();
  clock += after;
  // The list is emptied first, so a callback that asks again, as behind a closed gate, waits for
  // the next frame.
  for (const callback of frames.splice(0)) callback(clock);
  await rest();
}

function begin(options: ConstructorParameters<typeof Schedule>[0], ...durations: number[]) {
  const done: number[] = [];
  const cleaned = vi.fn();
  function* steps(): Generator<Pause, string, void> {
    try {
      for (const [step, duration] of durations.entries()) {
        // Moving the clock inside the step is what makes the schedule measure it as this long.
        clock += duration;
        done.push(step);
        yield;
      }
      return 'built';
    } finally {
      cleaned();
    }
  }
  const schedule = new Schedule(options);
  const result = schedule.run(steps()).catch((reason: unknown) => reason);
  return {schedule, result, done, cleaned};
}

test('each step has a frame of its own, and a moving map goes first', async () => {
  let moving = false;
  const {schedule, result, done} = begin({gate: () => moving}, 1, 1, 1);
  expect(done).toEqual([0]);
  await frame();
  expect(done).toEqual([0, 1]);
  moving = true;
  await frame();
  await frame();
  expect(done).toEqual([0, 1]);
  schedule.openGate();
  await frame();
  await frame();
  expect(await result).toBe('built');
});

// Lateness counts from the frame before the step: 40 + 120 = 160 ms is over the limit of 100, 40 +
// 50 = 90 is not. A step of 1 ms is under the 30 that carry blame, so its 121 ms count only with
// stalls, and only twice in a row.
test.each([
  ['a heavy step that held a frame up', {}, [1, 40, 1, 1], [16, 120, 16], true],
  ['a heavy step that nobody noticed', {}, [1, 40, 1, 1], [16, 50, 16, 16], false],
  ['a late frame after a light step', {}, [1, 1, 1, 1], [16, 120, 120, 120], false],
  ['two late frames in a row behind the map', {stalls: true}, [1, 1, 1, 1, 1], [16, 120, 120, 16], true],
  ['late frames with a good one between them', {stalls: true}, [1, 1, 1, 1, 1], [16, 120, 16, 120, 16], false],
])('%s', async (_, options, steps, gaps, tooSlow) => {
  const {result, cleaned} = begin(options, ...steps);
  // The extra frames let the remaining steps finish; otherwise the result might never settle.
  for (const gap of [...gaps, 16, 16]) await frame(gap);
  expect((await result) instanceof TooSlow).toBe(tooSlow);
  expect(cleaned).toHaveBeenCalledTimes(1);
});

test('a page that was put away has not been slow', async () => {
  const {result} = begin({stalls: true}, 1, 40, 1);
  await frame();
  hidden = true;
  document.dispatchEvent(new Event('visibilitychange'));
  // Visible again before the frame comes, so only the counted absence can excuse the gap of 60,040
  // ms after a heavy step.
  hidden = false;
  document.dispatchEvent(new Event('visibilitychange'));
  await frame(60_000);
  await frame();
  await frame();
  expect(await result).toBe('built');
});

test('a set-up that is stopped lets its step give back what it holds', async () => {
  const {schedule, result, cleaned} = begin({}, 1, 1, 1);
  // Stopping rejects nothing by itself: the check after the first step's yield throws, and run()
  // then closes the generator, which triggers its finally.
  schedule.stop();
  await frame();
  expect(await result).toBeInstanceOf(Error);
  expect(cleaned).toHaveBeenCalled();
});
