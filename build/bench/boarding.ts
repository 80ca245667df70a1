/*
 * Measures the stage that shows an arrived car: how soon it draws, whether it comes to rest and
 * what it leaves behind. `measure` opens an empty page, lets `standAtKerb` set up the global
 * `kerb` there and drives the stage through it. The wrappers around `getContext` and
 * `requestAnimationFrame` go in before the scene's module is imported, so that nothing it does
 * escapes them.
 */
import type * as BoardingScene from '../../passenger/boarding-scene/boarding-scene.ts';
import type {Bench, Figure} from '../bench.ts';
import {heap} from '../heap.ts';
import {longestTask} from '../trace.ts';

export const title = 'The car that has arrived';

const OPENINGS = 20;

interface Kerb {
  /** Shows the stage and answers after how many ms its first frame was there. */
  open(): Promise<number>;
  close(): void;
  /** Frames that the stage draws in a second once its door is open. */
  rest(): Promise<number>;
  contexts(): number;
}

declare global {
  var kerb: Kerb;
}

export async function measure({browser, openPage}: Bench): Promise<Figure[]> {
  const page = await openPage({small: true});
  // An empty page under the service's own address, from which the scene's module can be imported
  // without the rest of the client.
  await page.route('**/kerb', route => route.fulfill({contentType: 'text/html', body: '<body>'}));
  await page.goto('/kerb');
  await page.evaluate(standAtKerb);

  await page.evaluate(async () => {
    await kerb.open(); // brings the files
    kerb.close();
  });
  let first = 0;
  const task = await longestTask(
    browser,
    page,
    async () => {
      first = await page.evaluate(() => kerb.open());
    },
    {own: true},
  );
  // Needs the stage that the traced opening has left open, so closing comes after.
  const resting = await page.evaluate(() => kerb.rest());
  await page.evaluate(() => kerb.close());

  // Taken after earlier openings, so that what is loaded once does not count. The limit of 4096
  // KiB over 20 openings allows about 205 KiB for each.
  const before = await heap(page);
  for (let opening = 0; opening < OPENINGS; opening++) {
    await page.evaluate(async () => {
      await kerb.open();
      kerb.close();
    });
  }
  const kept = (await heap(page)) - before;
  const contexts = await page.evaluate(() => kerb.contexts());
  await page.context().close();
  return [
    {what: "time to the stage's first frame", value: first, unit: 'ms'},
    {what: 'longest task of the page on the way there', value: task, unit: 'ms', limit: 50},
    {what: 'frames that the open car draws in a second', value: resting, unit: '', limit: 0},
    {what: `memory that stays after ${OPENINGS} openings`, value: kept / 1024, unit: 'KiB', limit: 4096},
    {what: 'graphics contexts that stay', value: contexts, unit: '', limit: 0},
  ];
}

/**
 * Runs in the page, where nothing of this module exists; the imported type is gone by then.
 */
async function standAtKerb(): Promise<void> {
  // Weak references, or this list itself would keep the contexts in memory and spoil the figures.
  const contexts: WeakRef<WebGL2RenderingContext>[] = [];
  const getContext = HTMLCanvasElement.prototype.getContext as (...given: unknown[]) => unknown;
  Object.assign(HTMLCanvasElement.prototype, {
    getContext(this: HTMLCanvasElement, ...given: unknown[]) {
      const context = getContext.apply(this, given);
      if (context instanceof WebGL2RenderingContext) contexts.push(new WeakRef(context));
      return context;
    },
  });

  // Frames come evenly, or the stage would find this device too slow for itself.
  const nextFrame = requestAnimationFrame.bind(globalThis);
  let time = 0;
  let frames = 0;
  globalThis.requestAnimationFrame = callback =>
    nextFrame(() => {
      frames++;
      // Each callback moves the stage's clock by 50 ms whatever really passed: the third one is
      // told 150.
      time += 50;
      callback(time);
    });

  const {mountBoardingScene}: typeof BoardingScene = await import('/shared/maps/boarding-scene.js' as string);
  const place = document.createElement('div');
  place.style.cssText = 'position: fixed; inset: 0';
  document.body.append(place);
  let stage: ReturnType<typeof mountBoardingScene> | null = null;

  globalThis.kerb = {
    async open() {
      const start = performance.now();
      await new Promise<void>((onReady, onFailure) => {
        stage = mountBoardingScene(place, {onReady, onFailure: () => onFailure(new Error('The stage has failed.'))});
      });
      return performance.now() - start;
    },
    close: () => stage?.destroy(),
    async rest() {
      stage?.setPhase('boarding');
      const drawn = async () => {
        const before = frames;
        await new Promise(resolve => setTimeout(resolve, 1000));
        return frames - before;
      };
      let count = await drawn();
      // The door may still be moving in the first second. Up to 60 more are tried until one passes
      // without a frame; 0 means rest, anything else is the count of the last second.
      for (let more = 60; count > 0 && more > 0; more--) count = await drawn();
      return count;
    },
    // A context that was collected gives undefined, not false, and so is not counted, nor is a
    // lost one.
    contexts: () => contexts.filter(context => context.deref()?.isContextLost() === false).length,
  };
}
