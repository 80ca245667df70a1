import {growingPauses} from '../../../shared/connection.ts';
import type {ScreenPoint} from '../types.ts';
import type {VehicleLayer, VehicleModule} from './city-parts.ts';
import {hasGraphics} from './gpu.ts';
import {loadOnce} from './load-once.ts';
import type {MapScene} from './map-scene.ts';
import {whenOnlineAgain} from './page-signals.ts';

const LAYER = 'vehicle-3d';
const LIGHT_MODE = 'Лек режим на автомобила';
const AGAIN = 30_000; // ms until a model that was not reached is asked for once more, at first

/** The detailed car: it comes only when a close 3D view needs it, and its module with it. */
export class VehicleModel {
  readonly #scene: MapScene;
  ready = false;
  loading = false;
  attempted = false;
  /** Once high quality has shown it, a later automatic step down keeps it. */
  kept = false;
  /** The model that the present layer draws. */
  url: string | null = null;
  /** It is wanted, and comes after the first of the city. */
  #held = false;
  /** Aborting it gives up waiting for a connection. */
  #waiting: AbortController | null = null;
  readonly #pause = growingPauses(AGAIN);

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  get layer() {
    const {map, loaded} = this.#scene;
    return loaded && map?.getLayer(LAYER) ? map.getLayer(LAYER) : undefined;
  }

  /** Middle of the drawn car in the container, px; null before its first draw. */
  screenPoint(width: number, height: number): ScreenPoint | null {
    const {layer} = this;
    const drawn = layer && 'implementation' in layer ? (layer.implementation as VehicleLayer) : null;
    return drawn?.screenPoint(width, height) ?? null;
  }

  load(): Promise<VehicleModule> | null {
    const {loadVehicle} = this.#scene.parts;
    return loadVehicle ? loadOnce(loadVehicle) : null;
  }

  /** Brings the layer in or takes it out, as tier and view allow; false when the map changed meanwhile. */
  async admit(): Promise<boolean> {
    const scene = this.#scene;
    const {map, generation, passenger, driver, rendering} = scene;
    if (rendering.highQuality() && (passenger || driver) && rendering.qualityPreference === 'auto') {
      if (scene.vehicleModelEligible()) this.kept = true;
    }
    if (!this.ready && !this.loading && !this.attempted && scene.vehicleModelEligible() && !this.layer) {
      const isCurrent = () => !scene.destroyed && scene.map === map && scene.generation === generation;
      const load = scene.geography.awaited ? null : this.load();
      this.#held = this.attempted = scene.geography.awaited;
      if (load) {
        this.loading = true;
        this.attempted = true;
        try {
          const module = await load;
          if (!isCurrent()) return false;
          if (!scene.vehicleModelEligible()) this.attempted = false;
          else if (map && hasGraphics(map)) this.#add(module); // without them the map is made anew, and asks again
        } catch (failure) {
          if (!isCurrent()) return false;
          this.#failed(failure, failure instanceof TypeError);
        } finally {
          if (isCurrent()) this.loading = false;
        }
      }
    }
    if (!scene.vehicleQualityAllowed()) this.retire();
    return true;
  }

  /** The city has come, or won't. */
  goOn(): void {
    if (!this.#held) return;
    this.#held = this.attempted = false;
    this.#scene.renderPose();
  }

  /** Takes the car off the map; the next close view loads the one that is due then. */
  retire(): void {
    if (!this.layer) return;
    this.#waiting?.abort();
    this.#scene.map?.removeLayer(LAYER);
    this.ready = false;
    this.attempted = false;
  }

  #add({vehicleLayer}: VehicleModule): void {
    const scene = this.#scene;
    const {map, passenger, driver, look} = scene;
    if (!map) return;
    const mine = () => scene.map === map && !scene.destroyed;
    this.url = scene.vehicleModelUrl();
    const layer = vehicleLayer(
      () => (scene.vehicleModelVisible() ? scene.car.vehiclePose() : null),
      (failure, unreachable) => {
        if (!mine()) return;
        this.ready = false;
        this.#failed(failure, unreachable);
        scene.renderPose();
      },
      () => {
        if (!mine()) return;
        this.ready = true;
        scene.options.onStatus('model', '');
        scene.renderPose();
      },
      {
        appearance: scene.options.appearance,
        modelUrl: this.url,
        ownVehicle: driver,
        captureProjection: () => scene.capturesVehicle(),
        onScreenProjection: projection => scene.vehicleProjected(projection),
        getThemeWeight: () => look.sceneMaterialWeight,
        getLampDaylight: () => look.passengerLampDaylight(),
        getRidePresentation: () => (scene.isVisible() ? scene.ridePresentationNow() : null),
        displayScale: passenger
          ? () => scene.passengerVehicleScale() * (driver ? Math.max(1, 2 ** (17.7 - map.getZoom())) : 1)
          : 3,
        minimumDisplayZoom: 0,
        development: scene.development,
      },
    );
    map.addLayer(layer);
  }

  #failed(failure: unknown, unreachable: boolean): void {
    console.warn('Vehicle model:', failure);
    this.#scene.options.onStatus('model', LIGHT_MODE);
    if (unreachable) this.#awaitConnection();
  }

  /** What the network alone withheld comes with it; any other failure would only repeat itself. */
  #awaitConnection(): void {
    this.#waiting?.abort();
    const waiting = new AbortController();
    this.#waiting = waiting;
    const again = () => {
      waiting.abort();
      this.retire();
      this.attempted = false;
      this.#scene.renderPose();
    };
    whenOnlineAgain(again, waiting.signal);
    void this.#pause().then(() => {
      if (!waiting.signal.aborted && navigator.onLine) again();
    });
  }

  /** The map goes, and the layer with it. */
  leaveMap(): void {
    this.#waiting?.abort();
    this.ready = false;
    this.loading = false;
    this.#held = this.attempted = false;
  }
}
