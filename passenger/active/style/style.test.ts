/*
 * Checks the finished styles from the outside: which layers they hold and in what order, whether
 * the style validator accepts them, and what their filters and expressions give for sample
 * features. Two configurations carry most cases, one with the provider's vector tiles alone and
 * one with every regional source. Expressions are evaluated directly, without drawing a map. The
 * journey's layers and paint are tested on their own at the end.
 */
import {validateStyleMin} from '@maplibre/maplibre-gl-style-spec';
import type {LayerSpecification, StyleSpecification} from 'maplibre-gl';
import {describe, expect, test} from 'vitest';
import {evaluate, passes} from '../../../tests/style-evaluation.ts';
import type {ActiveRideMapConfig} from '../types.ts';
import {
  hasCanonicalRegionalGeometry,
  journeyRouteLayers,
  navigationStyle,
  passengerRoutePaint,
  passengerStreetName,
  roadWidth,
} from './style.ts';
import {pixelsPerMetre} from './style-expressions.ts';

const REGION = '/map-tiles/plovdiv/0123456789abcdef/tilejson.json';
const provider: ActiveRideMapConfig = {vector_url: '/city.json', glyphs_url: '/{fontstack}/{range}.pbf'};
/**
 * Both tile URLs are the same here, which makes the geometry canonical; several expectations below
 * depend on that.
 */
const regional: ActiveRideMapConfig = {
  ...provider,
  attribution: '© map',
  direct_osm_tiles_url: REGION,
  building_tiles_url: REGION,
  city_buildings_minzoom: 12,
  canopy_url: '/canopy.geojson',
  environment_url: '/environment.geojson',
  road_details_url: '/roads.geojson',
};
const PASSENGER = {appearance: 'passenger-ride'};

/**
 * The renderer's layer type is a union in which not every member has a source or filter. This
 * looser type lets the tests read them from any layer.
 */
type Layer = Omit<LayerSpecification, 'source'> & {source?: string; filter?: unknown; 'source-layer'?: string};
const ids = (style: StyleSpecification) => style.layers.map(({id}) => id);
const layer = (style: StyleSpecification, id: string) => style.layers.find(candidate => candidate.id === id) as Layer;
const zooms = (style: StyleSpecification, id: string) => [layer(style, id).minzoom, layer(style, id).maxzoom];
const visible = (style: StyleSpecification, id: string) => layer(style, id).layout?.visibility;

describe('the layers and their order', () => {
  test('on a plain map', () => {
    const style = navigationStyle(provider);
    // Joining the ids checks membership and order in one comparison, and a failure shows the whole
    // stack.
    expect(ids(style).join(' ')).toBe(
      'ground land parks water waterway roads-edge roads paths building-flat building-contact buildings-3d ' +
        'flat-avenue-names flat-river-names flat-place-names street-names district-names',
    );
    expect(Object.keys(style.sources)).toEqual(['city']);
  });

  test('on a passenger map with everything', () => {
    // There is no `buildings-overview-3d`, because canonical geometry needs a single volume layer.
    // `paths` lies below `roads` while `paths-bridge` lies above every road bridge.
    expect(ids(navigationStyle(regional, PASSENGER)).join(' ')).toBe(
      'ground land-use land parks canopy-cover-flat environment-surfaces environment-tree-footprints ' +
        'environment-rows environment-furniture-points environment-furniture-lines water waterway roads-tunnel ' +
        'roads-edge roads-provider paths roads roads-detail-edge roads-detail roads-bridge-edge roads-bridge ' +
        'roads-detail-bridge-edge roads-detail-bridge paths-bridge building-flat-backdrop building-flat ' +
        'building-contact buildings-3d flat-avenue-names flat-river-names flat-place-names street-names ' +
        'district-names landmark-names',
    );
  });

  test('on a passenger map of the provider alone', () => {
    // Without the optional URLs the canopy, environment and detail layers are absent and `city`
    // stays the only source. The geometry is not canonical, so the volumes are split into an
    // overview and a detailed layer.
    const style = navigationStyle(provider, PASSENGER);
    expect(ids(style).join(' ')).toBe(
      'ground land-use land parks water waterway roads-tunnel roads-edge paths roads roads-bridge-edge roads-bridge ' +
        'paths-bridge building-flat building-contact buildings-overview-3d buildings-3d flat-avenue-names ' +
        'flat-river-names flat-place-names street-names district-names landmark-names',
    );
    expect(Object.keys(style.sources)).toEqual(['city']);
  });

  test('on the map of the office', () => {
    const style = navigationStyle({...provider, direct_osm_tiles_url: REGION}, {officeStreetMap: true});
    expect(ids(style).join(' ')).toBe(
      'ground dispatch-land-use land parks water waterway dispatch-rail dispatch-rail-ties roads-provider roads-edge ' +
        'roads paths building-flat building-contact buildings-3d flat-avenue-names flat-river-names ' +
        'flat-place-names street-names district-names',
    );
    expect(style['font-faces']).toBeUndefined();
    // Avenue names end at 14.5, just where street names begin, so one takes over from the other.
    expect(zooms(style, 'street-names')).toEqual([14.5, undefined]);
    expect(zooms(style, 'flat-avenue-names')).toEqual([13, 14.5]);
  });
});

