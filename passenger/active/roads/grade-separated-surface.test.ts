/*
 * Runs a surface against a fake map, whose layer order is a plain array, and a WebGL context that
 * counts calls. `surfaceOver` builds the surface, which starts loading by itself; `loaded` waits
 * for the end of that, and `frame` moves the clock on and renders the deck layer. The surface
 * moves the flat bridges in a microtask when decks go up or down, so tests that expect such a move
 * let one pass before they look at the order.
 */
import type {FeatureCollection} from 'geojson';
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {recordingGl} from '../layer/gl.fixture.ts';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import type {RendererMap, SceneLayer} from '../types.ts';
import type {GradeSeparatedOptions} from './grade-separated-layer.ts';
import {GradeSeparatedSurface} from './grade-separated-surface.ts';
import {mappedRoad, places} from './roads.fixture.ts';

const STYLE = [
  'ground',
  'water',
  'roads',
  'roads-bridge-edge',
  'roads-bridge',
  'coat',
  'building-flat',
  'buildings-3d',
];
const FLAT = {altitude: 0, gradePitch: 0};
/**
 * One bridge, 100 m eastwards from the origin, and one tunnel 900 m south of it, which is why the
 * ready record counts one of each.
 */
const CITY: FeatureCollection = {
  type: 'FeatureCollection',
  features: [mappedRoad(), mappedRoad({brunnel: 'tunnel', layer: -1}, places([0, 900], [200, 900]))],
};
/**
 * Starts 60 m before the bridge and ends 60 m after it, so there is ground on both sides of the
 * deck.
 */
const route = places([-60, 0], [160, 0]);
const [lng, lat] = fromLocalMetres([50, 0]);
const onDeck = {lng, lat, heading: 90};

/**
 * Shared by the tests and not set back between them; the rise depends only on the time since its
 * own start.
 */
let now = 0;
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A surface on a map over the bridge; the city's detail is whole unless a test says otherwise. */
function surfaceOver(data: unknown, {gl = {}, ...options}: GradeSeparatedOptions & {gl?: object} = {}) {
  // The context is reported as present unless a test's `gl` overrides it; `gl` is split off here
  // and does not reach the surface's options.
  const context = recordingGl({isContextLost: () => false, ...gl});
  const order = [...STYLE];
  const sources = new Set<string>();
  const layers = new Map<string, SceneLayer>();
  const place = (id: string, before?: string) => order.splice(before ? order.indexOf(before) : order.length, 0, id);
  const take = (id: string) => order.splice(order.indexOf(id), 1);
  const map = {
    zoom: 17.5,
    triggerRepaint: vi.fn(),
    on: vi.fn(),
    off: vi.fn(),
    getZoom: () => map.zoom,
    getCenter: () => ({lng: 24.75, lat: 42.14}),
    getPixelRatio: () => 2,
    getLayer: (id: string) => (order.includes(id) ? {id} : undefined),
    getLayersOrder: () => [...order],
    getSource: (id: string) => (sources.has(id) ? {} : undefined),
    addSource: (id: string) => sources.add(id),
    removeSource: (id: string) => sources.delete(id),
    moveLayer(id: string, before: string) {
      // Taken out first, so that the index of `before` is looked up in the list without the moved
      // layer.
      take(id);
      place(id, before);
    },
    addLayer(layer: SceneLayer, before?: string) {
      place(layer.id, before);
      layers.set(layer.id, layer);
      layer.onAdd?.(map as unknown as RendererMap, context.gl);
    },
    removeLayer(id: string) {
      take(id);
      layers.get(id)?.onRemove?.(map as unknown as RendererMap, context.gl);
    },
  };
  const stats = vi.fn();
  const maskChanges = vi.fn();
  // An `Error` as data stands for a request that fails. The rejection is only made when the
  // surface asks, so none is left unhandled.
  const request = data instanceof Error ? () => Promise.reject(data) : () => Promise.resolve(data);
  const surface = new GradeSeparatedSurface(map as unknown as RendererMap, request, '/structures', {
    getDetailWeight: () => 1,
    now: () => now,
    onStats: stats,
    onRouteMaskChange: maskChanges,
    ...options,
  });
  // The default of 300 ms outlasts the 220 ms in which decks arrive, so one plain frame completes
  // the rise. Without a deck layer only the clock moves.
  const frame = (ms = 300) => {
    now += ms;
    // Indices 0, 5, 10 and 15 are the diagonal, which makes this the identity.
    const matrix = Float64Array.from({length: 16}, (_, i) => (i % 5 === 0 ? 1 : 0));
    const args = {defaultProjectionData: {mainMatrix: matrix}, projectionMatrix: matrix};
    layers.get('grade-separated-roads-3d')?.render(context.gl, args as unknown as CustomRenderMethodInput);
  };
  const loaded = async () => {
    await surface.ready;
    return {surface, map, order, sources, frame, stats, maskChanges, ...context};
  };
  return {surface, loaded, order, stats};
}

// Loading has begun but cannot go on until the test awaits, so the first half sees the surface
// without a layer. The route set then is kept and handed to the layer later; the ground route ends
// up in several pieces because the bridge interrupts it.
test('before its file is there, everything is flat; a route that was set meanwhile is raised', async () => {
  const {surface, loaded} = surfaceOver(CITY);
  surface.setRoute(route, 'navigation');
  expect([surface.motionRuns(route), surface.motionWeight(), surface.visualPoseAt(onDeck)]).toEqual([null, 0, FLAT]);
  expect(surface.groundRoute(route).geometry.coordinates).toEqual(route);
  expect(surface.isPrepared()).toBe(false);

  const {frame, stats, maskChanges} = await loaded();
  expect(maskChanges).toHaveBeenCalled();
  expect(stats).toHaveBeenCalledWith({state: 'ready', sourceBridges: 1, sourceTunnels: 1});
  frame();
  expect(stats.mock.lastCall?.[0]).toMatchObject({state: 'ready'});
  expect(stats.mock.calls.some(([record]) => record.routeParts === 1 && record.drawCalls === 6)).toBe(true);
  expect(surface.isPrepared()).toBe(true);
  expect(surface.groundRoute(route).geometry.type).toBe('MultiLineString');
});

