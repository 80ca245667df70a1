/*
 * Runs the street lookup against small cities built in memory. Streets given in metres north of a
 * fixed position are cut into vector tiles, encoded, and served through the lookup's `request`
 * option, so its own addressing, decoding and measuring are exercised without a network. The cases
 * cover which name wins, which tiles are read, what a failed tile does, and which input is refused
 * before any request.
 */
import {GeoJSONVT} from '@maplibre/geojson-vt';
import {fromGeojsonVt} from '@maplibre/vt-pbf';
import {describe, expect, it, vi} from 'vitest';
import {lookupPickupStreet} from './street-lookup.ts';

const CONFIG = {
  vector_url: '/basemap.json',
  direct_osm_tiles_url: '/map-tiles/plovdiv/0123456789abcdef/tilejson.json',
  building_tiles_bounds: [24.6, 42.0, 24.9, 42.3] as [number, number, number, number],
};
const FIX = {lat: 42.1354, lng: 24.7453, accuracy: 10};
/**
 * Uses the same circumference as the lookup, so a street placed 12 m north is measured as about 12
 * m.
 */
const METRE = 360 / 40_075_016.686; // degrees of latitude

interface Street {
  name: string;
  /** Metres north of the fix; the street runs from west to east. */
  north: number;
  /**
   * Spread last over the defaults in `city`, so a row can override the class or the source.
   */
  properties?: Record<string, unknown>;
}

/** A city that consists of these streets alone. */
function city(streets: Street[], missing: (address: string) => boolean = () => false) {
  // Zoom 14 is the level the lookup asks for. At this latitude a tile is about 1.8 km wide, so one
  // of its 8192 units is about 0.22 m; limits are therefore tested slightly to either side, with
  // 44 and 46.5 around 45.
  const index = new GeoJSONVT(
    {
      type: 'FeatureCollection',
      features: streets.map(({name, north, properties}) => ({
        type: 'Feature',
        properties: {name, class: 'minor', geometry_source: 'openstreetmap-current', ...properties},
        geometry: {
          type: 'LineString',
          coordinates: [-0.004, 0.004].map(east => [FIX.lng + east, FIX.lat + north * METRE]),
        },
      })),
    },
    {maxZoom: 14, indexMaxZoom: 14, extent: 8192, buffer: 128, tolerance: 0},
  );
  return vi.fn(async (address: string) => {
    const [z = 0, x = 0, y = 0] = address.replace('.pbf', '').split('/').slice(-3).map(Number);
    const tile = index.getTile(z, x, y);
    // A tile without streets becomes zero bytes, which decode to no layers: an empty area, not a
    // failure.
    const bytes = tile ? fromGeojsonVt({transportation_name: tile}, {version: 2, extent: 8192}) : new Uint8Array();
    return {ok: !missing(address), arrayBuffer: async () => new Uint8Array(bytes).buffer};
  });
}

// The runner-up must be further away by the larger of 8 m and the accuracy. Streets at 12 and 25 m
// differ by 13, enough at accuracy 8 but not at 15. At accuracy 35, streets up to 80 m are still
// compared, so one at 50 m casts doubt on one at 20 m.
describe('the street beside a position', () => {
  it.each<[string, Street[], number, string | null]>([
    [
      'is the nearer of two',
      [
        {name: 'А', north: 12},
        {name: 'Б', north: 25},
      ],
      8,
      'А',
    ],
    [
      'stays open between two that are about as near',
      [
        {name: 'А', north: 12},
        {name: 'Б', north: 25},
      ],
      15,
      null,
    ],
    ['lies within 45 m', [{name: 'А', north: 44}], 10, 'А'],
    ['is none beyond that', [{name: 'А', north: 46.5}], 10, null],
    [
      'can be put in doubt by one out of reach',
      [
        {name: 'А', north: 20},
        {name: 'Б', north: 50},
      ],
      35,
      null,
    ],
    [
      'is one street on both its carriageways',
      [
        {name: 'А', north: 10},
        {name: 'А', north: 16},
      ],
      10,
      'А',
    ],
    [
      'is one that a car can reach',
      [
        {name: 'Тунел', north: 1, properties: {brunnel: 'tunnel'}},
        {name: 'Алея', north: 2, properties: {class: 'path'}},
        {name: 'Строеж', north: 3, properties: {construction: true}},
        {name: 'Затворена', north: 4, properties: {routable: false}},
        {name: 'Чужда', north: 5, properties: {geometry_source: 'other'}},
        {name: 'А', north: 20},
      ],
      10,
      'А',
    ],
  ])('%s', async (_, streets, accuracy, name) => {
    expect(await lookupPickupStreet(CONFIG, {...FIX, accuracy}, {request: city(streets)})).toBe(name);
  });

  it('is read from the one tile around the position', async () => {
    const request = city([{name: 'А', north: 5}]);
    await lookupPickupStreet(CONFIG, FIX, {request});
    expect(request.mock.calls.map(([address]) => address)).toEqual([
      '/map-tiles/plovdiv/0123456789abcdef/14/9318/6073.pbf',
    ]);
  });

  it('is not guessed while a neighbouring tile is missing', async () => {
    // About 8 m east of the western edge of column 9318, so the 55 m reach extends into column
    // 9317.
    const atEdge = {...FIX, lng: (9318 / 2 ** 14) * 360 - 180 + 0.0001};
    const request = city([{name: 'А', north: 5}], address => address.includes('/9317/'));
    // The other tile does hold a street 5 m away, yet the lookup rejects instead of naming it.
    await expect(lookupPickupStreet(CONFIG, atEdge, {request})).rejects.toThrow('Regional road tile unavailable');
  });

  // Each row breaks one precondition. NaN needs the finiteness check, since `NaN > 40` is false.
  it.each([
    ['a vague position', CONFIG, {...FIX, accuracy: 41}],
    ['a position without its accuracy', CONFIG, {...FIX, accuracy: Number.NaN}],
    ['a position outside the region', CONFIG, {...FIX, lat: 42.31}],
    ['tiles of another place', {...CONFIG, direct_osm_tiles_url: 'https://tiles.example/tilejson.json'}, FIX],
    ['a region without bounds', {...CONFIG, building_tiles_bounds: undefined}, FIX],
  ])('is not asked for with %s', async (_, config, fix) => {
    const request = city([{name: 'А', north: 5}]);
    expect(await lookupPickupStreet(config as typeof CONFIG, fix, {request})).toBeNull();
    // Null could also come from an empty tile, so this proves the refusal came first.
    expect(request).not.toHaveBeenCalled();
  });
});