test.each([
  ['plain', provider, {}],
  ['passenger', regional, {...PASSENGER, placeMode: '3d' as const}],
  ['passenger at dusk', regional, {...PASSENGER, themeWeight: 0.4}],
  ['provider only', provider, {...PASSENGER, themeWeight: 1}],
  ['driver', regional, {...PASSENGER, operationalDriver: true}],
  ['office', regional, {officeStreetMap: true}],
])('the renderer accepts the %s document', (_, config, options) => {
  const style = navigationStyle(config, options);
  // Mapping to messages makes a failure print what the validator objected to.
  expect(validateStyleMin(style).map(error => error.message)).toEqual([]);
  // Composition changes drafts in place, so a second call with the same input shows whether
  // anything leaked from the first into shared state.
  expect(navigationStyle(config, options)).toEqual(style);
});

test('regional tiles are canonical when they bring the buildings too', () => {
  expect(hasCanonicalRegionalGeometry(regional)).toBe(true);
  // A missing building URL still counts as canonical, while a different one does not, and without
  // direct tiles nothing does.
  expect(hasCanonicalRegionalGeometry({direct_osm_tiles_url: REGION})).toBe(true);
  expect(hasCanonicalRegionalGeometry({...regional, building_tiles_url: '/other.json'})).toBe(false);
  expect(hasCanonicalRegionalGeometry({building_tiles_url: REGION})).toBe(false);
});

describe('zooms and sources', () => {
  const style = navigationStyle(regional, PASSENGER);

  // An `undefined` bound means that the layer sets no limit on that side.
  test.each([
    ['roads', 10, undefined],
    ['roads-provider', 10, undefined],
    ['roads-edge', 15.2, undefined],
    ['paths', 13.5, undefined],
    ['building-flat', 13.65, undefined],
    ['building-flat-backdrop', 13.65, undefined],
    ['buildings-3d', 12, undefined],
    ['flat-avenue-names', 13, 14],
    ['district-names', undefined, 17.2],
    ['landmark-names', 13, undefined],
  ])('%s from %s to %s', (id, from, to) => {
    expect(zooms(style, id)).toEqual([from, to]);
  });

  test('another appearance leaves the far roads to the provider', () => {
    const base = navigationStyle(regional);
    // The same regional config without the passenger appearance starts these layers at 15.2,
    // against 10 for `roads` in the table above.
    expect(['roads', 'paths', 'roads-edge'].map(id => layer(base, id).minzoom)).toEqual([15.2, 15.2, 15.2]);
  });

  test('names never hold up the geometry of their tiles', () => {
    // Names are read from a source of their own, although with this config the roads come from the
    // building tiles.
    expect(layer(style, 'street-names').source).toBe('regional-labels');
    expect(layer(style, 'flat-avenue-names').source).toBe('regional-labels');
    expect(layer(style, 'roads').source).toBe('building-details');
    expect(layer(style, 'roads-provider').source).toBe('city');
  });

  test('separate building tiles bring the credit and everything that is drawn from them', () => {
    // A differing building URL makes the geometry non-canonical, so this one change also brings
    // back the two volume layers.
    const split = navigationStyle({...regional, building_tiles_url: '/buildings.json'}, PASSENGER);
    expect(split.sources['building-details']).toMatchObject({url: '/buildings.json'});
    expect(layer(split, 'street-names').source).toBe('building-details');
    // `drawBuildings` removes this credit, since the building tiles bring it for both sources.
    expect(split.sources['city']).not.toHaveProperty('attribution');
    // The overview ends at 16.8, where the detailed volumes begin, so no zoom is left without
    // volumes or drawn twice.
    expect(zooms(split, 'buildings-overview-3d')).toEqual([13.65, 16.8]);
    expect(zooms(split, 'buildings-3d')).toEqual([16.8, undefined]);
  });
});

