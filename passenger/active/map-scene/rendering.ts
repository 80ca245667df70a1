import {validPosition} from '../../../shared/ground.ts';
import {mapDisplayPreferenceKey, readMapDisplayMode, writeMapDisplayMode} from '../appearance/device-display-mode.ts';
import {cityOverviewEnabled} from '../appearance/scene-detail.ts';
import {MOBILITY_MAX_PITCH, passengerPitch} from '../camera/camera.ts';
import {constrainedDriverMap, mobilityRasterBudget, qualityPixelRatio, type RasterBudget} from '../cost/performance.ts';
import {hasCanonicalRegionalGeometry} from '../map-data/regional-geometry.ts';
import {chooseQuality} from '../route/geometry.ts';
import {applyOperationalMapAppearance} from '../style/flat-map-legibility.ts';
import type {DisplayMode, MapMode, QualityPreference, QualityTier, RendererMap} from '../types.ts';
import {deviceHints, deviceStorage} from './device.ts';
import type {MapScene} from './map-scene.ts';
import {reduced} from './motion.ts';

const QUALITY_KEY = 'kx_active_quality';
const TIERS: readonly unknown[] = ['low', 'medium', 'high', 'ultra'] satisfies QualityTier[];
const isTier = (value: unknown): value is QualityTier => TIERS.includes(value);

const RESTORE_MS = 1600; // calm before the canvas gets its full density back
const PITCH_MS = 500;
const SWITCH_MS = 500;

const NATIVE_VOLUMES = ['buildings-3d', 'buildings-overview-3d', 'buildings-3d-startup'];

/** How well and in which mode the map is drawn, and the change from one to the other. */
export class MapRendering {
  readonly #scene: MapScene;
  readonly displayPreferenceKey: string;
  /** A driver's map on a device that should not carry the close city. */
  readonly leanDriverMap: boolean;
  readonly rasterBudget: RasterBudget;
  qualityPreference: QualityPreference;
  quality: QualityTier;
  displayMode: DisplayMode;
  /** Canvas pixels per logical pixel, as last handed to the renderer. */
  appliedPixelRatio = 0;

