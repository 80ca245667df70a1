/*
 * Follows a GPS fix from its validation through its GeoJSON shape to its life on a map. The fake
 * from rendererMap() keeps layers, sources and handlers in memory, so that a test can read what is
 * drawn, fire map events and make the style fail. layer() puts a GPS layer on a scene that the
 * test may swap through `shown`. The clock is fake and stands at NOW until a test advances it,
 * which makes ages exact to the millisecond.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {FlatMap, RendererMap} from './contract.ts';
import {createRiderGpsLayers, features, observation, type RiderScene} from './rider-gps.ts';

const NOW = Date.UTC(2026, 5, 1, 9);
const FIX = {lat: 42.14, lng: 24.75, accuracy: 20, observed_at: NOW};
const LAYERS = ['gps-accuracy', 'gps-outline', 'gps-dot'];

beforeEach(() => void vi.useFakeTimers({now: NOW}));
afterEach(() => void vi.useRealTimers());

// Each row moves one field of FIX to one side of a limit. An accuracy of 200 still passes, while
// an age of 30 000 ms is already too old and 29 900 is not. A time ahead of the clock is borne up
// to 5000 ms, so 4000 passes and 6000 fails. Numbers given as text are refused, not converted.
test.each([
  [{accuracy: 200}, true],
  [{accuracy: 200.5}, false],
  [{accuracy: -1}, false],
  [{accuracy: null}, false],
  [{observed_at: NOW - 29_900}, true],
  [{observed_at: NOW - 30_000}, false],
  [{observed_at: NOW + 4000}, true],
  [{observed_at: NOW + 6000}, false],
  [{observed_at: 'yesterday'}, false],
  [{lat: 85}, true],
  [{lat: 85.001}, false],
  [{lng: '24.75'}, false],
])('a fix with %j is valid: %s', (change, valid) => {
  const fix = {...FIX, ...change};
  expect(observation(fix)).toEqual(valid ? fix : null);
});

test('a date text becomes milliseconds, and nothing is no fix', () => {
  // The extra speed must be gone as well, since toEqual would fail on a field that FIX lacks.
  expect(observation({...FIX, observed_at: new Date(NOW).toISOString(), speed: 3})).toEqual(FIX);
  expect(observation(null)).toBeNull();
});

test('the disc has the radius of the accuracy all around the fix', () => {
  const [, disc] = features({...FIX, accuracy: 100}).features;
  const ring = disc?.geometry.type === 'Polygon' ? disc.geometry.coordinates[0] : undefined;
  // A GeoJSON ring has to close, so the first of the 64 vertices is repeated at the end.
  expect(ring?.[0]).toEqual(ring?.at(-1));
  // Degrees of latitude in one metre, about 0.000009. A degree of longitude is shorter by the
  // cosine of the latitude, hence the extra factor for `east`. Over 100 m this flat reckoning
  // agrees with the spherical one to within the 0.05 m that toBeCloseTo allows here.
  const metre = 180 / (Math.PI * 6_371_008.8);
  for (const [lng = 0, lat = 0] of ring ?? []) {
    const east = ((lng - FIX.lng) * Math.cos((FIX.lat * Math.PI) / 180)) / metre;
    expect(Math.hypot(east, (lat - FIX.lat) / metre)).toBeCloseTo(100, 1);
  }
  // An accuracy of 0 leaves the dot alone, as a disc without a radius would have no area.
  expect(features({...FIX, accuracy: 0}).features.map(({properties}) => properties?.['kind'])).toEqual(['gps']);
});

/** A renderer map as far as the layer knows it. */
function rendererMap({loaded = true, dropped = false} = {}) {
  const handlers = new Map<string, Set<() => void>>();
  const layers: {id: string; paint: Record<string, unknown>}[] = [];
  const sources = new Map<string, {data: unknown; setData(data: unknown): void}>();
  // Read anew at each call, so a test can change the map's condition after the layer has taken
  // hold of it.
  const state = {loaded, dropped};
  // Only getSource fails on a dropped style. It is the first thing the layer asks when it draws,
  // and the last thing it asks when it erases, so both catch blocks are reached.
  const alive = () => {
    if (state.dropped) throw new TypeError('no style');
  };
  const map = {
    isStyleLoaded: () => state.loaded,
    getSource: (id: string) => {
      alive();
      return sources.get(id);
    },
    addSource(id: string, {data}: {data: unknown}) {
      sources.set(id, {
        data,
        setData(next) {
          this.data = next;
        },
      });
    },
    removeSource: (id: string) => void sources.delete(id),
    getLayer: (id: string) => layers.find(layer => layer.id === id),
    addLayer: (layer: (typeof layers)[0]) => void layers.push(layer),
    removeLayer: (id: string) =>
      void layers.splice(
        layers.findIndex(layer => layer.id === id),
        1,
      ),
    setPaintProperty: vi.fn(),
    on: (name: string, handler: () => void) => {
      handlers.set(name, (handlers.get(name) ?? new Set()).add(handler));
    },
    off: (name: string, handler: () => void) => void handlers.get(name)?.delete(handler),
  };
  return {
    map: map as unknown as RendererMap,
    state,
    setPaintProperty: map.setPaintProperty,
    layers: () => layers.map(({id}) => id),
    paint: (id: string) => layers.find(layer => layer.id === id)?.paint,
    place: () => (sources.get('gps')?.data as ReturnType<typeof features>)?.features[0]?.geometry,
    restyle: () => {
      layers.splice(0);
      sources.clear();
    },
    fire: (name: string) => {
      // Goes over a copy, because the idle handler takes itself off and may register again at once
      // while the map is not ready. A Set visits an entry that is added back during the loop, so
      // without the copy this might not end.
      for (const handler of [...(handlers.get(name) ?? [])]) handler();
    },
    listeners: () => [...handlers.values()].reduce((sum, set) => sum + set.size, 0),
  };
}

