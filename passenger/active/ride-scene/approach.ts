import type {DriverPosition, NavigationSnapshot, VehicleFix} from '../../../shared/records.ts';
import {serviceNow} from '../../../shared/service-clock.ts';
import type {ApproachActivity, ApproachState} from '../approach/approach-activity.ts';
import type {ApproachMapMarker} from '../approach/approach-marker.ts';
import type {LatLng} from '../types.ts';
import type {Scene} from './scene.ts';

const FOCUS_ZOOM = 17;
const AT_FLAG = 30; // m; nearer than this the pickup's flag stands where the label would

/** Says on the map what the coming car does, while it comes and the live events arrive. */
export class ApproachLabel {
  readonly #scene: Scene;
  readonly #activity: ApproachActivity | null = null;
  readonly #marker: ApproachMapMarker | null = null;
  /** When the shown state ends, ms since the epoch. */
  #expires = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(scene: Scene) {
    this.#scene = scene;
    const {announceApproach} = scene.options;
    if (!announceApproach) return;
    const focus = ({lat, lng}: LatLng) => void scene.setCenter([lat, lng], FOCUS_ZOOM);
    this.#activity = scene.rideParts.approachActivity?.() ?? null;
    this.#marker = scene.rideParts.approachMarker?.(focus, announceApproach) ?? null;
  }

  get #comes(): boolean {
    const {feed, ride} = this.#scene;
    return feed.connected && ride?.status === 'assigned';
  }

  navigation(snapshot: NavigationSnapshot | null): void {
    if (this.#comes) this.#activity?.navigation(snapshot);
  }

  /** Only a fix that names this very assignment tells what its car does. */
  observe(fix: DriverPosition & VehicleFix): void {
    const {ride} = this.#scene;
    const named = ride?.driver && fix.driver_id === ride.driver.id && fix.assigned_at === ride.times.assigned_at;
    if (!this.#activity || !this.#comes || !named || !fix.assigned_at) return;
    this.#activity.observe(fix, serviceNow());
    this.paint();
  }

  paint(): void {
    const {map, loaded, flatMap, destroyed, car, composition} = this.#scene;
    if (!this.#activity || destroyed) return;
    const now = serviceNow();
    const state = this.#comes ? this.#shown(this.#activity.read(now)) : null;
    const atFlag = car.pose !== null && composition.targetDistance(car.pose) < AT_FLAG;
    this.#marker?.paint(flatMap ?? (loaded ? map : null), flatMap !== null, state, atFlag);
    const expires = state?.expires ?? 0;
    if (expires === this.#expires) return;
    clearTimeout(this.#timer);
    this.#expires = expires;
    if (state) this.#timer = setTimeout(() => this.paint(), Math.max(1, expires - now));
  }

  /** A car that stands is drawn on its road, and its receiver may mean a house beside it. */
  #shown(state: ApproachState | null): ApproachState | null {
    const {targetPose} = this.#scene.car;
    return state?.kind === 'stopped' && targetPose ? {...state, point: targetPose} : state;
  }

  reset(): void {
    this.#activity?.reset();
    this.paint();
  }

  /** Before the map goes, or for good. */
  clear(): void {
    clearTimeout(this.#timer);
    this.#expires = 0;
    this.#marker?.clear();
  }
}
