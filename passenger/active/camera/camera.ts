import {clamp, smoothUnit, unit} from '../../../shared/clamp.ts';
import type {RideStatus} from '../../../shared/records.ts';
import type {
  CameraFrame,
  DisplayMode,
  Easing,
  Insets,
  LatLng,
  LngLat,
  MapMode,
  QualityTier,
  VehiclePose,
} from '../types.ts';

/*
 * Where the camera of a ride looks. Everything here takes plain values and answers new ones; nothing moves the car,
 * guesses a position or touches the map. Angles are degrees, bearings compass directions, distances metres.
 */

/** Vertical. */
export const PASSENGER_FIELD_OF_VIEW = 40;
export const PASSENGER_NAVIGATION_VEHICLE_SCALE = 1.65;
/** Of a 3D map, also for a two-finger tilt. */
export const MOBILITY_MAX_PITCH = 62;
export const PASSENGER_STRAIGHT_ZOOM_FLOOR = 17.7;
export const PASSENGER_BEND_ZOOM_FLOOR = 17.4;
export const PASSENGER_APPROACH_FRAMING_DISTANCE = 900;
export const PASSENGER_ARRIVAL_FRAMING_DISTANCE = 320;
/** Closer than this, car and target are one place to the eye. */
export const PASSENGER_PAIR_MINIMUM_DISTANCE = 8;

export type CameraState =
  | 'IDLE_CITY'
  | 'CAR_NEARBY'
  | 'APPROACH_FRAMING'
  | 'CAR_APPROACHING'
  | 'ARRIVAL'
  | 'UPCOMING_TURN'
  | 'OPEN_ROAD'
  | 'ACTIVE_RIDE'
  | 'PICKUP_OVERVIEW';

/** The next turn as the road is drawn. */
export interface TurnFraming {
  /** Along the road to where the outgoing street begins. */
  distance: number;
  incomingHeading: number;
  outgoingHeading: number;
  /** Outgoing minus incoming, the shorter way. */
  angle: number;
}

/** What is measured once for each accepted fix and holds for every frame until the next. */
export interface FollowContext {
  /** Metres per second. */
  speed?: number | undefined;
  /** Infinite when no bend is within reach. */
  nextTurnDistance?: number | undefined;
  /** Road ahead that the camera may trust. */
  routeAheadDistance?: number | undefined;
  turnFraming?: TurnFraming | null | undefined;
}

interface View {
  quality?: QualityTier | undefined;
  displayMode?: DisplayMode | undefined;
  /** The low tier keeps a tilted view. */
  native3dOnLow?: boolean | undefined;
}

/** The signed turn from `b` to `a`, the shorter way; exactly half a turn reads −180. */
export function wrappedDifference(a: number, b: number): number {
  return ((((a - b + 180) % 360) + 360) % 360) - 180;
}

/** All four sides, each finite and not negative. */
export function cleanInsets(insets: Partial<Insets>): Insets {
  const side = (value: number | undefined) => (Number.isFinite(value) ? Math.max(0, value ?? 0) : 0);
  return {
    top: side(insets.top),
    bottom: side(insets.bottom),
    left: side(insets.left),
    right: side(insets.right),
  };
}

/** The given insets, or those of the page's own panels. */
export function cameraInsets(insets: Partial<Insets> | null | undefined, width: number): Insets {
  if (insets) return cleanInsets(insets);
  return isPhone(width) ? {top: 84, bottom: 160, left: 0, right: 0} : {top: 72, bottom: 160, left: 16, right: 16};
}

const isPhone = (width: number) => width < 760;