// Without a place mode both sets of names start hidden.
test.each([
  ['2d' as const, 'visible', 'none'],
  ['3d' as const, 'none', 'visible'],
  [undefined, 'none', 'none'],
])('places start for the %s map', (placeMode, flat, spatial) => {
  const style = navigationStyle(regional, {...PASSENGER, placeMode});
  expect([visible(style, 'flat-place-names'), visible(style, 'landmark-names')]).toEqual([flat, spatial]);
});

describe('what is drawn where', () => {
  const style = navigationStyle(provider, PASSENGER);
  // Keeps the candidates whose filter accepts the feature, in the order they are listed, so the
  // expected strings must follow that order.
  const drawing = (feature: Record<string, unknown>, candidates: string) =>
    candidates.split(' ').filter(id => passes(layer(style, id).filter, feature));

  // Each road or path may appear only at its own height. A ford is neither bridge nor tunnel and
  // so stays at grade, and a railway passes none of these filters.
  test.each([
    [{class: 'primary'}, 'roads-edge roads'],
    [{class: 'primary', brunnel: 'ford'}, 'roads-edge roads'],
    [{class: 'primary', brunnel: 'bridge'}, 'roads-bridge-edge roads-bridge'],
    [{class: 'primary', brunnel: 'tunnel'}, 'roads-tunnel'],
    [{class: 'path'}, 'paths'],
    [{class: 'path', brunnel: 'bridge'}, 'paths-bridge'],
    [{class: 'rail'}, ''],
  ])('%o', (feature, layers) => {
    const all = 'roads-tunnel roads-edge paths roads roads-bridge-edge roads-bridge paths-bridge';
    expect(drawing(feature, all).join(' ')).toBe(layers);
  });

  test('a volume needs a height', () => {
    expect(drawing({render_height: 9}, 'buildings-3d buildings-overview-3d')).toHaveLength(2);
    // The four cases are no height at all, a height of 0, a top no higher than its base, and a
    // building marked as hidden.
    for (const flat of [
      {},
      {render_height: 0},
      {render_height: 3, render_min_height: 3},
      {render_height: 9, hide_3d: true},
    ]) {
      expect(drawing(flat, 'buildings-3d')).toEqual([]);
    }
  });

  test('streets are named from the zoom that has room for their class', () => {
    // Finds the first listed zoom that passes, not the exact threshold: minor streets open at
    // 16.7, so the answer is 17. A class that never passes gives `undefined`.
    const first = (road: string) =>
      [14, 14.5, 15.5, 16, 17, 18].find(zoom => passes(layer(style, 'street-names').filter, {class: road, zoom}));
    expect(['primary', 'secondary', 'tertiary', 'minor', 'path', 'rail'].map(first)).toEqual([
      14,
      14.5,
      15.5,
      17,
      18,
      undefined,
    ]);
  });

  test('a bridge loses its name before it rises', () => {
    const {layout, paint} = layer(style, 'street-names') as {
      layout: Record<string, unknown>;
      paint: Record<string, unknown>;
    };
    const bridge = {brunnel: 'bridge', name: 'Мост'};
    // The name is dropped between these two zooms, and only for the bridge; the ordinary street
    // keeps its name at 16.1.
    expect(evaluate(layout['text-field'], {...bridge, zoom: 15.9})).toBe('Мост');
    expect(evaluate(layout['text-field'], {...bridge, zoom: 16.1})).toBe('');
    expect(evaluate(layout['text-field'], {name: 'Улица', zoom: 16.1})).toBe('Улица');
    // Half of 0.88 at 16.025 puts the end of the fade at 16.05. A street that is not a bridge
    // holds 0.88 throughout.
    expect(evaluate(paint['text-opacity'], {...bridge, zoom: 16.025})).toBeCloseTo(0.44);
    expect(evaluate(paint['text-opacity'], {zoom: 17})).toBe(0.88);
  });
});

