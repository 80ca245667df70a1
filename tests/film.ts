/**
 * Films the page's motion frame by frame: time stands still between two pictures, so that a slow machine shows what a
 * fast phone does. The pictures of a scene lie side by side in one file.
 *
 *   npx tsx tests/film.ts [folder] [scene …]
 *   THEME=light WINDOW=844x390 npx tsx tests/film.ts
 */
import {mkdirSync} from 'node:fs';
import {tmpdir} from 'node:os';
import {join} from 'node:path';
import {type BrowserContext, chromium, type Page} from '@playwright/test';
import sharp from 'sharp';
import {BROWSER_ARGUMENTS, findChromium, PHONE} from '../build/chromium.ts';
import {buildClient, OUTPUT} from '../build/client.ts';
import {startService} from '../local-service/main.ts';
import type {page as names} from '../shared/page-scope.ts';

type Scope = typeof names;

const FRAME = 1000 / 60; // ms

const [folder = join(tmpdir(), 'film'), ...wanted] = process.argv.slice(2);
mkdirSync(folder, {recursive: true});
if (!process.env['BUILT']) await buildClient();
const service = await startService({client: OUTPUT, port: 0, speed: 0, control: true, print: () => {}});
const browser = await chromium.launch({executablePath: findChromium(), args: BROWSER_ARGUMENTS});

let passengers = 0;

interface Stage {
  page: Page;
  phone: string;
  /** Films what an act starts: `count` pictures, `every` so many frames; `cuts` act again after a picture. */
  film(
    name: string,
    act: () => unknown,
    options?: {count?: number; every?: number; cuts?: Record<number, () => unknown>},
  ): Promise<void>;
  still(name: string): Promise<void>;
}

const [width = PHONE.viewport.width, height = PHONE.viewport.height] =
  process.env['WINDOW']?.split('x').map(Number) ?? [];
const LOOK = {theme: process.env['THEME'] ?? 'dark', viewport: {width, height}};

async function openStage({theme = 'dark', viewport = PHONE.viewport} = {}): Promise<Stage & {context: BrowserContext}> {
  const phone = `+35988777${String(1000 + ++passengers)}`;
  const grant = service.control.signIn({phone});
  const context = await browser.newContext({
    ...PHONE,
    viewport,
    deviceScaleFactor: 1,
    baseURL: service.address,
    permissions: ['geolocation'],
    geolocation: {latitude: 42.1437, longitude: 24.7496, accuracy: 8},
  });
  await context.addInitScript('globalThis.__name = given => given');
  await context.addInitScript(
    ({access_token, refresh_token, user, theme}) => {
      localStorage.setItem('kx_passenger_session_identity', 'film');
      localStorage.setItem('kx_passenger_access', access_token);
      localStorage.setItem('kx_passenger_refresh', refresh_token);
      localStorage.setItem('kx_passenger_user', JSON.stringify(user));
      localStorage.setItem('kx_theme', theme);
      localStorage.setItem('kx_passenger_theme', theme);
      Object.defineProperty(navigator, 'deviceMemory', {value: 8});
      Object.defineProperty(navigator, 'hardwareConcurrency', {value: 8});
    },
    {...grant, theme},
  );
  // an animation that starts in a film waits for its next picture, however long the machine takes for one
  await context.addInitScript(() => {
    const {animate} = Element.prototype;
    Element.prototype.animate = function (...how) {
      const animation = animate.apply(this, how);
      if (document.documentElement.hasAttribute('data-filmed')) animation.pause();
      return animation;
    };
  });
  const page = await context.newPage();
  page.on('pageerror', error => console.log('page error:', error.message));
  page.on('console', message => {
    if (message.type() === 'error') console.log('console:', message.text());
  });
  await page.clock.install();
  await page.goto('/');

  return {
    context,
    page,
    phone,
    async still(name) {
      await page.screenshot({path: join(folder, `${name}.png`)});
    },
    async film(name, act, {count = 14, every = 2, cuts = {}} = {}) {
      for (let ahead = 100; ; ahead *= 2) {
        const now = await page.evaluate(() => Date.now());
        const paused = await page.clock.pauseAt(now + ahead).then(
          () => true,
          () => false, // a busy machine was there later than that
        );
        if (paused) break;
      }
      const filmed = (on: boolean) =>
        page.evaluate(now => document.documentElement.toggleAttribute('data-filmed', now), on);
      await filmed(true);
      const pictures = [await page.screenshot()];
      await act();
      for (let i = 0; i < count; i++) {
        for (let f = 0; f < every; f++) {
          await page.clock.runFor(f % 3 === 2 ? 16 : 17);
          await page.evaluate(advance, FRAME);
        }
        pictures.push(await page.screenshot());
        await cuts[i + 1]?.();
      }
      await filmed(false);
      await page.clock.resume();
      await page.evaluate(() => {
        for (const animation of document.getAnimations()) if (animation.playState === 'paused') animation.play();
      });
      const {width, height} = viewport;
      const columns = 5;
      await sharp({
        create: {
          width: columns * (width + 8),
          height: Math.ceil(pictures.length / columns) * (height + 8),
          channels: 3,
          background: '#f0f',
        },
      })
        .composite(
          pictures.map((input, i) => ({
            input,
            left: (i % columns) * (width + 8),
            top: Math.floor(i / columns) * (height + 8),
          })),
        )
        .png()
        .toFile(join(folder, `${name}.png`));
      console.log(`${name}.png`);
    },
  };
}

