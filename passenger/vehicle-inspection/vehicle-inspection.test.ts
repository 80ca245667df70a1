// @vitest-environment happy-dom
import {BoxGeometry, Group, Mesh} from 'three';
import {beforeEach, expect, test, vi} from 'vitest';
import {mountVehicleInspection} from './vehicle-inspection.ts';

/** The part that needs a graphics card, and the file's loader, whose answers the tests give. */
const {stage, file} = vi.hoisted(() => ({
  stage: {
    broken: false,
    frames: [] as [light: number, entrance: number][],
    placed: 0,
    draw(light: number, entrance: number) {
      // Rounded so that the tests can list the eased values with two decimals.
      this.frames.push([light, Number(entrance.toFixed(2))]);
    },
    dispose: () => {},
    canvas: new EventTarget(),
  },
  file: {arrive: (_car: unknown) => {}, fail: (_reason: unknown) => {}},
}));

vi.mock('./inspection-scene.ts', () => ({
  createInspectionScene() {
    if (stage.broken) throw new Error('No context');
    return {
      canvas: stage.canvas,
      frame() {},
      place(car: unknown) {
        // Lets a test make the placing fail by sending anything that is not a Group.
        if (!(car instanceof Group)) throw new Error('No car');
        stage.placed++;
      },
      compile: async () => {},
      // Looks `draw` up at each call, so a spy set on the stage after mounting is still reached.
      draw: (light: number, entrance: number) => stage.draw(light, entrance),
      dispose: stage.dispose,
    };
  },
}));
vi.mock('three/examples/jsm/loaders/GLTFLoader.js', () => ({
  GLTFLoader: class {
    /**
     * Hands the promise's two ends to `file`, so the test decides when, and whether, the car
     * arrives.
     */
    loadAsync = () =>
      new Promise((resolve, fail) => Object.assign(file, {arrive: (scene: unknown) => resolve({scene}), fail}));
  },
}));

/**
 * A timer runs after the promise callbacks that are already waiting, so a loaded car has been
 * dealt with by then.
 */
const settled = () => new Promise(resolve => setTimeout(resolve));
let frames: FrameRequestCallback[] = [];
let resize = () => {};

/** Lets the page draw, and answers whether somebody asked for it. */
function tick(now: number): boolean {
  const asked = frames;
  // Emptied before the callbacks run: a frame asked for while drawing waits for the next tick, as
  // in a browser.
  frames = [];
  for (const frame of asked) frame(now);
  return asked.length > 0;
}

beforeEach(() => {
  frames = [];
  // Changes the same object that the mocks hold; a new canvas also drops the listeners of the test
  // before.
  Object.assign(stage, {broken: false, frames: [], placed: 0, dispose: vi.fn(), canvas: new EventTarget()});
  // `push` returns the new length, which serves as a handle that is never 0.
  vi.stubGlobal('requestAnimationFrame', (frame: FrameRequestCallback) => frames.push(frame));
  vi.stubGlobal('cancelAnimationFrame', () => {
    frames = [];
  });
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(changed: () => void) {
        // Kept so that a test can report a new size itself; `observe` reports none.
        resize = changed;
      }
      observe() {}
      disconnect() {}
    },
  );
  // Vitest runs the returned function after each test.
  return () => {
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  };
});

function mount(options: Parameters<typeof mountVehicleInspection>[1] = {}) {
  const told = {onReady: vi.fn(), onFailure: vi.fn()};
  // The options come last, so a test's own callback takes the place of the spy.
  return {...told, view: mountVehicleInspection(document.createElement('div'), {...told, ...options})};
}

