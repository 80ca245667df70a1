import type {MultiPolygon, Polygon} from 'geojson';
import type {GeoJSONFeature, MapGeoJSONFeature} from 'maplibre-gl';
import {reportedBox, reportedTile} from '../layer/renderer-reports.ts';
import type {CanonicalTile} from '../map-data/source-tile-coherence.ts';
import type {RendererMap} from '../types.ts';

/** The layers whose buildings get coats and shadows, in this order. */
export const BUILDING_VOLUME_LAYERS = ['buildings-3d', 'override-buildings-3d'] as const;

const CURATED = 'building-overrides';
/** Units along a tile in which the renderer keeps and rounds every geometry. */
const RENDERER_GRID = 8192;
/** The renderer cuts curated buildings into tiles like all others, but leaves their corners sharp, as on coarser grids. */
const SHARP_GRID = RENDERER_GRID / 2;

type Properties = Readonly<Record<string, unknown>>;

/** A building as a loaded tile holds it. Its geometry is decoded when somebody looks at it. */
export interface LoadedBuildingFeature {
  readonly type: 'Feature';
  readonly properties: Properties;
  /** JSON of the source's id and its source layer. */
  readonly sourceIdentity: string;
  readonly tile?: CanonicalTile;
  readonly geometry: Polygon | MultiPolygon;
  /** Around all of it, in normalised Web Mercator, without a look at its geometry. Null where that can't be had. */
  readonly worldBox: ReturnType<typeof reportedBox>;
}

class LoadedFeature implements LoadedBuildingFeature {
  readonly type = 'Feature';
  readonly properties: Properties;
  readonly sourceIdentity: string;
  declare readonly tile?: CanonicalTile;
  readonly #source: GeoJSONFeature;

  constructor(source: GeoJSONFeature, sourceIdentity: string, isCurated: boolean) {
    const tile = reportedTile(source);
    this.#source = source;
    this.sourceIdentity = sourceIdentity;
    this.properties = tile ? ownedBy(tile, source.properties, isCurated) : source.properties;
    if (tile) this.tile = tile;
  }

  get geometry() {
    return this.#source.geometry as Polygon | MultiPolygon;
  }

  get worldBox() {
    return reportedBox(this.#source);
  }
}

/** Tiles that do not say of their own accord whose geometry they carry are cut all the same. */
function ownedBy({z, x, y}: CanonicalTile, properties: Properties, isCurated: boolean): Properties {
  const own = {geometry_tile_z: z, geometry_tile_x: x, geometry_tile_y: y};
  if (isCurated) return {...properties, ...own, geometry_tile_extent: SHARP_GRID};
  const {geometry_tile_z, geometry_tile_x, geometry_tile_y, geometry_tile_extent: extent} = properties;
  const isNamed = [geometry_tile_z, geometry_tile_x, geometry_tile_y].every(value => value !== undefined);
  if (isNamed && extent !== undefined) return properties;
  return {...properties, ...(!isNamed && own), geometry_tile_extent: extent ?? RENDERER_GRID};
}

const identity = (source: string, sourceLayer?: string) => JSON.stringify([source, sourceLayer ?? null]);

/** All buildings of the loaded tiles that the style draws, wherever the camera looks; nothing is fetched for it. */
export function loadedBuildingSourceFeatures(map: RendererMap, {lazy = false} = {}): LoadedBuildingFeature[] {
  if (typeof map.querySourceFeatures !== 'function') return [];
  const features: LoadedBuildingFeature[] = [];
  const read = new Set<string>();
  for (const id of BUILDING_VOLUME_LAYERS) {
    const layer = map.getLayer(id);
    if (!layer?.source) continue;
    const {source, sourceLayer} = layer;
    const sourceIdentity = identity(source, sourceLayer);
    if (read.has(sourceIdentity)) continue;
    read.add(sourceIdentity);

    // Without the layer's own filter, buildings that were replaced would come back as ghosts.
    const filter = map.getFilter(id) ?? undefined;
    const found = map.querySourceFeatures(source, {
      ...(sourceLayer && {sourceLayer}),
      ...(filter && {filter}),
      validate: false,
    });
    for (const feature of found) {
      if (!lazy) feature.geometry; // decodes and keeps it
      features.push(new LoadedFeature(feature, sourceIdentity, source === CURATED));
    }
  }
  return features;
}

/** The buildings in the picture, or in a box of it, in pixels. */
export function renderedBuildingFeatures(
  map: RendererMap,
  box?: [[number, number], [number, number]],
): LoadedBuildingFeature[] {
  const layers = BUILDING_VOLUME_LAYERS.filter(id => map.getLayer(id));
  if (layers.length === 0) return [];
  const options = {layers, validate: false};
  const found: MapGeoJSONFeature[] = box ? map.queryRenderedFeatures(box, options) : map.queryRenderedFeatures(options);
  let last: {source: string; sourceLayer: string | undefined; identity: string} | null = null;
  return found.map(feature => {
    const {source, sourceLayer} = feature;
    if (!last || last.source !== source || last.sourceLayer !== sourceLayer) {
      last = {source, sourceLayer, identity: identity(source, sourceLayer)};
    }
    return new LoadedFeature(feature, last.identity, source === CURATED);
  });
}

export interface BuildingSourceAdmission {
  /** The loaded buildings: one list for all who ask in the same task. */
  read(): readonly LoadedBuildingFeature[];
  /** A source event made the list stale. One event may reach several consumers; it counts once. */
  invalidate(event: object): void;
  stats(): {queries: number; reuses: number; fanouts: number};
  release(): void;
}

interface Sample {
  key: string;
  features: readonly LoadedBuildingFeature[];
}

/** What the consumers of one map share. */
class SharedSample {
  readonly consumers = new Set<{onAdmission(): void}>();
  readonly counts = {queries: 0, reuses: 0, fanouts: 0};
  #sample: Sample | null = null;
  #epoch = 0;
  #publishing = false;
  #lastEvent: object | null = null;

