// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {
  ExpressionSpecification,
  FilterSpecification,
  LayerSpecification,
  LineLayerSpecification,
  Map as RendererMap,
  StyleSpecification,
} from 'maplibre-gl';
import type {ActiveRideMapConfig} from '../../shared/records.ts';

/**
 * Round ends and corners hide the gaps where separate pieces of a road or route meet.
 */
const ROUND = {'line-cap': 'round', 'line-join': 'round'} as const;
const ROADS = ['motorway', 'trunk', 'primary', 'secondary', 'tertiary', 'minor', 'service'];

/**
 * True for features whose class is one of those given, false for the rest, including those without
 * a class.
 */
const ofClass = (...classes: string[]): FilterSpecification => ['match', ['get', 'class'], classes, true, false];
/**
 * Takes pairs of zoom and value, with the zooms rising. For byZoom(12, 2, 16, 8), zoom 14 lies
 * halfway and gives 5; outside the pairs the nearest value holds.
 */
const byZoom = (...stops: number[]): ExpressionSpecification => ['interpolate', ['linear'], ['zoom'], ...stops];
/**
 * Prefers the Bulgarian name, then the general one; the empty text at the end leaves a nameless
 * feature without a label.
 */
const name: ExpressionSpecification = ['coalesce', ['get', 'name:bg'], ['get', 'name'], ''];

/**
 * Builds the whole style from the configured addresses. Layers are drawn in the order of the list,
 * so ground and water come first and names last. The edge of the roads lies under the roads and is
 * wider: at zoom 16 it measures 8 against 5, which leaves a dark rim of 1.5 on each side.
 */
export function nightStyle({
  vector_url: url,
  glyphs_url: glyphs,
  attribution,
}: ActiveRideMapConfig): StyleSpecification {
  // Each layer of the city reads the same vector source and differs only in the source layer it
  // picks.
  const city = (layer: string) => ({source: 'city', 'source-layer': layer});
  // Shared by the edge and the surface of the roads, so that both cover exactly the same features.
  const roads = {...city('transportation'), type: 'line', filter: ofClass(...ROADS), layout: ROUND} as const;
  const text = {'text-field': name, 'text-font': ['Noto Sans Regular']};
  const layers: LayerSpecification[] = [
    {id: 'ground', type: 'background', paint: {'background-color': '#101113'}},
    {id: 'land', type: 'fill', ...city('landcover'), paint: {'fill-color': '#14171a', 'fill-opacity': 0.7}},
    {id: 'parks', type: 'fill', ...city('park'), paint: {'fill-color': '#181c1d', 'fill-opacity': 0.6}},
    {id: 'water', type: 'fill', ...city('water'), paint: {'fill-color': '#0b1016'}},
    {id: 'waterway', type: 'line', ...city('waterway'), paint: {'line-color': '#171e26', 'line-width': 1}},
    {id: 'roads-edge', ...roads, paint: {'line-color': '#0a0c0e', 'line-width': byZoom(12, 2, 16, 8, 19, 24)}},
    {
      id: 'roads',
      ...roads,
      paint: {
        'line-color': [
          'match',
          ['get', 'class'],
          ['motorway', 'trunk'],
          '#343a40',
          'primary',
          '#32373d',
          'secondary',
          '#2d3237',
          '#262b30',
        ],
        'line-width': byZoom(12, 0.8, 16, 5, 19, 18),
      },
    },
    {
      id: 'paths',
      type: 'line',
      ...city('transportation'),
      filter: ofClass('path', 'track', 'pedestrian'),
      paint: {'line-color': '#23262b', 'line-width': byZoom(14, 0.4, 18, 2)},
    },
    {
      id: 'building-flat',
      type: 'fill',
      ...city('building'),
      minzoom: 14,
      paint: {'fill-color': '#222426', 'fill-outline-color': '#282a2c'},
    },
    {
      id: 'buildings-3d',
      type: 'fill-extrusion',
      ...city('building'),
      minzoom: 14.5,
      filter: ['!=', ['get', 'hide_3d'], true],
      paint: {
        'fill-extrusion-color': '#242628',
        'fill-extrusion-height': ['coalesce', ['get', 'render_height'], 0],
        'fill-extrusion-base': ['coalesce', ['get', 'render_min_height'], 0],
        'fill-extrusion-opacity': 1,
        'fill-extrusion-vertical-gradient': true,
      },
    },
    {
      id: 'street-names',
      type: 'symbol',
      ...city('transportation_name'),
      minzoom: 15.5,
      layout: {...text, 'symbol-placement': 'line', 'text-size': 10, 'text-max-angle': 25, 'symbol-spacing': 450},
      paint: {'text-color': '#777f89', 'text-halo-color': '#14171a', 'text-halo-width': 1.5},
    },
    {
      id: 'district-names',
      type: 'symbol',
      ...city('place'),
      maxzoom: 15.8,
      filter: ofClass('city', 'suburb', 'quarter', 'neighbourhood'),
      layout: {...text, 'text-size': byZoom(11, 11, 15, 14)},
      paint: {'text-color': '#8a929d', 'text-halo-color': '#101113', 'text-halo-width': 2},
    },
  ];
  // Attribution and glyphs are left out when they are empty, since spreading an empty value adds
  // no key.
  return {
    version: 8,
    name: 'Ostrel / Night navigation',
    sources: {city: {type: 'vector', url, ...(attribution && {attribution})}},
    ...(glyphs && {glyphs}),
    light: {anchor: 'map', color: '#e4e4e4', intensity: 0.38, position: [1.6, 205, 42]},
    layers,
  };
}

/** The road behind the car and the one ahead of it. */
export function addRouteLayers(map: RendererMap): void {
  // Sources come before the layers that name them, and start empty so that the layers can exist
  // before there is a route. Calling this twice on one style fails, because the ids are then
  // taken.
  for (const id of ['completed', 'route']) {
    map.addSource(id, {type: 'geojson', data: {type: 'FeatureCollection', features: []}});
  }
  // Each new layer goes on top of those already there, so the order of the calls below is the
  // order of drawing.
  const add = (id: string, source: string, paint: LineLayerSpecification['paint']) =>
    map.addLayer({id, type: 'line', source, layout: ROUND, ...(paint && {paint})});
  add('completed-path', 'completed', {'line-color': '#515b69', 'line-width': 3, 'line-opacity': 0.55});
  // Shares the source of the line above it and is wider, but with an opacity of 0 it is not
  // visible as added.
  add('route-underlay', 'route', {'line-color': '#132d49', 'line-width': 8, 'line-opacity': 0});
  // The width grows with the zoom, from 2.4 at 13 to 4.1 at 18; at 15.5 it is 3.25.
  add('route-line', 'route', {'line-color': '#3a93ff', 'line-width': byZoom(13, 2.4, 18, 4.1), 'line-opacity': 1});
}