export function rideCameraState({
  status,
  speed = 0,
  targetDistance = Number.POSITIVE_INFINITY,
  nextTurnDistance = Number.POSITIVE_INFINITY,
}: {
  status?: RideStatus | null | undefined;
  speed?: number | undefined;
  targetDistance?: number | undefined;
  nextTurnDistance?: number | undefined;
}): CameraState {
  switch (status) {
    case null:
    case undefined:
      return 'IDLE_CITY';
    case 'waiting':
      return 'CAR_NEARBY';
    case 'assigned':
      if (targetDistance < 90) return 'CAR_NEARBY';
      return targetDistance <= PASSENGER_APPROACH_FRAMING_DISTANCE ? 'APPROACH_FRAMING' : 'CAR_APPROACHING';
    case 'in_progress':
      if (targetDistance <= PASSENGER_ARRIVAL_FRAMING_DISTANCE) return 'ARRIVAL';
      if (nextTurnDistance < 120) return 'UPCOMING_TURN';
      return speed > 11 ? 'OPEN_ROAD' : 'ACTIVE_RIDE';
    default:
      return 'PICKUP_OVERVIEW';
  }
}

export function passengerPitch(
  quality: QualityTier | undefined,
  mode: MapMode = 'navigation',
  displayMode: DisplayMode = '3d',
  native3dOnLow = false,
): number {
  if (displayMode === '2d') return 0;
  if (quality === 'low') return native3dOnLow ? 36 : 0;
  return mode === 'approach' ? 60 : 56;
}

/** The map lies flat from afar and may tilt fully near the street. */
export function mobilityZoomPitchLimit(zoom: number, cityOverview = false): number {
  if (!Number.isFinite(zoom)) return MOBILITY_MAX_PITCH;
  if (!cityOverview) return MOBILITY_MAX_PITCH * smoothUnit((zoom - 13) / 3.4);
  const city = 26 * smoothUnit((zoom - 11.3) / 1.05);
  return city + (MOBILITY_MAX_PITCH - city) * smoothUnit((zoom - 12.5) / 3.65);
}

interface ZoomCamera {
  update(next: {zoom: number; pitch: number}, options?: {spatial?: boolean; pitchScale?: number}): {pitch?: number};
}

/** Flattens the view while zooming out and gives the passenger's own tilt back while zooming in again. */
export function mobilityZoomCamera({cityOverview = false} = {}): ZoomCamera {
  let last: {wished: number; requested: number; returned: number} | null = null;
  const same = (a: number, b: number) => Math.abs(a - b) <= 1e-7;

  return {
    update(next, {spatial = true, pitchScale = 1} = {}) {
      const requested = next.pitch;
      if (!spatial || !Number.isFinite(requested)) {
        last = null;
        return {};
      }
      const unchanged = last && (same(requested, last.requested) || same(requested, last.returned));
      const wished = last && unchanged ? last.wished : requested;
      const limit = mobilityZoomPitchLimit(next.zoom, cityOverview) * pitchScale;
      const returned = Math.max(0, Math.min(wished, limit));
      last = {wished, requested, returned};
      return {pitch: returned};
    },
  };
}

const ACTION_MS = {
  projection: 320, // 2D or 3D
  center: 360,
  frame: 440,
  recenter: 440,
};

export type CameraAction = keyof typeof ACTION_MS;

const easeOut: Easing = progress => 1 - (1 - progress) ** 3;

export function passengerCameraTransition(action: CameraAction, reducedMotion = false) {
  return {duration: reducedMotion ? 0 : ACTION_MS[action], easing: easeOut};
}

/** How fast a car that has been out of touch is seen to drive to where it is: so many m/s, or times as fast as it drives itself. */
const CHASE = {least: 33, times: 2.5};
const LONGEST = 5000; // ms that a car glides from one fix to the next, unless it has further to drive

/**
 * How long the car glides from one fix to the next: as long as the fixes lie apart, on every tier, so that a car
 * that reports every five seconds neither jumps nor stands still in between.
 */
