import type {LatLngPair, LngLat} from '../types.ts';
import type {MapScene} from './map-scene.ts';

/** The journey's road: ahead, driven, and the flag that waits at its end while it draws itself. */
export class JourneyRoute {
  readonly #scene: MapScene;
  /** Never null; empty without a route. */
  coordinates: readonly LngLat[] = [];

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  setRoute(_geometry: readonly LatLngPair[] = [], _options: {approximate?: boolean; reveal?: boolean} = {}): void {}

  /** Draws the route once from the car; false when it shows at once instead. */
  revealRoute(): boolean {
    return false;
  }

  holdFlag(): void {}

  popFlag(_options: {animate?: boolean} = {}): void {}

  updateRoute(): void {
    this.#scene.updateMotionRoute();
  }

  /** Hands route and progress to the ribbon. */
  updateMotionRoute(): void {}

  updateFlatPassengerRoute(): void {}

  applyRouteMaterial(_options: {themeOnly?: boolean; themeWeight?: number} = {}): void {}

  invalidateRouteGeometry(): void {}

  clearPresentationRoute(): void {}

  /** Nobody sees the map: the stretch that was kept behind the car is not worth keeping. */
  forgetPresentation(): void {}

  /** Hides or shows the flat map's lines; the renderer's layers ask the scene themselves. */
  setHidden(_hidden: boolean): void {}
}
