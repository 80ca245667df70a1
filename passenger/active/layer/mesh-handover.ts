import type {ProtectedOwner} from '../types.ts';

/**
 * A layer's meshes on their way from the page to the GPU. The newest one is what the layer stands for from the moment it
 * is accepted; until it has been sent, the one before it is still there to be drawn.
 */
export class MeshHandover<Mesh, Upload> {
  /** The newest mesh. Its owner may put a revised record of it in its place. */
  accepted: Mesh | null = null;
  /** The one on the GPU. */
  resident: Mesh | null = null;
  #upload: {readonly what: Upload; readonly bytes: number} | null = null;
  readonly #memory: ProtectedOwner | undefined;

  constructor(memory?: ProtectedOwner) {
    this.#memory = memory;
  }

  /** The newest mesh has not been sent yet. */
  get isWaiting(): boolean {
    return this.#upload !== null;
  }

  accept(mesh: Mesh, what: Upload, bytes: number): void {
    this.accepted = mesh;
    this.#upload = {what, bytes};
    this.#memory?.set('pending-upload', bytes);
  }

  /** What would be drawn now; while sending is held back, that is the mesh before the newest. */
  drawn(isHeld: boolean): Mesh | null {
    return isHeld && this.isWaiting ? this.resident : this.accepted;
  }

  /** Sends the newest mesh, once. */
  deliver(send: (upload: Upload, mesh: Mesh) => void): void {
    if (!this.#upload || this.accepted === null) return;
    send(this.#upload.what, this.accepted);
    this.#memory?.set('gpu-buffer', this.#upload.bytes);
    this.#memory?.set('pending-upload', 0);
    this.#upload = null;
    this.resident = this.accepted;
  }

  /** Nothing stands any more, and nothing is counted. */
  retire(): void {
    this.accepted = null;
    this.resident = null;
    this.#upload = null;
    this.#memory?.destroy();
  }
}
