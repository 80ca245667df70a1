// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {MathUtils, type PerspectiveCamera, Vector3} from 'three';
import type {ViewPose} from './welcome-phase.ts';

const NEAREST = 0.25; // metres
const FARTHEST = 40;
const ROUNDS = 11; // halve the range to about 2 cm

/** The box around points on the screen, each side from -1 to 1 where it is in view. */
interface Bounds {
  minX: number;
  maxX: number;
  minY: number;
  maxY: number;
  /** All points lie between the camera's near and far planes. */
  inDepth: boolean;
}

const point = new Vector3();

function projected(camera: PerspectiveCamera, corners: readonly Vector3[], travel = 0): Bounds {
  camera.updateMatrixWorld();
  const bounds = {minX: Infinity, maxX: -Infinity, minY: Infinity, maxY: -Infinity, inDepth: true};
  for (const corner of corners) {
    point.copy(corner);
    point.z += travel;
    const {x, y, z} = point.project(camera);
    bounds.minX = Math.min(bounds.minX, x);
    bounds.maxX = Math.max(bounds.maxX, x);
    bounds.minY = Math.min(bounds.minY, y);
    bounds.maxY = Math.max(bounds.maxY, y);
    bounds.inDepth &&= Math.abs(z) < 1;
  }
  return bounds;
}

/** From the car to the camera. */
export function directionOf({azimuth, elevation}: Pick<ViewPose, 'azimuth' | 'elevation'>, target: Vector3): Vector3 {
  const [around, up] = [MathUtils.degToRad(azimuth), MathUtils.degToRad(elevation)];
  return target.set(Math.sin(around) * Math.cos(up), Math.sin(up), Math.cos(around) * Math.cos(up));
}

export function placeCamera(camera: PerspectiveCamera, lookAt: Vector3, direction: Vector3, distance: number): void {
  camera.position.copy(lookAt).addScaledVector(direction, distance);
  camera.lookAt(lookAt);
}

/** The smallest distance at which the car fills no more of the window than the view allows. */
export function fitDistance(
  camera: PerspectiveCamera,
  corners: readonly Vector3[],
  lookAt: Vector3,
  direction: Vector3,
  {width, height}: Pick<ViewPose, 'width' | 'height'>,
): number {
  let [low, high] = [NEAREST, FARTHEST];
  for (let round = 0; round < ROUNDS; round++) {
    const middle = (low + high) / 2;
    placeCamera(camera, lookAt, direction, middle);
    const {minX, maxX, minY, maxY, inDepth} = projected(camera, corners);
    if (inDepth && maxX - minX <= 2 * width && maxY - minY <= 2 * height) high = middle;
    else low = middle;
  }
  return high;
}

/** Shifts the picture, not the camera, so that the car stands in its middle and at the view's height. */
export function centreCar(
  camera: PerspectiveCamera,
  corners: readonly Vector3[],
  travel: number,
  biasY: number,
  {width, height}: {width: number; height: number},
): void {
  const {minX, maxX, minY, maxY} = projected(camera, corners, travel);
  if (!(width > 0 && height > 0)) return;
  const right = ((minX + maxX) * width) / 4;
  const down = ((biasY - (minY + maxY) / 2) * height) / 2;
  camera.setViewOffset(width, height, right, down, width, height);
}

const HALF_WIDTH = Math.tan(MathUtils.degToRad(14));

/** Degrees from top to bottom that keep 28 from side to side, within what suits very narrow and very wide windows. */
export const fieldOfView = (aspect: number) =>
  MathUtils.clamp(MathUtils.radToDeg(2 * Math.atan(HALF_WIDTH / aspect)), 24, 36);
