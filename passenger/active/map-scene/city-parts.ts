import type {Feature, FeatureCollection, LineString, MultiLineString} from 'geojson';
import type {CustomLayerInterface} from 'maplibre-gl';
import {atmosphereLayer} from '../atmosphere/atmosphere.ts';
import {BuildingOverrideSurface} from '../buildings/building-overrides.ts';
import type {MotionRun} from '../route/route-motion-geometry.ts';
import {passengerRouteMotionLayer} from '../route/route-motion-layer.ts';
import {TrafficSurface as LiveTraffic} from '../traffic/traffic-surface.ts';
import type {
  FlatMap,
  LngLat,
  MapMode,
  MapRequest,
  RendererMap,
  SceneLayer,
  SceneLayerOptions,
  SceneSurface,
  ScreenPoint,
  TrafficSnapshot,
  VehiclePose,
} from '../types.ts';
import type {RidePresentationSample} from '../vehicle/boarding-figure.ts';
import type {VehicleScreenBox} from '../vehicle/vehicle-screen-projection.ts';

/** A stretch of slow traffic. */
export interface TrafficLine {
  /** `#rrggbb` */
  color: string;
  line: readonly LngLat[];
}

/** The road as an animated ribbon; it also draws the route once from the car to its end. */
export interface RouteMotionLayer extends SceneLayer {
  ready(): boolean;
  /** Rebuilds only for a list other than the last one. `getPartitions` answers the stretches on bridge decks. */
  setRoute(route: readonly LngLat[], mode: MapMode, getPartitions: () => readonly MotionRun[] | null | undefined): void;
  setPose(pose: VehiclePose | null): void;
  /** Shows them in the ribbon itself; answers those that it cannot. */
  setTraffic(lines: readonly TrafficLine[]): readonly TrafficLine[];
  /** False when it shows the whole route at once instead. `onEnd` runs once, after the last frame of the reveal. */
  reveal(options: {
    durationMs?: number;
    mode?: 'draw' | 'fade' | 'none';
    comet?: boolean;
    curve?: (progress: number) => number;
    /** Milliseconds of the page's clock; by default the present moment. */
    now?: number;
    onEnd?: () => void;
  }): boolean;
  hold(): void;
  endReveal(): void;
  revealing(): boolean;
  invalidateGeometry(): void;
}

export interface CityCarsLayer extends SceneLayer {
  ready(): boolean;
  setFleet(vehicles: readonly {lat: number; lng: number; heading?: number}[]): void;
}

/** The detailed car. */
export interface VehicleLayer extends SceneLayer {
  /** Middle of the drawn car in the container, or null before its first draw. */
  screenPoint(width: number, height: number): ScreenPoint | null;
}

/** Bridges and tunnels. */
export interface RoadStructureSurface extends SceneSurface {
  /** The route without its stretches on bridge decks. */
  groundRoute(route: readonly LngLat[]): Feature<LineString | MultiLineString>;
  motionRuns(route: readonly LngLat[]): readonly MotionRun[] | null;
  motionWeight(): number;
  setRoute(remaining: readonly LngLat[], mode: MapMode): void;
  visualPoseAt?(pose: VehiclePose): {altitude: number; gradePitch: number} | null;
  altitudeAt(pose: VehiclePose): number;
}

/** Draws one snapshot at a time, and takes it off when it expires. */
export interface TrafficSurface extends SceneSurface {
  set(snapshot: TrafficSnapshot | null): void;
}

type Take<Names extends keyof SceneLayerOptions> = Pick<SceneLayerOptions, Names>;

type SurfaceCoatOptions = Take<
  | 'quality'
  | 'getThemeWeight'
  | 'getDetailWeight'
  | 'isVisible'
  | 'isInteracting'
  | 'resourceBudget'
  | 'onStats'
  | 'roadRelief'
  | 'deferPreparation'
  | 'regionalCoverage'
  | 'nativeStreets'
>;

export type BuildingMaterialOptions = Take<
  | 'quality'
  | 'getThemeWeight'
  | 'getDetailWeight'
  | 'isVisible'
  | 'isInteracting'
  | 'resourceBudget'
  | 'resourceProfile'
  | 'onStats'
  | 'smoothStreaming'
  | 'passengerDaylight'
  | 'surfaceDepth'
  | 'ownsNativeOpacity'
>;

