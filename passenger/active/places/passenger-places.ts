import type {SymbolLayerSpecification} from 'maplibre-gl';
import {addDiscIcon, type IconMap} from '../style/disc-icon.ts';
import {bulgarianName, byZoom, type Expression, expression, get, type StyleValue} from '../style/style-expressions.ts';

interface PlaceGroup {
  types: string;
  zoom: number; // shown from here
  dark: string; // label ink by night
  light: string; // and by day
  fill: string; // of the icon's disc
  path: string; // pictogram in a box of 20 × 20
}

/** The kinds of places that the passenger maps name. A place belongs to one group only. */
const GROUPS: Readonly<Record<string, PlaceGroup>> = {
  transit: {
    types: 'station bus_station airport aerodrome ferry_terminal',
    zoom: 13,
    dark: '#aecdf4',
    light: '#355777',
    fill: '#426185',
    path: 'M6 4.5h8v8H6z M6 9h8 M8 15l1-2 M12 13l1 2',
  },
  park: {
    types: 'park garden nature_reserve',
    zoom: 14,
    dark: '#afd0ae',
    light: '#3b604b',
    fill: '#456c51',
    path: 'M6 13c-2-5 3-7 8-8 0 6-1 10-7 8 M5.5 15l6-6',
  },
  health: {
    types: 'hospital clinic',
    zoom: 14,
    dark: '#edb6b5',
    light: '#843e4b',
    fill: '#914957',
    path: 'M10 5.5v9 M5.5 10h9',
  },
  campus: {
    types: 'university college school',
    zoom: 15,
    dark: '#b8c5ed',
    light: '#484f78',
    fill: '#555d85',
    path: 'M3.5 8l6.5-3 6.5 3-6.5 3z M6.5 10v3q3.5 2.5 7 0v-3',
  },
  culture: {
    types: 'museum theatre gallery arts_centre archaeological_site attraction townhall library',
    zoom: 15,
    dark: '#d3c0e0',
    light: '#6f527c',
    fill: '#775b84',
    path: 'M4 8l6-3 6 3z M6.5 10v3 M10 10v3 M13.5 10v3 M5 15h10',
  },
  sport: {
    types: 'stadium sports_centre swimming_pool',
    zoom: 15,
    dark: '#99d5d3',
    light: '#326367',
    fill: '#3c7276',
    path: 'M4.5 6.5h11v7h-11z M10 6.5v7 M8.2 10a1.8 1.8 0 1 0 3.6 0a1.8 1.8 0 1 0-3.6 0',
  },
  shopping: {
    types: 'mall marketplace supermarket',
    zoom: 15,
    dark: '#dfc19d',
    light: '#735737',
    fill: '#796146',
    path: 'M5.5 8h9l.8 7H4.7z M7.7 8V7a2.3 2.3 0 1 1 4.6 0v1',
  },
  hotel: {
    types: 'hotel hostel guest_house',
    zoom: 16,
    dark: '#b7c9dd',
    light: '#4b6078',
    fill: '#526982',
    path: 'M4.5 5.5v9 M4.5 12h11v2.5 M6.5 8.5h2v2h-2z M10.5 8.5h4.5v2h-4.5z',
  },
  food: {
    types: 'restaurant cafe bakery',
    zoom: 17,
    dark: '#ecc0a5',
    light: '#855534',
    fill: '#8b5a40',
    path: 'M5.5 5v4a1.8 1.8 0 0 0 3.6 0V5 M7.3 5v10 M14 5c-2 2-2.7 4-2.7 6H14 M14 5v10',
  },
  pharmacy: {
    types: 'pharmacy',
    zoom: 17,
    dark: '#a4d5c6',
    light: '#386356',
    fill: '#467667',
    path: 'M6.3 9.5l4-4a2.8 2.8 0 0 1 4 4l-4 4a2.8 2.8 0 0 1-4-4z M8.5 7.5l4 4',
  },
  stop: {
    types: 'bus_stop tram_stop',
    zoom: 17,
    dark: '#aecdf4',
    light: '#355777',
    fill: '#426185',
    path: 'M6 5h8v7H6z M6 9h8 M7 12v2 M13 12v2',
  },
};

const groups = Object.entries(GROUPS);

/** Every kind of place that some group shows. */
export const passengerPlaceTypes: ReadonlySet<string> = new Set(groups.flatMap(([, {types}]) => types.split(' ')));

