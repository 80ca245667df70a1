/**
 * Writes the places that the map names without a network while developing, from the tiles of the generated city:
 * `npx tsx art/offline-places.ts`. Run it again when the city's places change.
 */
import {writeFileSync} from 'node:fs';
import {join} from 'node:path';
import {VectorTile} from '@mapbox/vector-tile';
import {PbfReader} from 'pbf';
import {ROOT} from '../build/page-scripts.ts';
import {createCity} from '../local-service/city/city.ts';
import {passengerPlaceTypes} from '../passenger/active/places/passenger-places.ts';

const ZOOM = 14;
const CITY = {west: 24.676886, south: 42.09585, east: 24.85116, north: 42.199005};

/**
 * Tile numbers of the Web Mercator grid, counted from 180° west: 24.676886 gives 9315.07, so
 * column 9315, and the east edge gives column 9323.
 */
const column = (lng: number) => Math.floor(((lng + 180) / 360) * 2 ** ZOOM);
/**
 * Rows count from the north, which is why the loop below starts at the north edge and ends at the
 * south one.
 */
const row = (lat: number) => {
  const y = Math.asinh(Math.tan((lat * Math.PI) / 180)) / Math.PI;
  return Math.floor(((1 - y) / 2) * 2 ** ZOOM);
};
const degrees = (value: number) => Number(value.toFixed(6));

const city = createCity();
const places = new Map<number, [id: number, subclass: string, name: string, lng: number, lat: number, rank: number]>();
for (let x = column(CITY.west); x <= column(CITY.east); x++) {
  for (let y = row(CITY.north); y <= row(CITY.south); y++) {
    const tile = city.tile('basemap', ZOOM, x, y);
    const layer = tile && new VectorTile(new PbfReader(tile)).layers['poi'];
    // A tile that is missing or has no such layer gives a falsy `layer`, and the loop ends before
    // its first step.
    for (let i = 0; layer && i < layer.length; i++) {
      const {id, properties, geometry} = layer.feature(i).toGeoJSON(x, y, ZOOM);
      const subclass = String(properties?.['subclass'] ?? '');
      const name = String(properties?.['name:bg'] || properties?.['name'] || '');
      if (geometry.type !== 'Point' || typeof id !== 'number' || !name || !passengerPlaceTypes.has(subclass)) continue;
      const [lng = 0, lat = 0] = geometry.coordinates;
      // Tiles at the border reach beyond the box, so each point is tested again by its own
      // position.
      if (lng < CITY.west || lng > CITY.east || lat < CITY.south || lat > CITY.north) continue;
      // The id is the key: a place found in several tiles is written once, as it was last read.
      places.set(id, [id, subclass, name, degrees(lng), degrees(lat), Number(properties?.['rank'] ?? 9)]);
    }
  }
}

/**
 * Sorting by id makes the order independent of the order in which tiles were read.
 */
const points = [...places.values()].sort((a, b) => a[0] - b[0]);
const attribution = 'The local service’s invented city';
const rows = points.map(point => JSON.stringify(point)).join(',\n');
writeFileSync(
  join(ROOT, 'passenger/active/places/example-places.json'),
  `{"attribution":${JSON.stringify(attribution)},"points":[\n${rows}\n]}\n`,
);
console.log(`${points.length} places`);
