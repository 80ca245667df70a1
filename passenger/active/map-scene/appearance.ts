import {type DaylightClock, daylightClock} from '../appearance/daylight-clock.ts';
import {PASSENGER_DAYLIGHT_VISIBILITY_MAX, plovdivDaylightVisibilityWeight} from '../appearance/daylight-weight.ts';
import {
  type DetailTransition,
  PASSENGER_CITY_DETAIL_PREP_ZOOM,
  passengerDetailTransition,
} from '../appearance/scene-detail.ts';
import {applyPassengerExplorationCartography} from '../style/exploration-cartography.ts';
import {applyOperationalMapAppearance} from '../style/flat-map-legibility.ts';
import type {RendererMap, Theme} from '../types.ts';
import {localeText} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {reduced} from './motion.ts';
import {OldPicture} from './old-picture.ts';

const DAYLIGHT = {checked: 60_000, blend: 2400}; // ms

/**
 * Keeps a passenger map's look in step with theme, daylight and view. It runs on every drawn frame, so everything that
 * it writes is remembered: a still map must find nothing to do and become idle.
 */
export class SceneAppearance {
  readonly #scene: MapScene;
  theme: Theme;
  /** 0 dark or 1 light, as every layer gets it. Daylight never enters it. */
  sceneMaterialWeight = 0;
  /** Of the renderer's map; a new one starts unprepared. */
  cityDetailBlend: DetailTransition = closeCityClock();
  /** Rises with every change of the renderer's style. */
  styleRevision = 0;
  assistanceRouteActive = false;

  readonly #oldPicture = new OldPicture();
  readonly #daylight: DaylightClock;
  #nextDaylight = 0;
  #daylightTimer: ReturnType<typeof setTimeout> | undefined;
  #routeTheme = Number.NaN;
  #detailKey = '';
  #leanKey = '';

  constructor(scene: MapScene) {
    this.#scene = scene;
    this.theme = asTheme(scene.options.theme ?? document.documentElement.dataset['theme'] ?? 'dark');
    if (scene.passenger) this.sceneMaterialWeight = weightOf(this.theme);
    this.#daylight = daylightClock(plovdivDaylightVisibilityWeight(), DAYLIGHT.blend);
    this.updateSceneAppearance();
  }

