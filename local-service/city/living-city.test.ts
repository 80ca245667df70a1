/*
 * Checks the generated city from outside, through the same calls that answer clients: it decodes
 * vector tiles, parses the GeoJSON files, and tries searches, routes and stopping places. One city
 * is built when the module loads and serves all tests, apart from a second one made to compare the
 * bytes. Coordinates here are real places in the generated map, so a change to the city's layout
 * can fail a test without any fault in the code that serves it.
 */
import {VectorTile, type VectorTileFeature} from '@mapbox/vector-tile';
import type {Feature} from 'geojson';
import {PbfReader} from 'pbf';
import {describe, expect, it} from 'vitest';
import {COURSES, type Course} from '../rides/courses.ts';
import type {Point} from './city.ts';
import {createCity} from './living-city.ts';
import {between, cross, holds, minus, type Spot} from './plane.ts';

const city = createCity();
/**
 * The tile that holds the map's centre: longitude 24.7453 gives (24.7453 + 180) / 360 * 16384 =
 * 9318.2, hence column 9318.
 */
const CENTRE = {z: 14, x: 9318, y: 6073};
const EXTENT = 8192;

/**
 * A tile that is null decodes like an empty one, to no layers at all, so tests on its features
 * need their own check that something was found.
 */
const decode = (set: 'basemap' | 'regional', z: number, x: number, y: number) =>
  new VectorTile(new PbfReader(city.tile(set, z, x, y) ?? new Uint8Array()));

function* features(tile: VectorTile, name: string): Generator<VectorTileFeature> {
  const layer = tile.layers[name];
  for (let i = 0; i < (layer?.length ?? 0); i++) if (layer) yield layer.feature(i);
}

/**
 * An unknown address gives no body, and `JSON.parse` then throws, which fails the test at this
 * place.
 */
const fileOf = async (address: string) => {
  const file = await city.mapFile(address);
  return JSON.parse(new TextDecoder().decode(file?.body));
};

