import {growingPauses} from '../../../shared/connection.ts';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import {PASSENGER_FIELD_OF_VIEW} from '../camera/camera.ts';
import {passengerFleetIconOpacity} from '../city-cars/fleet-icon-opacity.ts';
import {layerAbove} from '../layer/renderer-reports.ts';
import {type FollowedRoads, journeyRouteLayers, passengerRoadReadabilityLayer} from '../style/style.ts';
import type {QualityTier, RendererMap, SceneLayer, SceneSurface} from '../types.ts';
import type {CityCarsLayer, CloseCity, RoadStructureSurface, RouteMotionLayer} from './city-parts.ts';
import {hasGraphics} from './gpu.ts';
import {loadOnce} from './load-once.ts';
import {empty, line} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {drawsNow} from './renderer-map.ts';
import {statistics} from './statistics.ts';

const BRIDGES = '/shared/maps/plovdiv-grade-separated.geojson';
const LOAD_AGAIN_MS = 20_000; // at first

/**
 * The layers and surfaces that the scene puts over the style. Each group is added once to a renderer map, and everything
 * that a part wants to know is asked of the scene at the moment it matters.
 */
export class SceneLayers {
  readonly #scene: MapScene;
  routeMotion: RouteMotionLayer | null = null;
  passengerCars: CityCarsLayer | null = null;
  worldMaterials: SceneLayer | null = null;
  buildingMaterials: SceneLayer | null = null;
  buildingOverrides: SceneSurface | null = null;
  buildingShadows: SceneSurface | null = null;
  bridgeRoads: RoadStructureSurface | null = null;
  canopy: SceneSurface | null = null;
  environment: SceneSurface | null = null;
  /** The map that has the close city. */
  passengerDetailMap: RendererMap | null = null;
  #passengerEnvironmentMap: RendererMap | null = null;
  #passengerCarMap: RendererMap | null = null;

  #city: CloseCity | null = null;
  #cityLoading = false;
  readonly #pause = growingPauses(LOAD_AGAIN_MS);
  /** While the route lies under the names: the layer that it belongs below, or none. */
  #overRoute: string | null = null;
  /** What was asked of the close city while it was not there; a plain frame asks again by itself. */
  #owed: {early?: boolean; cars?: boolean} = {};

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  // What parts ask of the scene.
  readonly #getThemeWeight = () => this.#scene.look.sceneMaterialWeight;
  readonly #getDetailWeight = () => this.#scene.look.cityDetailBlend.weight;
  /** A covered map draws no frame but for somebody who wants its picture, and that one is whole. */
  readonly #isVisible = () => this.#scene.isVisible() || drawsNow(this.#scene.map);
  readonly #isInteracting = () => this.#scene.gestures.mapGestureActive;

