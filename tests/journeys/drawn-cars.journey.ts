/*
 * Opens and closes the 3D car in the welcome guide and in the vehicle finder, and checks that each
 * view gives its WebGL2 context back. A script injected ahead of the page's own wraps getContext
 * and remembers the contexts made, so a test can compare how many were made with how many are
 * still held. The same script sets the device memory the page reads: with 8 the 3D views are
 * drawn, with 2 the posters stay.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';

/** Counts the graphics contexts that are still held; the browser grants a page only a few. */
const WATCH_CONTEXTS = `
  const made = [];
  const make = HTMLCanvasElement.prototype.getContext;
  HTMLCanvasElement.prototype.getContext = function (kind, ...options) {
    const context = make.call(this, kind, ...options);
    if (kind === 'webgl2' && context && !made.includes(context)) made.push(context);
    return context;
  };
  globalThis.graphics = () => ({made: made.length, held: made.filter(context => !context.isContextLost()).length});`;

/**
 * Has to be called before the first goto: an init script takes effect at the next navigation and
 * again at each one after it, so a reload also starts the count of contexts from zero.
 */
const device = (page: Page, memory: number) =>
  page.addInitScript({
    content: `Object.defineProperty(navigator, 'deviceMemory', {value: ${memory}});${WATCH_CONTEXTS}`,
  });
const graphics = (page: Page) => page.evaluate('graphics()');

test('the guide draws its street when asked, and lets go of it with every way out', async ({page, consoleProblems}) => {
  await device(page, 8);
  await page.goto('/');
  const stage = page.locator('#welcome-architectural-stage');
  const explain = page.getByRole('button', {name: 'Как работи'});
  const showCar = async () => {
    await explain.click();
    await page.getByRole('button', {name: 'Кола', exact: true}).click();
    await page.getByRole('button', {name: 'Разгледай таксито в 3D'}).click();
    await expect(stage).toHaveAttribute('data-state', 'ready');
    await expect(page.locator('#welcome-guide-poster')).toBeHidden();
  };

  await showCar();
  await page.getByRole('button', {name: 'Напред'}).click();
  await expect(stage).toHaveAttribute('data-state', 'poster');
  await page.goBack();
  await expect(explain).toBeFocused();
  await showCar();
  await page.goBack();
  await expect(explain).toBeFocused();
  await expect(stage.locator('canvas')).toHaveCount(0);
  // Two openings made two contexts, and both are lost by now. A context whose canvas had merely
  // been removed from the page would still count as held.
  expect(await graphics(page)).toEqual({made: 2, held: 0});

  await page.reload();
  await showCar();
  await page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('#welcome-architectural-stage canvas');
    // Asking a canvas again for the same kind of context returns the one already in use, so this
    // takes the graphics away from the running drawing.
    canvas?.getContext('webgl2')?.getExtension('WEBGL_lose_context')?.loseContext();
  });
  await expect(stage).toHaveAttribute('data-state', 'failed');
  await expect(page.locator('#welcome-guide-poster')).toBeVisible();
  expect(consoleProblems).toEqual([]);
});

test('the finder shows the very car, and after each closing nothing of it is left', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  await page.route('**/shared/maps/{mobility-renderer,boarding-scene}.js*', route => route.abort());
  await device(page, 8);
  await signIn(page);
  const {driver} = control.order({phone, status: 'waiting', hold: true});
  const model = driver?.vehicle?.model === 'Corolla' ? 'passenger-toyota-corolla.glb' : 'passenger-hyundai-ioniq.glb';
  // Starts listening before the page loads, because a request made earlier than the wait would be
  // missed; the result is awaited at the end.
  const itsModel = page.waitForRequest(request => request.url().includes(model));
  await page.goto('/');
  const car = page.locator('#find-vehicle-render');
  for (const round of [1, 2, 3]) {
    await page.getByRole('button', {name: 'Намери таксито'}).click();
    await expect(car).toHaveAttribute('data-ready', 'true');
    await page.getByRole('dialog', {name: 'Намери таксито'}).getByRole('button', {name: 'Затвори'}).click();
    await expect(car.locator('canvas')).toHaveCount(0);
    // The number made follows the rounds, 1, 2, 3, as each opening takes one new context and each
    // closing loses it.
    expect(await graphics(page)).toEqual({made: round, held: 0});
  }
  await itsModel;
});

test('a weak device keeps to the pictures and loads nothing for them', async ({page, control, phone, signIn}) => {
  const loaded: string[] = [];
  // Registered before the first visit, so the list covers the guide, the reload and the finder.
  page.on('request', request => void loaded.push(request.url()));
  await device(page, 2);
  await page.goto('/');
  await page.getByRole('button', {name: 'Как работи'}).click();
  await page.getByRole('button', {name: 'Кола', exact: true}).click();
  await expect(page.locator('#welcome-guide-poster')).toBeVisible();
  await expect(page.getByRole('button', {name: 'Разгледай таксито в 3D'})).toBeHidden();

  await signIn(page);
  control.order({phone, status: 'waiting', hold: true});
  await page.reload();
  await page.getByRole('button', {name: 'Намери таксито'}).click();
  await expect(page.locator('#find-vehicle-poster')).toBeVisible();
  expect(loaded.filter(url => /architectural-guide|vehicle-inspection|boarding-scene/.test(url))).toEqual([]);
});
