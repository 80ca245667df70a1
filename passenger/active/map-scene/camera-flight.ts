import type {LngLat} from '../types.ts';

/** How a flight bulges out between two places, and its pace in screenfuls a second. */
export const FLIGHT = {curve: 1.42, speed: 1.2};

/** Between two places, in pixels of the world as it is drawn at this zoom. */
export function pixelDistance(from: LngLat, to: LngLat, zoom: number): number {
  const size = 512 * 2 ** zoom;
  const x = ([lng]: LngLat) => ((lng + 180) / 360) * size;
  const y = ([, lat]: LngLat) => ((1 - Math.log(Math.tan(Math.PI / 4 + (lat * Math.PI) / 360)) / Math.PI) / 2) * size;
  return Math.hypot(x(to) - x(from), y(to) - y(from));
}

/**
 * Seconds of a flight that feels evenly fast on its whole way, zooming out and in again: the optimal path of van Wijk and
 * Nuij. Sizes and distance are in pixels at the zoom where it begins.
 */
export function flightSeconds(width: number, height: number, distance: number, zoomChange: number): number {
  const {curve: rho, speed} = FLIGHT;
  const from = Math.max(width, height);
  const to = from / 2 ** zoomChange;
  if (!(from > 0)) return 0;
  if (distance < 1) return Math.abs(Math.log(to / from)) / rho / speed;

  const bulge = (rho * distance) ** 2;
  const turn = (end: number, sign: number) => {
    const b = (to ** 2 - from ** 2 + sign * bulge * rho ** 2) / (2 * end * rho ** 2 * distance);
    return Math.log(Math.sqrt(b ** 2 + 1) - b);
  };
  return (turn(to, -1) - turn(from, 1)) / rho / speed;
}
