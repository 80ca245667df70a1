// @vitest-environment happy-dom
import {Group} from 'three';
import {beforeEach, expect, test, vi} from 'vitest';
import type {GuidePose} from '../architectural-guide-motion/architectural-guide-motion.ts';
import {type ArchitecturalGuide, createArchitecturalGuide} from './architectural-guide.ts';

/** The part that needs a graphics card. */
const {stage} = vi.hoisted(() => ({
  stage: {drawn: [] as {context: string; progress: number}[], dispose: () => {}, canvas: new EventTarget()},
}));
// Vitest lifts this above the imports, which is why `stage` has to come from `vi.hoisted`. Canvas
// and dispose are read when a scene is created, so each test gets those that `beforeEach` has just
// put in.
vi.mock('./guide-scene.ts', () => ({
  createGuideScene: () => ({
    canvas: stage.canvas,
    measure() {},
    place() {},
    compile: async () => {},
    draw: ({context, progress}: GuidePose) => stage.drawn.push({context, progress: Number(progress.toFixed(2))}),
    dispose: stage.dispose,
  }),
}));
// The answer's eight zero bytes are no model, so parsing is replaced and yields an empty group.
vi.mock('three/examples/jsm/loaders/GLTFLoader.js', () => ({
  GLTFLoader: class {
    parseAsync = async () => ({scene: new Group()});
  },
}));

/**
 * A timer runs after the promise callbacks already waiting, so a load that is still under way gets
 * its chance to do something wrong.
 */
const settled = () => new Promise(resolve => setTimeout(resolve));
let frames: FrameRequestCallback[] = [];
let still = false;
/**
 * A getter, so a test can change `still` after the guide has taken hold of this object.
 */
const preference = Object.defineProperty(new EventTarget(), 'matches', {get: () => still});
let inSight = (_seen: boolean) => {};
let resize = () => {};
const answer = vi.fn<(...request: unknown[]) => Promise<Response>>();

function tick(now: number): boolean {
  // The queue is swapped before the callbacks run, so a frame asked for during this tick waits for
  // the next one. False means that nobody had asked.
  const asked = frames;
  frames = [];
  for (const frame of asked) frame(now);
  return asked.length > 0;
}

beforeEach(() => {
  frames = [];
  still = false;
  document.body.innerHTML = '';
  Object.assign(stage, {drawn: [], dispose: vi.fn(), canvas: new EventTarget()});
  // A new response for each call, since a body can be read only once.
  answer.mockReset().mockImplementation(async () => new Response(new Uint8Array(8)));
  vi.stubGlobal('fetch', answer);
  // Keeps the callback given to the constructor, so that a test can send the news itself.
  const observer = (keep: (notice: (...news: never[]) => void) => void) =>
    class {
      constructor(notice: (...news: never[]) => void) {
        keep(notice);
      }
      observe() {}
      disconnect() {}
    };
  vi.stubGlobal(
    'IntersectionObserver',
    observer(notice => {
      inSight = seen => notice(...([[{isIntersecting: seen}]] as never[]));
    }),
  );
  vi.stubGlobal(
    'ResizeObserver',
    observer(notice => {
      resize = notice;
    }),
  );
  vi.stubGlobal('matchMedia', () => preference);
  // `push` returns the new length, which serves as a handle and is never null.
  vi.stubGlobal('requestAnimationFrame', (frame: FrameRequestCallback) => frames.push(frame));
  // Drops the whole queue whatever the handle; this is enough because the guide keeps one frame
  // pending at most.
  vi.stubGlobal('cancelAnimationFrame', () => {
    frames = [];
  });
  // Vitest runs a function returned from `beforeEach` as the clean-up after the test.
  return () => {
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  };
});

function open() {
  const states: string[] = [];
  const container = document.body.appendChild(document.createElement('div'));
  const guide = createArchitecturalGuide({container, onState: state => states.push(state)});
  // Both calls come before the car is loaded, so they draw nothing; the first picture comes when
  // loading ends.
  guide.setStep(2);
  guide.setActive(true);
  return {guide, states};
}

test('a step plays to its end, rests there and can be seen again', async () => {
  const {guide, states} = open();
  expect([await guide.ready, states]).toEqual([true, ['loading', 'ready']]);
  // Steps of 90 ms stay under the clock's limit of 100, so they count in full: 1350 ms are reached
  // at the sixteenth tick, and the next finds no frame and ends the loop.
  for (let now = 0; tick(now); now += 90);
  expect(stage.drawn.at(-1)).toEqual({context: 'identify', progress: 1});
  expect(tick(9000)).toBe(false);

  const drawn = stage.drawn.length;
  // Refused steps must not even restart the current one, which would draw again.
  for (const wrong of [4, -1, 1.5, '3' as unknown as number]) guide.setStep(wrong);
  expect(stage.drawn).toHaveLength(drawn);
  guide.replay();
  expect(stage.drawn.at(-1)?.progress).toBe(0);
});

