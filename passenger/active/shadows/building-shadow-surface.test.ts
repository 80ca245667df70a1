/*
 * Drives the shadow surface over a fake city where a pixel is a metre, so distances can be checked
 * by hand. `cast` builds the surface on `CityMap`, switches it on and refreshes it once; a test
 * then moves the camera, changes the houses or fires tile events, and often counts `map.queries`.
 * With `layer()` as the mask, the test also plays the other side: it accepts what was handed over,
 * says whether the mask draws, and calls the callbacks that the surface passed in.
 */
import type {Feature, FeatureCollection} from 'geojson';
import {beforeEach, expect, test, vi} from 'vitest';
import {fromLocalMetres, toLocalMetres} from '../layer/local-metre-frame.ts';
import type {RendererMap} from '../types.ts';
import type {ShadowMaterialLayer, ShadowMaterialOptions} from './building-shadow-materials.ts';
import {type BuildingShadowOptions, BuildingShadowSurface} from './building-shadow-surface.ts';
import type {ShadowGeometryOptions} from './shadow-preparation.ts';
import {house} from './shadows.fixture.ts';

const FILL = 'building-shadows';
const TILE = {z: 14, x: 9318, y: 6073};
const owned = (x: number, y: number, properties = {}) =>
  house(x, y, {
    source_feature_id: `${x}/${y}`,
    source_geometry_part: 0,
    geometry_tile_z: TILE.z,
    geometry_tile_x: TILE.x,
    geometry_tile_y: TILE.y,
    geometry_tile_extent: 8192,
    ...properties,
  });

/** A map from straight above, a metre to a pixel, that loads and draws whatever houses stand in it. */
class CityMap extends EventTarget {
  /**
   * In local metres, y to the south. The canvas is 200 by 200, so the view reaches 100 m to each
   * side, whatever `zoom` and `pitch` say.
   */
  center: [x: number, y: number] = [0, 0];
  zoom = 18;
  pitch = 0;
  houses: Feature[] = [owned(0, 0), owned(40, 0)];
  loaded = true;
  queries = 0;
  margin = 0;
  /**
   * Paint values lie under the property's name and visibility under the layer's id, so
   * `style[FILL]` tells whether the fill is shown.
   */
  readonly style: Record<string, unknown> = {};
  data: FeatureCollection | null = null;
  triggerRepaint = vi.fn();

  /**
   * Has to stand above `querySourceFeatures`, which takes this function over while the fields are
   * initialised in order. Both kinds of query raise the same counter.
   */
  #query = () => {
    this.queries++;
    return this.houses.map(feature => ({...feature, source: 'city', tile: TILE}));
  };
  queryRenderedFeatures = ([[left]]: [[number, number]]) => {
    // The box asked for begins left of the canvas: a first corner at x = -110 is a margin of 110
    // pixels.
    this.margin = -left;
    return this.#query();
  };
  querySourceFeatures = this.#query;
  on = (name: string, listener: EventListener) => this.addEventListener(name, listener);
  off = (name: string, listener: EventListener) => this.removeEventListener(name, listener);
  fire = (name: string, event: object = {}) => this.dispatchEvent(Object.assign(new Event(name), event));

  addSource() {}
  addLayer = (layer: {id: string}) => {
    this.style[layer.id] = 'none';
  };
  getLayer = (id: string) => (id === 'buildings-3d' ? {id, source: 'city'} : undefined);
  getFilter = () => undefined;
  getSource = () => ({
    setData: (data: FeatureCollection) => {
      this.data = data;
    },
    serialize: () => ({data: {type: 'FeatureCollection', features: []}}),
  });
  isSourceLoaded = () => this.loaded;
  setPaintProperty = (_: string, name: string, value: unknown) => {
    this.style[name] = value;
  };
  setLayoutProperty = (id: string, _: string, value: unknown) => {
    this.style[id] = value;
  };

  getZoom = () => this.zoom;
  getPitch = () => this.pitch;
  getBearing = () => 0;
  getVerticalFieldOfView = () => 40;
  isMoving = () => false;
  getCanvas = () => ({clientWidth: 200, clientHeight: 200});
  unproject = ([x, y]: [number, number]) => {
    const [lng, lat] = fromLocalMetres([this.center[0] + x - 100, this.center[1] + y - 100]);
    return {lng, lat};
  };
  project = (place: [number, number] | {lng: number; lat: number}) => {
    const [x, y] = toLocalMetres(Array.isArray(place) ? place : [place.lng, place.lat]);
    return {x: x - this.center[0] + 100, y: y - this.center[1] + 100};
  };
  getCenter = () => this.unproject([100, 100]);
  getBounds = () => {
    const [{lng: west, lat: north}, {lng: east, lat: south}] = [this.unproject([0, 0]), this.unproject([200, 200])];
    return {
      getWest: () => west,
      getNorth: () => north,
      getEast: () => east,
      getSouth: () => south,
      toArray: () => [
        [west, south],
        [east, north],
      ],
    };
  };
}

