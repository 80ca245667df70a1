/*
 * Produces MapLibre paint for the renderer's own layers at a theme weight from 0 (night) to 1
 * (day), for a passenger or a driver. The weight picks or computes a palette, which is then spread
 * over layer ids as paint expressions. At both ends palette and paint are fixed and built once; in
 * between, each call lights the materials with the shaders' formulas and builds new paint. The
 * colour of extruded buildings assumes a certain light, so `passengerNativeLight` belongs with the
 * same weight and driver flag. Names, edges and contacts are blended separately from night and day
 * pairs.
 */
import type {LightSpecification} from 'maplibre-gl';
import {
  mix,
  type Rgb,
  SCENE_LIGHT_FOG,
  SOFT_LIGHT_PROFILE,
  sceneThemeMaterial,
  sceneThemeWeight,
} from '../appearance/scene-theme.ts';
import {cityDepthAmount} from '../buildings/city-depth.ts';
import {passengerLandmarkInk} from './flat-orientation.ts';
import {
  GRAPHITE_LIGHT,
  graphiteDiffuseCoefficients,
  graphiteMaterials,
  graphiteSatinResponse,
} from './graphite-materials.ts';
import {byProperty, byZoom, type Expression, type StyleProperties, type StyleValue} from './style-expressions.ts';

/*
 * Paint of the renderer's own layers. From close by, lit surfaces of our own lie over them, so at every theme weight
 * these colours equal what the light makes of the materials; otherwise a seam shows where one gives way to the other.
 */

const KEYS = [
  'ground',
  'park',
  'open',
  'railway',
  'majorRoad',
  'primaryRoad',
  'secondaryRoad',
  'tertiaryRoad',
  'localRoad',
  'parking',
  'water',
  'waterway',
  'path',
  'tunnel',
  'building',
  'footprint',
  'footprintEdge',
] as const;

/**
 * Each name in `KEYS` is required, so a new one has to be given a colour in both passenger tables
 * and in the computed palette before this compiles.
 */
export type NativePalette = Readonly<Record<(typeof KEYS)[number], string>>;
/** Paint by layer id. */
export type LayerPaint = Readonly<Record<string, StyleProperties>>;

/**
 * Shown as it stands at weight 0. The computed palette has to arrive here within one level per
 * channel, so a change to a night material or to the light calls for new values here too. Primary
 * road, waterway and tunnel repeat major road, water and local road because the computed palette
 * copies them in the same way.
 */
export const PASSENGER_NATIVE_GRAPHITE: NativePalette = Object.freeze({
  ground: '#121212',
  park: '#202a23',
  open: '#151515',
  railway: '#1c1c1c',
  majorRoad: '#464646',
  primaryRoad: '#464646',
  secondaryRoad: '#393939',
  tertiaryRoad: '#343434',
  localRoad: '#2e2e2e',
  parking: '#191919',
  water: '#143145',
  waterway: '#143145',
  path: '#030303',
  tunnel: '#2e2e2e',
  building: '#141415',
  footprint: '#2b2d30',
  footprintEdge: '#18191b',
});

/**
 * Roads, water and paths are inherited, as the driver's materials leave them alone too.
 */
const OPERATIONAL_NATIVE_GRAPHITE: NativePalette = Object.freeze({
  ...PASSENGER_NATIVE_GRAPHITE,
  ground: '#1d1e1f',
  park: '#27362a',
  open: '#1c1d1e',
  railway: '#191a1c',
  parking: '#18191b',
  building: '#101113',
  footprint: '#222425',
  footprintEdge: '#101113',
});

/**
 * The other end, shown as it stands at weight 1 and bound to the lit materials in the same way.
 */
