import {type MapOptions, Map as Renderer, type StyleSpecification} from 'maplibre-gl';
import {page} from '../../../shared/page-scope.ts';
import {MOBILITY_MAX_PITCH, mobilityZoomCamera} from '../camera/camera.ts';
import {constrained, mobilityTileStreamingProfile, qualityPixelRatio} from '../cost/performance.ts';
import {addRegionalStartupCoverage, regionalTilePriority} from '../map-data/regional-startup.ts';
import {dressDocument} from '../style/flat-map-legibility.ts';
import {navigationStyle} from '../style/style.ts';
import type {ActiveRideMapConfig, LngLat, RendererMap} from '../types.ts';
import {BEARING_3D} from './camera-moves.ts';
import {deviceHints} from './device.ts';
import {empty} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {reduced} from './motion.ts';

const ZOOMS = {least: 10, most: 20, street: 16.4, office: 13.8};
const FADE_MS = 100;

/** Below this zoom a start needs no overview tiles: the region's own are coarse enough. */
const OVERVIEW_FROM = 13;

export interface CreatedMap {
  map: RendererMap;
  /** The city is drawn in 3D from afar, and starts from its coarse tiles. */
  overview: boolean;
  /** To be called once the style is there: the live map then knows the look that it was born with. */
  inheritLook(): void;
  /** The camera starts where the coarse tiles are the detailed ones. */
  detailed: boolean;
  /** The address of every street's exact course: close views draw it, and no first picture should wait for it. */
  roadDetails: string | null;
}

/** The renderer's map as the device, the configuration and the scene's choices want it. */
export function createRendererMap(scene: MapScene, config: ActiveRideMapConfig): CreatedMap {
  const {options, passenger, driver, rendering, mode, displayMode, element} = scene;
  if (!element) throw new Error('The map has no container');
  const {view} = scene.camera;
  const flat = displayMode === '2d';
  const zoom = Math.min(
    ZOOMS.most,
    Math.max(ZOOMS.least, options.zoom ?? (mode === 'dispatch' ? ZOOMS.office : ZOOMS.street)),
  );
  const overview = passenger && rendering.cityOverview();
  const detailed = (view?.zoom ?? zoom) < OVERVIEW_FROM;

  const zoomCamera = mobilityZoomCamera({cityOverview: overview});
  const limits = () => ({
    spatial: rendering.nativeSpatialEnabled(),
    pitchScale: overview ? rendering.regionalExplorePitchScale() : 1,
  });
  const wished = rendering.displayPitch();
  const pitch =
    overview && mode === 'explore' ? (zoomCamera.update({zoom, pitch: wished}, limits()).pitch ?? 0) : wished;

  const regionalTiles = config.direct_osm_tiles_url;
  if (overview && regionalTiles) scene.regional.priority = regionalTilePriority(regionalTiles);
  const {priority} = scene.regional;

  const device = deviceHints();
  const antialias = options.renderAntialias ?? (!constrained(device) && (passenger || rendering.highQuality()));
  const {least: minZoom, most: maxZoom} = ZOOMS;
  const bounds = config.exploration_bounds || config.bounds;
  const [lat, lng] = scene.camera.center ?? [];
  const center: LngLat | undefined = lat !== undefined && lng !== undefined ? [lng, lat] : config.center;
  const themeWeight = scene.look.updateSceneAppearance(); // the theme may have changed since the scene was made
  const pixelRatio = rendering.rasterBudget.syncNative(qualityPixelRatio(scene.quality, devicePixelRatio));

  let created: RendererMap | null = null;
  let roadDetails: string | null = null;
  let look: ReturnType<typeof dressDocument> | null = null;
  const map: RendererMap = makeRenderer({
    container: element,
    style: sceneStyle(),
    ...(center && {center}),
    zoom,
    pitch,
    bearing: flat ? 0 : BEARING_3D,
    maxPitch: flat ? 0 : MOBILITY_MAX_PITCH,
    minZoom,
    maxZoom,
    transformCameraUpdate: next => (created && scene.map === created ? zoomCamera.update(next, limits()) : {}),
    transformRequest(url, kind) {
      const asked = priority?.request(url, kind);
      return scene.data.asksAgain ? Promise.resolve(asked).then(() => ({url, cache: 'reload'})) : asked;
    },
    refreshExpiredTiles: false, // newer data come under new addresses, and one that fails would take the old away
    // Regional tiles end long before the closest zoom, which is still drawn from them.
    ...(regionalTiles && {zoomLevelsToOverscale: 7}),
    ...(bounds && {maxBounds: bounds}),
    renderWorldCopies: false,
    attributionControl: false,
    canvasContextAttributes: {antialias},
    ...mobilityTileStreamingProfile(device),
    fadeDuration: reduced() ? 0 : FADE_MS,
    pixelRatio,
    validateStyle: false, // the style's tests do
    ...(view && {zoom: view.zoom, pitch: view.pitch, bearing: view.bearing}),
    ...(view?.roll !== undefined && {roll: view.roll}),
  });
  created = map;
  if (view?.padding) map.setPadding(view.padding);
  rendering.appliedPixelRatio = pixelRatio;
  return {map, overview, detailed, roadDetails, inheritLook: () => look?.inherit(map)};

  function sceneStyle(): StyleSpecification {
    const style = navigationStyle(config, {
      appearance: options.appearance,
      themeWeight,
      operationalDriver: driver,
      officeStreetMap: mode === 'dispatch' || options.officeStreetMap === true,
      passengerPlaces: !driver,
      placeMode: displayMode,
    });
    if (overview)
      addRegionalStartupCoverage(style, {
        detailed,
        themeWeight,
        operationalDriver: driver,
      });
    if (passenger) {
      const booking = options.bookingMap === true;
      look = dressDocument(style, {flat, themeWeight, passenger, booking, operationalDriver: driver});
    }
    // The page has these fonts already, under the addresses of its release.
    for (const [family, faces] of Object.entries(style['font-faces'] ?? {})) {
      if (typeof faces === 'string') continue;
      const known = faces.map(face => ({...face, url: page.ostrelAssetUrl?.(face.url) ?? face.url}));
      style['font-faces'] = {...style['font-faces'], [family]: known};
    }
    const streets = style.sources['road-details'];
    if (streets?.type === 'geojson' && typeof streets.data === 'string') {
      roadDetails = streets.data;
      streets.data = empty();
    }
    if (flat) {
      for (const layer of style.layers) {
        if (layer.type === 'fill-extrusion') layer.layout = {...layer.layout, visibility: 'none'};
      }
    }
    return style;
  }
}

let unfinished: object | null = null;

/** The map whose frame is being drawn. */
let drawing: object | null = null;

/** True for what a layer decides inside a frame of this map. */
export const drawsNow = (map: RendererMap | null): boolean => map !== null && drawing === map;

class SceneRenderer extends Renderer {
  override _render(time: number): this {
    drawing = this;
    try {
      return super._render(time);
    } finally {
      drawing = null;
    }
  }

  override _setupPainter(): void {
    unfinished = this;
    super._setupPainter();
    unfinished = null;
  }
}

/**
 * Where the device refuses a graphics context, the renderer gives up half-way but stays on the list of those who want to
 * hear of its workers, with everything that it was given. So what it holds is taken from it.
 */
function makeRenderer(options: MapOptions): RendererMap {
  try {
    return new SceneRenderer(options);
  } catch (failure) {
    for (const name of Object.keys(unfinished ?? {})) Reflect.deleteProperty(unfinished ?? {}, name);
    unfinished = null;
    throw failure;
  }
}