export function poseTransitionTiming({
  elapsedMs,
  hasPrevious = false,
  immediate = false,
  reducedMotion = false,
  path = null,
  speed = 0,
}: {
  elapsedMs: number;
  hasPrevious?: boolean;
  quality?: QualityTier;
  immediate?: boolean;
  reducedMotion?: boolean;
  /** What the car drives there, m, where that is known: after a longer silence it does so if it is soon there. */
  path?: number | null;
  /** At which it drives itself, m/s. */
  speed?: number | undefined;
}): {interpolate: boolean; duration: number} {
  const chase = (1000 * (path ?? 0)) / Math.max(CHASE.least, CHASE.times * speed);
  const knownWay = path !== null && chase <= LONGEST;
  const interpolate = hasPrevious && elapsedMs > 0 && (elapsedMs <= 15_000 || knownWay);
  const glides = interpolate && !immediate && !reducedMotion;
  return {interpolate, duration: glides ? Math.max(350, Math.min(LONGEST, elapsedMs), chase) : 0};
}

/** 0 standing to 1 at 22 m/s. */
const haste = (speed = 0) => (Number.isFinite(speed) ? smoothUnit(speed / 22) : 0);

/** 1 from 18 m before a turn, 0 from 160 m. */
const turnNearness = (distance: number) => 1 - smoothUnit((distance - 18) / 142);

const RIDING: readonly (CameraState | undefined)[] = ['ACTIVE_RIDE', 'OPEN_ROAD', 'UPCOMING_TURN'];

function confirmedTurn(turn: TurnFraming | null | undefined): TurnFraming | null {
  if (!turn) return null;
  const {distance, incomingHeading, outgoingHeading, angle} = turn;
  return [distance, incomingHeading, outgoingHeading, angle].every(Number.isFinite) ? turn : null;
}

interface CameraProfile {
  zoom: number;
  pitch: number;
  /** How far the camera stands beside the line behind the car. */
  bearingOffset: number;
}

export function passengerCameraProfile({
  speed = 0,
  nextTurnDistance = Number.POSITIVE_INFINITY,
  routeAheadDistance = 0,
  turnFraming,
  state,
  mode = 'navigation',
}: FollowContext & {state?: CameraState | undefined; mode?: MapMode | undefined}): CameraProfile {
  const approach = mode === 'approach';
  const fast = haste(speed);
  const bend = Number.isFinite(nextTurnDistance) ? turnNearness(nextTurnDistance) : 0;

  let zoom = approach ? 17.7 - 0.37 * fast + 0.16 * bend : 17.95 - 0.37 * fast + 0.1 * bend;
  let pitch = approach ? 60 + 3 * fast - 1.5 * bend : 56 + 3 * fast - bend;
  let bearingOffset = approach ? 18 + 4 * fast - 3 * bend : 12 + 2 * fast - 2 * bend;

  if (state === 'CAR_NEARBY') {
    [zoom, pitch, bearingOffset] = [18.82, 62, 18];
  } else if (state === 'ARRIVAL') {
    [zoom, pitch, bearingOffset] = [18.35, 53, 10];
  } else if (state === 'UPCOMING_TURN') {
    zoom = Math.max(zoom, approach ? 17.67 : 17.9);
    pitch = Math.min(pitch, approach ? 58.5 : 56);
  }
  if (approach) return {zoom, pitch, bearingOffset};

  const cruising = state === 'ACTIVE_RIDE' || state === 'OPEN_ROAD';
  if ((!state || cruising) && Number.isFinite(routeAheadDistance)) {
    const ahead = smoothUnit((routeAheadDistance - 160) / 80);
    const clear = smoothUnit((nextTurnDistance - 120) / 100);
    zoom -= 0.5 * ahead * clear;
  }

  const turn = confirmedTurn(turnFraming);
  if (turn && RIDING.includes(state)) {
    // The first term takes the zoom-in towards a bend back, so that the street after it comes into view.
    const sharp = smoothUnit((Math.abs(turn.angle) - 30) / 60);
    zoom -= 0.1 * bend + turnNearness(turn.distance) * (0.3 + 0.15 * sharp);
  }
  const floor = !turn && cruising ? PASSENGER_STRAIGHT_ZOOM_FLOOR : PASSENGER_BEND_ZOOM_FLOOR;
  return {zoom: Math.max(zoom, floor), pitch, bearingOffset};
}

