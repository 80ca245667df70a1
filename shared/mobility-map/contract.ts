import type {FeatureCollection} from 'geojson';
import type {Map as FlatMap, LeafletMouseEvent} from 'leaflet';
import type {EaseToOptions, Map as RendererMap} from 'maplibre-gl';
import type {
  ActiveRideMapConfig,
  DriverPosition,
  LatLng,
  LatLngPair,
  PublicConfig,
  RideRecord,
  TrafficSnapshot,
} from '../records.ts';

/*
 * What the callers of a map and its engine have agreed on. The loader stands between them: callers hold its proxies, and
 * what the engine exports is checked against `MapEngine`.
 *
 * At a map's boundary coordinates are latitude first (`LatLngPair`, or `LatLng` with names); inside the map, in its
 * style and in the renderer they are longitude first (`LngLat`).
 */

export type {ActiveRideMapConfig, FlatMap, LatLng, LatLngPair, PublicConfig, RendererMap, TrafficSnapshot};

/** Longitude first, as the renderer has it. */
export type LngLat = [lng: number, lat: number];

export interface ScreenPoint {
  x: number;
  y: number;
}

// Choices

export type QualityTier = 'low' | 'medium' | 'high' | 'ultra';
export type QualityPreference = QualityTier | 'auto';
export type DisplayMode = '2d' | '3d';
export type Theme = 'light' | 'dark';

/** Booking explores, `top` places a pin from above, `approach` waits for the car, `navigation` rides in it. */
export type MapMode = 'explore' | 'navigation' | 'approach' | 'dispatch' | 'top';

/** How a map asks the server; answers parsed JSON and fails with the reason. */
export type MapRequest = (path: string, options?: RequestInit) => Promise<unknown>;

// Camera and car

/** What panels cover of the map, logical pixels. */
export interface Insets {
  top: number;
  bottom: number;
  left: number;
  right: number;
}

/** The camera of a map that is about to be replaced; the next one opens with it. */
export interface CameraView {
  center: LngLat;
  zoom: number;
  pitch: number;
  bearing: number;
  roll?: number;
  padding?: Insets;
}

export interface VehiclePose extends LatLng {
  /** Degrees clockwise from north. */
  heading: number;
  /** Metres above the ground, on a bridge deck. */
  altitude?: number;
  /** Radians, uphill positive. */
  gradePitch?: number;
}

/** A reported position of the car; without a time it counts as just taken. */
export interface PoseFix extends LatLng {
  /** Milliseconds or date text. */
  ts?: number | string;
  heading?: number | null;
  /** Metres per second. */
  speed?: number | null;
}

export type Easing = (progress: number) => number;

/** Progress of a transition between two camera or panel states. */
export interface Motion {
  /** Milliseconds. */
  duration: number;
  /** CSS timing text, where a panel moves along. */
  easing?: Easing | string;
}

// Content that callers put on a map

export interface JourneyPoint extends LatLng {
  kind?: string;
  label?: string | null;
  offerPickup?: boolean;
}

export interface FleetVehicle extends LatLng {
  id: string | number;
  heading?: number;
  state?: string;
  label?: string;
  selected?: boolean;
}

export interface DemandPoint extends LatLng {
  count: number;
}

export interface TraceSegment {
  geometry: readonly LatLngPair[];
  color?: string;
}

// Reports

/** `connection`, `freshness` and the like are added by the ride map. An empty text clears its kind. */
export type MapStatusKind =
  'loading' | 'ready' | 'degraded' | 'error' | 'route' | 'satellite' | 'model' | (string & {});

/** How a map first came to rest; the first answer is final. */
export type FirstIdle = 'idle' | 'degraded' | 'error';

export interface FrameSample {
  fps: number;
  p95Ms: number;
  maxMs: number;
  /** Share of frames longer than 32 ms. */
  slowRatio: number;
  frames: number;
  activeMs: number;
  poseCpuMs: number;
}

export interface MapSceneOptions {
  /** Default: a plain GET. */
  request?: MapRequest;
  /** Default `explore`. */
  mode?: MapMode;
  /** `passenger-ride` for both passenger maps; anything else is an operational map of a sibling client. */
  appearance?: string;
  bookingMap?: boolean;
  operationalDriver?: boolean;
  officeStreetMap?: boolean;
  /** A passenger map keeps `ultra` unless this is exactly false. */
  qualityLocked?: boolean;
  qualityPreference?: QualityPreference;
  /** An automatic `high` becomes `medium` when the device does not report memory and cores. */
  conservativeUnknownHardware?: boolean;
  /** Keeps tilt and extrusions on the `low` tier. */
  native3dOnLow?: boolean;
  spatialQualityFloor?: 'high';
  /** Default: the stored choice, else `2d`. */
  displayMode?: DisplayMode;
  displayPreferenceKey?: string;
  zoom?: number;
  center?: LatLngPair;
  theme?: Theme;
  /** An answer that was asked for already; serves the first start only. */
  initialMapConfig?: Promise<PublicConfig>;
  renderAntialias?: boolean;
  /** The first geography of a start is painted. */
  readyShown?: () => void;
  onStatus?: (kind: MapStatusKind, text: string) => void;
  onFollow?: (following: boolean) => void;
  onQuality?: (quality: QualityTier | 'fallback') => void;
  onDisplayMode?: (mode: DisplayMode, flags?: {fallback?: boolean}) => void;
  onSatelliteChange?: (enabled: boolean, label?: string) => void;
  onEnvironment?: (development: boolean) => void;
  onPerformance?: (sample: FrameSample & {quality: QualityTier}) => void;
}

