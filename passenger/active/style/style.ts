/*
 * Builds a map style by passing one mutable draft through a fixed run of steps, then returning a
 * deep copy of it. The draft starts as a plain dark base, may have its road and building layers
 * moved to regional tiles, and then receives the passenger look, the flat orientation layers and
 * either the place names or the dispatch look. Steps find layers by id, so each must run after the
 * step that adds the layers it changes. Source, zoom limits and paint are edited in place, which
 * means a later step sees what earlier ones did.
 */
import type {StyleSpecification, SymbolLayerSpecification} from 'maplibre-gl';
import {hasCanonicalRegionalGeometry} from '../map-data/regional-geometry.ts';
import {placeEdgeOpacity, placeFonts, placeSymbol} from '../places/passenger-places.ts';
import type {ActiveRideMapConfig, DisplayMode} from '../types.ts';
import {dispatchStreetStyle} from './dispatch-street-style.ts';
import {flatOrientationLayers} from './flat-orientation.ts';
import {passengerNativePaint, passengerPathDetailOpacity, spatialRoadDetailOpacity} from './native-graphite.ts';
import {passengerCartography} from './passenger-cartography.ts';
import {isRoad, roadWidth} from './road-width.ts';
import {type DraftLayer, findLayer, insertBefore, lay, paint, type StyleDraft} from './style-document.ts';
import {bulgarianName, byZoom, expression, get, isOneOf, numberOr, type StyleValue} from './style-expressions.ts';

export {journeyRouteLayers, PASSENGER_COMPLETED_ROUTE_OPACITY, passengerRoutePaint} from './journey-layers.ts';
export {type FollowedRoads, passengerRoadReadabilityLayer} from './passenger-cartography.ts';
export {passengerStreetName, passengerStreetOrder, passengerStreetSize} from './street-labels.ts';
export {hasCanonicalRegionalGeometry, roadWidth};

interface NavigationStyleOptions {
  /** `passenger-ride` composes the passenger's city; anything else keeps the base look. */
  appearance?: string | undefined;
  /** 0 dark to 1 light. */
  themeWeight?: number;
  /**
   * Selects the operational road paint even under the passenger appearance, and turns the places
   * off unless `passengerPlaces` is given.
   */
  operationalDriver?: boolean;
  /**
   * Wins over `passengerPlaces`: with both set, no place layer is filled in and the dispatch look
   * is applied instead.
   */
  officeStreetMap?: boolean;
  /** Default: on every map but a driver's. */
  passengerPlaces?: boolean;
  /** The place layer that is seen from the start. */
  placeMode?: DisplayMode | undefined;
}

/**
 * The style document of a map. Equal input gives equal documents, which is how a newer configuration is compared with
 * the one on the screen. The ids and the order of the layers are what the rest of the map engine builds on.
 */
export function navigationStyle(config: ActiveRideMapConfig, options: NavigationStyleOptions = {}): StyleSpecification {
  // Defaults replace only `undefined`. `passengerPlaces` reads `operationalDriver`, so it has to
  // stay after it in this pattern.
  const {
    appearance,
    themeWeight = 0,
    operationalDriver = false,
    officeStreetMap = false,
    passengerPlaces = !operationalDriver,
    placeMode,
  } = options;
  const passenger = appearance === 'passenger-ride';

  // The last argument is false only for a passenger ride that is not a driver's; each other
  // combination gets the operational road colour.
  const style = baseStyle(config, themeWeight, !passenger || operationalDriver);
  // Comes before the steps that add layers, so it repoints the base layers only. A missing or
  // empty address leaves them all on `city`.
  if (config.direct_osm_tiles_url) useRegionalTiles(style, config, passenger);
  if (passenger) passengerCartography(style, config, themeWeight, operationalDriver);

  // Read only now, so that the flat layers are derived from the street names with the source that
  // the regional step may have given them.
  const streets = findLayer(style, 'street-names') as unknown as SymbolLayerSpecification;
  insertBefore(style, 'street-names', ...(flatOrientationLayers(streets) as unknown as DraftLayer[]));
  if (passenger && passengerPlaces && !officeStreetMap) showPlaces(style, placeMode);
  if (officeStreetMap) dispatchStreetStyle(style);

  // Expressions are shared between layers and documents; the caller may change what it gets.
  return structuredClone(style) as unknown as StyleSpecification;
}