  /** Once for each renderer map, as soon as its style is there. */
  addLayers(map: RendererMap): void {
    const scene = this.#scene;
    const {parts, passenger, rendering, look, content, car} = scene;
    look.enterMap();
    this.#passengerCarMap = passenger && !scene.driver ? map : null;
    if (passenger) {
      this.buildingOverrides = made(() => parts.buildingOverrides?.(map, scene.request, this.#isVisible));
      if (scene.development && scene.element) {
        scene.element.dataset['buildingSource'] = scene.config?.building_tiles_url
          ? 'regional-vector-tiles'
          : 'provider';
      }
    }

    const exact = passenger && {maxzoom: 20, tolerance: 0};
    for (const id of ['journey-route', 'journey-completed']) {
      map.addSource(id, {type: 'geojson', data: line([]), ...exact});
    }
    map.addSource('journey-trace', {type: 'geojson', data: empty(), ...exact});
    const volumes = below(map, 'buildings-3d');
    for (const layer of journeyRouteLayers(scene.options.appearance)) map.addLayer(layer, volumes);

    if (passenger) {
      if (!rendering.leanDriverMap) this.#addScreenAtmosphere(map);
      this.routeMotion = addMade(map, () =>
        parts.routeMotion?.({
          getThemeWeight: () => look.routeThemeWeight,
          getDeckWeight: () => this.bridgeRoads?.motionWeight() ?? 0,
          highQuality: () => scene.highQuality(),
          isVisible: () => this.#isVisible() && !look.assistanceRouteActive,
          onFailure: failure =>
            console.warn(
              'Passenger route animation fallback:',
              failure instanceof Error ? failure.message : String(failure),
            ),
        }),
      );
    }
    car.addTo(map);
    content.addTo(map);
  }

  /** A flat map writes its streets' names on the route; a tilted one draws the route over the whole city. */
  layRouteUnderNames(under: boolean): void {
    const {map} = this.#scene;
    const id = this.routeMotion?.id;
    if (!map || !id || under === (this.#overRoute !== null)) return;
    const order = map.getLayersOrder();
    const first = order.find(other => map.getLayer(other)?.type === 'symbol');
    if (!first) return;
    const next = this.#overRoute ?? '';
    this.#overRoute = under ? (order[order.indexOf(id) + 1] ?? '') : null;
    map.moveLayer(id, under ? first : below(map, next));
  }

  #addScreenAtmosphere(map: RendererMap, before?: string): void {
    const scene = this.#scene;
    const atmosphere = () =>
      scene.parts.atmosphere?.({
        rendererPass: true,
        getThemeWeight: this.#getThemeWeight,
        screenGrade: () => scene.displayMode === '3d' && this.#isVisible(),
        vignette: () => scene.highQuality() && !scene.driver,
        fieldOfView: PASSENGER_FIELD_OF_VIEW,
      });
    addMade(map, atmosphere, before);
  }

  // ── The close city ─────────────────────────────────────────────────────────────────────────────────────────────

  /** Its parts, or null while their module is not there; what is asked for meanwhile follows once it is. */
  #closeCity(): CloseCity | null {
    if (!this.#city && !this.#cityLoading) this.loadCloseCity();
    return this.#city;
  }

  loadCloseCity(): void {
    const {loadCloseCity} = this.#scene.parts;
    if (!loadCloseCity) {
      this.#city = {};
      return;
    }
    this.#cityLoading = true;
    loadOnce(loadCloseCity).then(
      city => {
        this.#city = city;
        this.askAgain();
      },
      failure => {
        console.warn('Close city:', failure);
        void this.#pause().then(() => {
          this.#cityLoading = false;
          this.askAgain();
        });
      },
    );
  }

  /** Whoever still wants the close city gets it now, or has it fetched. */
  askAgain(): void {
    const scene = this.#scene;
    const {early = false, cars = false} = this.#owed;
    this.#owed = {};
    if (scene.destroyed) return;
    if (early) this.addPassengerDetailLayers({early});
    if (cars && scene.content.fleet?.length) scene.setFleet(scene.content.fleet);
    if (cars) scene.renderPose();
    scene.map?.triggerRepaint();
  }

  /**
   * The close city is costly: it comes once a close 3D view of a painted city stands still. `early` lets the ride's map
   * have it before its camera arrives.
   */
  addPassengerDetailLayers({early = false} = {}): void {
    const scene = this.#scene;
    const {map} = scene;
    if (!map || !scene.loaded || this.passengerDetailMap === map) return;
    if (!scene.geography.geographyAvailable || scene.gestures.mapGestureActive || !scene.isVisible()) return;
    if (!early && !(scene.canRenderCloseCity() && map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM)) return;
    const city = this.#closeCity();
    if (!city) {
      if (early) this.#owed.early = true;
      return;
    }
    if (!hasGraphics(map)) return; // the map that follows gets them

    this.passengerDetailMap = map;
    scene.look.forgetDetail();
    if (!early) this.addPassengerEnvironment();
    if (scene.passenger) this.#addPassengerCity(map, city);
  }

  #addPassengerCity(map: RendererMap, city: CloseCity): void {
    const scene = this.#scene;
    const {driver, rendering, quality, resourceBudget, resourceProfile, config, regional} = scene;
    const shared = {
      getThemeWeight: this.#getThemeWeight,
      getDetailWeight: this.#getDetailWeight,
      isInteracting: this.#isInteracting,
      resourceBudget,
    };
    const isVisible = this.#isVisible;
    const onStats = (write: keyof typeof statistics) => this.#stats(map, write);

    this.buildingShadows = made(() =>
      city.buildingShadows?.(map, isVisible, onStats('shadows'), {...shared, resourceProfile}),
    );
    const ground = below(map, 'building-shadows', 'building-flat');
    this.worldMaterials = addMade(
      map,
      () =>
        city.surfaceCoat?.({
          ...shared,
          quality,
          isVisible,
          onStats: onStats('surfaceCoat'),
          roadRelief: !driver,
          deferPreparation: !driver,
          regionalCoverage: regional.coverage,
          nativeStreets: driver && regional.coverage !== null,
        }),
      driver && regional.coverage ? below(map, 'roads-provider') : ground,
    );
    this.#addReadabilityEdge(map, ground);
    this.buildingMaterials = addMade(
      map,
      () =>
        city.buildingMaterials?.({
          ...shared,
          quality,
          isVisible,
          resourceProfile,
          onStats: onStats('buildings'),
          smoothStreaming: true,
          passengerDaylight: !driver,
          surfaceDepth: driver,
          ownsNativeOpacity: regional.coverage === null,
        }),
      // Right on the volumes: names belong over the coat, which would cut them off.
      layerAbove(map, 'buildings-3d', 'override-buildings-3d'),
    );
    if (rendering.leanDriverMap) this.#addScreenAtmosphere(map, below(map, 'passenger-route-motion'));

    this.bridgeRoads = made(() =>
      city.roadStructures?.(map, scene.request, config?.road_structures_url || BRIDGES, {
        quality: scene.displayMode === '2d' ? 'low' : quality,
        isVisible,
        isRouteVisible: () => !scene.look.assistanceRouteActive,
        getDetailWeight: this.#getDetailWeight,
        getThemeWeight: this.#getThemeWeight,
        onStats: onStats('bridges'),
        onRouteMaskChange: () => {
          if (scene.map === map) scene.route.invalidateRouteGeometry();
        },
      }),
    );
  }

