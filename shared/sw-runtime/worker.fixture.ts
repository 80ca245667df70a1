/*
 * Stands in for the browser around the real worker code: it hands installOstrelPwa a scope whose
 * caches, pages, notifications and network are plain maps and arrays. run has to come before send
 * or request, since it registers the listeners that those two call. What the worker does flows
 * back into the shared collections, which the device exposes for tests to read. The server and
 * hasRoom are looked up at each call, so a test can replace them at any time, even after run.
 */
import type {AppRecord} from './app-assets.ts';
import {installOstrelPwa} from './install.ts';
import type {AppWindow, NotificationLook, WorkerScope} from './worker-scope.ts';

export const VERSION = 'a'.repeat(20);
const ORIGIN = 'https://taxi.test';

export interface Asked {
  address: string;
  options: RequestInit;
}

/** A worker on a device: its files, its notifications and pages, and a server that a test answers for. */
export function createDevice() {
  // Cache name to path to answer. A Map keeps the order of insertion, on which the eviction of the
  // oldest files relies.
  const disk = new Map<string, Map<string, Response>>();
  // One listener for each name, so a second run replaces the first worker's listeners.
  const listeners = new Map<string, (event: never) => void>();
  const asked: Asked[] = [];
  const windows: (AppWindow & {log: unknown[]})[] = [];
  const opened: string[] = [];
  const shown = new Map<string, {title: string; look: NotificationLook}>();

  const device = {
    disk,
    asked,
    opened,
    shown,
    /** Answers the worker's requests. */
    server: async (_asked: Asked): Promise<Response> => file('text'),
    /** Whether a file still finds room. */
    hasRoom: (_path: string) => true,

    open(path: string) {
      const log: unknown[] = [];
      const page = {
        url: ORIGIN + path,
        log,
        postMessage: (message: unknown) => log.push(message),
        focus: async () => log.push('focus'),
      };
      windows.push(page);
      return page;
    },

    /** Runs the app's worker; `record` changes what the release keeps. */
    run({app = 'passenger', digests = {}, ...record}: Partial<AppRecord> & {app?: string; digests?: object} = {}) {
      const own = {shell: '/', required: ['/'], optional: [], ...record};
      installOstrelPwa(app, worker, {version: VERSION, apps: {[app]: own}, digests: {...digests}});
    },

    /** Settles with all work that the worker has asked the browser to wait for. */
    async send(name: string, event: object = {}): Promise<void> {
      // Collected while the listener runs; a rejection in any of the work rejects send, and so a
      // failed installation reaches the test.
      const work: Promise<unknown>[] = [];
      listeners.get(name)?.({...event, waitUntil: (one: Promise<unknown>) => work.push(one)} as never);
      await Promise.all(work);
    },

    /** The worker's answer, or null when it leaves the request to the browser. */
    async request(path: string, {navigation = false, ...options}: RequestInit & {navigation?: boolean} = {}) {
      const request = new Request(new URL(path, ORIGIN), options);
      // The Request constructor refuses the mode navigate, and the property is read-only, so it is
      // defined over the finished object.
      Object.defineProperty(request, 'mode', {value: navigation ? 'navigate' : 'cors'});
      let answer: Promise<Response> | null = null;
      // The client id is an index into windows: 0 is the page that the test opened first, or no
      // page when none is open.
      const event = {request, clientId: '0', respondWith: (one: Promise<Response>) => (answer = one)};
      await device.send('fetch', event);
      // The cast is needed because the compiler does not see the assignment inside the callback;
      // the async function then waits for the promise.
      return answer as Response | null;
    },

    keeps: (version = VERSION, app = 'passenger') => [...(disk.get(`ostrel-${app}-shell-v3-${version}`)?.keys() ?? [])],
  };

  const worker = {
    location: {origin: ORIGIN},
    caches: {
      has: async (name: string) => disk.has(name),
      keys: async () => [...disk.keys()],
      delete: async (name: string) => disk.delete(name),
      async open(name: string) {
        const files = disk.get(name) ?? new Map<string, Response>();
        disk.set(name, files);
        // Origin and query fall away, so /app.js?v=1 and /app.js are the same file.
        const pathOf = (key: string | Request) => new URL(typeof key === 'string' ? key : key.url, ORIGIN).pathname;
        return {
          keys: async () => [...files.keys()].map(path => new Request(ORIGIN + path)),
          // A clone, because a body can be read only once and the kept file must serve again.
          match: async (key: string | Request) => files.get(pathOf(key))?.clone(),
          delete: async (key: string) => files.delete(key),
          async put(key: string, answer: Response) {
            // Thrown before the old entry is removed, so a failed write leaves the earlier copy in
            // place.
            if (!device.hasRoom(key)) throw new DOMException('The disk is full.', 'QuotaExceededError');
            // Setting an existing key would keep its old position; deleting it first makes the
            // file the newest.
            files.delete(key);
            files.set(key, answer);
          },
        };
      },
    },
    clients: {
      claim: async () => {},
      get: async (id: string) => windows[Number(id)],
      matchAll: async () => windows,
      openWindow: async (address: string) => opened.push(address),
    },
    registration: {
      scope: `${ORIGIN}/`,
      getNotifications: async ({tag}: {tag: string}) =>
        [...shown.values()].filter(({look}) => look.tag === tag).map(({look}) => look),
      // A notification with a tag replaces the one shown under the same tag; one without gets the
      // current count as its key.
      showNotification: async (title: string, look: NotificationLook) =>
        void shown.set(look.tag ?? String(shown.size), {title, look}),
    },
    fetch: (address: string | Request, options: RequestInit = {}) => {
      // A question given as a Request keeps empty options here: only what is passed beside it is
      // recorded.
      const question = {address: (typeof address === 'string' ? address : address.url).replace(ORIGIN, ''), options};
      asked.push(question);
      return device.server(question);
    },
    addEventListener: (name: string, listener: (event: never) => void) => listeners.set(name, listener),
  } as unknown as WorkerScope;

  return device;
}

const TYPES: Record<string, string> = {js: 'text/javascript', css: 'text/css'};

/** An answer as the release's server gives it. */
export function file(body: string | Uint8Array<ArrayBuffer>, headers: Record<string, string> = {}): Response {
  // The given headers come last, so a Content-Type among them replaces the HTML one.
  return new Response(body, {headers: {'Content-Type': 'text/html; charset=utf-8', ...headers}});
}

/**
 * A path without a known ending, such as / or /1.glb, counts as HTML.
 */
export const typeOf = (path: string) => TYPES[path.split('.').pop() ?? ''] ?? 'text/html';

/** The answer to a request that the server has sent on to another address. */
export function redirected(answer: Response, path: string): Response {
  // Both are read-only on a Response, and one built by hand is never redirected, so they are
  // defined on the object itself.
  Object.defineProperties(answer, {redirected: {value: true}, url: {value: new URL(path, ORIGIN).href}});
  return answer;
}

/**
 * The tag is in capitals, so code that looks for it has to ignore case; the version attribute is
 * what the worker compares with its own release.
 */
export const page = (text: string, version = VERSION) =>
  `<!doctype html><HTML lang="bg" data-asset-version="${version}">${text}</HTML>`;