test.each<[string, (guide: ArchitecturalGuide, seen: boolean) => void]>([
  ['its page does not need it', (guide, seen) => guide.setActive(seen)],
  ['it is scrolled away', (_, seen) => inSight(seen)],
  [
    'the page is hidden',
    (_, seen) => {
      vi.spyOn(document, 'hidden', 'get').mockReturnValue(!seen);
      document.dispatchEvent(new Event('visibilitychange'));
    },
  ],
])('while %s it stands still, and goes on from there', async (_, show) => {
  const {guide} = open();
  await guide.ready;
  // The first tick only sets the clock's starting point, so these four make 270 ms, and 270 / 1350
  // is 0.2.
  for (const now of [0, 90, 180, 270]) tick(now);
  show(guide, false);
  expect(tick(360)).toBe(false);
  show(guide, true);
  expect(stage.drawn.at(-1)?.progress).toBe(0.2);
  // After a pause the first tick again adds nothing, however late it comes.
  tick(60_000);
  expect(stage.drawn.at(-1)?.progress).toBe(0.2);
});

test('for those who want no motion it shows the end of the step, once', async () => {
  still = true;
  const {guide, states} = open();
  await guide.ready;
  expect([stage.drawn, states, tick(0)]).toEqual([[{context: 'identify', progress: 1}], ['loading', 'limited'], false]);
});

test('who asks for stillness midway sees the end of the step, and at rest a new size is drawn', async () => {
  const {guide, states} = open();
  await guide.ready;
  tick(0);
  still = true;
  // `still` alone goes unnoticed until this event makes the guide look again.
  preference.dispatchEvent(new Event('change'));
  expect([stage.drawn.at(-1)?.progress, states.at(-1), tick(90)]).toEqual([1, 'limited', false]);
  const drawn = stage.drawn.length;
  // No frame is pending here, so the resize itself has to draw.
  resize();
  expect(stage.drawn).toHaveLength(drawn + 1);
});

test('a small processor draws every other frame, and always the last', async () => {
  vi.spyOn(navigator, 'hardwareConcurrency', 'get').mockReturnValue(4);
  const {guide} = open();
  await guide.ready;
  // Leaves out the picture drawn when loading ended.
  const before = stage.drawn.length;
  for (let now = 0; now < 160; now += 16) tick(now);
  // Frames are drawn at 0, 48, 96 and 144 ms: 32 ms fall just short of the 32.8 that have to pass.
  expect(stage.drawn.length - before).toBe(4);
  for (let now = 160; tick(now); now += 16);
  expect(stage.drawn.at(-1)?.progress).toBe(1);
});

test.each<[string, () => void]>([
  ['is missing', () => answer.mockResolvedValue(new Response(null, {status: 404}))],
  ['is too large', () => answer.mockResolvedValue(new Response(new Uint8Array(8 * 1024 * 1024 + 1)))],
])('a car whose file %s ends the guide', async (_, happens) => {
  // Has to come before `open`, which starts the request at once.
  happens();
  const {guide, states} = open();
  expect([await guide.ready, states]).toEqual([false, ['loading', 'failed']]);
  expect(stage.dispose).toHaveBeenCalledOnce();
});

test('a device that takes the graphics away ends it too', async () => {
  const {guide, states} = open();
  await guide.ready;
  stage.canvas.dispatchEvent(new Event('webglcontextlost'));
  expect([states.at(-1), tick(0)]).toEqual(['failed', false]);
  expect(stage.dispose).toHaveBeenCalledOnce();
});

test('left before its car came, it says nothing more', async () => {
  const {guide, states} = open();
  guide.destroy();
  expect(await guide.ready).toBe(false);
  // The stubbed fetch ignores the signal and still answers, so this also covers the guide's own
  // checks after the abort.
  await settled();
  expect([states, stage.drawn]).toEqual([['loading'], []]);
  expect(answer.mock.calls[0]?.[1]).toMatchObject({signal: {aborted: true}});
});

test('it needs a place on a page', () => {
  expect(() => createArchitecturalGuide({container: {} as HTMLElement})).toThrow('A guide container is required.');
});
