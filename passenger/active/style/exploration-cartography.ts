import type {Map as RendererMap} from 'maplibre-gl';
import {PASSENGER_CITY_DETAIL_ZOOM} from '../appearance/scene-detail.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {updatePlaceView} from '../places/passenger-place-viewport.ts';
import type {DisplayMode} from '../types.ts';
import {applyFlatMapLegibility} from './flat-map-legibility.ts';
import {passengerNativeLight} from './native-graphite.ts';

export interface CartographyView {
  displayMode?: DisplayMode;
  /** Default: where the camera is. */
  zoom?: number;
  /** The camera stays with the taxi. */
  follow?: boolean;
  themeWeight?: number;
  booking?: boolean;
  /** The map draws volumes at all. */
  spatialEnabled?: boolean;
  operationalDriver?: boolean;
  satellite?: boolean;
  /** Rises with every change of the style; without it every call looks at the layers again. */
  styleRevision?: number;
}

interface Seen {
  inputs: string;
  light: string;
  layers: Map<string, {layer: unknown; visibility: string}>;
}

const seen = new WeakMap<object, Seen>();
const BANDS = [13, 13.5, 14, 15.2, 17.2];

/**
 * Decides which names and buildings show. While the map follows the taxi through the 3D city nothing competes with
 * the road; as soon as the passenger looks around, the names are there. Called on every frame: an unchanged view
 * writes nothing.
 */
export function applyPassengerExplorationCartography(map: RendererMap, view: CartographyView = {}): void {
  if (!map.getLayer || !map.setPaintProperty || !map.setLayoutProperty) return;
  const {
    displayMode = '3d',
    zoom = map.getZoom(),
    follow = true,
    booking = false,
    spatialEnabled = true,
    operationalDriver = false,
    satellite = false,
    styleRevision,
  } = view;
  const flat = displayMode === '2d';
  const exploring = flat || !follow;
  const native = flat || zoom < PASSENGER_CITY_DETAIL_ZOOM;
  const theme = sceneThemeWeight(view.themeWeight ?? 0);
  const band = BANDS.filter(from => zoom >= from).length;

  let state = seen.get(map);
  if (!state) {
    state = {inputs: '', light: '', layers: new Map()};
    seen.set(map, state);
  }
  const inputs = [
    styleRevision,
    theme,
    band,
    flat,
    native,
    exploring,
    booking,
    operationalDriver,
    satellite,
    spatialEnabled,
  ].join();
  if (styleRevision !== undefined && inputs === state.inputs) return;

  const light = `${theme},${operationalDriver}`;
  if (light !== state.light) {
    map.setLight(passengerNativeLight(theme, operationalDriver));
    state.light = light;
  }
  const volumes = !flat && spatialEnabled;
  const look = {flat, themeWeight: theme, passenger: true, booking, operationalDriver, satellite, volumes};
  applyFlatMapLegibility(map, look);

  const visible: Record<string, boolean> = {
    'street-names': exploring && zoom >= 14,
    'district-names': (exploring || zoom < 13.5) && zoom < 17.2,
    'landmark-names': (!flat || operationalDriver) && (exploring || booking) && zoom >= (booking ? 13 : 15.2),
    'buildings-3d': volumes,
    'buildings-3d-startup': volumes,
    'buildings-overview-3d': volumes,
    'override-buildings-overview-3d': volumes,
    ...(!operationalDriver && {'flat-place-names': flat}),
  };
  for (const [id, show] of Object.entries(visible)) {
    const layer = map.getLayer(id);
    const visibility = show ? 'visible' : 'none';
    const last = state.layers.get(id);
    if (!layer || (last?.layer === layer && last.visibility === visibility)) continue;
    if ((map.getLayoutProperty(id, 'visibility') ?? 'visible') !== visibility) {
      map.setLayoutProperty(id, 'visibility', visibility);
    }
    state.layers.set(id, {layer, visibility});
  }

  if (!operationalDriver) updatePlaceView(map, {flat, visible: exploring || booking, theme, satellite});
  state.inputs = inputs;
}
