/*
 * Checks the 3D stage of the arrived taxi from two sides. The first test runs the whole page
 * against the service and ends the boarding window in five ways, each of which must remove the
 * canvas and give up its graphics context. The others mount the scene alone on a bare page and
 * compare where the car is painted with where its preview picture had it. Both rely on the script
 * STRONG, which feeds the scene an even clock and counts its frames and WebGL2 contexts.
 */
import type {Page} from '@playwright/test';
import sharp from 'sharp';
import type * as BoardingScene from '../../passenger/boarding-scene/boarding-scene.ts';
import {expect, test} from './service.ts';

/** A device that may draw the stage, and whose frames come evenly for it, however slow the processor is at drawing. */
const STRONG = `
  Object.defineProperty(navigator, 'deviceMemory', {value: 8});
  Object.defineProperty(navigator, 'hardwareConcurrency', {value: 8});
  const nextFrame = requestAnimationFrame.bind(globalThis);
  let time = 0;
  globalThis.frameLength = 50;
  globalThis.stageFrames = 0;
  globalThis.requestAnimationFrame = callback => nextFrame(
    !new Error().stack.includes('boarding-scene') ? callback : () => {
      stageFrames++;
      callback(time += frameLength);
    });
  const contexts = new Set();
  const getContext = HTMLCanvasElement.prototype.getContext;
  HTMLCanvasElement.prototype.getContext = function (kind, ...options) {
    const context = getContext.call(this, kind, ...options);
    if (kind === 'webgl2' && context) contexts.add(context);
    return context;
  };
  globalThis.held = () => [...contexts].filter(context => !context.isContextLost()).length;`;

test.use({viewport: {width: 320, height: 568}, deviceScaleFactor: 1});

test.beforeEach(async ({page}) => {
  test.slow(); // the processor draws
  // It has to wrap requestAnimationFrame and getContext before the page uses them. It runs again
  // on each load, so frames and contexts are then counted from nothing.
  await page.addInitScript({content: STRONG});
  await page.route('**/shared/maps/mobility-renderer.js*', route => route.abort()); // the city has its own journeys
});

const stageOf = (page: Page) => page.locator('#boarding-stage');
/**
 * Counts only the frames that were asked for from a script with boarding-scene in its call stack;
 * those of the rest of the page are left out.
 */
const frames = (page: Page) => page.evaluate<number>('stageFrames');

/**
 * At rest means that a whole second passes without a frame of the scene. A second with frames is
 * not a failure yet: the block is tried again.
 */
async function comesToRest(page: Page): Promise<void> {
  await expect(async () => {
    const before = await frames(page);
    await page.waitForTimeout(1000);
    expect(await frames(page)).toBe(before);
  }).toPass();
}

test('the taxi opens its door and rests; whatever ends the window midway leaves nothing of it behind', async ({
  page,
  control,
  phone,
  signIn,
  consoleProblems,
}) => {
  await signIn(page);
  const boarding = page.getByRole('region', {name: 'Колата пристигна'});
  const wait = () => control.order({phone, status: 'waiting', hold: true}).id;
  const ready = () => expect(stageOf(page)).toHaveAttribute('data-ready', 'true');
  // Taking the canvas out of the page is not enough, since its context could live on. The count
  // covers all WebGL2 contexts of the page, which works because the map's renderer is blocked.
  const gone = async () => {
    await expect(stageOf(page).locator('canvas')).toHaveCount(0);
    await expect.poll(() => page.evaluate('held()')).toBe(0);
  };

  let id = wait();
  await page.goto('/');
  await ready();
  // Leaves the window after the movement is over; the next ending comes during it.
  await comesToRest(page);
  await boarding.getByRole('button', {name: 'Карта', exact: true}).click();
  await gone();

  await page.getByRole('button', {name: 'Качване', exact: true}).click();
  await ready(); // the door is opening
  control.ride({id, status: 'cancelled'});
  await expect(page.locator('#s-home')).toBeVisible();
  await gone();

  // Here readiness is not awaited on purpose: the cancellation must meet a scene that is still
  // loading.
  id = wait();
  await expect(stageOf(page).locator('canvas')).toBeVisible(); // the street is still being built
  control.ride({id, status: 'cancelled'});
  await gone();

  id = wait();
  await ready();
  control.ride({id, status: 'in_progress', hold: true});
  await expect(page.locator('#boarding-experience')).toHaveAttribute('data-phase', 'departing');
  // Overriding the property fires nothing by itself, so the event is sent by hand.
  await page.evaluate(() => {
    Object.defineProperty(document, 'hidden', {configurable: true, get: () => true});
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await gone();
  await expect(page.locator('#boarding-experience')).toBeHidden();

  // The overridden hidden belongs to the old document; the reload brings back the real one.
  await page.reload();
  id = wait();
  await ready();
  await page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('#boarding-stage canvas');
    // Asking a canvas for the same kind of context again returns the one it has, so this loses the
    // context of the scene itself.
    canvas?.getContext('webgl2')?.getExtension('WEBGL_lose_context')?.loseContext();
  });
  await gone();
  // Unlike the other endings, a lost context closes only the stage: the window stays and the still
  // picture takes over.
  await expect(boarding).toBeVisible();
  await expect(page.locator('#boarding-fallback')).toHaveCSS('opacity', '1');
  // The blocked renderer is bound to leave errors of its own in the console.
  expect(consoleProblems.filter(problem => !/mobility-renderer|ERR_FAILED/.test(problem))).toEqual([]);
});

