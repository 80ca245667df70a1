import {LOST, soon} from './in-time.ts';
import {page} from './page-scope.ts';

/*
 * Browsers remember what they could not load. WebKit then fails a module, script or sheet again without asking the
 * network, until the file has come by another way; Firefox does so with modules for the life of the page. And no browser
 * takes an import back whose request never gets an answer. So a module is imported only once all of it is there, except where
 * it would then come twice: WebKit's private windows keep no file that was only fetched.
 */

const HANGS = 150_000; // ms; the engine takes more than a minute where 100 kbit come in a second
const SILENCE = 20_000; // ms without a further byte: a weak line brings other files meanwhile, a dead one hangs for minutes

/** Resolves once the file has come to its last byte. The browser can then load it, also where it failed before. */
export function fetchWhole(address: string): Promise<void> {
  const {href} = new URL(address, location.href);
  const ahead = page.filesAhead?.get(href);
  page.filesAhead?.delete(href);
  return ahead ?? fetchTwice(address);
}

/** Begins with a file that `fetchWhole` will be asked for, after what is wanted at once; the first who asks takes it over. */
export function fetchAhead(address: string): Promise<void> {
  const {href} = new URL(address, location.href);
  page.filesAhead ??= new Map();
  const files = page.filesAhead;
  const coming = files.get(href) ?? fetchTwice(address, 'low');
  files.set(href, coming);
  coming.catch(() => files.delete(href)); // who asks after the failure has it fetched anew
  return coming;
}

/** What a request lost, or never got, often comes with the next one. */
const fetchTwice = (address: string, priority: RequestPriority = 'auto'): Promise<void> =>
  fetchToEnd(address, priority).catch(() => fetchToEnd(address, priority));

async function fetchToEnd(address: string, priority: RequestPriority): Promise<void> {
  const ending = new AbortController();
  let silence: ReturnType<typeof setTimeout> | undefined;
  const listen = () => {
    clearTimeout(silence);
    silence = setTimeout(() => ending.abort(), SILENCE);
  };
  try {
    listen();
    const answer = await fetch(address, {priority, signal: ending.signal});
    if (!answer.ok) throw new Error(`${answer.status}`);
    const reader = answer.body?.getReader();
    while (reader && !(await reader.read()).done) listen();
  } catch (reason) {
    throw new Error(`${address}: ${(reason as Error).message}`); // the browser's own error names no file
  } finally {
    clearTimeout(silence);
  }
}

export const mayForgetFiles = () => navigator.vendor.startsWith('Apple');

/** Files of modules that run already. */
const running = new Set<string>();

/** Imports a module. After a failure the next call tries anew. */
export async function importWhole<Module>(address: string): Promise<Module> {
  const files = [address, ...partsOf(address)];
  const fetchAll = () => Promise.all(files.filter(file => !running.has(file)).map(fetchWhole));
  if (mayForgetFiles()) return importAtOnce(address, fetchAll);
  await fetchAll();
  const module: Module = await import(address);
  for (const file of files) running.add(file);
  return module;
}

/** Where a module is to be had whose own address hangs. */
const elsewhere = new Map<string, string>();

async function importAtOnce<Module>(address: string, fetchAll: () => Promise<unknown>): Promise<Module> {
  const bring = async (): Promise<Module> => {
    const place = elsewhere.get(address) ?? address;
    const coming = await soon(import(place), HANGS);
    if (coming) return coming;
    elsewhere.set(address, `${place}${place.includes('?') ? '&' : '?'}again`);
    throw new Error(LOST);
  };
  try {
    return await bring();
  } catch (failure) {
    if ((failure as Error).message !== LOST) await fetchAll();
    return bring();
  }
}

/** The chunks without which a module cannot start, from the build's list in the page: `module chunk chunk, module …`. */
export function partsOf(address: string): string[] {
  const name = /([^/]+)\.js(?:\?|$)/.exec(address)?.[1];
  const modules = document.documentElement.dataset['moduleParts']?.split(', ') ?? [];
  const [, ...parts] = modules.map(module => module.split(' ')).find(([module]) => module === name) ?? [];
  return parts.map(part => `/shared/maps/chunks/${part}.js`);
}

declare global {
  interface PageNames {
    fetchAhead: typeof fetchAhead;
    fetchWhole: typeof fetchWhole;
    importWhole: typeof importWhole;
    /** By full address; the page's head has begun with some. */
    filesAhead: Map<string, Promise<void>>;
  }
}