  /** Keeps the lamps in step with the sun; answers the weight of the theme. */
  updateSceneAppearance(now = performance.now()): number {
    const scene = this.#scene;
    if (!scene.passenger) return 0;
    if (now >= this.#nextDaylight) {
      this.#daylight.set(plovdivDaylightVisibilityWeight(), now, reduced() || !scene.loaded);
      this.#nextDaylight = now + DAYLIGHT.checked;
    }
    this.#daylight.update(now);
    if (this.#daylightTimer === undefined && scene.loaded && scene.isVisible()) {
      this.#daylightTimer = setTimeout(() => {
        this.#daylightTimer = undefined;
        if (scene.destroyed || !scene.isVisible()) return;
        this.#nextDaylight = 0;
        this.updateSceneAppearance();
        scene.map?.triggerRepaint();
      }, DAYLIGHT.checked);
    }
    return this.sceneMaterialWeight;
  }

  /** Photographs are dark in either theme: only the night's route stands out from them. */
  get routeThemeWeight(): number {
    return this.#scene.photos.satelliteActive ? 0 : this.sceneMaterialWeight;
  }

  /** The light theme counts as full day; in the dark one the lamps follow the sun. */
  passengerLampDaylight(): number {
    return Math.max(this.sceneMaterialWeight, this.#daylight.weight / PASSENGER_DAYLIGHT_VISIBILITY_MAX);
  }

  setTheme(theme: unknown): void {
    const scene = this.#scene;
    if (scene.destroyed) return;
    this.theme = asTheme(theme);
    if (!scene.passenger) {
      if (scene.map && scene.loaded) {
        const flat = scene.displayMode === '2d';
        applyOperationalMapAppearance(scene.map, {flat, themeWeight: this.theme === 'light' ? 1 : 0});
      }
      return;
    }
    if (scene.flatMap) scene.route.updateFlatPassengerRoute();
    const weight = weightOf(this.theme);
    const changes = weight !== this.sceneMaterialWeight;
    if (changes && scene.map && scene.loaded && scene.isVisible()) this.#oldPicture.lay(scene.map);
    this.sceneMaterialWeight = weight;
    if (!scene.loaded) return;
    this.syncPassengerDetail();
    scene.map?.triggerRepaint();
  }

  // ── On every frame ─────────────────────────────────────────────────────────────────────────────────────────────

  syncPassengerDetail(now = performance.now()): void {
    const {map, loaded, passenger, rendering, route} = this.#scene;
    if (!passenger || !loaded || !map) return;
    this.updateSceneAppearance(now);
    if (this.routeThemeWeight !== this.#routeTheme) {
      this.#routeTheme = this.routeThemeWeight;
      route.applyRouteMaterial({themeOnly: true});
    }
    if (rendering.leanDriverMap && !rendering.explicitDriverDetail()) this.#syncLean(map, now);
    else this.#syncCity(map, now);
  }

  /** Applies everything again, as after a change of tier or mode. */
  resync(): void {
    this.#detailKey = '';
    this.#leanKey = '';
    this.syncPassengerDetail();
  }

  /** The next frame hands the layers their tiers again. */
  forgetDetail(): void {
    this.#detailKey = '';
  }

  #syncCity(map: RendererMap, now: number): void {
    const scene = this.#scene;
    const {layers, rendering, camera, options, driver} = scene;
    const zoom = map.getZoom();
    const spatial = scene.canRenderCloseCity();
    const prepare = spatial && zoom >= PASSENGER_CITY_DETAIL_PREP_ZOOM;
    if (prepare) {
      if (layers.passengerDetailMap === map) layers.addPassengerEnvironment();
      else if (scene.geography.geographyAvailable) layers.addPassengerDetailLayers();
    }
    const ready = prepare && !this.cityDetailBlend.prepared && this.#isCloseCityReady();
    const weight = this.cityDetailBlend.update(zoom, spatial ? '3d' : '2d', ready, now);
    const detailed = spatial && (prepare || weight > 0);

    applyPassengerExplorationCartography(map, {
      displayMode: scene.displayMode,
      zoom,
      follow: camera.follow && !driver,
      themeWeight: this.sceneMaterialWeight,
      booking: options.bookingMap === true,
      operationalDriver: driver,
      spatialEnabled: rendering.nativeSpatialEnabled(),
      styleRevision: this.styleRevision,
      satellite: scene.photos.satelliteActive,
    });
    layers.buildingShadows?.setDetailWeight?.(weight, now);
    if (scene.development) this.#writeDevelopment(detailed, weight);
    this.#keepMoving(map, this.cityDetailBlend.moving);

    const key = `${detailed}/${scene.displayMode}/${scene.quality}`;
    if (key === this.#detailKey) return;
    this.#detailKey = key;
    layers.setCloseCityQuality(detailed ? scene.quality : 'low');
    layers.buildingShadows?.setEnabled?.(detailed);
    if (layers.bridgeRoads) scene.route.invalidateRouteGeometry();
  }

  /** At night the renderer's own volumes carry calibrated light already, so the close city need not wait. */
  #isCloseCityReady(): boolean {
    const {geography, layers} = this.#scene;
    if (this.theme === 'dark' && geography.geographyAvailable) return true;
    const {buildingMaterials, buildingShadows, worldMaterials} = layers;
    // Nobody waits for a part that is not drawn or could not be made.
    return (
      layers.passengerDetailMap !== null &&
      [buildingMaterials, buildingShadows, worldMaterials].every(part => !part || part.isPrepared?.())
    );
  }

  /** A weak driver's device draws the renderer's own city alone. */
  #syncLean(map: RendererMap, now: number): void {
    const {layers, rendering, displayMode, route, development, element} = this.#scene;
    const zoom = map.getZoom();
    const spatialEnabled = rendering.nativeSpatialEnabled();
    const bands = [zoom < 13.5, zoom >= 14, zoom >= 15.2, zoom < 17.2];
    const key = [displayMode, spatialEnabled, ...bands, this.sceneMaterialWeight].join('/');
    if (key !== this.#leanKey) {
      this.#leanKey = key;
      applyPassengerExplorationCartography(map, {
        displayMode,
        zoom,
        follow: false,
        themeWeight: this.sceneMaterialWeight,
        spatialEnabled,
        operationalDriver: true,
      });
      this.cityDetailBlend.update(zoom, '2d', false, now);
      this.#detailKey = '';
      layers.setCloseCityQuality('low');
      layers.buildingShadows?.setDetailWeight?.(0, now);
      layers.buildingShadows?.setEnabled?.(false);
      if (layers.bridgeRoads) route.invalidateRouteGeometry();
      if (development && element) element.dataset['cityDetail'] = displayMode === '2d' ? 'flat' : 'native-overview';
    }
    this.#keepMoving(map, false);
  }

  /** Only a clock that runs asks for another frame; in the light theme no lamp follows the sun. */
  #keepMoving(map: RendererMap, detailMoving: boolean): void {
    const moving = detailMoving || (this.#daylight.moving && this.theme === 'dark');
    if (moving && this.#scene.isVisible()) map.triggerRepaint();
  }

  #writeDevelopment(detailed: boolean, weight: number): void {
    const {element, displayMode, layers, resourceBudget, resourceProfile} = this.#scene;
    if (!element) return;
    const native = displayMode === '2d' ? 'flat' : 'native-overview';
    const close = weight === 1 ? 'street' : 'transition';
    const memory = resourceBudget.stats();
    const four = (value: number) => value.toFixed(4);
    write(element, {
      cityDetail: detailed ? close : native,
      cityDetailWeight: four(weight),
      cityBuildingWeight: four(weight),
      cityShadowWeight: four(weight),
      cityGroundWeight: four(layers.worldMaterials ? weight : 0),
      cityDetailTarget: four(this.cityDetailBlend.target),
      cityDetailReady: String(this.cityDetailBlend.prepared),
      cityDetailPrepared: String(this.cityDetailBlend.prepared),
      sceneTheme: this.theme,
      sceneThemeWeight: four(this.sceneMaterialWeight),
      sceneAppearanceWeight: four(this.sceneMaterialWeight),
      sceneDaylightWeight: four(this.#daylight.weight),
      coldCacheLimitBytes: String(memory.coldLimitBytes),
      coldCacheCommittedBytes: String(memory.committedColdBytes),
      coldCacheEstimatedBytes: String(memory.retainedColdEstimatedBytes),
      protectedResourceEstimatedBytes: String(memory.protectedEstimatedBytes),
      coldCacheEvictions: String(memory.evictions),
      resourceBudgetProfile: resourceProfile.profile,
    });
  }

  // ── Other changes ──────────────────────────────────────────────────────────────────────────────────────────────

  applyLocale(): void {
    const {destroyed, map, content} = this.#scene;
    if (destroyed) return;
    map?.getCanvas().setAttribute('aria-label', localeText('Карта на Пловдив'));
    content.translate();
  }

  /** Another route is shown in the journey's place. */
  setAssistanceRouteActive(active: boolean): void {
    this.assistanceRouteActive = active;
    this.#scene.route.setHidden(active);
    this.#scene.map?.triggerRepaint();
  }

  /** The renderer has a new map. */
  enterMap(): void {
    this.cityDetailBlend = closeCityClock();
    this.#routeTheme = Number.NaN;
    this.#detailKey = '';
    this.#leanKey = '';
  }

  suspend(): void {
    clearTimeout(this.#daylightTimer);
    this.#daylightTimer = undefined;
    this.#nextDaylight = 0; // the phone may sleep into the night, and its clock for frames with it
  }
}

const closeCityClock = () => passengerDetailTransition({trackZoomOut: true});
const weightOf = (theme: Theme) => (theme === 'light' ? 1 : 0);
const asTheme = (theme: unknown): Theme => (theme === 'light' ? 'light' : 'dark');

function write(element: HTMLElement, values: Record<string, string>): void {
  for (const [name, value] of Object.entries(values)) {
    if (element.dataset[name] !== value) element.dataset[name] = value;
  }
}
