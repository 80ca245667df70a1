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
import {slowness} from './pace.ts';
import {ROOT} from './page-scripts.ts';

export interface Figure {
  what: string;
  value: number;
  /** 'ms', 'layouts', 'KiB' … */
  unit: string;
  /**
   * A larger value is marked and makes the command fail. What has a limit in ms counts the page's own work, and is told as
   * the limits' machine would take it.
   */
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

/** Whatever else the machine does only adds time: work that seems too long is measured again, and the least counts. */
const ROUNDS = 3;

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

/** With what this machine took for it, where that was converted. */
type Measured = Figure & {here?: number};

const rounded = (value: number) => String(Math.round(value * 10) / 10);
const isOver = ({value, limit}: Figure) => limit !== undefined && !(value <= limit);
const isWork = ({unit, limit}: Figure) => unit === 'ms' && limit !== undefined;

async function figuresOf({measure}: BenchSection): Promise<Measured[]> {
  const round = async (): Promise<Measured[]> => {
    const pace = await slowness(browser); // a machine that is shared is now faster, now slower
    const figures = await measure(bench);
    return figures.map(figure =>
      isWork(figure) ? {...figure, value: figure.value / pace, here: figure.value} : figure,
    );
  };
  let figures = await round();
  for (let more = ROUNDS - 1; more > 0 && figures.some(figure => isWork(figure) && isOver(figure)); more--) {
    const again = await round();
    figures = figures.map((figure, i) => {
      const other = again[i];
      return other && isWork(figure) && other.value < figure.value ? other : figure;
    });
  }
  return figures;
}

let failed = false;
for (const name of names) {
  const section: BenchSection = await import(`./bench/${name}.ts`);
  console.log(`\n${section.title}`);
  try {
    for (const figure of await figuresOf(section)) {
      const {what, value, unit, limit, here} = figure;
      const over = isOver(figure);
      failed ||= over;
      const taken = here === undefined ? '' : `; ${rounded(here)} on this machine`;
      const bound =
        limit === undefined ? '' : over ? `  OVER the limit of ${limit}${taken}` : `  (at most ${limit}${taken})`;
      console.log(`  ${what.padEnd(52)} ${rounded(value).padStart(8)} ${unit}${bound}`);
    }
  } catch (failure) {
    failed = true;
    console.log(`  could not be measured: ${failure instanceof Error ? failure.message : failure}`);
  }
}

await browser.close();
await service.close();
process.exit(failed ? 1 : 0);
