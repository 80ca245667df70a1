/*
 * Checks the drawn shadows of houses against the geometry that they should follow. The first half
 * runs in the page: it opens the city, waits until the shadows are drawn, collects the houses in
 * view and turns a grid of pixels into map coordinates. The second half runs in Node: it projects
 * the same houses into shadow polygons, takes one screenshot with the shadows and one without, and
 * compares the two at the grid's pixels.
 */
import type {Page} from '@playwright/test';
import type {Position} from 'geojson';
import sharp from 'sharp';
import type {BuildingSource} from '../../passenger/active/buildings/building-parts.ts';
import {buildingShadowGeometry} from '../../passenger/active/shadows/building-shadow-projection.ts';
import {openBench} from './map-bench.ts';
import {expect, test} from './service.ts';

// Small, because the graphics are computed in software here.
const SIDE = 300;
// With a scale factor of 1 the screenshot has one pixel for each CSS pixel, which the index y *
// side + x relies on.
test.use({viewport: {width: SIDE, height: SIDE}, deviceScaleFactor: 1});
test.setTimeout(120_000);

declare global {
  var city: ReturnType<typeof bench.open>;
}

/** Brightness of each pixel, row by row. */
async function picture(page: Page, shadows: 'visible' | 'none'): Promise<Uint8Array> {
  await page.evaluate(async visibility => {
    city.getMap()?.setLayoutProperty('building-shadow-materials', 'visibility', visibility);
    await bench.still(city);
  }, shadows);
  return sharp(await page.screenshot())
    .greyscale()
    .raw()
    .toBuffer();
}

/**
 * Even-odd rule: counts the edges that a ray towards larger x crosses. For i = 0, at(-1) gives the
 * last vertex, so the ring closes by itself. A level edge fails the first condition, so by - ay is
 * never zero in the division. An empty ring contains nothing.
 */
function isInside(ring: Position[] = [], [x = 0, y = 0]: Position): boolean {
  let inside = false;
  ring.forEach(([bx = 0, by = 0], i) => {
    const [ax = 0, ay = 0] = ring.at(i - 1) ?? [];
    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) inside = !inside;
  });
  return inside;
}

test('the ground is darker exactly where houses throw their shadows, and then nothing is drawn', async ({
  page,
  consoleProblems,
}) => {
  await openBench(page, consoleProblems);
  await page.evaluate(async () => {
    globalThis.city = bench.open({displayMode: '3d', theme: 'light', zoom: 18, center: [42.1355, 24.7455]});
    await bench.still(city);
    city.getMap()?.jumpTo({pitch: 0, bearing: 20, zoom: 18});
  });
  const isDrawn = () => {
    const isNative = city.getMap()?.getLayoutProperty('building-shadows', 'visibility') === 'visible';
    return city.layers.buildingShadows?.isPrepared?.() && !isNative && city.look.cityDetailBlend.weight === 1;
  };
  await page.waitForFunction(isDrawn, undefined, {timeout: 90_000});

  const ground = await page.evaluate(async side => {
    await bench.still(city);
    const map = city.getMap();
    const {buildingShadows} = city.layers;
    if (!map || !buildingShadows) throw new Error('No city');
    // Has to come before the layers are hidden, since the query finds rendered features only.
    const houses = map.queryRenderedFeatures({layers: ['buildings-3d']});
    const frames = await new Promise<number>(resolve => {
      let drawn = 0;
      map.on('render', () => drawn++);
      setTimeout(() => resolve(drawn), 500);
    });
    // The houses go, and their shadows stay to be seen whole.
    buildingShadows.refresh = () => {};
    const hidden = /^building(s-3d|-flat|-contact|-materials)$|names$/;
    for (const id of map.getLayersOrder()) if (hidden.test(id)) map.setLayoutProperty(id, 'visibility', 'none');

    const places: {pixel: number; around: [number, number][]}[] = [];
    for (let x = 5; x < side; x += 10) {
      for (let y = 5; y < side; y += 10) {
        // Nine points, up to 6 px to each side of the pixel, show whether a shadow's edge runs
        // close by.
        const around = [-6, 0, 6].flatMap(dx => [-6, 0, 6].map(dy => map.unproject([x + dx, y + dy]).toArray()));
        places.push({pixel: y * side + x, around});
      }
    }
    return {frames, places, houses: houses.map(({properties, geometry}) => ({properties, geometry}))};
  }, SIDE);
  expect(ground.frames).toBe(0);

  const thrown = buildingShadowGeometry(ground.houses as BuildingSource[]).features;
  const [dark, light] = [await picture(page, 'visible'), await picture(page, 'none')];
  const counts = {shadow: 0, sun: 0, wrong: 0};
  for (const {pixel, around} of ground.places) {
    const shaded = around.filter(place => thrown.some(({geometry}) => isInside(geometry.coordinates[0], place))).length;
    // With 4 of 9 points in shadow the pixel is left out; 0 or 9 give a clear expectation.
    if (shaded > 0 && shaded < around.length) continue; // on the soft edge
    const isDarker = (light[pixel] ?? 0) - (dark[pixel] ?? 0) > 8;
    counts[shaded > 0 ? 'shadow' : 'sun']++;
    if (isDarker !== shaded > 0) counts.wrong++;
  }
  // The grid has 30 × 30 = 900 places. Both kinds must be well represented, or a picture without
  // any shadow could pass.
  expect(counts.shadow).toBeGreaterThan(100);
  expect(counts.sun).toBeGreaterThan(100);
  expect(counts.wrong).toBeLessThan(5);
});
