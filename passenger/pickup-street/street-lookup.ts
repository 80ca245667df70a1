import {VectorTile, type VectorTileFeature} from '@mapbox/vector-tile';
import {PbfReader} from 'pbf';
import type {ActiveRideMapConfig} from '../../shared/records.ts';

const ZOOM = 14; // the deepest tiles of the region
const TILES_ACROSS = 2 ** ZOOM;
const EQUATOR = 40_075_016.686; // m
const BESIDE = 45; // m; a street further away is not where the passenger stands
const LEAST_MARGIN = 8; // m by which the next street must at least be further away
const WORST_ACCURACY = 40; // m

const TILE_DESCRIPTION = /^\/map-tiles\/plovdiv\/[0-9a-f]{16}\/tilejson\.json$/;
const NOT_FOR_CARS = new Set<unknown>(['path', 'steps', 'track', 'cycleway']);

interface PickupFix {
  lat: number;
  lng: number;
  /** metres */
  accuracy: number;
}

interface StreetLookupOptions {
  signal?: AbortSignal | undefined;
  request?: (address: string, options: RequestInit) => Promise<Pick<Response, 'ok' | 'arrayBuffer'>>;
}

/**
 * The street beside a position, read from the region's own tiles, so it answers without a drawn map. Null while there
 * is any doubt: a wrong street sends the driver around the block.
 */
export async function lookupPickupStreet(
  config: ActiveRideMapConfig | null | undefined,
  fix: PickupFix,
  {signal, request = (address, options) => fetch(address, options)}: StreetLookupOptions = {},
): Promise<string | null> {
  const description = config?.direct_osm_tiles_url;
  if (!description || !TILE_DESCRIPTION.test(description)) return null;
  if (![fix.lat, fix.lng, fix.accuracy].every(Number.isFinite) || fix.accuracy > WORST_ACCURACY) return null;
  if (!within(config.building_tiles_bounds, fix)) return null;

  const latitude = (fix.lat * Math.PI) / 180;
  const x = ((fix.lng + 180) / 360) * TILES_ACROSS;
  const y = ((1 - Math.asinh(Math.tan(latitude)) / Math.PI) / 2) * TILES_ACROSS;
  const metresPerTile = (EQUATOR * Math.cos(latitude)) / TILES_ACROSS;
  const margin = Math.max(LEAST_MARGIN, fix.accuracy);
  const reach = BESIDE + margin;

  // Both carriageways of a street and its pieces in neighbouring tiles count as one, by their name.
  const distances = new Map<string, number>();

  async function read(column: number, row: number) {
    const address = description?.replace('tilejson.json', `${ZOOM}/${column}/${row}.pbf`) ?? '';
    const answer = await request(address, {credentials: 'same-origin', ...(signal && {signal})});
    if (!answer.ok) throw new Error('Regional road tile unavailable');
    const {layers} = new VectorTile(new PbfReader(new Uint8Array(await answer.arrayBuffer())));
    const streets = layers['transportation_name'];
    for (let i = 0; i < (streets?.length ?? 0); i++) {
      const street = streets?.feature(i);
      const name = street && drivableName(street);
      if (!name) continue;
      const position = {x: (x - column) * street.extent, y: (y - row) * street.extent};
      const distance = distanceTo(street, position, metresPerTile / street.extent, reach);
      if (distance <= reach) distances.set(name, Math.min(distance, distances.get(name) ?? distance));
    }
  }

  const around = reach / metresPerTile;
  const tiles: Promise<void>[] = [];
  for (let column = Math.floor(x - around); column <= Math.floor(x + around); column++) {
    for (let row = Math.floor(y - around); row <= Math.floor(y + around); row++) tiles.push(read(column, row));
  }
  await Promise.all(tiles); // a tile that is missing could hold a closer street

  const [nearest, next] = [...distances].sort(([, a], [, b]) => a - b);
  if (!nearest || nearest[1] > BESIDE) return null;
  return next && next[1] - nearest[1] < margin ? null : nearest[0];
}

function within(bounds: ActiveRideMapConfig['building_tiles_bounds'], {lat, lng}: PickupFix): boolean {
  if (!Array.isArray(bounds)) return false;
  const [west, south, east, north] = bounds;
  return lng >= west && lng <= east && lat >= south && lat <= north;
}

function drivableName({type, properties}: VectorTileFeature): string | null {
  const name = properties['name:bg'] || properties['name'];
  const counts =
    type === 2 &&
    properties['geometry_source'] === 'openstreetmap-current' &&
    properties['brunnel'] !== 'tunnel' &&
    properties['routable'] !== false &&
    properties['construction'] !== true &&
    !NOT_FOR_CARS.has(properties['class']);
  return counts && name ? String(name) : null;
}

/** Metres from a position, in the tile's units, to the street; infinite when its box already lies out of reach. */
function distanceTo(street: VectorTileFeature, {x, y}: {x: number; y: number}, scale: number, reach: number): number {
  const [left = 0, top = 0, right = 0, bottom = 0] = street.bbox();
  if (Math.max(left - x, x - right, top - y, y - bottom) * scale > reach) return Number.POSITIVE_INFINITY;

  let least = Number.POSITIVE_INFINITY;
  for (const line of street.loadGeometry()) {
    line.slice(1).forEach((b, i) => {
      const a = line[i] ?? b;
      const along = {x: b.x - a.x, y: b.y - a.y};
      const length = along.x ** 2 + along.y ** 2 || 1;
      const t = Math.min(1, Math.max(0, ((x - a.x) * along.x + (y - a.y) * along.y) / length));
      least = Math.min(least, Math.hypot(x - a.x - t * along.x, y - a.y - t * along.y));
    });
  }
  return least * scale;
}
