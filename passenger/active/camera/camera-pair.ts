import {clamp, smoothUnit, unit} from '../../../shared/clamp.ts';
import type {CameraFrame, Insets, LatLng, LngLat} from '../types.ts';
import {
  blendCameraFrames,
  type CameraState,
  cameraInsets,
  cleanInsets,
  PASSENGER_PAIR_MINIMUM_DISTANCE,
  wrappedDifference,
} from './camera.ts';
import {
  direction,
  fitTiltedBox,
  focalLength,
  type GroundBox,
  groundOffset,
  groundPoint,
  isGroundPoint,
  metreScale,
  onGround,
  type PitchLimit,
  scaleZoom,
  seenFrom,
} from './ground-fit.ts';

/*
 * The car together with the place where it picks the passenger up: from afar with the road between them, closer as a
 * pair, and at last only the car. Each view fades into the next with the distance, so the camera never cuts.
 */

export const PASSENGER_PAIR_BEARING_OFFSET = 22; // degrees; the camera looks past the car towards the target
export const PASSENGER_PAIR_FILL_FRACTION = 0.55; // of the clear view
export const PASSENGER_PAIR_CAR_WEIGHT = 0.6; // how much the frame's middle keeps to the car

interface PairRow {
  minZoom: number;
  maxZoom: number;
  pitch: number;
}

export const PASSENGER_PAIR_FRAMING: Partial<Record<CameraState, PairRow>> = {
  APPROACH_FRAMING: {minZoom: 16.4, maxZoom: 18.3, pitch: 58},
  CAR_NEARBY: {minZoom: 17, maxZoom: 18.6, pitch: 60},
  ARRIVAL: {minZoom: 16.6, maxZoom: 18.3, pitch: 56},
};

export const PASSENGER_APPROACH_OVERVIEW = {
  nearDistance: 430, // m; from here the overview takes over, wholly after another `blendDistance`
  blendDistance: 290,
  farDistance: 1500, // where it is flattest
  nearPitch: 58,
  farPitch: 40,
  minZoom: 13,
  lowMinZoom: 14,
  maxZoom: 17.6,
  vehicleMetresPerPixel: 4.5, // how large a metre of the far car is drawn, px
  margin: {top: 58, bottom: 34, side: 26}, // px
};

const RADIANS = Math.PI / 180;
const mix = (from: number, to: number, weight: number) => from + (to - from) * weight;

interface View {
  /** Of the map's container, px. */
  width?: number | undefined;
  height?: number | undefined;
  insets?: Partial<Insets> | null | undefined;
}

interface Pair extends View {
  pose: LatLng;
  target: LatLng | null | undefined;
}

const clearWidth = (width: number, {left, right}: Insets) => width - left - right;
const clearHeight = (height: number, {top, bottom}: Insets) => height - top - bottom;

/** Car and target in one frame; null where the two are one place to the eye. */
export function passengerPairFraming({
  pose,
  target,
  state = 'APPROACH_FRAMING',
  width = 0,
  height = 0,
  insets,
  fillFraction = PASSENGER_PAIR_FILL_FRACTION,
  bearingOffset = PASSENGER_PAIR_BEARING_OFFSET,
  carWeight = PASSENGER_PAIR_CAR_WEIGHT,
  pitch: wanted = Number.NaN,
}: Pair & {
  state?: CameraState;
  fillFraction?: number;
  bearingOffset?: number;
  carWeight?: number;
  /** For a view that tilts less than the state would. */
  pitch?: number | undefined;
}): CameraFrame | null {
  const row = PASSENGER_PAIR_FRAMING[state];
  if (!row || !isGroundPoint(pose) || !isGroundPoint(target)) return null;
  const offset = groundOffset(pose, target);
  const distance = Math.hypot(offset.east, offset.north);
  if (!(distance >= PASSENGER_PAIR_MINIMUM_DISTANCE)) return null;
  const pitch = Number.isFinite(wanted) ? clamp(wanted, 0, row.pitch) : row.pitch;

  const padding = cameraInsets(insets, width);
  const fill = Number.isFinite(fillFraction) ? clamp(fillFraction, 0.05, 1) : PASSENGER_PAIR_FILL_FRACTION;
  const across = distance * Math.abs(Math.sin(bearingOffset * RADIANS));
  const along = distance * Math.abs(Math.cos(bearingOffset * RADIANS)) * Math.cos(pitch * RADIANS);
  const metresPerPixel = Math.max(
    across / (fill * Math.max(1, clearWidth(width, padding))),
    along / (fill * Math.max(1, clearHeight(height, padding))),
  );
  const fitted = scaleZoom(1 / metresPerPixel, pose.lat);
  // A flatter view foreshortens less and may have to stand further off.
  const floor = pitch < row.pitch ? Math.min(row.minZoom, fitted) : row.minZoom;

  const away = 1 - (Number.isFinite(carWeight) ? unit(carWeight) : PASSENGER_PAIR_CAR_WEIGHT);
  return {
    center: [mix(pose.lng, target.lng, away), mix(pose.lat, target.lat, away)],
    bearing: (((direction(offset) + 360) % 360) - bearingOffset + 360) % 360,
    zoom: clamp(fitted, floor, row.maxZoom),
    pitch,
    padding,
  };
}

