import type {GeoJSONSource} from 'maplibre-gl';
import {nextReconnection} from '../../../shared/connection.ts';
import {soon} from '../../../shared/in-time.ts';
import {page} from '../../../shared/page-scope.ts';
import {PASSENGER_FIELD_OF_VIEW} from '../camera/camera.ts';
import {keepGroundWidths} from '../map-data/ground-widths.ts';
import {installedRegionalStartup, rememberRegionalMap} from '../map-data/installed-regional-map.ts';
import {mapViewSnapshot} from '../map-data/map-data-refresh.ts';
import {configureRegionalTileReuse, handoffRegionalStartup, regionalFirstFrame} from '../map-data/regional-startup.ts';
import {bindPassengerPlaces} from '../places/passenger-place-viewport.ts';
import {supplyOrientationIcon} from '../style/flat-orientation.ts';
import {hasCanonicalRegionalGeometry} from '../style/style.ts';
import type {ActiveRideMapConfig, MapReplacement, PublicConfig, RendererMap} from '../types.ts';
import {FLAT_ZOOM} from './camera-moves.ts';
import {compactFlatMapCredits, journeyAttributionControl} from './credit-controls.ts';
import {announceGpu} from './gpu.ts';
import {localeText} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {announceDevelopment, whenOnlineAgain} from './page-signals.ts';
import {type PaintedWatch, watchPainted} from './painted-watch.ts';
import {type CreatedMap, createRendererMap} from './renderer-map.ts';
import {removeCustomLayers, tearDown} from './tear-down.ts';

const ANSWER_MS = 10_000;
const SLOW_STYLE_MS = 15_000;
const ROAD_DETAILS_MS = 4000;

interface Start {
  scene: MapScene;
  /** Aborted by a retry and by the end of the scene. */
  signal: AbortSignal;
  /** Asked after every wait and in every listener: a start that was overtaken reports and touches nothing. */
  isCurrent(): boolean;
}

/**
 * Brings the map up, the renderer's or else the flat one. Never fails, and touches nothing before its caller is done: a
 * scene starts from its constructor, when the fields of the ride's map are still to come.
 */
export async function startMap(
  scene: MapScene,
  signal: AbortSignal,
  replacement: MapReplacement | null,
): Promise<MapScene> {
  const {options} = scene;
  const {generation} = scene;
  let map: RendererMap | null = null;
  let watch: PaintedWatch | null = null;
  let reached = false;
  const reconnection = nextReconnection(signal);
  const isCurrent = () => !signal.aborted && !scene.destroyed && scene.generation === generation && scene.map === map;
  const start: Start = {scene, signal, isCurrent};

  await Promise.resolve();
  if (!isCurrent()) return scene;
  try {
    options.onStatus('loading', localeText('Зареждаме Пловдив'));
    options.onDisplayMode(scene.displayMode);
    if (!isCurrent()) return scene; // a report ended it
    const online = replacement?.config ?? (await publicConfig(start));
    reached = true;
    const installable = scene.passenger && !scene.driver && !replacement && 'OstrelRegionalMap' in globalThis;
    const config = installable ? await installedRegionalStartup(online) : online;
    if (!isCurrent()) return scene;

    scene.config = config;
    options.onEnvironment?.(config.development === true);
    if (!config.vector_url) throw new Error('Няма настроен векторен доставчик');
    if (!isCurrent()) return scene;

    const created = createRendererMap(scene, config);
    map = created.map;
    scene.map = map;
    scene.data.recover(map, signal);
    const painted = watchPainted(scene, map, isCurrent);
    watch = painted;
    signal.addEventListener('abort', painted.stop);
    whenOnlineAgain(painted.reconnected, signal);
    dress(start, created, painted);
    listen(start, map, painted);
    await styleLoaded(start, map);
    await pause(); // the renderer has just made all its layers; ours can wait for the page's next task
    if (!isCurrent()) return scene;

    created.inheritLook();
    if (scene.passenger) keepGroundWidths(map);
    if (hasCanonicalRegionalGeometry(config)) configureRegionalTileReuse(map);
    if (created.overview) handOver(start, created, painted, online);
    scene.loaded = true;
    scene.geography.geographyAvailable = false;
    map.resize();
    scene.layers.addLayers(map);
    void scene.rendering.applyQuality({preserveView: true});
    if (!isCurrent()) return scene;
    scene.data.watch(config);
    replay(scene);
    if (created.roadDetails) addRoadDetails(start, map, created.roadDetails);
  } catch (failure) {
    watch?.stop();
    // A page that opens without a network has a city as soon as there is one.
    if (isCurrent() && !reached) void reconnection.then(() => signal.aborted || scene.retry());
    if (isCurrent()) await fallBack(scene, failure);
  }
  return scene;
}