export const PASSENGER_NATIVE_PORCELAIN: NativePalette = Object.freeze({
  ground: '#c8ccd2',
  park: '#adc1b0',
  open: '#c5c9cf',
  railway: '#c0c6cd',
  majorRoad: '#9a9a9a',
  primaryRoad: '#9a9a9a',
  secondaryRoad: '#a5a5a5',
  tertiaryRoad: '#a9a9a9',
  localRoad: '#aeaeae',
  parking: '#b4b9bf',
  water: '#94bad2',
  waterway: '#94bad2',
  path: '#bcbcbc',
  tunnel: '#aeaeae',
  building: '#e4e9ee',
  footprint: '#d9dde2',
  footprintEdge: '#a8b1bd',
});

/**
 * Buildings are the one entry computed from the renderer's light, and by day that light is 0.28
 * for a driver against 0.48 for a passenger.
 */
const OPERATIONAL_NATIVE_PORCELAIN: NativePalette = Object.freeze({...PASSENGER_NATIVE_PORCELAIN, building: '#dce0e5'});

// ── Colours ──────────────────────────────────────────────────────────────────────────────────────────────────────

type Levels = readonly [red: number, green: number, blue: number]; // 0 to 255

/**
 * Expects exactly six digits after the sign: `#143145` gives 20, 49 and 69, while a short form
 * such as `#abc` would be split in the wrong places.
 */
