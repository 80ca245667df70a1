import type {FeatureCollection} from 'geojson';
import type {EaseToOptions} from 'maplibre-gl';
import {mapResourceBudget, mapResourceProfile} from '../cost/map-resource-budget.ts';
import {PhotoMode} from '../photographs/photo-mode.ts';
import type {
  ActiveRideMapConfig,
  CameraFrame,
  DemandPoint,
  DisplayMode,
  FirstIdle,
  FitOptions,
  FlatMap,
  FleetVehicle,
  Insets,
  JourneyPoint,
  LatLng,
  LatLngPair,
  LoadedScene,
  MapMode,
  MapReplacement,
  MapRequest,
  MapResourceBudget,
  MapResourceProfile,
  MapSceneEvent,
  MapSceneEvents,
  MapSceneHandler,
  MapSceneOptions,
  Motion,
  PoseFix,
  QualityPreference,
  QualityTier,
  RendererMap,
  ScreenPoint,
  TraceSegment,
  TrafficSnapshot,
  VehiclePose,
} from '../types.ts';
import type {RidePresentationSample} from '../vehicle/boarding-figure.ts';
import type {VehicleScreenBox} from '../vehicle/vehicle-screen-projection.ts';
import {SceneAppearance} from './appearance.ts';
import {CameraMoves} from './camera-moves.ts';
import {CITY_PARTS, type CityParts} from './city-parts.ts';
import {MapContent} from './content.ts';
import {deviceHints} from './device.ts';
import {FrameMeter} from './frames.ts';
import {Geography} from './geography.ts';
import {MapGestures} from './gestures.ts';
import {SceneLayers} from './layers.ts';
import {Lifecycle} from './lifecycle.ts';
import {MapData} from './map-data.ts';
import {RegionalStart} from './regional.ts';
import {MapRendering} from './rendering.ts';
import {JourneyRoute} from './route.ts';
import {VehicleModel} from './vehicle-model.ts';
import {type Drive, VehicleMotion} from './vehicle-motion.ts';

type SceneOptions = MapSceneOptions &
  Required<Pick<MapSceneOptions, 'request' | 'onStatus' | 'onFollow' | 'onQuality' | 'onDisplayMode'>>;

const CITY: LatLng = {lat: 42.1354, lng: 24.7453};

/**
 * The map behind every map screen. It starts at once and never throws at its caller: troubles are reported through
 * `onStatus`, and where the renderer cannot start, the flat map takes over.
 *
 * Each concern has a file and an object of its own. What one of them wants of another goes through the operations of
 * this class, so that the ride's map can extend any of them. The start asks for nothing before the whole object is
 * constructed, so a specialisation needs no call of its own to begin.
 */
export class MapScene implements LoadedScene {
  readonly container: string | HTMLElement;
  readonly options: SceneOptions;
  readonly parts: CityParts;
  /** One of the passenger's two maps; any other is an operational map of a sibling client. */
  readonly passenger: boolean;
  readonly driver: boolean;

  mode: MapMode;
  /** The renderer's map or the flat one; at most one is there. */
  map: RendererMap | null = null;
  flatMap: FlatMap | null = null;
  /** The configuration in use. */
  config: ActiveRideMapConfig | null = null;
  /** The style is there and our layers are on it. */
  loaded = false;
  destroyed = false;
  /** Something else covers the whole map. */
  covered = false;
  /** Rises with every start; whoever waited compares it. */
  generation = 0;
  /** Of the present start; replaced by every retry, and never fails. */
  ready: Promise<MapScene>;

  readonly resourceProfile: MapResourceProfile;
  resourceBudget: MapResourceBudget;

  readonly rendering: MapRendering;
  readonly look: SceneAppearance;
  readonly geography = new Geography(this);
  readonly layers = new SceneLayers(this);
  readonly content = new MapContent(this);
  readonly route = new JourneyRoute(this);
  readonly car = new VehicleMotion(this);
  readonly model = new VehicleModel(this);
  readonly camera = new CameraMoves(this);
  readonly gestures = new MapGestures(this);
  readonly frames = new FrameMeter(this);
  readonly data = new MapData(this);
  readonly photos = new PhotoMode(this);
  readonly regional = new RegionalStart();
  readonly life: Lifecycle;

  readonly #handlers = new Map<MapSceneEvent, Set<MapSceneHandler<never>>>();