  /** Streets keep an edge where the coat lies over them. */
  #addReadabilityEdge(map: RendererMap, before: string | undefined): void {
    const roads = map.getLayer('roads');
    if (!roads || !this.worldMaterials) return;
    const {source, sourceLayer} = roads;
    const lineWidth = map.getPaintProperty('roads', 'line-width') as FollowedRoads['lineWidth'];
    map.addLayer(
      passengerRoadReadabilityLayer({source, sourceLayer, filter: map.getFilter('roads') ?? undefined, lineWidth}),
      before,
    );
  }

  /** Trees and mapped grounds: data for sources that the style has. */
  addPassengerEnvironment(): void {
    const scene = this.#scene;
    const {map, quality, config, request} = scene;
    if (!map || this.#passengerEnvironmentMap === map || scene.gestures.mapGestureActive) return;
    const city = this.#closeCity();
    if (!city) return;
    this.#passengerEnvironmentMap = map;
    if (!scene.passenger) return;
    const shared = {quality, isVisible: this.#isVisible, renderer: null, furnitureLayers: []};
    const {canopy_url: canopy, environment_url: environment} = config ?? {};
    if (canopy) {
      this.canopy = made(() =>
        city.environment?.(map, request, canopy, {
          ...shared,
          getDetailWeight: this.#getDetailWeight,
          getThemeWeight: this.#getThemeWeight,
          sourceId: 'canopy-cover',
          ...(city.canopyDisplay && {prepareData: city.canopyDisplay}),
          onStats: this.#stats(map, 'canopy'),
        }),
      );
    }
    if (environment) {
      this.environment = made(() =>
        city.environment?.(map, request, environment, {
          ...shared,
          ...(city.environmentDisplay && {prepareData: city.environmentDisplay}),
          onStats: this.#stats(map, 'environment'),
        }),
      );
    }
  }

  /** The data of a new address; the surfaces that had the old one go. */
  reloadEnvironment(): void {
    if (!this.#passengerEnvironmentMap) return;
    this.canopy?.destroy();
    this.environment?.destroy();
    this.canopy = null;
    this.environment = null;
    this.#passengerEnvironmentMap = null;
    this.addPassengerEnvironment();
  }

  /** The city's small cars, only in 3D. */
  ensurePassengerCityCars(): CityCarsLayer | null {
    const scene = this.#scene;
    const {map, look} = scene;
    if (!map || map !== this.#passengerCarMap || this.passengerCars || scene.displayMode !== '3d')
      return this.passengerCars;
    const city = scene.geography.awaited ? null : this.#closeCity();
    if (!city) {
      this.#owed.cars = true;
      return null;
    }
    const cars = () =>
      city.cityCars?.({
        spatial: () => scene.displayMode === '3d',
        isVisible: this.#isVisible,
        assignedPose: () => (scene.vehicleModelVisible() ? null : scene.car.vehiclePose()),
        assignedScale: () => scene.passengerVehicleScale(),
        getThemeWeight: () => look.passengerLampDaylight(),
        getQuality: () => scene.quality,
        assignedModel: () => scene.assignedModelUrl(),
      });
    this.#passengerCarMap = null; // one try for each map
    this.passengerCars = addMade(map, cars, below(map, 'fleet-labels'));
    this.fadeFleetIcons();
    return this.passengerCars;
  }

  /** Flat fleet icons give way to the city's own cars, as soon as these can be drawn. */
  fadeFleetIcons(): void {
    const {map, displayMode} = this.#scene;
    if (!this.passengerCars?.ready() || !map?.getLayer('fleet-cars')) return;
    map.setPaintProperty('fleet-cars', 'icon-opacity', displayMode === '3d' ? passengerFleetIconOpacity : 1);
  }

  setCloseCityQuality(quality: QualityTier): void {
    for (const part of [this.buildingMaterials, this.worldMaterials, this.environment, this.canopy, this.bridgeRoads]) {
      part?.setQuality?.(quality);
    }
  }

  /** The hands rest: what waited for them goes on. */
  scheduleAll(): void {
    for (const part of [this.buildingMaterials, this.worldMaterials, this.buildingShadows]) part?.schedule?.();
  }

  refreshData(): void {
    for (const surface of [this.buildingOverrides, this.environment, this.canopy]) surface?.refresh?.();
  }

  /** Surfaces go before the map does; custom layers go with it. */
  leaveMap(): void {
    const surfaces = [this.bridgeRoads, this.canopy, this.environment, this.buildingOverrides, this.buildingShadows];
    for (const surface of surfaces) {
      try {
        surface?.destroy();
      } catch (failure) {
        console.warn('Map surface removal:', failure);
      }
    }
    this.bridgeRoads = null;
    this.canopy = null;
    this.environment = null;
    this.buildingOverrides = null;
    this.buildingShadows = null;
    this.routeMotion = null;
    this.#overRoute = null;
    this.passengerCars = null;
    this.worldMaterials = null;
    this.buildingMaterials = null;
    this.passengerDetailMap = null;
    this.#passengerEnvironmentMap = null;
    this.#passengerCarMap = null;
  }

  /** Measurements reach the container only in development, and never from a map that is gone. */
  #stats(map: RendererMap, write: keyof typeof statistics): (stats: object) => void {
    return stats => {
      const {element, development, map: present} = this.#scene;
      if (development && element && present === map) statistics[write](element, stats as Record<string, unknown>);
    };
  }
}

/** A part that cannot be made leaves the native picture in its place, and every other part where it is. */
export function made<Part>(make: () => Part | undefined): Part | null {
  try {
    return make() ?? null;
  } catch (failure) {
    console.warn('Map part:', failure);
    return null;
  }
}

function addMade<Layer extends SceneLayer>(
  map: RendererMap,
  make: () => Layer | undefined,
  before?: string,
): Layer | null {
  return made(() => {
    const layer = make();
    if (layer) map.addLayer(layer, before);
    return layer;
  });
}

/** The first of these layers that the style has; none means on top. */
export function below(map: RendererMap, ...ids: string[]): string | undefined {
  return ids.find(id => map.getLayer(id));
}
