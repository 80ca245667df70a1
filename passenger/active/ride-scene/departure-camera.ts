import {smoothUnit, unit} from '../../../shared/clamp.ts';
import {wrappedDifference} from '../camera/camera.ts';
import type {CameraFrame, Easing, Insets, LatLng, LngLat, VehiclePose} from '../types.ts';

/** The camera at one moment, and the car that it was looking at. */
export interface CameraOrigin {
  center: LatLng;
  bearing: number;
  zoom: number;
  pitch: number;
  padding: Insets;
  pose: VehiclePose | null;
}

type Car = LatLng & {heading?: number};

const LONGEST = 1800; // ms
const mix = (from: number, to: number, weight: number) => from + (to - from) * weight;

/**
 * Holds the composition that the map showed before the ride began, carried along with the car, and then rises from it
 * into the ride's own.
 */
export class DepartureCamera {
  readonly #origin: CameraOrigin;
  /** From the car. */
  readonly #offset: {center: LngLat; bearing: number} | null = null;
  #started: number | null = null;
  #duration = 0;
  #curve: Easing = smoothUnit;

  constructor(origin: CameraOrigin, car: Car | null) {
    this.#origin = {...origin, padding: {...origin.padding}};
    const {lng, lat} = origin.center;
    if (car && Number.isFinite(lng + lat)) {
      const bearing = wrappedDifference(origin.bearing, car.heading ?? 0);
      this.#offset = {center: [lng - car.lng, lat - car.lat], bearing};
    }
  }

  get rising(): boolean {
    return this.#started !== null;
  }

  reveal(now: number, duration: number, curve: Easing = smoothUnit): void {
    this.#started = now;
    this.#duration = Math.min(LONGEST, Math.max(0, duration));
    this.#curve = curve;
  }

  sample(destination: CameraFrame, now: number, car: Car | null): {options: CameraFrame; done: boolean} {
    const origin = this.#origin;
    const offset = car ? this.#offset : null;
    const progress =
      this.#started === null ? 0 : this.#duration === 0 ? 1 : unit((now - this.#started) / this.#duration);
    const w = this.#curve(progress);

    const from = car && offset ? (car.heading ?? 0) + offset.bearing : origin.bearing;
    const {center, bearing, zoom, pitch, padding} = destination;
    const side = (name: keyof Insets) => mix(origin.padding[name] ?? 0, padding[name] ?? 0, w);
    const options = {
      ...destination,
      center:
        car && offset
          ? ([
              mix(car.lng + offset.center[0], center[0], w),
              mix(car.lat + offset.center[1], center[1], w),
            ] satisfies LngLat)
          : center,
      bearing: from + w * wrappedDifference(bearing, from),
      zoom: mix(origin.zoom, zoom, w),
      pitch: mix(origin.pitch, pitch, w),
      padding: {top: side('top'), bottom: side('bottom'), left: side('left'), right: side('right')},
    };
    return {options, done: progress === 1};
  }
}
