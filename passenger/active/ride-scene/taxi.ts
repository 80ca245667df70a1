import {validPosition} from '../../../shared/ground.ts';
import {page} from '../../../shared/page-scope.ts';
import type {VehicleRecord} from '../../../shared/records.ts';
import type {RendererMap} from '../types.ts';
import type {Scene} from './scene.ts';

const MODEL_WAIT = 3000; // ms that the taxi's first framing waits for its model
const LOOK_AGAIN = 3050;
const CURTAIN = 700; // ms from a ready map until it is surely seen, car or not

interface Models {
  vehicle: VehicleRecord | null;
  /** The detailed model that may stand for this very car. */
  model: string | null;
  /** The car that pictures show for it. */
  shape: string | null;
}

/** Which car is drawn for the assigned one, and when it is first seen. */
export class RideTaxi {
  readonly #scene: Scene;
  #models: Models = {vehicle: null, model: null, shape: null};
  /** It was reported as drawn in view. */
  framed = false;
  #framingReported = false;
  #waitsSince = 0;
  /** When the first map was ready. */
  #readyAt = Number.POSITIVE_INFINITY;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** The map whose first frame with the model is waited for, and the one that has drawn it. */
  #watchedMap: RendererMap | null = null;
  #drawnMap: RendererMap | null = null;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** Resolved once for each record of a vehicle, since frames ask. */
  models(): Models {
    const vehicle = this.#scene.ride?.driver?.vehicle ?? null;
    if (vehicle !== this.#models.vehicle) {
      const registry = page.VehiclePresentation;
      this.#models = {
        vehicle,
        model: registry?.companyVehicleModel(vehicle)?.assets.map ?? null,
        shape: registry?.describedVehicleModel(vehicle)?.assets.map ?? null,
      };
    }
    return this.#models;
  }

  /** The map may still carry the model of another car. A car without one leaves it there, unseen. */
  retireModel(): void {
    const {model} = this.#scene;
    const due = this.models().model;
    if (due && model.layer && model.url !== due) model.retire();
  }

  /** An assigned car is followed, near or far: its model is drawn at every zoom of that. */
  approaches(): boolean {
    const {ride, car, composition} = this.#scene;
    const followed = composition.hasNearVehicle() || composition.approachOverviewWeight > 0;
    return ride?.status === 'assigned' && validPosition(car.pose) && followed;
  }

  /** The passenger may look at the map already, so the camera may no longer cut to the car. */
  wasSeen(now: number): boolean {
    return this.framed || now > this.#readyAt + CURTAIN;
  }

  noteReady(): void {
    this.#readyAt = Math.min(this.#readyAt, performance.now());
  }

  // ── The first sight of it ──────────────────────────────────────────────────────────────────────────────────────

  forgetFraming(): void {
    this.framed = false;
    this.#framingReported = false;
    this.#waitsSince = 0;
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /** After every painted pose. */
  reportFraming(): void {
    const {map, loaded, camera, car, options, found} = this.#scene;
    if (this.framed || !map || !loaded || !camera.follow || !validPosition(car.pose)) return;
    if (this.#waitsForModel(map)) {
      if (!this.#framingReported) {
        this.#framingReported = true;
        options.onRideFraming?.();
      }
      this.#watchModel(map);
      return;
    }
    this.framed = true;
    found.framed();
    options.onRideFramed?.();
  }

  #waitsForModel(map: RendererMap): boolean {
    if (this.#drawnMap === map || !this.approaches() || !this.#scene.vehicleQualityAllowed()) return false;
    const now = performance.now();
    this.#waitsSince ||= now;
    return now - this.#waitsSince < MODEL_WAIT;
  }

  #watchModel(map: RendererMap): void {
    const scene = this.#scene;
    const id = scene.ride?.id;
    this.#timer ??= setTimeout(() => {
      if (!scene.destroyed && scene.map === map && scene.ride?.id === id) scene.renderPose();
    }, LOOK_AGAIN);
    if (!scene.model.ready || this.#watchedMap === map) return;
    this.#watchedMap = map;
    map.once('render', () => {
      if (scene.destroyed || scene.map !== map) return;
      this.#drawnMap = map;
      scene.renderPose();
    });
  }
}
