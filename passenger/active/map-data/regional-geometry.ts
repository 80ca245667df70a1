import type {ActiveRideMapConfig} from '../types.ts';

/** The regional tiles carry the roads and the buildings alike. */
export function hasCanonicalRegionalGeometry(
  config: Pick<ActiveRideMapConfig, 'direct_osm_tiles_url' | 'building_tiles_url'>,
): boolean {
  const {direct_osm_tiles_url: regional, building_tiles_url: buildings} = config;
  return typeof regional === 'string' && regional !== '' && (!buildings || buildings === regional);
}
