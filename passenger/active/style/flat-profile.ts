/*
 * Turns a theme weight and a kind of map into the paint and layout that layers should have, keyed
 * by layer id. A palette is chosen first, its dark and light colours are mixed for the theme, and
 * the results are combined into expressions and stored per layer. Nothing is written to a map
 * here: callers apply the looks, and may drop or change some of them first. The theme is fixed in
 * the result, so another theme needs another profile.
 */
import {placeEdgeOpacity} from '../places/passenger-places.ts';
import {STONE_PAVING_TYPES} from '../roads/pavement.ts';
import {passengerLandmarkInk} from './flat-orientation.ts';
import {
  mappedPassengerSurfaceColor,
  passengerFootprintPaint,
  passengerPathDetailOpacity,
  passengerRoadDetailOpacity,
  passengerThemeColor,
} from './native-graphite.ts';
import {passengerStreetName, passengerStreetSize} from './street-labels.ts';
import {bulgarianName, byProperty, byZoom, expression, isOneOf, type StyleProperties} from './style-expressions.ts';

/**
 * What a layer should get. The code that applies it skips a layer whose look is still the same
 * object, so a look changed in place after use would not reach the map.
 */
export interface LayerLook {
  readonly paint: StyleProperties;
  /**
   * Absent when the look has no wish about layout; the layer then keeps what the style gave it.
   */
  readonly layout?: StyleProperties;
}

/**
 * Theme weight 0 gives the first colour, 1 the second.
 */
type Pair = readonly [dark: string, light: string];

/**
 * The keys also feed the `Palette` type, so a road class added here becomes part of each palette.
 */
const ROADS = {
  edge: ['#222222', '#888888'],
  tunnel: ['#383838', '#bfbfbf'],
  primary: ['#929292', '#ffffff'],
  secondary: ['#707070', '#fafafa'],
  tertiary: ['#555555', '#f5f5f5'],
  local: ['#494949', '#f3f3f3'],
  service: ['#393939', '#ececec'],
} as const;

/**
 * No key is optional, so a palette that lacks a colour fails the type check.
 */
type Palette = Readonly<
  Record<
    keyof typeof ROADS | 'ground' | 'park' | 'water' | 'parking' | 'path' | 'footprint' | 'rim' | 'ink' | 'halo',
    Pair
  >
>;

const PASSENGER: Palette = {
  ...ROADS,
  ground: ['#191b1d', '#dce0e2'],
  park: ['#283c30', '#bfd1bf'],
  water: ['#234661', '#81b6d7'],
  parking: ['#303035', '#d2d8dc'],
  path: ['#626262', '#989898'],
  footprint: ['#404146', '#b3b4bb'],
  rim: ['#53545a', '#9697a0'],
  ink: ['#e1e3e8', '#31323a'],
  halo: ['#202125', '#f0f0f2'],
};

/**
 * Ground, park, primary and local roads are not listed, so they come from the passenger's palette:
 * a change there also changes the flat operational map.
 */
const OPERATIONAL: Palette = {
  ...PASSENGER,
  edge: ['#252c31', '#888888'],
  tunnel: ['#292929', '#bfbfbf'],
  secondary: ['#676767', '#fafafa'],
  tertiary: ['#575757', '#f5f5f5'],
  service: ['#3f3f3f', '#ececec'],
  water: ['#213e4e', '#9cc4d5'],
  parking: ['#23272a', '#d2d8dc'],
  path: ['#666666', '#989898'],
  footprint: ['#383b3d', '#bec2c5'],
  rim: ['#62686b', '#a8b0b4'],
  ink: ['#f0f3f5', '#202d36'],
  halo: ['#161b1f', '#f5f7f8'],
};

/** An operational map in 3D: quieter streets on a deeper ground. */
const OPERATIONAL_SPATIAL: Palette = {
  ...OPERATIONAL,
  ground: ['#111315', '#edf0f2'],
  park: ['#233a2e', '#b9d1c1'],
  water: ['#1c3341', '#a7c1ce'],
  primary: ['#767676', '#939393'],
  secondary: ['#676767', '#a1a1a1'],
  tertiary: ['#575757', '#adadad'],
  local: ['#494949', '#b6b6b6'],
  service: ['#3f3f3f', '#c0c0c0'],
  footprint: ['#383b3d', '#c9cdd0'],
  rim: ['#62686b', '#8f969b'],
};

/**
 * Passenger maps only; elsewhere main roads are edged like the others.
 */
