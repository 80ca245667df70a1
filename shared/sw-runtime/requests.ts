import {soon} from '../in-time.ts';
import type {AppAssets} from './app-assets.ts';
import {type ShellCache, WAIT, wholeBody} from './shell-cache.ts';
import type {RequestEvent, WorkerScope} from './worker-scope.ts';

const OFFLINE_ANSWER = {
  error: 'Няма връзка със сървъра. Зареден е само интерфейсът. Поръчки, GPS и плащания изискват връзка.',
  code: 'OFFLINE_API',
};
const OFFLINE_NOTICE = 'Няма интернет връзка. Отворете приложението онлайн поне веднъж.';

/** The passenger's style sheets name these without the release. */
const MENU_TEXTURES = /^\/media\/menu-(film|edge)-(day|night)\.webp$/;

export type Paths = ReturnType<typeof createPaths>;

export function createPaths({app, shell}: AppAssets) {
  /** The passenger's files are known under /passenger/ too. */
  const canonical = (path: string) => (app === 'passenger' ? path.replace(/^\/passenger(?=\/)/, '') : path);
  const isShell = (path: string) => [shell, `${shell}index.html`].includes(canonical(path));
  return {canonical, isShell};
}

/** Answers what a page of the app asks for, or leaves the request to the browser. */
export function createRequestHandler(worker: WorkerScope, assets: AppAssets, files: ShellCache, paths: Paths) {
  const {app, version, shell, iconVersions = {}} = assets;
  const listed = new Set([...assets.required, ...assets.optional]);

  return function handle(event: RequestEvent): void {
    const {request} = event;
    const {origin, pathname, search} = new URL(request.url);
    if (origin !== worker.location.origin) return;
    if (/^\/api(\/|$)/.test(pathname)) {
      event.respondWith(passOn(event));
      return;
    }
    if (request.method !== 'GET' || request.headers.has('Authorization') || request.headers.has('Cookie')) return;

    if (request.mode === 'navigate' && paths.isShell(pathname)) {
      event.respondWith(answerNavigation());
      return;
    }
    const path = paths.canonical(pathname);
    const exactIcon = iconVersions[path] !== undefined && search === `?v=${iconVersions[path]}`;
    const ofRelease = search === `?v=${version}`;
    if (!listed.has(path) || !(search === '' || ofRelease || exactIcon)) return;
    const exact =
      exactIcon ||
      ofRelease ||
      path.startsWith('/shared/maps/chunks/') ||
      (app === 'passenger' && MENU_TEXTURES.test(path));
    event.respondWith(answerAsset(path, exact && request.cache === 'default'));
  };

  /** The service's answers go to the page as they are and are never kept. */
  async function passOn({request, clientId}: RequestEvent): Promise<Response> {
    async function tellPage() {
      const asking = clientId ? await worker.clients.get(clientId).catch(() => undefined) : undefined;
      asking?.postMessage({type: 'OSTREL_OFFLINE_API'});
    }
    const silence = setTimeout(tellPage, WAIT); // a dead line need not fail for minutes; the page asks whether it is one
    try {
      return await worker.fetch(request);
    } catch (failure) {
      if (request.signal.aborted) throw failure; // the page itself has given the question up
      await tellPage();
      return offline(JSON.stringify(OFFLINE_ANSWER), 'application/json');
    } finally {
      clearTimeout(silence);
    }
  }

  async function answerNavigation(): Promise<Response> {
    const kept = await files.take(shell);
    const asked = performance.now();
    try {
      const answer = await files.fetchAsset(shell, 'no-cache');
      if (app === 'passenger' && kept && [502, 503, 504].includes(answer.status)) return await offlineShell(kept);
      if (answer.redirected) return await followed(answer);
      if (!answer.ok) return answer;
      if (!kept) {
        await files.store(shell, answer.clone()).catch(() => undefined);
        return answer;
      }
      // Half a page would stay blank, so it has to be there whole before it takes the place of the one that is kept.
      const page = await soon(wholeBody(answer), WAIT - (performance.now() - asked));
      if (page) return copyOf(answer, page);
    } catch {
      // no network
    }
    return kept ? offlineShell(kept) : offline(OFFLINE_NOTICE, 'text/plain');
  }

  /** A browser refuses a page that came by way of another address; it has to go there itself. */
  async function followed(answer: Response): Promise<Response> {
    const {origin, pathname} = new URL(answer.url);
    if (origin !== worker.location.origin) throw new Error('Somebody else answers for the service.');
    return paths.isShell(pathname) ? copyOf(answer, answer.body) : Response.redirect(answer.url);
  }

  async function answerAsset(path: string, keptIsRight: boolean): Promise<Response> {
    const kept = keptIsRight && (await files.take(path));
    if (kept) return kept;
    try {
      const answer = await files.fetchAsset(path, 'no-cache');
      const stored = answer.ok && (await files.store(path, answer.clone()).catch(() => 'refused'));
      // Code of another release would not fit the page; without it the page does what it does without a network.
      const foreign = stored === 'of another release' && /\.(js|css)$/.test(path);
      return foreign ? Response.error() : answer;
    } catch {
      return (await files.take(path)) ?? offline(OFFLINE_NOTICE, 'text/plain');
    }
  }
}

/** The page as it was kept, marked so that it asks for the service before it trusts the connection. */
async function offlineShell(kept: Response): Promise<Response> {
  const page = (await kept.text()).replace(/<html(?=[\s>])/i, '<html data-offline-shell="true"');
  const answer = copyOf(kept, page);
  answer.headers.set('Cache-Control', 'no-store');
  answer.headers.set('X-Ostrel-Offline', '1');
  return answer;
}

function copyOf({status, statusText, headers: original}: Response, body: BodyInit | null): Response {
  const headers = new Headers(original);
  headers.delete('Content-Encoding');
  headers.delete('Content-Length');
  return new Response(body, {status, statusText, headers});
}

function offline(body: string, type: string): Response {
  return new Response(body, {
    status: 503,
    headers: {'Content-Type': `${type}; charset=utf-8`, 'Cache-Control': 'no-store'},
  });
}
