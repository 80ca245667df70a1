import type {GeoJSONSource} from 'maplibre-gl';
import {isStreamedSourceTile, sourceGeometryTile} from '../map-data/source-tile-coherence.ts';
import type {RendererMap} from '../types.ts';
import {type SurfaceFeature, WORLD_SURFACE_LAYERS} from './surface-features.ts';
import type {SurfaceRecord} from './surface-records.ts';
import type {RawFeature, SourceEvent, SourceGroupCache} from './world-source-cache.ts';

/*
 * The ground is made only of what the map has loaded already. Houses and a tilted camera hide much of it from the
 * renderer's question for what is on the picture, so green land always comes from the loaded tiles, and near the horizon
 * everything does.
 */

const ROADS: readonly unknown[] = ['motorway', 'trunk', 'primary', 'secondary', 'tertiary', 'minor', 'service'];
const PATHS: readonly unknown[] = ['path', 'track', 'pedestrian'];
const GREEN: readonly unknown[] = ['wood', 'grass', 'scrub', 'park', 'forest'];

type SurfaceMap = Pick<RendererMap, 'getLayer' | 'querySourceFeatures'>;

interface SourceQuery {
  readonly source: string;
  readonly sourceLayer: string | undefined;
  /** The style layers that its features stand for. */
  readonly layers: readonly string[];
}

export interface SurfaceSourceSnapshot {
  /** Changes whenever tiles come or go; the renderer may bring one back without saying so. */
  readonly key: string;
  readonly queries: readonly (SourceQuery & {readonly features: readonly RawFeature[]})[];
}

function sourceQueries(map: SurfaceMap, nearHorizon: boolean): SourceQuery[] {
  const green: SourceQuery[] = [
    {source: 'city', sourceLayer: 'landcover', layers: ['land']},
    {source: 'city', sourceLayer: 'landuse', layers: ['land-use']},
    {source: 'city', sourceLayer: 'park', layers: ['parks']},
  ];
  if (!nearHorizon) return green;
  const parking = map.getLayer('parking-surfaces');
  return [
    ...green,
    {
      source: map.getLayer('roads')?.source || 'city',
      sourceLayer: 'transportation',
      layers: ['roads', 'roads-tunnel', 'paths'],
    },
    {source: 'road-details', sourceLayer: undefined, layers: ['roads-detail']},
    {source: 'city', sourceLayer: 'waterway', layers: ['waterway']},
    {source: 'city', sourceLayer: 'water', layers: ['water']},
    {source: 'mapped-environment', sourceLayer: undefined, layers: ['environment-surfaces']},
    ...(parking?.source
      ? [{source: parking.source, sourceLayer: parking.sourceLayer, layers: ['parking-surfaces']}]
      : []),
  ];
}

/** What the sources hold at this moment, not yet decoded. `viewKey` stands in where features don't tell their tile. */
export function sourceSurfaceSnapshot(
  map: SurfaceMap,
  nearHorizon: boolean,
  revision: number,
  viewKey: string,
  surfaceLayers: readonly string[] = WORLD_SURFACE_LAYERS,
): SurfaceSourceSnapshot | null {
  if (typeof map.querySourceFeatures !== 'function') return null;
  const queries = readQueries(map, sourceQueries(map, nearHorizon), surfaceLayers);
  const stamps = queries.map(({source, sourceLayer, layers, features}) =>
    [source, sourceLayer, layers.join(), tileCounts(features) ?? `view=${viewKey}:${features.length}`].join(':'),
  );
  return {key: [revision, Number(nearHorizon), ...stamps].join('|'), queries};
}

/** Sources that serve none of these layers in the present style are not asked. */
function readQueries(map: SurfaceMap, queries: readonly SourceQuery[], surfaceLayers = WORLD_SURFACE_LAYERS) {
  return queries
    .map(query => ({...query, layers: query.layers.filter(id => surfaceLayers.includes(id) && map.getLayer(id))}))
    .filter(({layers}) => layers.length > 0)
    .map(query => ({...query, features: readSource(map, query.source, query.sourceLayer)}));
}

function readSource(map: SurfaceMap, source: string, sourceLayer: string | undefined): readonly RawFeature[] {
  try {
    const features: unknown = map.querySourceFeatures(source, sourceLayer ? {sourceLayer} : {});
    return Array.isArray(features) ? features : [];
  } catch {
    return []; // the style has no such source
  }
}

/** How many features each tile has, in an order of its own; null when one comes from nowhere. */
function tileCounts(features: readonly RawFeature[]): string | null {
  const counts = new Map<string, number>();
  for (const {tile} of features) {
    const found = sourceGeometryTile({tile});
    if (!found) return null;
    const name = `${found.z}/${found.x}/${found.y}`;
    counts.set(name, (counts.get(name) ?? 0) + 1);
  }
  return [...counts]
    .map(([name, count]) => `${name}=${count}`)
    .sort()
    .join();
}