/**
 * Returns a new document on each call, which lets the later steps change it in place. The order of
 * `layers` is the drawing order, from the ground up to the names.
 */
function baseStyle(config: ActiveRideMapConfig, themeWeight: number, operational: boolean): StyleDraft {
  // The only colour here that follows `themeWeight`; the others are fixed dark values.
  const roadColor = passengerNativePaint(themeWeight, operational)['roads']?.['line-color'] as StyleValue;
  const line = {'line-cap': 'round', 'line-join': 'round'};
  const name = {'text-field': bulgarianName, 'text-font': ['Noto Sans Regular']};
  const city = (sourceLayer: string) => ({source: 'city', 'source-layer': sourceLayer});

  return {
    version: 8,
    name: 'Ostrel / Night navigation',
    ...(config.glyphs_url && {glyphs: config.glyphs_url}),
    light: {anchor: 'map', color: '#ffffff', intensity: 0.45, position: [1.4, 210, 38]},
    sources: {
      city: {type: 'vector', url: config.vector_url, ...(config.attribution && {attribution: config.attribution})},
    },
    layers: [
      {id: 'ground', type: 'background', paint: {'background-color': '#0d0e0f'}},
      {id: 'land', type: 'fill', ...city('landcover'), paint: {'fill-color': '#14171a', 'fill-opacity': 0.7}},
      {id: 'parks', type: 'fill', ...city('park'), paint: {'fill-color': '#181c1d', 'fill-opacity': 0.6}},
      {id: 'water', type: 'fill', ...city('water'), paint: {'fill-color': '#0b1016'}},
      {id: 'waterway', type: 'line', ...city('waterway'), paint: {'line-color': '#171e26', 'line-width': 1}},
      {
        id: 'roads-edge',
        type: 'line',
        ...city('transportation'),
        filter: isRoad,
        layout: line,
        paint: {
          'line-color': '#252c31',
          'line-width': roadWidth(0.6),
          'line-opacity': spatialRoadDetailOpacity(0.6),
        },
      },
      {
        id: 'roads',
        type: 'line',
        ...city('transportation'),
        filter: isRoad,
        layout: line,
        paint: {'line-color': roadColor, 'line-width': roadWidth(), 'line-opacity': spatialRoadDetailOpacity()},
      },
      {
        id: 'paths',
        type: 'line',
        ...city('transportation'),
        filter: isOneOf('class', 'path track pedestrian'),
        paint: {
          'line-color': '#23262b',
          'line-width': byZoom([14, 0.4], [18, 2]),
          'line-opacity': passengerPathDetailOpacity(),
        },
      },
      {
        id: 'building-flat',
        type: 'fill',
        ...city('building'),
        minzoom: 14,
        paint: {'fill-color': '#242628', 'fill-outline-color': '#111213'},
      },
      {
        id: 'building-contact',
        type: 'line',
        ...city('building'),
        minzoom: 16,
        paint: {'line-color': '#050607', 'line-width': 5, 'line-blur': 2.5, 'line-opacity': 0.75},
      },
      {
        id: 'buildings-3d',
        type: 'fill-extrusion',
        ...city('building'),
        minzoom: 14.5,
        filter: expression('!=', get('hide_3d'), true),
        paint: {
          'fill-extrusion-color': '#242628',
          'fill-extrusion-height': numberOr('render_height', 0),
          'fill-extrusion-base': numberOr('render_min_height', 0),
          'fill-extrusion-opacity': 1,
          'fill-extrusion-vertical-gradient': true,
        },
      },
      {
        id: 'street-names',
        type: 'symbol',
        ...city('transportation_name'),
        minzoom: 15.5,
        layout: {...name, 'symbol-placement': 'line', 'text-size': 10, 'text-max-angle': 25, 'symbol-spacing': 450},
        paint: {'text-color': '#777f89', 'text-halo-color': '#14171a', 'text-halo-width': 1.5},
      },
      {
        id: 'district-names',
        type: 'symbol',
        ...city('place'),
        maxzoom: 15.8,
        filter: isOneOf('class', 'city suburb quarter neighbourhood'),
        layout: {...name, 'text-size': byZoom([11, 11], [15, 14])},
        paint: {'text-color': '#8a929d', 'text-halo-color': '#101113', 'text-halo-width': 2},
      },
    ],
  };
}