/** Payloads of the events that a map emits to `on`. The flat map leaves out what it does not know. */
export interface MapSceneEvents {
  moveend: unknown;
  click: {lngLat: LatLng; originalEvent?: Event | LeafletMouseEvent};
  zoneclick: {zone: Record<string, unknown>; lngLat?: LatLng};
  pointclick: {point: Record<string, unknown> | JourneyPoint; lngLat?: LatLng};
  vehicleclick: {vehicle: Record<string, unknown> | FleetVehicle; lngLat?: LatLng};
}

export type MapSceneEvent = keyof MapSceneEvents;
export type MapSceneHandler<Name extends MapSceneEvent = MapSceneEvent> = (event: MapSceneEvents[Name]) => void;

// Operations

export interface FitOptions {
  padding?: number | Partial<Insets>;
  maxZoom?: number;
  duration?: number;
  easing?: Easing;
  pitch?: number;
  bearing?: number;
}

/** A new start with a ready configuration, opened with the old map's camera. */
export interface MapReplacement {
  config: ActiveRideMapConfig;
  view: CameraView | null;
}

/** What callers do with any map, whether they hold the scene itself or its proxy. */
export interface MapOperations {
  setMode(mode: MapMode, options?: {recenter?: boolean; offer?: boolean; offerPreview?: boolean}): void;
  setAssistanceRouteActive(active: boolean): void;
  setPose(fix: PoseFix, immediate?: boolean, displayTarget?: VehiclePose | null): void;
  setTarget(target: LatLng | null, options?: {kind?: string | null; label?: string | null}): void;
  setRoute(geometry?: readonly LatLngPair[], options?: {approximate?: boolean; reveal?: boolean}): void;
  setTraffic(snapshot?: TrafficSnapshot | null): void;
  setTrace(geometry?: readonly LatLngPair[]): void;
  setTraceSegments(segments?: readonly TraceSegment[]): void;
  setDemand(points?: readonly DemandPoint[]): void;
  setFleet(vehicles?: readonly FleetVehicle[]): void;
  setZones(zones: FeatureCollection | null): void;
  setPoints(points?: readonly JourneyPoint[]): void;
  /** Settles when the camera has arrived. */
  setCenter(center: LatLngPair, zoom?: number, options?: Omit<EaseToOptions, 'center' | 'zoom'>): Promise<void>;
  fitBounds(points: readonly LatLngPair[], options?: FitOptions): void;
  recenter(): void;
  overview(): void;
  resize(): void;
  setQuality(preference: QualityPreference): void;
  setSatellite(enabled: boolean): void;
  setDisplayMode(mode: DisplayMode, options?: {deferCamera?: boolean; persist?: boolean; chunked?: boolean}): unknown;
  setViewportInsets(insets: Partial<Insets>, motion?: Motion): void;
  setCovered(covered: boolean): void;
  destroy(): void;
  suspend(): void;
  retry(replacement?: MapReplacement | null): void;
  on<Name extends MapSceneEvent>(name: Name, handler: MapSceneHandler<Name>): unknown;
  off<Name extends MapSceneEvent>(name: Name, handler: MapSceneHandler<Name>): unknown;
}

/** What only the map of a ride understands. */
export interface RideOperations {
  setRide(ride: RideRecord | null): void;
  /** `allowPositionEta` also reports the arrival estimate that the fix carries. */
  position(fix: DriverPosition, options?: {allowPositionEta?: boolean}): void;
  /** Whether live events arrive. */
  connection(connected: boolean): void;
  refresh(): void;
  navigationChanged(): void;
  /** Shows the whole trip above what covers the map's lower part; settles when the camera has arrived. */
  recap(options?: {durationMs?: number; padding?: {bottom?: number}}): Promise<void>;
}

/** Where the ride's map draws the car. */
export interface DepartureAnchor extends ScreenPoint {
  /** Of the drawn model, logical pixels of the page's viewport. */
  vehicleWidthPx: number;
  vehicleHeightPx: number;
  /** 0 faces up on the screen, positive turns clockwise; from −180. */
  relativeHeadingDeg: number;
  pitch: number;
}