/**
 * Each call makes its own createRiderGpsLayers(), so the memory that a first dot has grown in does
 * not leak from test to test.
 */
function layer(scene: RiderScene | null, more = {}) {
  const shown = {scene};
  const layers = createRiderGpsLayers();
  const gps = layers.create({getScene: () => shown.scene, id: 'gps', ...more});
  return {gps, shown, layers};
}

test('the first dot of the page grows in, later maps show it at once', () => {
  const [first, second] = [rendererMap(), rendererMap()];
  const {gps, shown} = layer({getMap: () => first.map});
  expect(gps.set(FIX)).toEqual(FIX);
  expect(first.layers()).toEqual(LAYERS);
  // The fake's setPaintProperty only records its calls, so `paint` still shows the values that the
  // layer was added with: radius 0, then a separate call that asks for 7.
  expect(first.paint('gps-dot')).toMatchObject({'circle-radius': 0, 'circle-radius-transition': {duration: 300}});
  expect(first.setPaintProperty).toHaveBeenCalledWith('gps-dot', 'circle-radius', 7);

  shown.scene = {getMap: () => second.map};
  // The same fix again starts no new expiry, but it still paints: the layer sees another map,
  // erases the old one, forgets what was drawn and draws on the new one.
  gps.set(FIX);
  expect([first.layers(), first.listeners(), second.layers()]).toEqual([[], 0, LAYERS]);
  expect(second.paint('gps-dot')).toMatchObject({'circle-radius': 7, 'circle-stroke-width': 2});

  // The source exists by now, so this move goes through setData and adds no layers.
  gps.set({...FIX, lat: 42.15});
  expect(second.place()).toEqual({type: 'Point', coordinates: [24.75, 42.15]});
});

test('a map that still loads gets the dot when its own layers stand, or at its rest', async () => {
  const {map, layers, fire} = rendererMap({loaded: false});
  let start = () => {};
  const ready = new Promise<void>(resolve => {
    start = resolve;
  });
  const {gps} = layer({getMap: () => map, ready});
  gps.set(FIX);
  expect(layers()).toEqual([]);
  start();
  await ready;
  // The style still reports that it is not loaded. The scene's promise is enough, because a paint
  // after it skips that check.
  expect(layers()).toEqual(LAYERS);

  const other = rendererMap({loaded: false});
  layer({getMap: () => other.map}).gps.set(FIX);
  other.state.loaded = true;
  other.fire('idle');
  // The two that remain are style.load and remove; the idle handler has taken itself off.
  expect([other.layers(), other.listeners()]).toEqual([LAYERS, 2]);
  fire('idle');
  expect(layers()).toEqual(LAYERS);
});

test('a late map is not drawn on once the screen has left it', async () => {
  const late = rendererMap();
  const ready = Promise.resolve();
  const {gps, shown} = layer({ready});
  gps.set(FIX);
  // When the promise settles, the layer compares the scene it waited for with the one on screen,
  // and null is not that scene.
  shown.scene = null;
  await ready;
  expect(late.layers()).toEqual([]);

  shown.scene = {getMap: () => late.map, ready: Promise.reject(new Error('offline'))};
  late.state.loaded = false;
  gps.set(FIX);
  await Promise.resolve();
  expect(late.layers()).toEqual([]);
});