interface FollowCameraOptions extends View, FollowContext {
  pose: LatLng & {heading?: number | undefined; speed?: number | undefined};
  mode?: MapMode | undefined;
  /** Of the map's container, logical pixels. */
  width?: number;
  height?: number;
  insets?: Partial<Insets> | null | undefined;
  state?: CameraState | undefined;
  /** The view close behind the car. */
  near?: boolean;
}

/** The camera that rides with the car: behind it, with road in front of it, on every rendered frame. */
export function passengerFollowCamera({
  pose,
  quality = 'high',
  mode = 'navigation',
  displayMode = '3d',
  native3dOnLow = false,
  width = 0,
  height = 0,
  insets,
  state,
  speed = pose.speed ?? 0,
  nextTurnDistance,
  routeAheadDistance,
  turnFraming,
  near = false,
}: FollowCameraOptions): CameraFrame {
  const heading = pose.heading ?? 0;
  const low = quality === 'low';
  const flat = displayMode === '2d' || low;
  const riding = mode === 'navigation' && !low && RIDING.includes(state);

  const padding = cameraInsets(insets, width);
  const clearHeight = Math.max(0, height - padding.top - padding.bottom);
  padding.top += clearHeight * (near ? 0.08 : isPhone(width) ? 0.36 : 0.3);

  let {zoom, pitch, bearingOffset} = passengerCameraProfile({
    speed,
    nextTurnDistance,
    routeAheadDistance,
    turnFraming: low ? null : turnFraming,
    state,
    mode,
  });
  const turn = confirmedTurn(turnFraming);
  const turnDistance = turnFraming?.distance ?? Number.NaN;

  if (near) {
    const corner = Number.isFinite(turnDistance) ? 1 - smoothUnit((turnDistance - 8) / 62) : 0;
    const close = low ? 17.65 : flat ? 18.42 : mode === 'approach' ? 18.95 : 19.06;
    // A short clear strip steps back until the whole car fits.
    const strip = Math.min(0, Math.log2(Math.max(72, clearHeight) / 140));
    zoom = close + strip - 0.16 * haste(speed) - corner * (flat ? 0.14 : 0.28);
    if (!flat) {
      const outgoing = turnFraming?.outgoingHeading ?? Number.NaN;
      const lean = Number.isFinite(outgoing) ? clamp(0.32 * wrappedDifference(outgoing, heading), -18, 18) : 0;
      pitch = 48 + 2 * haste(speed) - 2 * corner;
      bearingOffset = 8 - lean * corner;
    }
  } else if (displayMode === '2d' && !low && mode === 'navigation') {
    // Without a horizon the view opens wider instead of tilting.
    zoom = state === 'ARRIVAL' ? 17.6 : 17.35 - 0.35 * haste(speed);
    if (riding && Number.isFinite(turnDistance)) zoom -= 0.18 * turnNearness(turnDistance);
  } else if (low) {
    zoom = 16.4;
  } else if (riding && turn) {
    const lean = clamp(0.45 * wrappedDifference(turn.outgoingHeading, heading), -30, 30);
    bearingOffset = clamp(bearingOffset - lean * turnNearness(turn.distance), -45, 45);
  }

  return {
    center: [pose.lng, pose.lat],
    bearing: flat ? heading : heading - bearingOffset,
    zoom,
    pitch: flat ? passengerPitch(quality, mode, displayMode, native3dOnLow) : pitch,
    padding,
  };
}

/** How a view of the whole route is fitted. */
export function passengerOverviewCamera({
  quality = 'high',
  displayMode = '3d',
  native3dOnLow = false,
  insets,
}: View & {insets?: Partial<Insets> | null | undefined} = {}) {
  return {
    padding: insets ? cleanInsets(insets) : {top: 100, bottom: 260, left: 48, right: 48},
    pitch: Math.min(quality === 'low' ? 24 : 36, passengerPitch(quality, 'navigation', displayMode, native3dOnLow)),
    bearing: 0,
    maxZoom: 16.6,
  };
}

