import {MeshHandover} from '../layer/mesh-handover.ts';
import type {ProtectedOwner, RendererMap} from '../types.ts';
import {type GroundChoice, middleOf} from './ground-plan.ts';
import {boundsHold} from './metre-bounds.ts';
import type {SurfaceUpload} from './surface-drawing.ts';
import type {SurfaceReader} from './surface-reader.ts';

const STALE_MS = 600; // changed ground may still be shown so long

/** Ground that was built, with the state of the sources that it shows. */
interface AcceptedGround extends GroundChoice {
  readonly isEmpty: boolean;
  readonly revision: number;
  readonly sourceKey: string;
  /** The mapped grounds in it; undefined where it has none. */
  readonly environment: unknown;
}

interface Options {
  reader: SurfaceReader;
  memory: ProtectedOwner | undefined;
  /** Milliseconds of a clock that never goes back. */
  now: () => number;
  /** Changed ground has been shown for long enough. */
  onExpired: () => void;
}

/** Which ground stands, and whether it still tells the truth. */
export class StandingGround {
  readonly meshes: MeshHandover<AcceptedGround, SurfaceUpload>;
  /** There is newer ground than this to be shown, and another look is due. */
  isDirty = false;
  readonly #reader: SurfaceReader;
  readonly #now: () => number;
  readonly #onExpired: () => void;
  #staleSince: number | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor({reader, memory, now, onExpired}: Options) {
    this.#reader = reader;
    this.meshes = new MeshHandover(memory);
    this.#now = now;
    this.#onExpired = onExpired;
  }

  get accepted(): AcceptedGround | null {
    return this.meshes.accepted;
  }

  /** Without `isWrong` there is only more to show, and what stands may stay until then. */
  markChanged(isWrong: boolean): void {
    this.isDirty = true;
    if (!isWrong || this.#staleSince !== null) return;
    this.#staleSince = this.#now();
    this.#timer = setTimeout(this.#onExpired, STALE_MS + 1);
  }

  accept(ground: AcceptedGround, upload: SurfaceUpload): void {
    this.meshes.accept(ground, upload, upload.data.byteLength);
    this.#confirm();
  }

  /** A new look at the sources has found the same ground. */
  revise(changes: Partial<AcceptedGround>): void {
    if (this.accepted) this.meshes.accepted = {...this.accepted, ...changes};
    this.#confirm();
  }

  #confirm(): void {
    this.isDirty = false;
    this.#staleSince = null;
    clearTimeout(this.#timer);
  }

  /** It may be shown at this moment. */
  get isCurrent(): boolean {
    return this.accepted !== null && (this.#staleSince === null || this.#now() - this.#staleSince <= STALE_MS);
  }

  /** It reaches to every edge of the view. */
  fills(map: RendererMap): boolean {
    const coverage = this.accepted?.coverage;
    if (!coverage) return false;
    const [x, y] = middleOf(map);
    return (
      boundsHold(coverage, {west: x, east: x, north: y, south: y}) && boundsHold(coverage, this.#reader.coverage(map))
    );
  }

  /** Some of it is in the view. With `isHeld` nothing may be sent to the GPU at this moment. */
  isSeen(map: RendererMap, isHeld: boolean): boolean {
    const coverage = this.meshes.drawn(isHeld)?.coverage;
    if (!coverage) return false;
    const {lng, lat} = map.getCenter();
    const {west, east, south, north} = coverage.geographic;
    if (lng > west && lng < east && lat > south && lat < north) return true;
    const seen = this.#reader.coverage(map);
    return (
      coverage.west < seen.east &&
      coverage.east > seen.west &&
      coverage.north < seen.south &&
      coverage.south > seen.north
    );
  }

  /** Nothing is left to be done for this view. */
  isReady(map: RendererMap): boolean {
    return !this.isDirty && this.fills(map);
  }

  retire(): void {
    this.#confirm();
    this.meshes.retire();
  }
}
