/*
 * Builds the whole city once and answers for its map files, tiles, addresses and routes.
 * `createCity` plans the streets, names them, raises the bridges and derives roads and register
 * from the result; tiles, aerial pictures and GeoJSON files wait until somebody asks for them and
 * reuse what was made before. `mapFile` is the way in by address and sorts requests into vector
 * tiles, pictures and written files. The addresses come from the shared `record` and `ROOTS`, so
 * what the configuration announces and what is answered stay in step.
 */
import {createHash} from 'node:crypto';
import {readdirSync, readFileSync} from 'node:fs';
import {join} from 'node:path';
import type {Feature, FeatureCollection} from 'geojson';
import {raiseBridges, streamBeds} from './bridges.ts';
import type {Building} from './buildings.ts';
import {drawCity, drawEnvironment, groves, inDrawingOrder, REGION_BOUNDS, roadProperties} from './cartography.ts';
import {chanceFrom} from './chance.ts';
import type {City, CityFile, CityMapRecord, Point, RoadAccess} from './city.ts';
import {path, SERVICE_AREA, VILLAGES} from './geography.ts';
import {canopyOver, type Planted, plantCity} from './greenery.ts';
import {inset} from './mesh.ts';
import {giveNames} from './names.ts';
import {createCamera} from './orthophoto.ts';
import {findPlaces} from './places.ts';
import {area, distance, holds, lineLength, positionOf, type Spot, spotAt} from './plane.ts';
import {createRegister} from './register.ts';
import {createRoads, spotOf} from './roads.ts';
import {createClearing, hilltops, openSquares, raiseSites, siteRings} from './sites.ts';
import {planCity} from './streets.ts';
import {areaOf, buildingFeature, createTiles, type TileSet, type Tiles} from './tiles.ts';

/** The city's data is what its sources make of it: whoever changes them gives clients new tiles. */
const REVISION = readdirSync(import.meta.dirname)
  .filter(name => /(?<!\.test)\.ts$/.test(name))
  .sort()
  .reduce((hash, name) => hash.update(readFileSync(join(import.meta.dirname, name))), createHash('sha256'))
  .digest('hex')
  .slice(0, 16);
/** Metres from the pavement to the back of a house: whoever waits in it steps out of the door to the car. */
const HOUSE = 14;
/**
 * A fixed time rather than the clock, so that the files stay the same from one start to the next.
 */
const DRAWN = '2026-01-05T06:00:00Z';
const CREDIT =
  '<a href="https://www.openstreetmap.org/copyright" target="_blank" rel="noreferrer">© OpenStreetMap contributors</a>';

/**
 * Both roots contain the revision, so an address from before a change of the sources matches
 * nothing here and gets null.
 */
const ROOTS: Record<TileSet, string> = {
  regional: `/map-tiles/plovdiv/${REVISION}`,
  basemap: `/map-tiles/city/${REVISION}`,
};

const record: CityMapRecord = {
  vector_url: `${ROOTS.basemap}/tilejson.json`,
  attribution: CREDIT,
  center: [24.7453, 42.1354],
  bounds: REGION_BOUNDS,
  exploration_bounds: REGION_BOUNDS,
  direct_osm_tiles_url: `${ROOTS.regional}/tilejson.json`,
  building_tiles_url: `${ROOTS.regional}/tilejson.json`,
  building_tiles_bounds: REGION_BOUNDS,
  city_buildings_minzoom: 12,
  road_details_url: `${ROOTS.basemap}/road-details.geojson`,
  road_structures_url: `${ROOTS.regional}/road-structures.geojson`,
  road_structures_revision: REVISION,
  environment_url: `${ROOTS.basemap}/environment.geojson`,
  canopy_url: `${ROOTS.basemap}/canopy.geojson`,
  data_freshness: {dataset_version: REVISION, provider_data_as_of: DRAWN},
};

