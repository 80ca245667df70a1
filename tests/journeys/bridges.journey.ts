/*
 * Checks how a ride's map treats a bridge: the car is lifted and the route stays visible, and a
 * still map costs no drawing. Both tests open the bench, which puts bench into the page, and then
 * the same scene over the bridge, kept in the global ride for later calls. The first also counts
 * the graphics calls of the route's layer while the car moves; the second takes the file of
 * bridges away and expects the car on the ground. Colours are counted in screenshots, so the map
 * must be still first.
 */
import type {Page} from '@playwright/test';
import type {LatLngPair} from '../../passenger/active/types.ts';
import {openBench} from './map-bench.ts';
import {expect, test} from './service.ts';

// Small, because the graphics are computed in software here.
test.use({viewport: {width: 300, height: 420}, deviceScaleFactor: 1});
test.setTimeout(120_000);

/** The boulevard from the south over the river's long bridge, and a place in the middle of the bridge. */
const OVER: LatLngPair[] = [
  [42.1512, 24.7538],
  [42.1526, 24.7539],
  [42.1558, 24.7538],
];
/**
 * On the stretch between the last two points of the route, heading north.
 */
const MIDDLE = {lat: 42.1538, lng: 24.7539, heading: 0};

/** A ride's map by night, close over the bridge, whose car drives there. */
async function openOverBridge(page: Page): Promise<void> {
  await page.evaluate(
    async ([route, car]) => {
      // This runs in the page, so the route and the car arrive as arguments; constants of the test
      // cannot be reached from here.
      const scene = bench.open({displayMode: '3d', theme: 'dark', mode: 'navigation', zoom: 18, center: route[1]});
      Object.assign(globalThis, {ride: scene});
      await bench.still(scene);
      scene.setRoute(route);
      scene.setPose({...car, ts: Date.now()}, true);
      // The map takes longitude first, while the route and the pose put latitude first.
      scene.getMap()?.jumpTo({center: [car.lng, car.lat], zoom: 18, pitch: 50, bearing: 30});
    },
    [OVER, MIDDLE] as const,
  );
}

declare global {
  var ride: ReturnType<typeof bench.open>;
}

/**
 * Undefined as long as the car has no pose, so callers poll for it.
 */
const altitude = (page: Page) => page.evaluate(() => ride.car.vehiclePose()?.altitude);

/** Pixels in the route's night colour. */
async function routePixels(page: Page): Promise<number> {
  // A screenshot shows what has really been painted. It goes back into the page as base64 because
  // the browser can decode it there.
  const picture = (await page.screenshot()).toString('base64');
  return page.evaluate(async data => {
    const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${data}`)).blob());
    const canvas = new OffscreenCanvas(image.width, image.height);
    const context = canvas.getContext('2d');
    context?.drawImage(image, 0, 0);
    const pixels = context?.getImageData(0, 0, image.width, image.height).data ?? [];
    let count = 0;
    for (let i = 0; i < pixels.length; i += 4) {
      const [red = 0, green = 0, blue = 0] = [pixels[i], pixels[i + 1], pixels[i + 2]];
      // The differences of the three channels are added up: (150, 230, 165) is 10 + 4 + 4 = 18
      // away from the colour and counts.
      if (Math.abs(red - 0x8c) + Math.abs(green - 0xea) + Math.abs(blue - 0xa1) < 30) count++;
    }
    return count;
  }, picture);
}

test('a bridge carries the route and its car, and then nothing is drawn', async ({page, consoleProblems}) => {
  await openBench(page, consoleProblems);
  await openOverBridge(page);
  // The height comes from the file of bridges; without it the other test finds 0.
  await expect.poll(() => altitude(page), {timeout: 60_000}).toBe(5);
  await page.evaluate(() => bench.still(ride));
  expect(await routePixels(page)).toBeGreaterThan(300);

  const cost = await page.evaluate(async car => {
    const {routeMotion} = ride.layers;
    const map = ride.getMap();
    if (!routeMotion || !map) return null;
    const cost = {frames: 0, idle: 0, uploads: 0, draws: 0};
    const {render} = routeMotion;
    const {prototype} = WebGL2RenderingContext;
    const {bufferData, drawArrays} = prototype;
    // True only while the route's layer renders. All layers share one context, so this flag keeps
    // the calls of the others out of the count.
    let own = false;
    // Changed on the prototype, the method is also caught on the context that the map already has.
    prototype.bufferData = function (this: WebGL2RenderingContext, ...values: unknown[]) {
      if (own) cost.uploads++;
      return Reflect.apply(bufferData, this, values);
    };
    prototype.drawArrays = function (...values) {
      if (own) cost.draws++;
      return drawArrays.apply(this, values);
    };
    routeMotion.render = (...values) => {
      own = true;
      cost.frames++;
      render.apply(routeMotion, values);
      own = false;
    };
    // Five positions, each a second later and about 2.2 m further north (0.00002°). Each waits for
    // a render before the next, so they cannot all fall into one frame.
    for (let fix = 1; fix <= 5; fix++) {
      ride.setPose({...car, lat: car.lat + fix * 0.00002, ts: Date.now() + fix * 1000}, true);
      await new Promise(resolve => map.once('render', resolve));
    }
    await bench.still(ride);
    const drawn = cost.frames;
    await new Promise(resolve => setTimeout(resolve, 1000));
    // Frames drawn in a full second after the map came to rest.
    cost.idle = cost.frames - drawn;
    // Later drawing must not go through the counters, so the original methods are put back.
    Object.assign(prototype, {bufferData, drawArrays});
    return cost;
  }, MIDDLE);
  // Exactly one draw call for each frame, and no new buffers while the car moves. A missing layer
  // or map gives null and fails here as well.
  expect(cost).toEqual({frames: expect.any(Number), idle: 0, uploads: 0, draws: cost?.frames});
  expect(cost?.frames).toBeGreaterThan(4);
  expect(consoleProblems).toEqual([]);
});

test('without the file of bridges the route lies on the ground, and the bridge is still there', async ({
  page,
  control,
}) => {
  // Set before the bench opens, so that the file is already refused when it is first asked for.
  control.fault({path: '/map-tiles/*/road-structures.geojson', kind: 'refuse', status: 503});
  await openBench(page);
  await openOverBridge(page);
  // An altitude of 0 proves nothing while the bridges are still loading. The layer reports itself
  // prepared even after the refusal, and only then is the height read.
  await expect.poll(() => page.evaluate(() => ride.layers.bridgeRoads?.isPrepared?.()), {timeout: 60_000}).toBe(true);
  await page.evaluate(() => bench.still(ride));
  expect(await altitude(page)).toBe(0);
  expect(await routePixels(page)).toBeGreaterThan(300);
  // These are features of the map's own road layers, so the bridge is drawn without the refused
  // file.
  const bridges = await page.evaluate(
    () => ride.getMap()?.queryRenderedFeatures({layers: ['roads-bridge', 'roads-detail-bridge']}).length,
  );
  expect(bridges).toBeGreaterThan(0);
});
