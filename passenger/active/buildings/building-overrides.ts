/*
 * Lays a GeoJSON source of curated buildings over the map and hides the tile buildings they
 * replace. The constructor adds the source and the layer copies while the source is still empty,
 * then starts the load. A valid answer is parked in #pending, and refresh moves it into the source
 * and narrows the base filters in one go, once the map is visible. Until then the tile buildings
 * remain untouched. #bases remembers each layer's first filter, from which refresh builds the new
 * one and which destroy puts back.
 */
import type {Feature, FeatureCollection, MultiPolygon, Polygon} from 'geojson';
import type {FilterSpecification, GeoJSONSource, LayerSpecification} from 'maplibre-gl';
import {layerAbove} from '../layer/renderer-reports.ts';
import {expression, get} from '../style/style-expressions.ts';
import type {MapRequest, QualityTier, RendererMap, SceneSurface} from '../types.ts';

const ADDRESS = '/api/public/map/building-overrides';
const SOURCE = 'building-overrides';
/**
 * The order counts: flat and contact copies go below the same volume layer, so the later one lands
 * above the earlier. With all four present the stack becomes flat, contact, their two copies,
 * overview, its copy, 3d, its copy.
 */
const BASES = ['building-flat', 'building-contact', 'buildings-overview-3d', 'buildings-3d'] as const;
/** Draws the same footprints until the finer tiles are there; it needs no copy. */
const BACKDROP = 'building-flat-backdrop';

/** Below this zoom regional tiles show the whole city as it was surveyed, curated buildings included. */
const REGIONAL_ZOOM = 14;

type Visibility = 'visible' | 'none';
type CuratedPart = Feature<Polygon | MultiPolygon, {source_feature_id: string}>;

interface Base {
  id: (typeof BASES)[number] | typeof BACKDROP;
  /**
   * As it was before the surface changed anything.
   */
  filter: FilterSpecification | undefined;
  /**
   * What the copy returns to whenever the quality is not low.
   */
  visibility: Visibility;
}

/**
 * Curated buildings in place of their counterparts in the tiles. They get copies of the style's building layers, which
 * then leave the replaced ones out; without an answer from the server the tiles' own buildings stay.
 */
export class BuildingOverrideSurface implements SceneSurface {
  readonly #map: RendererMap;
  readonly #isVisible: () => boolean;
  readonly #bases: Base[] = [];
  #quality: QualityTier = 'high';
  /**
   * Checked parts that are not on the map yet; null before the answer and again once they are
   * applied.
   */
  #pending: CuratedPart[] | null = null;
  #destroyed = false;
  /**
   * Filled when the parts are applied, not when they arrive, so it stays empty while the map is
   * hidden.
   */
  sourceFeatureIds: readonly string[] = [];
  /** Why there are no curated buildings. */
  error: string | null = null;
  /** Settles once the load has ended, well or not. */
  readonly ready: Promise<void>;

  constructor(map: RendererMap, request: MapRequest, isVisible: () => boolean = () => true) {
    this.#map = map;
    this.#isVisible = isVisible;
    // The source has to exist before the copies that draw from it are added.
    map.addSource(SOURCE, {type: 'geojson', data: collection([]), maxzoom: 18, buffer: 64});
    for (const id of BASES) this.#addCopy(id);
    // Remembered without a copy: its filter is narrowed and restored like the others, and
    // setQuality passes over it.
    if (map.getLayer(BACKDROP)) {
      this.#bases.push({id: BACKDROP, filter: map.getFilter(BACKDROP) ?? undefined, visibility: 'visible'});
    }
    this.ready = this.#load(request);
  }

