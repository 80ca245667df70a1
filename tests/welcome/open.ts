/*
 * Bundles the welcome tour in memory, serves it from a local server and opens it in Chromium.
 * Requests are answered from the bundle first, then from model and environment files on disk.
 * Frame tracking goes in before the page loads, and the returned `rest` relies on it. The caller
 * ends with `close`, which frees the context and the server.
 */
import {readFileSync} from 'node:fs';
import {createServer} from 'node:http';
import {extname, join} from 'node:path';
import {type Browser, chromium} from '@playwright/test';
import {build} from 'esbuild';
import {BROWSER_ARGUMENTS, findChromium} from '../../build/chromium.ts';
import {ROOT} from '../../build/page-scripts.ts';

const HERE = 'tests/welcome';
const TYPES: Record<string, string> = {
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
};

interface Options {
  viewport?: {width: number; height: number};
  theme?: 'dark' | 'light';
  reducedMotion?: 'reduce' | 'no-preference';
  /** The model that the scene gets for the fleet's car. */
  car?: string;
  browser?: Browser;
}

/**
 * A page with nothing but the welcome tour beside its live car, which the passenger page does without. What goes wrong
 * on it stands in `problems`.
 */
export async function openWelcomePage({
  viewport = {width: 390, height: 700},
  theme = 'dark',
  reducedMotion = 'no-preference',
  car = 'passenger-hyundai-boarding.glb',
  browser,
}: Options = {}) {
  // Nothing is written to disk. Imports under /shared/ stay as URLs, so the scene is an entry of
  // its own that the server can hand out.
  const {outputFiles} = await build({
    absWorkingDir: ROOT,
    entryPoints: [
      {in: 'passenger/welcome-tour/index.ts', out: 'page'},
      {in: `${HERE}/page.css`, out: 'page'},
      {in: 'shared/maps/welcome-scene.ts', out: 'shared/maps/welcome-scene'},
    ],
    bundle: true,
    format: 'esm',
    write: false,
    outdir: 'out',
    external: ['/shared/*', '*.woff2', '*.svg', '*.png', '*.webp'],
  });
  // Keys become request paths: ROOT/out/page.js is stored as /page.js.
  const built = new Map(outputFiles.map(({path, contents}) => [path.slice(join(ROOT, 'out').length), contents]));

  const server = createServer((request, response) => {
    const path = new URL(request.url ?? '/', 'http://page').pathname;
    const served = /^\/(models|environments)\/[\w.-]+$/.test(path);
    // Whichever boarding model the page asks for, it gets the one named by `car`.
    const model = path.endsWith('-boarding.glb') ? `/models/${car}` : path;
    const body =
      path === '/' ? file(`${HERE}/page.html`) : (built.get(path) ?? (served ? file(`passenger${model}`) : null));
    if (!body) return void response.writeHead(404).end();
    response.setHeader(
      'Content-Type',
      path === '/' ? 'text/html' : (TYPES[extname(path)] ?? 'application/octet-stream'),
    );
    response.end(body);
  });
  // Port 0 lets the system pick a free one, so pages opened side by side don't collide.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const address = server.address();

  const own = browser ?? (await chromium.launch({executablePath: findChromium(), args: BROWSER_ARGUMENTS}));
  const context = await own.newContext({viewport, reducedMotion});
  const page = await context.newPage();
  const problems: string[] = [];
  // Both listeners are attached before navigation, so problems during loading are caught too.
  page.on('pageerror', error => problems.push(error.message));
  page.on('console', message => {
    const driver = /GPU stall|swiftshader/i.test(message.text()); // the processor draws, and says that it is slow
    const font = message.location().url.endsWith('.woff2');
    if (['error', 'warning'].includes(message.type()) && !driver && !font) problems.push(message.text());
  });
  await page.addInitScript(chosen => {
    const [ask, cancel] = [window.requestAnimationFrame.bind(window), window.cancelAnimationFrame.bind(window)];
    const awaited = new Set<number>();
    window.awaitedFrames = awaited;
    window.requestAnimationFrame = work => {
      const frame = ask(time => {
        // The work runs before its own frame is dropped. If frame 7 asks for 8, the set goes from
        // {7} to {7, 8} to {8}, and a running animation never looks finished between frames.
        work(time); // asks for the next one where there is more to come
        awaited.delete(frame);
      });
      awaited.add(frame);
      return frame;
    };
    window.cancelAnimationFrame = frame => {
      // A cancelled frame never runs its callback, so it has to leave the set here or `rest` would
      // wait until it times out.
      awaited.delete(frame);
      cancel(frame);
    };
    addEventListener('DOMContentLoaded', () => {
      document.documentElement.dataset['theme'] = chosen;
    });
  }, theme);
  await page.goto(`http://127.0.0.1:${typeof address === 'object' ? address?.port : 0}/`);

  /** The scene has come to rest: it waits for no frame. */
  const rest = () => page.waitForFunction(() => window.awaitedFrames.size === 0, null, {timeout: 120_000, polling: 50});

  const close = async () => {
    await context.close();
    // A browser passed in belongs to the caller and stays open for further pages.
    if (!browser) await own.close();
    server.close();
  };
  return {page, problems, rest, close};
}

const file = (path: string) => readFileSync(join(ROOT, path));

declare global {
  interface Window {
    awaitedFrames: Set<number>;
  }
}
