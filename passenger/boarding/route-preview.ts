import type {LatLngPair} from '../../shared/records.ts';

type Spot = [x: number, y: number];

interface RoutePreview {
  /** Outline of the drawing, for a `path`. */
  path: string;
  from: Spot;
  to: Spot;
}

const DRAWING = {width: 96, height: 60};
const ROUTE = {width: 76, height: 40};
const MOST = 20_000; // points of a route that is worth a drawing
const STEPS = 62; // of the line, besides its last point
const HARDLY = 1e-8; // degrees; a straight line has no width to divide by

const isPoint = (point: unknown): point is LatLngPair => {
  if (!Array.isArray(point)) return false;
  const [lat, lng] = point;
  return Number.isFinite(lat) && Number.isFinite(lng) && Math.abs(lat) <= 85 && Math.abs(lng) <= 180;
};

const tenth = (value: number) => Math.round(value * 10) / 10;

/** Draws a route north up into a little picture; null for one that has no extent or can't be trusted. */
export function routePreview(points: unknown): RoutePreview | null {
  if (!Array.isArray(points) || points.length < 2 || points.length > MOST || !points.every(isPoint)) return null;

  const narrowing = Math.cos((points.reduce((sum, [lat]) => sum + lat, 0) / points.length) * (Math.PI / 180));
  let [left, right, bottom, top] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const [lat, lng] of points) {
    left = Math.min(left, lng * narrowing);
    right = Math.max(right, lng * narrowing);
    bottom = Math.min(bottom, lat);
    top = Math.max(top, lat);
  }
  if (left === right && bottom === top) return null;

  const scale = Math.min(ROUTE.width / Math.max(right - left, HARDLY), ROUTE.height / Math.max(top - bottom, HARDLY));
  const spot = ([lat, lng]: LatLngPair): Spot => [
    tenth(DRAWING.width / 2 + (lng * narrowing - (left + right) / 2) * scale),
    tenth(DRAWING.height / 2 - (lat - (bottom + top) / 2) * scale),
  ];

  const last = points.length - 1;
  const stride = Math.max(1, Math.ceil(last / STEPS));
  const spots = points.filter((_, index) => index === last || index % stride === 0).map(spot);
  const path = spots.map(([x, y], index) => `${index ? 'L' : 'M'} ${x} ${y}`).join(' ');
  return {path, from: spots[0] as Spot, to: spots.at(-1) as Spot};
}
