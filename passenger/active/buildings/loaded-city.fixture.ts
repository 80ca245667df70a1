/*
 * Stands in for the renderer's map in tests, with houses, view, filters and paint values held in
 * plain fields that a test may change at any time. Queries read those fields when called, so a
 * replaced array shows up at the next query, but nothing is announced: a test has to fire the
 * matching event itself.
 */
import {vi} from 'vitest';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import type {RendererMap} from '../types.ts';
import type {BuildingPart} from './building-parts.ts';
import {box, house} from './buildings.fixture.ts';

export const SOURCE = 'building-details';
const LAYERS: Record<string, {id: string; source: string; sourceLayer?: string}> = {
  'buildings-3d': {id: 'buildings-3d', source: SOURCE, sourceLayer: 'building'},
  'override-buildings-3d': {id: 'override-buildings-3d', source: 'building-overrides'},
};

/** The tile's own query result: properties, and a geometry that counts how often it is decoded. */
export function loaded(part: BuildingPart, properties: object = {}, tile = {z: 14, x: 9318, y: 6073}) {
  const feature = {...part, properties: {...part.properties, ...properties}, tile, decoded: 0};
  // The getter replaces the geometry that the spread copied, and stays enumerable like it.
  // Spreading a loaded feature therefore counts as a decode too.
  Object.defineProperty(feature, 'geometry', {
    get() {
      feature.decoded++;
      return part.geometry;
    },
  });
  return feature;
}

/** A row of houses eastwards from the city's middle. */
export const row = (count: number) =>
  Array.from({length: count}, (_, i) =>
    loaded(house({}, box(12 * i, 0, 12 * i + 10, 10)), {
      source_feature_id: `way:${i}`,
      source_geometry_part: 0,
      geometry_tile_extent: 8192,
    }),
  );

/** As much of the renderer as the coat talks to, over a few loaded houses. */
export class LoadedCity {
  houses: object[] = [];
  curated: object[] = [];
  view = {zoom: 18, pitch: 50, bearing: 0, center: fromLocalMetres([0, 0])};
  moving = false;
  filters: Record<string, unknown> = {};
  opacity: Record<string, number> = {};
  readonly #listeners = new Map<string, Set<(event: object) => void>>();

  getLayer = (id: string) => LAYERS[id];
  getFilter = (id: string) => this.filters[id];
  getSource = () => ({serialize: () => ({data: {type: 'FeatureCollection', features: this.curated}})});
  isSourceLoaded = () => true;
  /**
   * Any source other than the main one yields the curated houses.
   */
  #featuresOf = (source: string) => (source === SOURCE ? this.houses : this.curated);
  querySourceFeatures = vi.fn((source: string, _options?: object) => this.#featuresOf(source));
  /**
   * Writes the source onto the very objects the test holds instead of copying them, which also
   * leaves the decode counter alone.
   */
  queryRenderedFeatures = vi.fn(() =>
    Object.values(LAYERS).flatMap(({source, sourceLayer}) =>
      this.#featuresOf(source).map(feature => Object.assign(feature, {source, sourceLayer})),
    ),
  );

  getCenter = () => ({lng: this.view.center[0], lat: this.view.center[1]});
  getZoom = () => this.view.zoom;
  getPitch = () => this.view.pitch;
  getBearing = () => this.view.bearing;
  getCanvas = () => ({width: 400, height: 600, clientWidth: 400, clientHeight: 600});
  /**
   * The box reaches 0.02 degrees to each side of the centre, whatever the zoom, pitch or bearing.
   */
  getBounds = () => {
    const {lng, lat} = this.getCenter();
    const side = (degrees: number) => () => degrees;
    return {
      getWest: side(lng - 0.02),
      getEast: side(lng + 0.02),
      getSouth: side(lat - 0.02),
      getNorth: side(lat + 0.02),
    };
  };

  isMoving = () => this.moving;
  triggerRepaint = vi.fn();
  /**
   * Undefined until something is set, which the opacity holder reads as 1.
   */
  getPaintProperty = (id: string, name: string) => this.opacity[`${id} ${name}`];
  setPaintProperty = (id: string, name: string, value: number) => {
    this.opacity[`${id} ${name}`] = value;
  };
  /**
   * A set keeps each listener once, so adding the same function twice still calls it once per
   * event.
   */
  on(name: string, listener: (event: object) => void) {
    this.#listeners.set(name, (this.#listeners.get(name) ?? new Set()).add(listener));
  }
  off(name: string, listener: (event: object) => void) {
    this.#listeners.get(name)?.delete(listener);
  }
  fire(name: string, event: object = {}) {
    // Runs the listeners synchronously; one that is removed before its turn is no longer called.
    for (const listener of this.#listeners.get(name) ?? []) listener({type: name, ...event});
  }

  get map() {
    return this as unknown as RendererMap;
  }
}

/**
 * The defaults name the same tile that loaded houses carry, so a plain call concerns them.
 */
export const tileEvent = (x = 9318, y = 6073, z = 14) => ({
  sourceId: SOURCE,
  coord: {wrap: 0, canonical: {z, x, y}},
});
