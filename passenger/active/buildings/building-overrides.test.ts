/*
 * Exercises BuildingOverrideSurface against a small in-memory map instead of a real renderer. Each
 * test builds a map with styledMap, gives the surface a canned request, awaits ready and then
 * reads what became of the layers, filters and source data. The layers sit in one array whose
 * order is the drawing order; the surface changes it through the map's methods, and the tests look
 * at it through find, shown and order. The first test also evaluates the resulting filters on
 * sample buildings, so it checks their effect and not their form.
 */
import type {FeatureCollection} from 'geojson';
import type {LayerSpecification} from 'maplibre-gl';
import {expect, test, vi} from 'vitest';
import {passes} from '../../../tests/style-evaluation.ts';
import type {RendererMap} from '../types.ts';
import {BuildingOverrideSurface} from './building-overrides.ts';
import {box, house} from './buildings.fixture.ts';

type Layer = LayerSpecification & {source?: string; 'source-layer'?: string; filter?: unknown};

/**
 * One shared object, so that toBe(TALL) further down proves a filter was never replaced, not
 * merely that it looks the same.
 */
const TALL = ['>', ['get', 'render_height'], 2];

/** A style of layers that can be moved and changed. */
function styledMap() {
  // Only buildings-3d carries this mark, so it alone keeps the replaced buildings at low zooms.
  const regional = {'ostrel:regional-building-lod': true};
  const tile = {source: 'tiles', 'source-layer': 'building'};
  const layers = [
    {id: 'building-flat-backdrop', type: 'fill', ...tile},
    {id: 'building-flat', type: 'fill', ...tile},
    {id: 'buildings-3d', type: 'fill-extrusion', ...tile, filter: TALL, minzoom: 12, metadata: regional},
    {id: 'names', type: 'symbol', source: 'tiles'},
  ] as unknown as Layer[];
  const sources = new Map<string, {data: unknown; setData(data: unknown): void}>();
  const find = (id: string) => layers.find(layer => layer.id === id);
  const map = {
    addSource: (id: string, {data}: {data: unknown}) => {
      const source = {
        data,
        setData: (next: unknown) => {
          source.data = next;
        },
      };
      sources.set(id, source);
    },
    getSource: (id: string) => sources.get(id),
    removeSource: (id: string) => sources.delete(id),
    // Inserts directly below the layer named by `before`, or on top of all when none is given.
    addLayer: (layer: Layer, before?: string) =>
      layers.splice(before ? layers.findIndex(({id}) => id === before) : layers.length, 0, layer),
    removeLayer: (id: string) =>
      layers.splice(
        layers.findIndex(layer => layer.id === id),
        1,
      ),
    getLayer: (id: string) => {
      const layer = find(id);
      // The deep clone lets the surface rename and rewire its copy without touching the layer it
      // came from.
      return layer && {...layer, serialize: () => structuredClone(layer)};
    },
    getLayersOrder: () => layers.map(({id}) => id),
    getFilter: (id: string) => find(id)?.filter,
    // A null filter is stored as undefined, so a layer that began without one compares equal after
    // it is restored.
    setFilter: (id: string, filter: unknown) => Object.assign(find(id) ?? {}, {filter: filter ?? undefined}),
    getLayoutProperty: (id: string) => find(id)?.layout?.visibility,
    setLayoutProperty: (id: string, _: string, visibility: string) =>
      Object.assign(find(id) ?? {}, {layout: {visibility}}),
  };
  const shown = () => sources.get('building-overrides')?.data as FeatureCollection | undefined;
  const order = () => layers.map(({id}) => id).join(' ');
  return {map: map as unknown as RendererMap, find, shown, order};
}

/**
 * The given properties come last and so override the defaults, even with undefined.
 */
const curated = (properties: object) =>
  house({source_feature_id: 'way:1', render_min_height: 0, ...properties}, box(0, 0, 10, 10));
const answer = (...features: unknown[]) => Promise.resolve({type: 'FeatureCollection', features});

