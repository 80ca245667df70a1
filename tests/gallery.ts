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
import {chromium, type Page} from '@playwright/test';
import sharp from 'sharp';
import {findChromium} from '../build/chromium.ts';
import {buildClient, OUTPUT} from '../build/client.ts';
import {ENGLISH} from '../passenger/passenger-english/english.ts';
import {createTranslator} from '../passenger/passenger-language/translator.ts';
import {EXAMPLES, type Example} from './gallery-examples.ts';

interface Window {
  width: number;
  height: number;
  theme: 'dark' | 'light';
  /** The reader's text size; 16 where they left it alone. */
  text?: number;
  english?: boolean;
}

const WINDOWS: Record<string, Window> = {
  night: {width: 390, height: 844, theme: 'dark'},
  day: {width: 390, height: 844, theme: 'light'},
  small: {width: 320, height: 640, theme: 'dark'},
  large: {width: 430, height: 932, theme: 'light'},
  tablet: {width: 800, height: 1100, theme: 'light'},
  landscape: {width: 844, height: 390, theme: 'light'},
  desktop: {width: 1440, height: 900, theme: 'dark'},
  text: {width: 390, height: 844, theme: 'light', text: 32},
  english: {width: 390, height: 844, theme: 'dark', english: true},
  'english-small': {width: 320, height: 640, theme: 'light', english: true},
};

const translate = createTranslator(ENGLISH);

const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

const [folder = join(tmpdir(), 'gallery'), ...chosen] = process.argv.slice(2);
const windows = chosen.filter(name => name in WINDOWS);
const screens = chosen.filter(name => name.startsWith('=')).map(name => name.slice(1));

await buildClient();
const server = createServer((request, response) => {
  const path = new URL(request.url ?? '/', 'http://gallery').pathname;
  const file = join(OUTPUT, path === '/' ? 'index.html' : path);
  if (!existsSync(file)) return void response.writeHead(404).end();
  response.writeHead(200, {'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream'}).end(readFileSync(file));
}).listen(0, '127.0.0.1');
await new Promise(resolve => server.once('listening', resolve));
const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

mkdirSync(folder, {recursive: true});
for (const name of windows.length > 0 ? windows : Object.keys(WINDOWS)) await photograph(name);
server.close();