  #addCopy(id: (typeof BASES)[number]): void {
    const map = this.#map;
    const base = map.getLayer(id);
    // A style may lack some of the bases; those never enter #bases.
    if (!base) return;
    // Copied before refresh narrows the base's filter. A later copy would leave out the very
    // buildings it is meant to draw.
    const copy = base.serialize() as LayerSpecification & {source?: string; 'source-layer'?: string};
    const isVolume = copy.type === 'fill-extrusion';
    this.#bases.push({
      id,
      filter: map.getFilter(id) ?? undefined,
      // A map that starts flat has its volumes hidden, but only for the time being.
      visibility: isVolume ? 'visible' : ((copy.layout?.visibility as Visibility | undefined) ?? 'visible'),
    });

    copy.id = `override-${id}`;
    copy.source = SOURCE;
    // A GeoJSON source has no layers inside it, so the name from the tiles would point to nothing.
    delete copy['source-layer'];
    if (isVolume) copy.layout = {...copy.layout, 'fill-extrusion-rounded-corner-distance': 0};
    // The copy starts where the base begins to leave buildings out, so none is drawn twice or
    // missing at the limit.
    if (this.#isRegional(id)) copy.minzoom = REGIONAL_ZOOM;
    map.addLayer(copy, this.#place(id));
  }

  /**
   * The layer to insert below. Undefined puts the copy on top.
   */
  #place(id: (typeof BASES)[number]): string | undefined {
    if (id === 'buildings-3d') return layerAbove(this.#map, id); // and so below all names
    const above = id === 'buildings-overview-3d' ? ['buildings-3d'] : ['buildings-overview-3d', 'buildings-3d'];
    return above.find(layer => this.#map.getLayer(layer));
  }

  #isRegional(id: string): boolean {
    const metadata = this.#map.getLayer(id)?.metadata as Record<string, unknown> | undefined;
    return Boolean(metadata?.['ostrel:regional-building-lod']);
  }

  async #load(request: MapRequest): Promise<void> {
    await null; // the map's other layers come first
    try {
      const answer = (await request(ADDRESS)) as Partial<FeatureCollection> | null;
      // The surface may have been destroyed during the request; its source is then gone and the
      // answer is dropped.
      if (this.#destroyed) return;
      if (answer?.type !== 'FeatureCollection' || !Array.isArray(answer.features)) {
        throw new Error('Building overrides unavailable');
      }
      // Unusable features are dropped one by one and do not spoil the rest.
      this.#pending = answer.features.filter(isCuratedPart);
      this.refresh();
    } catch (failure) {
      if (!this.#destroyed) this.error = failure instanceof Error ? failure.message : String(failure);
    }
  }

  refresh(): void {
    const parts = this.#pending;
    // Does nothing until there are parts and the map is visible. The parts stay pending, so a
    // later call can still apply them.
    if (this.#destroyed || !parts || !this.#isVisible()) return;
    const map = this.#map;
    // Several parts may share one id, but the labels of a match expression must be unique.
    const ids = [...new Set(parts.map(({properties}) => properties.source_feature_id))];
    map.getSource<GeoJSONSource>(SOURCE)?.setData(collection(parts));
    // Must come before setQuality below, which calls refresh again while anything is pending.
    this.#pending = null;
    this.sourceFeatureIds = ids;
    // A match expression needs at least one label; without ids the filters stay as they are.
    if (ids.length > 0) {
      const isOriginal = expression('match', get('source_feature_id'), ids, false, true);
      for (const {id, filter} of this.#bases) {
        if (!map.getLayer(id)) continue;
        // For a replaced id, a regional layer keeps the building at zoom 13.9 and drops it from 14
        // on; other layers drop it at every zoom.
        const keeps = this.#isRegional(id) ? ['any', ['<', ['zoom'], REGIONAL_ZOOM], isOriginal] : isOriginal;
        map.setFilter(id, (filter ? ['all', filter, keeps] : keeps) as FilterSpecification);
      }
    }
    this.setQuality(this.#quality);
  }

  setQuality(quality: QualityTier): void {
    this.#quality = quality;
    if (this.#destroyed) return;
    for (const {id, visibility} of this.#bases) {
      const copy = `override-${id}`;
      if (!this.#map.getLayer(copy)) continue;
      // At low quality only the flat copy remains. The others are hidden, and their remembered
      // visibility returns with a higher tier.
      const next = quality === 'low' && id !== 'building-flat' ? 'none' : visibility;
      const present = this.#map.getLayoutProperty(copy, 'visibility') ?? 'visible';
      if (next !== present) this.#map.setLayoutProperty(copy, 'visibility', next);
    }
    // A change of quality is also a chance to apply parts that were waiting for a visible map.
    if (this.#pending) this.refresh();
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#pending = null;
    const map = this.#map;
    // Layers go before the source, since the map does not remove a source that is still in use.
    for (const {id, filter} of this.#bases) {
      if (map.getLayer(id)) map.setFilter(id, filter ?? null);
      if (map.getLayer(`override-${id}`)) map.removeLayer(`override-${id}`);
    }
    if (map.getSource(SOURCE)) map.removeSource(SOURCE);
  }
}

const collection = (features: CuratedPart[]): FeatureCollection => ({type: 'FeatureCollection', features});

/**
 * Stricter than standingHeights: the base must be given. With height 10, base 0 passes, while base
 * 10 or a missing one fails.
 */
function isCuratedPart(feature: Partial<Feature> | null): feature is CuratedPart {
  const {source_feature_id: id, render_height: height, render_min_height: base} = feature?.properties ?? {};
  return (
    feature?.type === 'Feature' &&
    (feature.geometry?.type === 'Polygon' || feature.geometry?.type === 'MultiPolygon') &&
    typeof id === 'string' &&
    Number.isFinite(height) &&
    height > 0 &&
    Number.isFinite(base) &&
    base >= 0 &&
    base < height
  );
}