/** A Plovdiv of true proportions: real bones, generated flesh, the same at every start. */
export function createCity(): City {
  const drawn = planCity();
  const homes = VILLAGES.map(village => ({...village, spot: spotAt(...village.at)}));
  // The first village within 1.2 times its radius wins, so a radius of 500 m reaches to 600 m.
  // Elsewhere the name is empty.
  const townOf = (spot: Spot) => {
    const home = homes.find(village => distance(village.spot, spot) < village.radius * 1.2);
    return home ? `${home.place === 'town' ? 'гр.' : 'с.'} ${home.name}` : '';
  };
  // Names are written into the drawn ways themselves, before the bridges are raised. From here on
  // `plan.ways` is the list to use, not `drawn.ways`.
  giveNames(drawn.ways, townOf);
  const plan = {...drawn, ways: raiseBridges(drawn.ways)};

  const border = path(SERVICE_AREA);
  const served = (spot: Spot) => holds(border, spot);
  // Routes run on the same raised ways that the structures file is written from, which is why
  // their points can be matched with the bridges.
  const roads = createRoads(plan.ways);
  const places = findPlaces(plan);
  const register = createRegister({ways: plan.ways, places, roads, townOf, served});
  const sites = raiseSites();
  const landmarks = sites.flatMap(site => site.buildings);
  const cleared = createClearing([
    ...siteRings(sites),
    ...openSquares().map(({ring}) => ring),
    ...hilltops(),
    ...streamBeds(),
  ]);
  // Most starts never ask for a tile, so the drawings wait for the first one.
  let made: Tiles | null = null;
  // Shared by the tile answers and the camera, so whichever is asked first pays for the drawing
  // and the other reuses it.
  const tiles = () => {
    made ??= createTiles({drawings: drawCity(plan, places), blocks: plan.blocks, landmarks, cleared});
    return made;
  };
  let camera: ReturnType<typeof createCamera> | null = null;
  const tile: City['tile'] = (set, z, x, y) => tiles().tile(set, z, x, y);

  const collection = (features: Feature[]): FeatureCollection => ({type: 'FeatureCollection', features});
  const surface = (ring: Spot[], properties: Feature['properties']): Feature => ({
    type: 'Feature',
    properties,
    geometry: {type: 'Polygon', coordinates: areaOf([ring])},
  });
  // The sign of the area depends on the direction of the ring, hence `Math.abs`.
  const canopy = (ring: Spot[], resolution_m: number) =>
    surface(ring, {kind: 'canopy_area', resolution_m, source_area_m2: Math.round(Math.abs(area(ring)))});
  const roadFeatures = (ways: typeof plan.ways): Feature[] =>
    ways.map(way => ({
      type: 'Feature',
      id: way.id,
      properties: roadProperties(way),
      geometry: {type: 'LineString', coordinates: way.line.map(positionOf)},
    }));

  // Functions instead of values: a file is computed at its first request. The keys are the
  // addresses in `record`, so an address added there needs an entry here unless it repeats one.
  const files: Record<string, () => unknown> = {
    [record.direct_osm_tiles_url]: () => describe('regional'),
    [record.vector_url]: () => describe('basemap'),
    [record.road_structures_url]: () =>
      collection(roadFeatures(plan.ways.filter(way => way.brunnel && lineLength(way.line) > 2)).map(measured)),
    // The first spot decides for the whole road. A way without spots gets a place a million
    // kilometres away and so drops out.
    [record.road_details_url]: () =>
      collection(roadFeatures(inDrawingOrder(plan.ways).filter(way => served(way.line[0] ?? [1e9, 0])))),
    [record.environment_url]: () =>
      collection([
        ...drawEnvironment(plan).map(({kind, ring}) => surface(ring, {kind})),
        ...plantCity(plan).map(standing),
      ]),
    // Each ground seeds its own chance with its name, so adding or removing one leaves the groves
    // of the others alone. Groves are stated at a resolution of 5 m, avenue rows at 1 m.
    [record.canopy_url]: () =>
      collection(
        plan.grounds
          .filter(({kind}) => kind === 'hill' || kind === 'park' || kind === 'bank')
          .flatMap(ground => groves(inset(ground.ring, 4), chanceFrom(ground.name), 0.7))
          .map(ring => canopy(ring, 5))
          .concat(canopyOver(plan).map(ring => canopy(ring, 1))),
      ),
  };
  const written = new Map<string, Uint8Array>();

  async function mapFile(address: string): Promise<CityFile | null> {
    // Splits an address into root, zoom, column and row. If the pattern does not match, `root` is
    // undefined, equals neither set and the search goes on below.
    const [, root, z, x, y] = /^(.+)\/(\d+)\/(\d+)\/(\d+)\.pbf$/.exec(address) ?? [];
    for (const set of ['regional', 'basemap'] as const) {
      if (root !== ROOTS[set]) continue;
      const body = tile(set, Number(z), Number(x), Number(y));
      // Null passes through as "not found", while an empty `Uint8Array` is truthy and is answered
      // as an empty tile.
      return body && {type: 'application/vnd.mapbox-vector-tile', body};
    }
    const [, level, column, row] = /^\/map-tiles\/orthophoto\/(\d+)\/(\d+)\/(\d+)\.jpg$/.exec(address) ?? [];
    // `level` is text, so zoom "0" is truthy and still reaches the camera.
    if (level) {
      // Planting again gives the same objects as in the environment file, because `plantCity`
      // starts from a fixed seed.
      camera ??= createCamera(tiles(), plantCity(plan));
      const body = await camera(Number(level), Number(column), Number(row));
      return body && {type: 'image/jpeg', body};
    }
    // `hasOwn` keeps inherited names such as `constructor` from being taken for a file.
    const make = Object.hasOwn(files, address) ? files[address] : undefined;
    if (!make) return null;
    const body = written.get(address) ?? new TextEncoder().encode(JSON.stringify(make()));
    // Kept as bytes, so later requests skip both the computing and the JSON. Unknown addresses
    // have already returned and take no room in the map.
    written.set(address, body);
    return {type: address.endsWith('.geojson') ? 'application/geo+json' : 'application/json', body};
  }

  function roadAccess(pickup: Point): RoadAccess {
    // Looks no further than 400 m; beyond that the answer is `unavailable` without an observation.
    const foothold = roads.nearest(spotOf(pickup), 400);
    if (!foothold) return {road_access: 'unavailable', road_observation: null};
    // The depth of a house is forgiven: 10 m beside the road becomes 0 and 16 m becomes 2, both
    // `at_meeting`, while 20 m leaves 6 and gives `nearby`. The candidate carries the full
    // distance instead.
    const offset = Math.max(0, roads.beside(foothold) - HOUSE);
    const observation = roads.roadPoint(foothold, offset);
    return offset <= 2
      ? {road_access: 'at_meeting', road_observation: observation}
      : {road_access: 'nearby', road_observation: observation, candidate: roads.roadPoint(foothold, foothold.off)};
  }

  return {
    mapRecord: record,
    mapFile,
    tile,
    serviceAreas: () => collection([surface(border, {name: 'Пловдив'})]),
    // `REBUILT` stands further down as a constant, which works because it is read only when this
    // is called, after the module has loaded.
    buildingOverrides: () => collection(landmarks.filter(({id}) => id === REBUILT).map(taller)),
    inServiceArea: point => served(spotOf(point)),
    search: register.search,
    reverse: register.reverse,
    distances: roads.distances,
    nearestRoad(point) {
      const foothold = roads.nearest(spotOf(point));
      return foothold && roads.roadPoint(foothold, foothold.off);
    },
    roadAccess,
    route: roads.route,
  };
}