type ShadowOptions = Take<
  'getDetailWeight' | 'getThemeWeight' | 'isInteracting' | 'resourceBudget' | 'resourceProfile'
>;

type EnvironmentOptions = Take<'quality' | 'isVisible' | 'onStats' | 'renderer' | 'furnitureLayers'> &
  Partial<Take<'getDetailWeight' | 'getThemeWeight' | 'sourceId' | 'prepareData'>>;

/**
 * What the engine itself draws beyond the renderer's own layers. Every member may be absent: the map then keeps the
 * native picture of that part. Factories are called once for each renderer map, and one that throws counts as absent.
 */
export interface CityParts {
  routeMotion?(
    options: Take<'getThemeWeight' | 'getDeckWeight' | 'highQuality' | 'isVisible' | 'onFailure'>,
  ): RouteMotionLayer;
  atmosphere?(
    options: Take<'rendererPass' | 'getThemeWeight' | 'screenGrade' | 'vignette' | 'fieldOfView'>,
  ): SceneLayer;
  buildingOverrides?(map: RendererMap, request: MapRequest, isVisible: () => boolean): SceneSurface;
  /** On either of the two maps. */
  traffic?(options: {
    map: RendererMap | null;
    flatMap: FlatMap | null;
    drawOnRoute?: (lines: readonly TrafficLine[]) => readonly TrafficLine[];
  }): TrafficSurface;
  /** A module of its own, loaded when a painted 3D city first needs it. */
  loadCloseCity?(): Promise<CloseCity>;
  /** The detailed car's own module, loaded when a close 3D view first needs it. */
  loadVehicle?(): Promise<VehicleModule>;
}

/** What only a 3D view shows, so that a passenger who never asks for one never loads it. The same rules hold here. */
export interface CloseCity {
  surfaceCoat?(options: SurfaceCoatOptions): SceneLayer;
  buildingMaterials?(options: BuildingMaterialOptions): SceneLayer;
  buildingShadows?(
    map: RendererMap,
    isVisible: () => boolean,
    onStats: SceneLayerOptions['onStats'],
    options: ShadowOptions,
  ): SceneSurface;
  roadStructures?(
    map: RendererMap,
    request: MapRequest,
    url: string,
    options: Take<
      | 'quality'
      | 'isVisible'
      | 'isRouteVisible'
      | 'getDetailWeight'
      | 'getThemeWeight'
      | 'onStats'
      | 'onRouteMaskChange'
    >,
  ): RoadStructureSurface;
  environment?(map: RendererMap, request: MapRequest, url: string, options: EnvironmentOptions): SceneSurface;
  /** Keep of a canopy file what is drawn. */
  canopyDisplay?(data: FeatureCollection): FeatureCollection;
  environmentDisplay?(data: FeatureCollection): FeatureCollection;
  cityCars?(
    options: Take<
      'spatial' | 'isVisible' | 'assignedPose' | 'assignedScale' | 'getThemeWeight' | 'getQuality' | 'assignedModel'
    >,
  ): CityCarsLayer;
}

export interface VehicleLayerOptions {
  appearance: string | undefined;
  modelUrl: string | null;
  ownVehicle: boolean;
  captureProjection(): boolean;
  onScreenProjection(projection: VehicleScreenBox | null): void;
  getThemeWeight(): number;
  getLampDaylight(): number;
  getRidePresentation(): RidePresentationSample | null;
  displayScale: number | (() => number);
  minimumDisplayZoom: number;
  development: boolean;
}

export interface VehicleModule {
  vehicleLayer(
    getPose: () => VehiclePose | null,
    onFailure: (error: unknown, unreachable: boolean) => void,
    onReady: () => void,
    options: VehicleLayerOptions,
  ): VehicleLayer & CustomLayerInterface;
}

/** The parts that this release draws. */
export const CITY_PARTS: CityParts = {
  routeMotion: passengerRouteMotionLayer,
  atmosphere: options => atmosphereLayer(undefined, options),
  buildingOverrides: (map, request, isVisible) => new BuildingOverrideSurface(map, request, isVisible),
  traffic: maps => new LiveTraffic(maps),
  loadCloseCity: () => import('../close-city.ts').then(({CLOSE_CITY}) => CLOSE_CITY),
  loadVehicle: () => import('../vehicle/vehicle-layers.ts'),
};
