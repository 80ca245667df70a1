import type {FeatureCollection} from 'geojson';
import type {CustomLayerInterface} from 'maplibre-gl';
import type {Insets, LngLat, QualityTier, RendererMap, VehiclePose} from '../../shared/mobility-map/contract.ts';

export type * from '../../shared/mobility-map/contract.ts';

/*
 * What the parts of the map engine hand to each other, beside what it has agreed on with its callers.
 */

/** What the device tells about itself; a missing number is simply not reported. */
export interface DeviceHints {
  /** Gigabytes. */
  memory?: number;
  cores?: number;
  saveData?: boolean;
}

export interface CameraFrame {
  center: LngLat;
  /** Degrees. */
  bearing: number;
  zoom: number;
  /** Degrees. */
  pitch: number;
  padding: Insets;
}

// Layers and surfaces

/**
 * A layer that draws inside the renderer's frame on its GPU context. It never throws into the renderer: a failure
 * releases what was made, goes to the layer's own callback, and the layer draws nothing from then on.
 */
export interface SceneLayer extends CustomLayerInterface {
  type: 'custom';
  /** `3d` shares the renderer's depth buffer. */
  renderingMode: '2d' | '3d';
  onAdd(map: RendererMap, gl: WebGL2RenderingContext): void;
  onRemove(map: RendererMap, gl: WebGL2RenderingContext): void;
  /** Its program exists, so it can draw. */
  ready?(): boolean;
  setQuality?(quality: QualityTier): void;
  /** Arranges one refresh of its geometry; called when a gesture has settled. */
  schedule?(): void;
  /** Its geometry for this view is complete, or it has failed and will not become better. */
  isPrepared?(): boolean;
}

/** An owner of data with its own sources and layers on one renderer map, for that map's whole life. */
export interface SceneSurface {
  /** A second call does nothing; data that arrives afterwards is dropped. */
  destroy(): void;
  setQuality?(quality: QualityTier): void;
  refresh?(): void;
  schedule?(): void;
  isPrepared?(): boolean;
  setEnabled?(enabled: boolean): void;
  /** Null goes back to the weight that the surface reads itself. */
  setDetailWeight?(weight: number | null, now?: number): void;
}

/**
 * Everything that the map scene can hand to a layer or surface; each picks what it needs
 * (`Pick<SceneLayerOptions, 'getThemeWeight' | …>`). Functions are asked whenever the answer matters, so a layer
 * always follows the scene's present state.
 */
export interface SceneLayerOptions {
  /** At creation; later changes come through `setQuality`. */
  quality: QualityTier;
  getQuality(): QualityTier;
  /** 0 dark to 1 light. */
  getThemeWeight(): number;
  /** How far the close city has faded in, 0 to 1. */
  getDetailWeight(): number;
  isVisible(): boolean;
  /** A hand is on the map. */
  isInteracting(): boolean;
  resourceBudget: MapResourceBudget;
  resourceProfile: MapResourceProfile;
  /** Development measurements. */
  onStats(stats: object): void;
  onFailure(error: unknown): void;
  highQuality(): boolean;
  getDeckWeight(): number;
  roadRelief: boolean;
  deferPreparation: boolean;
  regionalCoverage: object | null;
  nativeStreets: boolean;
  smoothStreaming: boolean;
  passengerDaylight: boolean;
  surfaceDepth: boolean;
  ownsNativeOpacity: boolean;
  isRouteVisible(): boolean;
  /** Bridge decks changed what hides the route. */
  onRouteMaskChange(): void;
  sourceId: string;
  furnitureLayers: readonly string[];
  renderer: null;
  prepareData(data: FeatureCollection): FeatureCollection;
  /** Draws inside the renderer's own pass state. */
  rendererPass: boolean;
  screenGrade(): boolean;
  vignette(): boolean;
  /** Vertical, degrees. */
  fieldOfView: number;
  spatial(): boolean;
  assignedPose(): VehiclePose | null;
  assignedScale(): number;
  assignedModel(): string | null;
}

// Memory

/** How much reusable memory outside the renderer a device can spare, bytes. */
export interface MapResourceProfile {
  profile: 'constrained' | 'capable' | 'unknown';
  coldBytes: number;
  buildingWorkerBytes: number;
  shadowWorkerBytes: number;
}

export interface CacheOwner {
  /** False when the entry cannot be kept; its owner then goes on without keeping it. */
  admit(key: unknown, bytes: number, onEvict: () => void): boolean;
  touch(key: unknown): void;
  release(key: unknown): void;
  clear(): void;
  destroy(): void;
}

export interface WorkerReservation {
  readonly maxBytes: number;
  report(retainedBytes: number): void;
  release(): void;
}

/** Memory in use: counted, never evicted. */
export interface ProtectedOwner {
  set(key: unknown, bytes: number): void;
  clear(): void;
  destroy(): void;
}

interface MapResourceStats {
  coldLimitBytes: number;
  localCacheEstimatedBytes: number;
  workerReservedBytes: number;
  workerReportedEstimatedBytes: number;
  committedColdBytes: number;
  retainedColdEstimatedBytes: number;
  protectedEstimatedBytes: number;
  cacheEntries: number;
  cacheOwners: number;
  workerOwners: number;
  protectedOwners: number;
  evictions: number;
}

export interface MapResourceBudget {
  cacheOwner(name: string): CacheOwner;
  /** Null when the quota cannot be had. */
  reserveWorker(name: string, bytes: number): WorkerReservation | null;
  protectedOwner(name: string): ProtectedOwner;
  stats(): MapResourceStats;
  destroy(): void;
}
