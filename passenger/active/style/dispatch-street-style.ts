/*
 * Recolours a style draft in place as a light street map and returns the same draft. Land, water,
 * roads, buildings and labels are repainted in turn, and new layers for land use and rail are
 * slipped in before existing ones, since the order of layers decides what covers what. Only the
 * road layers are checked for presence first.
 */
import {type DraftLayer, findLayer, insertBefore, lay, moveBefore, paint, type StyleDraft} from './style-document.ts';
import {bulgarianName, byProperty, byZoom, expression, get, isOneOf} from './style-expressions.ts';

/**
 * Also the fallback for land classes without a colour of their own, so that they take the tone of
 * the background.
 */
const GROUND = '#edf0e6';
const INK = {'text-color': '#3e4c47', 'text-halo-color': '#f8f8ee', 'text-halo-width': 1.35};
/**
 * Classes not listed here disappear from the road layers, whose filters this replaces.
 */
const ROADS = isOneOf('class', 'motorway trunk primary secondary tertiary minor residential service');

/** The daylight street map of the office. It does not follow the page's theme. */
export function dispatchStreetStyle(style: StyleDraft): StyleDraft {
  const has = (id: string) => style.layers.some(layer => layer.id === id);
  const at = (id: string) => findLayer(style, id);
  style.name = 'Ostrel / Диспечерска улична карта';

  paint(at('ground'), {'background-color': GROUND});
  insertBefore(style, 'land', {
    id: 'dispatch-land-use',
    type: 'fill',
    source: 'city',
    'source-layer': 'landuse',
    paint: {
      'fill-color': byProperty(
        'class',
        {
          'industrial railway': '#dedbd2',
          'commercial retail': '#e8e2d9',
          residential: '#e3e7dd',
          'cemetery recreation_ground': '#c9ddbd',
          hospital: '#f0ded7',
          school: '#f0ead4',
        },
        GROUND,
      ),
    },
  });
  paint(at('land'), {
    'fill-color': byProperty(
      'class',
      {'wood forest': '#aacfaa', 'grass meadow farmland': '#cedfb7', scrub: '#bad3ad', sand: '#efe4cc'},
      GROUND,
    ),
    'fill-opacity': 0.88,
  });
  paint(at('parks'), {'fill-color': '#b8dcae', 'fill-opacity': 0.88});
  paint(at('water'), {'fill-color': '#a1d3e2'});
  paint(at('waterway'), {'line-color': '#a1d3e2', 'line-width': byZoom([10, 1], [14, 2], [18, 4])});

  const rail: Omit<DraftLayer, 'id'> = {
    type: 'line',
    source: 'city',
    'source-layer': 'transportation',
    filter: expression('==', get('class'), 'rail'),
  };
  // Below zoom 14 the tracks are a plain line; from there a lighter dashed line is added, with
  // dashes and gaps of four line widths, here 4 pixels each.
  insertBefore(
    style,
    'roads-edge',
    {
      ...rail,
      id: 'dispatch-rail',
      minzoom: 11,
      paint: {'line-color': '#99978e', 'line-width': byZoom([11, 0.8], [15, 1.8], [18, 3])},
    },
    {
      ...rail,
      id: 'dispatch-rail-ties',
      minzoom: 14,
      paint: {'line-color': '#f6f5ea', 'line-width': 1, 'line-dasharray': [4, 4]},
    },
  );

  const streetColor = byProperty(
    'class',
    {'motorway trunk': '#efb677', primary: '#f5d485', secondary: '#f5e1a3', tertiary: '#faf0cb'},
    '#fffdf6',
  );
  const edgeColor = byProperty(
    'class',
    {'motorway trunk primary': '#bc9d66', 'secondary tertiary': '#c5b790'},
    '#c7c9bd',
  );
  for (const id of ['roads', 'roads-edge', 'roads-provider'].filter(has)) {
    const layer = at(id);
    layer.minzoom = 10;
    layer.filter = ROADS;
    paint(layer, {'line-color': id === 'roads-edge' ? edgeColor : streetColor, 'line-opacity': 1});
  }
  // Placed earlier in the list, these roads are drawn beneath the edges.
  if (has('roads-provider')) moveBefore(style, 'roads-provider', 'roads-edge');

  const paths = at('paths');
  paths.minzoom = 14;
  // Replaces the whole paint, so no property of the earlier one remains.
  paths.paint = {'line-color': '#ad9581', 'line-width': byZoom([14, 0.65], [18, 1.8]), 'line-dasharray': [2, 2]};

  const footprints = at('building-flat');
  footprints.minzoom = 13;
  paint(footprints, {
    'fill-color': '#cfcabf',
    'fill-outline-color': '#bcb8ad',
    'fill-opacity': byZoom([13, 0.38], [14.5, 0.9], [16, 1]),
  });
  // Made invisible through its opacity; the layer itself stays in the style.
  paint(at('building-contact'), {'line-opacity': 0});
  paint(at('buildings-3d'), {'fill-extrusion-color': '#cdc7bc'});

  const streets = at('street-names');
  // A layer's minzoom is inclusive and its maxzoom exclusive, so at exactly 14.5 these names show
  // and those of the avenues no longer do.
  streets.minzoom = 14.5;
  lay(streets, {'text-size': byZoom([14, 10], [17, 12.5])});
  // Spread into a new object for each layer, so that a later change to one paint does not reach
  // the others.
  streets.paint = {...INK};
  const avenues = at('flat-avenue-names');
  avenues.maxzoom = 14.5; // the street names take over
  avenues.paint = {...INK};

  const districts = at('district-names');
  districts.maxzoom = 17;
  districts.filter = isOneOf('class', 'city town village suburb quarter neighbourhood');
  // Lower sort keys are placed first: where labels collide, a city with 0 goes before a suburb
  // with 3. A neighbourhood has no entry and gets 5.
  lay(districts, {
    'text-field': bulgarianName,
    'symbol-sort-key': byProperty('class', {city: 0, town: 1, village: 2, suburb: 3, quarter: 4}, 5),
  });
  // The colour must follow the spread, or the shared ink would override it.
  districts.paint = {...INK, 'text-color': '#58685b', 'text-opacity': 0.95};

  at('flat-place-names').paint = {...INK, 'text-color': '#536955'};
  at('flat-river-names').paint = {...INK, 'text-color': '#366c84'};
  for (const id of ['flat-avenue-names', 'flat-place-names', 'flat-river-names']) lay(at(id), {visibility: 'visible'});
  return style;
}
