import {getGlobalDispatcher, prewarm} from 'maplibre-gl';
import {page} from '../page-scope.ts';

const AGAIN = 5000; // ms between two tries to get a lost file

interface WorkerPool {
  start(): Promise<Worker[]>;
  restart(): Promise<void>;
}

/**
 * Starts the workers that all maps of the page share. One whose file was lost on the way stays silent, and with it every map
 * until the page is loaded anew, so others take its place; the maps notice that by themselves.
 */
export async function startMapWorkers(address: string): Promise<void> {
  prewarm();
  const pool: WorkerPool = Reflect.get(getGlobalDispatcher(), 'workerPool');
  while (await isLost(await pool.start())) {
    while (!(await fetched(address))) await new Promise(resolve => setTimeout(resolve, AGAIN));
    await pool.restart();
  }
}

/** Settles with the first news of them; what goes wrong inside a worker that runs carries a message. */
function isLost(workers: Worker[]): Promise<boolean> {
  return new Promise(resolve => {
    for (const worker of workers) {
      worker.addEventListener('message', () => resolve(false), {once: true});
      worker.addEventListener('error', event => resolve(!event.message), {once: true});
    }
  });
}

async function fetched(address: string): Promise<boolean> {
  return (page.fetchWhole?.(address) ?? Promise.resolve()).then(
    () => true,
    () => false,
  );
}
