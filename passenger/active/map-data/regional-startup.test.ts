/*
 * Checks how a map starts on coarse regional tiles and moves on to fine ones. The tests follow
 * four steps: holding back fine requests, adding the coarse sources and layers to a style, handing
 * the buildings over once tiles cover the view, and lifting the curtain over the first frame. Time
 * is faked throughout, so delays are stepped to the exact millisecond. The later tests drive
 * `fakeMap`, whose `arrive` and `fire` play the renderer's part while its records show what the
 * code did to the map.
 */
import type {StyleSpecification} from 'maplibre-gl';
import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import type {RendererMap} from '../types.ts';
import {
  addRegionalStartupCoverage,
  handoffRegionalStartup,
  regionalFirstFrame,
  regionalTilePriority,
} from './regional-startup.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * The nesting follows the renderer's tile coordinates: `wrap` is the copy of the world,
 * `canonical` the place within it.
 */
const tile = (z: number, x: number, y: number, wrap = 0) => ({wrap, canonical: {z, x, y}});

describe('the order of requests', () => {
  const ROOT = 'https://taxi.example/map-tiles/plovdiv/0123456789abcdef';
  const ask = () => regionalTilePriority('/map-tiles/plovdiv/0123456789abcdef/tilejson.json', 'https://taxi.example/');

  // Tells whether a request may leave now. An undefined answer passes immediately, and a held
  // promise loses to a timer step of 0 ms, which lets pending callbacks run without moving the
  // clock.
  async function passes(answer: unknown): Promise<boolean> {
    return Promise.race([Promise.resolve(answer).then(() => true), vi.advanceTimersByTimeAsync(0).then(() => false)]);
  }

  test('a fine tile leaves 48 ms after the coarse one around it', async () => {
    const priority = ask();
    expect(priority.request(`${ROOT}/13/100/200.pbf`, 'Tile')).toBeUndefined();
    // Halving 201 and 401 and rounding down gives 100 and 200, so this tile lies inside the coarse
    // one above. One address is absolute and the other relative, and both must be recognised.
    const fine = priority.request('/map-tiles/plovdiv/0123456789abcdef/14/201/401.pbf', 'Tile');
    await vi.advanceTimersByTimeAsync(47);
    expect(await passes(fine)).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(await passes(fine)).toBe(true);
    // Another child of the same coarse tile, asked for after the 48 ms are over, so it has nothing
    // left to wait for.
    expect(priority.request(`${ROOT}/14/200/400.pbf`, 'Tile')).toBeUndefined();
  });

  test('it waits 300 ms for a coarse tile that nobody wants, and not at all for one that has come or failed', async () => {
    const priority = ask();
    // Its coarse tile would be 13/1/1, which was never requested, so the longer limit applies. The
    // query string must not hide the tile's numbers.
    const lone = priority.request(`${ROOT}/14/2/2.pbf?v=1`, 'Tile');
    await vi.advanceTimersByTimeAsync(299);
    expect(await passes(lone)).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(await passes(lone)).toBe(true);

    const next = priority.request(`${ROOT}/14/8/8.pbf`, 'Tile');
    // Tile 14/8/8 lies in 13/4/4. Even an errored coarse tile releases it, as there is nothing
    // more to wait for.
    priority.accept({sourceId: 'regional-startup', coord: tile(13, 4, 4) as never, tile: {state: 'errored'}});
    expect(await passes(next)).toBe(true);

    const last = priority.request(`${ROOT}/14/20/20.pbf`, 'Tile');
    // Requests still held are let go on destruction, otherwise they would hang for good.
    priority.destroy();
    expect(await passes(last)).toBe(true);
  });

  // One row each for a foreign address, a zoom level that is not held back and a resource that is
  // not a tile. Undefined means that no delay is imposed.
  test.each([
    ['https://elsewhere.example/14/2/2.pbf', 'Tile'],
    [`${ROOT}/12/2/2.pbf`, 'Tile'],
    [`${ROOT}/14/2/2.pbf`, 'Glyphs'],
  ])('%s as %s goes its own way', (url, kind) => {
    expect(ask().request(url, kind)).toBeUndefined();
  });
});