let map: CityMap;
let hand: boolean;
beforeEach(() => {
  map = new CityMap();
  hand = false;
});

/** A layer that takes what it is given when the test says so. */
function layer() {
  const handed: ShadowGeometryOptions[] = [];
  let options: ShadowMaterialOptions = {};
  // Stands for a mask without a mesh: a handover ends it, `forgets` brings it back. `isPrepared`
  // below is fixed at true, so a surface that calls itself unprepared has its own reasons.
  let empty = true;
  const factory = (given: ShadowMaterialOptions) => {
    options = given;
    return {
      id: 'mask',
      supportsAsyncPreparation: true,
      setGeometry: (_, geometry = {}) => {
        handed.push(geometry);
        empty = false;
      },
      setEnabled: () => {},
      needsPreparation: () => empty,
      isPrepared: () => true,
    } as Partial<ShadowMaterialLayer> as ShadowMaterialLayer;
  };
  return {
    factory,
    handed,
    asks: () => options,
    forgets() {
      empty = true;
    },
    draws(ready = true) {
      options.onReady?.(ready);
    },
  };
}

function cast(material: ReturnType<typeof layer> | null = null, options: BuildingShadowOptions = {}) {
  const surface = new BuildingShadowSurface(
    map as unknown as RendererMap,
    () => true,
    () => {},
    material?.factory ?? null,
    {isInteracting: () => hand, ...options},
  );
  surface.setEnabled(true);
  surface.refresh();
  return surface;
}

const arrives = (x = TILE.x, event: object = {}) =>
  map.fire('sourcedata', {sourceId: 'city', coord: {wrap: 0, canonical: {...TILE, x}}, ...event});

test('a view that stays, or moves by less than can bring a shadow, asks for no buildings', () => {
  const surface = cast();
  expect([map.queries, surface.isPrepared()]).toEqual([1, true]);
  surface.refresh();
  map.center = [0.4, 0];
  surface.refresh();
  expect(map.queries).toBe(1);
  // The view now ends at 160 m. With a margin of 110 the ground was prepared up to 210, so the
  // view is still covered, yet a refresh asks again.
  map.center = [60, 0];
  expect(surface.isPrepared()).toBe(true); // it was prepared beyond its edges
  surface.refresh();
  expect(map.queries).toBe(2);
});

test('the margin around a view that rests ends well before the horizon', () => {
  // Tilted by 60° with a field of view of 40°, the top edge looks 60 + 20 = 80° away from straight
  // down, where a further pixel takes in far more ground. So the margin shrinks with the tilt.
  const margins = [0, 50, 60].map(pitch => {
    map.pitch = pitch;
    cast(null, {getDetailWeight: () => 1});
    return map.margin;
  });
  expect(margins).toEqual([110, 72, 64]);
});

test('a pan among the same houses hands nothing over again', () => {
  const mask = layer();
  const surface = cast(mask);
  mask.handed[0]?.onAccepted?.();
  const before = mask.asks().getMaskCoverage?.()?.east ?? 0;
  map.center = [20, 0];
  surface.refresh();
  // The same two houses need no new mesh, but the ground that it counts for has moved east with
  // the view.
  expect(mask.handed).toHaveLength(1);
  expect(mask.asks().getMaskCoverage?.()?.east).toBeGreaterThan(before);
  map.houses.push(owned(60, 0));
  arrives();
  expect(mask.asks().getCoverageValid?.()).toBe(true); // the question itself brings the new house in
  expect(mask.handed.map(({casterKeys}) => casterKeys?.length)).toEqual([2, 3]);
});

test('shadows that hold for the next view too say so in a frame, and once', () => {
  const surface = cast();
  // The view ends at 215 m, 5 beyond the prepared 210. The first refresh extends the ground and
  // asks for a frame; the second finds nothing new.
  map.center = [115, 0];
  expect(surface.isPrepared()).toBe(false);
  map.triggerRepaint.mockClear();
  surface.refresh();
  surface.refresh();
  expect([surface.isPrepared(), map.triggerRepaint.mock.calls.length]).toEqual([true, 1]);
});

test('a mask that gave up its shadows gets the same ones again, though nothing has moved', () => {
  const mask = layer();
  const surface = cast(mask);
  surface.refresh();
  expect(mask.handed).toHaveLength(1);
  // The casters and their signature are unchanged, so only `needsPreparation` can tell the surface
  // to hand them over again.
  mask.forgets();
  surface.refresh();
  expect(mask.handed.map(({signature}) => signature)).toEqual(['detail:1', 'detail:1']);
});