test('the dot survives a new style and lets go of a map that is removed', () => {
  const {map, layers, restyle, fire, listeners} = rendererMap();
  const {gps} = layer({getMap: () => map});
  gps.set(FIX);
  restyle();
  // The handler must forget the drawn fix first, or the paint would take the unchanged fix for one
  // that is already on the map.
  fire('style.load');
  expect(layers()).toEqual(LAYERS);
  fire('remove');
  expect(listeners()).toBe(0);
});

test('the dot comes back on the map that is built in the place of another', async () => {
  const [old, next] = [rendererMap(), rendererMap({loaded: false})];
  const scene = {getMap: () => old.map, ready: Promise.resolve()};
  const {gps} = layer(scene);
  gps.set(FIX);
  // The layer lets go at once but asks for the scene only in a microtask, so the two assignments
  // below are in place by the time it looks.
  old.fire('remove');
  scene.getMap = () => next.map;
  scene.ready = Promise.resolve();
  await vi.advanceTimersByTimeAsync(0);
  expect(next.layers()).toEqual(LAYERS);
});

test('the dot waits for a map that needs more than one try', async () => {
  const {map, layers, state} = rendererMap({loaded: false});
  let start = () => {};
  const started = new Promise<void>(resolve => {
    start = resolve;
  });
  // `ready` stays pending for good, so the dot can only come by way of whenStarted, which the
  // layer prefers where a scene has it.
  const {gps} = layer({getMap: () => map, ready: new Promise(() => {}), whenStarted: () => started});
  gps.set(FIX);
  await vi.advanceTimersByTimeAsync(0);
  expect(layers()).toEqual([]);
  state.loaded = true;
  start();
  await vi.advanceTimersByTimeAsync(0);
  expect(layers()).toEqual(LAYERS);
});

test('a lost GPU context neither reaches the caller nor loses the dot', () => {
  const {map, state, layers, fire} = rendererMap({dropped: true});
  const {gps} = layer({getMap: () => map});
  // The throw inside getSource counts as a map that takes no layers yet: the fix is kept and idle
  // brings the next try.
  expect(gps.set(FIX)).toEqual(FIX);
  state.dropped = false;
  fire('idle');
  expect(layers()).toEqual(LAYERS);
  state.dropped = true;
  gps.clear();
});

test('a fix leaves the map by its own age, not by the time it came', () => {
  const {map, layers} = rendererMap();
  const seen: unknown[] = [];
  const {gps} = layer({getMap: () => map}, {onExpire: () => seen.push(layers())});
  gps.set({...FIX, observed_at: NOW - 29_900});
  // An equal fix must not restart the timer. It still runs out 100 ms after NOW, which the steps
  // of 99 and 1 ms pin down.
  gps.set({...FIX, observed_at: NOW - 29_900});
  vi.advanceTimersByTime(99);
  expect(layers()).toEqual(LAYERS);
  vi.advanceTimersByTime(1);
  // The callback saw an empty list, so the layers were gone before it ran.
  expect(seen).toEqual([[]]);

  gps.set(FIX);
  // An invalid fix clears the valid one and its timer, which is why the next minute brings no
  // second expiry.
  expect(gps.set({...FIX, accuracy: 500})).toBeNull();
  expect(layers()).toEqual([]);
  vi.advanceTimersByTime(60_000);
  expect(seen).toHaveLength(1);
});

test('after its end the layer draws nothing', () => {
  const {map, layers, listeners} = rendererMap();
  const {gps} = layer({getMap: () => map});
  gps.set(FIX);
  gps.destroy();
  gps.destroy();
  expect([gps.set(FIX), layers(), listeners(), vi.getTimerCount()]).toEqual([null, [], 0, 0]);
});

test('the flat map shows circles, and an exact fix only its dot', () => {
  const shown: string[] = [];
  const group = {addTo: () => group, remove: () => void shown.splice(0), getLayers: () => []};
  const shape =
    (name: string) =>
    (_: unknown, {radius}: {radius: number}) => ({
      addTo: () => shown.push(`${name} ${radius}`),
    });
  const widget = {layerGroup: () => group, circle: shape('disc'), circleMarker: shape('dot')};
  const flatMap = {on() {}, off() {}} as unknown as FlatMap;
  const {gps} = layer({getFlatMap: () => flatMap}, {widget});
  gps.set(FIX);
  // Leaflet takes the disc's radius in metres, here the accuracy, and the dot's in pixels.
  expect(shown).toEqual(['disc 20', 'dot 7']);
  gps.set({...FIX, accuracy: 0});
  // The old group is removed before the new shapes are added; otherwise the earlier disc and dot
  // would still be listed.
  expect(shown).toEqual(['dot 7']);
  gps.clear();
  expect(shown).toEqual([]);
});
