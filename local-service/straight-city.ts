/*
 * Implements the city with plain geometry and a few fixed values, without reading roads or map
 * files. Distances, the service area and routes all rest on the same distance between two points,
 * and travel times follow from one constant speed. Nothing is changed after loading, so calls
 * don't affect one another.
 */
import type {City, Point} from './city/city.ts';
import {metres} from './rides/drive.ts';

const CENTRE = {lat: 42.1354, lng: 24.7453};
const SPEED = 8.5; // m/s
const tiles = '/map-tiles/plovdiv/0000000000000000/tilejson.json';
const distance = (from: Point, to: Point) => metres([from.lat, from.lng], [to.lat, to.lng]);
const collection = {type: 'FeatureCollection' as const, features: []};
const PLACES = [
  {lat: 42.1441, lng: 24.7497, name: 'Общината', address: 'площад „Стефан Стамболов“ 1'},
  {lat: 42.1346, lng: 24.7413, name: 'Централна гара', address: 'бул. „Христо Ботев“ 31А'},
];

/** A city without a single road: every way is a straight line. */
export const straightCity: City = {
  mapRecord: {
    vector_url: tiles,
    attribution: '',
    center: [CENTRE.lng, CENTRE.lat],
    bounds: [24.6, 42.05, 24.9, 42.25],
    exploration_bounds: [24.6, 42.05, 24.9, 42.25],
    direct_osm_tiles_url: tiles,
    building_tiles_url: tiles,
    building_tiles_bounds: [24.6, 42.05, 24.9, 42.25],
    city_buildings_minzoom: 12,
    road_details_url: '',
    road_structures_url: '',
    road_structures_revision: '0000000000000000',
    environment_url: '',
    canopy_url: '',
    data_freshness: {dataset_version: '0', provider_data_as_of: '2026-01-01T00:00:00Z'},
  },
  // Null means that there is no such file, which the map file route in town.ts turns into a 404.
  mapFile: async () => null,
  tile: () => null,
  serviceAreas: () => collection,
  buildingOverrides: () => collection,
  // A circle around the centre, its edge excluded. It doesn't follow the rectangular bounds above.
  inServiceArea: point => distance(CENTRE, point) < 9000,
  search: query => PLACES.filter(({name}) => name.toLowerCase().includes(query.toLowerCase())),
  reverse: point => ({address: 'ул. „Иван Вазов“ 12', in_service_area: distance(CENTRE, point) < 9000}),
  distances: (from, destinations) => destinations.map(to => distance(from, to)),
  nearestRoad: point => ({...point, offset_m: 0}),
  roadAccess: pickup => ({road_access: 'at_meeting', road_observation: {...pickup, offset_m: 0}}),
  // Geometry and times run in step: the time at an index belongs to the point at that index. Two
  // points 850 m apart give 21 entries, 5 s from one to the next, and a duration of 100 s. No
  // points give empty lists and zeros. Pairs here are latitude first, unlike the centre in the map
  // record.
  route(points) {
    const geometry: [number, number][] = [];
    const times_s: number[] = [];
    let distance_m = 0;
    for (const [index, to] of points.entries()) {
      // Undefined for the first point, which therefore adds only itself, at time 0.
      const from = points[index - 1];
      // Stops at 19 of 20 parts, because the end of the leg is added after the loop and would
      // otherwise appear twice.
      for (let part = 1; from && part < 20; part++) {
        const share = part / 20;
        geometry.push([from.lat + (to.lat - from.lat) * share, from.lng + (to.lng - from.lng) * share]);
        times_s.push((distance_m + distance(from, to) * share) / SPEED);
      }
      // Must follow the loop, whose times count from the length travelled up to `from`.
      if (from) distance_m += distance(from, to);
      geometry.push([to.lat, to.lng]);
      times_s.push(distance_m / SPEED);
    }
    return {geometry, times_s, distance_m, duration_s: distance_m / SPEED, signals: []};
  },
};
