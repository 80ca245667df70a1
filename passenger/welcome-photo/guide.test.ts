/*
 * Drives createGuide with a made-up module, so that each test decides when a load arrives or fails
 * and when a scene becomes ready. The calls go through guide.show, and the results are read from
 * the reported states, the number of loads and the scene's mocks. The last test checks the swipe
 * thresholds by themselves.
 */
import {expect, test, vi} from 'vitest';
import {createGuide, type GuideModule, type StageState} from './guide.ts';
import {swipeDirection} from './slides.ts';

/**
 * Every load and every scene adds an entry to its list, so the lengths tell how often each was
 * asked for. Changing device takes effect at the next call that reads it.
 */
function setUp() {
  const device = {visible: true, limited: false};
  const states: StageState[] = [];
  const loads: {arrive(): void; fail(): void}[] = [];
  const scenes: {
    ready(loaded: boolean): void;
    tell(state: 'failed'): void;
    setActive: (active: boolean) => void;
    destroy: () => void;
  }[] = [];
  const module: GuideModule = {
    createArchitecturalGuide({onState}) {
      let ready = (_loaded: boolean) => {};
      const scene = {
        setStep: vi.fn(),
        setActive: vi.fn(),
        replay: vi.fn(),
        destroy: vi.fn(),
        ready: new Promise<boolean>(settle => {
          // A promise runs its function at once, so the real resolver has replaced the placeholder
          // before scenes.push stores it.
          ready = settle;
        }),
      };
      scenes.push({ready, tell: onState, setActive: scene.setActive, destroy: scene.destroy});
      return scene;
    },
  };
  const guide = createGuide({
    container: {} as HTMLElement,
    load: () =>
      new Promise((arrive, refuse) => loads.push({arrive: () => arrive(module), fail: () => refuse(new Error())})),
    visible: () => device.visible,
    limited: () => device.limited,
    onState: state => states.push(state),
  });
  return {guide, device, states, loads, scenes};
}

/**
 * A timer fires after the promise callbacks already queued, which lets mount run on to its next
 * wait.
 */
const settled = () => new Promise(resolve => setTimeout(resolve));

test('the scene comes once it is wanted and goes with its slide', async () => {
  const {guide, states, loads, scenes} = setUp();
  expect(guide.show(true, {step: 2})).toBe(true);
  guide.show(true, {step: 2});
  // The second call finds the first load still pending and joins it.
  expect(loads).toHaveLength(1);
  loads[0]?.arrive();
  await settled();
  scenes[0]?.ready(true);
  await settled();
  expect(states.at(-1)).toBe('ready');
  guide.show(false);
  expect(states.at(-1)).toBe('poster');
  expect(scenes[0]?.destroy).toHaveBeenCalledOnce();
});

test('a hidden page lets the scene stand still, and a scene that gives up is let go', async () => {
  const {guide, device, states, loads, scenes} = setUp();
  guide.show(true);
  loads[0]?.arrive();
  await settled();
  device.visible = false;
  // Hiding pauses the scene but keeps it, so showing it again needs no second load.
  guide.show(true);
  expect(scenes[0]?.setActive).toHaveBeenLastCalledWith(false);
  device.visible = true;
  expect(guide.show(true)).toBe(true);
  expect(scenes[0]?.setActive).toHaveBeenLastCalledWith(true);
  scenes[0]?.tell('failed');
  expect(scenes[0]?.destroy).toHaveBeenCalledOnce();
  expect([states.at(-1), loads.length, guide.show(true)]).toEqual(['failed', 1, false]);
});

test('a module that arrives after its slide was left draws nothing', async () => {
  const {guide, states, loads, scenes} = setUp();
  guide.show(true);
  // Leaving raises the generation, by which the late module finds that its mount is out of date.
  guide.show(false);
  loads[0]?.arrive();
  await settled();
  expect(scenes).toHaveLength(0);
  expect(states.at(-1)).toBe('poster');
});

test('after a failure nothing loads until the passenger asks again', async () => {
  const {guide, states, loads, scenes} = setUp();
  guide.show(true);
  loads[0]?.arrive();
  await settled();
  scenes[0]?.ready(false);
  await settled();
  expect(states.at(-1)).toBe('failed');
  expect(guide.show(true)).toBe(false);
  expect(loads).toHaveLength(1);
  // Only a replay clears the failure, and with it the second load starts.
  guide.show(true, {replay: true});
  expect(loads).toHaveLength(2);
});

test('a device that asks for little motion or data never loads it', () => {
  const {guide, device, states, loads} = setUp();
  device.limited = true;
  expect(guide.show(true)).toBe(false);
  expect(states).toEqual(['limited']);
  expect(loads).toHaveLength(0);
});

test.each([
  [-45, 0, 1],
  [45, 10, -1],
  [-44, 0, 0],
  [-60, 50, 0],
])('a finger that went %i across and %i down turns by %i', (x, y, turn) => expect(swipeDirection(x, y)).toBe(turn));
