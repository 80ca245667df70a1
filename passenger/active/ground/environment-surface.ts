/*
 * Requests a feature collection once, passes it through `prepareData` and puts it into a source of
 * the style. The same prepared data later feeds an optional volume layer, which is loaded only for
 * a high tier. Loading ends in `setQuality`, so a tier chosen while the data was on its way is
 * applied then. Everything that waits checks afterwards whether the surface still exists and
 * whether the tier still asks for volumes.
 */
import type {FeatureCollection} from 'geojson';
import type {GeoJSONSource} from 'maplibre-gl';
import type {MapRequest, QualityTier, RendererMap, SceneLayer, SceneLayerOptions, SceneSurface} from '../types.ts';
import {isFeatureCollection} from './canopy-display.ts';

type LayerOptions = Pick<SceneLayerOptions, 'quality' | 'isVisible' | 'getDetailWeight' | 'getThemeWeight' | 'onStats'>;

export interface EnvironmentLayer extends SceneLayer {
  refresh(): void;
}

/** What draws trees and furniture as volumes. */
interface EnvironmentRenderer {
  environmentLayer(features: FeatureCollection, options: LayerOptions): EnvironmentLayer;
}

export type EnvironmentSurfaceOptions = Partial<
  LayerOptions & {
    /** Loaded when a high tier first asks for volumes; without it the data stays flat. */
    renderer: (() => EnvironmentRenderer | Promise<EnvironmentRenderer>) | null;
    /** The style's source that the data fills. */
    sourceId: string;
    /** Layers that low quality does without. */
    furnitureLayers: readonly string[];
    /**
     * Its result goes to the source, to `onData` and to the volumes alike.
     */
    prepareData(data: FeatureCollection): FeatureCollection;
    onData(data: FeatureCollection): void;
  }
>;

const FURNITURE = ['environment-furniture-points', 'environment-furniture-lines'];
const isHigh = (quality: QualityTier) => quality === 'high' || quality === 'ultra';

/** Fills one of the style's sources from a file about the city's trees or grounds, which it loads once. */
export class EnvironmentSurface implements SceneSurface {
  /** Settles when the data has come or failed; it never fails itself. */
  readonly ready: Promise<void>;
  readonly #map: RendererMap;
  readonly #options: EnvironmentSurfaceOptions;
  readonly #layerOptions: Omit<LayerOptions, 'quality'>;
  #quality: QualityTier;
  #features: FeatureCollection | null = null;
  #layer: EnvironmentLayer | null = null;
  /**
   * The load in progress, shared by all callers that ask meanwhile; null again once it ends,
   * whatever the outcome.
   */
  #loading: Promise<void> | null = null;
  #destroyed = false;

  constructor(map: RendererMap, request: MapRequest, url: string, options: EnvironmentSurfaceOptions = {}) {
    const {
      quality = 'high',
      isVisible = () => true,
      getDetailWeight = () => 1,
      getThemeWeight = () => 0,
      onStats = () => {},
    } = options;
    this.#map = map;
    this.#options = options;
    this.#layerOptions = {isVisible, getDetailWeight, getThemeWeight, onStats};
    this.#quality = quality;
    // Comes last, because `#load` reads the options at once, before its first wait.
    this.ready = this.#load(request, url);
  }

  #report(state: string, counts: object): void {
    if (!this.#destroyed) this.#layerOptions.onStats({state, ...counts});
  }

  async #load(request: MapRequest, url: string): Promise<void> {
    const {sourceId = 'mapped-environment', prepareData = data => data, onData} = this.#options;
    try {
      await Promise.resolve(); // whoever made this surface does not hold it yet
      const data = await request(url);
      if (this.#destroyed) return;
      if (!isFeatureCollection(data)) throw new Error('Environment data unavailable');
      const features = prepareData(data);
      // Must be set before `setQuality` below, which adds no volumes while this is null.
      this.#features = features;
      this.#map.getSource<GeoJSONSource>(sourceId)?.setData(features);
      onData?.(features);
      this.#report('ready', {sourceFeatures: features.features.length});
      // Awaited, so on a high tier `ready` also waits for the volumes.
      await this.setQuality(this.#quality);
    } catch {
      this.#report('unavailable', {count: 0});
    }
  }

  async setQuality(quality: QualityTier): Promise<void> {
    this.#quality = quality;
    if (this.#destroyed) return;
    // Volumes once added stay on the map at lower tiers; the layer is only told the new quality.
    this.#layer?.setQuality?.(quality);
    const visibility = quality === 'low' ? 'none' : 'visible';
    for (const id of this.#options.furnitureLayers ?? FURNITURE) {
      if (this.#map.getLayer(id)) this.#map.setLayoutProperty(id, 'visibility', visibility);
    }
    const {renderer} = this.#options;
    if (!renderer) {
      this.#report('flat', {count: 0});
      return;
    }
    if (!isHigh(quality) || !this.#features || this.#layer) return;
    // A second call during the load joins it instead of adding a second layer. Clearing the field
    // afterwards lets a later high tier try again after a failure or a dropped result.
    this.#loading ??= this.#addVolumes(renderer).finally(() => {
      this.#loading = null;
    });
    await this.#loading;
  }

  async #addVolumes(load: NonNullable<EnvironmentSurfaceOptions['renderer']>): Promise<void> {
    try {
      await Promise.resolve();
      const {environmentLayer} = await load();
      // The tier may have fallen or the surface ended during the load.
      if (this.#destroyed || !isHigh(this.#quality) || !this.#features) return;
      // Takes the tier of this moment: a load begun for `high` builds for `ultra` if that was
      // chosen meanwhile.
      const layer = environmentLayer(this.#features, {quality: this.#quality, ...this.#layerOptions});
      // Placed beneath the vehicles if their layer exists, otherwise on top of all layers.
      this.#map.addLayer(layer, this.#map.getLayer('vehicle-3d') ? 'vehicle-3d' : undefined);
      // Kept only after the map has accepted it, so a failed `addLayer` leaves room for another
      // attempt.
      this.#layer = layer;
    } catch {
      this.#report('flat', {count: 0});
    }
  }

  refresh(): void {
    this.#layer?.refresh();
  }

  destroy(): void {
    if (this.#destroyed) return;
    // Set first, so that loads still running stop at their next check and `#report` stays silent.
    this.#destroyed = true;
    this.#features = null;
    const layer = this.#layer;
    this.#layer = null;
    if (layer && this.#map.getLayer(layer.id)) this.#map.removeLayer(layer.id);
  }
}