const MAIN_ROAD_CASING: Pair = ['#554838', '#ac8c63'];
const STONE_PATH: Pair = ['#736b61', '#9a8778'];
/**
 * Not used over photos, where avenue names take the plain label's colour.
 */
const AVENUE_NAMES: Pair = ['#e2c6a4', '#72563b'];
const RIVER_NAMES: Pair = ['#90c5d6', '#306375'];
/**
 * One colour instead of a pair, because a photo does not change with the theme.
 */
const RIVER_NAMES_ON_PHOTOS = '#b8e3f6';
/**
 * Operational maps only; passenger landmarks use the common label colour in this profile.
 */
const LANDMARK_NAMES: Pair = ['#cdd7df', '#3c515f'];

/**
 * Fixed colours for the same reason as the river names above: light letters with a dark halo in
 * both themes.
 */
const PHOTO_LABEL = {
  'text-color': '#f6f8f6',
  'text-opacity': 1,
  'text-halo-color': '#1b2324',
  'text-halo-width': 1.45,
  'text-halo-blur': 0.35,
};

/** CSS pixels of halo that close round a street's name: it also stands on the route, dark by day and bright by night. */
const ON_ROUTE = 2;

/**
 * Footprints start faint and double from 0.24 to 0.48 between zoom 14.5 and 15.5. On a flat map no
 * volume stands on them, so they have to end opaque.
 */
const FLAT_FOOTPRINTS = byZoom([13, 0.18], [13.4, 0.2], [14.5, 0.24], [15.5, 0.48], [16, 0.69], [17.5, 1]);

interface ProfileOptions {
  /** Passenger colours; otherwise those of the sibling clients' working maps. */
  passenger?: boolean;
  /**
   * Changes label colours only, and for operational maps only those of the rivers.
   */
  satellite?: boolean;
  /**
   * For a map with volumes: footprints keep the opacity of their own paint, and district names are
   * fully opaque.
   */
  spatial?: boolean;
}

