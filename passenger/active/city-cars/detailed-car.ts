import {type CarBatch, createBatch, deleteBatch} from './car-batch.ts';
import type {FleetMesh} from './fleet-mesh.ts';

const RETRY = 30_000; // ms

/**
 * A detailed mesh that close views put in place of the compact car. It is asked for in every frame that wants it; a
 * failure keeps the compact car, and a later frame is asked for to try again. Whoever drops this object drops a load on its
 * way, too.
 */
export class DetailedCar {
  readonly #load: () => Promise<FleetMesh>;
  readonly #repaint: () => void;
  #mesh: FleetMesh | null = null;
  #loading = false;
  /** Runs after a failure. */
  #retry: ReturnType<typeof setTimeout> | undefined;
  batch: CarBatch | null = null;

  constructor(load: () => Promise<FleetMesh>, repaint: () => void) {
    this.#load = load;
    this.#repaint = repaint;
  }

  async request(): Promise<void> {
    if (this.#mesh || this.#loading || this.#retry) return;
    this.#loading = true;
    try {
      this.#mesh = await this.#load();
      this.#repaint();
    } catch {
      this.#tryLater();
    } finally {
      this.#loading = false;
    }
  }

  /** Sends a mesh that is there to the graphics card. */
  build(gl: WebGL2RenderingContext, cars: WebGLBuffer): void {
    if (!this.#mesh || this.batch || this.#retry) return;
    this.batch = createBatch(gl, this.#mesh, cars);
    if (!this.batch) this.#tryLater();
  }

  #tryLater(): void {
    this.#retry = setTimeout(() => {
      this.#retry = undefined;
      this.#repaint();
    }, RETRY);
  }

  dispose(gl: WebGL2RenderingContext): void {
    clearTimeout(this.#retry);
    deleteBatch(gl, this.batch);
    this.batch = null;
  }
}