const FAR = 24; // a zoom that no map reaches
const PLAIN_RANK = 9; // of a place without a rank; smaller is more prominent

const group = expression(
  'match',
  ['coalesce', get('subclass'), get('class'), ''],
  ...groups.flatMap(([key, {types}]) => [types.split(' '), key]),
  ['match', get('class'), 'railway', 'transit', 'hospital', 'health', 'park', 'park', 'college', 'campus', ''],
);
const rank = expression('to-number', get('rank'), PLAIN_RANK);
const groupZoom = expression('match', group, ...groups.flatMap(([key, {zoom}]) => [key, zoom]), FAR);

const filter = expression(
  'all',
  ['!=', bulgarianName, ''],
  ['>=', ['zoom'], groupZoom],
  ['any', ['>=', ['zoom'], 17], ['<=', rank, PLAIN_RANK], ['match', group, ['transit', 'park', 'health'], true, false]],
);

/** Places fade near the edges of the map; whoever follows the camera writes the state. */
export const placeEdgeOpacity = expression('number', ['feature-state', 'placeEdge'], 1);

/** The ink of each group, mixed by the caller for the hour of the day. */
export function placeInk(tone: (dark: string, light: string) => StyleValue, fallback: StyleValue): Expression {
  return expression('match', group, ...groups.flatMap(([key, {dark, light}]) => [key, tone(dark, light)]), fallback);
}

export const placeFonts = [
  {url: '/shared/fonts/manrope-cyrillic-wght-normal.woff2', 'unicode-range': ['U+0400-052F']},
  {
    url: '/shared/fonts/manrope-latin-wght-normal.woff2',
    'unicode-range': ['U+0000-024F', 'U+2000-206F', 'U+20AC', 'U+2116'],
  },
];

export const placeIcon = (spatial: boolean) =>
  expression('concat', spatial ? 'destination-depth-' : 'destination-flat-', group);

type PlaceSymbol = Required<Pick<SymbolLayerSpecification, 'minzoom' | 'filter' | 'layout' | 'paint'>>;

/** How places look on the 3D map (pins) or the flat one (discs). The layer starts hidden. */
export function placeSymbol(spatial = false): PlaceSymbol {
  return {
    minzoom: 13,
    filter,
    layout: {
      visibility: 'none',
      'icon-image': placeIcon(spatial),
      'icon-size': spatial ? 1.06 : 1,
      'icon-pitch-alignment': 'viewport',
      'icon-rotation-alignment': 'viewport',
      'icon-padding': 5,
      'text-optional': true,
      'text-field': bulgarianName,
      'text-font': ['Ostrel Places'],
      'text-anchor': 'left',
      'text-offset': spatial ? [0.91, -0.09] : [0.91, 0],
      'text-padding': 4,
      'text-max-width': 10,
      'text-max-angle': 25,
      'text-size': byZoom([13, 11.5], [18, 13]),
      'text-pitch-alignment': 'viewport',
      'symbol-sort-key': expression('+', ['*', groupZoom, 12], rank),
    },
    paint: {
      'icon-opacity': placeEdgeOpacity,
      'text-opacity': placeEdgeOpacity,
      'text-color': '#dae1e3',
      'text-halo-color': '#22242a',
      'text-halo-width': 1.1,
      'text-halo-blur': 0.2,
    },
  };
}

/** Draws a place's icon when the renderer first asks for it; without a drawing context the name stands alone. */
export function supplyPlaceIcon(map: IconMap, id: string): void {
  const [, form, key = ''] = /^destination-(depth|flat)-([a-z]+)$/.exec(id) ?? [];
  const place = Object.hasOwn(GROUPS, key) ? GROUPS[key] : undefined;
  if (!place || map.hasImage(id)) return;
  const {fill, path} = place;
  const standOnGround = (context: CanvasRenderingContext2D) => {
    context.fillStyle = 'rgba(16,21,28,.24)';
    context.beginPath();
    context.ellipse(10, 18, 5, 1.25, 0, 0, Math.PI * 2);
    context.fill();
    context.fillStyle = fill;
    context.fill(new Path2D('M7.5 15L10 18.7L12.5 15z'));
  };
  addDiscIcon(map, id, {
    height: 44,
    radius: 7.9,
    fill,
    rim: ['#e7eaf0', 0.85],
    path,
    line: 1.45,
    ...(form === 'depth' && {beneath: standOnGround}),
  });
}