function levels(color: string): Levels {
  const value = Number.parseInt(color.slice(1), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/**
 * Clamping comes first because callers may pass levels outside 0 to 255, as the tertiary road's
 * offset or a solved roof paint can. Padding keeps 3 as `03`.
 */
function hex(channels: readonly number[]): string {
  const digits = channels.map(channel =>
    Math.round(Math.min(255, Math.max(0, channel)))
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${digits.join('')}`;
}

/**
 * Takes channels from 0 to 1 and scales them as they are, with no gamma step.
 */
const display = (color: Rgb) => hex(color.map(channel => channel * 255));

/** The one mix of a night and a day colour (`#rrggbb`) that the whole map uses. */
export function passengerThemeColor(dark: string, light: string, weight: number): string {
  const t = sceneThemeWeight(weight);
  // The ends hand back the given string, so a table colour comes through unchanged.
  if (t === 0) return dark;
  if (t === 1) return light;
  const to = levels(light);
  // At 0.25 a channel going from 18 to 200 becomes 63.5 and rounds to 64.
  return hex(levels(dark).map((channel, i) => channel * (1 - t) + (to[i] ?? 0) * t));
}

// ── What appears when ────────────────────────────────────────────────────────────────────────────────────────────

type RoadStop = readonly [zoom: number, tertiary: number, minor: number, service: number];

/** Main roads stand at every zoom; the finer net fades in, with no filter and no rebuilt source. */
function roadDetailOpacity(stops: readonly RoadStop[], maximum: number): Expression {
  // MapLibre accepts the zoom only as input of an outermost expression, so the choice by class
  // sits inside each stop. Classes not named here take the minor value. With a maximum of 0.6, a
  // service road at zoom 12 in the flat schedule gets 0.04 × 0.6 = 0.024; from 16.4 on every class
  // has the full maximum.
  return byZoom(
    ...stops.map(([zoom, tertiary, minor, service]): [number, StyleValue] => [
      zoom,
      byProperty(
        'class',
        {
          'motorway trunk primary secondary': maximum,
          tertiary: tertiary * maximum,
          service: service * maximum,
        },
        minor * maximum,
      ),
    ]),
    [16.4, maximum],
  );
}

export function passengerRoadDetailOpacity(maximum = 1): Expression {
  return roadDetailOpacity(
    [
      [12, 0.6, 0.16, 0.04],
      [14, 0.85, 0.42, 0.18],
      [15.5, 1, 0.9, 0.7],
    ],
    maximum,
  );
}

/** For the 3D map, which needs more of the net at middle zooms to hold its volumes together. */
export function spatialRoadDetailOpacity(maximum = 1): Expression {
  return roadDetailOpacity(
    [
      [12, 0.72, 0.3, 0.12],
      [14, 0.92, 0.64, 0.42],
      [15.5, 1, 0.94, 0.8],
    ],
    maximum,
  );
}

/**
 * Paths start later than the finer roads but are complete at the same zoom, 16.4.
 */
export const passengerPathDetailOpacity = () => byZoom([13.5, 0], [14.5, 0.15], [15.5, 0.45], [16.4, 1]);

/**
 * The outline begins in the fill's own colour, so no edge is seen up to zoom 15.5; by 16 it has
 * its own.
 */
export function passengerFootprintPaint(fill: string, edge: string): StyleProperties {
  return {
    'fill-color': fill,
    'fill-outline-color': byZoom([15.5, fill], [16, edge]),
    'fill-opacity': byZoom([13, 0.18], [13.4, 0.23], [13.65, 0.6], [14, 0.72], [15, 0.84], [16, 1]),
  };
}

/**
 * `parking`, `water` and `ground` must already be at the given weight. The weight is applied just
 * to the greens and the pedestrian areas, whose colours are written out below.
 */
interface MappedSurfaceColors {
  parking: string;
  water: string;
  ground: string;
  weight: number;
  spatial?: boolean;
}

export function mappedPassengerSurfaceColor(colors: MappedSurfaceColors): Expression {
  const {parking, water, ground, weight, spatial = true} = colors;
  // The 3D and the flat map differ by night and meet in one day colour.
  const tone = (spatialDark: string, flatDark: string, light: string) =>
    passengerThemeColor(spatial ? spatialDark : flatDark, light, weight);
  // A fountain takes the water colour, and a kind not listed here blends into the ground.
  return byProperty(
    'kind',
    {
      grass: tone('#28362a', '#303f30', '#becdad'),
      'woodland scrub': tone('#17251b', '#1f2e23', '#9eafa3'),
      'park garden': tone('#203026', '#293b2e', '#b3c5b1'),
      parking,
      pedestrian_area: tone('#272623', '#272623', '#c9c6be'),
      fountain: water,
    },
    ground,
  );
}

// ── Paint from a palette ─────────────────────────────────────────────────────────────────────────────────────────

const BUILDING_VOLUMES = [
  'buildings-3d',
  'override-buildings-3d',
  'buildings-overview-3d',
  'buildings-3d-startup',
  'override-buildings-overview-3d',
];
const ROADS = ['roads', 'roads-detail', 'roads-bridge', 'roads-detail-bridge'];

/**
 * Each id gets the same paint object, not a copy, so a change made through one id shows under the
 * others.
 */
function shared(ids: readonly string[], paint: StyleProperties): LayerPaint {
  return Object.fromEntries(ids.map(id => [id, paint]));
}

/** The colour of a street by its class. */
export function roadClassColor(palette: NativePalette): Expression {
  return byProperty(
    'class',
    {
      'motorway trunk': palette.majorRoad,
      primary: palette.primaryRoad,
      secondary: palette.secondaryRoad,
      tertiary: palette.tertiaryRoad,
    },
    palette.localRoad,
  );
}

/**
 * The palette has to be the one for this same weight. The weight itself serves the colours that no
 * palette holds, such as far roads and far homes, and a mismatch would mix two themes in one map.
 */
function palettePaint(palette: NativePalette, weight = 0, operationalDriver = false): LayerPaint {
  const tone = (dark: string, light: string) => passengerThemeColor(dark, light, weight);
  const farRoads = byProperty(
    'class',
    {
      'motorway trunk primary': tone('#929292', '#909090'),
      secondary: tone('#797979', '#9e9e9e'),
      tertiary: tone('#6a6a6a', '#a7a7a7'),
    },
    tone('#5b5b5b', '#aeaeae'),
  );
  const roadClasses = roadClassColor(palette);
  // Far out, roads are drawn in their own greys, much brighter than the palette by night: a
  // motorway has `#929292` against `#464646`. By zoom 16.4, where the finer roads also reach full
  // opacity, the palette has taken over, so the colour agrees with the lit surfaces seen from
  // close by.
  const roadColor = byZoom([12, farRoads], [16.4, roadClasses]);
  const landUse = {
    'wood grass scrub park forest': palette.park,
    industrial: palette.open,
    railway: palette.railway,
  };
  // Residential areas stand out at zoom 10 and have sunk into the ground colour by 13.2, as the
  // second stop has no entry for them.
  const farHomes = tone(operationalDriver ? '#292c2e' : '#212121', '#b9bfc3');
  const footprint = passengerFootprintPaint(palette.footprint, palette.footprintEdge);

  // A driver sees the various greens as one park colour, whereas the passenger's are told apart by
  // kind. Surfaces that show the same material share a palette entry throughout, so they can't
  // drift apart.
  return {
    ground: {'background-color': palette.ground},
    land: {
      'fill-color': byProperty('class', {'wood grass scrub park forest': palette.park}, palette.ground),
    },
    'land-use': {
      'fill-color': byZoom(
        [10, byProperty('class', {...landUse, residential: farHomes}, palette.ground)],
        [13.2, byProperty('class', landUse, palette.ground)],
      ),
    },
    ...shared(['parks', 'canopy-cover-flat'], {'fill-color': palette.park}),
    'environment-surfaces': {
      'fill-color': operationalDriver
        ? byProperty(
            'kind',
            {
              'grass park garden woodland scrub': palette.park,
              parking: palette.parking,
              fountain: palette.water,
            },
            palette.ground,
          )
        : mappedPassengerSurfaceColor({...palette, weight}),
    },
    water: {'fill-color': palette.water},
    waterway: {'line-color': palette.waterway},
    ...shared(ROADS, {'line-color': roadColor, 'line-opacity': spatialRoadDetailOpacity()}),
    'roads-provider': {'line-color': roadColor},
    'roads-readability-edge': {'line-color': roadClasses, 'line-opacity': 0},
    'roads-tunnel': {'line-color': palette.tunnel, 'line-opacity': spatialRoadDetailOpacity()},
    ...shared(['paths', 'paths-bridge'], {'line-color': palette.path, 'line-opacity': passengerPathDetailOpacity()}),
    ...shared(['building-flat', 'building-flat-backdrop', 'override-building-flat'], footprint),
    ...shared(BUILDING_VOLUMES, {'fill-extrusion-color': palette.building}),
  };
}

// ── Calibration between the two ends ─────────────────────────────────────────────────────────────────────────────

const UP: Rgb = [0, 0, 1];
/**
 * Points from the ground to the light, with x to the east, y to the south and z up. An azimuth of
 * 225 and a polar angle of 34 degrees give about (−0.395, 0.395, 0.829).
 */
const KEY_DIRECTION = ((): Rgb => {
  const azimuth = (GRAPHITE_LIGHT.azimuth * Math.PI) / 180;
  const polar = (GRAPHITE_LIGHT.polar * Math.PI) / 180;
  return [Math.sin(azimuth) * Math.sin(polar), -Math.cos(azimuth) * Math.sin(polar), Math.cos(polar)];
})();
const VIEW_TILT = (55 * Math.PI) / 180; // the usual look at the close city, from all four sides
/**
 * Unit vectors from the ground to the camera in the same axes: at bearing 0 the camera looks north
 * and so stands to the south, at about (0, 0.819, 0.574).
 */
const VIEWS = [0, 90, 180, 270].map((bearing): Rgb => {
  const turn = (bearing * Math.PI) / 180;
  return [-Math.sin(turn) * Math.sin(VIEW_TILT), Math.cos(turn) * Math.sin(VIEW_TILT), Math.cos(VIEW_TILT)];
});
const FOCAL_HAZE = cityDepthAmount(1, 1);

/** How a level surface of a material shows where the camera looks, at a theme weight between the ends. */
function litSurface(index: number, t: number, operationalDriver: boolean): Rgb {
  // The index has to name the same surface in the driver's and in the passenger's table, since it
  // is also passed on for the theme change.
  const surface = sceneThemeMaterial(graphiteMaterials(operationalDriver)[index], index, t);
  if (!surface) throw new RangeError(`No material ${index}`);
  const ambient = mix(GRAPHITE_LIGHT.ambient, SOFT_LIGHT_PROFILE.ambient, t);
  const key = mix(GRAPHITE_LIGHT.key, SOFT_LIGHT_PROFILE.key, t);
  const [a, b] = graphiteDiffuseCoefficients(surface.roughness);
  // The surface is level, so the cosine between its normal and the light is simply the light's
  // height. The same holds for the view below.
  const nl = KEY_DIRECTION[2];

  const channel = (c: 0 | 1 | 2) => {
    const fog = mix(5 / 255, SCENE_LIGHT_FOG[c], t);
    const shown = VIEWS.map(view => {
      const nv = view[2];
      const facing = KEY_DIRECTION[0] * view[0] + KEY_DIRECTION[1] * view[1] + KEY_DIRECTION[2] * view[2];
      // The same term as in `graphiteDiffuse`. Seen from the south or the west it comes to about
      // 0.391, from the other two sides it is cut to 0, which is why one view alone would not do.
      // The divisor is at least 0.829, so it needs no floor.
      const angular = Math.max(0, facing - nl * nv) / Math.max(nl, nv);
      const satin = graphiteSatinResponse(UP, KEY_DIRECTION, view, surface.satinRoughness, surface.coat);
      // Satin is added after the surface colour is multiplied, so it stays white on a dark
      // material. Haze comes last and covers both.
      return mix(surface.color[c] * (ambient + key * nl * (a + b * angular)) + satin, fog, FOCAL_HAZE);
    });
    return shown.reduce((sum, value) => sum + value, 0) / shown.length;
  };
  return [channel(0), channel(1), channel(2)];
}

/**
 * Falls from 0.76 to 0.48 for a passenger and from 0.8 to 0.28 for a driver. Both the solved roof
 * paint and the light handed to the renderer read it here; with two different values the roofs
 * would miss their colour.
 */
const lightIntensity = (t: number, operationalDriver: boolean) =>
  operationalDriver ? 0.8 - 0.52 * t : 0.76 - 0.28 * t;

/** The paint under which the renderer, lighting a flat roof in its own way, shows the roof that we would draw. */
function volumePaint(roof: Rgb, intensity: number): Rgb {
  // Undoes (paint + 0.03) × light = roof for a given light.
  const paintAt = (light: number): Rgb => [roof[0] / light - 0.03, roof[1] / light - 0.03, roof[2] / light - 0.03];
  const rendererLight = (paint: Rgb) => {
    // A very dark roof can ask for a paint below 0, which must not lower the luminance; `hex`
    // later clamps the paint itself.
    const [red, green, blue] = paint.map(channel => Math.max(0, channel)) as [number, number, number];
    const luminance = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
    return mix(1 - intensity, Math.max(1 - luminance + intensity, 1), KEY_DIRECTION[2]);
  };
  // The light on a roof depends on the luminance of its paint, and the paint on that light, so the
  // matching pair is found by halving an interval. For the intensities used here the light lies
  // between about 0.86 and 1.53, well inside 0.2 to 2. After 24 halvings the error is near
  // 0.0000001, far below one colour level.
  let low = 0.2;
  let high = 2;
  for (let step = 0; step < 24; step++) {
    const middle = (low + high) / 2;
    if (middle < rendererLight(paintAt(middle))) low = middle;
    else high = middle;
  }
  return paintAt((low + high) / 2);
}

/** The palette at a theme weight: the tables themselves at both ends, the lit materials between them. */
export function passengerNativeMaterialPalette(weight = 0, operationalDriver = false): NativePalette {
  const t = sceneThemeWeight(weight);
  const dark = operationalDriver ? OPERATIONAL_NATIVE_GRAPHITE : PASSENGER_NATIVE_GRAPHITE;
  const light = operationalDriver ? OPERATIONAL_NATIVE_PORCELAIN : PASSENGER_NATIVE_PORCELAIN;
  // Returns the table itself, not a copy, so callers can compare by identity.
  if (t === 0) return dark;
  if (t === 1) return light;

  const lit = (index: number) => display(litSurface(index, t, operationalDriver));
  const majorRoad = lit(1);
  const secondaryRoad = lit(2);
  const localRoad = lit(3);
  const water = lit(7);
  // There is no tertiary material: the class keeps its small step from the secondary one.
  const step = (palette: NativePalette) => levels(palette.tertiaryRoad)[0] - levels(palette.secondaryRoad)[0];
  const tertiaryStep = mix(step(dark), step(light), t);
  // For entries that have no material to light: railway, footprint and its edge.
  const blend = (key: keyof NativePalette) => passengerThemeColor(dark[key], light[key], t);

  // The numbers are positions in the material table. The building takes the roof, number 11, and
  // goes through `volumePaint` because the renderer lights volumes itself, while the flat layers
  // show their colour as given.
  return {
    ground: lit(0),
    park: lit(4),
    open: lit(5),
    railway: blend('railway'),
    majorRoad,
    primaryRoad: majorRoad,
    secondaryRoad,
    tertiaryRoad: hex(levels(secondaryRoad).map(channel => channel + tertiaryStep)),
    localRoad,
    parking: lit(6),
    water,
    waterway: water,
    path: lit(9),
    tunnel: localRoad,
    building: display(volumePaint(litSurface(11, t, operationalDriver), lightIntensity(t, operationalDriver))),
    footprint: blend('footprint'),
    footprintEdge: blend('footprintEdge'),
  };
}

export const PASSENGER_NATIVE_PAINT = Object.freeze(palettePaint(PASSENGER_NATIVE_GRAPHITE));
/**
 * The weight has to be passed along with the day palette, or far roads and homes would keep their
 * night colours. Freezing covers the record of layers, not the paint objects inside it.
 */
export const PASSENGER_NATIVE_LIGHT_PAINT = Object.freeze(palettePaint(PASSENGER_NATIVE_PORCELAIN, 1));
const OPERATIONAL_NATIVE_PAINT = Object.freeze(palettePaint(OPERATIONAL_NATIVE_GRAPHITE, 0, true));
/** By day a driver's map shows mapped surfaces as the passenger's does. */
const OPERATIONAL_NATIVE_LIGHT_PAINT = Object.freeze(palettePaint(OPERATIONAL_NATIVE_PORCELAIN, 1));

/** Paint of all native layers. Entries are shared: copy one before changing it. */
export function passengerNativePaint(weight = 0, operationalDriver = false): LayerPaint {
  const t = sceneThemeWeight(weight);
  if (t === 0) return operationalDriver ? OPERATIONAL_NATIVE_PAINT : PASSENGER_NATIVE_PAINT;
  if (t === 1) return operationalDriver ? OPERATIONAL_NATIVE_LIGHT_PAINT : PASSENGER_NATIVE_LIGHT_PAINT;
  // Between the ends nothing is kept: each call lights the materials and builds the paint again.
  return palettePaint(passengerNativeMaterialPalette(t, operationalDriver), t, operationalDriver);
}

/** The renderer's light, from where ours comes. It keeps its place in the sky when the theme changes. */
export function passengerNativeLight(weight = 0, operationalDriver = false): LightSpecification {
  // The position is given as distance, azimuth and polar angle. Anchoring to the map keeps the
  // light in the south-west when the camera turns.
  return {
    anchor: 'map',
    color: '#ffffff',
    intensity: lightIntensity(sceneThemeWeight(weight), operationalDriver),
    position: [1, GRAPHITE_LIGHT.azimuth, GRAPHITE_LIGHT.polar],
  };
}

// ── Context: contacts, edges, furniture, names ───────────────────────────────────────────────────────────────────

type ThemePair =
  readonly [dark: number, light: number] | readonly [dark: string, light: string, operationalDark?: string];

const BRIDGE_EDGE = {'line-color': ['#606060', '#868686', '#020304']} as const;

/**
 * A third colour replaces the night value for a driver; the day value is common to both. Numbers
 * are opacities and make no such difference.
 */
export const PASSENGER_CONTEXT_THEME_PAINT: Readonly<Record<string, Readonly<Record<string, ThemePair>>>> =
  Object.freeze({
    'building-contact': {'line-color': ['#030303', '#65727e', '#040507'], 'line-opacity': [0.38, 0.1]},
    'roads-bridge-edge': BRIDGE_EDGE,
    'roads-detail-bridge-edge': BRIDGE_EDGE,
    'mapped-tunnel-entry-context': {'fill-color': ['#0c0c0c', '#99a5ac', '#0c0e10'], 'fill-opacity': [0.24, 0.12]},
    'environment-tree-footprints': {
      'circle-color': ['#090909', '#869f90', '#0a120e'],
      'circle-opacity': [0.65, 0.26],
    },
    'environment-rows': {'line-color': ['#141414', '#96ad9f', '#111b16']},
    'environment-furniture-points': {'circle-color': ['#353535', '#7f8b96', '#30343a']},
    'environment-furniture-lines': {'line-color': ['#353535', '#7f8b96', '#30343a']},
    'street-names': {
      'text-color': ['#bababa', '#506170', '#a5aeb7'],
      'text-halo-color': ['#101010', '#d7dfe6', '#15191e'],
    },
    'district-names': {
      'text-color': ['#e1e1e1', '#344752', '#cad3db'],
      'text-halo-color': ['#111111', '#e2e6ea', '#171b20'],
      'text-opacity': [1, 1],
    },
    'landmark-names': {
      'text-color': ['#bababa', '#556976', '#a5aeb7'],
      'text-halo-color': ['#111111', '#d7dfe6', '#171b20'],
    },
  });

/** The passenger's street names are a little brighter than a driver's. */
const PASSENGER_STREET_INK = {'text-color': ['#c9cbd1', '#383a42'], 'text-halo-color': ['#1f2024', '#edeef2']} as const;

export function passengerContextPaint(weight = 0, operationalDriver = false): LayerPaint {
  const t = sceneThemeWeight(weight);
  const tone = (dark: string, light: string) => passengerThemeColor(dark, light, t);
  const blend = (pair: ThemePair) => {
    // The type of the first value decides: numbers are mixed directly, colours go through the
    // map's common colour mix.
    if (typeof pair[0] === 'number') return mix(pair[0], Number(pair[1]), t);
    const [dark, light, operationalDark] = pair as readonly [string, string, string?];
    return tone((operationalDriver && operationalDark) || dark, light);
  };
  const blendAll = (pairs: Readonly<Record<string, ThemePair>>) =>
    Object.fromEntries(Object.entries(pairs).map(([property, pair]) => [property, blend(pair)]));

  // Builds new records on each call, so the changes below don't reach the shared table.
  const paint: Record<string, Record<string, StyleValue>> = Object.fromEntries(
    Object.entries(PASSENGER_CONTEXT_THEME_PAINT).map(([id, pairs]) => [id, blendAll(pairs)]),
  );
  if (!operationalDriver) {
    // Replaces the whole entry, so the passenger's text and halo both come from the brighter pair.
    paint['street-names'] = blendAll(PASSENGER_STREET_INK);
    const names = paint['landmark-names'];
    if (names) names['text-color'] = passengerLandmarkInk(tone, names['text-color'] ?? '');
  }
  for (const id of ['roads-bridge-edge', 'roads-detail-bridge-edge']) {
    // Bridge edges follow the opacity schedule of the bridge roads, so an edge does not appear
    // ahead of its road.
    paint[id] = {...paint[id], 'line-opacity': spatialRoadDetailOpacity()};
  }
  const contact = mix(0.38, 0.1, t);
  // The zoom schedule takes the place of the flat opacity from the table. By day, with a contact
  // of 0.1, it runs from 0 at zoom 16 through 0.078 to 0.18 at 17.8.
  paint['building-contact'] = {
    ...paint['building-contact'],
    'line-opacity': byZoom([16, 0], [16.8, contact * 0.78], [17.8, contact + 0.08]),
  };
  // Both ids hold the same object, so this has to come after the schedule is set.
  paint['override-building-contact'] = paint['building-contact'];
  return paint;
}
