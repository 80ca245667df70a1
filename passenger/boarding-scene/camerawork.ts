import type {PerspectiveCamera, Vector3} from 'three';
import type {DepartureAnchor} from '../../shared/mobility-map/contract.ts';
import type {BoardingPose} from '../boarding-door/boarding-door.ts';
import type {Choreography} from './choreography.ts';
import {
  alignVehicle,
  awayFrame,
  between,
  departed,
  type Frame,
  type HandoffTarget,
  handoffTarget,
  isFrame,
  matchPicture,
  type Sight,
  type Size,
} from './framing.ts';
import {approachSight, distanceFor, sightOf} from './sights.ts';

/**
 * Where the camera is and where on the screen the car stands: first exactly where its picture was, then in the room that
 * the window leaves for it, and at last where the ride's map shows it.
 */
export class Camerawork {
  #size: Size = {width: 0, height: 0};
  #room: Frame | null = null;
  #picture: Frame | null = null;
  /** Where the car was last, and where a phase found it. */
  #shown: Frame | null = null;
  #left: Frame | null = null;
  #handoff: HandoffTarget | null = null;
  #now: Sight | null = null;
  #start: Sight = approachSight(1);

  get size(): Size {
    return this.#size;
  }

  /** Nothing is where it was on a screen of another shape. */
  set size(size: Size) {
    this.#size = size;
    this.#left = null;
  }

  get #distance(): number {
    const {width, height} = this.size;
    return distanceFor(width && height ? width / height : 1);
  }

  leaveRoom(read: Frame | null | undefined): void {
    this.#room = isFrame(read) ? read : null;
  }

  framed = (): boolean => this.#room !== null;

  /** A phase goes on from where the one before it left the camera. */
  begin(): void {
    this.#start = this.#now ?? approachSight(this.#distance);
    this.#left = this.#shown;
    this.#picture = null;
    this.#handoff = null;
  }

  /** Before the first frame: lets the car begin where and as its picture shows it, for the picture to fade unnoticed. */
  matchPicture(container: Element, modelUrl: string, corners: Vector3[]): void {
    this.#picture = null;
    const match = this.#room && !this.#now ? matchPicture(container, modelUrl, corners) : null;
    if (!match) return;
    this.#start = match;
    this.#picture = match.car;
  }

  /** The window took another shape, and its picture another place. */
  followPicture(container: Element, modelUrl: string, corners: Vector3[]): void {
    if (this.#picture) this.#picture = matchPicture(container, modelUrl, corners)?.car ?? null;
  }

  /** Answers whether there is a use for the map's word; null says that no map takes the car over. */
  handOver(anchor: DepartureAnchor | null): boolean {
    const target = anchor && handoffTarget(anchor, this.size);
    if (anchor && !target) return false;
    this.#handoff = target;
    return true;
  }

  aim(camera: PerspectiveCamera, {phase, elapsed}: Choreography, pose: BoardingPose, corners: Vector3[]): void {
    const sight = sightOf(phase, pose, this.#distance, this.#start, this.#handoff);
    this.#now = sight;
    camera.position.copy(sight.eye);
    camera.lookAt(sight.target);

    const {size} = this;
    if (!this.#room || !size.width || !size.height) return;
    let frame = this.#room;
    if (phase === 'boarding' && this.#picture) frame = between(this.#picture, frame, pose.view);
    if (phase === 'departing')
      frame = between(this.#left ?? frame, this.#handoff ?? awayFrame(size), departed(elapsed));
    this.#shown = frame;
    alignVehicle(camera, size, corners, phase === 'arriving' ? 0 : pose.travel, frame); // what arrives rolls into its frame
  }
}