/** The boarding stage hands its car over to the frame that the ride map has already drawn. */
export interface DepartureHandoff {
  departureReadiness(rideId: string): 'ready' | 'pending' | 'unavailable';
  /**
   * Holds the composition around the car; null until the car was drawn in it, so ask again. `onFrame` hears of every
   * drawn frame from then on: the car may drive on meanwhile.
   */
  prepareDepartureHandoff(identity: unknown, onFrame?: (anchor: DepartureAnchor) => void): DepartureAnchor | null;
  revealDepartureHandoff(identity: unknown, durationMs?: number, onFrame?: (anchor: DepartureAnchor) => void): boolean;
  cancelDepartureHandoff(): void;
}

interface MapReadings {
  getMap(): RendererMap | null;
  getFlatMap(): FlatMap | null;
  getCenter(): LatLng;
  /** Undefined before the engine is there. */
  getDisplayMode(): DisplayMode | undefined;
  whenFirstIdle(): Promise<FirstIdle>;
  /** The next drawn frame; never fails. */
  whenRendered(): Promise<void>;
}

/** `MapScene` and its ride specialisation as the loader and the rider's position see them. */
export interface LoadedScene
  extends Omit<MapOperations, 'setSatellite'>,
    Partial<Pick<MapOperations, 'setSatellite'>>,
    MapReadings,
    Partial<RideOperations>,
    Partial<DepartureHandoff> {
  ready: Promise<unknown>;
  vehicleScreenPoint?(): ScreenPoint | null;
}

/** What the map loader finds when it starts: the public configuration was asked for before any script had loaded. */
export interface EarlyMap {
  /** Milliseconds since the epoch; the loader uses the answer only while it is young. */
  started: number;
  /** The whole public configuration, or null when it could not be had. */
  config: Promise<object | null>;
}

/** The engine's module as the loader imports it. */
export interface MapEngine {
  MapScene: new (container: string | HTMLElement, options: MapSceneOptions) => LoadedScene;
  /** The ride's map. */
  Scene: new (
    options: RideSceneOptions,
  ) => LoadedScene;
  /** They load while the page still waits for what its first map depends on. */
  startWorkers?(): void;
}

/** `near` rides with the car, `route` shows the way, `free` is the passenger's own look around. */
export type RideViewMode = 'near' | 'route' | 'free';

/** The next turn of the ride. */
export interface NavigationCue {
  direction: 'left' | 'right' | 'straight';
  /** Metres; null when no turn is near. */
  distanceM: number | null;
  remainingM: number;
}

export interface HeaderGap {
  top: number;
  left: number;
  right: number;
}

export interface RideSceneOptions extends MapSceneOptions {
  container: string | HTMLElement;
  /** Seconds counted from the fix's time (ms since the epoch); nulls clear the estimate. */
  onEta?: (seconds: number | null, fixTime: number | null, approximate?: boolean) => void;
  onViewMode?: (mode: RideViewMode) => void;
  onNavigation?: (cue: NavigationCue | null) => void;
  /** Says what the coming car is doing; with it the map also carries a label for that. */
  announceApproach?: (text: string) => void;
  /** The taxi is in view, and its model is about to be drawn. Once for each assignment. */
  onRideFraming?: () => void;
  /** The taxi is drawn in view. Once for each assignment. */
  onRideFramed?: () => void;
  /** The free part of the map between the header's buttons, pixels from its upper left corner. Asked in every frame. */
  headerGap?: () => HeaderGap | null;
}

/**
 * The map that page scripts hold. It exists at once, keeps what is asked of it while the engine loads, and gives no
 * answers (`undefined`) once it is closed.
 */
export interface MobilitySceneProxy extends MapOperations, RideOperations, MapReadings {
  /**
   * Of the present map: read it anew after a retry. Fails only when the engine could not be loaded; `undefined` when the
   * map was closed meanwhile.
   */
  ready: Promise<MobilitySceneProxy | undefined>;
  /**
   * As soon as there is a map, however many tries that takes, and the one that there is then. Never fails; `undefined` when
   * the map was closed meanwhile.
   */
  whenStarted(): Promise<MobilitySceneProxy | undefined>;
  /** Whether `setSatellite` does anything; not before the engine is there. */
  hasSatellite(): boolean;
  /** Only where the map was created with `bookingMap` and a `request`. */
  lookupPickupStreet?(fix: LatLng & {accuracy: number}, signal?: AbortSignal): Promise<string | null>;
}

/** The ride map's proxy. Its departure and car members answer for this moment and are never kept for later. */
export interface RideSceneProxy extends MobilitySceneProxy, DepartureHandoff {
  vehicleScreenPoint(): ScreenPoint | null;
}