/** The snapshot's features, each filed under the style layer that would draw it. */
export function sourceSurfaceFeatures(
  snapshot: SurfaceSourceSnapshot | null,
  nearHorizon: boolean,
  cache: SourceGroupCache,
  viewKey = '',
): SurfaceFeature[] {
  return (snapshot?.queries ?? []).flatMap(({source, sourceLayer, layers, features}) => {
    const policy = `${nearHorizon ? 'all' : 'green'}:${layers.join()}`;
    const decode = (group: readonly RawFeature[]) =>
      group.flatMap(feature => filedFeatures(feature, sourceLayer, layers, nearHorizon));
    return cache.features(source, sourceLayer, policy, features, decode, viewKey);
  });
}

/** Loaded parks, woods and lawns, whatever hides them on the picture. */
export const sourceGreenAreas = (map: SurfaceMap): SurfaceFeature[] =>
  loadedFeatures(map, false, ['land', 'land-use', 'parks']);

/** Loaded roads, paths and watercourses but for bridges. */
export const sourceGroundLines = (map: SurfaceMap): SurfaceFeature[] =>
  loadedFeatures(map, true, ['roads', 'roads-tunnel', 'paths', 'roads-detail', 'waterway']);

function loadedFeatures(map: SurfaceMap, nearHorizon: boolean, wanted: readonly string[]): SurfaceFeature[] {
  if (typeof map.querySourceFeatures !== 'function') return [];
  return readQueries(map, sourceQueries(map, nearHorizon), wanted).flatMap(({sourceLayer, layers, features}) =>
    features.flatMap(feature => filedFeatures(feature, sourceLayer, layers, nearHorizon)),
  );
}

function filedFeatures(
  raw: RawFeature,
  sourceLayer: string | undefined,
  layers: readonly string[],
  nearHorizon: boolean,
): SurfaceFeature[] {
  const {class: kind, brunnel} = raw.properties ?? {};
  const line = (id: string) => (layers.includes(id) ? filed(raw, id, ['LineString', 'MultiLineString']) : []);
  if (sourceLayer === 'transportation') {
    if (brunnel === 'bridge') return [];
    if (PATHS.includes(kind)) return line('paths');
    return ROADS.includes(kind) ? line(brunnel === 'tunnel' ? 'roads-tunnel' : 'roads') : [];
  }
  if (layers.includes('roads-detail')) {
    return ROADS.includes(kind) && brunnel !== 'bridge' && brunnel !== 'tunnel' ? line('roads-detail') : [];
  }
  if (layers.includes('waterway')) return line('waterway');
  return layers
    .filter(id => nearHorizon || id === 'parks' || GREEN.includes(kind))
    .flatMap(id => filed(raw, id, ['Polygon', 'MultiPolygon']));
}

function filed(raw: RawFeature, id: string, types: readonly string[]): SurfaceFeature[] {
  const {geometry} = raw; // decoded when it is first read
  return types.includes(geometry?.type) ? [surfaceFeature(raw, geometry, id)] : [];
}

/** A plain record of a renderer's feature, which would keep its whole tile in memory. */
export function surfaceFeature(
  {id, properties, tile}: Omit<RawFeature, 'geometry'>,
  geometry: SurfaceFeature['geometry'],
  layer: string,
): SurfaceFeature {
  return {
    type: 'Feature',
    ...(id !== undefined && {id}),
    properties: properties ?? {},
    geometry,
    layer: {id: layer},
    tile: sourceGeometryTile({tile}),
  };
}

// ── News of the sources ──────────────────────────────────────────────────────────────────────────────────────────

const ENVIRONMENT = 'mapped-environment';

/** A source that the style does not have keeps nobody waiting. */
export function isLoaded(map: RendererMap, source: string | undefined): boolean {
  return !source || !map.getSource(source) || map.isSourceLoaded?.(source) !== false;
}

/** The very object that the source of mapped grounds was given. */
const environmentData = (map: RendererMap): unknown =>
  map.getSource<GeoJSONSource>(ENVIRONMENT)?.serialize?.().data ?? null;

/** The mapped grounds that some records came from; undefined where none did. */
export function environmentIn(map: RendererMap, records: readonly SurfaceRecord[]): unknown {
  return records.some(({feature}) => feature.layer.id === 'environment-surfaces') ? environmentData(map) : undefined;
}

/** Nothing that is shown has changed; there is only more to show. `environment` are the mapped grounds that are shown. */
export function onlyAdds(map: RendererMap, event: SourceEvent, environment: unknown): boolean {
  if (isStreamedSourceTile(event)) {
    const {state} = (event.tile ?? {}) as {state?: string};
    return event.sourceDataType === 'content' || (!event.sourceDataType && state === 'loaded');
  }
  return event.sourceId === ENVIRONMENT && (environment === undefined || environment === environmentData(map));
}
