import {page} from '../../../shared/page-scope.ts';

export type Rectangle = readonly [west: number, south: number, east: number, north: number];

export interface TileAddress {
  z: number;
  x: number;
  y: number;
}

/** A part of the survey: its first and last level, and where it was flown. */
export interface Survey {
  minzoom: number;
  maxzoom: number;
  bounds: Rectangle;
}

interface Scene {
  bounds: Rectangle;
  /** One wide picture from space. */
  picture: string;
}

export const CITY: Scene = {
  bounds: [24.61, 42.055, 24.89, 42.245],
  picture: '/shared/maps/plovdiv-sentinel2-20250827.webp',
};
export const REGION: Scene = {
  bounds: [24.0, 41.52, 25.72, 43.02],
  picture: '/shared/maps/plovdiv-regional-sentinel2.webp',
};

/** The deepest level holds every pixel of the survey; closer views magnify it. */
export const WIDE: Survey = {minzoom: 10, maxzoom: 12, bounds: REGION.bounds};
export const DETAIL: Survey = {minzoom: 13, maxzoom: 18, bounds: CITY.bounds};

export const TILE_TEMPLATE = '/map-tiles/orthophoto/{z}/{x}/{y}.jpg';

const credit = (href: string, text: string) =>
  `<a href="${href}" target="_blank" rel="noopener noreferrer">${text}</a>`;
export const CREDITS = {
  scene: credit(
    'https://dataspace.copernicus.eu/explore-data/data-collections/sentinel-data/sentinel-2',
    'Copernicus Sentinel-2 · 2025',
  ),
  survey: credit('https://www.mzh.government.bg/', '© Министерство на земеделието и храните'),
};

export const pictureOf = ({picture}: Scene): string => page.ostrelAssetUrl?.(picture) ?? picture;
export const addressOf = ({z, x, y}: TileAddress): string => `/map-tiles/orthophoto/${z}/${x}/${y}.jpg`;
export const keyOf = ({z, x, y}: TileAddress): string => `${z}/${x}/${y}`;

/** Shares of the world's width from the west, and of its height from the north. */
export const eastward = (lng: number): number => (lng + 180) / 360;
export function southward(lat: number): number {
  const angle = (lat * Math.PI) / 180;
  return (1 - Math.log(Math.tan(angle) + 1 / Math.cos(angle)) / Math.PI) / 2;
}

export function tileAt({lng, lat}: LngLatLike, z: number): TileAddress {
  return {z, x: Math.floor(eastward(lng) * 2 ** z), y: Math.floor(southward(lat) * 2 ** z)};
}

export interface LngLatLike {
  lng: number;
  lat: number;
}

/** True when they share more than a border. */
export function overlaps({z, x, y}: TileAddress, [west, south, east, north]: Rectangle): boolean {
  const count = 2 ** z;
  return (
    x + 1 > eastward(west) * count &&
    x < eastward(east) * count &&
    y + 1 > southward(north) * count &&
    y < southward(south) * count
  );
}

export const holds = ([west, south, east, north]: Rectangle, {lng, lat}: LngLatLike): boolean =>
  lng >= west && lng <= east && lat >= south && lat <= north;
