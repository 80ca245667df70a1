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
  {name: 'sign-in', control: '#login-phone', code: 200, map: 0, task: 50},
  {name: 'home', control: '#btn-where', phone: '+359888000001'},
];

const CODE = /\.(js|css)$/;
const MAP = /^\/(shared\/maps|map-tiles)\//;

declare global {
  var firstUse: Promise<number>;
}

export async function measure({browser, openPage}: Bench): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const {name, control, phone, ...limits} of SCREENS) {
    const open = async () => {
      const page = await openPage(phone ? {phone} : {});
      await page.addInitScript(watchFirstUse, control);
      return page;
    };

    const quick = await open();
    const task = await longestTask(browser, quick, () => start(quick).then(() => {}), {own: true});
    await quick.context().close();

    const slow = await open();
    const session = await slow.context().newCDPSession(slow);
    await session.send('Network.enable');
    await session.send('Network.emulateNetworkConditions', SLOW.network);
    await session.send('Emulation.setCPUThrottlingRate', {rate: SLOW.processor});
    const first = await start(slow);
    const files = await filesUntil(slow, first);
    const again = await start(slow);
    await slow.context().close();

    const kilobytes = (kind: RegExp) =>
      files.filter(({path}) => kind.test(path)).reduce((sum, {bytes}) => sum + bytes, 0) / 1000;
    figures.push(
      {what: `${name}: scripts and styles, compressed`, value: kilobytes(CODE), unit: 'kB', limit: limits.code},
      {what: `${name}: of the living map`, value: kilobytes(MAP), unit: 'kB', limit: limits.map},
      {what: `${name}: all together`, value: kilobytes(/^/), unit: 'kB'},
      {what: `${name}: requests`, value: files.length, unit: ''},
      {what: `${name}: longest task of the page before it`, value: task, unit: 'ms', limit: limits.task},
      {what: `${name}: usable on a slow phone, first visit`, value: first, unit: 'ms'},
      {what: `${name}: usable on a slow phone, later visit`, value: again, unit: 'ms'},
    );
  }
  return figures;
}

/** Opens the page and answers after how many ms the passenger could use the screen. */
async function start(page: Page): Promise<number> {
  await page.goto('/', {waitUntil: 'commit'});
  return page.evaluate(() => firstUse);
}

/** The control can be used once the launch overlay goes and nothing disables it. */
function watchFirstUse(control: string): void {
  globalThis.firstUse = new Promise(resolve => {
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