/** Keeps the pickup in the view that follows the car; null where that view should stay alone. */
export function passengerPickupCamera({
  follow,
  pose,
  target,
  width = 0,
  height = 0,
  insets,
  maxPitch = Number.POSITIVE_INFINITY,
  fadeFar = true,
}: Pair & {follow: CameraFrame; maxPitch?: number; fadeFar?: boolean}): CameraFrame | null {
  if (!isGroundPoint(pose) || !isGroundPoint(target)) return null;
  const offset = groundOffset(pose, target);
  const distance = Math.hypot(offset.east, offset.north);
  const towards = direction(offset);
  const needed = wrappedDifference(towards - PASSENGER_PAIR_BEARING_OFFSET, follow.bearing);
  // A pickup behind the car, as when it drives around the block, does not turn the view off the road.
  const w =
    smoothUnit((distance - 12) / 44) *
    (fadeFar ? 1 - overviewShare(distance) : 1) *
    (1 - smoothUnit((Math.abs(needed) - 55) / 65));
  if (!(w > 0)) return null;

  const turn = clamp(needed, -55, 55);
  const pair = passengerPairFraming({
    pose,
    target,
    width,
    height,
    insets,
    bearingOffset: towards - (follow.bearing + turn), // sized for the direction in which the camera will really look
    ...(Number.isFinite(maxPitch) && {pitch: maxPitch}),
  });
  if (!pair) return null;

  const bearing = follow.bearing + turn * w;
  const {zoom, pitch, padding} = blendCameraFrames(follow, pair, w);

  // How far the middle moves off the car, px; on a short screen that may not be the whole way.
  const scale = metreScale(zoom, pose.lat);
  const shift = seenFrom(bearing, offset);
  const shifted = (1 - PASSENGER_PAIR_CAR_WEIGHT) * w * scale;
  const [right, forward] = [shift.right * shifted, shift.forward * shifted];
  const halfWidth = Math.max(0, clearWidth(width, padding) / 2 - 24);
  const halfHeight = Math.max(0, clearHeight(height, padding) / 2 - 24);
  const tilt = pitch * RADIANS;
  const share = Math.min(
    1,
    (0.75 * halfWidth) / Math.max(1, Math.abs(right)),
    (0.75 * halfHeight) / Math.max(1, Math.abs(forward * Math.cos(tilt))),
    (0.25 * focalLength(height)) / Math.max(1, Math.abs(forward * Math.sin(tilt))),
  );
  const center: LngLat = [
    mix(follow.center[0], pair.center[0], w * share),
    mix(follow.center[1], pair.center[1], w * share),
  ];
  return {center, bearing, zoom, pitch, padding};
}

interface Approach extends Pair {
  /** The road that the car still has ahead: longitude, latitude, longitude …; only `routeCount` points count. */
  route?: ArrayLike<number> | null | undefined;
  routeCount?: number | undefined;
  maxPitch?: number | undefined;
  pitchLimit?: PitchLimit | null | undefined;
  minZoom?: number | undefined;
}

