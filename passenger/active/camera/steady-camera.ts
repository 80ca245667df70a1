import {clamp} from '../../../shared/clamp.ts';
import {metresApart} from '../../../shared/ground.ts';
import type {CameraFrame, LatLng} from '../types.ts';
import {wrappedDifference} from './camera.ts';
import {groundOffset, groundPoint, metreScale, onGround, seenFrom} from './ground-fit.ts';

/** How fast each part of the picture answers, 1/s; the larger the quicker. */
const PACE = {
  // Close behind the car the camera turns with it, or the house at the corner would come between. After the corner it comes
  // closer again (`closer`) without haste: the next one would send it away at once.
  near: {turn: 12, zoom: 2.6, closer: 1.6, tilt: 3, car: 4.5},
  // From above, a quick turn and its counter-turn pass unnoticed, as a car makes them around a block.
  calm: {turn: 2, zoom: 1.2, closer: 1, tilt: 1.4, car: 4.5},
};
/**
 * Degrees and steps of zoom by which the view may stay behind what it should show: a street that bends to and fro, or a
 * picture that opens by a hair and closes again, leaves it where it is.
 */
const PLAY = {near: 8, calm: 20, zoom: 0.04};
/** Degrees per second by which it makes up for that, with a car that drives and with one that stands. */
const DRIFT = {drives: 1, stands: 40};
const CREEPS = 2; // m/s; a car that stands moves as fast where its positions err
/** ms for which one that drives may wait for its next position: by what its phone says, or as far as can be seen. */
const PAUSE = {told: 3000, untold: 1200};
const LONGEST = 0.5; // s that one frame makes up for, however late it comes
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

/** Where the camera looks. It turns once the car has, and not with every bend. */
export class SteadyAim {
  #aim: {bearing: number; zoom: number} | null = null;
  #last = Number.POSITIVE_INFINITY;
  #car: LatLng | null = null;
  #drove = Number.NEGATIVE_INFINITY;
  /** It looks where it should. */
  settled = true;

  /** Something else holds the camera. */
  letGo(): void {
    this.#aim = null;
    this.settled = true;
  }

  /** Towards what the camera should show of a car that drives at `speed`, m/s, by its phone. */
  hold(wanted: CameraFrame, car: LatLng, {now, calm, speed}: {now: number; calm: boolean; speed: number}): CameraFrame {
    const seconds = clamp((now - this.#last) / 1000, 0, LONGEST);
    this.#last = now;
    if (this.#car && metresApart(this.#car, car) > CREEPS * seconds) this.#drove = now;
    this.#car = car;
    const {bearing, zoom} = this.#aim ?? wanted;
    const gap = wrappedDifference(wanted.bearing, bearing);
    const drives = now - this.#drove < (speed > CREEPS ? PAUSE.told : PAUSE.untold);
    const drift = (drives ? DRIFT.drives : DRIFT.stands) * seconds;
    const behind = clamp(Math.abs(gap) - drift, 0, calm ? PLAY.calm : PLAY.near) * Math.sign(gap);
    this.settled = behind === 0;
    this.#aim = {
      bearing: this.settled ? wanted.bearing : (wanted.bearing - behind + 360) % 360,
      zoom: clamp(zoom, wanted.zoom - PLAY.zoom, wanted.zoom + PLAY.zoom),
    };
    return {...wanted, ...this.#aim};
  }
}

/**
 * The hand that holds the camera. What the camera should show may change at once: with a corner, with a new road, when the
 * pickup comes into view. The picture follows without haste, without a jerk, and never loses the car on the way.
 */
export class SteadyCamera {
  /** Per second. */
  #speed = STILL;
  #last = Number.POSITIVE_INFINITY;
  #car: LatLng | null = null;
  /** The picture stands, as far as anybody could see. */
  settled = true;

  /** Something else held the camera: it sets off from wherever that is. */
  letGo(): void {
    this.#last = Number.POSITIVE_INFINITY;
  }

  /** The next frame between the one that is `shown` and the one that is `wanted` for a car. */
  sample(
    shown: CameraFrame,
    wanted: CameraFrame,
    car: LatLng,
    {now, calm = false}: {now: number; calm?: boolean},
  ): CameraFrame {
    const goesOn = this.#last <= now;
    const before = goesOn ? this.#car : null;
    // A camera at rest has had no frames to count the time by.
    const seconds = goesOn && !this.settled ? Math.min(LONGEST, (now - this.#last) / 1000) : 1 / 60;
    if (!goesOn) this.#speed = STILL;
    this.#last = now;
    this.#car = car;

    // What was shown goes along with a car that drives; one that is suddenly elsewhere is gone after.
    const moved = before ? metresApart(before, car) : 0;
    const from = picture(shown, before && moved < JUMP ? before : car);
    const to = picture(wanted, car);
    to.bearing = from.bearing + wrappedDifference(to.bearing, from.bearing);
    const speed = {...this.#speed};
    const next = {...from};
    const follow = (part: keyof Picture, rate: number) => {
      // A spring that never swings over.
      const gap = from[part] - to[part];
      const drift = (speed[part] + rate * gap) * seconds;
      const fade = Math.exp(-rate * seconds);
      next[part] = to[part] + (gap + drift) * fade;
      speed[part] = (speed[part] - rate * drift) * fade;
    };
    const pace = calm ? PACE.calm : PACE.near;
    follow('bearing', pace.turn);
    follow('zoom', moved > 0 && to.zoom > from.zoom ? pace.closer : pace.zoom);
    follow('pitch', pace.tilt);
    follow('right', pace.car);
    follow('forward', pace.car);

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
    Math.abs(wrappedDifference(one.bearing, other.bearing)) < 0.1 &&
    Math.abs(one.zoom - other.zoom) < 0.002 &&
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