/** Map data names each single object. */
function standing({spots, ...properties}: Planted, index: number): Feature {
  // One spot becomes a point, two or more a line. The id comes from the place in the list, so it
  // is stable only as long as the planting order is.
  const [only = [], ...more] = spots.map(positionOf);
  return {
    type: 'Feature',
    id: 700_000_000 + index,
    properties,
    geometry: more.length ? {type: 'LineString', coordinates: [only, ...more]} : {type: 'Point', coordinates: only},
  };
}

/** The footbridge to the island was measured; every other structure is left for the reader to derive. */
function measured(feature: Feature): Feature {
  if (feature.properties?.['name'] !== 'Мост към Адата') return feature;
  const deck = {
    structure_kind: 'walkway',
    width_m: 3,
    deck_height_m: 4.5,
    deck_thickness_m: 0.5,
    deck_height_estimated: false,
  };
  // Returns a copy and leaves the feature that came in unchanged.
  return {...feature, properties: {...feature.properties, ...deck}};
}

const REBUILT = 90_000_000; // the main station
/** A survey that is newer than the tiles: the same building, higher by a storey. */
function taller(building: Building): Feature {
  // Only the copy grows, from 18 to 21 m for instance. The landmark in the tiles keeps its height,
  // so the override differs from it.
  return buildingFeature({...building, height: building.height + 3});
}

function describe(set: TileSet) {
  // One list for all layers, so a field named here need not occur in each of them.
  const fields = {
    feature_kind: 'String',
    source_feature_id: 'String',
    geometry_source: 'String',
    geometry_freshness: 'String',
    height_source: 'String',
    height_dimensions: 'String',
    render_height: 'Number',
    render_min_height: 'Number',
    layer: 'Number',
    height_estimated: 'Boolean',
    hide_3d: 'Boolean',
    city_overview: 'Boolean',
    class: 'String',
    name: 'String',
    'name:bg': 'String',
    brunnel: 'String',
  };
  const shared = ['building', 'transportation', 'transportation_name'];
  const ground = ['landcover', 'landuse', 'park', 'water', 'waterway', 'place', 'poi'];
  // The zooms and bounds repeat what the tiles and `record` promise; a client asks only within
  // them, so they have to change together. Only the regional set carries `ostrel`, since spreading
  // `false` adds nothing.
  return {
    tilejson: '3.0.0',
    scheme: 'xyz',
    minzoom: 10,
    maxzoom: 14,
    bounds: REGION_BOUNDS,
    attribution: CREDIT,
    tiles: [`${ROOTS[set]}/{z}/{x}/{y}.pbf`],
    vector_layers: (set === 'regional' ? shared : [...ground, ...shared]).map(id => ({
      id,
      fields,
      minzoom: 10,
      maxzoom: 14,
    })),
    ...(set === 'regional' && {
      ostrel: {
        version: REVISION,
        direct_osm_format: 5,
        city_buildings_minzoom: 12,
        road_structures_url: record.road_structures_url,
        road_structures_revision: record.road_structures_revision,
        bounds: REGION_BOUNDS,
        provider_data_as_of: DRAWN,
      },
    }),
  };
}
