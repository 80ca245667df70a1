import {join} from 'node:path';
import {chromium} from '@playwright/test';
import {build} from 'esbuild';
import {ROOT} from '../../build/page-scripts.ts';
import type {DuskShot} from './dusk.ts';
import type {Shot} from './page.ts';

/** Opens the studio in a browser without a window; CHROMIUM names the program where the usual one is missing. */
export async function openStudio() {
  const {outputFiles} = await build({
    entryPoints: [join(ROOT, 'art/studio/page.ts')],
    bundle: true,
    write: false,
    format: 'iife',
  });
  const browser = await chromium.launch({
    ...(process.env['CHROMIUM'] ? {executablePath: process.env['CHROMIUM']} : {}),
    args: ['--use-angle=swiftshader', '--enable-unsafe-swiftshader'],
  });
  const page = await browser.newPage();
  page.on('pageerror', error => console.error(error));
  await page.addScriptTag({content: outputFiles[0]?.text ?? ''});
  const developed = (picture: string) => Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64');
  return {
    photograph: async (shot: Shot) => developed(await page.evaluate(asked => window.photograph(asked), shot)),
    photographDusk: async (shot: DuskShot) =>
      developed(await page.evaluate(asked => window.photographDusk(asked), shot)),
    /** Light in every direction from the middle of the street, three numbers for each pixel, row by row from the top. */
    surveyStreet: async (width: number, height: number) => {
      const floats = developed(await page.evaluate(([w, h]) => window.surveyStreet(w, h), [width, height] as const));
      return new Float32Array(floats.buffer.slice(floats.byteOffset, floats.byteOffset + floats.length));
    },
    close: () => browser.close(),
  };
}
