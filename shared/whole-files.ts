/*
 * Browsers remember what they could not load. WebKit then fails a module, script or sheet again without asking the
 * network, until the file has come by another way; Firefox does so with modules for the life of the page.
 */

const SILENCE = 12_000; // ms without a further byte; on a dead line a request can hang for minutes

/** Resolves once the file has come to its last byte. The browser can then load it, also where it failed before. */
export async function fetchWhole(address: string): Promise<void> {
  const ending = new AbortController();
  let silence: ReturnType<typeof setTimeout> | undefined;
  const listen = () => {
    clearTimeout(silence);
    silence = setTimeout(() => ending.abort(), SILENCE);
  };
  try {
    listen();
    const answer = await fetch(address, {signal: ending.signal});
    if (!answer.ok) throw new Error(`${answer.status}`);
    const reader = answer.body?.getReader();
    while (reader && !(await reader.read()).done) listen();
  } catch (reason) {
    throw new Error(`${address}: ${(reason as Error).message}`); // the browser's own error names no file
  } finally {
    clearTimeout(silence);
  }
}

/** Imports a module; what fails on the way is fetched once more, and the next call tries anew. */
export async function importWhole<Module>(address: string): Promise<Module> {
  const fetchAll = () => Promise.all([address, ...partsOf(address)].map(fetchWhole));
  if (keepsLostModules()) await fetchAll();
  try {
    return await import(address);
  } catch {
    await fetchAll();
    return import(address);
  }
}

/** Such a browser must not even be told to preload a module that may fail. */
export const keepsLostModules = () => 'mozInnerScreenX' in globalThis;

/** The chunks without which a module cannot start, from the build's list in the page: `module chunk chunk, module …`. */
export function partsOf(address: string): string[] {
  const name = /([^/]+)\.js(?:\?|$)/.exec(address)?.[1];
  const modules = document.documentElement.dataset['moduleParts']?.split(', ') ?? [];
  const [, ...parts] = modules.map(module => module.split(' ')).find(([module]) => module === name) ?? [];
  return parts.map(part => `/shared/maps/chunks/${part}.js`);
}

declare global {
  interface PageNames {
    fetchWhole: typeof fetchWhole;
    importWhole: typeof importWhole;
  }
}