describe('tiles', () => {
  const tile = decode('regional', CENTRE.z, CENTRE.x, CENTRE.y);

  it('are the same in every run', () => {
    // The second city repeats the whole generation in the same process, so a draw from shared or
    // unseeded chance would show up as different bytes.
    const again = createCity();
    for (const set of ['basemap', 'regional'] as const)
      expect(
        Buffer.compare(again.tile(set, 14, 9318, 6073) ?? Buffer.of(), city.tile(set, 14, 9318, 6073) ?? Buffer.of()),
      ).toBe(0);
  });

  it('carry what the volumes of the close view need', () => {
    const buildings = [...features(tile, 'building')];
    // Without this minimum the loop below would pass on a tile that has no buildings.
    expect(buildings.length).toBeGreaterThan(1000);
    for (const {properties, extent} of buildings) {
      expect(extent).toBe(EXTENT);
      expect(properties).toMatchObject({
        geometry_tile_z: CENTRE.z,
        geometry_tile_x: CENTRE.x,
        geometry_tile_y: CENTRE.y,
        geometry_tile_extent: EXTENT,
      });
      expect(properties['source_feature_id']).toMatch(/^way:\d+$/);
      expect(Number(properties['render_height'])).toBeGreaterThan(Number(properties['render_min_height']));
    }
    // Looks for a part that starts above the ground. If there is none, the value is undefined and
    // the comparison fails too.
    const raised = buildings.find(({properties}) => Number(properties['render_min_height']) > 0);
    expect(raised?.properties['source_geometry_part']).toBeGreaterThan(0);
  });

  it('hold no house whose walls cross', () => {
    const side = (a: Spot, b: Spot, c: Spot) => cross(minus(b, a), minus(c, a));
    // True when c and d lie on the same side of the line through a and b, or one of them on it:
    // sides of 3 and -2 multiply to -6 and are not apart. Walls cross only if this fails in both
    // directions.
    const apart = (a: Spot, b: Spot, c: Spot, d: Spot) => side(a, b, c) * side(a, b, d) >= 0;
    const crossed = [...features(tile, 'building')].filter(building =>
      building.loadGeometry().some(ring => {
        // After `slice(1)` the index i points at the corner before, so each pair is one wall.
        // Decoded polygon rings repeat their first corner, which brings in the closing wall.
        const walls = ring.slice(1).map(({x, y}, i): [Spot, Spot] => [
          [ring[i]?.x ?? x, ring[i]?.y ?? y],
          [x, y],
        ]);
        // Neighbouring walls are left out. The first and last wall share a corner as well, but
        // there the product is 0 and they count as apart.
        return walls.some(([a, b], i) => walls.slice(i + 2).some(([c, d]) => !apart(a, b, c, d) && !apart(c, d, a, b)));
      }),
    );
    expect(crossed.map(({id}) => id)).toEqual([]);
  });

  it('lead no footpath across the rowing canal', () => {
    const west = decode('basemap', 14, 9316, 6072);
    const lines = (name: string, kind: string) =>
      [...features(west, name)]
        .filter(({properties}) => properties['class'] === kind)
        .flatMap(feature => feature.loadGeometry().map(line => line.map(({x, y}): Spot => [x, y])));
    const [canal = []] = lines('water', 'lake');
    const paths = lines('transportation', 'path');
    // Tests the middle of each segment, not its ends; `line[i]` is the spot before, because of the
    // `slice(1)`.
    const isWet = (line: Spot[]) => line.slice(1).some((spot, i) => holds(canal, between(line[i] ?? spot, spot, 0.5)));
    // The first two values keep the test honest: with no canal or no paths, the list of wet paths
    // would be empty anyway.
    expect([canal.length > 3, paths.length > 0, paths.filter(isWet)]).toEqual([true, true, []]);
  });

  it('keep the tunnel for the maps that draw it beneath the houses', () => {
    const tunnels = (set: 'basemap' | 'regional') =>
      [...features(decode(set, CENTRE.z, CENTRE.x, CENTRE.y), 'transportation')].filter(
        ({properties}) => properties['brunnel'] === 'tunnel',
      ).length;
    expect(tunnels('regional')).toBeGreaterThan(0);
    expect(tunnels('basemap')).toBe(0);
  });

  it('cut roads outside their square, so that neighbours join without a seam', () => {
    const spots = [...features(tile, 'transportation')].flatMap(road => road.loadGeometry().flat());
    // Only the outermost points of all roads together are compared, and they must reach 64 units,
    // 1/128 of the tile's side, beyond each edge.
    const edges = [Math.min(...spots.map(({x}) => x)), Math.min(...spots.map(({y}) => y))];
    const ends = [Math.max(...spots.map(({x}) => x)), Math.max(...spots.map(({y}) => y))];
    for (const edge of edges) expect(edge).toBeLessThanOrEqual(-64);
    for (const end of ends) expect(end).toBeGreaterThanOrEqual(EXTENT + 64);
  });

  it('show at zoom 13 every road and building of zoom 14', () => {
    // Halving the column and row gives the parent tile, 4659 and 3036. It covers four tiles of
    // zoom 14, so it may know more ids but must not lack one.
    const wide = decode('regional', 13, CENTRE.x >> 1, CENTRE.y >> 1);
    for (const layer of ['building', 'transportation']) {
      const known = new Set([...features(wide, layer)].map(feature => feature.id));
      expect([...features(tile, layer)].filter(feature => !known.has(feature.id))).toEqual([]);
    }
  });

  it('answer with an empty body where nothing is, and not at all outside the described zooms', async () => {
    const {direct_osm_tiles_url, building_tiles_bounds} = city.mapRecord;
    const {tiles, bounds, ostrel} = await fileOf(direct_osm_tiles_url);
    expect([bounds, ostrel.bounds]).toEqual([building_tiles_bounds, building_tiles_bounds]);
    const file = (z: number, x: number, y: number) =>
      city.mapFile(tiles[0].replace('{z}', z).replace('{x}', x).replace('{y}', y));

    const forest = await file(14, 9316, 6082);
    expect(forest?.body).toHaveLength(0);
    // The same place as the centre tile, doubled to 18636 and 12146, so only the zoom can be the
    // reason for null. The next address fails by its column, since zoom 14 ends at 16383.
    expect(await file(15, 18636, 12146)).toBeNull();
    expect(await file(14, 99999, 6073)).toBeNull();
  });
});

it('gives nearly every street a name', async () => {
  const {features: roads} = await fileOf(city.mapRecord.road_details_url);
  const streets = roads.filter(
    ({properties}: {properties: {class: string}}) => properties.class === 'minor' || properties.class === 'tertiary',
  );
  const unnamed = streets.filter(({properties}: {properties: {name?: string}}) => !properties.name);
  // With no streets at all this would be 0 / 0, and NaN is not less than 0.05, so an empty file
  // fails as well.
  expect(unnamed.length / streets.length).toBeLessThan(0.05);
});

describe('bridges', () => {
  it('form chains whose spans share their ends to the last decimal', async () => {
    const {features: structures} = await fileOf(city.mapRecord.road_structures_url);
    const spans = structures.filter(
      ({properties, geometry}: {properties: {name?: string; brunnel: string}; geometry: {coordinates: number[][]}}) =>
        properties.brunnel === 'bridge' &&
        properties.name === 'бул. Цар Борис III Обединител' &&
        Number(geometry.coordinates[0]?.[1]) > 42.15, // further south it crosses the railway
    );
    const ends = spans.map(({geometry}: {geometry: {coordinates: number[][]}}) => geometry.coordinates);
    expect(ends.length).toBeGreaterThan(1);
    // Compares the numbers exactly and in file order: each span has to begin where the one listed
    // before it ended.
    for (let i = 1; i < ends.length; i++) expect(ends[i][0]).toEqual(ends[i - 1].at(-1));
  });

  it('carry every way over the river', async () => {
    const {features: structures} = await fileOf(city.mapRecord.road_structures_url);
    const decks = new Set(
      structures.flatMap(({geometry}: {geometry: {coordinates: number[][]}}) => geometry.coordinates.map(String)),
    );
    for (const [from, to] of [
      [
        {lat: 42.1346, lng: 24.7413},
        {lat: 42.1615, lng: 24.7455},
      ],
      [
        {lat: 42.1339, lng: 24.7889},
        {lat: 42.159, lng: 24.7235},
      ],
      [
        {lat: 42.1303, lng: 24.6657},
        {lat: 42.1333, lng: 24.6865},
      ],
    ] satisfies [Point, Point][]) {
      const route = city.route([from, to]);
      // Routes give [lat, lng] and GeoJSON [lng, lat], hence the swap. The match is by text, so it
      // works only while route and file carry identical numbers.
      const crossed = route?.geometry.filter(([lat, lng]) => decks.has(String([lng, lat]))) ?? [];
      expect(crossed.length).toBeGreaterThan(1);
      expect(route?.times_s).toEqual(route?.times_s.toSorted((a, b) => a - b));
      expect(route?.times_s).toHaveLength(route?.geometry.length ?? 0);
    }
  });
});

