/*
 * Drives createLifecycle with a load that each test settles by hand and a mount that records what
 * the scene is told. setUp() hands out the page flags, the open loads and one log per mounted
 * scene. A test changes a flag, calls sync() as a page would, settles a load with arrive(), then
 * reads the log, the still picture or state(). Loads and scenes are numbered from 0 in the order
 * they were asked for or built.
 */
import {expect, test, vi} from 'vitest';
import {createLifecycle} from './lifecycle.ts';

/**
 * A timer fires after the promise callbacks already queued, so start() has gone past its await
 * when this resolves.
 */
const turn = () => new Promise(resolve => setTimeout(resolve));

function setUp() {
  const page = {active: true, limited: false, still: true};
  const arrivals: ((arrives: boolean) => void)[] = [];
  const scenes: {log: string[]; ready(): void; failure(): void}[] = [];
  const lifecycle = createLifecycle({
    active: () => page.active,
    limited: () => page.limited,
    load: () =>
      new Promise<string>((resolve, reject) => {
        // The promise stays open until a test calls this, which lets the page change while a load
        // is under way.
        arrivals.push(arrives => (arrives ? resolve('module') : reject(new Error('offline'))));
      }),
    mount(_, events) {
      const log: string[] = [];
      scenes.push({log, ...events});
      return {
        setTheme: name => Boolean(log.push(name)),
        setPhase: name => Boolean(log.push(name)),
        setRunning: running => void log.push(running ? 'runs' : 'stands'),
        replay: () => Boolean(log.push('again')),
        destroy: () => void log.push('gone'),
      };
    },
    fallback: still => {
      page.still = still;
    },
  });
  const arrive = (load: number, arrives = true) => {
    arrivals[load]?.(arrives);
    return turn();
  };
  return {page, arrivals, scenes, lifecycle, arrive};
}

test('the still picture gives way when the scene shows, and is back when the screen is left', async () => {
  const {page, arrivals, scenes, lifecycle, arrive} = setUp();
  lifecycle.sync();
  // The second call finds the load pending and starts no other. The phase set next is kept and
  // reaches the scene when it is mounted.
  lifecycle.sync();
  lifecycle.setPhase('arrival');
  expect(arrivals).toHaveLength(1);
  await arrive(0);
  expect(scenes[0]?.log).toEqual(['dark', 'arrival', 'runs']);
  expect(page.still).toBe(true);
  scenes[0]?.ready();
  expect(page.still).toBe(false);

  page.active = false;
  lifecycle.sync();
  expect(scenes[0]?.log.at(-1)).toBe('gone');
  expect(page.still).toBe(true);
  // Leaving the screen raised the epoch, so a late ready() from the old scene must not hide the
  // still picture.
  scenes[0]?.ready();
  expect(page.still).toBe(true);
});

test('a screen that was left while the scene loaded, and opened again, gets one scene', async () => {
  const {page, scenes, lifecycle, arrive} = setUp();
  lifecycle.sync();
  page.active = false;
  lifecycle.sync();
  page.active = true;
  lifecycle.sync();
  // The first start has epoch 1, leaving makes it 2 and the second start 3. The first load
  // therefore returns without mounting, and must leave pending true for the second.
  await arrive(0);
  expect(scenes).toHaveLength(0);
  expect(lifecycle.state().pending).toBe(true);
  await arrive(1);
  expect(scenes).toHaveLength(1);
  expect(lifecycle.state()).toEqual({pending: false, paused: false, phase: 'intro', loaded: true});
});

test('after a failure the next occasion tries again', async () => {
  const {scenes, arrivals, lifecycle, arrive} = setUp();
  lifecycle.sync();
  await arrive(0, false);
  expect(lifecycle.state()).toMatchObject({pending: false, loaded: false});
  lifecycle.sync();
  await arrive(1);
  scenes[0]?.failure();
  expect(scenes[0]?.log.at(-1)).toBe('gone');
  lifecycle.sync();
  // One load failed, one gave a scene that failed later, and this is the third.
  expect(arrivals).toHaveLength(3);
});

test('a scene that fails while it is built is not kept', async () => {
  const destroy = vi.fn();
  const lifecycle = createLifecycle({
    active: () => true,
    limited: () => false,
    load: async () => null,
    mount(_, {failure}) {
      // The failure comes before mount() has returned, so the lifecycle holds no scene to destroy
      // yet. start() has to notice the raised epoch and destroy what it was given.
      failure();
      return {setTheme: () => false, setPhase: () => false, setRunning() {}, destroy};
    },
  });
  lifecycle.sync();
  await turn();
  expect(destroy).toHaveBeenCalledOnce();
  expect(lifecycle.state()).toMatchObject({pending: false, loaded: false});
});

test('the opening plays again only where it belongs, and ends a pause', async () => {
  const {scenes, lifecycle, arrive} = setUp();
  expect(lifecycle.replay()).toBe(false);
  lifecycle.sync();
  await arrive(0);
  lifecycle.pause(true);
  expect(lifecycle.replay()).toBe(true);
  // pause(true) logs 'stands'. replay() lifts the pause first, so 'runs' comes before 'again'.
  expect(scenes[0]?.log.slice(-3)).toEqual(['stands', 'runs', 'again']);
  lifecycle.setPhase('journey');
  expect(lifecycle.replay()).toBe(false);
});
