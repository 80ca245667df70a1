import {smoothUnit} from '../../../shared/clamp.ts';
import type {ActiveRideMapConfig, DisplayMode} from '../types.ts';

/** The value of `city_buildings_minzoom` that says the city's tiles carry a whole-city overview. */
export const CITY_OVERVIEW_ZOOM = 12;
/** From here on flat building outlines lead the regional view. */
export const PASSENGER_CITY_BUILDING_ZOOM = 13.65;
/** The close city is made and prepared, unseen, before it fades in. */
export const PASSENGER_CITY_DETAIL_PREP_ZOOM = 16.05;
export const PASSENGER_CITY_DETAIL_ZOOM = 16.8;
export const PASSENGER_CITY_DETAIL_FULL_ZOOM = 17.2;
/** Roof and street furniture meshes. */
export const PASSENGER_CITY_MESH_DETAIL_ZOOM = 17.5;
const FURNITURE_FULL_ZOOM = 17.85;

export function cityOverviewEnabled(
  config: Pick<ActiveRideMapConfig, 'direct_osm_tiles_url' | 'city_buildings_minzoom'> | null | undefined,
): boolean {
  return Boolean(config?.direct_osm_tiles_url) && config?.city_buildings_minzoom === CITY_OVERVIEW_ZOOM;
}

export function passengerCityDetail(zoom: number, displayMode: DisplayMode = '3d'): boolean {
  return displayMode === '3d' && Number.isFinite(zoom) && zoom >= PASSENGER_CITY_DETAIL_ZOOM;
}

export function passengerCityDetailWeight(zoom: number, displayMode: DisplayMode = '3d'): number {
  if (!passengerCityDetail(zoom, displayMode)) return 0;
  return smoothUnit(
    (zoom - PASSENGER_CITY_DETAIL_ZOOM) / (PASSENGER_CITY_DETAIL_FULL_ZOOM - PASSENGER_CITY_DETAIL_ZOOM),
  );
}

export function passengerCityFurnitureWeight(zoom: number): number {
  if (!Number.isFinite(zoom) || zoom <= PASSENGER_CITY_MESH_DETAIL_ZOOM) return 0;
  return smoothUnit((zoom - PASSENGER_CITY_MESH_DETAIL_ZOOM) / (FURNITURE_FULL_ZOOM - PASSENGER_CITY_MESH_DETAIL_ZOOM));
}

export interface DetailTransition {
  readonly weight: number;
  readonly target: number;
  readonly moving: boolean;
  readonly prepared: boolean;
  update(zoom: number, displayMode: DisplayMode, ready: boolean, now: number): number;
}

/**
 * Fades the close city in once its layers are ready, and out with the zoom. It is asked on every drawn frame and
 * allocates nothing.
 */
export function passengerDetailTransition({
  timeConstantMs = 110,
  /** A frame after a stall counts as this long, so that the city never pops in. */
  maxFrameMs = 40,
  /** Zooming out takes the detail away at once instead of fading it. */
  trackZoomOut = false,
} = {}): DetailTransition {
  let last = Number.NaN;
  let weight = 0;
  let target = 0;
  let prepared = false;

  return {
    get weight() {
      return weight;
    },
    get target() {
      return target;
    },
    get moving() {
      return weight !== target;
    },
    get prepared() {
      return prepared;
    },
    update(zoom, displayMode, ready, now) {
      const passed = now - last;
      last = now;
      if (displayMode !== '3d') {
        weight = 0;
        target = 0;
        prepared = false;
        return 0;
      }

      const spatial = passengerCityDetailWeight(zoom);
      if (ready && passengerCityDetail(zoom)) prepared = true;
      target = prepared ? spatial : 0;

      const elapsed = Number.isFinite(passed) ? Math.min(maxFrameMs, Math.max(0, passed)) : 0;
      weight += (target - weight) * (1 - Math.exp(-elapsed / timeConstantMs));
      if (trackZoomOut) weight = Math.min(weight, spatial);
      if (Math.abs(weight - target) <= 0.0005) weight = target;
      if (weight === 0 && spatial === 0 && zoom < PASSENGER_CITY_DETAIL_PREP_ZOOM) prepared = false;
      return weight;
    },
  };
}
