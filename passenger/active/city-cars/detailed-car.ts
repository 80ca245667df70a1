import {type CarBatch, createBatch, deleteBatch} from './car-batch.ts';
import type {FleetMesh} from './fleet-mesh.ts';

const RETRY = 30_000; // ms

/**
 * A detailed mesh that close views put in place of the compact car. It is asked for in every frame that wants it; a
 * failure keeps the compact car and is tried again later. Whoever drops this object drops a load on its way, too.
 */
export class DetailedCar {
  readonly #load: () => Promise<FleetMesh>;
  readonly #arrived: () => void;
  #mesh: FleetMesh | null = null;
  #loading = false;
  #retryAt = 0;
  batch: CarBatch | null = null;

  constructor(load: () => Promise<FleetMesh>, arrived: () => void) {
    this.#load = load;
    this.#arrived = arrived;
  }

  async request(now: number): Promise<void> {
    if (this.#mesh || this.#loading || now < this.#retryAt) return;
    this.#loading = true;
    try {
      this.#mesh = await this.#load();
      this.#arrived();
    } catch {
      this.#retryAt = performance.now() + RETRY;
    } finally {
      this.#loading = false;
    }
  }

  /** Sends a mesh that is there to the graphics card. */
  build(gl: WebGL2RenderingContext, cars: WebGLBuffer, now: number): void {
    if (!this.#mesh || this.batch || now < this.#retryAt) return;
    this.batch = createBatch(gl, this.#mesh, cars);
    if (!this.batch) this.#retryAt = now + RETRY;
  }

  dispose(gl: WebGL2RenderingContext): void {
    deleteBatch(gl, this.batch);
    this.batch = null;
  }
}
