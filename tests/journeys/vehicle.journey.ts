/*
 * Checks the drawn car by counting pixels of its colour on the map's canvas. The work runs inside
 * the page, where `bench` opens a map scene: the car is put on a street, then left alone for a
 * second while frames are counted, and finally put in the middle of a large house. The three
 * results come back as numbers and are judged outside.
 */
import type {LatLng} from '../../passenger/active/types.ts';
import {openBench} from './map-bench.ts';
import {expect, test} from './service.ts';

// Small, because the graphics are computed in software here.
test.use({viewport: {width: 300, height: 420}, deviceScaleFactor: 1});
test.setTimeout(180_000);

const STREET: LatLng = {lat: 42.1425, lng: 24.75368};

test('the car stands on its street, houses hide it, and while it waits nothing is drawn', async ({
  page,
  consoleProblems,
}) => {
  await openBench(page, consoleProblems);
  const seen = await page.evaluate(async street => {
    const scene = bench.open({
      mode: 'navigation',
      bookingMap: false,
      displayMode: '3d',
      center: [street.lat, street.lng],
      zoom: 19,
    });
    await bench.still(scene);
    const map = scene.getMap();
    if (!map) throw new Error('No map');
    const gl = map.getCanvas().getContext('webgl2');
    let time = 0;

    /** Lime pixels of the picture with a car at this place, seen from above the roofs. */
    async function lime({lat, lng}: {lat: number; lng: number}): Promise<number> {
      const pose = {lat, lng, heading: 90};
      // Each pose is a second later than the one before, so the second place does not arrive with
      // an old time.
      scene.setPose({...pose, ts: ++time * 1000}, true, pose);
      map?.jumpTo({
        center: [lng, lat],
        zoom: 19,
        pitch: 30,
        bearing: 0,
        padding: {top: 0, bottom: 0, left: 0, right: 0},
      });
      while (!scene.model.ready) await new Promise(resolve => setTimeout(resolve, 50));
      await bench.still(scene);
      // Draws at once, so that the pixels are read in the same turn. After the browser has shown a
      // frame, the buffer may already be empty.
      map?.redraw();
      const {width, height} = map?.getCanvas() ?? {width: 0, height: 0};
      const pixels = new Uint8Array(width * height * 4);
      gl?.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels);
      let count = 0;
      for (let i = 0; i < pixels.length; i += 4) {
        const [r = 0, g = 0, b = 0] = pixels.subarray(i, i + 3);
        // Green must clearly lead: (150, 200, 40) counts, since 200 is above 180 and above 72. A
        // grey (200, 200, 200) fails, because 200 is not above 240.
        if (g > 80 && g > 1.2 * r && g > 1.8 * b) count++;
      }
      return count;
    }

    const open = await lime(street);
    let frames = 0;
    const count = () => frames++;
    map.on('render', count);
    await new Promise(resolve => setTimeout(resolve, 1000));
    map.off('render', count);

    const houses = map.queryRenderedFeatures({layers: ['buildings-3d']}).flatMap(({geometry, properties}) => {
      const ring = geometry.type === 'Polygon' ? geometry.coordinates[0] : undefined;
      const [west, east] = [Math.min, Math.max].map(pick => pick(...(ring ?? []).map(([x = 0]) => x)));
      const [south, north] = [Math.min, Math.max].map(pick => pick(...(ring ?? []).map(([, y = 0]) => y)));
      if (west === undefined || east === undefined || south === undefined || north === undefined) return [];
      // Houses up to 6 high get size 0 and sort to the end, since a low one might not hide the
      // car.
      const size = (east - west) * (north - south) * (Number(properties['render_height']) > 6 ? 1 : 0);
      return [{size, lat: (south + north) / 2, lng: (west + east) / 2}];
    });
    const [house] = houses.sort((a, b) => b.size - a.size);
    // Without a house the answer is -1, which fails the comparison with 0 below instead of passing
    // unnoticed.
    return {open, frames, inside: house ? await lime(house) : -1};
  }, STREET);
  expect(seen.open).toBeGreaterThan(150);
  expect(seen).toMatchObject({frames: 0, inside: 0});
  expect(consoleProblems).toEqual([]);
});
