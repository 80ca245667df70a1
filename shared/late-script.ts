import {LOST} from './in-time.ts';
import {page} from './page-scope.ts';

const COMING = 12_000; // ms; on a dead line a request can hang for minutes

/**
 * A part of the page that most visits do without. Its script is fetched at the first call, and again at the next one
 * if it did not come in time; `make` finds what the script has published.
 */
export function whenFetched<Part>(path: string, make: () => Part | null | undefined): () => Promise<Part> {
  let loading: Promise<Part> | null = null;
  let failures = 0;

  async function load(): Promise<Part> {
    const known = make();
    if (known) return known;
    const address = new URL(page.ostrelAssetUrl?.(path) ?? path, location.href);
    // under the same address the browser would wait for the request that hangs
    if (failures > 0) address.searchParams.set('again', String(failures));
    await run(address.href);
    const part = make();
    if (!part) throw new Error(LOST);
    return part;
  }

  return () => {
    loading ??= load().catch(failure => {
      loading = null;
      failures++;
      throw failure;
    });
    return loading;
  };
}

function run(address: string): Promise<unknown> {
  const script = document.createElement('script');
  script.src = address;
  script.fetchPriority = 'high'; // it is small, and would else wait for all tiles of the map
  return new Promise(settle => {
    script.onload = script.onerror = settle;
    setTimeout(settle, COMING);
    document.head.append(script);
  }).finally(() => script.remove());
}

/** Runs work once the page has a moment to spare. */
export function whenIdle(work: () => void): void {
  void (globalThis.requestIdleCallback?.(work, {timeout: 2000}) ?? setTimeout(work, 300));
}