test('streets draw from the coarse tiles, buildings from both', () => {
  const source = 'building-details';
  const style = {
    version: 8,
    sources: {[source]: {type: 'vector', url: '/tiles.json'}},
    layers: [
      {id: 'roads', type: 'line', source, 'source-layer': 'transportation', paint: {'line-width': 3}},
      {id: 'building-flat', type: 'fill', source, 'source-layer': 'building', minzoom: 14, paint: {}},
      {id: 'street-names', type: 'symbol', source, 'source-layer': 'transportation_name'},
    ],
  } as StyleSpecification;
  addRegionalStartupCoverage(style);

  // The coarse source is the same tile set with its zoom capped at 13. Streets and buildings each
  // get a copy under their own id.
  expect(style.sources['regional-startup']).toEqual({type: 'vector', url: '/tiles.json', maxzoom: 13});
  expect(style.sources['regional-streets']).toEqual(style.sources['regional-startup']);
  // The coarse copy of the buildings stands directly before the fine layer and is thus drawn
  // beneath it. The names keep the full source.
  expect(style.layers.map(layer => [layer.id, 'source' in layer && layer.source])).toEqual([
    ['roads', 'regional-streets'],
    ['building-flat-startup', 'regional-startup'],
    ['building-flat', source],
    ['street-names', source],
  ]);
  expect(style.layers[0]?.paint).toEqual({'line-width': 3});
  expect(style.layers[1]?.paint).toMatchObject({'fill-layer-opacity': 1});
  // The fine buildings start invisible, and the zero transition makes the later change of opacity
  // a hard switch instead of a fade.
  expect(style.layers[2]?.paint).toEqual({
    'fill-layer-opacity': 0,
    'fill-layer-opacity-transition': {duration: 0, delay: 0},
  });
});

/** As much of a renderer's map as the start looks at. Its view is one fine tile inside one coarse one. */
function fakeMap({zoom = 16} = {}) {
  const handlers = new Map<string, Set<(event?: unknown) => void>>();
  const opacity: Record<string, unknown> = {};
  const view = {zoom, moving: false};
  const refreshed: unknown[] = [];
  const canvas = {style: {opacity: ''}};
  /** What is on the screen, by source. */
  const drawn: Record<string, {latestFeatureIndex: unknown}[]> = {};
  const tileManagers = Object.fromEntries(
    ['building-details', 'regional-startup', 'regional-streets'].map(id => [
      id,
      {getVisibleCoordinates: () => drawn[id] ?? [], getTile: (shown: unknown) => shown},
    ]),
  );
  const map = {
    on: (name: string, handler: () => void) => handlers.set(name, (handlers.get(name) ?? new Set()).add(handler)),
    once(name: string, handler: () => void) {
      // The wrapper removes itself before calling the handler, so a handler that fires or
      // subscribes again is not run twice.
      const once = () => {
        handlers.get(name)?.delete(once);
        handler();
      };
      map.on(name, once);
    },
    off: (name: string, handler: () => void) => handlers.get(name)?.delete(handler),
    getZoom: () => view.zoom,
    getCenter: () => ({lng: 24.75, lat: 42.14}),
    isMoving: () => view.moving,
    getCanvasContainer: () => canvas,
    getSource: (id: string) => ({maxzoom: id === 'building-details' ? 14 : 13}),
    style: {tileManagers},
    // The view is always 13/4/4 or, at the fine level, 14/8/8 inside it, so one tile of either
    // kind covers it completely.
    coveringTiles: ({maxzoom}: {maxzoom: number}) => [maxzoom === 13 ? tile(13, 4, 4) : tile(14, 8, 8)],
    refreshTiles: (_: string, tiles: unknown) => refreshed.push(tiles),
    getLayer: (id: string) => (id.startsWith('building-flat') ? {type: 'fill'} : undefined),
    setPaintProperty: (id: string, _: string, value: unknown) => {
      opacity[id] = value;
    },
    triggerRepaint() {},
  };
  const fire = (name: string, event?: unknown) => {
    // Runs over a copy, because handlers may unsubscribe themselves or others while the event is
    // being delivered.
    for (const handler of [...(handlers.get(name) ?? [])]) handler(event);
  };
  // Puts a tile on the screen, reports it and draws a frame. Passing null as `latestFeatureIndex`
  // plays a tile that arrived with nothing in it.
  const arrive = (sourceId: string, coord: object, state = 'loaded', latestFeatureIndex: unknown = {}) => {
    drawn[sourceId] = [...(drawn[sourceId] ?? []), {...coord, latestFeatureIndex}];
    fire('sourcedata', {sourceId, coord, tile: {state, latestFeatureIndex}});
    fire('render');
  };
  const listeners = () => [...handlers.values()].reduce((sum, set) => sum + set.size, 0);
  return {map: map as unknown as RendererMap, view, fire, arrive, drawn, opacity, refreshed, canvas, listeners};
}