/** What callers put on the map so far, drawn on the one that there is now. */
function replay(scene: MapScene): void {
  scene.content.replay();
  scene.updateRoute();
  if (scene.content.traffic) scene.setTraffic(scene.content.traffic);
  scene.photos.replay();
  if (scene.car.pose) scene.renderPose();
  if (scene.generation > 1) scene.emit('moveend', {}); // whoever reads the camera has another map to ask
}

async function publicConfig({scene, signal}: Start): Promise<ActiveRideMapConfig> {
  const {initialMapConfig} = scene.options;
  const asked = scene.generation === 1 && initialMapConfig ? initialMapConfig : scene.request('/api/public/config');
  const overtaken = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(new Error('Scene start superseded')));
  });
  const answer = await soon(Promise.race([asked as Promise<PublicConfig>, overtaken]), ANSWER_MS);
  if (!answer) throw new Error('Няма отговор за настройките на картата');
  return answer.active_ride_map ?? {vector_url: ''};
}

const pause = () => new Promise(resolve => setTimeout(resolve));

/** Tiles may still be on their way: only the style is waited for. */
function styleLoaded({scene, signal, isCurrent}: Start, map: RendererMap): Promise<void> {
  return new Promise(resolve => {
    const slow = setTimeout(() => {
      if (isCurrent()) {
        scene.options.onStatus('error', 'Картата се зарежда бавно. Можеш да опиташ отново.');
      }
    }, SLOW_STYLE_MS);
    const done = () => {
      clearTimeout(slow);
      resolve();
    };
    map.once('style.load', done);
    signal.addEventListener('abort', done);
  });
}

function dress({scene, isCurrent}: Start, {map, overview, detailed}: CreatedMap, painted: PaintedWatch): void {
  const {passenger, driver, mode, config, regional, element} = scene;
  map.setMissingStyleImageResolver(id => supplyOrientationIcon(map, id));
  if (passenger && !driver) {
    if (mode !== 'dispatch') bindPassengerPlaces(map);
    if (config?.development) announceDevelopment();
    announceGpu(map.getCanvas().getContext('webgl2') ?? map.getCanvas().getContext('webgl'));
  }
  if (passenger) map.setVerticalFieldOfView(PASSENGER_FIELD_OF_VIEW);
  map.addControl(journeyAttributionControl(), driver ? 'bottom-right' : 'bottom-left');
  map.getCanvas().setAttribute('aria-label', localeText('Карта на Пловдив'));

  if (!overview || detailed) return;
  regional.curtain = regionalFirstFrame(map, {
    bounds: config?.building_tiles_bounds,
    onOpen(reason) {
      if (!isCurrent()) return;
      if (scene.development && element) element.dataset['regionalFirstFrame'] = reason;
      painted.publish(true); // the map may have come to rest behind it
    },
  });
}

function listen({scene, isCurrent}: Start, map: RendererMap, painted: PaintedWatch): void {
  const {passenger, driver, gestures, look, frames, car, element} = scene;
  const canvas = map.getCanvas();
  let carViewChanged = false;

  gestures.attachCameraInput(map, canvas, {
    isCurrent,
    afterSettle: () => painted.publish(true),
    onMoveEnd(event) {
      if (!isCurrent()) return;
      if (passenger && scene.development && element) {
        element.dataset['cameraZoom'] = map.getZoom().toFixed(2);
        element.dataset['cameraPitch'] = map.getPitch().toFixed(1);
        element.dataset['cameraBearing'] = map.getBearing().toFixed(1);
      }
      scene.emit('moveend', event);
    },
  });
  map.on('click', ({lngLat, originalEvent}) => {
    if (isCurrent()) scene.emit('click', {lngLat, originalEvent});
  });

  const hasCar = () => isCurrent() && scene.loaded && car.pose !== null;
  /** Frames that ride with the car paint it anyway. */
  const noteZoom = (event: object) => {
    if ('passengerFollowFrame' in event || !hasCar()) return false;
    if (passenger && !driver) carViewChanged = true;
    else car.updateVehicleRepresentation();
    return true;
  };
  if (passenger) map.on('zoom', noteZoom);
  map.on('zoomend', event => {
    if (noteZoom(event)) map.triggerRepaint();
  });
  map.on('styledata', () => {
    if (isCurrent()) look.styleRevision++;
  });
  map.on('render', () => {
    if (!isCurrent() || !scene.loaded) return;
    if (carViewChanged) {
      carViewChanged = false;
      car.updateVehicleRepresentation();
    }
    look.syncPassengerDetail();
    frames.measureFrame();
  });

  // The renderer drops its style with lost graphics, and when the system has ended its workers while nobody looked. For our
  // layers it has only a warning; before that they can still be told. The first comes early enough to ask for no frame.
  canvas.addEventListener('webglcontextlost', () => removeCustomLayers(map), {capture: true});
  Object.assign(map, {_warnAboutUnrestorableLayers: () => removeCustomLayers(map)});
  map.on('webglcontextlost', () => {
    if (!isCurrent()) return;
    // The renderer has dropped its style and every layer of ours: nothing may be asked of it until it is built anew.
    painted.stop(); // that no city comes has a reason now
    scene.life.interrupt();
    scene.options.onStatus('error', 'Графичният режим е прекъснат. Опитай отново.');
  });
  const rebuild = () => {
    if (!isCurrent()) return;
    scene.options.onStatus('error', '');
    if (scene.config) scene.retry({config: scene.config, view: mapViewSnapshot(map)});
  };
  map.on('webglcontextrestored', rebuild); // its workers have ended and come again
  // The renderer would first bring its old style back, and move before that is there: whoever paints then, stops it.
  const restored = (event: Event) => {
    event.stopImmediatePropagation();
    rebuild();
  };
  canvas.addEventListener('webglcontextrestored', restored, {capture: true});
}

