import {metresApart, validPosition} from '../../../shared/ground.ts';
import {blendCameraFrames, mobilityZoomPitchLimit} from '../camera/camera.ts';
import {DRIVER_PICKUP_FRAME, driverFrameShare, driverPickupFrame} from '../camera/camera-driver.ts';
import type {CameraFrame, LatLng, MapMode, PoseFix} from '../types.ts';
import type {MapScene} from './map-scene.ts';

/** On a driver's own map: an offer and the first metres of the way to it show car and pickup together. */
export class DriverFrame {
  readonly #scene: MapScene;
  driverOffer = false;
  /** The offer's route is looked at as a whole, without the car. */
  driverOfferPreview = false;

  /** Where the driver accepted. */
  #origin: LatLng | null = null;
  #releaseAt: number | null = null;
  #releaseFrame = 0;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** Before the scene takes the mode; true when an offer has ended without a ride. */
  enterMode(mode: MapMode, {offer, offerPreview}: {offer: boolean; offerPreview: boolean}): boolean {
    const {driver, mode: before, car} = this.#scene;
    if (!driver) return false;
    const ended = this.driverOffer && mode !== 'navigation' && mode !== 'approach';
    const starts = mode === 'approach' && (this.driverOffer || before !== 'approach');
    this.driverOffer = offer && mode === 'approach';
    this.driverOfferPreview = this.driverOffer && offerPreview;
    if (starts || this.driverOffer || mode !== 'approach') {
      const place = car.rawLocation ?? car.pose;
      this.#origin = mode === 'approach' && !this.driverOffer && validPosition(place) ? place : null;
      this.#releaseAt = null;
    }
    return ended;
  }

  frame(follow: CameraFrame, width: number, height: number): CameraFrame | null {
    const {driver, passenger, mode, content, car, rendering} = this.#scene;
    const {target} = content;
    const framed = driver && mode === 'approach' && !this.driverOfferPreview;
    if (!framed || !validPosition(target) || !validPosition(car.pose)) return null;
    const share = this.driverOffer ? 1 : driverFrameShare(this.#releaseAt, performance.now());
    if (share <= 0) return null;
    const frame = driverPickupFrame({
      follow,
      pose: car.pose,
      target,
      width,
      height,
      offer: this.driverOffer,
      pitchLimit: rendering.nativeSpatialEnabled()
        ? zoom => mobilityZoomPitchLimit(zoom, passenger && rendering.cityOverview())
        : null,
    });
    return frame && share < 1 ? blendCameraFrames(follow, frame, share) : frame;
  }

  /** The first fix that shows the car on its way hands the camera back to following. */
  noteDriverDeparture({lat, lng, speed}: PoseFix): void {
    const {driver, mode, camera} = this.#scene;
    if (!driver || mode !== 'approach' || this.driverOffer || this.#releaseAt !== null) return;
    if (!this.#origin) {
      this.#origin = {lat, lng};
      return;
    }
    const {releaseMetres, releaseSpeed, releaseMs} = DRIVER_PICKUP_FRAME;
    const moved = metresApart({lat, lng}, this.#origin);
    if (moved < releaseMetres && !((speed ?? 0) >= releaseSpeed)) return;
    this.#releaseAt = Math.max(performance.now(), camera.cameraTransitionUntil);
    this.#handBack(this.#releaseAt + releaseMs + 50);
  }

  /** A car that moves is painted anyway; one that stands still needs frames for the camera. */
  #handBack(until: number): void {
    const scene = this.#scene;
    const {map} = scene;
    cancelAnimationFrame(this.#releaseFrame);
    const step = (now: number) => {
      if (scene.destroyed || scene.map !== map || this.#releaseAt === null) return;
      if (!scene.car.animation && scene.loaded && scene.camera.follow && scene.isVisible()) scene.renderPose();
      if (now < until) this.#releaseFrame = requestAnimationFrame(step);
    };
    this.#releaseFrame = requestAnimationFrame(step);
  }
}
