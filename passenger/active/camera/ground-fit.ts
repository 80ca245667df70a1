import {METRES_PER_DEGREE} from '../../../shared/ground.ts';
import type {LatLng, LngLat} from '../types.ts';
import {PASSENGER_FIELD_OF_VIEW} from './camera.ts';

/*
 * Fits a piece of ground into the tilted view. The ground is measured in metres from the car, flat, across the screen
 * and along the camera's bearing.
 */

const RADIANS = Math.PI / 180;
const WORLD_METRES = 2 * Math.PI * 6371008.8;
const NOTHING = 1e-6;

export interface GroundBox {
  minRight: number;
  maxRight: number;
  minForward: number;
  maxForward: number;
}

interface GroundView {
  /** Degrees. */
  pitch: number;
  /** Of the perspective, px. */
  focal: number;
  /** Room beside, above and below the middle of the clear view, px. */
  halfWidth: number;
  top: number;
  bottom: number;
  /** Pixels of a metre, at most and at least. */
  scaleCap?: number;
  scaleFloor?: number;
}

interface GroundFit {
  /** Pixels of a metre. */
  scale: number;
  /** Where the camera looks, metres from the car. */
  centreRight: number;
  centreForward: number;
}

/** Metres from one place to another. */
export interface GroundOffset {
  east: number;
  north: number;
}

/** The same as the camera sees it. */
interface ViewOffset {
  right: number;
  forward: number;
}

/** A place that a camera can look at. */
export function isGroundPoint<Place extends Partial<LatLng>>(place: Place | null | undefined): place is Place & LatLng {
  const {lat = Number.NaN, lng = Number.NaN} = place ?? {};
  return Math.abs(lat) <= 85 && Math.abs(lng) <= 180;
}

export function groundOffset(from: LatLng, to: LatLng): GroundOffset {
  return {
    east: (to.lng - from.lng) * METRES_PER_DEGREE * Math.cos(from.lat * RADIANS),
    north: (to.lat - from.lat) * METRES_PER_DEGREE,
  };
}

export function groundPoint(from: LatLng, {east, north}: GroundOffset): LngLat {
  const eastMetres = METRES_PER_DEGREE * Math.cos(from.lat * RADIANS);
  return [from.lng + east / eastMetres, from.lat + north / METRES_PER_DEGREE];
}

/** Compass direction, −180 to 180. */
export const direction = ({east, north}: GroundOffset) => Math.atan2(east, north) / RADIANS;

export function seenFrom(bearing: number, {east, north}: GroundOffset): ViewOffset {
  const [sin, cos] = [Math.sin(bearing * RADIANS), Math.cos(bearing * RADIANS)];
  return {right: east * cos - north * sin, forward: east * sin + north * cos};
}

export function onGround(bearing: number, {right, forward}: ViewOffset): GroundOffset {
  const [sin, cos] = [Math.sin(bearing * RADIANS), Math.cos(bearing * RADIANS)];
  return {east: right * cos + forward * sin, north: forward * cos - right * sin};
}

export const focalLength = (height: number) => height / (2 * Math.tan((PASSENGER_FIELD_OF_VIEW / 2) * RADIANS));

export const metreScale = (zoom: number, latitude: number) =>
  (512 * 2 ** zoom) / (WORLD_METRES * Math.cos(latitude * RADIANS));

export const scaleZoom = (scale: number, latitude: number) =>
  Math.log2((scale * WORLD_METRES * Math.cos(latitude * RADIANS)) / 512);

/** A box that is too large even at the least scale keeps the car on the lower edge and leans towards the rest. */
export function fitGroundBox(
  {minRight, maxRight, minForward, maxForward}: GroundBox,
  {pitch, focal, halfWidth, top, bottom, scaleCap = Number.POSITIVE_INFINITY, scaleFloor = 0}: GroundView,
): GroundFit {
  const tilt = Math.min(85, Math.max(0, pitch)) * RADIANS;
  const [sin, cos] = [Math.sin(tilt), Math.cos(tilt)];
  const depth = Math.max(0, maxForward - minForward);
  const halfBox = Math.max(0, maxRight - minRight) / 2;
  const centreRight = (minRight + maxRight) / 2;

  /** Pixels above the middle at which ground so far ahead is drawn. */
  const drawn = (ahead: number) => (ahead * cos * focal) / (focal + ahead * sin);
  const horizon = focal * cos - top * sin;
  const far = horizon > NOTHING ? (top * focal) / horizon : 4 * top;
  const near = (-bottom * focal) / (focal * cos + bottom * sin);
  const nearWidth = (halfWidth * (focal + near * sin)) / focal; // the closest row is magnified most

  const byDepth = depth > NOTHING ? (far - near) / depth : Number.POSITIVE_INFINITY;
  const byWidth = halfBox > NOTHING ? nearWidth / halfBox : Number.POSITIVE_INFINITY;
  const extent = Math.min(byDepth, byWidth);
  const scale = Math.min(Number.isFinite(extent) ? extent : 1, scaleCap);

  if (scale < scaleFloor) {
    const lean = nearWidth / scaleFloor;
    return {
      scale: scaleFloor,
      centreRight: Math.min(lean, Math.max(-lean, centreRight)),
      centreForward: -near / scaleFloor,
    };
  }

  let edge = depth > NOTHING ? near : 0;
  if (depth > NOTHING && scale * depth < far - near - NOTHING) {
    let [low, high] = [near, far - scale * depth];
    for (let halving = 0; halving < 28; halving++) {
      edge = (low + high) / 2;
      if (drawn(edge + scale * depth) + drawn(edge) > top - bottom) high = edge;
      else low = edge;
    }
    edge = (low + high) / 2;
  }
  return {scale, centreRight, centreForward: minForward - edge / scale};
}

/** The most that the map tilts at a zoom. */
export type PitchLimit = (zoom: number) => number;

/**
 * Fits a box with the tilt that the map will really show: a wide view is flatter, and a flatter one fits otherwise.
 */
export function fitTiltedBox(
  box: GroundBox,
  view: GroundView,
  latitude: number,
  pitchLimit?: PitchLimit | null,
): GroundFit & {zoom: number; pitch: number} {
  let {pitch} = view;
  for (let fits = 1; ; fits++) {
    const fit = fitGroundBox(box, {...view, pitch});
    const zoom = scaleZoom(fit.scale, latitude);
    const limit = pitchLimit?.(zoom) ?? Number.POSITIVE_INFINITY;
    if (pitch <= limit + 0.05) return {...fit, zoom, pitch};
    pitch = Math.max(0, limit);
    if (fits === 4) return {...fit, zoom, pitch};
  }
}