test('the car makes its entrance and then rests, and a stall does not cut it short', async () => {
  const {view, onReady} = mount();
  view.setRunning(true);
  file.arrive(new Group());
  await settled();
  // The stall of 500 ms takes the entrance only from 0 to 0.1, less than the 0.22 that the next 80
  // ms bring.
  for (const now of [1000, 1500, 1580, 1660, 1740, 1820, 1900]) tick(now);
  expect(stage.frames.map(([, entrance]) => entrance)).toEqual([0, 0.1, 0.32, 0.61, 0.86, 0.99, 1]);
  // No frame is asked for once the car is at rest.
  expect(tick(1916)).toBe(false);
  expect(onReady).toHaveBeenCalledOnce();

  // An unknown theme and the one already shown both answer false.
  expect([view.setTheme('sepia'), view.setTheme('dark'), view.setTheme('light')]).toEqual([false, false, true]);
  // Ends when no further frame is asked for; a view that never came to rest would hang here.
  for (let now = 2000; tick(now); now += 70);
  expect(stage.frames.at(-1)).toEqual([1, 1]);
});

test('stopped on its way in, the car stands where it was going', async () => {
  const {view} = mount();
  view.setRunning(true);
  file.arrive(new Group());
  await settled();
  tick(0);
  tick(60);
  view.setRunning(false);
  // One more frame shows the end of the entrance, and then nothing is asked for.
  expect([tick(80), stage.frames.at(-1), tick(96)]).toEqual([true, [0, 1], false]);
});

test('for those who want no motion the first picture is the last', async () => {
  const {view} = mount({reducedMotion: true});
  view.setRunning(true);
  // The theme is chosen before there is a car, and the first picture already has it.
  expect(view.setTheme('light')).toBe(true);
  file.arrive(new Group());
  await settled();
  expect([tick(0), stage.frames, tick(16)]).toEqual([true, [[1, 1]], false]);
});

test('a car that arrives after the dialog was closed is not drawn', async () => {
  const {view, onReady, onFailure} = mount();
  const body = new BoxGeometry();
  const released = vi.spyOn(body, 'dispose');
  view.destroy();
  // The second call must be harmless: the stage is still released only once.
  view.destroy();
  file.arrive(new Group().add(new Mesh(body)));
  await settled();
  // The late car is never placed, yet its geometry must be released, exactly once.
  expect([tick(0), view.setTheme('light'), stage.placed, released.mock.calls.length]).toEqual([false, false, 0, 1]);
  expect([onReady, onFailure, stage.dispose].map(told => vi.mocked(told).mock.calls.length)).toEqual([0, 0, 1]);
});

test.each<[string, () => void]>([
  ['its file is missing', () => file.fail(new Error())],
  ['it has no body', () => file.arrive({traverse() {}})],
  ['the device takes the graphics away', () => void stage.canvas.dispatchEvent(new Event('webglcontextlost'))],
])('when %s, the stage is gone before it says so, once', async (_, happens) => {
  const releasedBefore: number[] = [];
  // Notes how often the stage had been released when the failure was told: [1] proves both the
  // order and that it was told once, though the cause happens twice.
  mount({onFailure: () => releasedBefore.push(vi.mocked(stage.dispose).mock.calls.length)});
  happens();
  happens();
  await settled();
  expect(releasedBefore).toEqual([1]);
});

test('at rest it draws once for a new size, and not at all while the page is hidden', async () => {
  mount({reducedMotion: true});
  file.arrive(new Group());
  await settled();
  tick(0);
  resize();
  resize();
  // Two changes of size share one frame, so the count is 2 with the first picture.
  expect([tick(16), stage.frames.length, tick(32)]).toEqual([true, 2, false]);
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  resize();
  expect(tick(48)).toBe(false);
});

test('a car that cannot be drawn after all gives way to its picture', async () => {
  const {onReady, onFailure} = mount();
  // Set after mounting and before the first frame, so the car is placed but its first picture
  // fails, and readiness is never told.
  vi.spyOn(stage, 'draw').mockImplementation(() => {
    throw new Error('Out of memory');
  });
  file.arrive(new Group());
  await settled();
  tick(0);
  expect([onReady, onFailure, stage.dispose].map(told => vi.mocked(told).mock.calls.length)).toEqual([0, 1, 1]);
});

test('a device that cannot draw at all says so at once and leaves an idle stage', () => {
  stage.broken = true;
  const {view, onFailure} = mount();
  // Checked without waiting, so the failure must be told during the mounting itself.
  expect(onFailure).toHaveBeenCalledOnce();
  // The calls after a failed start must not throw.
  view.setRunning(true);
  view.destroy();
});