/** Moves every animation on by one frame. One that has come to its end finishes as it would by itself. */
function advance(ms: number): void {
  for (const animation of document.getAnimations()) {
    const end = Number(animation.effect?.getComputedTiming().endTime);
    if (animation.playState === 'finished') continue;
    if (animation.playState !== 'paused') animation.pause();
    const now = Number(animation.currentTime ?? 0) + ms;
    if (now >= end) animation.finish();
    else animation.currentTime = now;
  }
}

const drawn = async (page: Page) => {
  await page.locator('#mobility-map-root:not([data-first-light])').waitFor({state: 'attached', timeout: 60_000});
  await page.waitForTimeout(3000);
};

/** Waits without the page's clock. */
async function until(page: Page, what: string): Promise<void> {
  for (let i = 0; i < 600; i++) {
    if (await page.evaluate(selector => document.querySelector(selector) !== null, what)) return;
    await new Promise(done => setTimeout(done, 50));
  }
  throw new Error(`${what} does not come`);
}

/** A finger on the middle of an element, also while time stands still. */
async function tap(page: Page, what: string): Promise<void> {
  const box = await page.evaluate(selector => {
    const {x, y, width, height} = document.querySelector(selector)?.getBoundingClientRect() ?? new DOMRect();
    return {x: x + width / 2, y: y + height / 2};
  }, what);
  await page.touchscreen.tap(box.x, box.y);
}

const pause = (page: Page, ms: number) => page.waitForTimeout(ms);

async function toQuote(page: Page): Promise<void> {
  await page.locator('#btn-home-pickup').filter({hasText: 'Вземане'}).waitFor();
  await drawn(page);
  await tap(page, '#btn-where');
  await page.locator('#inp-dropoff').fill('Централна гара');
  await page.locator('.address-result').first().click();
  await page.locator('#btn-order:enabled').waitFor();
  await pause(page, 2500);
}

