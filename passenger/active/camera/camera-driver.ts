import {smoothUnit} from '../../../shared/clamp.ts';
import type {CameraFrame, LatLng} from '../types.ts';
import {blendCameraFrames, cleanInsets, PASSENGER_PAIR_MINIMUM_DISTANCE} from './camera.ts';
import {
  fitTiltedBox,
  focalLength,
  groundOffset,
  groundPoint,
  isGroundPoint,
  metreScale,
  onGround,
  type PitchLimit,
  seenFrom,
} from './ground-fit.ts';

/** A driver's view of an offer and of the way to its pickup, until the car has driven off. */
export const DRIVER_PICKUP_FRAME = Object.freeze({
  maxZoom: 17,
  minZoom: 12.5,
  followDistance: 140, // m; up to here the camera follows, and from the next on it frames both
  frameDistance: 220,
  releaseMetres: 30, // from where the driver accepted; the car counts as driving off
  releaseSpeed: 3, // m/s
  releaseMs: 900,
  margin: Object.freeze({top: 84, bottom: 44, side: 40}), // px
});

/** How much of the frame is left, 1 before the car drives off. */
export function driverFrameShare(releasedAt: number | null | undefined, now: number): number {
  if (releasedAt === null || releasedAt === undefined || !Number.isFinite(releasedAt)) return 1;
  return 1 - smoothUnit((now - releasedAt) / DRIVER_PICKUP_FRAME.releaseMs);
}

/** Car and pickup in one frame, heading up like the camera that follows; null where that one should show. */
export function driverPickupFrame({
  follow,
  pose,
  target,
  width = 0,
  height = 0,
  offer = false,
  pitchLimit = null,
}: {
  follow: CameraFrame | null;
  pose: LatLng;
  target: LatLng;
  width?: number;
  height?: number;
  offer?: boolean;
  pitchLimit?: PitchLimit | null;
}): CameraFrame | null {
  if (!follow || !isGroundPoint(pose) || !isGroundPoint(target) || !(width > 0 && height > 0)) return null;
  const {maxZoom, minZoom, followDistance, frameDistance, margin} = DRIVER_PICKUP_FRAME;
  const offset = groundOffset(pose, target);
  const distance = Math.hypot(offset.east, offset.north);
  const weight = offer ? 1 : smoothUnit((distance - followDistance) / (frameDistance - followDistance));
  if (distance < PASSENGER_PAIR_MINIMUM_DISTANCE || weight === 0) return null;

  const bearing = Number.isFinite(follow.bearing) ? follow.bearing : 0;
  const {right, forward} = seenFrom(bearing, offset);
  const box = {
    minRight: Math.min(0, right),
    maxRight: Math.max(0, right),
    minForward: Math.min(0, forward),
    maxForward: Math.max(0, forward),
  };

  const padding = cleanInsets(follow.padding);
  const halfHeight = (height - padding.top - padding.bottom) / 2;
  const view = {
    pitch: Math.max(0, follow.pitch || 0),
    focal: focalLength(height),
    halfWidth: Math.max(8, (width - padding.left - padding.right) / 2 - margin.side),
    top: Math.max(8, halfHeight - margin.top),
    bottom: Math.max(8, halfHeight - margin.bottom),
    scaleCap: metreScale(Math.min(maxZoom, follow.zoom), pose.lat),
    scaleFloor: metreScale(minZoom, pose.lat),
  };
  const {centreRight, centreForward, zoom, pitch} = fitTiltedBox(box, view, pose.lat, pitchLimit);
  const frame: CameraFrame = {
    center: groundPoint(pose, onGround(bearing, {right: centreRight, forward: centreForward})),
    bearing: follow.bearing,
    zoom,
    pitch,
    padding,
  };
  return blendCameraFrames(follow, frame, weight);
}