const mix = (from: number, to: number, weight: number) => from + (to - from) * weight;

function mixInsets(from: Partial<Insets>, to: Partial<Insets>, weight: number): Insets {
  return {
    top: mix(from.top ?? 0, to.top ?? 0, weight),
    bottom: mix(from.bottom ?? 0, to.bottom ?? 0, weight),
    left: mix(from.left ?? 0, to.left ?? 0, weight),
    right: mix(from.right ?? 0, to.right ?? 0, weight),
  };
}

function mixCentres(from: LngLat, to: LngLat, weight: number): LngLat {
  return [mix(from[0], to[0], weight), mix(from[1], to[1], weight)];
}

/** Zooms through ground coverage, so that a blend towards a wide view never overshoots. */
export function blendCameraFrames(from: CameraFrame, to: CameraFrame, weight: number): CameraFrame {
  const w = unit(weight);
  if (w === 0) return from;
  if (w === 1) return to;
  return {
    center: mixCentres(from.center, to.center, w),
    bearing: (from.bearing + w * wrappedDifference(to.bearing, from.bearing) + 360) % 360,
    zoom: -Math.log2(mix(2 ** -from.zoom, 2 ** -to.zoom, w)),
    pitch: mix(from.pitch, to.pitch, w),
    padding: mixInsets(from.padding, to.padding, w),
  };
}

/** The camera that the map shows at the moment when a return begins. */
interface FollowReturnOrigin {
  center?: LatLng | null;
  bearing: number;
  zoom: number;
  pitch: number;
  padding?: Partial<Insets> | null;
}

/** Leads the camera back to a moving car. The first composition travels with the car, so it is never chased. */
export class PassengerFollowReturn {
  readonly #started: number;
  readonly #duration: number;
  readonly #offset: LngLat;
  readonly #bearingOffset: number;
  readonly #zoom: number;
  readonly #pitch: number;
  readonly #padding: Insets;

  constructor({
    origin,
    pose,
    now,
    duration = 800,
  }: {
    origin: FollowReturnOrigin;
    pose: LatLng & Partial<VehiclePose>;
    now: number;
    duration?: number;
  }) {
    const lng = (origin.center?.lng ?? Number.NaN) - pose.lng;
    const lat = (origin.center?.lat ?? Number.NaN) - pose.lat;
    this.#started = now;
    this.#duration = Math.min(1200, Math.max(0, duration));
    this.#offset = Number.isFinite(lng) && Number.isFinite(lat) ? [lng, lat] : [0, 0];
    this.#bearingOffset = wrappedDifference(origin.bearing, pose.heading ?? 0);
    this.#zoom = origin.zoom;
    this.#pitch = origin.pitch;
    this.#padding = cleanInsets(origin.padding ?? {});
  }

  sample({
    destination,
    pose,
    now,
  }: {
    /** The follow frame composed for this moment. */
    destination: CameraFrame;
    pose: LatLng & Partial<VehiclePose>;
    now: number;
  }): {options: CameraFrame; done: boolean} {
    const progress = this.#duration === 0 ? 1 : unit((now - this.#started) / this.#duration);
    if (progress === 1) return {options: destination, done: true};

    const w = easeOut(progress);
    const heading = pose.heading ?? 0;
    const turn = wrappedDifference(wrappedDifference(destination.bearing, heading), this.#bearingOffset);
    return {
      options: {
        ...destination,
        center: mixCentres([pose.lng + this.#offset[0], pose.lat + this.#offset[1]], destination.center, w),
        bearing: heading + this.#bearingOffset + w * turn,
        zoom: mix(this.#zoom, destination.zoom, w),
        pitch: mix(this.#pitch, destination.pitch, w),
        padding: mixInsets(this.#padding, destination.padding, w),
      },
      done: false,
    };
  }
}
