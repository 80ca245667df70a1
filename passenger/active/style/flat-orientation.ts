/*
 * Builds the symbol layers that help a reader orient on a flat map, and draws the icons that they
 * ask for. Expressions shared at the top sort each place into a group, and that group decides from
 * which zoom it shows, which icon it names and how early it is placed. The icon's name carries the
 * group into `supplyOrientationIcon`, which draws the picture when the renderer lacks it. The
 * group names in the expressions and the keys of `PICTOGRAMS` therefore have to stay the same.
 */
import type {SymbolLayerSpecification} from 'maplibre-gl';
import {placeInk, supplyPlaceIcon} from '../places/passenger-places.ts';
import {addDiscIcon, type IconMap} from './disc-icon.ts';
import {
  bulgarianName,
  byZoom,
  type Expression,
  expression,
  get,
  isOneOf,
  type StyleValue,
} from './style-expressions.ts';

const rank = expression('to-number', get('rank'), 9);
const isHub = isOneOf('subclass', 'station bus_station airport ferry_terminal');
const isStop = expression('==', get('subclass'), 'bus_stop');

/** The first that fits wins. */
const group = expression(
  'case',
  ['any', ['==', get('class'), 'railway'], isHub, isStop],
  'transit',
  ['==', get('class'), 'hospital'],
  'health',
  ['any', ['==', get('class'), 'park'], isOneOf('subclass', 'park garden')],
  'park',
  [
    'any',
    isOneOf('class', 'attraction college museum stadium town_hall'),
    isOneOf('subclass', 'university college museum theatre stadium mall townhall'),
  ],
  'place',
  '',
);

/**
 * A line or place without a usable name would only take up room, so each of the three layers
 * filters on this.
 */
const named = expression('!=', bulgarianName, '');
/**
 * The renderer evaluates a filter's zoom per tile, in whole steps, so the limits passed in are
 * whole numbers.
 */
const from = (zoom: number) => expression('>=', ['zoom'], zoom);
const rankedAtMost = (limit: number) => expression('<=', rank, limit);

/**
 * Stations and the like show as soon as the layer does, whatever their rank. A park of rank 2
 * follows at 14, a museum of rank 4 at 15, and one of rank 8 only at 17. Bus stops have to pass
 * the extra line: zoom 17 and a rank of at most 2.
 */
const placeFilter = expression(
  'all',
  named,
  ['!=', group, ''],
  ['any', ['!', isStop], ['all', from(17), rankedAtMost(2)]],
  [
    'any',
    ['all', ['==', group, 'transit'], isHub],
    ['all', from(14), isOneOf('subclass', 'park hospital'), rankedAtMost(2)],
    ['all', from(15), rankedAtMost(5)],
    from(17),
  ],
);

/**
 * Names of avenues, rivers and places that orient on a flat map. They stay hidden until a map is shown flat. The
 * avenue names end where the street names begin.
 */
export function flatOrientationLayers(streets: SymbolLayerSpecification): SymbolLayerSpecification[] {
  const text = {
    visibility: 'none',
    'text-field': bulgarianName,
    'text-font': ['Noto Sans Regular'],
    'text-pitch-alignment': 'viewport',
    'text-size': byZoom([13, 11.5], [17, 13]),
    'text-max-width': 10,
    'text-padding': 5,
  } as const;
  // Starting colours only: the flat profile writes its own over them for the current theme. Each
  // layer gets its own copy.
  const ink = {
    'text-color': '#dce4e7',
    'text-opacity': 1,
    'text-halo-color': '#172129',
    'text-halo-width': 1.4,
    'text-halo-blur': 0,
  };
  // A layer's `maxzoom` is exclusive and `minzoom` inclusive, so avenue names stop exactly where
  // street names start; without a `minzoom` on the streets they have no upper end. The sort key
  // adds an offset per group to the rank, and smaller keys are placed first: a station of rank 5
  // gets 5, a hospital of rank 2 gets 14, a museum of rank 1 gets 37.
  return [
    {
      id: 'flat-avenue-names',
      type: 'symbol',
      source: streets.source,
      'source-layer': 'transportation_name',
      minzoom: 13,
      ...(streets.minzoom !== undefined && {maxzoom: streets.minzoom}),
      filter: expression('all', isOneOf('class', 'motorway trunk primary'), named),
      layout: {...text, 'text-font': ['Noto Sans Regular'], 'symbol-placement': 'line', 'symbol-spacing': 520},
      paint: {...ink},
    },
    {
      id: 'flat-river-names',
      type: 'symbol',
      source: 'city',
      'source-layer': 'waterway',
      minzoom: 12,
      filter: expression('all', ['==', get('class'), 'river'], named),
      layout: {
        ...text,
        'text-font': ['Noto Sans Regular'],
        'symbol-placement': 'line',
        'symbol-spacing': 300,
        'text-letter-spacing': 0.09,
      },
      paint: {...ink},
    },
    {
      id: 'flat-place-names',
      type: 'symbol',
      source: 'city',
      'source-layer': 'poi',
      minzoom: 13,
      filter: placeFilter,
      layout: {
        ...text,
        'text-font': ['Noto Sans Regular'],
        'icon-image': expression('concat', 'orientation-', group),
        'icon-optional': true,
        'text-anchor': 'left',
        'text-offset': [0.88, 0],
        'symbol-sort-key': expression('+', rank, ['match', group, 'transit', 0, 'health', 12, 'park', 24, 36]),
      },
      paint: {...ink},
    },
  ];
}

/** The ink of place names by their kind; `fallback` for a feature of no kind. */
export function passengerLandmarkInk(
  tone: (dark: string, light: string) => StyleValue,
  fallback: StyleValue,
): Expression {
  return placeInk(tone, fallback);
}

/** Disc colour and pictogram of the orientation icons, in a box of 20 × 20. */
const PICTOGRAMS: Readonly<Record<string, {fill: string; path: string}>> = {
  transit: {fill: '#416a91', path: 'M6 4.5H14V12.5H6Z M6 9H14 M8 15L9 13 M12 13L13 15'},
  health: {fill: '#985567', path: 'M10 5.5V14.5 M5.5 10H14.5'},
  park: {fill: '#43765d', path: 'M6 13C4 8 9 6 14 5C14 11 13 15 7 13 M5.5 15L11.5 9'},
  place: {fill: '#79618d', path: 'M4.5 8L10 5L15.5 8Z M6.5 10V13 M10 10V13 M13.5 10V13 M5 15H15'},
};

/** Draws the icon that the renderer misses, if it is one of ours. */
export function supplyOrientationIcon(map: IconMap, id: string): void {
  // Place icons have their own artist; such an id then leaves at the next line because its prefix
  // differs.
  if (id.startsWith('destination-')) supplyPlaceIcon(map, id);
  if (!id.startsWith('orientation-')) return;
  const key = id.slice('orientation-'.length);
  // Looks at own keys only, so an id ending in a name that objects inherit, such as `constructor`,
  // finds no icon.
  const icon = Object.hasOwn(PICTOGRAMS, key) ? PICTOGRAMS[key] : undefined;
  // The renderer reports an error when an image is added twice under one name.
  if (!icon || map.hasImage(id)) return;
  addDiscIcon(map, id, {...icon, height: 40, radius: 7.8, rim: ['rgba(232,240,242,.5)', 0.7], line: 1.5});
}