it('offers drives over a motorway bridge, through a tunnel and through an underpass', async () => {
  const {features: structures} = await fileOf(city.mapRecord.road_structures_url);
  const decks = new Set(
    structures
      .filter(({properties}: Feature) => properties?.['class'] === 'motorway' && properties['brunnel'] === 'bridge')
      .flatMap(({geometry}: {geometry: {coordinates: number[][]}}) => geometry.coordinates.map(String)),
  );
  const route = ({pickup, dropoff}: Course) => city.route([pickup, dropoff]);
  const {geometry = [], times_s = [], duration_s = 0} = route(COURSES.motorway) ?? {};
  const deck = geometry.findIndex(([lat, lng]) => decks.has(String([lng, lat])));
  // `joined` is a share of the drive's duration. If no deck is found, the index is -1, the time
  // falls back to 0 and the lower limit fails.
  const ahead = (times_s[deck] ?? 0) - COURSES.motorway.joined * duration_s;
  expect(ahead).toBeGreaterThan(5);
  expect(ahead).toBeLessThan(90);

  const below = (course: Course) => route(course)?.tunnels.map(([enters, leaves]) => leaves - enters);
  // A precision of -1 allows less than 5 s of difference, so 59 to 69 here and 2 to 12 below, and
  // the list must hold exactly one tunnel.
  expect(below(COURSES.tunnel)).toEqual([expect.closeTo(64, -1)]);
  expect(below(COURSES.underpass)).toEqual([expect.closeTo(7, -1)]);
});

describe('addresses', () => {
  // The queries cover Latin letters, quotation marks, a missing street type, a number in digits
  // and an unfinished word. Only the first hit counts.
  it.each([
    ['Централна гара', 'Централна гара Пловдив'],
    ['centralna gara', 'Централна гара Пловдив'],
    ['ruski', 'бул. Руски'],
    ['бул. "Руски"', 'бул. Руски'],
    ['вазов', 'ул. Иван Вазов'],
    ['ул. Иван Вазов 12', 'ул. Иван Вазов 12'],
    ['6-ти септември 100', 'бул. Шести септември 100'],
    ['Старият град', 'Старият град'],
    ['античен теат', 'Античен театър'],
  ])('"%s" finds %s first', (query, expected) => {
    const [first] = city.search(query, 'destination', false);
    expect(first?.name ?? first?.address).toBe(expected);
  });

  it('of a house leads back to the same house', () => {
    const [house] = city.search('Иван Вазов 15', 'pickup', false);
    expect(house && city.reverse(house)).toEqual({address: 'ул. Иван Вазов 15', in_service_area: true});
    expect(house && city.reverse(house, 'street').address).toBe('ул. Иван Вазов');
    // A house lies back from its street, so this holds only through the allowance that
    // `roadAccess` makes for the way to the door.
    expect(house && city.roadAccess(house, house).road_access).toBe('at_meeting');
  });

  it('without a house number ask for the place on the street, and villages only come when asked for', () => {
    expect(city.search('Иван Вазов', 'pickup', false)[0]?.provenance?.coordinate_basis).toBe('street_segment');
    // The same query runs twice, and only the last argument decides whether the neighbouring town
    // may appear.
    expect(city.search('Асеновград', 'destination', false).map(({name}) => name)).not.toContain('Асеновград');
    expect(city.search('Асеновград', 'destination', true)[0]?.name).toBe('Асеновград');
  });

  it('far from every street name a landmark, then only the place', () => {
    expect(city.reverse({lat: 42.1436, lng: 24.7378}).address).toBe('Точка до Паметник Альоша');
    expect(city.reverse({lat: 42.2, lng: 24.67})).toEqual({
      address: 'Избрана точка: 42.20000, 24.67000',
      in_service_area: false,
    });
  });
});

it('a car stops on the nearest street for somebody who waits away from it', () => {
  const access = city.roadAccess({lat: 42.1409, lng: 24.7447}, {lat: 42.15, lng: 24.75});
  expect(access).toMatchObject({road_access: 'nearby', candidate: {road_name: expect.any(String)}});
  // More than 2 m is the very limit at which the answer changes from `at_meeting` to `nearby`.
  expect(access.road_observation?.offset_m).toBeGreaterThan(2);
});
