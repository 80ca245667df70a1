// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {VectorSourceSpecification} from 'maplibre-gl';
import type {ActiveRideMapConfig} from '../types.ts';

/** The source of the city's own building tiles; null where none are configured or their address is none to load from. */
export function regionalBuildingSource({
  building_tiles_url: url,
  attribution,
}: Pick<ActiveRideMapConfig, 'building_tiles_url' | 'attribution'>): VectorSourceSpecification | null {
  if (typeof url !== 'string' || !isTileAddress(url)) return null;
  return {type: 'vector', url, ...(attribution !== undefined && {attribution})};
}

/** A path on the page's own origin, or a secure address that carries no sign-in. */
function isTileAddress(address: string): boolean {
  if (address.startsWith('/')) return !/^\/[/\\]/.test(address);
  const url = URL.canParse(address) ? new URL(address) : null;
  return url?.protocol === 'https:' && !url.username && !url.password;
}