test('the first decks rise within moments, and route and car with them', async () => {
  const {loaded} = surfaceOver(CITY);
  const {surface, frame} = await loaded();
  expect(surface.altitudeAt(onDeck)).toBe(0);
  frame(110);
  expect(surface.motionWeight()).toBeCloseTo(0.5, 5);
  expect(surface.altitudeAt(onDeck)).toBeCloseTo(2.5, 5);
  frame(110);
  expect(surface.altitudeAt(onDeck)).toBeCloseTo(5, 5);
});

test("the renderer's flat bridges make room for raised decks, and come back with the flat map", async () => {
  const {loaded} = surfaceOver(CITY, {getDetailWeight: () => 0.96}); // as good as up
  const {surface, order, frame} = await loaded();
  frame();
  // Lets the queued move of the bridge layers run.
  await Promise.resolve();
  expect(order.slice(0, 3)).toEqual(['roads-bridge-edge', 'roads-bridge', 'ground']);
  surface.setQuality('low');
  await Promise.resolve();
  // The patches at the tunnel mouths lie in the same stretch of the order, hence a check for
  // membership and not for an exact list.
  expect(order.slice(order.indexOf('coat'), order.indexOf('building-flat'))).toContain('roads-bridge');
  expect([surface.motionWeight(), surface.visualPoseAt(onDeck)]).toEqual([0, FLAT]);
});

test('flat bridges show through decks that are half up', async () => {
  const {loaded} = surfaceOver(CITY, {getDetailWeight: () => 0.5});
  const {order, frame} = await loaded();
  frame();
  await Promise.resolve();
  expect(order.slice(order.indexOf('coat'), order.indexOf('building-flat'))).toContain('roads-bridge');
});

// Three ways into the same `catch`: a rejected request, a wrong `type`, and `features` that are no
// array. `ready` still resolves, so `loaded` does not throw.
test.each([
  ['a file that cannot be had', new Error('offline')],
  ['a single feature', mappedRoad()],
  ['a collection without a list', {type: 'FeatureCollection', features: {}}],
])('with %s bridges stay visible as lines above the coat', async (_, data) => {
  const {loaded} = surfaceOver(data);
  const {surface, map, order, stats, sources} = await loaded();
  expect(map.triggerRepaint).toHaveBeenCalledTimes(2); // for the lines in their place, and for the end of the waiting
  expect(order).toEqual([
    ...['ground', 'water', 'roads', 'coat', 'roads-bridge-edge', 'roads-bridge'],
    ...['building-flat', 'buildings-3d'],
  ]);
  // The whole list of calls is compared, so a `ready` record before the failure would show up too.
  expect(stats.mock.calls).toEqual([[{state: 'unavailable', count: 0}]]);
  expect([surface.isPrepared(), surface.altitudeAt(onDeck), sources.size]).toEqual([true, 0, 0]);
});

// Here the data is good and only the shaders fail to compile. The state is therefore `flat` and
// not `unavailable`, and it is the layer itself that answers as prepared.
test('a driver that refuses the decks leaves them flat and visible', async () => {
  const {loaded} = surfaceOver(CITY, {gl: {getShaderParameter: () => false}});
  const {surface, order, stats, frame, count} = await loaded();
  frame();
  expect(count('drawArrays')).toBe(0);
  expect(stats).toHaveBeenCalledWith({state: 'flat', count: 0});
  expect(order.indexOf('roads-bridge')).toBeGreaterThan(order.indexOf('coat'));
  expect([surface.isPrepared(), surface.motionWeight()]).toEqual([true, 0]);
});

test('a surface that is gone before its file came adds nothing', async () => {
  const {surface, loaded, order, stats} = surfaceOver(CITY);
  // Comes before the first await in the loading has resumed, so not even the flat bridges are
  // moved.
  surface.destroy();
  await loaded();
  expect(order).toEqual(STYLE);
  expect(stats).not.toHaveBeenCalled();
});

test('it takes everything along when it goes, and reports no change of the route', async () => {
  const {loaded} = surfaceOver(CITY);
  const {surface, order, sources, frame, maskChanges, count} = await loaded();
  frame();
  // Forgets the changes reported while loading; only those during `destroy` count.
  maskChanges.mockClear();
  surface.destroy();
  surface.destroy();
  // Sorted, because the flat bridges stay where they were last moved and only the set of layers is
  // restored.
  expect([...order].sort()).toEqual([...STYLE].sort());
  expect(sources.size).toBe(0);
  expect(maskChanges).not.toHaveBeenCalled();
  // The second `destroy` must not free anything again, or these counts would grow.
  expect([count('deleteBuffer'), count('deleteProgram')]).toEqual([6, 1]);
  expect(surface.groundRoute(route).geometry.coordinates).toEqual(route);
});

test('a still camera uploads nothing again', async () => {
  const {loaded} = surfaceOver(CITY);
  const {surface, frame, count, forget} = await loaded();
  surface.setRoute(route, 'navigation');
  frame();
  expect(count('bufferData')).toBe(6);
  forget();
  frame();
  // With the counters cleared, the second frame draws the same six parts from the buffers of the
  // first.
  expect([count('bufferData'), count('drawArrays')]).toEqual([0, 6]);
});
