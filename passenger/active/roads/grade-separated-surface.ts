/*
 * Loads the road structures of a map and puts two layers on it: dark patches at tunnel mouths and
 * the raised decks. Route, mode and quality are kept here, so they can be set before the deck
 * layer exists and are passed on when it is added. Questions about heights and motion go to that
 * layer, and without one they get the answers of flat ground. Meanwhile the renderer's own bridge
 * layers are moved up or down in the order, depending on whether decks replace them.
 */
import type {FeatureCollection} from 'geojson';
import type {RoadStructureSurface} from '../map-scene/city-parts.ts';
import type {MotionRun} from '../route/route-motion-geometry.ts';
import type {LngLat, MapMode, MapRequest, QualityTier, RendererMap} from '../types.ts';
import {type GroundFeature, gradeGroundRoute} from './grade-route-geometry.ts';
import {createGradeRoadIndex, type RoadPose, type RoadStructureIndex} from './grade-separated-geometry.ts';
import {type GradeSeparatedLayer, type GradeSeparatedOptions, gradeSeparatedLayer} from './grade-separated-layer.ts';
import {tunnelEntryContext} from './tunnel-entries.ts';

const ENTRIES = 'mapped-tunnel-entry-context';

/** The renderer's own bridges, lowest first. */
const NATIVE_BRIDGES = [
  'roads-bridge-edge',
  'roads-bridge',
  'roads-detail-bridge-edge',
  'roads-detail-bridge',
  'paths-bridge',
];

/**
 * The bridges and tunnels of one map. It loads their file once; until then, and whenever decks cannot be raised, route
 * and car lie on the ground.
 */
export class GradeSeparatedSurface implements RoadStructureSurface {
  /** Settles when loading has ended, well or badly. */
  readonly ready: Promise<void>;
  readonly #map: RendererMap;
  readonly #options: GradeSeparatedOptions;
  #quality: QualityTier;
  #route: readonly LngLat[] = [];
  #mode: MapMode = 'navigation';
  /**
   * Null until the file has been read and again after `destroy`; the methods below rely on this
   * for their flat answers.
   */
  #layer: GradeSeparatedLayer | null = null;
  #failed = false;
  #destroyed = false;

  constructor(map: RendererMap, request: MapRequest, url: string, options: GradeSeparatedOptions = {}) {
    this.#map = map;
    this.#options = options;
    this.#quality = options.quality ?? 'high';
    this.ready = this.#load(request, url);
  }

