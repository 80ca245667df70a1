import type {Object3D} from 'three';

/*
 * Measures that a car model brings along when it is not the usual car. They come from a file, so each is checked, and
 * null tells the reader to keep the usual car's own.
 */

type Point = readonly [x: number, y: number, z: number];

/** Stations of the axles along the car, metres ahead of its middle. */
export interface VehicleAxles {
  readonly front: number;
  readonly rear: number;
}

type Root = Object3D | null | undefined;

const finite = (value: unknown): value is number => Number.isFinite(value);

const isPoint = (value: unknown): value is Point => Array.isArray(value) && value.length === 3 && value.every(finite);

/** The record of the first object that is marked as a car, parents before children. */
export function vehicleExtras(root: Root): Record<string, unknown> | null {
  if (!root) return null;
  if (root.userData?.['runtime_vehicle_object'] === true) return root.userData;
  for (const child of root.children ?? []) {
    const extras = vehicleExtras(child);
    if (extras) return extras;
  }
  return null;
}

/** Middles of the two lit lenses, metres, the one on the car's right (negative x) first. */
export function vehicleLampAnchors(root: Root): readonly [Point, Point] | null {
  const anchors = vehicleExtras(root)?.['lampAnchors'];
  if (!Array.isArray(anchors) || anchors.length !== 2) return null;
  const [right, left]: unknown[] = anchors;
  if (!isPoint(right) || !isPoint(left) || right[0] >= 0 || left[0] <= 0) return null;
  return Object.freeze([Object.freeze<Point>([...right]), Object.freeze<Point>([...left])] as const);
}

/** Of a loaded tyre, metres: a wheel turns by distance / radius. */
export function vehicleRollingRadius(root: Root): number | null {
  const radius = vehicleExtras(root)?.['rollingRadius'];
  return finite(radius) && radius > 0.2 && radius < 0.5 ? radius : null;
}

export function vehicleAxles(root: Root): VehicleAxles | null {
  const {front, rear} = (vehicleExtras(root)?.['axleZ'] ?? {}) as Partial<Record<keyof VehicleAxles, unknown>>;
  if (!finite(front) || !finite(rear)) return null;
  const wheelbase = front - rear;
  return wheelbase > 2 && wheelbase < 3.5 ? Object.freeze({front, rear}) : null;
}