const SCENES: Record<string, () => Promise<void>> = {
  async ride() {
    const {page, film, context} = await openStage(LOOK);
    await toQuote(page);
    await film('1-order', async () => {
      await tap(page, '#btn-order');
      await until(page, '#s-searching.visible');
    });
    await pause(page, 2500);
    const id = await page.evaluate(() => (globalThis as unknown as {currentRide: {id: string}}).currentRide.id);
    const move = (status: 'assigned' | 'waiting' | 'in_progress' | 'completed') =>
      service.control.ride({id, status, hold: true});
    await film(
      '2-found',
      async () => {
        move('assigned');
        await until(page, '#s-active.visible');
      },
      {count: 19},
    );
    await pause(page, 6000);
    await film('3-arrival', async () => {
      move('waiting');
      await until(page, '[data-journey-phase="waiting"]');
    });
    await pause(page, 1500);
    move('in_progress');
    await pause(page, 8000);
    await film(
      '4-finish',
      async () => {
        move('completed');
        await until(page, '#s-rate.visible');
      },
      {count: 24, every: 3},
    );
    await pause(page, 1000);
    await film('5-home', () => tap(page, '#btn-skip-rating'));
    await context.close();
  },

  async search() {
    const {page, film, context} = await openStage(LOOK);
    await toQuote(page);
    await tap(page, '#btn-order');
    await until(page, '#s-searching.visible');
    await pause(page, 3500);
    const id = await page.evaluate(() => (globalThis as unknown as {currentRide: {id: string}}).currentRide.id);
    await film(
      'search-words',
      async () => {
        service.control.ride({id, record: {dispatch_search: {state: 'waiting_for_driver'}}});
        await until(page, '[data-search-state="waiting_for_driver"]');
      },
      {count: 4},
    );
    await pause(page, 500);
    await film('search-cancelled', async () => {
      service.control.ride({id, status: 'cancelled'});
      await until(page, '#s-home.visible');
    });
    await context.close();
  },

  async window() {
    const {page, phone, film, context} = await openStage(LOOK);
    await page.locator('#btn-where').waitFor();
    service.control.order({phone, status: 'waiting', hold: true});
    await page.reload();
    await page.locator('#s-active.visible').waitFor();
    await pause(page, 6000);
    const open = () =>
      page.evaluate(() => {
        const motion = (globalThis as unknown as Scope).PassengerJourneyMotion;
        const stage = document.querySelector<HTMLElement>('#boarding-experience');
        if (!stage || !motion?.arrivalFrom || !motion.arrival) return;
        motion.arrivalEnd?.();
        const from = motion.arrivalFrom();
        stage.hidden = false;
        stage.dataset['phase'] = 'boarding';
        document.querySelector('#s-active')?.setAttribute('data-boarding', 'boarding');
        motion.arrival(stage, {from, live: true});
      });
    const close = () =>
      page.evaluate(() => {
        const motion = (globalThis as unknown as Scope).PassengerJourneyMotion;
        const stage = document.querySelector<HTMLElement>('#boarding-experience');
        document.querySelector('#s-active')?.removeAttribute('data-boarding');
        if (stage) motion?.arrivalClose?.(stage, {after: () => stage.toggleAttribute('hidden', true)});
      });
    await film('window-open', open);
    await pause(page, 500);
    await film('window-close', close);
    await pause(page, 500);
    await open();
    await pause(page, 500);
    await film('window-cut', close, {cuts: {3: open, 6: close}});
    await context.close();
  },

  async cut() {
    const {page, film, context} = await openStage(LOOK);
    await toQuote(page);
    const show = (screen: string) => () => page.evaluate(id => (globalThis as unknown as Scope).show?.(id), screen);
    await film('cut-order', show('s-searching'), {cuts: {3: show('s-options'), 6: show('s-searching')}, count: 19});
    await pause(page, 1000);
    await film('cut-home', show('s-home'), {cuts: {2: show('s-searching'), 4: show('s-home')}});
    await pause(page, 1000);
    await film('cut-push', show('s-wallet'), {cuts: {3: show('s-home'), 6: show('s-wallet')}});
    await context.close();
  },

  async account() {
    const {page, film, context} = await openStage(LOOK);
    await page.locator('#btn-where').waitFor();
    await drawn(page);
    const show = (screen: string) => page.evaluate(id => (globalThis as unknown as Scope).show?.(id), screen);
    await film('theme', () =>
      page.evaluate(() => {
        const {PassengerJourneyMotion: motion, setTheme} = globalThis as unknown as Scope;
        const other = document.documentElement.dataset['theme'] === 'light' ? 'dark' : 'light';
        return motion?.themeChange?.(() => setTheme?.(other));
      }),
    );
    await pause(page, 500);
    await film('push', () => show('s-wallet'));
    await pause(page, 500);
    await film('push-home', () => show('s-home'));
    await pause(page, 500);
    await film('drawer', () => tap(page, '#btn-menu'));
    await pause(page, 500);
    await film('drawer-profile', () => tap(page, '#mi-profile'));
    await pause(page, 500);
    await film('profile-back', () => tap(page, '#btn-profile-back'));
    await pause(page, 500);
    await film('dialog', () => tap(page, '#mi-theme'));
    await pause(page, 500);
    await film('dialog-out', () => page.touchscreen.tap(195, 60));
    await pause(page, 500);
    await film('tariffs', () => tap(page, '#mi-tariffs'));
    await context.close();
  },
};

for (const name of wanted.length > 0 ? wanted : Object.keys(SCENES)) await SCENES[name]?.();
await browser.close();
await service.close();
process.exit(0);