  async #load(request: MapRequest, url: string): Promise<void> {
    try {
      await Promise.resolve(); // whoever made this surface does not hold it yet
      // Before the request, so the bridges are visible while it runs and stay so if it fails.
      this.#showNativeBridges();
      const data = await request(url);
      // The surface may have been destroyed during the request; nothing may be added to the map
      // after that.
      if (this.#destroyed) return;
      // Caught just below, so malformed data ends like a failed request.
      if (!isCollection(data)) throw new Error('Road structure data unavailable');
      this.#add(createGradeRoadIndex(data));
    } catch {
      if (this.#destroyed) return;
      this.#failed = true;
      this.#options.onStats?.({state: 'unavailable', count: 0});
      this.#map.triggerRepaint();
    }
  }

  #add(index: RoadStructureIndex): void {
    const map = this.#map;
    // Below the ribbon of the route, which lies on the decks.
    const above = ['city-atmosphere', 'passenger-route-motion', 'vehicle-3d'].find(id => map.getLayer(id));
    const entries = tunnelEntryContext(index);
    // The source has to exist before the layer that names it. A tolerance of 0 keeps the patches,
    // only a few metres in size, from being simplified.
    map.addSource(ENTRIES, {type: 'geojson', data: entries, maxzoom: 19, tolerance: 0, buffer: 32});
    map.addLayer(
      {
        id: ENTRIES,
        type: 'fill',
        source: ENTRIES,
        minzoom: 16,
        paint: {'fill-color': '#0c0e10', 'fill-opacity': 0.24, 'fill-antialias': true},
      },
      map.getLayer('building-flat') ? 'building-flat' : above,
    );
    const {onStats, onRouteMaskChange} = this.#options;
    // The options are spread first, so the callbacks below replace the caller's and can wrap them.
    // The quality is the current one, which may have changed since construction.
    this.#layer = gradeSeparatedLayer(index, {
      ...this.#options,
      quality: this.#quality,
      onWarning: () => {
        onStats?.({state: 'flat', count: 0});
        this.#showNativeBridges();
      },
      // The renderer is in the middle of its layers when it hears of this.
      onRaised: raised => queueMicrotask(() => this.#showNativeBridges(!raised)),
      onRouteMaskChange: () => {
        if (!this.#destroyed) onRouteMaskChange?.();
      },
    });
    map.addLayer(this.#layer, above);
    // Hands over what was set while the file was loading.
    this.#layer.setRoute(this.#route, this.#mode);
    onStats?.({state: 'ready', sourceBridges: index.bridges.length, sourceTunnels: index.tunnels.length});
  }

  /**
   * The renderer's own bridges lie flat on the ground. They go below everything while decks stand in their place;
   * otherwise they lie above the ground's coat, which has no bridges.
   */
  #showNativeBridges(shown = true): void {
    if (this.#destroyed) return;
    const map = this.#map;
    // When hiding, the bridges themselves are skipped: once they are at the bottom, the lowest
    // layer is one of them and could not serve as the mark to go below.
    const place = shown
      ? ['building-shadows', 'building-flat'].find(id => map.getLayer(id))
      : map.getLayersOrder().find(id => !NATIVE_BRIDGES.includes(id));
    // Each goes directly below the same mark, so the later ones land above the earlier and the
    // order of the list is kept.
    if (place) for (const id of NATIVE_BRIDGES) if (map.getLayer(id)) map.moveLayer(id, place);
    map.triggerRepaint();
  }

  setRoute(route: readonly LngLat[], mode: MapMode = 'navigation'): void {
    if (this.#destroyed) return;
    // Anything but an array counts as no route.
    this.#route = Array.isArray(route) ? route : [];
    this.#mode = mode;
    this.#layer?.setRoute(this.#route, mode);
  }

  groundRoute(route: readonly LngLat[]): GroundFeature {
    // With no bridges to cut it, the route stays whole on the ground.
    return this.#layer?.groundRoute(route) ?? gradeGroundRoute({bridges: []}, route);
  }

  motionRuns(route: readonly LngLat[]): readonly MotionRun[] | null {
    return this.#layer?.motionRuns(route) ?? null;
  }

  motionWeight(): number {
    return this.#layer?.motionWeight() ?? 0;
  }

  visualPoseAt(pose: RoadPose): {altitude: number; gradePitch: number} {
    return this.#layer?.visualPoseAt(pose) ?? {altitude: 0, gradePitch: 0};
  }

  altitudeAt(pose: RoadPose): number {
    return this.#layer?.altitudeAt(pose) ?? 0;
  }

  setQuality(quality: QualityTier): void {
    this.#quality = quality;
    this.#layer?.setQuality(quality);
  }

  refresh(): void {
    this.#layer?.refresh();
  }

  isPrepared(): boolean {
    // A failed load counts as prepared, since there is nothing left to wait for; a destroyed
    // surface never does.
    return !this.#destroyed && (this.#failed || (this.#layer?.isPrepared() ?? false));
  }

  destroy(): void {
    if (this.#destroyed) return;
    // Set before the layers go, so that a change of the route mask reported during removal is not
    // passed on, and a queued move of the bridges does nothing.
    this.#destroyed = true;
    const map = this.#map;
    if (this.#layer && map.getLayer(this.#layer.id)) map.removeLayer(this.#layer.id);
    if (map.getLayer(ENTRIES)) map.removeLayer(ENTRIES);
    // After its layer, because the map does not remove a source that is still in use.
    if (map.getSource(ENTRIES)) map.removeSource(ENTRIES);
    this.#layer = null;
    this.#route = [];
  }
}

function isCollection(data: unknown): data is FeatureCollection {
  // The fallback lets null and undefined be taken apart like any other value. Only the outer shape
  // is checked, not the features.
  const {type, features} = (data ?? {}) as Partial<FeatureCollection>;
  return type === 'FeatureCollection' && Array.isArray(features);
}
