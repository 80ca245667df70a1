/*
 * Measures what the map's ground layer asks of WebGL while the map is dragged, released and left
 * alone. The bench opens a 3D city and lets it settle; only then are the drawing calls wrapped, so
 * the cost of the first preparation stays out of the numbers. Dragging must upload nothing,
 * releasing brings new uploads, and a map at rest draws no more frames.
 */
import type {Page} from '@playwright/test';
import {openBench} from './map-bench.ts';
import {expect, test} from './service.ts';

// Small, because the graphics are computed in software here.
test.use({viewport: {width: 300, height: 300}, deviceScaleFactor: 1});
test.setTimeout(120_000);

declare global {
  var city: ReturnType<typeof bench.open>;
}

/** What the ground asks of the graphics from now on. */
async function watchGround(page: Page) {
  await page.evaluate(() => {
    const ground = city.layers.worldMaterials;
    const {prototype} = WebGL2RenderingContext;
    const cost = {frames: 0, uploads: 0, kerbs: 0, errors: 0};
    Object.assign(globalThis, {cost});
    if (!ground) return;
    const {render} = ground;
    const {bufferData, drawArraysInstanced} = prototype;
    // True only while the ground's own render runs, so the buffers and draws of other layers are
    // not counted.
    let own = false;
    prototype.bufferData = function (this: WebGL2RenderingContext, ...values: unknown[]) {
      if (own) cost.uploads++;
      return Reflect.apply(bufferData, this, values);
    };
    prototype.drawArraysInstanced = function (...values) {
      if (own) cost.kerbs++;
      return drawArraysInstanced.apply(this, values);
    };
    // Passes the original layer as `this` and lowers the flag before the error check, so the check
    // itself adds nothing to the counts.
    ground.render = (gl, args) => {
      own = true;
      cost.frames++;
      render.call(ground, gl, args);
      own = false;
      if (gl.getError()) cost.errors++;
    };
  });
  // Returns a copy of the counters, so a reading taken earlier keeps its numbers for comparison.
  return () => page.evaluate(() => ({...(globalThis as unknown as {cost: Record<string, number>}).cost}));
}

test('streets near by have kerbs; a hand moves the map without new ground, and then nothing is drawn', async ({
  page,
  consoleProblems,
}) => {
  await openBench(page, consoleProblems);
  await page.evaluate(async () => {
    const center: [number, number] = [42.1419, 24.7496];
    Object.assign(globalThis, {
      city: bench.open({displayMode: '3d', theme: 'light', mode: 'explore', zoom: 18, center}),
    });
    await bench.still(city);
    // The bench takes latitude first and the map longitude first, hence the swap.
    city.getMap()?.jumpTo({center: [center[1], center[0]], zoom: 18, pitch: 40});
  });
  const isPrepared = () => page.evaluate(() => city.layers.worldMaterials?.isPrepared?.());
  await expect.poll(isPrepared, {timeout: 60_000}).toBe(true);
  await page.evaluate(() => bench.still(city));

  const cost = await watchGround(page);
  await page.mouse.move(200, 150);
  await page.mouse.down();
  await page.mouse.move(100, 150, {steps: 8});
  await expect.poll(async () => (await cost())['frames'], {timeout: 30_000}).toBeGreaterThan(1);
  const moving = await cost();
  // Each sample of a kerb is settled first and then drawn: several passes over streets and walkways.
  expect(moving).toMatchObject({uploads: 0, errors: 0});
  // An average over the frames drawn: 5 frames need at least 40 instanced draws.
  expect((moving['kerbs'] ?? 0) / (moving['frames'] ?? 0)).toBeGreaterThanOrEqual(8);

  await page.mouse.up();
  await expect.poll(async () => (await cost())['uploads'], {timeout: 30_000}).toBeGreaterThan(0);
  await page.evaluate(() => bench.still(city));
  const still = await cost();
  await page.waitForTimeout(1000);
  // Equal counters a second later mean that not one more frame of the ground was rendered.
  expect(await cost()).toEqual(still);
  expect(consoleProblems).toEqual([]);
});