/** What makes a readable street map of the 3D city's layers, by layer id. */
export function flatProfile(theme: number, options: ProfileOptions = {}): ReadonlyMap<string, LayerLook> {
  const {passenger = false, satellite = false, spatial = false} = options;
  // `passenger` wins over `spatial` in the choice of colours.
  const palette = passenger ? PASSENGER : spatial ? OPERATIONAL_SPATIAL : OPERATIONAL;
  const tone = (dark: string, light: string) => passengerThemeColor(dark, light, theme);
  const mixed = (pair: Pair) => tone(...pair);
  const color = (entry: keyof Palette) => mixed(palette[entry]);

  // The operational label sets no blur, so the style's own value stays in force there.
  const label: StyleProperties = !passenger
    ? {'text-color': color('ink'), 'text-opacity': 1, 'text-halo-color': color('halo'), 'text-halo-width': 1.8}
    : satellite
      ? PHOTO_LABEL
      : {
          'text-color': color('ink'),
          'text-opacity': 1,
          'text-halo-color': color('halo'),
          'text-halo-width': 1.05,
          'text-halo-blur': 0.25,
        };
  const ownInk = passenger && !satellite;
  // Places are coloured by kind only on a drawn passenger map. Over photos and on operational maps
  // this is the plain label.
  const placeLabel = ownInk ? {...label, 'text-color': passengerLandmarkInk(tone, color('ink'))} : label;

  // Other classes take the colour of the ground and so blend into it.
  const greens = byProperty('class', {'wood grass scrub park forest': color('park')}, color('ground'));
  const roadColor = byProperty(
    'class',
    {
      'motorway trunk primary': color('primary'),
      secondary: color('secondary'),
      tertiary: color('tertiary'),
      service: color('service'),
    },
    color('local'),
  );
  const detail = passengerRoadDetailOpacity();
  // Edges fade in from nothing at zoom 13 to 0.65 for main and secondary roads at 15, and 0.35 for
  // tertiary ones; smaller roads stay without. Secondary roads share the opacity of the main ones,
  // but not their warm passenger colour.
  const casing: StyleProperties = {
    'line-color': passenger
      ? byProperty('class', {'motorway trunk primary': mixed(MAIN_ROAD_CASING)}, color('edge'))
      : color('edge'),
    'line-opacity': byZoom(
      [13, 0],
      [15, byProperty('class', {'motorway trunk primary secondary': 0.65, tertiary: 0.35}, 0)],
    ),
  };
  const footprint = passengerFootprintPaint(color('footprint'), color('rim'));
  const surfaces = {parking: color('parking'), water: color('water'), ground: color('ground')};

  const looks = new Map<string, LayerLook>();
  // The ids of one call share the same paint object. A second call for an id replaces its look, it
  // does not add to it.
  const look = (ids: string, paint: StyleProperties, layout?: StyleProperties) => {
    for (const id of ids.split(' ')) looks.set(id, layout ? {paint, layout} : {paint});
  };

  look('ground', {'background-color': color('ground')});
  look('land land-use', {'fill-color': greens});
  look('parks canopy-cover-flat', {'fill-color': color('park')});
  look('environment-surfaces', {
    'fill-color': passenger
      ? mappedPassengerSurfaceColor({...surfaces, weight: theme, spatial: false})
      : byProperty(
          'kind',
          {'grass park garden woodland scrub': color('park'), parking: surfaces.parking, fountain: surfaces.water},
          surfaces.ground,
        ),
  });
  look('roads roads-provider roads-detail roads-bridge roads-detail-bridge', {
    'line-color': roadColor,
    'line-opacity': detail,
  });
  look('roads-edge roads-detail-edge', casing);
  // Bridge edges follow the opacity of the road itself instead of the casing's, so small roads get
  // an edge on bridges too.
  look('roads-bridge-edge roads-detail-bridge-edge', {'line-color': color('edge'), 'line-opacity': detail});
  look('roads-tunnel', {'line-color': color('tunnel'), 'line-opacity': detail});
  look('paths paths-bridge', {
    'line-color': passenger
      ? expression('case', isOneOf('surface', STONE_PAVING_TYPES.join(' ')), mixed(STONE_PATH), color('path'))
      : color('path'),
    'line-opacity': passengerPathDetailOpacity(),
  });
  // Opacity 0 takes the layer out of sight without touching its visibility.
  look('roads-readability-edge', {'line-color': roadColor, 'line-opacity': 0});
  look('building-contact override-building-contact', {'line-opacity': passenger ? 0.08 : 0.12});
  look(
    'building-flat building-flat-backdrop override-building-flat',
    spatial ? footprint : {...footprint, 'fill-opacity': FLAT_FOOTPRINTS},
  );
  look('water', {'fill-color': color('water')});
  look('waterway', {'line-color': color('water')});

  // The wider halo has to come after the spread, or the label's 1.05 would win. The blur still
  // comes from the label.
  look(
    'street-names',
    passenger ? {...label, 'text-halo-width': ON_ROUTE} : label,
    passenger
      ? {
          'text-field': passengerStreetName,
          'text-size': passengerStreetSize,
          'text-rotation-alignment': 'map',
          'symbol-spacing': 550,
        }
      : {'text-size': byZoom([14, 12], [16, 13], [18, 14])},
  );
  // Below zoom 13 cities and towns are named as well; from 13 their text is empty, while smaller
  // districts keep theirs. The opacity after the spread replaces the label's 1.
  look(
    'district-names',
    {...label, 'text-opacity': spatial ? 1 : 0.82},
    {
      // From here on the screen is inside the city: its name says nothing more.
      'text-field': expression(
        'step',
        ['zoom'],
        bulgarianName,
        13,
        byProperty('class', {'city town': ''}, bulgarianName),
      ),
      'text-padding': 12,
      'text-letter-spacing': 0.045,
      'text-size': byZoom([11, 12], [15, 13], [17, 14]),
    },
  );
  // These layers are born hidden, and this is what switches them on. When the look is dropped, the
  // earlier `none` is put back.
  const shown = {visibility: 'visible'};
  look('flat-avenue-names', ownInk ? {...label, 'text-color': mixed(AVENUE_NAMES)} : label, shown);
  look('flat-place-names', passenger ? {...placeLabel, 'text-opacity': placeEdgeOpacity} : placeLabel, shown);
  look('flat-river-names', {...label, 'text-color': satellite ? RIVER_NAMES_ON_PHOTOS : mixed(RIVER_NAMES)}, shown);
  look(
    'landmark-names',
    passenger ? {...label, 'text-opacity': placeEdgeOpacity} : {...label, 'text-color': mixed(LANDMARK_NAMES)},
    {'text-size': 12.5},
  );
  // May name layers that a map does not have, so whoever applies it has to check for each one
  // first.
  return looks;
}