declare global {
  // Keeps the mounted scene within reach of later evaluate calls, which share only the globals of
  // the page.
  var scene: {api: ReturnType<typeof BoardingScene.mountBoardingScene>; picture: HTMLElement; stage: HTMLElement};
}

for (const car of ['passenger-hyundai', 'passenger-toyota-corolla']) {
  test(`the living ${car} stands where its picture was, and its first frame finds everything ready`, async ({page}) => {
    // An address of the service itself, so the models and the scene's script load from the same
    // origin, but with none of the app around them. The inner div is the stage and fills the page;
    // the picture takes the top 320 × 200.
    await page.route('**/street', route =>
      route.fulfill({
        contentType: 'text/html',
        body: `<meta name="viewport" content="width=device-width"><style>canvas { width: 100%; height: 100% }</style>
          <body style="margin: 0; background: #000"><div>
          <div style="position: absolute; inset: 0"></div><img style="width: 320px; height: 200px; object-fit: contain">`,
      }),
    );
    await page.goto('/street');
    const programs = await page.evaluate(async name => {
      Object.assign(globalThis, {frameLength: 0}); // stands still at its very first moment
      const [stage, picture] = [document.querySelector('div > div'), document.querySelector('img')];
      if (!(stage instanceof HTMLElement) || !picture) throw new Error('The street is not there.');
      picture.src = `/models/${name}-preview.png`;
      await picture.decode();
      const {mountBoardingScene}: typeof BoardingScene = await import('/shared/maps/boarding-scene.js' as string);
      // The scene reports through callbacks; the promise turns them into one wait that also fails
      // when the scene does.
      await new Promise<void>((onReady, onFailure) => {
        const api = mountBoardingScene(stage, {
          modelUrl: `/models/${name}-boarding.glb`,
          presentationFrame: () => ({x: 160, y: 300, width: 280, height: 200}),
          onReady,
          onFailure,
        });
        api.setPhase('boarding');
        Object.assign(globalThis, {scene: {api, picture, stage}});
      });
      // debugPrograms is not part of the declared type, hence the way through unknown.
      return (scene.api as unknown as {debugPrograms(): {firstFrame: string[]}}).debugPrograms().firstFrame;
    }, car);
    expect(programs).toEqual([]);

    // Opacity hides one of the two without touching the layout, so both keep their places between
    // the screenshots.
    const only = async (shown: 'picture' | 'stage') => {
      await page.evaluate(name => {
        for (const one of ['picture', 'stage'] as const) scene[one].style.opacity = one === name ? '1' : '0';
      }, shown);
      return paintedBox(await page.screenshot());
    };
    const compare = async () => {
      const [picture, stage] = [await only('picture'), await only('stage')];
      // Makes sure that the picture was found at all: without a green pixel the width would be
      // −Infinity.
      expect(picture.right - picture.left).toBeGreaterThan(100);
      for (const side of ['left', 'right', 'top', 'bottom'] as const) {
        // Two pixels of the screen at most, as the scale factor is 1.
        expect(Math.abs(stage[side] - picture[side]), side).toBeLessThanOrEqual(2);
      }
    };
    await compare();

    // the phone is turned before the car has moved
    await page.evaluate(() => Object.assign(scene.picture.style, {position: 'absolute', left: '200px', top: '60px'}));
    // The picture has been moved to where the car belongs on the turned screen. The stage follows
    // the new size in its own time, so the comparison is repeated until it holds.
    await page.setViewportSize({width: 568, height: 320});
    await expect(compare).toPass({timeout: 60_000});
  });
}

/** Pixels of the car's green paint, from the first to the last. */
async function paintedBox(screenshot: Buffer) {
  // Without alpha there are exactly three bytes to a pixel, which the index below depends on.
  const {data, info} = await sharp(screenshot).removeAlpha().raw().toBuffer({resolveWithObject: true});
  // Turned inside out, so the first green pixel sets all four sides.
  const box = {left: Infinity, right: -Infinity, top: Infinity, bottom: -Infinity};
  for (let pixel = 0; pixel < info.width * info.height; pixel++) {
    const [red = 0, green = 0, blue = 0] = data.subarray(3 * pixel, 3 * pixel + 3);
    // Bright enough, and clearly greener than red and blue: (40, 100, 30) counts, while a grey of
    // (100, 100, 100) does not.
    if (green < 70 || green - red < 18 || green - blue < 45) continue;
    // Pixels run row by row: in a picture 320 wide, number 325 is x 5, y 1.
    const [x, y] = [pixel % info.width, Math.floor(pixel / info.width)];
    box.left = Math.min(box.left, x);
    box.right = Math.max(box.right, x);
    box.top = Math.min(box.top, y);
    box.bottom = Math.max(box.bottom, y);
  }
  return box;
}
