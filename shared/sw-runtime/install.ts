import {type AssetRecord, readAssets} from './app-assets.ts';
import {createNotifications} from './notifications.ts';
import {createPaths, createRequestHandler} from './requests.ts';
import {createShellCache} from './shell-cache.ts';
import type {WorkerScope} from './worker-scope.ts';

/**
 * Makes this worker the one of an app: it keeps the release's own files for a start without a network and shows what
 * the server pushes. A new release waits until no page of the old one is open, so that no ride loses its page's files.
 */
export function installOstrelPwa(
  app: string,
  worker = globalThis as unknown as WorkerScope,
  record = (globalThis as {OstrelPwaAssets?: AssetRecord}).OstrelPwaAssets,
): void {
  const assets = readAssets(record, app, worker.location.origin);
  const files = createShellCache(worker, assets);
  const paths = createPaths(assets);
  const notifications = createNotifications(worker, app, paths);

  worker.addEventListener('install', event => event.waitUntil(files.install()));
  worker.addEventListener('activate', event =>
    event.waitUntil(files.forgetOthers().then(() => worker.clients.claim())),
  );
  worker.addEventListener('fetch', createRequestHandler(worker, assets, files, paths));
  worker.addEventListener('push', notifications.receive);
  worker.addEventListener('notificationclick', notifications.open);
}

declare global {
  interface PageNames {
    /** On the global scope of a worker, never of a page. */
    installOstrelPwa: typeof installOstrelPwa;
  }
}
