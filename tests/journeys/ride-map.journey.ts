/*
 * Drives the ride screen's map in a real page and reads the results from the scene object the page
 * keeps in `activeScene`. Each journey signs in, places an order through `control` and then polls
 * the car's screen position, because the map draws at its own pace. Panning, loss of the WebGL
 * context and idle drawing are each set off on purpose and judged by that position, the map's
 * centre or its count of rendered frames.
 */
import type {Page} from '@playwright/test';
import type {RideSceneProxy} from '../../passenger/active/types.ts';
import {putFinger} from './finger.ts';
import {expect, test} from './service.ts';

type RidePage = typeof globalThis & {activeScene: RideSceneProxy | null};

/** Where the ride's map draws the car; null while it shows none. */
const carAt = (page: Page) =>
  page.evaluate(() => {
    // Runs inside the page, so only plain data can come back. A missing scene and a scene without
    // a car both end as null, which lets the callers poll one value from the first moment of
    // loading.
    const point = (globalThis as unknown as RidePage).activeScene?.vehicleScreenPoint();
    return point ? {x: Math.round(point.x), y: Math.round(point.y)} : null;
  });

/** Until then the booking map is seen in its place. */
const rideMapShown = (page: Page) =>
  expect(page.locator('#s-active.visible:not([data-map-handoff])')).toBeAttached({timeout: 60_000});

/** How far the car stands beside the middle of the screen, px. */
const besideMiddle = async (page: Page) => Math.abs(((await carAt(page))?.x ?? Number.POSITIVE_INFINITY) - 195);

// Half of a 390 px wide screen is 195, so a car drawn at x = 203 stands 8 px beside the middle and
// passes the limit of 10. A car that is not drawn counts as infinitely far and cannot pass for a
// centred one.
test('the map stays with the car until a finger takes it, and a tap brings it back', async ({
  page,
  control,
  phone,
  signIn,
  consoleProblems,
}) => {
  test.slow(); // the processor draws the city
  await signIn(page);
  control.order({phone, status: 'in_progress', hold: true, progress: 0.1});
  await page.goto('/');
  const view = page.locator('#active-view-toggle');
  await expect(view).toHaveAccessibleName('Покажи целия маршрут');
  await rideMapShown(page);
  await expect.poll(() => besideMiddle(page)).toBeLessThan(10);

  const finger = await putFinger(page);
  await finger.down({x: 200, y: 250});
  await finger.move(130);
  await finger.up();
  await expect(view).not.toHaveAccessibleName('Покажи целия маршрут');
  // The centre is read after the finger has left and before the car speeds up. The car must then
  // drift more than 20 px from the middle while this centre stays equal, which shows that the car
  // moved and the map did not.
  const left = await page.evaluate(() => (globalThis as unknown as RidePage).activeScene?.getCenter());
  control.speed({speed: 4});
  await expect.poll(() => besideMiddle(page)).toBeGreaterThan(20);
  expect(await page.evaluate(() => (globalThis as unknown as RidePage).activeScene?.getCenter())).toEqual(left);

  await view.click();
  await expect.poll(() => besideMiddle(page)).toBeLessThan(10);
  expect(consoleProblems).toEqual([]);
});

test('a map that loses its graphics comes back by itself, with the car on it', async ({
  page,
  control,
  phone,
  signIn,
  consoleProblems,
}) => {
  test.slow();
  await signIn(page);
  control.order({phone, status: 'in_progress', hold: true, progress: 0.1});
  await page.goto('/');
  await rideMapShown(page);
  await expect.poll(() => carAt(page)).not.toBeNull();
  // The extension object is fetched before the loss and kept as a handle, since a lost context no
  // longer hands out extensions and the same object is needed to restore it.
  const graphics = await page.evaluateHandle(() => {
    const map = (globalThis as unknown as RidePage).activeScene?.getMap();
    return map?.getCanvas().getContext('webgl2')?.getExtension('WEBGL_lose_context');
  });
  await graphics.evaluate(context => context?.loseContext());
  const interrupted = page.getByText('Графичният режим е прекъснат').first();
  // Seeing the notice first proves that the page has noticed the loss; restoring sooner could let
  // the journey pass without an interruption.
  await expect(interrupted).toBeVisible({timeout: 60_000});
  await graphics.evaluate(context => context?.restoreContext());
  await expect.poll(() => carAt(page), {timeout: 60_000}).not.toBeNull();
  await expect(interrupted).toBeHidden({timeout: 60_000});
  expect(consoleProblems).toEqual([]);
});

test('a waiting car on a still map draws nothing, though it goes on reporting where it stands', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  test.slow();
  await signIn(page);
  control.order({phone, status: 'waiting', hold: true});
  await page.goto('/');
  await page.getByRole('button', {name: 'Карта', exact: true}).click();
  await expect.poll(() => carAt(page)).not.toBeNull();
  // Counts the frames of one 4.5 second window. Each poll adds its own listener with its own
  // counter, so windows do not mix. Frames drawn while the map is still settling only fail that
  // window, and the poll tries another. Without a map the answer is -1, which cannot be mistaken
  // for a still map's 0.
  const drawnBetweenFixes = () =>
    page.evaluate(async () => {
      const map = (globalThis as unknown as RidePage).activeScene?.getMap();
      let frames = 0;
      map?.on('render', () => frames++);
      await new Promise(resolve => setTimeout(resolve, 4500)); // two fixes at least
      return map ? frames : -1;
    });
  await expect.poll(drawnBetweenFixes, {timeout: 60_000}).toBe(0);
});
