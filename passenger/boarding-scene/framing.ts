import {PerspectiveCamera, Vector3} from 'three';
import type {DepartureAnchor} from '../../shared/mobility-map/contract.ts';
import {DEPARTURE_DURATION, DOOR_CLOSING} from '../boarding-door/boarding-door.ts';

/** A rectangle by its centre, in pixels of the stage. */
export interface Frame {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface Sight {
  eye: Vector3;
  target: Vector3;
}

const SIDES = ['x', 'y', 'width', 'height'] as const;

export const isFrame = (frame: Frame | null | undefined): frame is Frame =>
  frame != null && SIDES.every(side => Number.isFinite(frame[side])) && frame.width > 0 && frame.height > 0;

export function between(from: Frame, to: Frame, t: number): Frame {
  const mixed = {...from};
  for (const side of SIDES) mixed[side] += (to[side] - from[side]) * t;
  return mixed;
}

/* ---------- the parked car's picture ---------- */

/**
 * The camera that photographed the parked cars (`art/car-pictures.ts`): the living car takes its picture's place unseen.
 * Distances in metres, by the model's file.
 */
const PICTURE_DIRECTION = new Vector3(-6.6, 2.2, 10.5).normalize();
const PICTURE_VERTICAL_FOV = (2 * Math.atan(Math.tan(Math.atan(18 / 65)) / 2) * 180) / Math.PI;
const PICTURE_DISTANCE: Record<string, number> = {
  'passenger-hyundai-boarding.glb': 10 * 1.035 ** 5 * 0.82,
  'passenger-toyota-corolla-boarding.glb': 10 * 1.035 ** 6 * 0.82,
};
const PICTURE_ASPECT = 2;
const PICTURE_AIM = 0.68; // metres above the road

/** Where the car is in its picture, and where one has to stand to see it so. */
export function matchPicture(container: Element, modelUrl: string, corners: Vector3[]): (Sight & {car: Frame}) | null {
  const shown = readPicture(container);
  const distance = PICTURE_DISTANCE[modelUrl.split('?')[0]?.split('/').at(-1) ?? ''];
  if (!shown || distance === undefined) return null;

  const middle = corners.reduce((sum, corner) => sum.add(corner), new Vector3()).divideScalar(corners.length);
  const target = new Vector3(middle.x, PICTURE_AIM, middle.z);
  const eye = target.clone().addScaledVector(PICTURE_DIRECTION, distance);
  const camera = new PerspectiveCamera(PICTURE_VERTICAL_FOV, PICTURE_ASPECT, 0.1, 100);
  camera.position.copy(eye);
  camera.lookAt(target);
  const {left, right, top, bottom} = projected(camera, corners);
  const car = {
    x: shown.left + (0.5 + (left + right) / 4) * shown.width,
    y: shown.top + (0.5 - (top + bottom) / 4) * shown.height,
    width: ((right - left) / 2) * shown.width,
    height: ((top - bottom) / 2) * shown.height,
  };
  return {eye, target, car};
}

/** The part of the stage that the picture fills: it keeps its shape within its element. */
function readPicture(container: Element) {
  const picture = container.parentElement?.querySelector('img');
  if (!picture || picture.hidden) return null;
  const box = picture.getBoundingClientRect();
  const stage = container.getBoundingClientRect();
  if (!box.width || !box.height) return null;
  const {naturalWidth, naturalHeight} = picture;
  const aspect = naturalWidth > 0 && naturalHeight > 0 ? naturalWidth / naturalHeight : PICTURE_ASPECT;
  const height = Math.min(box.width / aspect, box.height);
  const width = height * aspect;
  return {
    left: box.left - stage.left + (box.width - width) / 2,
    top: box.top - stage.top + (box.height - height) / 2,
    width,
    height,
  };
}

/* ---------- the car in the stage ---------- */

interface Bounds {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

const corner = new Vector3();

/** The box around points on the screen, each side from -1 to 1 where it is in view. */
function projected(camera: PerspectiveCamera, corners: Vector3[], travel = 0): Bounds {
  camera.updateMatrixWorld();
  const bounds = {left: Infinity, right: -Infinity, top: -Infinity, bottom: Infinity};
  for (const at of corners) {
    corner.copy(at);
    corner.z += travel;
    const {x, y} = corner.project(camera);
    bounds.left = Math.min(bounds.left, x);
    bounds.right = Math.max(bounds.right, x);
    bounds.top = Math.max(bounds.top, y);
    bounds.bottom = Math.min(bounds.bottom, y);
  }
  return bounds;
}

/** Fits the car into a frame by the projection alone, so the camera keeps its place and its angle. */
export function alignVehicle(
  camera: PerspectiveCamera,
  stage: Size,
  corners: Vector3[],
  travel: number,
  wanted: Frame,
): void {
  camera.zoom = 1;
  camera.clearViewOffset();
  const {left, right, top, bottom} = projected(camera, corners, travel);
  const [width, height] = [((right - left) * stage.width) / 2, ((top - bottom) * stage.height) / 2];
  if (!(width > 0 && height > 0)) return;

  const zoom = Math.min(4, Math.max(0.08, Math.min(wanted.width / width, wanted.height / height)));
  const x = stage.width / 2 + (left + right) * stage.width * 0.25 * zoom;
  const y = stage.height / 2 - (top + bottom) * stage.height * 0.25 * zoom;
  camera.zoom = zoom;
  camera.setViewOffset(stage.width, stage.height, x - wanted.x, y - wanted.y, stage.width, stage.height);
}

/* ---------- the departure ---------- */

/** Where the map shows the same car. */
export interface HandoffTarget extends Frame {
  pitch: number;
  relativeHeadingDeg: number;
}

/** Null for an anchor that says nothing. */
export function handoffTarget(
  {x, y, vehicleWidthPx, vehicleHeightPx, pitch, relativeHeadingDeg}: DepartureAnchor,
  stage: Size,
): HandoffTarget | null {
  if (![x, y, vehicleHeightPx].every(Number.isFinite) || vehicleHeightPx <= 0) return null;
  const within = (most: number, size: number) => Math.max(12, Math.min(most, size));
  return {
    x,
    y,
    width: within(0.7 * stage.width, vehicleWidthPx || vehicleHeightPx),
    height: within(0.6 * stage.height, vehicleHeightPx),
    pitch,
    relativeHeadingDeg,
  };
}

/** Where the car goes that no map takes over. */
export const awayFrame = ({width, height}: Size): Frame => ({
  x: 0.5 * width,
  y: 0.48 * height,
  width: 0.2 * width,
  height: 0.16 * height,
});

/** How far the leaving car is on its way across the screen. */
export function departed(elapsed: number): number {
  const t = Math.min(1, Math.max(0, (elapsed - DOOR_CLOSING) / (DEPARTURE_DURATION - DOOR_CLOSING)));
  return t * t * (3 - 2 * t);
}