/**
 * Matches seven base layers: both road layers, the paths, the three building layers and the street
 * names. Land, water and district names stay on `city`.
 */
const REGIONAL_LAYERS = ['building', 'transportation', 'transportation_name'];

function useRegionalTiles(style: StyleDraft, config: ActiveRideMapConfig, passenger: boolean): void {
  // A function, so that the two regional sources don't share one object in the draft.
  const regional = () => ({type: 'vector' as const, url: config.direct_osm_tiles_url ?? ''});
  style.sources['building-details'] = regional();
  for (const layer of style.layers) {
    // The background has no source layer; the empty fallback keeps it out of the match.
    if (REGIONAL_LAYERS.includes(layer['source-layer'] ?? '')) layer.source = 'building-details';
  }
  if (passenger && hasCanonicalRegionalGeometry(config)) {
    // A tile shows only once its labels have their glyphs: names get a source of their own, so that they never
    // hold up the streets.
    style.sources['regional-labels'] = regional();
    // Has to follow the loop, which would otherwise set this layer back to `building-details`.
    findLayer(style, 'street-names').source = 'regional-labels';
  }

  const roads = findLayer(style, 'roads');
  // Lies directly beneath `roads`, so regional streets cover it once they are drawn. The copy is
  // taken after the loop, hence `source` must be set back to `city`, and before `roads` gets its
  // own `minzoom` below.
  insertBefore(style, 'roads', {
    ...roads,
    id: 'roads-provider',
    source: 'city',
    minzoom: 10,
    // Draws the streets alone wherever a regional tile is still on its way.
    paint: {
      ...roads.paint,
      'line-opacity': byZoom([10, 1], [15.2, 1], [16.8, 0.78], [18, 0.72], [20, 0.68]),
    },
  });
  // A passenger gets both road layers from zoom 10. On other maps `roads-provider` carries the
  // streets alone from 10 up to 15.2, where the regional ones join in.
  roads.minzoom = passenger ? 10 : 15.2;
  findLayer(style, 'paths').minzoom = passenger ? 13.5 : 15.2;
  findLayer(style, 'roads-edge').minzoom = 15.2;
}

/**
 * Needs `flat-place-names` and `landmark-names` in the draft already; `baseStyle` does not create
 * them, so an earlier step must.
 */
function showPlaces(style: StyleDraft, mode: DisplayMode | undefined): void {
  // Without an address for glyphs the other names would come in whatever typeface the device has.
  style['font-faces'] = {'Ostrel Places': placeFonts, ...(!style.glyphs && {'Noto Sans Regular': placeFonts})};
  for (const [id, spatial] of [
    ['flat-place-names', false],
    ['landmark-names', true],
  ] as const) {
    const layer = findLayer(style, id);
    const symbol = placeSymbol(spatial) as unknown as Required<
      Pick<DraftLayer, 'minzoom' | 'filter' | 'layout' | 'paint'>
    >;
    layer.minzoom = symbol.minzoom;
    layer.filter = symbol.filter;
    layer.layout = symbol.layout;
    // Paint already on the layer wins over that of `placeSymbol`, whereas zoom, filter and layout
    // above are replaced outright.
    layer.paint = {...symbol.paint, ...layer.paint};
    paint(layer, {'text-opacity': placeEdgeOpacity});
    // For '2d' the right side is false and picks `flat-place-names`; another mode picks
    // `landmark-names`. Without a mode neither visibility is touched. It must follow the new
    // layout, which would discard it.
    if (mode && spatial === (mode !== '2d')) lay(layer, {visibility: 'visible'});
  }
}