  constructor(container: string | HTMLElement, options: MapSceneOptions = {}, parts: CityParts = CITY_PARTS) {
    const nothing = () => {};
    this.container = container;
    this.parts = parts;
    this.options = {
      ...options,
      request: options.request ?? plainRequest,
      onStatus: options.onStatus ?? nothing,
      onFollow: options.onFollow ?? nothing,
      onQuality: options.onQuality ?? nothing,
      onDisplayMode: options.onDisplayMode ?? nothing,
    };
    this.mode = options.mode ?? 'explore';
    this.passenger = options.appearance === 'passenger-ride';
    this.driver = options.operationalDriver === true;
    this.camera.center = options.center ?? null;
    this.rendering = new MapRendering(this);
    this.resourceProfile = mapResourceProfile(deviceHints());
    this.resourceBudget = mapResourceBudget({maxBytes: this.resourceProfile.coldBytes});
    this.look = new SceneAppearance(this);
    this.life = new Lifecycle(this);
    this.ready = this.life.start(null);
  }

  /** The element, looked up anew: a screen may have been built again. */
  get element(): HTMLElement | null {
    return typeof this.container === 'string' ? document.getElementById(this.container) : this.container;
  }

  /** Measurements go onto the element only in development. */
  get development(): boolean {
    return this.config?.development === true;
  }

  /** Asks the server; an address on another origin never sees the session's token. */
  readonly request: MapRequest = (path, options) => {
    const foreign = new URL(path, document.baseURI).origin !== location.origin;
    return foreign ? plainRequest(path, {...options, credentials: 'omit'}) : this.options.request(path, options);
  };

  // ── Content ────────────────────────────────────────────────────────────────────────────────────────────────────

  setMode(mode: MapMode, options?: {recenter?: boolean; offer?: boolean; offerPreview?: boolean}): void {
    this.content.setMode(mode, options);
  }

  setFleet(vehicles?: readonly FleetVehicle[]): void {
    this.content.setFleet(vehicles);
  }

  setZones(zones: FeatureCollection | null): void {
    this.content.setZones(zones);
  }

  setPoints(points?: readonly JourneyPoint[]): void {
    this.content.setPoints(points);
  }

  setTarget(target: LatLng | null, options?: {kind?: string | null; label?: string | null}): void {
    this.content.setTarget(target, options);
  }

  setTrace(geometry?: readonly LatLngPair[]): void {
    this.content.setTrace(geometry);
  }

  setTraceSegments(segments?: readonly TraceSegment[]): void {
    this.content.setTraceSegments(segments);
  }

  setDemand(points?: readonly DemandPoint[]): void {
    this.content.setDemand(points);
  }

  setTraffic(snapshot?: TrafficSnapshot | null): void {
    this.content.setTraffic(snapshot);
  }

  // ── Route ──────────────────────────────────────────────────────────────────────────────────────────────────────

  setRoute(geometry?: readonly LatLngPair[], options?: {approximate?: boolean; reveal?: boolean}): void {
    this.route.setRoute(geometry, options);
  }

  revealRoute(): boolean {
    return this.route.revealRoute();
  }

  updateRoute(): void {
    this.route.updateRoute();
  }

  updateMotionRoute(): void {
    this.route.updateMotionRoute();
  }

  setAssistanceRouteActive(active: boolean): void {
    this.look.setAssistanceRouteActive(active);
  }

  // ── Car ────────────────────────────────────────────────────────────────────────────────────────────────────────

  setPose(fix: PoseFix, immediate?: boolean, displayTarget?: VehiclePose | null, drive?: Drive | null): void {
    this.car.setPose(fix, immediate, displayTarget, drive);
  }

  renderPose(): void {
    this.car.renderPose();
  }

  cameraOptions(): CameraFrame | null {
    return this.car.cameraOptions();
  }

  vehicleQualityAllowed(): boolean {
    return this.car.vehicleQualityAllowed();
  }

  vehicleModelEligible(): boolean {
    return this.car.vehicleModelEligible();
  }

  vehicleModelVisible(): boolean {
    return this.car.vehicleModelVisible();
  }

  /** Null for the layer's own default. */
  vehicleModelUrl(): string | null {
    return null;
  }

  /** The model whose shape the compact car takes. */
  assignedModelUrl(): string | null {
    return null;
  }

  passengerVehicleScale(): number {
    return this.car.passengerVehicleScale();
  }

  /** A hand-over wants to know where on the screen the detailed car stands. */
  capturesVehicle(): boolean {
    return false;
  }

  vehicleProjected(_projection: VehicleScreenBox | null): void {}

  /** How the ride wants its car shown at this moment. */
  ridePresentationNow(): RidePresentationSample | null {
    return null;
  }

  // ── Camera ─────────────────────────────────────────────────────────────────────────────────────────────────────

