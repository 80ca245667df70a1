// @vitest-environment happy-dom
import type {Map as RendererMap} from 'maplibre-gl';
import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import {bindPassengerPlaces, placeEdgeAlpha, updatePlaceView} from './passenger-place-viewport.ts';

/**
 * The order is that of the tuple install takes apart: id, subclass, name, longitude, latitude,
 * rank.
 */
const GARDEN = [123456781, 'park', 'Цар-Симеонова градина', 24.7455, 42.1405, 1];
/**
 * vi.mock is lifted above the constants, so the object its factory returns has to be hoisted as
 * well. The binding reads points from it at the moment it falls back, so a test can change them
 * beforehand.
 */
const carried = vi.hoisted(() => ({attribution: '', points: [] as unknown[]}));
vi.mock('./passenger-place-fallback.json', () => ({default: carried}));

const SIZE = {width: 400, height: 800};

/** A map of 400 × 800 whose positions are its pixels, with the two place layers of the passenger's style. */
function placeMap() {
  const canvas = document.body.appendChild(document.createElement('canvas'));
  // happy-dom does no layout, so the size is set by hand; with a width or height of zero, draw
  // would return before sampling anything.
  Object.defineProperties(canvas, {clientWidth: {value: SIZE.width}, clientHeight: {value: SIZE.height}});
  canvas.setAttribute('aria-describedby', 'hint');

  const handlers = new Map<string, ((event: unknown) => void)[]>();
  // The word 'own' marks a filter that the style came with, so a test can tell it from false and
  // see it restored. Since landmark-names is hidden, flat-place-names is the one provider layer
  // left to sample.
  const layers = new Map<string, {filter?: unknown; layout: Record<string, unknown>; paint: Record<string, unknown>}>([
    ['flat-place-names', {filter: 'own', layout: {}, paint: {}}],
    ['landmark-names', {filter: 'own', layout: {visibility: 'none'}, paint: {}}],
  ]);
  const sources = new Map<string, unknown>([['city', {}]]);
  const states = new Map<string, number>();
  // places is what the renderer has drawn, cityPlaces decides whether the city counts as having
  // places, and samples counts the queries for drawn features.
  const scene = {places: [] as [id: number, name: string, x: number, y: number][], cityPlaces: [{}], samples: 0};
  const on = (name: string, handler: (event: unknown) => void) =>
    handlers.set(name, [...(handlers.get(name) ?? []), handler]);

  const map = {
    getCanvas: () => canvas,
    on,
    once: on,
    getZoom: () => 16,
    getBearing: () => 0,
    getPitch: () => 0,
    // Positions are pixels here, so this is the middle of the canvas, from which the distances of
    // places are measured.
    getCenter: () => ({lng: 200, lat: 400}),
    project: (point: [number, number] | {lng: number; lat: number}) =>
      Array.isArray(point) ? {x: point[0], y: point[1]} : {x: point.lng, y: point.lat},
    getLayer: (id: string) => layers.get(id),
    getLayoutProperty: (id: string, name: string) => layers.get(id)?.layout[name],
    setLayoutProperty: (id: string, name: string, value: unknown) =>
      Object.assign(layers.get(id)?.layout ?? {}, {[name]: value}),
    setPaintProperty: (id: string, name: string, value: unknown) =>
      Object.assign(layers.get(id)?.paint ?? {}, {[name]: value}),
    getFilter: (id: string) => layers.get(id)?.filter,
    setFilter: (id: string, filter: unknown) => Object.assign(layers.get(id) ?? {}, {filter}),
    getSource: (id: string) => sources.get(id),
    addSource: (id: string, source: unknown) => sources.set(id, source),
    removeSource: (id: string) => sources.delete(id),
    addLayer: (layer: {id: string; layout: object; paint: object}) =>
      layers.set(layer.id, {layout: {...layer.layout}, paint: {...layer.paint}}),
    removeLayer: (id: string) => layers.delete(id),
    querySourceFeatures: () => scene.cityPlaces,
    queryRenderedFeatures: () => {
      scene.samples++;
      return scene.places.map(([id, name, x, y]) => ({
        id,
        source: 'city',
        sourceLayer: 'poi',
        properties: {name},
        geometry: {type: 'Point', coordinates: [x, y]},
      }));
    },
    setFeatureState: ({id}: {id: number}, {placeEdge}: {placeEdge: number}) => states.set(String(id), placeEdge),
    removeFeatureState: ({id}: {id: number}) => states.delete(String(id)),
  };
  const fire = (name: string, event: unknown = {}) => {
    for (const handler of handlers.get(name) ?? []) handler(event);
  };
  const described = () => {
    const id = canvas.getAttribute('aria-describedby')?.split(' ').at(-1) ?? '';
    return document.getElementById(id)?.textContent;
  };
  return {map: map as unknown as RendererMap, canvas, layers, sources, states, scene, fire, described};
}

let city: ReturnType<typeof placeMap>;
let online = true;
/**
 * The flag changes before the event goes out, because the listeners read navigator.onLine while
 * they run.
 */