async function photograph(name: string) {
  const {theme, text = 16, english = false, ...viewport} = WINDOWS[name] as Window;
  const profile = mkdtempSync(join(tmpdir(), 'gallery-profile-'));
  mkdirSync(join(profile, 'Default'));
  writeFileSync(join(profile, 'Default/Preferences'), JSON.stringify({webkit: {webprefs: {default_font_size: text}}}));
  const browser = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    viewport,
    colorScheme: theme,
    reducedMotion: 'reduce',
  });
  await browser.route('**/*.js*', route => route.fulfill({contentType: 'text/javascript', body: ''}));

  // The runner of this file wraps named functions, also those that go to the browser.
  await browser.addInitScript('globalThis.__name = value => value');

  // Large windows go into the picture at half their size.
  const scale = viewport.width > 1000 ? 0.5 : 1;
  const [width, height] = [viewport.width * scale, viewport.height * scale];
  const pictures: Buffer[] = [];
  for (const [screen, example] of Object.entries(EXAMPLES)) {
    if (screens.length > 0 && !screens.includes(screen)) continue;
    const page = await browser.newPage();
    await page.goto(address);
    await bringLaterSheets(page);
    await stage(page, example, theme);
    if (english) await speakEnglish(page);
    const wide = await overflowing(page);
    if (wide.length > 0) console.log(`${name} · ${screen}: wider than its place: ${wide.join(', ')}`);
    pictures.push(
      await sharp(await page.screenshot())
        .resize(width, height)
        .toBuffer(),
    );
    await page.close();
  }
  await browser.close();
  rmSync(profile, {recursive: true, force: true});

  const gap = 24;
  const columns = Math.max(1, Math.floor(1740 / (width + gap)));
  const rows = Math.max(1, Math.floor(900 / (height + gap)));
  for (let first = 0; first < pictures.length; first += columns * rows) {
    const path = join(folder, `${name}-${1 + first / (columns * rows)}.png`);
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

/** Without its scripts nobody brings the sheets that the first screen does without. */
async function bringLaterSheets(page: Page) {
  await page.evaluate(() =>
    Promise.all(
      [...document.querySelectorAll<HTMLLinkElement>('link[rel="soon-stylesheet"]')].map(
        link =>
          new Promise(resolve => {
            link.onload = resolve;
            link.rel = 'stylesheet';
          }),
      ),
    ),
  );
}

/** Puts the page into an example's state, as its scripts would. */
async function stage(page: Page, example: Example, theme: string) {
  await page.evaluate(
    ({example, theme}) => {
      const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
      document.documentElement.dataset['theme'] = theme;
      document.querySelector('#passenger-launch')?.remove();
      document.querySelector('#mobility-map-root')?.removeAttribute('data-first-light');
      document.body.insertAdjacentHTML('beforeend', '<div id="toasts"></div>');
      for (const place of all('[data-icon]')) {
        place.innerHTML = `<svg class="icon" aria-hidden="true"><use href="/shared/icons.svg#${place.dataset['icon']}"/></svg>`;
      }
      for (const [selector, markup] of Object.entries(example.fill ?? {})) {
        for (const place of all(selector)) place.innerHTML = markup;
      }
      for (const [selector, attributes] of Object.entries(example.set ?? {})) {
        for (const [name, value] of Object.entries(attributes)) {
          for (const element of all(selector)) {
            if (value === null) element.removeAttribute(name);
            else element.setAttribute(name, value);
          }
        }
      }
      for (const element of all((example.show ?? []).join() || 'none')) element.hidden = false;
      for (const element of all((example.hide ?? []).join() || 'none')) element.hidden = true;
      const screen = document.getElementById(example.screen);
      screen?.classList.add('visible');

      const sheet = screen?.querySelector<HTMLElement>(':scope > .sheet');
      const height = `${sheet?.offsetHeight ?? 0}px`;
      for (const name of ['home', 'pin', 'quote', 'searching']) {
        document.body.style.setProperty(`--${name}-dock-height`, height);
      }
      screen?.style.setProperty('--ride-sheet-height', height);
      if (example.dialog) document.querySelector<HTMLDialogElement>(example.dialog)?.showModal();
    },
    {example, theme},
  );
  await page.evaluate(() => document.fonts.ready.then(() => undefined));
  await page.waitForTimeout(60);
}

/** Puts the texts of the page into English, as its language switch would. */
async function speakEnglish(page: Page) {
  const nodes = await page.evaluateHandle(() => {
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    const texts: Text[] = [];
    while (walker.nextNode()) texts.push(walker.currentNode as Text);
    const hints = [...document.querySelectorAll('[placeholder]')].map(field => field.getAttributeNode('placeholder'));
    return [...texts, ...hints.filter(hint => hint !== null)];
  });
  const written = await nodes.evaluate(all => all.map(node => node.nodeValue ?? ''));
  await nodes.evaluate((all, english) => {
    for (const [at, node] of all.entries()) node.nodeValue = english[at] ?? '';
  }, written.map(translate));
}

/** Elements that stick out at the side of the window: something was cut instead of wrapped. */
async function overflowing(page: Page): Promise<string[]> {
  return page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('.screen.visible *, dialog[open] *')]
      .filter(element => {
        const {left, right, width} = element.getBoundingClientRect();
        const shown = element.checkVisibility({visibilityProperty: true, opacityProperty: true});
        return shown && width > 1 && (left < -1 || right > innerWidth + 1) && !element.closest('svg, [aria-hidden]');
      })
      .map(element => element.id || element.className || element.tagName),
  );
}
