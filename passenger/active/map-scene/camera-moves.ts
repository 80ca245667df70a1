import type {EaseToOptions} from 'maplibre-gl';
import {type CameraAction, passengerCameraTransition} from '../camera.ts';
import type {Easing, FitOptions, Insets, LatLng, LatLngPair, Motion, RendererMap, ScreenPoint} from '../types.ts';
import type {MapScene} from './map-scene.ts';
import {reduced} from './motion.ts';

/** Every move of the camera but the frames in which it rides with the car. */
export class CameraMoves {
  readonly #scene: MapScene;
  /** The camera stays with the car. */
  follow = false;
  /** Latitude first; asked for before there was a map. */
  center: LatLngPair | null = null;
  padding: Insets | null = null;
  overviewPadding: Insets | null = null;
  /** Until then (`performance.now()`) a discrete move owns the camera and no follow frame may jump. */
  transitionUntil = 0;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  recenter(): void {}

  overview(): void {}

  async setCenter(
    center: LatLngPair,
    _zoom = 16,
    _options: Omit<EaseToOptions, 'center' | 'zoom'> = {},
  ): Promise<void> {
    this.center = center;
  }

  fitBounds(_points: readonly LatLngPair[], _options: FitOptions = {}): void {}

  /** Centres the flat map. */
  centerFallback(_point: LatLng): void {}

  stopFollow(_deferDetail = false): void {
    this.follow = false;
    this.#scene.options.onFollow(false);
  }

  vehicleScreenPoint(): ScreenPoint | null {
    return null;
  }

  setViewportInsets(_insets: Partial<Insets> = {}, _motion?: Motion): void {}

  cancelInsetEase(_options: {settle?: boolean} = {}): void {}

  /** Timing of a discrete move; under reduced motion it is a jump. */
  transition(action: CameraAction, otherMs: number): {duration: number; easing?: Easing} {
    const {passenger, driver} = this.#scene;
    if (passenger && !driver) return passengerCameraTransition(action, reduced());
    return {duration: reduced() ? 0 : otherMs};
  }

  /** Where the container stands in the window; `vehicleScreenPoint` builds on it. */
  measureContainer(): void {}

  /** Runs `then` once after the move that runs now, or in the next task. */
  afterSettles(_map: RendererMap, then: () => void): void {
    setTimeout(then, 0);
  }
}
