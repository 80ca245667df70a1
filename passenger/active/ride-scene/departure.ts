import {smoothUnit, unit} from '../../../shared/clamp.ts';
import {validPosition} from '../../../shared/ground.ts';
import {page} from '../../../shared/page-scope.ts';
import {wrappedDifference} from '../camera/camera.ts';
import {reduced} from '../map-scene/motion.ts';
import type {CameraFrame, DepartureAnchor, Easing, VehiclePose} from '../types.ts';
import type {VehicleScreenBox} from '../vehicle/vehicle-screen-projection.ts';
import {DepartureCamera} from './departure-camera.ts';
import type {Scene} from './scene.ts';

/** The ride's side of the hand-over from the boarding stage, whose car lands on the one that this map draws. */
export class Departure {
  readonly #scene: Scene;
  /** Names the assignment; while it is there, the car's layer tells where it draws the car. */
  identity: unknown = null;
  /** Where the car was drawn when something covered the map: the camera looks there until it is seen again. */
  lastSeen: VehiclePose | null = null;
  #camera: DepartureCamera | null = null;
  #projection: VehicleScreenBox | null = null;
  #onFrame: ((anchor: DepartureAnchor) => void) | null = null;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** It owns the camera. */
  get holds(): boolean {
    return this.#camera !== null;
  }

  get rising(): boolean {
    return this.#camera?.rising === true;
  }

  readiness(rideId: string): 'ready' | 'pending' | 'unavailable' {
    const scene = this.#scene;
    const {ride, view, camera, car, route, model} = scene;
    const follows = camera.follow && view.mode === 'near' && !view.manualExplore;
    const starts = !scene.destroyed && ride?.id === rideId && ride.status === 'in_progress';
    if (!starts || !follows || !scene.highQuality() || reduced()) return 'unavailable';
    const drawn = scene.isVisible() && scene.loaded && validPosition(car.pose) && route.coordinates.length > 1;
    return drawn && model.ready && scene.hasGeography() ? 'ready' : 'pending';
  }

  prepare(identity: unknown, onFrame?: (anchor: DepartureAnchor) => void): DepartureAnchor | null {
    const {ride, map, view, composition, car, camera} = this.#scene;
    camera.measureContainer();
    if (identity === this.identity) return this.anchor();
    if (!ride || !map || this.readiness(ride.id) !== 'ready') return null;
    const origin = view.phaseOrigin ?? composition.cameraOrigin();
    if (!origin) return null;
    view.giveUpCamera();
    this.#camera = new DepartureCamera(origin, origin.pose ?? car.pose);
    this.identity = identity;
    this.#onFrame = onFrame ?? null;
    this.#scene.renderPose();
    return this.anchor();
  }

  anchor(): DepartureAnchor | null {
    const {map, car, camera} = this.#scene;
    if (!map || !validPosition(car.pose) || !this.#projection) return null;
    const {left = 0, top = 0} = camera.containerBox ?? {};
    return {
      ...this.#projection,
      x: left + this.#projection.x,
      y: top + this.#projection.y,
      relativeHeadingDeg: wrappedDifference(car.pose.heading, map.getBearing()),
      pitch: map.getPitch(),
    };
  }

  projected(projection: VehicleScreenBox | null): void {
    this.#projection = projection;
    const anchor = projection && this.#onFrame ? this.anchor() : null;
    if (anchor) this.#onFrame?.(anchor);
  }

  reveal(identity: unknown, durationMs = 1100, onFrame?: (anchor: DepartureAnchor) => void): boolean {
    const scene = this.#scene;
    if (identity !== this.identity || !this.#camera || scene.destroyed) return false;
    if (this.#camera.rising) return true;
    if (onFrame) this.#onFrame = onFrame;
    this.#camera.reveal(performance.now(), reduced() ? 0 : durationMs, riseCurve());
    scene.composition.keepPainting();
    return true;
  }

  cancel(): void {
    this.#camera = null;
    this.identity = null;
    this.#onFrame = null;
    this.#projection = null;
  }

  /** A finger took the camera: the rise is over, and whoever listens still hears of the car. */
  endRise(): void {
    if (this.rising) this.#camera = null;
  }

  /** The frame that it holds or rises from; else the frame itself. */
  holding(frame: CameraFrame, pose: VehiclePose, now: number): CameraFrame {
    if (!this.#camera) return frame;
    const {options, done} = this.#camera.sample(frame, now, pose);
    if (done) this.#camera = null;
    return options;
  }
}

/** The page's own curve for a change of scene, where it has one. */
function riseCurve(): Easing {
  const curve: unknown = page.OstrelMotion?.curve?.('scene');
  return typeof curve === 'function' ? progress => Number(curve(unit(progress))) : smoothUnit;
}
