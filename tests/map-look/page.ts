/*
 * Runs in the browser and puts `show` on `window`, through which a test or script draws one look
 * of the map after another. Each call builds a new map from the configuration, fills in the
 * surroundings, adds a route if there is one, and applies the passenger's cartography. It answers
 * only when the tiles are loaded and the map is idle, so a picture can be taken right away.
 */
import {Map as RendererMap, setWorkerUrl} from 'maplibre-gl';
import {bindPassengerPlaces} from '../../passenger/active/places/passenger-place-viewport.ts';
import {
  applyPassengerExplorationCartography,
  type CartographyView,
} from '../../passenger/active/style/exploration-cartography.ts';
import {supplyOrientationIcon} from '../../passenger/active/style/flat-orientation.ts';
import {journeyRouteLayers, navigationStyle, passengerRoutePaint} from '../../passenger/active/style/style.ts';
import type {ActiveRideMapConfig, LngLat} from '../../passenger/active/types.ts';

/**
 * Fields that `show` doesn't take out by name are handed on to the cartography as they are.
 */
export interface Look extends CartographyView {
  config: ActiveRideMapConfig;
  center: LngLat;
  zoom: number;
  pitch?: number;
  bearing?: number;
  route?: LngLat[];
  routeMode?: string;
  /** The office's street map instead of the passenger's city. */
  office?: boolean;
}

let map: RendererMap | null = null;

/**
 * One idle moment is not enough: if tiles are still missing then, it waits for the next.
 */
async function settled(shown: RendererMap): Promise<void> {
  do await shown.once('idle');
  while (!shown.areTilesLoaded());
}

/**
 * Without an address the answer is null, and `fill` then leaves the source as it is.
 */
async function data(url: string | undefined) {
  return url ? (await fetch(url)).json() : null;
}

/** Shows the style alone, as the map scene would hand it to the renderer, and answers when it has come to rest. */
async function show({
  config,
  center,
  zoom,
  pitch = 0,
  bearing = 0,
  route,
  routeMode,
  office = false,
  ...view
}: Look): Promise<void> {
  // The old map has to release the container before a new one moves in.
  map?.remove();
  const {displayMode = '3d', themeWeight = 0} = view;
  map = new RendererMap({
    container: 'map',
    style: office
      ? navigationStyle(config, {officeStreetMap: true})
      : navigationStyle(config, {appearance: 'passenger-ride', themeWeight, placeMode: displayMode}),
    center,
    zoom,
    pitch,
    bearing,
    maxPitch: 62,
    attributionControl: false,
    fadeDuration: 0,
    canvasContextAttributes: {antialias: true},
  });
  // Holds on to this call's map, as `map` may point to another one after an await.
  const shown = map;
  shown.setVerticalFieldOfView(40);
  shown.on('error', ({error}) => console.error(error.message));
  shown.setMissingStyleImageResolver(id => supplyOrientationIcon(shown, id));
  bindPassengerPlaces(shown);
  await shown.once('load');

  const [environment, canopy] = await Promise.all([data(config.environment_url), data(config.canopy_url)]);
  // Does nothing where the style has no such source, so the same steps serve both kinds of style.
  const fill = (id: string, collection: unknown) => {
    const source = shown.getSource(id);
    if (source && 'setData' in source && collection) (source as {setData(value: unknown): void}).setData(collection);
  };
  fill('mapped-environment', environment);
  fill('canopy-cover', canopy);

  if (route) {
    const line = {
      type: 'Feature' as const,
      properties: {},
      geometry: {type: 'LineString' as const, coordinates: route},
    };
    // Only `journey-route` gets the line; the other two sources exist but stay empty.
    for (const id of ['journey-route', 'journey-completed', 'journey-trace']) {
      const none = {type: 'FeatureCollection' as const, features: []};
      shown.addSource(id, {type: 'geojson', data: id === 'journey-route' ? line : none, maxzoom: 20, tolerance: 0});
    }
    // Placed below the houses, so that they can cover the route.
    for (const layer of journeyRouteLayers('passenger-ride')) shown.addLayer(layer, 'buildings-3d');
    for (const [id, paint] of Object.entries(passengerRoutePaint(routeMode, true, themeWeight))) {
      for (const [name, value] of Object.entries(paint)) shown.setPaintProperty(id, name as never, value as never);
    }
  }
  // The zoom was taken out of `view` above and has to be put back.
  if (!office) applyPassengerExplorationCartography(shown, {...view, zoom});
  await settled(shown);
}

declare global {
  interface Window {
    show: typeof show;
    shownMap: () => RendererMap | null;
  }
}

// The renderer starts its workers with the first map, so they must know the address before `show`
// is called.
setWorkerUrl('/map-worker.js');
window.show = show;
// A function, because each look replaces the map.
window.shownMap = () => map;
