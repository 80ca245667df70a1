/*
 * Measures how much the atmosphere layer darkens a white canvas, in a real WebGL2 context but
 * without a map. The layer is bundled into a global of the page, given a small object that answers
 * like a map and a hand-made matrix, and rendered once for each set of options. Single pixels are
 * then read back as darkness, 0 for white, and compared with fixed values for the night grade by
 * height, for the corners and for the haze by distance.
 */
import {expect, test} from '@playwright/test';
import {build} from 'esbuild';
import type * as Atmosphere from '../../passenger/active/atmosphere/atmosphere.ts';

declare global {
  var atmosphere: typeof Atmosphere;
}

/** How dark the air makes places of a white picture; x and y as in clip space. */
test('the night darkens towards the horizon and the edges, and haze grows with the distance of the ground', async ({
  page,
}) => {
  // The iife format with a global name turns the module into a plain script whose exports can be
  // reached as atmosphere inside the page.
  const bundle = await build({
    entryPoints: ['passenger/active/atmosphere/atmosphere.ts'],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'atmosphere',
  });
  await page.addScriptTag({content: bundle.outputFiles[0]?.text ?? ''});
  const air = await page.evaluate(() => {
    const size = 400;
    const gl = Object.assign(document.createElement('canvas'), {width: size, height: size}).getContext('webgl2');
    if (!gl) throw new Error('No graphics');
    // The length of the parallel at this latitude in metres, about 29.7 million.
    const world = 40_075_016.686 * Math.cos((42.14 * Math.PI) / 180);
    const map = {
      getCanvas: () => gl.canvas,
      getCenter: () => ({lng: 0, lat: 42.14}),
      getPadding: () => ({top: 0, bottom: 0}),
      getPitch: () => 48,
      getPixelRatio: () => 1,
      getZoom: () => 18,
    };
    // Straight from above: the edges of the picture lie 2 km from its middle.
    const phi = (42.14 * Math.PI) / 180;
    // The latitude in Web Mercator, where 0 is the northern edge and 1 the southern; here about
    // 0.371.
    const middle = (1 - Math.log(Math.tan(phi) + 1 / Math.cos(phi)) / Math.PI) / 2;
    // One unit of clip space is 2000 m, so the whole world is about 14,858 units wide.
    const scale = world / 2000;
    // Column by column, as WebGL takes it. Longitude 0 is 0.5 in Mercator, and scale × 0.5 − scale
    // / 2 puts it at 0; y is turned round because Mercator grows to the south. The last 1 leaves
    // out perspective.
    const mainMatrix = [scale, 0, 0, 0, 0, -scale, 0, 0, 0, 0, scale, 0, -scale / 2, scale * middle, 0, 1];

    const look = (options: Parameters<typeof atmosphere.atmosphereLayer>[1], places: [x: number, y: number][]) => {
      const failures: unknown[] = [];
      const layer = atmosphere.atmosphereLayer(failure => failures.push(String(failure)), options);
      layer.onAdd(map as never, gl);
      // On white, whatever the layer takes away can be read directly from the red channel.
      gl.clearColor(1, 1, 1, 1);
      gl.clear(gl.COLOR_BUFFER_BIT);
      layer.render(gl, {defaultProjectionData: {mainMatrix}} as never);
      const pixel = new Uint8Array(4);
      const read = ([x, y]: [number, number]) => {
        // From −1…1 to pixels: 0 becomes 200, and 1 would become 400, one past the last pixel, so
        // it is held at 399.
        const at = (value: number) => Math.min(size - 1, Math.round(((value + 1) / 2) * size));
        // Read in the same task as the drawing, since the browser may empty the canvas afterwards.
        // Rows count from the bottom, so y = 1 is the top, as in clip space.
        gl.readPixels(at(x), at(y), 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
        return (255 - (pixel[0] ?? 0)) / 250;
      };
      // Failures take the place of the values, so a broken shader shows its message in the
      // comparison.
      return failures.length ? failures : places.map(read);
    };
    const screenGrade = () => true;
    return {
      rows: look({screenGrade, vignette: () => false}, [
        [0, 0],
        [0, 1],
        [0, -0.5],
        [0, -1],
      ]),
      corners: look({screenGrade}, [
        [-1, 1],
        [1, -1],
      ]),
      haze: look({}, [
        [0, 0],
        [0.05, 0],
        [0, 0.29],
        [0, -0.6],
        [1, 1],
      ]),
    };
  });
  const about = (values: number[]) => values.map(value => expect.closeTo(value, 2));
  expect(air.rows).toEqual(about([0.208, 0.633, 0.132, 0.201]));
  expect(air.corners).toEqual(about([0.684, 0.312]));
  // The places lie 0, 100, 580, 1200 and about 2800 m from the middle. The last two are equal: the
  // haze has stopped growing by then.
  expect(air.haze).toEqual(about([0, 0, 0.06 * 0.97, 0.117, 0.117]));
});
