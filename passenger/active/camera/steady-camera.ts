import {metresApart} from '../../../shared/ground.ts';
import type {CameraFrame, LatLng} from '../types.ts';
import {wrappedDifference} from './camera.ts';
import {groundOffset, groundPoint, metreScale, onGround, seenFrom} from './ground-fit.ts';

/** How fast each part of the picture answers, 1/s; the larger the quicker. */
const PACE = {turn: 4.5, zoom: 2.6, tilt: 3, car: 4.5};
const CALM = 0.45; // of that pace
const PAUSE = 1; // s without a frame; then the camera sets off gently again
const JUMP = 25; // m that no car drives from one frame to the next

interface Picture {
  bearing: number;
  zoom: number;
  pitch: number;
  /** The car's way to the middle of the view, px. */
  right: number;
  forward: number;
}

const STILL: Picture = {bearing: 0, zoom: 0, pitch: 0, right: 0, forward: 0};

/**
 * The hand that holds the camera. What the camera should show may change at once: with a corner, with a new road, when the
 * pickup comes into view. The picture follows without haste, without a jerk, and never loses the car on the way.
 */
export class SteadyCamera {
  /** Per second. */
  #speed = STILL;
  #last = Number.NEGATIVE_INFINITY;
  #car: LatLng | null = null;
  /** The picture stands, as far as anybody could see. */
  settled = true;

  /** Something else held the camera: it sets off from wherever that is. */
  letGo(): void {
    this.#last = Number.NEGATIVE_INFINITY;
  }

  /**
   * The next frame between the one that is `shown` and the one that is `wanted` for a car. A `calm` hand lets a quick
   * turn and its counter-turn pass, as a car makes them around a block.
   */
  sample(
    shown: CameraFrame,
    wanted: CameraFrame,
    car: LatLng,
    {now, calm = false}: {now: number; calm?: boolean},
  ): CameraFrame {
    const passed = (now - this.#last) / 1000;
    const goesOn = passed >= 0 && passed <= PAUSE;
    const before = goesOn ? this.#car : null;
    // A camera at rest has had no frames to count the time by.
    const seconds = goesOn && !this.settled ? passed : 1 / 60;
    if (!goesOn) this.#speed = STILL;
    this.#last = now;
    this.#car = car;

    // What was shown goes along with a car that drives; one that is suddenly elsewhere is gone after.
    const from = picture(shown, before && metresApart(before, car) < JUMP ? before : car);
    const to = picture(wanted, car);
    to.bearing = from.bearing + wrappedDifference(to.bearing, from.bearing);
    const speed = {...this.#speed};
    const next = {...from};
    const follow = (part: keyof Picture, pace: number) => {
      // A spring that never swings over.
      const gap = from[part] - to[part];
      const drift = (speed[part] + pace * gap) * seconds;
      const fade = Math.exp(-pace * seconds);
      next[part] = to[part] + (gap + drift) * fade;
      speed[part] = (speed[part] - pace * drift) * fade;
    };
    const share = calm ? CALM : 1;
    follow('bearing', PACE.turn * share);
    follow('zoom', PACE.zoom * share);
    follow('pitch', PACE.tilt * share);
    follow('right', PACE.car);
    follow('forward', PACE.car);

    this.settled = alike(next, to);
    this.#speed = this.settled ? STILL : speed;
    return this.settled ? wanted : frame(next, wanted, car);
  }
}

/** Whether nobody could tell the two frames apart. */
export function looksAlike(one: CameraFrame, other: CameraFrame, car: LatLng): boolean {
  return alike(picture(one, car), picture(other, car));
}

function alike(one: Picture, other: Picture): boolean {
  return (
    Math.abs(wrappedDifference(one.bearing, other.bearing)) < 0.05 &&
    Math.abs(one.zoom - other.zoom) < 0.001 &&
    Math.abs(one.pitch - other.pitch) < 0.05 &&
    Math.hypot(one.right - other.right, one.forward - other.forward) < 0.3
  );
}

function picture({center: [lng, lat], bearing, zoom, pitch}: CameraFrame, car: LatLng): Picture {
  const scale = metreScale(zoom, car.lat);
  const {right, forward} = seenFrom(bearing, groundOffset(car, {lng, lat}));
  return {bearing, zoom, pitch, right: right * scale, forward: forward * scale};
}

function frame({bearing, zoom, pitch, right, forward}: Picture, {padding}: CameraFrame, car: LatLng): CameraFrame {
  const scale = metreScale(zoom, car.lat);
  const middle = onGround(bearing, {right: right / scale, forward: forward / scale});
  return {center: groundPoint(car, middle), bearing, zoom, pitch, padding};
}