const connect = (connected: boolean) => {
  online = connected;
  window.dispatchEvent(new Event(connected ? 'online' : 'offline'));
};
const settled = () => vi.dynamicImportSettled();

beforeEach(() => {
  online = true;
  carried.points = [GARDEN];
  vi.spyOn(window.navigator, 'onLine', 'get').mockImplementation(() => online);
  city = placeMap();
  bindPassengerPlaces(city.map);
});
afterEach(() => {
  // Firing 'remove' takes the binding's listeners off the window that the tests share; otherwise
  // connect would also reach the maps of earlier tests.
  city.fire('remove');
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

// The band on this map is min(48, 40, 80) = 40 pixels. Ten pixels in, t is 0.25 and 0.0625 × 2.5 =
// 0.15625, which is 5/32. The fourth place is as close to the bottom edge, and the last lies
// outside, where t is held at 0.
test.each([
  [10, 400, 5 / 32],
  [20, 400, 0.5],
  [40, 400, 1],
  [200, 790, 5 / 32],
  [-20, 400, 0],
])('a place at %d, %d shows with %d', (x, y, alpha) => {
  expect(placeEdgeAlpha(x, y, SIZE.width, SIZE.height)).toBe(alpha);
  expect(placeEdgeAlpha(x, y, 0, 0)).toBe(1);
});

describe('settled places', () => {
  test('fade at the edges and name what is near', () => {
    // Squared distances from the middle are 135200 for the park, 100 and 500 for the two stations,
    // and 10000 for both the theatre and the museum. The equal pair keeps its order of discovery,
    // the repeated name counts once, and the place at the edge is too faint to be named.
    city.scene.places = [
      [1, 'Далечен парк', 60, 60],
      [2, 'Гара', 210, 400],
      [3, 'Гара', 190, 420],
      [4, 'Театър', 200, 500],
      [5, 'На ръба', 10, 400],
      [6, 'Музей', 200, 300],
    ];
    city.fire('idle');
    expect(city.described()).toBe('Гара · Театър · Музей');
    expect([...city.states]).toEqual([['5', 5 / 32]]);

    // Place 5 is missing from the next sample, so its edge state has to be cleared although
    // nothing draws it any more.
    city.scene.places = [[2, 'Гара', 210, 400]];
    city.fire('moveend');
    city.fire('idle');
    expect(city.states.size).toBe(0);
    expect(city.described()).toBe('Гара');

    // Nothing has moved since the last idle, so another one must not query the renderer again.
    const {samples} = city.scene;
    city.fire('idle');
    expect(city.scene.samples).toBe(samples);
  });

  test('say nothing while places are hidden', () => {
    city.scene.places = [[2, 'Гара', 210, 400]];
    city.fire('idle');
    updatePlaceView(city.map, {flat: false, visible: false, theme: 0, satellite: false});
    city.fire('idle');
    expect(city.described()).toBe('');
  });
});

test('a map is bound once, after the descriptions that it has', () => {
  bindPassengerPlaces(city.map);
  expect(city.canvas.getAttribute('aria-describedby')).toMatch(/^hint passenger-places-\d+$/);
});

describe('without a network', () => {
  const local = () => city.layers.get('passenger-offline-places');

  test('our own places stand in until the city answers again', async () => {
    connect(false);
    await settled();
    expect(local()).toBeDefined();
    expect(city.layers.get('flat-place-names')?.filter).toBe(false);

    updatePlaceView(city.map, {flat: false, visible: true, theme: 1, satellite: true});
    expect(JSON.stringify(local()?.layout['icon-image'])).toContain('destination-depth-');
    expect(local()?.paint['text-color']).toBe('#f6f7f8');

    // Being online is not enough: the local places stay until the city has some of its own. This
    // attempt uses up the change mark, so the sourcedata event below is needed before idle looks
    // again.
    city.scene.cityPlaces = [];
    connect(true);
    expect(local()).toBeDefined();

    city.scene.cityPlaces = [{}];
    city.fire('sourcedata', {sourceId: 'city'});
    city.fire('idle');
    expect(local()).toBeUndefined();
    expect(city.sources.has('passenger-local-places')).toBe(false);
    expect(city.layers.get('flat-place-names')?.filter).toBe('own');
  });

  test('a failing city source brings them in only when it has no places', async () => {
    // The first error concerns another source and the second comes while the city still has
    // places, so neither may bring in the fallback.
    city.fire('error', {sourceId: 'regional-labels'});
    city.fire('error', {sourceId: 'city'});
    await settled();
    expect(local()).toBeUndefined();
    city.scene.cityPlaces = [];
    city.fire('error', {sourceId: 'city'});
    await settled();
    expect(local()).toBeDefined();
  });

  test('the places that are on the map stay where we carry none', async () => {
    carried.points = [];
    connect(false);
    await settled();
    expect(city.layers.get('flat-place-names')?.filter).toBe('own');
  });

  test('a map that goes away meanwhile is left alone', async () => {
    connect(false);
    // The map goes while the import is still pending, so the check after the await has to stop the
    // installation.
    city.fire('remove');
    await settled();
    expect(local()).toBeUndefined();
    expect(document.querySelector('[id^="passenger-places-"]')).toBeNull();
  });
});