test('a curated building stands in place of its counterpart in the tiles', async () => {
  const {map, find, shown, order} = styledMap();
  // Two parts with different ids, so both stay in the source and both ids enter the filters.
  const surface = new BuildingOverrideSurface(map, () => answer(curated({}), curated({source_feature_id: 'way:2'})));
  await surface.ready;
  expect(shown()?.features).toHaveLength(2);
  expect(order()).toBe(
    'building-flat-backdrop building-flat override-building-flat buildings-3d override-buildings-3d names',
  );
  expect(find('override-buildings-3d')).toMatchObject({source: 'building-overrides', minzoom: 14, filter: TALL});

  // Zoom 16 and height 9 pass the regional limit and TALL, so each check below varies just what it
  // is about.
  const inTiles = (id: string, properties: object) =>
    passes(find(id)?.filter, {type: 'Polygon', render_height: 9, zoom: 16, ...properties});
  expect(inTiles('buildings-3d', {source_feature_id: 'way:1'})).toBe(false);
  expect(inTiles('buildings-3d', {source_feature_id: 'way:3'})).toBe(true);
  expect(inTiles('buildings-3d', {source_feature_id: 'way:3', render_height: 1})).toBe(false);
  // Below zoom 14 the regional layer still shows way:1, because its copy starts only there;
  // building-flat has no such mark and drops it at 13 too.
  expect(inTiles('buildings-3d', {source_feature_id: 'way:1', zoom: 13})).toBe(true);
  expect(inTiles('building-flat', {source_feature_id: 'way:1', zoom: 13})).toBe(false);
  expect(inTiles('building-flat-backdrop', {source_feature_id: 'way:1'})).toBe(false);
  // A building without an id matches none of the replaced ones and stays.
  expect(inTiles('building-flat', {})).toBe(true);

  surface.setQuality('low');
  const visibility = (id: string) => find(id)?.layout?.visibility ?? 'visible';
  expect([visibility('override-building-flat'), visibility('override-buildings-3d')]).toEqual(['visible', 'none']);
  // The second call has to be harmless, and the filters must come back as they were before the
  // surface was made.
  surface.destroy();
  surface.destroy();
  expect(order()).toBe('building-flat-backdrop building-flat buildings-3d names');
  expect([find('building-flat')?.filter, find('buildings-3d')?.filter]).toEqual([undefined, TALL]);
});

// Each row spoils one property. The base has no default here, so undefined fails like -1 does, and
// neither the text '10' nor the number 7 is converted.
test.each([
  [{render_min_height: undefined}],
  [{render_min_height: 10}],
  [{render_min_height: -1}],
  [{render_height: '10'}],
  [{source_feature_id: 7}],
])('a curated building with %j changes nothing', async properties => {
  const {map, find, shown} = styledMap();
  // The null beside the spoilt building checks that an empty entry is dropped without failing the
  // whole answer.
  await new BuildingOverrideSurface(map, () => answer(curated(properties), null)).ready;
  expect(shown()?.features).toEqual([]);
  expect(find('buildings-3d')?.filter).toBe(TALL);
});

test('without an answer the buildings of the tiles stay', async () => {
  // One request rejects, the other resolves with something that is no collection. Both end in
  // `error`, while ready still resolves.
  for (const request of [() => Promise.reject(new Error('Картата не отговаря')), async () => ({type: 'Feature'})]) {
    const {map, find} = styledMap();
    const surface = new BuildingOverrideSurface(map, request);
    await surface.ready;
    expect(surface.error).toMatch(/Картата не отговаря|Building overrides unavailable/);
    expect(find('buildings-3d')?.filter).toBe(TALL);
  }
});

test('a hidden map takes the curated buildings once it is seen', async () => {
  const {map, shown} = styledMap();
  const isVisible = vi.fn(() => false);
  const surface = new BuildingOverrideSurface(map, () => answer(curated({})), isVisible);
  await surface.ready;
  // Still the empty collection from the constructor: the answer has arrived but waits until
  // refresh finds the map visible.
  expect(shown()?.features).toEqual([]);
  isVisible.mockReturnValue(true);
  surface.refresh();
  expect(shown()?.features).toHaveLength(1);
});
