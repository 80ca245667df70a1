import type {Page} from '@playwright/test';
import type {Bench, Figure} from '../bench.ts';
import {longestTask} from '../trace.ts';

export const title = 'From the address to a screen that can be used';

/** A phone of the lower middle class on a crowded mobile network. */
const SLOW = {
  processor: 4, // times slower than this machine
  network: {offline: false, latency: 150, downloadThroughput: 200_000, uploadThroughput: 90_000}, // ms, bytes a second
};

/** What a passenger does first on each screen. */
const SCREENS = [
  {name: 'sign-in', control: '#identity-phone-entry', code: 180, engine: 0, task: 50},
  {name: 'home', control: '#btn-where', phone: '+359888000001', code: 180, engine: 350, task: 50},
];

/** With its chunks and worker; the map loader asks for its style sheet whether a map comes or not. */
const ENGINE = /^\/shared\/maps\/.+\.js$/;

declare global {
  var firstUse: Promise<number>;
}

/** Whatever else the machine does only adds time, so the least of several rounds counts. */
const ROUNDS = 3;

export async function measure({browser, openPage}: Bench): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const {name, control, phone, ...limits} of SCREENS) {
    let files: Awaited<ReturnType<typeof filesUntil>> = [];
    const tasks: number[] = [];
    const first: number[] = [];
    const later: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const quick = await openPage(phone ? {phone} : {});
      await quick.addInitScript(watchFirstUse, control);
      tasks.push(await longestTask(browser, quick, async () => void (await start(quick)), {own: true}));
      await quick.context().close();

      const slow = await openPage(phone ? {phone} : {});
      const context = slow.context();
      await context.addInitScript(watchFirstUse, control);
      await slowDown(slow);
      const time = await start(slow);
      files = await filesUntil(slow, time);
      await slow.close();
      const again = await context.newPage();
      await slowDown(again);
      first.push(time);
      later.push(await start(again));
      await context.close();
    }

    const kilobytes = (counts: (path: string) => boolean) =>
      files.reduce((sum, {path, bytes}) => sum + (counts(path) ? bytes / 1000 : 0), 0);
    const isEngine = (path: string) => ENGINE.test(path);
    const isCode = (path: string) => /\.(js|css)$/.test(path) && !isEngine(path);
    figures.push(
      {what: `${name}: requests`, value: files.length, unit: ''},
      {what: `${name}: all that was asked for, compressed`, value: kilobytes(() => true), unit: 'kB'},
      {what: `${name}: of this scripts and styles`, value: kilobytes(isCode), unit: 'kB', limit: limits.code},
      {what: `${name}: of this the map engine`, value: kilobytes(isEngine), unit: 'kB', limit: limits.engine},
      {what: `${name}: longest task of the page before it`, value: Math.min(...tasks), unit: 'ms', limit: limits.task},
      {what: `${name}: usable on a slow phone, first visit`, value: Math.min(...first), unit: 'ms'},
      {what: `${name}: usable on a slow phone, later visit`, value: Math.min(...later), unit: 'ms'},
    );
  }
  return figures;
}

async function slowDown(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('Network.enable');
  await session.send('Network.emulateNetworkConditions', SLOW.network);
  await session.send('Emulation.setCPUThrottlingRate', {rate: SLOW.processor});
}

/** Opens the page and answers after how many ms the passenger could use the screen. */
async function start(page: Page): Promise<number> {
  await page.goto('/', {waitUntil: 'commit'});
  return page.evaluate(() => firstUse);
}

/** The control can be used once the launch overlay goes and nothing disables it. */
function watchFirstUse(control: string): void {
  globalThis.firstUse = new Promise((resolve, reject) => {
    setTimeout(() => reject(new Error(`${control} cannot be used after a minute`)), 60_000);
    requestAnimationFrame(function look() {
      const element = document.querySelector<HTMLInputElement>(control);
      const covered = !document.querySelector('#passenger-launch[aria-hidden="true"]');
      if (!covered && element?.checkVisibility({visibilityProperty: true}) && !element.disabled) {
        resolve(performance.now());
      } else requestAnimationFrame(look);
    });
  });
}

async function filesUntil(page: Page, time: number): Promise<{path: string; bytes: number}[]> {
  await page.waitForLoadState('networkidle'); // what is under way has no size yet
  return page.evaluate(
    until =>
      [...performance.getEntriesByType('navigation'), ...performance.getEntriesByType('resource')]
        .map(entry => entry as PerformanceResourceTiming)
        .filter(({startTime}) => startTime < until)
        .map(({name, encodedBodySize}) => ({path: new URL(name).pathname, bytes: encodedBodySize})),
    time,
  );
}
