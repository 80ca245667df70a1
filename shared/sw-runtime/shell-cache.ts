import {soon} from '../in-time.ts';
import {type AppAssets, BYTES} from './app-assets.ts';
import type {WorkerScope} from './worker-scope.ts';

export const WAIT = 8000; // ms for an answer to begin, and then for each further piece of it
const SIZE = 'X-Ostrel-Cache-Size';

/** Sizes by path, in the order in which the files were stored. */
type Inventory = Map<string, number>;

type Stored = 'stored' | 'refused' | 'of another release';

export type ShellCache = ReturnType<typeof createShellCache>;

/**
 * The files of one release on this device: those that a start needs stay for as long as the release, the others make
 * room for newer ones. Nothing but the release's own files gets in, neither another release's nor an answer to a person.
 */
export function createShellCache(worker: WorkerScope, assets: AppAssets) {
  const {app, version, required, shell, digests} = assets;
  const {caches, location} = worker;
  const family = `ostrel-${app}-shell-`;
  const name = `${family}v3-${version}`;
  const pinned = new Set(required);
  let lastWrite: Promise<unknown> = Promise.resolve();

  /** The server's answer for a file of this release. */
  async function fetchAsset(path: string, cache: RequestCache): Promise<Response> {
    const address = new URL(path, location.origin);
    address.search = `?v=${version}`;
    const ending = new AbortController();
    const timer = setTimeout(() => ending.abort(), WAIT);
    try {
      const ask = (credentials: RequestCredentials) =>
        worker.fetch(address.href, {credentials, cache, signal: ending.signal});
      const answer = await ask('omit');
      const gate = answer.redirected && answer.url && new URL(answer.url);
      // A release on trial asks for the visitor's cookie first.
      const locked = gate && gate.origin === location.origin && gate.pathname === '/_preview/access';
      return locked ? await ask('same-origin') : answer;
    } finally {
      clearTimeout(timer);
    }
  }

  /** A cache that cannot be read is an empty one: the network may still have an answer. */
  async function take(path: string): Promise<Response | undefined> {
    return caches
      .open(name)
      .then(cache => cache.match(path))
      .catch(() => undefined);
  }

  async function readInventory(cache: Cache): Promise<Inventory> {
    const inventory: Inventory = new Map();
    for (const request of await cache.keys()) {
      const stored = await cache.match(request);
      const size = stored?.headers.get(SIZE) ?? '';
      const known = /^\d+$/.test(size) && Number(size) <= BYTES.asset;
      inventory.set(new URL(request.url).pathname, known ? Number(size) : BYTES.asset);
    }
    return inventory;
  }

  /** One write after the other, so that each reckons with what the one before it has left. */
  function write<Result>(work: () => Promise<Result>): Promise<Result> {
    const mine = lastWrite.then(work);
    lastWrite = mine.catch(() => undefined);
    return mine;
  }

  /**
   * A file without room beside what is pinned counts as stored. The body is read before the write waits for its turn:
   * one that comes slowly holds up no other.
   */
  async function store(path: string, answer: Response, known?: Inventory): Promise<Stored> {
    if (!isPublic(answer) || !hasRightType(path, answer)) return 'refused';
    const body = await wholeBody(answer).catch(() => null);
    if (!body) return 'refused';
    if (!(await isOfRelease(path, body))) return 'of another release';

    return write<Stored>(async () => {
      const cache = await caches.open(name);
      const inventory = known ?? (await readInventory(cache));
      const leaving = makeRoom(inventory, path, body.length);
      for (const old of leaving) {
        await cache.delete(old);
        inventory.delete(old);
      }
      if (leaving.has(path)) return 'stored';

      const headers = new Headers(answer.headers);
      headers.delete('Content-Encoding');
      headers.delete('Content-Length');
      headers.set(SIZE, String(body.length));
      await cache.put(path, new Response(body, {status: answer.status, statusText: answer.statusText, headers}));
      inventory.delete(path);
      inventory.set(path, body.length);
      return 'stored';
    });
  }

  /** What has to go, from the oldest on, for this file to fit; the file itself when all others were not enough. */
  function makeRoom(inventory: Inventory, path: string, size: number): Set<string> {
    const next = new Map(inventory);
    next.delete(path);
    next.set(path, size);
    let total = [...next.values()].reduce((sum, each) => sum + each, 0);
    let count = next.size;
    const fits = () => count <= assets.entries && total <= BYTES.together;
    const leaving = new Set<string>();
    for (const [old, each] of next) {
      if (fits()) break;
      if (pinned.has(old)) continue;
      leaving.add(old);
      total -= each;
      count--;
    }
    if (!fits()) throw new Error('PWA shell exceeds cache budget');
    return leaving;
  }

  /**
   * While a release is put in place, a server can answer with the files of another one. A page made of both would break,
   * so only the very files that the build has written down are kept.
   */
  async function isOfRelease(path: string, body: Uint8Array<ArrayBuffer>): Promise<boolean> {
    if (path === shell && app === 'passenger') {
      const [page = ''] = /<html\s[^>]*>/i.exec(new TextDecoder().decode(body)) ?? [];
      return page.includes(`data-asset-version="${version}"`);
    }
    const expected = digests[path];
    if (!expected) return true;
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', body));
    return Array.from(digest, byte => byte.toString(16).padStart(2, '0'))
      .join('')
      .startsWith(expected);
  }

  async function install(): Promise<void> {
    const earlier = await caches.has(name);
    try {
      const inventory = await readInventory(await caches.open(name));
      for (const path of required) {
        const stored = await store(path, await fetchAsset(path, 'reload'), inventory);
        if (stored !== 'stored') throw new Error(`Missing offline asset: ${path}`);
      }
    } catch (failure) {
      // An earlier install of the same release may be what the open pages live on.
      if (!earlier) await caches.delete(name);
      throw failure;
    }
  }

  async function forgetOthers(): Promise<void> {
    const others = (await caches.keys()).filter(other => other.startsWith(family) && other !== name);
    await Promise.all(others.map(other => caches.delete(other)));
  }

  return {fetchAsset, take, store, install, forgetOthers};
}

function isPublic(answer: Response): boolean {
  return (
    answer.ok &&
    answer.type !== 'opaque' &&
    !answer.redirected &&
    !answer.headers.has('Set-Cookie') &&
    !/\b(no-store|private)\b/i.test(answer.headers.get('Cache-Control') ?? '')
  );
}

function hasRightType(path: string, answer: Response): boolean {
  const type = answer.headers.get('Content-Type') ?? '';
  if (path.endsWith('.js')) return /javascript|ecmascript/i.test(type);
  if (path.endsWith('.css')) return /^text\/css/i.test(type);
  if (path.endsWith('/')) return /^text\/html/i.test(type);
  return true;
}

/** Null when it is too long, or stops coming. */
export async function wholeBody(answer: Response): Promise<Uint8Array<ArrayBuffer> | null> {
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let length = 0;
  const reader = answer.body?.getReader();
  while (reader) {
    const piece = await soon(reader.read(), WAIT);
    if (piece?.done) break;
    length += piece?.value.length ?? Number.POSITIVE_INFINITY;
    if (!piece || length > BYTES.asset) {
      void reader.cancel().catch(() => undefined);
      return null;
    }
    pieces.push(piece.value);
  }
  return new Uint8Array(await new Blob(pieces).arrayBuffer());
}
