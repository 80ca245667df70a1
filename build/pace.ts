import type {Browser, Page} from '@playwright/test';

/** Milliseconds that `work` takes on the machine for which limits in milliseconds are made. */
const LIMITS_MACHINE = 16;
const TRIES = 15;

/**
 * How many times longer this machine takes for a page's script than the one for which limits are made. Whatever else it
 * does only adds time, so the least of several tries counts.
 */
export async function slowness(browser: Browser): Promise<number> {
  const page = await browser.newPage();
  const times: number[] = [];
  for (let i = 0; i < TRIES; i++) {
    // Each text is compiled anew: the tasks that count run most of their script for the first time.
    times.push(await threadTime(page, () => page.evaluate(`(${work})() // ${i}`)));
  }
  await page.close();
  return Math.min(...times) / LIMITS_MACHINE;
}

/** Milliseconds that the page's main thread works until the steps are done, without its waits. */
export async function threadTime(page: Page, steps: () => Promise<unknown>): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable');
  const spent = async () => {
    const {metrics} = await devtools.send('Performance.getMetrics');
    return 1000 * (metrics.find(({name}) => name === 'ThreadTime')?.value ?? Number.NaN);
  };
  const before = await spent();
  await steps();
  const time = (await spent()) - before;
  await devtools.detach();
  return time;
}

/** What the page's longest tasks are made of: many small objects, their texts, and an order for them. */
function work(): number {
  let seed = 1;
  let sum = 0;
  for (let quarter = 0; quarter < 12; quarter++) {
    const streets = new Map<string, number>();
    for (let i = 0; i < 500; i++) {
      const places: number[][] = [];
      for (let corner = 0; corner < 4 + (i % 9); corner++) {
        seed = (seed * 48_271) % 2_147_483_647;
        places.push([24.7 + seed / 2e10, 42.1 + seed / 3e10]);
      }
      streets.set(JSON.stringify({class: `street-${i % 7}`, places}), places.length);
    }
    const sorted = [...streets].sort(([one], [other]) => (one < other ? -1 : 1));
    for (const [text, corners] of sorted) sum += text.length * corners;
  }
  return sum;
}
