import {getGlobalDispatcher, prewarm} from 'maplibre-gl';
import {growingPauses} from '../connection.ts';
import {page} from '../page-scope.ts';

const AGAIN = 5000; // ms until a lost file is asked for once more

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
  const pause = growingPauses(AGAIN);
  for (let tries = 0; await isLost(await pool.start()); tries++) {
    if (tries > 0) await pause(); // the file came, and was of no use
    while (!(await fetched(address))) await pause();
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
