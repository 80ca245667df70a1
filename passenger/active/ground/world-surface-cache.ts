import {PASSENGER_CITY_MESH_DETAIL_ZOOM} from '../appearance/scene-detail.ts';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {GeographicBounds} from '../map-data/source-tile-coherence.ts';
import type {LatLng, MapResourceBudget, QualityTier} from '../types.ts';
import {BoundedCache, limit, MIB} from './bounded-cache.ts';
import type {PreparedSurface} from './prepared-surface.ts';

/** Streets do not change while the view pans: each is converted and meshed once, and found again later. */
export interface SurfaceGeometryCache {
  get(key: string): PreparedSurface | undefined;
  /** Also after its meshes have changed, as they change its size. */
  put(key: string, surface: PreparedSurface): void;
  clear(): void;
  destroy(): void;
  stats(): {entries: number; bytes: number; maxBytes: number; hits: number; misses: number; evictions: number};
}

export function worldSurfaceGeometryCache(
  maxBytes = 32 * MIB,
  {resourceBudget}: {resourceBudget?: MapResourceBudget | undefined} = {},
): SurfaceGeometryCache {
  const most = limit(maxBytes, {least: 1024, most: 64 * MIB, otherwise: 32 * MIB});
  const cache = new BoundedCache<PreparedSurface>(most, Infinity, resourceBudget?.cacheOwner('world-surface'));
  return {
    get: key => cache.get(key),
    put(key, surface) {
      const held = resourceBudget ? (surface.retainedBytes ?? surface.byteLength) : surface.byteLength;
      cache.put(key, surface, 2 * key.length + held);
    },
    clear: () => cache.clear(),
    destroy: () => cache.destroy(),
    stats: () => ({...cache.stats(), maxBytes: most}),
  };
}

// ── How finely a view is drawn, and when it is drawn anew ────────────────────────────────────────────────────────

interface SurfaceViewProfile {
  readonly overview: boolean;
  /** Milliseconds between a change and the refresh that it causes. */
  readonly cadence: number;
  readonly cellMetres: number;
  /** Null close up, where ribbons are as round as their distance asks. */
  readonly lod: {readonly zoom: number} | null;
}

export function worldSurfaceViewProfile(zoom = 18): SurfaceViewProfile {
  if (!Number.isFinite(zoom) || zoom >= PASSENGER_CITY_MESH_DETAIL_ZOOM) {
    return {overview: false, cadence: 140, cellMetres: 0, lod: null};
  }
  const lod = {zoom: Math.floor(2 * zoom) / 2};
  return zoom >= 16
    ? {overview: true, cadence: 220, cellMetres: 60, lod}
    : {overview: true, cadence: 280, cellMetres: 100, lod};
}

/** Two views with one key are drawn with the same ground. */
export function worldSurfaceViewKey(
  {lng, lat}: LatLng,
  zoom: number,
  bearing: number,
  pitch: number,
  revision: number,
  quality: QualityTier = 'ultra',
): string {
  const {overview, cellMetres, lod} = worldSurfaceViewProfile(zoom);
  if (!overview) {
    const view = [lng.toFixed(4), lat.toFixed(4), zoom.toFixed(1), bearing.toFixed(1), pitch.toFixed(1)];
    return [...view, revision, quality].join(':');
  }
  const cell = toLocalMetres([lng, lat]).map(metres => Math.round(metres / cellMetres));
  return [...cell, lod?.zoom, Math.round(bearing / 2), Math.round(pitch / 2), revision, quality].join(':');
}

const FARTHEST = 12_000; // m
const BEYOND = 100; // m

/** Metres from the middle of a view over which its surfaces are gathered. */
export function worldSurfaceViewRadius(
  {lng, lat}: LatLng,
  bounds: GeographicBounds | null | undefined,
  minimum = 1400,
): number {
  if (!bounds) return minimum;
  const [x, y] = toLocalMetres([lng, lat]);
  const [west, south] = toLocalMetres([bounds.west, bounds.south]);
  const [east, north] = toLocalMetres([bounds.east, bounds.north]);
  const reach = Math.max(...[x - west, east - x, y - north, south - y].map(Math.abs));
  return Math.min(FARTHEST, Math.max(minimum, reach + BEYOND));
}
