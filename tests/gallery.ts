/**
 * Shows every screen and dialog of the page standing still, without its scripts, in the windows and lights that it must
 * look right in. The pictures hold a few screens each, side by side.
 *
 *   npx tsx tests/gallery.ts [folder] [window …] [=screen …]
 */

import {existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync} from 'node:fs';
import {createServer} from 'node:http';
import type {AddressInfo} from 'node:net';
import {tmpdir} from 'node:os';
import {extname, join} from 'node:path';
import {chromium} from '@playwright/test';
import sharp from 'sharp';
import {findChromium} from '../build/chromium.ts';
import {buildClient, OUTPUT} from '../build/client.ts';
import {EXAMPLES} from './gallery-examples.ts';
import {layoutFaults, showExample, withoutScripts} from './still-page.ts';

/**
 * One setting to photograph the page in. Width and height are CSS pixels and go to the browser as
 * its viewport, together with any field that photograph does not take out by name.
 */
interface Window {
  width: number;
  height: number;
  theme: 'dark' | 'light';
  /** The reader's text size; 16 where they left it alone. */
  text?: number;
  english?: boolean;
}

/**
 * The keys are the window names the command line accepts, and they begin the names of the picture
 * files.
 */
const WINDOWS: Record<string, Window> = {
  night: {width: 390, height: 844, theme: 'dark'},
  day: {width: 390, height: 844, theme: 'light'},
  small: {width: 320, height: 640, theme: 'dark'},
  large: {width: 430, height: 932, theme: 'light'},
  tablet: {width: 800, height: 1100, theme: 'light'},
  landscape: {width: 844, height: 390, theme: 'light'},
  desktop: {width: 1440, height: 900, theme: 'dark'},
  text: {width: 390, height: 844, theme: 'light', text: 32},
  'text-small': {width: 320, height: 640, theme: 'dark', text: 32},
  'text-landscape': {width: 667, height: 375, theme: 'light', text: 32},
  'text-english': {width: 390, height: 844, theme: 'dark', text: 32, english: true},
  'text-english-small': {width: 320, height: 640, theme: 'light', text: 32, english: true},
  'text-english-landscape': {width: 667, height: 375, theme: 'dark', text: 32, english: true},
  english: {width: 390, height: 844, theme: 'dark', english: true},
  'english-small': {width: 320, height: 640, theme: 'light', english: true},
};

/**
 * Files with other endings are served as application/octet-stream.
 */
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/**
 * The first argument is taken as the folder whatever it says, so windows and screens can be chosen
 * only after one: "out night =home" writes to out, while "night" alone makes a folder of that name
 * and photographs all windows.
 */
const [folder = join(tmpdir(), 'gallery'), ...chosen] = process.argv.slice(2);
/**
 * Unknown names drop out without a message, and if none is left all windows are taken.
 */
const windows = chosen.filter(name => name in WINDOWS);
const screens = chosen.filter(name => name.startsWith('=')).map(name => name.slice(1));

// The server reads from the output folder, so the build has to be finished before the first
// request.
await buildClient();
/**
 * Only the path of the request counts, so a query after a file name does not keep the file from
 * being found.
 */
const server = createServer((request, response) => {
  const path = new URL(request.url ?? '/', 'http://gallery').pathname;
  const file = join(OUTPUT, path === '/' ? 'index.html' : path);
  if (!existsSync(file)) return void response.writeHead(404).end();
  response.writeHead(200, {'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream'}).end(readFileSync(file));
}).listen(0, '127.0.0.1');
// Port 0 lets the system pick a free port, which can be asked for only once the server listens.
await new Promise(resolve => server.once('listening', resolve));
const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

mkdirSync(folder, {recursive: true});
for (const name of windows.length > 0 ? windows : Object.keys(WINDOWS)) await photograph(name);
// An open server would keep the process from ending.
server.close();

/**
 * Photographs the chosen examples in one window, one after the other on a single page, then lays
 * the pictures out on as many sheets as they need. Layout faults are printed as they are found and
 * do not stop the run.
 */
async function photograph(name: string) {
  const {theme, text = 16, english = false, ...viewport} = WINDOWS[name] as Window;
  // The text size is a preference of Chromium, not an option of the launch, so it has to be in the
  // profile before the browser starts. A fresh profile for each window keeps one text size from
  // reaching the next.
  const profile = mkdtempSync(join(tmpdir(), 'gallery-profile-'));
  mkdirSync(join(profile, 'Default'));
  writeFileSync(join(profile, 'Default/Preferences'), JSON.stringify({webkit: {webprefs: {default_font_size: text}}}));
  const browser = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    viewport,
    colorScheme: theme,
    reducedMotion: 'reduce',
  });
  await withoutScripts(browser);

  // Large windows go into the picture at half their size.
  const scale = viewport.width > 1000 ? 0.5 : 1;
  const [width, height] = [viewport.width * scale, viewport.height * scale];
  const pictures: Buffer[] = [];
  const page = await browser.newPage();
  await page.goto(address);
  for (const [screen, example] of Object.entries(EXAMPLES)) {
    if (screens.length > 0 && !screens.includes(screen)) continue;
    await showExample(page, example, {theme, english});
    await page.waitForTimeout(60); // icons come a moment after their markup
    // All pictures of a window get the same size, which the grid below counts on.
    pictures.push(
      await sharp(await page.screenshot())
        .resize(width, height)
        .toBuffer(),
    );
    for (const fault of await layoutFaults(page)) console.log(`${name} · ${screen}: ${fault}`);
  }
  await browser.close();
  // The browser works in this folder, so it is removed only after the browser has closed.
  rmSync(profile, {recursive: true, force: true});

  const gap = 24;
  // As many as fit into about 1740 by 900, but at least one. A 390 × 844 window gives floor(1740 /
  // 414) = 4 columns and floor(900 / 868) = 1 row; a tablet is too tall for 900 and still gets its
  // row.
  const columns = Math.max(1, Math.floor(1740 / (width + gap)));
  const rows = Math.max(1, Math.floor(900 / (height + gap)));
  // Each round takes one sheet, so first is a multiple of the sheet's capacity and the file
  // numbers run 1, 2, 3. With no pictures no file is written.
  for (let first = 0; first < pictures.length; first += columns * rows) {
    const path = join(folder, `${name}-${1 + first / (columns * rows)}.png`);
    // The sheet has its full size even when the last pictures do not fill it. In landscape, with 2
    // columns of 844 × 390, the picture at 3 lies in the second column and row: left 24 + 868 =
    // 892, top 24 + 414 = 438.
    await sharp({
      create: {
        width: columns * (width + gap) + gap,
        height: rows * (height + gap) + gap,
        channels: 3,
        background: theme === 'dark' ? '#55585a' : '#b9b5aa',
      },
    })
      .composite(
        pictures.slice(first, first + columns * rows).map((input, at) => ({
          input,
          left: gap + (at % columns) * (width + gap),
          top: gap + Math.floor(at / columns) * (height + gap),
        })),
      )
      .png()
      .toFile(path);
    console.log(path);
  }
}
