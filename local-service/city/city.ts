import type {FeatureCollection} from 'geojson';

export interface Point {
  lat: number;
  lng: number;
}

/** A row of the address search, in the form in which bookings carry it on. */
export interface FoundPlace extends Point {
  address: string;
  name?: string;
  source?: string;
  provenance?: {coordinate_basis: 'object_centroid' | 'street_segment' | 'address' | 'entrance'; source_url: string};
  confirm_dropoff_on_map?: boolean;
  dropoff_access?: {
    lat: number;
    lng: number;
    address: string;
    label: string;
    walking_distance_m: number;
    entrance: Point;
  };
}

export interface RoadPoint extends Point {
  /** Metres from the point that was asked for. */
  offset_m: number;
  road_name?: string;
}

/** Where a car can stop for somebody who waits at the pickup; the service adds its own token to the candidate. */
export type RoadAccess =
  | {road_access: 'at_meeting'; road_observation: RoadPoint}
  | {road_access: 'nearby'; road_observation: RoadPoint; candidate: RoadPoint}
  | {road_access: 'unavailable'; road_observation: RoadPoint | null};

export interface CityRoute {
  /** [lat, lng] along the streets; the ends are the road points nearest to the first and last point asked for. */
  geometry: [number, number][];
  distance_m: number;
  duration_s: number;
  /** Seconds from the start at each position of the geometry. */
  times_s: number[];
  /** Traffic lights on the way, in travelling order. */
  signals: Point[];
  /** Stretches below the ground, as seconds from the start. */
  tunnels: [from: number, to: number][];
}

export interface CityFile {
  /** Media type for the answer's header. */
  type: string;
  /** Plain bytes, uncompressed; an empty tile has none and is still answered with 200. */
  body: Uint8Array;
}

/** The member `active_ride_map` of the public configuration. */
export interface CityMapRecord {
  vector_url: string;
  attribution: string;
  center: [number, number];
  bounds: [number, number, number, number];
  exploration_bounds: [number, number, number, number];
  direct_osm_tiles_url: string;
  building_tiles_url: string;
  building_tiles_bounds: [number, number, number, number];
  city_buildings_minzoom: 12;
  road_details_url: string;
  road_structures_url: string;
  road_structures_revision: string;
  environment_url: string;
  canopy_url: string;
  data_freshness: {dataset_version: string; provider_data_as_of: string};
}

/** The stand-in's Plovdiv: map data, addresses and streets that all come from the same generated city. */
export interface City {
  mapRecord: CityMapRecord;
  /** The answer for any address below `/map-tiles/`, query left out; null means 404. */
  mapFile(path: string): Promise<CityFile | null>;
  /** One vector tile; empty where nothing is drawn, null outside zooms 10 to 14 and the tile grid. */
  tile(set: 'basemap' | 'regional', z: number, x: number, y: number): Uint8Array | null;
  serviceAreas(): FeatureCollection;
  buildingOverrides(): FeatureCollection;
  inServiceArea(point: Point): boolean;
  /** `explicit` is the passenger's wish to look further than the city's own register (neighbouring villages). */
  search(query: string, purpose: 'pickup' | 'destination', explicit: boolean): FoundPlace[];
  /** `label` "street" leaves out the house number. */
  reverse(point: Point, label?: 'street'): {address: string; in_service_area: boolean};
  /** Driving metres to each destination, null where no road leads. */
  distances(from: Point, destinations: Point[]): (number | null)[];
  nearestRoad(point: Point): RoadPoint | null;
  roadAccess(pickup: Point, dropoff: Point): RoadAccess;
  /** Through all points in their order; null when one of them is far from every road. */
  route(points: Point[]): CityRoute | null;
}

export {createCity} from './living-city.ts';