describe('a road', () => {
  // Dividing by the pixels of a metre turns the width back into metres. Zoom 17.3 lies between two
  // stops, so this also checks that the interpolation follows the ground scale exactly.
  const metres = (feature: Record<string, unknown>, tagged = true) =>
    Number(evaluate(roadWidth(0, tagged), {...feature, zoom: 17.3})) / pixelsPerMetre(17.3);

  // A width of 60 exceeds the limit of 50, so two lanes decide: 2 × 3.05 + 0.5 = 6.6. A text that
  // is no number becomes 0 and falls through to the class, while '7.5' is converted.
  test.each([
    [{class: 'tertiary', width_m: 9}, 9],
    [{class: 'tertiary', width: '7.5'}, 7.5],
    [{class: 'tertiary', width_m: 60, lanes: 2}, 6.6],
    [{class: 'tertiary', width_m: 'wide'}, 6],
    [{class: 'motorway'}, 8.5],
    [{class: 'minor'}, 5.2],
  ])('%o is %d m wide', (feature, width) => {
    expect(metres(feature)).toBeCloseTo(width, 6);
  });

  test('keeps to its class without tags, and to its floor from afar', () => {
    expect(metres({class: 'tertiary', width_m: 9}, false)).toBeCloseTo(6, 6);
    // Zoom 7 is below the first stop and takes its value, where 3.4 metres are far less than a
    // pixel and the floor of 0.3 wins.
    expect(evaluate(roadWidth(), {class: 'service', zoom: 7})).toBe(0.3);
    // The rim is still zero up to zoom 12, so a casing of 3 adds nothing here; by zoom 20 it
    // counts in full.
    expect(evaluate(roadWidth(3), {class: 'motorway', zoom: 8})).toBe(1.6);
    expect(evaluate(roadWidth(3), {class: 'minor', zoom: 20})).toBeCloseTo(3 + 5.2 * pixelsPerMetre(20), 6);
  });
});

// The prefix is matched in any letter case but only at the start, so one inside the name stays.
// The long avenue name is shortened after its prefix has been cut.
test.each([
  ['бул. Руски', 'Руски'],
  ['БУЛ. Руски', 'Руски'],
  ['ул. Гладстон', 'Гладстон'],
  ['Стара ул. Лозница', 'Стара ул. Лозница'],
  ['бул. Цар Борис III Обединител', 'Цар Борис III'],
])('%s is written %s', (name, shown) => {
  // The plain `name` is given as well, to show that `name:bg` takes precedence.
  expect(evaluate(passengerStreetName, {name: 'Street', 'name:bg': name})).toBe(shown);
});

describe('the journey', () => {
  test('is stacked on the ground', () => {
    const stack = journeyRouteLayers('passenger-ride');
    expect(stack.map(({id, source}) => `${id} ${source}`)).toEqual([
      'journey-completed-line journey-completed',
      'journey-trace-line journey-trace',
      'journey-route-shadow journey-route',
      'journey-route-glow journey-route',
      'journey-route-casing journey-route',
      'journey-route-line journey-route',
      'journey-route-core journey-route',
    ]);
    // The operational stack does without the shadow, casing and core of the passenger's route.
    expect(journeyRouteLayers('operational').map(({id}) => id)).toEqual([
      'journey-completed-line',
      'journey-trace-line',
      'journey-route-glow',
      'journey-route-line',
    ]);
    // The layers are validated outside a full style, so every source they refer to has to be
    // declared, even if empty.
    const source = {type: 'geojson' as const, data: {type: 'FeatureCollection' as const, features: []}};
    const sources = {'journey-route': source, 'journey-completed': source, 'journey-trace': source};
    for (const layers of [stack, journeyRouteLayers('operational')]) {
      expect(validateStyleMin({version: 8, sources, layers})).toEqual([]);
    }
    // The second layer is the trace, which takes its colour from the feature and falls back to a
    // fixed one without it.
    const trace = stack[1]?.paint?.['line-color'];
    expect([evaluate(trace, {trace_color: '#ff0000'}), evaluate(trace)]).toEqual(['#ff0000', '#a7b0ba']);
  });

  test('is painted for its mode, quality and theme', () => {
    // The options are passed on as they are, so each case can leave out trailing arguments and use
    // their defaults.
    const value = (property: string, layerId: string, ...options: Parameters<typeof passengerRoutePaint>) =>
      passengerRoutePaint(...options)[layerId]?.[property];
    expect(value('line-color', 'journey-route-line', 'explore')).toBe('#e4dfda');
    expect(value('line-opacity', 'journey-completed-line', 'explore')).toBe(0.18);
    expect(value('line-opacity', 'journey-completed-line', 'approach')).toBe(0.32);
    expect(passengerRoutePaint('top')).toEqual(passengerRoutePaint('navigation'));
    expect(value('line-opacity', 'journey-route-glow', 'approach')).toBe(0.07);
    // The second argument being false takes the glow's opacity to 0.
    expect(value('line-opacity', 'journey-route-glow', 'approach', false)).toBe(0);
    // Two theme weights this close must give the same paint, so a tiny change of theme leaves the
    // route as it is.
    expect(passengerRoutePaint('navigation', true, 0.5)).toEqual(passengerRoutePaint('navigation', true, 0.505));
  });
});