describe('the hand-over', () => {
  test('the buildings change their tiles only when the others cover the view', () => {
    const {map, arrive, fire, opacity, listeners} = fakeMap();
    const onDetail = vi.fn();
    const onCoverage = vi.fn();
    const onFirstFrame = vi.fn();
    const coverage = handoffRegionalStartup(map, {initialDetailed: false, onDetail, onCoverage, onFirstFrame});

    arrive('regional-startup', tile(13, 4, 4));
    fire('render');
    // The coarse buildings alone cover the view, and the second frame must not report that again.
    expect(onCoverage).toHaveBeenCalledTimes(1);
    expect(onFirstFrame).not.toHaveBeenCalled(); // houses without streets
    arrive('regional-streets', tile(13, 4, 4));
    fire('render');
    expect(onFirstFrame).toHaveBeenCalledTimes(1);
    expect(coverage.detailed).toBe(false);

    arrive('building-details', tile(14, 8, 8));
    // Both opacities change together, so the houses are neither drawn twice nor missing.
    expect(opacity).toEqual({'building-flat': 1, 'building-flat-startup': 0});
    expect(onDetail.mock.calls).toEqual([[true]]);
    coverage.destroy();
    // Counts the handlers left under all event names, so a forgotten one would show here.
    expect(listeners()).toBe(0);
  });

  test('a tile that is no longer on the screen covers nothing, though nobody said that it went', () => {
    const {map, arrive, fire, drawn, view} = fakeMap();
    const coverage = handoffRegionalStartup(map, {initialDetailed: false});
    arrive('regional-startup', tile(13, 4, 4));
    arrive('building-details', tile(14, 8, 8));
    view.zoom = 12;
    fire('move');
    // The tiles vanish without any event, so the code has to look at what is drawn and cannot rely
    // on its own tally of arrivals.
    drawn['regional-startup'] = [];
    drawn['building-details'] = [];
    view.zoom = 14;
    fire('move');
    fire('render');
    expect(coverage.detailed).toBe(true); // the far city is still there

    // The coarse tile returns with a frame but no `sourcedata` event. It now covers the view while
    // the fine one does not, so the choice falls back.
    drawn['regional-startup'] = [{...tile(13, 4, 4), latestFeatureIndex: {}}]; // out of the renderer's store
    fire('render');
    expect(coverage.detailed).toBe(false);
  });

  test('a fine tile that did not come is asked for once more', async () => {
    const {map, arrive, refreshed, view, fire} = fakeMap();
    const coverage = handoffRegionalStartup(map, {initialDetailed: false});
    arrive('building-details', tile(14, 8, 8), 'loaded', null); // an empty answer
    // No repeat is made while the camera moves. The wait begins anew with `moveend`, and another
    // 500 ms bring the one request.
    view.moving = true;
    await vi.advanceTimersByTimeAsync(500);
    expect(refreshed).toEqual([]);
    view.moving = false;
    fire('moveend');
    await vi.advanceTimersByTimeAsync(500);
    expect(refreshed).toEqual([[{z: 14, x: 8, y: 8}]]);
    // The repeat fails as well, and five more seconds bring no third attempt, so a broken tile is
    // not asked for endlessly.
    arrive('building-details', tile(14, 8, 8), 'errored', null);
    await vi.advanceTimersByTimeAsync(5000);
    expect(refreshed).toHaveLength(1);
    expect(coverage.detailed).toBe(false);
  });
});

test('the curtain rises at the latest after 1.8 s, and once', async () => {
  const {map, canvas, listeners} = fakeMap();
  const onOpen = vi.fn();
  const curtain = regionalFirstFrame(map, {bounds: [24.6, 42, 24.9, 42.3], onOpen});
  expect([curtain?.waiting, canvas.style.opacity]).toEqual([true, '0']);
  await vi.advanceTimersByTimeAsync(1800);
  // This comes after the time limit has already opened the curtain, so it changes nothing and
  // `onOpen` keeps its single call with "timeout".
  curtain?.open('covered');
  expect(onOpen.mock.calls).toEqual([['timeout']]);
  expect([curtain?.waiting, canvas.style.opacity, listeners()]).toEqual([false, '', 0]);

  // No curtain is hung when the zoom is 12.5, nor when the centre at 24.75, 42.14 lies outside the
  // bounds. Null tells the caller that there is nothing to open.
  expect(regionalFirstFrame(fakeMap({zoom: 12.5}).map, {onOpen})).toBeNull();
  expect(regionalFirstFrame(map, {bounds: [20, 40, 21, 41], onOpen})).toBeNull();
});
