// @vitest-environment happy-dom
import {Group} from 'three';
import {beforeEach, expect, test, vi} from 'vitest';
import type {GuidePose} from '../architectural-guide-motion/architectural-guide-motion.ts';
import {createArchitecturalGuide} from './architectural-guide.ts';

/** The part that needs a graphics card. */
const {stage} = vi.hoisted(() => ({
  stage: {drawn: [] as {context: string; progress: number}[], dispose: () => {}, canvas: new EventTarget()},
}));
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
vi.mock('three/examples/jsm/loaders/GLTFLoader.js', () => ({
  GLTFLoader: class {
    parseAsync = async () => ({scene: new Group()});
  },
}));

const settled = () => new Promise(resolve => setTimeout(resolve));
let frames: FrameRequestCallback[] = [];
let still = false;
const answer = vi.fn<(...request: unknown[]) => Promise<Response>>();

function tick(now: number): boolean {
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
  answer.mockReset().mockImplementation(async () => new Response(new Uint8Array(8)));
  vi.stubGlobal('fetch', answer);
  vi.stubGlobal('IntersectionObserver', undefined);
  vi.stubGlobal('matchMedia', () => Object.defineProperty(new EventTarget(), 'matches', {get: () => still}));
  vi.stubGlobal('requestAnimationFrame', (frame: FrameRequestCallback) => frames.push(frame));
  vi.stubGlobal('cancelAnimationFrame', () => {
    frames = [];
  });
  return () => vi.unstubAllGlobals();
});

function open() {
  const states: string[] = [];
  const container = document.body.appendChild(document.createElement('div'));
  const guide = createArchitecturalGuide({container, onState: state => states.push(state)});
  guide.setStep(2);
  guide.setActive(true);
  return {guide, states};
}

test('a step plays to its end, rests there and can be seen again', async () => {
  const {guide, states} = open();
  expect([await guide.ready, states]).toEqual([true, ['loading', 'ready']]);
  for (let now = 0; tick(now); now += 90);
  expect(stage.drawn.at(-1)).toEqual({context: 'identify', progress: 1});
  expect(tick(9000)).toBe(false);

  const drawn = stage.drawn.length;
  for (const wrong of [4, -1, 1.5, '3' as unknown as number]) guide.setStep(wrong);
  expect(stage.drawn).toHaveLength(drawn);
  guide.replay();
  expect(stage.drawn.at(-1)?.progress).toBe(0);
});

test('while nobody looks it stands still, and goes on from there', async () => {
  const {guide} = open();
  await guide.ready;
  for (const now of [0, 90, 180, 270]) tick(now);
  guide.setActive(false);
  expect(tick(360)).toBe(false);
  guide.setActive(true);
  expect(stage.drawn.at(-1)?.progress).toBe(0.2);
  tick(60_000);
  expect(stage.drawn.at(-1)?.progress).toBe(0.2);
});

test('for those who want no motion it shows the end of the step, once', async () => {
  still = true;
  const {guide, states} = open();
  await guide.ready;
  expect([stage.drawn, states, tick(0)]).toEqual([[{context: 'identify', progress: 1}], ['loading', 'limited'], false]);
});

test.each<[string, () => void]>([
  ['is missing', () => answer.mockResolvedValue(new Response(null, {status: 404}))],
  ['is too large', () => answer.mockResolvedValue(new Response(new Uint8Array(8 * 1024 * 1024 + 1)))],
])('a car whose file %s ends the guide', async (_, happens) => {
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
  await settled();
  expect([states, stage.drawn]).toEqual([['loading'], []]);
  expect(answer.mock.calls[0]?.[1]).toMatchObject({signal: {aborted: true}});
});

test('it needs a place on a page', () => {
  expect(() => createArchitecturalGuide({container: {} as HTMLElement})).toThrow('A guide container is required.');
});