/** A car that is still far, its pickup and the road between them. */
export function passengerApproachOverview({
  pose,
  target,
  route,
  routeCount = 0,
  width = 0,
  height = 0,
  insets,
  maxPitch = Number.POSITIVE_INFINITY,
  pitchLimit,
  minZoom = PASSENGER_APPROACH_OVERVIEW.minZoom,
  maxZoom = PASSENGER_APPROACH_OVERVIEW.maxZoom,
}: Approach & {maxZoom?: number}): CameraFrame | null {
  if (!isGroundPoint(pose) || !isGroundPoint(target) || !(width > 0 && height > 0)) return null;
  const offset = groundOffset(pose, target);
  const distance = Math.hypot(offset.east, offset.north);
  if (!(distance >= PASSENGER_PAIR_MINIMUM_DISTANCE)) return null;
  const {nearDistance, farDistance, nearPitch, farPitch, margin} = PASSENGER_APPROACH_OVERVIEW;
  const bearing = (direction(offset) - PASSENGER_PAIR_BEARING_OFFSET + 360) % 360;

  const box: GroundBox = {minRight: 0, maxRight: 0, minForward: 0, maxForward: 0};
  const include = (place: LatLng) => {
    const {right, forward} = seenFrom(bearing, groundOffset(pose, place));
    if (!Number.isFinite(right) || !Number.isFinite(forward)) return;
    box.minRight = Math.min(box.minRight, right);
    box.maxRight = Math.max(box.maxRight, right);
    box.minForward = Math.min(box.minForward, forward);
    box.maxForward = Math.max(box.maxForward, forward);
  };
  include(target);
  for (let i = 0; route && i < routeCount; i++) {
    include({lng: route[2 * i] ?? Number.NaN, lat: route[2 * i + 1] ?? Number.NaN});
  }

  const padding = cameraInsets(insets, width);
  const halfHeight = clearHeight(height, padding) / 2;
  const far = smoothUnit((distance - nearDistance) / (farDistance - nearDistance));
  const view = {
    pitch: clamp(mix(nearPitch, farPitch, far), 0, maxPitch),
    focal: focalLength(height),
    halfWidth: Math.max(8, clearWidth(width, padding) / 2 - margin.side),
    top: Math.max(8, halfHeight - margin.top),
    bottom: Math.max(8, halfHeight - margin.bottom),
    scaleCap: metreScale(maxZoom, pose.lat),
    scaleFloor: metreScale(minZoom, pose.lat),
  };
  const {centreRight, centreForward, zoom, pitch} = fitTiltedBox(box, view, pose.lat, pitchLimit);
  const centre = onGround(bearing, {right: centreRight, forward: centreForward});
  return {center: groundPoint(pose, centre), bearing, zoom, pitch, padding};
}

/** 0 for the pair, 1 for the overview. */
function overviewShare(distance: number): number {
  const {nearDistance, blendDistance} = PASSENGER_APPROACH_OVERVIEW;
  return smoothUnit((distance - nearDistance) / blendDistance);
}

interface ApproachCamera {
  options: CameraFrame;
  framing: 'pair' | 'overview';
  /** The overview's share, 0 to 1. */
  far: number;
}

/** The whole way of an assigned car, from the overview to the pair; null where the following view should stay alone. */
export function passengerApproachCamera(
  approach: Approach & {follow: CameraFrame | null | undefined},
): ApproachCamera | null {
  const {follow, pose, target, width = 0, height = 0} = approach;
  if (!follow || !isGroundPoint(pose) || !isGroundPoint(target)) return null;
  const {maxPitch = Number.POSITIVE_INFINITY} = approach;
  const near = passengerPickupCamera({...approach, follow, maxPitch, fadeFar: false});
  const {east, north} = groundOffset(pose, target);
  const far = overviewShare(Math.hypot(east, north));
  const overview = far > 0 ? passengerApproachOverview(approach) : null;
  if (!overview) return near && {options: near, framing: 'pair', far: 0};

  const options = {...blendCameraFrames(near ?? follow, overview, far)};
  keepApproachCarVisible(options, pose, width, height);
  return {options, framing: 'overview', far};
}

/** Two views that both show the car may lose it on the way from one to the other; this moves the frame back to it. */
export function keepApproachCarVisible(frame: CameraFrame, car: LatLng, width: number, height: number): void {
  const scale = metreScale(frame.zoom, car.lat);
  const [lng, lat] = frame.center;
  const offset = seenFrom(frame.bearing, groundOffset(car, {lng, lat}));
  const [right, forward] = [offset.right * scale, offset.forward * scale];
  const focal = focalLength(height);
  const tilt = frame.pitch * RADIANS;
  const padding = cleanInsets(frame.padding);
  const depth = forward * Math.sin(tilt); // how much further from the camera the middle is than the car

  const allowed = (extent: number, room: number) => {
    const projected = focal * Math.abs(extent) + room * depth;
    return projected > 0 ? (focal * room) / projected : 1;
  };
  const share = Math.min(
    1,
    allowed(right, Math.max(1, clearWidth(width, padding) / 2 - 25)),
    allowed(forward * Math.cos(tilt), Math.max(1, clearHeight(height, padding) / 2 - 26)),
    depth > 0 ? (0.8 * focal) / depth : 1,
  );
  if (share < 1) frame.center = [mix(car.lng, lng, share), mix(car.lat, lat, share)];
}

/** Draws a far car larger, by the overview's share, so that it can be made out. */
export function passengerOverviewVehicleScale(
  scale: number,
  {zoom, latitude, weight = 0}: {zoom: number; latitude: number; weight?: number},
): number {
  if (!(weight > 0) || !Number.isFinite(scale + zoom + latitude) || Math.abs(latitude) >= 85) return scale;
  const readable = PASSENGER_APPROACH_OVERVIEW.vehicleMetresPerPixel / metreScale(zoom, latitude);
  return scale + Math.max(0, readable - scale) * Math.min(1, weight);
}
