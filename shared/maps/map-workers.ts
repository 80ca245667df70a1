import {getGlobalDispatcher, prewarm} from 'maplibre-gl';
import {growingPauses} from '../connection.ts';
import {page} from '../page-scope.ts';

const AGAIN = 5000; // ms until a lost file is asked for once more
const SILENT = 60_000; // ms; a browser that keeps no files has the workers fetch theirs once more, also on a weak line

interface WorkerPool {
  /** Whoever needs the workers. */
  active: Record<number | string, boolean>;
  acquire(map: number | string): Promise<Worker[]>;
  start(): Promise<Worker[]>;
  restart(): Promise<void>;
}

/**
 * Starts the workers that all maps of the page share, and none before their file is there: one whose request hangs would
 * stay silent, and with it every map until the page is loaded anew. Where that happens all the same, or the file was lost
 * on the way, others take its place; the maps notice that by themselves.
 */
export async function startMapWorkers(address: string): Promise<void> {
  const dispatcher = getGlobalDispatcher();
  const pool: WorkerPool = Reflect.get(dispatcher, 'workerPool');
  const pause = growingPauses(AGAIN);
  const fetchFile = async () => {
    while (!(await fetched(address))) await pause();
  };

  let file = fetchFile();
  const start = pool.start.bind(pool);
  pool.start = () => file.then(start); // maps ask for them as well
  const acquire = pool.acquire.bind(pool);
  pool.acquire = async map => {
    const workers = await acquire(map);
    return pool.active[map] ? workers : new Promise(() => {}); // a map that has gone would fail without them
  };
  prewarm();
  for (let tries = 0; !(await Promise.race([run(await pool.start()), dispatcher.ping(SILENT)])); tries++) {
    if (tries > 0) await pause(); // the file came, and was of no use
    file = fetchFile();
    await file;
    await pool.restart();
  }
}

/** Settles with the first news of them; what goes wrong inside a worker that runs carries a message. */
function run(workers: Worker[]): Promise<boolean> {
  return new Promise(resolve => {
    for (const worker of workers) {
      worker.addEventListener('message', () => resolve(true), {once: true});
      worker.addEventListener('error', event => resolve(Boolean(event.message)), {once: true});
    }
  });
}

async function fetched(address: string): Promise<boolean> {
  return (page.fetchWhole?.(address) ?? Promise.resolve()).then(
    () => true,
    () => false,
  );
}