/** Once the first picture stands, or soon after where the camera never rests. */
function addRoadDetails({scene, signal, isCurrent}: Start, map: RendererMap, address: string): void {
  const add = () => {
    clearInterval(timer);
    map.off('idle', add);
    if (isCurrent() && scene.loaded) map.getSource<GeoJSONSource>('road-details')?.setData(address);
  };
  const timer = setInterval(() => scene.geography.awaited || add(), ROAD_DETAILS_MS);
  signal.addEventListener('abort', () => clearInterval(timer));
  map.on('idle', add);
}

/** The regional city starts from its coarse tiles and gets the fine ones as soon as they cover the view. */
function handOver(
  {scene, isCurrent}: Start,
  {map, detailed}: CreatedMap,
  painted: PaintedWatch,
  online: ActiveRideMapConfig,
): void {
  const {regional, passenger, driver, rendering, layers, look, data} = scene;
  regional.showsOverview = !detailed;
  regional.coverage = handoffRegionalStartup(map, {
    initialDetailed: detailed,
    canRetry: () => isCurrent() && scene.isVisible(),
    onFirstFrame: () => regional.curtain?.open('covered'),
    onCoverage() {
      if (!isCurrent()) return;
      if (passenger && !driver && scene.config && 'OstrelRegionalMap' in globalThis) {
        rememberRegionalMap(scene.config);
        if (scene.config !== online && scene.isVisible()) data.offerMapData(online);
      }
      painted.publish();
    },
    onDetail(detail) {
      if (!isCurrent()) return;
      regional.showsOverview = !detail;
      if (detail && (!rendering.leanDriverMap || rendering.explicitDriverDetail())) layers.addPassengerDetailLayers();
      look.forgetDetail();
      look.syncPassengerDetail();
    },
  });
}

/** The renderer cannot start: the flat map takes over with everything that is known. */
async function fallBack(scene: MapScene, failure: unknown): Promise<void> {
  const {options, camera, generation} = scene;
  console.warn('Mobility map:', failure);
  tearDown(scene);
  scene.geography.noteFirstIdle('error');
  const isOvertaken = () => scene.destroyed || scene.generation !== generation; // a report may start or end a map
  options.onStatus('loading', '');
  if (isOvertaken()) return;
  options.onStatus('error', 'Картата не се зареди. Опитай отново.');
  const {element} = scene;
  if (isOvertaken() || !page.createMap || !element) return;

  try {
    await page.fetchFlatMapWidget?.();
    if (isOvertaken()) return;
    const [lat, lng] = camera.center ?? [];
    const zoom = camera.view ? Math.round(camera.view.zoom + FLAT_ZOOM) : 15;
    const flatMap = page.createMap(element, [lat || 42.1354, lng || 24.7453], zoom);
    scene.flatMap = flatMap;
    compactFlatMapCredits(flatMap);
    flatMap.on('moveend', event => scene.emit('moveend', event));
    flatMap.on('click', ({latlng, originalEvent}) => scene.emit('click', {lngLat: latlng, originalEvent}));
    options.onQuality('fallback');
    options.onDisplayMode('2d', {fallback: true});
    if (scene.flatMap === flatMap) replay(scene);
  } catch (error) {
    console.warn('Flat map:', error);
  }
}
