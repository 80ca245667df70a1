/**
 * Measures what the client costs, section by section: `npm run bench` for all, `npm run bench sheet map` for some.
 * Each file in `build/bench/` is a section; it gives its `title` and measures on its own.
 */
import {readdirSync} from 'node:fs';
import {join} from 'node:path';
import {type Browser, chromium, type Page} from '@playwright/test';
import type {Control} from '../local-service/control.ts';
import {startService} from '../local-service/main.ts';
import {BROWSER_ARGUMENTS, findChromium, PHONE} from './chromium.ts';
import {buildClient, OUTPUT} from './client.ts';
import {ROOT} from './page-scripts.ts';

export interface Figure {
  what: string;
  value: number;
  /** 'ms', 'layouts', 'KiB' … */
  unit: string;
  /** A larger value is marked and makes the command fail. */
  limit?: number;
}

export interface Bench {
  browser: Browser;
  control: Control;
  /**
   * A phone-sized page of its own on the running service; signed in when a phone number is given. `small` is for maps:
   * without a graphics card the processor computes every pixel.
   */
  openPage(options?: {phone?: string; small?: boolean}): Promise<Page>;
}

interface BenchSection {
  title: string;
  measure(bench: Bench): Promise<Figure[]>;
}

const folder = join(ROOT, 'build/bench');
const wanted = process.argv.slice(2);
const names = readdirSync(folder)
  .filter(file => file.endsWith('.ts') && !file.endsWith('.test.ts'))
  .map(file => file.slice(0, -'.ts'.length))
  .filter(name => wanted.length === 0 || wanted.includes(name))
  .sort();
if (names.length === 0) throw new Error(`There is no such section: ${wanted.join(', ')}`);

await buildClient({release: true});
const service = await startService({client: OUTPUT, port: 0, control: true, print: () => {}});
const browser = await chromium.launch({
  executablePath: findChromium(),
  args: BROWSER_ARGUMENTS,
});

const bench: Bench = {
  browser,
  control: service.control,
  async openPage({phone, small = false} = {}) {
    const size = small && {viewport: {width: 300, height: 520}, deviceScaleFactor: 1};
    const context = await browser.newContext({...PHONE, ...size, baseURL: service.address});
    // The loader of these sources marks functions by it, also those that run in the page.
    await context.addInitScript('globalThis.__name = given => given');
    if (phone) {
      const grant = service.control.signIn({phone});
      await context.addInitScript(({access_token, refresh_token, user}) => {
        localStorage.setItem('kx_passenger_session_identity', 'bench');
        localStorage.setItem('kx_passenger_access', access_token);
        localStorage.setItem('kx_passenger_refresh', refresh_token);
        localStorage.setItem('kx_passenger_user', JSON.stringify(user));
      }, grant);
    }
    return context.newPage();
  },
};

let failed = false;
for (const name of names) {
  const {title, measure}: BenchSection = await import(`./bench/${name}.ts`);
  console.log(`\n${title}`);
  try {
    for (const {what, value, unit, limit} of await measure(bench)) {
      const over = limit !== undefined && value > limit;
      failed ||= over;
      const bound = limit === undefined ? '' : over ? `  OVER the limit of ${limit}` : `  (at most ${limit})`;
      console.log(`  ${what.padEnd(52)} ${String(Math.round(value * 10) / 10).padStart(8)} ${unit}${bound}`);
    }
  } catch (failure) {
    failed = true;
    console.log(`  could not be measured: ${failure instanceof Error ? failure.message : failure}`);
  }
}

await browser.close();
await service.close();
process.exit(failed ? 1 : 0);