  recenter(): void {
    this.camera.recenter();
  }

  overview(): void {
    this.camera.overview();
  }

  setCenter(center: LatLngPair, zoom?: number, options?: Omit<EaseToOptions, 'center' | 'zoom'>): Promise<void> {
    return this.camera.setCenter(center, zoom, options);
  }

  fitBounds(points: readonly LatLngPair[], options?: FitOptions): void {
    this.camera.fitBounds(points, options);
  }

  centerFallback(point: LatLng): void {
    this.camera.centerFallback(point);
  }

  stopFollow(deferDetail?: boolean): void {
    this.camera.stopFollow(deferDetail);
  }

  vehicleScreenPoint(): ScreenPoint | null {
    return this.camera.vehicleScreenPoint();
  }

  setViewportInsets(insets: Partial<Insets>, motion?: Motion): void {
    this.camera.setViewportInsets(insets, motion);
  }

  // ── Quality, display mode and look ─────────────────────────────────────────────────────────────────────────────

  get quality(): QualityTier {
    return this.rendering.quality;
  }

  get displayMode(): DisplayMode {
    return this.rendering.displayMode;
  }

  setQuality(preference: QualityPreference): void {
    this.rendering.setQuality(preference);
  }

  setDisplayMode(
    mode: DisplayMode,
    options?: {deferCamera?: boolean; persist?: boolean; chunked?: boolean},
  ): Promise<void> | undefined {
    return this.rendering.setDisplayMode(mode, options);
  }

  setSatellite(enabled: boolean, options?: {restoreMode?: boolean}): Promise<void> | undefined {
    return this.photos.setSatellite(enabled, options);
  }

  /** Tilted, and good enough for rich layers. */
  highQuality(): boolean {
    return this.rendering.highQuality();
  }

  canRenderCloseCity(): boolean {
    return this.rendering.canRenderCloseCity();
  }

  setTheme(theme: unknown): void {
    this.look.setTheme(theme);
  }

  applyLocale(): void {
    this.look.applyLocale();
  }

  // ── Life ───────────────────────────────────────────────────────────────────────────────────────────────────────

  isVisible(): boolean {
    return this.life.isVisible();
  }

  setCovered(covered: boolean): void {
    this.life.setCovered(covered);
  }

  suspend(): void {
    this.life.suspend();
  }

  resize(): void {
    this.life.resize();
  }

  retry(replacement: MapReplacement | null = null): void {
    this.life.retry(replacement);
  }

  destroy(): void {
    this.life.destroy();
    this.#handlers.clear();
  }

  /** The first geography of a start is painted. */
  readyShown(): void {
    this.options.readyShown?.();
  }

  hasGeography(allowFullQuery?: boolean): boolean {
    return this.geography.hasGeography(allowFullQuery);
  }

  // ── Readings ───────────────────────────────────────────────────────────────────────────────────────────────────

  getMap(): RendererMap | null {
    return this.map;
  }

  getFlatMap(): FlatMap | null {
    return this.flatMap;
  }

  getCenter(): LatLng {
    const camera = (this.map ?? this.flatMap)?.getCenter();
    if (camera) return {lat: camera.lat, lng: camera.lng};
    const [lat, lng] = this.camera.center ?? [];
    return {lat: lat || CITY.lat, lng: lng || CITY.lng};
  }

  /** What is really shown: a flat map has no other mode. */
  getDisplayMode(): DisplayMode {
    return this.flatMap ? '2d' : this.displayMode;
  }

  whenFirstIdle(): Promise<FirstIdle> {
    return this.geography.firstIdle;
  }

  whenRendered(): Promise<void> {
    return this.life.whenRendered();
  }

  // ── Events ─────────────────────────────────────────────────────────────────────────────────────────────────────

  on<Name extends MapSceneEvent>(name: Name, handler: MapSceneHandler<Name>): this {
    const handlers = this.#handlers.get(name) ?? new Set();
    this.#handlers.set(name, handlers.add(handler));
    return this;
  }

  off<Name extends MapSceneEvent>(name: Name, handler: MapSceneHandler<Name>): this {
    this.#handlers.get(name)?.delete(handler);
    return this;
  }

  emit<Name extends MapSceneEvent>(name: Name, event: MapSceneEvents[Name]): void {
    for (const handler of [...(this.#handlers.get(name) ?? [])]) (handler as MapSceneHandler<Name>)(event);
  }
}

async function plainRequest(path: string, options?: RequestInit): Promise<unknown> {
  const answer = await fetch(path, options);
  if (!answer.ok) throw new Error('Картата не отговаря');
  return answer.json();
}
