import {page} from './page-scope.ts';

/*
 * Browsers remember what they could not load. WebKit then fails a module, script or sheet again without asking the
 * network, until the file has come by another way; Firefox does so with modules for the life of the page. And no browser
 * takes an import back whose request never gets an answer. So a module is imported only once all of it is there.
 */

const SILENCE = 20_000; // ms without a further byte: a weak line brings other files meanwhile, a dead one hangs for minutes

/** Resolves once the file has come to its last byte. The browser can then load it, also where it failed before. */
export function fetchWhole(address: string): Promise<void> {
  const {href} = new URL(address, location.href);
  const ahead = page.filesAhead?.get(href);
  page.filesAhead?.delete(href);
  return ahead ?? fetchTwice(address);
}

/** Begins with a file that `fetchWhole` will be asked for; the first who asks takes it over. */
export function fetchAhead(address: string, options?: RequestInit): Promise<void> {
  const {href} = new URL(address, location.href);
  page.filesAhead ??= new Map();
  const coming = page.filesAhead.get(href) ?? fetchTwice(address, options);
  coming.catch(() => {}); // whoever takes it over hears of it
  page.filesAhead.set(href, coming);
  return coming;
}

/** What a request lost, or never got, often comes with the next one. */
const fetchTwice = (address: string, options?: RequestInit): Promise<void> =>
  fetchToEnd(address, options).catch(() => fetchToEnd(address, options));

async function fetchToEnd(address: string, options?: RequestInit): Promise<void> {
  const ending = new AbortController();
  let silence: ReturnType<typeof setTimeout> | undefined;
  const listen = () => {
    clearTimeout(silence);
    silence = setTimeout(() => ending.abort(), SILENCE);
  };
  try {
    listen();
    const answer = await fetch(address, {...options, signal: ending.signal});
    if (!answer.ok) throw new Error(`${answer.status}`);
    const reader = answer.body?.getReader();
    while (reader && !(await reader.read()).done) listen();
  } catch (reason) {
    throw new Error(`${address}: ${(reason as Error).message}`); // the browser's own error names no file
  } finally {
    clearTimeout(silence);
  }
}

/** Files of modules that run already. */
const running = new Set<string>();

/** Imports a module. After a failure the next call tries anew. */
export async function importWhole<Module>(address: string): Promise<Module> {
  const files = [address, ...partsOf(address)];
  const missing = files.filter(file => !running.has(file));
  await Promise.all(missing.map(fetchWhole));
  const module: Module = await import(address);
  for (const file of files) running.add(file);
  return module;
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
