import {clamp} from '../../../shared/clamp.ts';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {LatLng} from '../types.ts';

export const FLEET_LIMIT = 20;
/** Of each car: its place, the cosine and sine of its heading, its slope, and 1 for the passenger's own. */
export const INSTANCE_FLOATS = 7;

const OVER_ROAD = 0.04; // m
const HIGHEST_DECK = 30; // m
const STEEPEST = Math.PI / 4;

interface CityCar extends LatLng {
  heading?: number;
  altitude?: number;
  gradePitch?: number;
}

export function writeCar(output: Float32Array, slot: number, car: CityCar, assigned: boolean): void {
  const {lat, lng, heading = 0, altitude = 0, gradePitch = 0} = car;
  const [x, y] = toLocalMetres([lng, lat]);
  const turn = Number.isFinite(heading) ? (heading * Math.PI) / 180 : 0;
  const at = slot * INSTANCE_FLOATS;
  output[at] = x;
  output[at + 1] = y;
  output[at + 2] = clamp(altitude, 0, HIGHEST_DECK) + OVER_ROAD;
  output[at + 3] = Math.cos(turn);
  output[at + 4] = Math.sin(turn);
  output[at + 5] = Math.tan(clamp(gradePitch, -STEEPEST, STEEPEST));
  output[at + 6] = assigned ? 1 : 0;
}

/**
 * The car nearest to the middle of the view, or -1. The one before stays until another is clearly nearer, so that the
 * focus does not jump between two.
 */
export function focusedCar(cars: Float32Array, count: number, matrix: Float32Array, before: number): number {
  let focus = -1;
  let best = Infinity;
  const row = (x: number, y: number, z: number, r: number) =>
    (matrix[r] ?? 0) * x + (matrix[4 + r] ?? 0) * y + (matrix[8 + r] ?? 0) * z + (matrix[12 + r] ?? 0);
  for (let car = 0; car < count; car++) {
    const at = car * INSTANCE_FLOATS;
    const [x, y, z] = [cars[at] ?? 0, cars[at + 1] ?? 0, cars[at + 2] ?? 0];
    const w = row(x, y, z, 3);
    if (w <= 0) continue;
    const across = row(x, y, z, 0) / w;
    const up = row(x, y, z, 1) / w;
    if (Math.abs(across) > 1.05 || Math.abs(up) > 1.05) continue;
    const score = (across * across + up * up) * (car === before ? 0.8 : 1);
    if (score >= best) continue;
    best = score;
    focus = car;
  }
  return focus;
}