test('the fill shows exactly while the mask cannot', () => {
  const mask = layer();
  cast(mask);
  expect(map.style[FILL]).toBe('visible');
  expect(map.data?.features).toHaveLength(6); // of each house its roof and the two walls in the light
  mask.handed[0]?.onAccepted?.();
  mask.draws();
  expect(map.style[FILL]).toBe('none');
  mask.draws(false);
  expect(map.style[FILL]).toBe('visible');
});

test('by day the shadow is thinner and no black hole', () => {
  cast(null, {getThemeWeight: () => 1, getDetailWeight: () => 0.5});
  // 0.32 × 0.66 × 0.5 = 0.1056, the last factor being the detail weight. By default `toBeCloseTo`
  // allows a difference below 0.005.
  expect(map.style['fill-opacity']).toBeCloseTo((0.32 * 0.66) / 2);
  expect(map.style['fill-color']).toBe('rgb(94,102,105)');
});

test('a tile from far away changes nothing', () => {
  const surface = cast();
  map.triggerRepaint.mockClear();
  arrives(TILE.x + 5);
  // The query comes with a question and not with the tile event, so the surface has to be asked
  // before the queries are counted.
  surface.isPrepared();
  expect([map.queries, map.triggerRepaint.mock.calls.length]).toEqual([1, 0]);
  arrives(TILE.x);
  surface.isPrepared();
  expect(map.queries).toBe(2);
});

test('a house that is gone loses its shadow at once where it can be seen, and later where it cannot', () => {
  const mask = layer();
  const surface = cast(mask);
  mask.handed[0]?.onAccepted?.();
  const [first = '', second = ''] = mask.handed[0]?.casterKeys ?? [];
  map.houses = [];
  arrives();
  const {getRenderCoverageValid, getCasterValid, getCasterValidityRevision} = mask.asks();
  expect(getRenderCoverageValid?.()).toBe(true);
  expect([getCasterValid?.(first), getCasterValid?.(second)]).toEqual([false, false]);
  expect(getCasterValidityRevision?.()).toBeNull();
  // The view now runs from 50 to 250 m, past both houses but partly over ground prepared up to
  // 210. Out of sight the casters count as valid again, so their shadows may stay for now.
  map.center = [150, 0]; // part of what was prepared is still in view, the houses are not
  surface.refresh();
  expect([getRenderCoverageValid?.(), getCasterValid?.(first)]).toEqual([true, true]);
});

test('tiles that arrive under the hand wait, an edit of the city hides its shadows until the hand is gone', () => {
  const mask = layer();
  const surface = cast(mask, {getDetailWeight: () => 1});
  mask.handed[0]?.onAccepted?.();
  mask.draws();
  hand = true;
  arrives();
  expect([mask.asks().getRenderCoverageValid?.(), map.queries]).toEqual([true, 1]);
  // `sourceDataChanged` sets an edit apart from a tile that merely loaded. The mask is withheld at
  // once, and the fill does not step in while the hand is on the map.
  arrives(TILE.x, {sourceDataChanged: true});
  expect(mask.asks().getRenderCoverageValid?.()).toBe(false);
  mask.draws(false);
  expect(map.style[FILL]).toBe('none');

  hand = false;
  map.loaded = false;
  surface.refresh();
  surface.setDetailWeight(1, 1000);
  expect([surface.weight(), surface.isPrepared()]).toEqual([0, false]);
  map.loaded = true;
  surface.refresh();
  mask.handed.at(-1)?.onAccepted?.();
  // The fade begins at 1000, with the first call after the acceptance, and takes 180 ms: after 90
  // the weight is 0.5. The time is passed in, so the test does not depend on the clock.
  const weights = [1000, 1090, 1180].map(now => {
    surface.setDetailWeight(1, now);
    return surface.weight();
  });
  expect(weights).toEqual([0, 0.5, 1]);
});

test('a result for a view that was left is not wanted', () => {
  const mask = layer();
  cast(mask);
  const {isCurrent} = mask.handed[0] ?? {};
  expect(isCurrent?.()).toBe(true);
  map.center = [400, 0];
  expect(isCurrent?.()).toBe(false);
  map.center = [0, 0];
  // The fixture's ground does not change with the zoom, so the zoom alone makes the result
  // unwanted here.
  map.zoom = 17;
  expect(isCurrent?.()).toBe(false);
});

test('after its end nothing stirs', () => {
  // Comes before the surface is made, so that its timers land on the fake clock and `runAllTimers`
  // would run one that `destroy` had left behind.
  vi.useFakeTimers();
  const surface = cast();
  map.center = [60, 0];
  map.fire('moveend');
  surface.destroy();
  vi.runAllTimers();
  arrives();
  map.fire('idle');
  expect(map.queries).toBe(1);
  vi.useRealTimers();
});
