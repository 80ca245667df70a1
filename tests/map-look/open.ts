/*
 * Serves a bare page with a map from a small local server and opens it in a browser. The page's
 * module is bundled in memory, the worker and fonts come from the installed packages, and any
 * other path is put to the generated city. The caller gets the page, the city and a `close` that
 * ends both browser and server; without it the process would live on.
 */
import {readFileSync} from 'node:fs';
import {createServer} from 'node:http';
import {join} from 'node:path';
import {chromium} from '@playwright/test';
import {build} from 'esbuild';
import {findChromium} from '../../build/chromium.ts';
import {ROOT} from '../../build/page-scripts.ts';
import {createCity} from '../../local-service/city/city.ts';

/**
 * The empty icon keeps the browser from asking for one, and the full height gives the map room to
 * draw in.
 */
const PAGE = `<!doctype html><meta charset="utf-8"><link rel="icon" href="data:,">
<style>html,body,#map{margin:0;height:100%}</style><div id="map"></div><script type="module" src="/page.js"></script>`;

const packaged = (path: string) => readFileSync(join(ROOT, 'node_modules', path));

/**
 * A browser page with nothing but a map renderer over the generated city, for looking at a part of the map engine
 * alone. `script` is the page's own module; what goes wrong on the page is printed.
 */
export async function openMapPage(script = 'tests/map-look/page.ts', viewport = {width: 780, height: 844}) {
  const city = createCity();
  // Nothing is written to disk; the server hands out the bundle from memory.
  const bundle = await build({
    entryPoints: [join(ROOT, script)],
    bundle: true,
    format: 'esm',
    write: false,
    outdir: 'out',
  });

  const server = createServer(async (request, response) => {
    const path = decodeURIComponent((request.url ?? '').split('?')[0] ?? '');
    const send = (type: string, body: Uint8Array | string) => response.setHeader('Content-Type', type).end(body);
    if (path === '/') return send('text/html', PAGE);
    if (path === '/page.js') return send('text/javascript', bundle.outputFiles[0]?.contents ?? '');
    if (path === '/map-worker.js') return send('text/javascript', packaged('maplibre-gl/dist/maplibre-gl-worker.mjs'));
    // Only a plain file name of this font family matches, without any further folder in it.
    const font = /^\/shared\/fonts\/(manrope-[\w-]+\.woff2)$/.exec(path)?.[1];
    if (font) return send('font/woff2', packaged(`@fontsource-variable/manrope/files/${font}`));
    const file = await city.mapFile(path);
    if (file) return send(file.type, file.body);
    response.writeHead(404).end();
  });
  // Port 0 lets the system choose a free one, so several runs can stand side by side. The real
  // number is read afterwards.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const address = server.address();

  // The graphics are computed in software, so a machine without a graphics card can draw the map
  // too.
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--use-angle=swiftshader', '--enable-unsafe-swiftshader', '--ignore-gpu-blocklist'],
  });
  const page = await browser.newPage({viewport});
  page.on('console', message => ['error', 'warning'].includes(message.type()) && console.log(message.text()));
  page.on('pageerror', error => console.log(error.message));
  await page.goto(`http://127.0.0.1:${typeof address === 'object' ? address?.port : 0}/`);

  const close = async () => {
    await browser.close();
    server.close();
  };
  return {page, city, close};
}