  /** The renderer map that has the display mode; a new one counts as a change. */
  #modeMap: RendererMap | null = null;
  #pitchLock: {map: RendererMap; finish: (event?: object) => void} | null = null;
  #switches = 0;
  /** The switch whose camera still moves; until then the close city waits. */
  #moving = 0;
  /** The camera still looks as the mode before wanted it; whichever switch comes first turns it. */
  #turnOwed = false;
  #revision = 0;
  #restoreTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(scene: MapScene) {
    this.#scene = scene;
    const {options, passenger, driver, mode} = scene;
    this.displayPreferenceKey = mapDisplayPreferenceKey({...options, mode});
    this.displayMode = readMapDisplayMode(deviceStorage(), this.displayPreferenceKey, options.displayMode);
    const locked = passenger && options.qualityLocked !== false;
    this.qualityPreference = locked ? 'ultra' : known(options.qualityPreference ?? storedQuality());
    this.leanDriverMap = driver && constrainedDriverMap(deviceHints());
    this.quality = this.resolveQuality(this.qualityPreference);
    this.rasterBudget = mobilityRasterBudget({
      ...deviceHints(),
      nativeRatio: qualityPixelRatio(this.quality, devicePixelRatio),
    });
  }

  // ── What the present tier and mode allow ───────────────────────────────────────────────────────────────────────

  resolveQuality(preference: QualityPreference): QualityTier {
    if (isTier(preference)) return this.spatialQuality(preference);
    if (this.leanDriverMap) return 'low';
    const device = deviceHints();
    const automatic = chooseQuality({...device, reducedMotion: reduced()});
    const unknown = this.#scene.options.conservativeUnknownHardware && !(device.memory && device.cores);
    return this.spatialQuality(unknown && automatic === 'high' ? 'medium' : automatic);
  }

  spatialQuality(quality: QualityTier): QualityTier {
    const lifted =
      this.#scene.options.spatialQualityFloor === 'high' &&
      this.displayMode === '3d' &&
      this.qualityPreference === 'auto';
    return lifted && (quality === 'low' || quality === 'medium') ? 'high' : quality;
  }

  /** The driver chose a rich map for a weak device. */
  explicitDriverDetail(): boolean {
    return this.qualityPreference === 'high' || this.qualityPreference === 'ultra';
  }

  highQuality(): boolean {
    return this.displayMode !== '2d' && (this.quality === 'high' || this.quality === 'ultra');
  }

  /** The renderer's own volumes and tilt. */
  nativeSpatialEnabled(): boolean {
    return this.displayMode === '3d' && (this.quality !== 'low' || this.#scene.options.native3dOnLow === true);
  }

  canRenderCloseCity(): boolean {
    return this.displayMode === '3d' && this.highQuality() && this.#moving === 0;
  }

  /** The whole city is drawn in 3D from afar. */
  cityOverview(): boolean {
    const {config} = this.#scene;
    return config !== null && cityOverviewEnabled(config) && hasCanonicalRegionalGeometry(config);
  }

  displayPitch(mode: MapMode = this.#scene.mode): number {
    const low = this.quality === 'low';
    const riding = mode === 'navigation' || mode === 'approach';
    if (!this.nativeSpatialEnabled() || mode === 'top') return 0;
    if (mode === 'explore' && this.cityOverview()) return low ? 45 : 55;
    if (low) return riding ? 36 : 32;
    if (mode === 'explore') return 38;
    if (mode === 'dispatch') return 36;
    if (this.#scene.passenger) return passengerPitch(this.quality, mode, this.displayMode);
    return mode === 'navigation' ? 64 : 60;
  }

  /** The ride to come will show its car in 3D. */
  rideCarExpected(): boolean {
    let choice: string | null = null;
    try {
      choice = deviceStorage()?.getItem(this.displayPreferenceKey) ?? null;
    } catch {
      // No choice then.
    }
    return choice !== '2d' && (this.quality === 'high' || this.quality === 'ultra');
  }

  regionalExplorePitchScale(): number {
    if (this.#scene.mode !== 'explore') return 1;
    return this.quality === 'low' ? 0.74 : 0.9;
  }

  // ── Changes ────────────────────────────────────────────────────────────────────────────────────────────────────

  setQuality(preference: QualityPreference): void {
    const {destroyed, passenger, options, frames, model} = this.#scene;
    if (destroyed || (passenger && options.qualityLocked !== false)) return;
    const next = known(preference);
    if (next !== this.qualityPreference) model.kept = false;
    this.qualityPreference = next;
    try {
      deviceStorage()?.setItem(QUALITY_KEY, next);
    } catch {
      // The choice then lasts as long as the page.
    }
    this.quality = this.resolveQuality(next);
    frames.window.reset();
    void this.applyQuality();
  }

  /**
   * `chunked` turns the camera first and rebuilds the layers in slices once it has arrived; `deferCamera` leaves the
   * camera to the caller.
   */
  setDisplayMode(
    mode: DisplayMode,
    {deferCamera = false, persist = true, chunked = false} = {},
  ): Promise<void> | undefined {
    const scene = this.#scene;
    if (scene.destroyed || (mode !== '2d' && mode !== '3d')) return undefined;
    scene.photos.noteDisplayMode(mode, persist);
    const {map} = scene;
    const changed = mode !== this.displayMode || map !== this.#modeMap;
    this.displayMode = mode;
    this.#modeMap = map;
    if (this.qualityPreference === 'auto' && scene.options.spatialQualityFloor === 'high') {
      this.quality = this.resolveQuality(this.qualityPreference);
    }
    if (persist) writeMapDisplayMode(deviceStorage(), this.displayPreferenceKey, mode);
    scene.frames.window.reset();
    scene.options.onDisplayMode(scene.getDisplayMode(), scene.flatMap ? {fallback: true} : {});
    if (scene.flatMap) {
      if (mode === '3d') scene.retry();
      return undefined;
    }
    if (scene.destroyed || scene.map !== map || this.displayMode !== mode) return undefined; // the report changed it

    const isSeen = () => scene.loaded && scene.isVisible();
    if (changed && map) this.#limitPitch(map, mode, {seen: isSeen(), turns: !deferCamera});
    this.#turnOwed = !deferCamera && (changed || this.#turnOwed);
    const move = () => {
      if (!this.#turnOwed) return;
      this.#turnOwed = false;
      if (!map) {
        scene.camera.turnKeptView();
        return;
      }
      if (isSeen()) this.#moveCamera(map);
      else map.jumpTo({pitch: this.displayPitch(), ...(mode === '2d' && {bearing: 0})});
    };
    if (chunked && scene.loaded && map) {
      this.#switchInSlices(map, move);
      return undefined;
    }
    if (this.#switches) this.#switches++; // retires a rebuild that still waits for its camera
    this.#moving = 0;
    move();
    return this.applyQuality({preserveView: true});
  }

  #switchInSlices(map: RendererMap, move: () => void): void {
    const scene = this.#scene;
    const mine = ++this.#switches;
    const isCurrent = () => !scene.destroyed && scene.map === map && mine === this.#switches;
    this.#moving = mine;
    requestAnimationFrame(() => {
      if (!isCurrent()) return;
      move();
      scene.camera.afterCameraSettles(map, () => {
        if (this.#moving === mine) this.#moving = 0;
        if (isCurrent()) void this.applyQuality({preserveView: true, chunked: true});
      });
    });
  }

  #moveCamera(map: RendererMap): void {
    const {camera, car} = this.#scene;
    const {duration, easing} = camera.cameraTransition('projection', SWITCH_MS);
    const followed = camera.follow && car.pose ? this.#scene.cameraOptions() : null;
    camera.own(duration);
    const timing = {duration, ...(easing && {easing})};
    if (followed) map.easeTo({...followed, ...timing});
    else camera.turn({pitch: this.displayPitch(), ...(this.displayMode === '2d' && {bearing: 0}), ...timing});
  }

  /** A limit of 0 would flatten the camera in one jump, so an animated way to 2D gets it at its end. */
  #limitPitch(map: RendererMap, mode: DisplayMode, {seen, turns}: {seen: boolean; turns: boolean}): void {
    this.clearDisplayPitchLock();
    if (seen && turns) this.#scene.camera.halt();
    else if (seen) map.stop(); // its caller sends the camera on, perhaps to the same place
    if (mode === '3d' || !seen || reduced() || map.getPitch() <= 0) {
      map.setMaxPitch(mode === '2d' ? 0 : MOBILITY_MAX_PITCH);
      return;
    }
    const finish = (event: object = {}) => {
      if (this.#pitchLock?.finish !== finish) return;
      if ('passengerFollowFrame' in event && map.getPitch() > 0) return; // it lies down while it rides with the car
      map.off('moveend', finish);
      this.#pitchLock = null;
      if (!this.#scene.destroyed && this.#scene.map === map && this.displayMode === '2d') map.setMaxPitch(0);
    };
    this.#pitchLock = {map, finish};
    map.on('moveend', finish);
  }

  /** The camera is on its way to the flat view. */
  get liesDown(): boolean {
    return this.#pitchLock !== null;
  }

  clearDisplayPitchLock(): void {
    this.#pitchLock?.map.off('moveend', this.#pitchLock.finish);
    this.#pitchLock = null;
  }

  /** The map goes: nothing that waits for its camera may go on. */
  leaveMap(): void {
    this.clearDisplayPitchLock();
    if (this.#switches) this.#switches++;
    this.#moving = 0;
    if (this.#turnOwed) this.#scene.camera.turnKeptView();
    this.#turnOwed = false;
  }

  // ── Applying tier and mode to the map ──────────────────────────────────────────────────────────────────────────

  async applyQuality({preserveView = false, chunked = false} = {}): Promise<void> {
    const scene = this.#scene;
    const {map} = scene;
    if (!map || !scene.loaded) return;
    const mine = ++this.#revision;
    const isCurrent = () =>
      !scene.destroyed && scene.loaded && scene.map === map && (!chunked || mine === this.#revision);
    const nextSlice = async () => {
      await yieldFrame();
      return isCurrent();
    };
    try {
      this.#applyNative(map);
      scene.options.onQuality(this.quality);
      if (!isCurrent()) return;
      scene.frames.startTier(this.quality);
      if (chunked && !(await nextSlice())) return;

      const geometry = this.displayMode === '2d' ? 'low' : this.quality;
      scene.layers.buildingOverrides?.setQuality?.(
        this.nativeSpatialEnabled() && geometry === 'low' ? 'medium' : geometry,
      );
      if (chunked && !(await nextSlice())) return;

      if (scene.passenger) scene.look.resync();
      else this.#applyOperational(map);
      if (chunked && !(await nextSlice())) return;

      this.setPixelRatio(this.rasterBudget.syncNative(qualityPixelRatio(this.quality, devicePixelRatio)));
      if (!(await scene.model.admit())) return;
      if (!isCurrent()) return;
      if (!preserveView && !(scene.camera.follow && scene.car.pose)) {
        map.easeTo({pitch: this.displayPitch(), duration: reduced() ? 0 : PITCH_MS});
      }
      scene.renderPose();
    } catch (failure) {
      if (isCurrent()) console.warn('Map quality:', failure);
    }
  }

  #applyNative(map: RendererMap): void {
    const {layers, content, route, passenger} = this.#scene;
    if (!layers.passengerCars && content.fleet?.length) {
      layers.ensurePassengerCityCars()?.setFleet(content.fleet.filter(validPosition));
    }
    layers.fadeFleetIcons();
    if (this.leanDriverMap && this.explicitDriverDetail()) layers.addPassengerDetailLayers();

    const show = (id: string, visible: boolean) => {
      if (map.getLayer(id)) map.setLayoutProperty(id, 'visibility', visible ? 'visible' : 'none');
    };
    for (const id of NATIVE_VOLUMES) show(id, this.nativeSpatialEnabled());
    if (passenger)
      show('city-atmosphere', this.displayMode !== '2d' && (!this.leanDriverMap || this.explicitDriverDetail()));
    if (map.getLayer('journey-route-glow')) {
      const glow = passenger ? 0.12 : 0.24;
      map.setPaintProperty('journey-route-glow', 'line-opacity', this.highQuality() ? glow : 0);
    }
    route.applyRouteMaterial();
  }

  #applyOperational(map: RendererMap): void {
    const {look, layers, route} = this.#scene;
    const flat = this.displayMode === '2d';
    applyOperationalMapAppearance(map, {flat, themeWeight: look.theme === 'light' ? 1 : 0});
    layers.setCloseCityQuality(flat ? 'low' : this.quality);
    if (layers.bridgeRoads) route.invalidateRouteGeometry();
    layers.buildingShadows?.setEnabled?.(this.highQuality());
  }

  // ── Density of the canvas ──────────────────────────────────────────────────────────────────────────────────────

  /** Resizing the canvas is costly, so an equal ratio does nothing. */
  setPixelRatio(ratio: number): void {
    const {map} = this.#scene;
    if (!map || ratio === this.appliedPixelRatio) return;
    map.setPixelRatio(ratio);
    this.appliedPixelRatio = ratio;
  }

  scheduleRasterRestore(): void {
    if (this.#restoreTimer !== undefined || this.rasterBudget.ratio() >= this.rasterBudget.ceiling()) return;
    const scene = this.#scene;
    const {map} = scene;
    this.#restoreTimer = setTimeout(() => {
      this.#restoreTimer = undefined;
      if (scene.destroyed || !scene.loaded || !map || scene.map !== map || !scene.isVisible()) return;
      if (scene.gestures.mapGestureActive || (scene.camera.follow && scene.car.animation) || map.isMoving()) return;
      const ratio = this.rasterBudget.restore();
      if (ratio === this.appliedPixelRatio) return;
      this.setPixelRatio(ratio);
      scene.element?.setAttribute('data-render-pixel-ratio', String(ratio));
    }, RESTORE_MS);
  }

  cancelRasterRestore(): void {
    clearTimeout(this.#restoreTimer);
    this.#restoreTimer = undefined;
  }
}

/** Whatever is not a tier is the automatic choice. */
function known(preference: unknown): QualityPreference {
  return isTier(preference) ? preference : 'auto';
}

function storedQuality(): string | null {
  try {
    return deviceStorage()?.getItem(QUALITY_KEY) ?? null;
  } catch {
    return null;
  }
}

/** A painted frame and a little air after it, or 50 ms where no frame comes. */
function yieldFrame(): Promise<void> {
  return new Promise(resolve => {
    const timer = setTimeout(resolve, 50);
    requestAnimationFrame(() => {
      clearTimeout(timer);
      setTimeout(resolve, 0);
    });
  });
}