  read(map: RendererMap, reader: object): readonly LoadedBuildingFeature[] {
    const key = `${cameraKey(map)}:${this.#epoch}`;
    if (this.#sample?.key === key) {
      this.counts.reuses++;
      return this.#sample.features;
    }
    const sample = {key, features: loadedBuildingSourceFeatures(map, {lazy: true})};
    this.counts.queries++;
    this.#sample = sample;
    // The renderer may take tiles back into use at any frame without a word, so no sample outlives its task.
    queueMicrotask(() => {
      if (this.#sample === sample) this.#sample = null;
    });
    if (!this.#publishing) this.#publish(reader);
    return sample.features;
  }

  /** Whoever reads again from inside gets this very sample. */
  #publish(reader: object): void {
    this.#publishing = true;
    try {
      for (const consumer of [...this.consumers]) {
        if (consumer === reader || !this.consumers.has(consumer)) continue;
        this.counts.fanouts++;
        consumer.onAdmission();
      }
    } finally {
      this.#publishing = false;
    }
  }

  invalidate(event: object): void {
    if (event === this.#lastEvent) return;
    this.#lastEvent = event;
    this.#epoch++;
    this.#sample = null;
    queueMicrotask(() => {
      if (this.#lastEvent === event) this.#lastEvent = null;
    });
  }
}

const samples = new WeakMap<RendererMap, SharedSample>();

/**
 * Coats and shadows need the same loaded buildings at the same moment. The first to ask reads them, and the others are
 * told, so that all of a frame shows one state of the city.
 */
export function sharedBuildingSourceAdmission(
  map: RendererMap,
  onAdmission: () => void = () => {},
): BuildingSourceAdmission {
  const shared = samples.get(map) ?? new SharedSample();
  samples.set(map, shared);
  const consumer = {onAdmission};
  shared.consumers.add(consumer);
  const isReleased = () => !shared.consumers.has(consumer);

  return {
    read: () => (isReleased() ? [] : shared.read(map, consumer)),
    invalidate(event) {
      if (!isReleased()) shared.invalidate(event);
    },
    stats: () => ({...shared.counts}),
    release() {
      shared.consumers.delete(consumer);
      if (shared.consumers.size === 0 && samples.get(map) === shared) samples.delete(map);
    },
  };
}

function cameraKey(map: RendererMap): string {
  const {lng, lat} = map.getCenter();
  const {clientWidth, clientHeight} = map.getCanvas();
  const bounds = map.getBounds();
  return JSON.stringify([
    [lng, lat, map.getZoom(), map.getBearing(), map.getPitch(), clientWidth, clientHeight],
    [bounds.getWest(), bounds.getEast(), bounds.getSouth(), bounds.getNorth()],
    BUILDING_VOLUME_LAYERS.map(id => {
      const layer = map.getLayer(id);
      return [id, layer?.source, layer?.sourceLayer];
    }),
  ]);
}
