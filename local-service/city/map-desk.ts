import {Worker} from 'node:worker_threads';
import type {CityFile} from './city.ts';

export interface MapAnswer {
  id: number;
  file?: CityFile | null;
  failure?: unknown;
}

/** Has the map's files drawn on a thread of their own: one tile can take longer than everybody else would wait. */
export class MapDesk {
  readonly #waiting = new Map<number, (answer: MapAnswer) => void>();
  #thread: Worker | null = null;
  #asked = 0;

  /** The thread makes a city of its own, so it starts when the service no longer needs the processor for that. */
  open(): Worker {
    if (this.#thread) return this.#thread;
    const thread = new Worker(new URL('./map-thread.mjs', import.meta.url), {execArgv: []});
    thread.unref(); // the service alone decides how long it lives
    thread.on('message', (answer: MapAnswer) => {
      this.#waiting.get(answer.id)?.(answer);
      this.#waiting.delete(answer.id);
    });
    this.#thread = thread;
    return thread;
  }

  /** The answer for any address below `/map-tiles/`, query left out; null means 404. */
  file(address: string): Promise<CityFile | null> {
    return new Promise((resolve, reject) => {
      const id = ++this.#asked;
      this.#waiting.set(id, ({file = null, failure}) => (failure ? reject(failure) : resolve(file)));
      this.open().postMessage({id, address});
    });
  }

  async close(): Promise<void> {
    await this.#thread?.terminate();
  }
}
