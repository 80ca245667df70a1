/*
 * Builds the page's one scene loader out of the page's own helpers and publishes its functions,
 * with the GPS layers, under the names that PageNames declares. Imports, the early configuration
 * and the wait for a frame reach the loader as callbacks, so it touches no page global for them
 * here. Last, it links the two map stylesheets where the page has not done so.
 */
import {nextReconnection} from '../connection.ts';
import {importModule} from '../import-module.ts';
import {page, publish} from '../page-scope.ts';
import type {MapEngine, RideSceneOptions, RideSceneProxy} from './contract.ts';
import {createRiderGpsLayers} from './rider-gps.ts';
import {createSceneLoader} from './scene-loader.ts';

declare global {
  interface PageNames {
    createMobilityScene: ReturnType<typeof createSceneLoader>['createMobilityScene'];
    warmMobilityMap: ReturnType<typeof createSceneLoader>['warmMobilityMap'];
    OstrelActiveMap: {Scene: new (options: RideSceneOptions) => RideSceneProxy};
    RiderGpsLayer: ReturnType<typeof createRiderGpsLayers>;
  }
}

/** Type only: the bundler leaves the engine where it is, and the compiler holds it to what callers expect. */
type Engine = typeof import('../maps/mobility-renderer.ts');

const asset = (path: string) => page.ostrelAssetUrl?.(path) ?? path;

const {createMobilityScene, createRideScene, warmMobilityMap} = createSceneLoader({
  importEngine: (): Promise<MapEngine> => importModule<Engine>('/shared/maps/mobility-renderer.js'),
  importPickupStreet: () => importModule('/pickup-street.js'),
  fetchWorker: () => void page.fetchAhead?.(asset('/shared/maps/map-worker.js')),
  takeEarlyMap() {
    // Taken off the page as it is read, so the early answer goes to one caller and a second call
    // gets undefined.
    const early = page.OstrelPassengerMapStartup;
    delete page.OstrelPassengerMapStartup;
    return early;
  },
  nextReconnection,
  drawn: () =>
    new Promise(resolve => {
      // A hidden page gets no animation frames, so waiting for one there could hold the promise
      // until the page is seen again.
      if (document.hidden || !page.OstrelMotion) resolve();
      else page.OstrelMotion.afterFrame(resolve);
    }),
});

/** Called with `new`, it hands out the proxy instead of an object of its own. */
function Scene(options: RideSceneOptions): RideSceneProxy {
  return createRideScene(options);
}

publish({
  createMobilityScene,
  warmMobilityMap,
  OstrelActiveMap: {Scene: Scene as unknown as PageNames['OstrelActiveMap']['Scene']},
  RiderGpsLayer: createRiderGpsLayers(),
});

/**
 * Compares the attribute as written; the href property would give the resolved absolute URL, which
 * a path such as /shared/mobility-map.css does not equal.
 */
const linked = new Set([...document.querySelectorAll('link[rel="stylesheet"]')].map(link => link.getAttribute('href')));
for (const sheet of ['/shared/maps/maplibre-gl.css', '/shared/mobility-map.css'].map(asset)) {
  if (linked.has(sheet)) continue;
  const link = document.createElement('link');
  link.rel = 'stylesheet';
  link.href = sheet;
  document.head.append(link);
}
