/*
 * Turns a base style draft into the passenger's map by changing it in place. Steps for ground,
 * roads, paths, buildings and names look up base layers by id, rewrite them and insert altered
 * copies beside them; a base layer that is missing stops the work with an error. Layers are drawn
 * in array order, so the place of an insertion decides what covers what. Visibility and colours
 * come last and are matched by layer id, so they also reach the layers added on the way. The
 * config decides which optional sources and layers exist.
 */
import type {FilterSpecification, LineLayerSpecification} from 'maplibre-gl';
import {
  CITY_OVERVIEW_ZOOM,
  cityOverviewEnabled,
  PASSENGER_CITY_BUILDING_ZOOM,
  PASSENGER_CITY_DETAIL_PREP_ZOOM,
  PASSENGER_CITY_DETAIL_ZOOM,
} from '../appearance/scene-detail.ts';
import {PASSENGER_BUILDING_CORNER_METRES} from '../buildings/building-corners.ts';
import {hasCanonicalRegionalGeometry} from '../map-data/regional-geometry.ts';
import type {ActiveRideMapConfig} from '../types.ts';
import {
  PASSENGER_NATIVE_GRAPHITE,
  passengerContextPaint,
  passengerNativeLight,
  passengerNativePaint,
  roadClassColor,
} from './native-graphite.ts';
import {isRoad, roadWidth} from './road-width.ts';
import {passengerStreetName, passengerStreetOrder, passengerStreetSize} from './street-labels.ts';
import {
  type DraftLayer,
  findLayer,
  insertAfter,
  insertBefore,
  lay,
  moveBefore,
  paint,
  type StyleDraft,
} from './style-document.ts';
import {
  bulgarianName,
  byGroundScale,
  byProperty,
  byZoom,
  type Expression,
  expression,
  get,
  isOneOf,
  numberOr,
  type StyleValue,
} from './style-expressions.ts';
import {surfaceWaterwayWidthExpression} from './waterway-width.ts';

const NO_FEATURES = {type: 'FeatureCollection' as const, features: []};
const CANOPY_CREDIT =
  '<a href="https://land.copernicus.eu/en/data-policy" target="_blank" rel="noopener">Generated using European Union’s Copernicus Land Monitoring Service information (adapted)</a>';

const ROUND = {'line-cap': 'round', 'line-join': 'round'};
const isBridge = expression('==', get('brunnel'), 'bridge');
const isTunnel = expression('==', get('brunnel'), 'tunnel');
/**
 * Anything that is neither bridge nor tunnel counts as at grade, including a missing value or a
 * ford. The three conditions exclude each other, so a road passes exactly one of them.
 */
const isAtGrade = expression('match', get('brunnel'), ['bridge', 'tunnel'], false, true);
const isPath = isOneOf('class', 'path track pedestrian');
const roadsThat = (condition: Expression) => expression('all', isRoad, condition);
/**
 * Lines with a higher key are drawn later, so where two bridges cross, the one with the greater
 * `layer` covers the other. A feature without `layer` counts as 0.
 */
const upperRoadLast = {'line-sort-key': numberOr('layer', 0)};

/** Shown by the live cartography, or (trees and furniture) by nothing but the close city. */
const HIDDEN = [
  'street-names',
  'district-names',
  'landmark-names',
  'environment-tree-footprints',
  'environment-rows',
  'environment-furniture-points',
  'environment-furniture-lines',
];

/**
 * The passenger's city: quiet graphite in which the journey is the only thing that shines. Turns the base style into
 * that composition, whose order of layers everything else on the map relies on.
 */
export function passengerCartography(
  style: StyleDraft,
  config: ActiveRideMapConfig,
  themeWeight: number,
  operationalDriver: boolean,
): void {
  style.name = 'Ostrel / Passenger graphite';
  style.transition = {duration: 0, delay: 0};
  style.light = passengerNativeLight(themeWeight, operationalDriver);

  // These steps create or copy layers, so they come before the loops below, which would miss any
  // layer added after them.
  drawGround(style, config, operationalDriver);
  drawRoads(style, config);
  drawPaths(style);
  drawBuildings(style, config);
  drawNames(style, operationalDriver);
  // `landmark-names` and the environment layers exist only once the steps above have run. They are
  // hidden rather than left out, so their ids keep their places in the order.
  for (const layer of style.layers) if (HIDDEN.includes(layer.id)) lay(layer, {visibility: 'none'});

  // The spread is shallow: where both name the same layer, the context entry replaces the native
  // one whole instead of merging with it.
  const colors = {
    ...passengerNativePaint(themeWeight, operationalDriver),
    ...passengerContextPaint(themeWeight, operationalDriver),
  };
  // Colours are laid over what the steps set. A property they don't name, such as a line width,
  // survives, and a layer without an entry keeps its paint.
  for (const layer of style.layers) paint(layer, colors[layer.id] ?? {});
}

function drawGround(style: StyleDraft, config: ActiveRideMapConfig, operationalDriver: boolean): void {
  insertBefore(style, 'land', {
    id: 'land-use',
    type: 'fill',
    source: 'city',
    'source-layer': 'landuse',
    paint: {'fill-opacity': 1},
  });
  for (const id of ['land', 'parks']) paint(findLayer(style, id), {'fill-opacity': 1});

  if (config.canopy_url) {
    // The URL decides whether the source and its layer exist, but the source starts out empty and
    // nothing here requests the URL.
    style.sources['canopy-cover'] = {
      type: 'geojson',
      data: NO_FEATURES,
      maxzoom: 15,
      tolerance: 0.5,
      buffer: 32,
      attribution: CANOPY_CREDIT,
    };
    // The opacity holds at 0.34 up to zoom 14 and reaches 0 at 15.5, exactly where the layer ends,
    // so the canopy fades out instead of vanishing at once. At 14.75 it is 0.17.
    insertBefore(style, 'water', {
      id: 'canopy-cover-flat',
      type: 'fill',
      source: 'canopy-cover',
      minzoom: 12,
      maxzoom: 15.5,
      paint: {'fill-opacity': byZoom([12, 0.34], [14, 0.34], [15.5, 0])},
    });
  }
  // Both insert directly below `water`, so running this after the canopy puts the mapped surfaces
  // on top of it.
  if (config.environment_url) mappedEnvironment(style, operationalDriver);

  const waterway = findLayer(style, 'waterway');
  lay(waterway, ROUND);
  paint(waterway, {'line-width': surfaceWaterwayWidthExpression()});
}

/** Greens, squares, trees and furniture that the city has mapped. */
export function mappedEnvironment(style: StyleDraft, operationalDriver: boolean): void {
  // A tolerance of 0 turns off simplification, so small shapes such as benches and hedges keep
  // their vertices at lower zooms.
  style.sources['mapped-environment'] = {type: 'geojson', data: NO_FEATURES, maxzoom: 20, tolerance: 0, buffer: 64};
  const isA = (geometry: string, kinds: string) =>
    expression('all', ['==', ['geometry-type'], geometry], isOneOf('kind', kinds));
  // A feature without `crown_m` counts as 3.4, which gives about 0.96 pixels at zoom 16 and 15.4
  // at zoom 20. The factor doubles with each zoom level, so two stops on the ground scale
  // reproduce it at the zooms between.
  const crownRadius = (zoom: number): StyleValue =>
    expression('*', numberOr('crown_m', 3.4), 0.5 / ((156543.033928 * Math.cos((42.14 * Math.PI) / 180)) / 2 ** zoom));

  // From bottom to top: surfaces first, then what stands on them. The source is left out here and
  // added to each layer on insertion.
  const layers: Omit<DraftLayer, 'source'>[] = [
    {
      id: 'environment-surfaces',
      type: 'fill',
      minzoom: 15,
      filter: expression('==', ['geometry-type'], 'Polygon'),
      layout: operationalDriver
        ? {}
        : {
            'fill-sort-key': byProperty(
              'kind',
              {'woodland scrub': 1, grass: 2, pedestrian_area: 3, 'amphitheatre fountain': 4},
              0,
            ),
          },
      // One lies over the other: a smoothed edge would be seen through what covers it.
      paint: {'fill-opacity': 1, 'fill-antialias': false},
    },
    {
      id: 'environment-tree-footprints',
      type: 'circle',
      minzoom: 16,
      filter: isA('Point', 'tree'),
      paint: {
        'circle-radius': byGroundScale([16, crownRadius(16)], [20, crownRadius(20)]),
        'circle-blur': 0.25,
        'circle-pitch-alignment': 'map',
        'circle-pitch-scale': 'map',
      },
    },
    {
      id: 'environment-rows',
      type: 'line',
      minzoom: 16,
      filter: isA('LineString', 'tree_row hedge'),
      layout: {...ROUND},
      paint: {'line-width': byGroundScale([16, 1], [20, 14])},
    },
    {
      id: 'environment-furniture-points',
      type: 'circle',
      minzoom: 18,
      filter: isA('Point', 'bench street_lamp bollard fountain drinking_water waste_basket planter rock'),
      paint: {
        'circle-radius': byZoom([18, 0.8], [20, 1.8]),
        'circle-opacity': 0.7,
        'circle-pitch-alignment': 'map',
      },
    },
    {
      id: 'environment-furniture-lines',
      type: 'line',
      minzoom: 18,
      filter: isA('LineString', 'bench'),
      paint: {'line-width': 1.2, 'line-opacity': 0.7},
    },
  ];
  insertBefore(style, 'water', ...layers.map(layer => ({...layer, source: 'mapped-environment'})));
}

/** At grade, in a tunnel, on a bridge: each road is drawn once, at its height. */
function drawRoads(style: StyleDraft, config: ActiveRideMapConfig): void {
  // Widths tagged on the features are used for the city roads only with canonical regional
  // geometry; otherwise the road class alone sets the width.
  const tagged = hasCanonicalRegionalGeometry(config);
  const edge = findLayer(style, 'roads-edge');
  const roads = findLayer(style, 'roads');
  // The 3D city needs no drawn edge; the flat map gives these layers their colour.
  const unseen = {'line-color': '#000000', 'line-opacity': 0};

  // The casing is added to the whole width, so 0.8 pixels leave 0.4 on either side once the rim
  // has fully grown in at zoom 16.4.
  paint(edge, {...unseen, 'line-width': roadWidth(0.8, tagged)});
  paint(roads, {'line-width': roadWidth(0, tagged)});
  edge.filter = roadsThat(isAtGrade);
  roads.filter = roadsThat(isAtGrade);

  // The copy is taken after the width is set, so tunnels inherit it. It goes below the edge and
  // thus below all surface roads, and its own filter replaces the at-grade one.
  insertBefore(style, 'roads-edge', {...roads, id: 'roads-tunnel', filter: roadsThat(isTunnel)});
  const bridge = {filter: roadsThat(isBridge), layout: {...roads.layout, ...upperRoadLast}};
  // A round end would draw its edge across the street that leads onto the bridge.
  const bridgeEdge = {...bridge, layout: {...bridge.layout, 'line-cap': 'butt'}};
  // Within each object the later spread wins: the bridge filter and butt-ended layout replace
  // those of the edge, while its zero opacity stays and the width gets a wider casing. Bridge
  // edges form a layer of their own beneath all bridge roads.
  insertAfter(
    style,
    'roads',
    {...edge, ...bridgeEdge, id: 'roads-bridge-edge', paint: {...edge.paint, 'line-width': roadWidth(3, tagged)}},
    {...roads, ...bridge, id: 'roads-bridge'},
  );

  if (!config.road_details_url) return;
  style.sources['road-details'] = {
    type: 'geojson',
    data: config.road_details_url,
    maxzoom: 19,
    tolerance: 0.1,
    buffer: 64,
  };
  // Detail widths may come from tags whatever the regional geometry is. With a casing of 0 the
  // spread adds nothing, so the road carries no hidden colour or opacity. `own` comes last and
  // replaces the filter and layout whole, as the bridges need.
  const detail = (id: string, casing: number, own: Partial<DraftLayer>): DraftLayer => ({
    id,
    type: 'line',
    source: 'road-details',
    minzoom: 16.5,
    filter: roadsThat(isAtGrade),
    layout: {...roads.layout},
    paint: {...(casing && unseen), 'line-width': roadWidth(casing, true)},
    ...own,
  });
  // Placed between the at-grade roads and the bridges, so that detailed surface roads cover the
  // plain ones but still pass beneath every bridge.
  insertBefore(style, 'roads-bridge-edge', detail('roads-detail-edge', 2, {}), detail('roads-detail', 0, {}));
  insertAfter(
    style,
    'roads-bridge',
    detail('roads-detail-bridge-edge', 3, bridgeEdge),
    detail('roads-detail-bridge', 0, bridge),
  );
}

/** Footways lie below the carriageways, footbridges above every road. */
function drawPaths(style: StyleDraft): void {
  const paths = findLayer(style, 'paths');
  lay(paths, ROUND);
  paint(paths, {'line-width': byZoom([14, 0.4], [18, 1.8])});
  // The copy must be inserted before `paths` is moved: `paths` still lies above the road bridges
  // here, and the copy stays there when the original leaves. After the move it would end up
  // beneath the carriageways.
  insertAfter(style, 'paths', {...paths, id: 'paths-bridge', filter: expression('all', isPath, isBridge)});
  // Tunnelled paths stay in this layer together with those at grade; only bridges are taken out,
  // because the copy draws them.
  paths.filter = expression('all', isPath, ['!=', get('brunnel'), 'bridge']);
  moveBefore(style, 'paths', 'roads');
}

/** Real footprints and heights only, and at any zoom one layer that draws a building's volume. */
function drawBuildings(style: StyleDraft, config: ActiveRideMapConfig): void {
  const flat = findLayer(style, 'building-flat');
  const contact = findLayer(style, 'building-contact');
  const volumes = findLayer(style, 'buildings-3d');

  if (config.building_tiles_url) {
    style.sources['building-details'] = {type: 'vector', url: config.building_tiles_url};
    const {city} = style.sources;
    if (city && 'attribution' in city) delete city.attribution; // the building tiles bring the credit for both
    // The source is switched before any copies are made below, so the overview volumes read the
    // same tiles as the detailed ones.
    for (const layer of [flat, contact, volumes]) layer.source = 'building-details';
  }

  flat.minzoom = PASSENGER_CITY_BUILDING_ZOOM;
  paint(contact, {'line-width': byZoom([15, 1], [18, 3], [20, 5]), 'line-blur': 2});
  // The layout is replaced whole, not merged, so nothing the base style laid out for the volumes
  // remains.
  volumes.layout = {'fill-extrusion-rounded-corner-distance': PASSENGER_BUILDING_CORNER_METRES};
  // The comparison is strict: a building without a height gives 0 > 0 and one from 3 to 3 gives 3
  // > 3, and neither is extruded.
  volumes.filter = expression(
    'all',
    ['!=', get('hide_3d'), true],
    ['>', numberOr('render_height', 0), numberOr('render_min_height', 0)],
  );

  if (hasCanonicalRegionalGeometry(config)) {
    volumes.minzoom = cityOverviewEnabled(config) ? CITY_OVERVIEW_ZOOM : PASSENGER_CITY_BUILDING_ZOOM;
    volumes.metadata = {...volumes.metadata, 'ostrel:regional-building-lod': true};
  } else {
    // A layer's `minzoom` is inclusive and its `maxzoom` exclusive. Ending the overview at the
    // very zoom where the detailed volumes begin means there is neither a gap nor a zoom at which
    // both are drawn.
    insertBefore(style, 'buildings-3d', {
      ...volumes,
      id: 'buildings-overview-3d',
      minzoom: PASSENGER_CITY_BUILDING_ZOOM,
      maxzoom: PASSENGER_CITY_DETAIL_ZOOM,
    });
    volumes.minzoom = PASSENGER_CITY_DETAIL_ZOOM;
  }
  if (config.direct_osm_tiles_url) {
    // The copy is pointed back at `city`, since `flat` may by now read the building tiles, and
    // lies beneath the flat footprints.
    insertBefore(style, 'building-flat', {...flat, id: 'building-flat-backdrop', source: 'city'});
  }
}

const from = (zoom: number) => expression('>=', ['zoom'], zoom);

/** Each class from its own zoom; a class without one never shows. */
const classesFrom = (zooms: Readonly<Record<string, number>>) =>
  expression('any', ...Object.entries(zooms).map(([classes, zoom]) => ['all', isOneOf('class', classes), from(zoom)]));

/**
 * A threshold that every zoom meets, which leaves the layer's own `minzoom` as the lower limit.
 */
const ANY_ZOOM = 0;

function drawNames(style: StyleDraft, operationalDriver: boolean): void {
  const streets = findLayer(style, 'street-names');
  // A bridge is raised over its name from close by; the name leaves before that.
  const clearOfBridges = (name: Expression) =>
    expression('step', ['zoom'], name, PASSENGER_CITY_DETAIL_PREP_ZOOM, ['case', isBridge, '', name]);
  // The fade ends at the zoom where the text becomes empty, so a bridge's name is already
  // invisible when it is dropped. Interpolation stops must ascend, so that zoom has to stay above
  // 16.
  const bridgeFade = byZoom([16, 0.88], [PASSENGER_CITY_DETAIL_PREP_ZOOM, expression('case', isBridge, 0, 0.88)]);

  streets.minzoom = 14;
  if (operationalDriver) {
    // Here the zoom condition stands beside the classes: main streets pass at any zoom the layer
    // is drawn, and from 16.5 every class does, even one not listed.
    streets.filter = expression('any', isOneOf('class', 'motorway trunk primary secondary tertiary'), from(16.5));
    lay(streets, {
      'text-field': clearOfBridges(bulgarianName),
      'text-size': byZoom([14, 10.5], [18, 12]),
      'symbol-spacing': 360,
      'text-pitch-alignment': 'viewport',
      'text-padding': 8,
    });
    paint(streets, {'text-opacity': bridgeFade, 'text-halo-width': 1.4});
  } else {
    streets.filter = classesFrom({
      'motorway trunk primary': ANY_ZOOM,
      secondary: 14.5,
      tertiary: 15.5,
      'minor service living_street': 16.7,
      'pedestrian path': 18,
    });
    lay(streets, {
      'text-field': clearOfBridges(passengerStreetName),
      'text-size': passengerStreetSize,
      'symbol-sort-key': passengerStreetOrder,
      'text-rotation-alignment': 'viewport',
      'text-pitch-alignment': 'viewport',
      'text-letter-spacing': 0.015,
      'symbol-spacing': 440,
      'text-padding': 10,
    });
    paint(streets, {'text-opacity': bridgeFade, 'text-halo-width': 1.05, 'text-halo-blur': 0.2});
  }

  const districts = findLayer(style, 'district-names');
  districts.maxzoom = 17.2;
  districts.filter = classesFrom({
    'city town': ANY_ZOOM,
    'village hamlet': 9,
    suburb: 11,
    quarter: 12,
    neighbourhood: 14,
  });
  // Sizes run evenly between the stops: at zoom 10 a city is halfway from 15 to 17, so 16, and a
  // suburb takes the fallback values and gets 11.5. A lower sort key is placed first, so a city
  // wins the room over a suburb.
  lay(districts, {
    'text-letter-spacing': 0,
    'text-size': byZoom(
      [8, byProperty('class', {city: 15, town: 13}, 11)],
      [12, byProperty('class', {city: 17, town: 15, village: 13}, 12)],
      [16, byProperty('class', {city: 18, town: 16}, 14)],
    ),
    'symbol-sort-key': byProperty('class', {city: 0, town: 1, suburb: 2, village: 3, hamlet: 4, quarter: 5}, 6),
    'text-padding': 14,
    'text-pitch-alignment': 'viewport',
  });
  paint(districts, {'text-halo-width': 1.5, 'text-halo-blur': 0});

  // A missing `rank` counts as 8 and passes; 9 does not. The filter demands one of the two names,
  // so the text needs no empty fallback.
  style.layers.push({
    id: 'landmark-names',
    type: 'symbol',
    source: 'city',
    'source-layer': 'poi',
    minzoom: 15.2,
    filter: expression(
      'all',
      ['any', ['has', 'name'], ['has', 'name:bg']],
      ['<=', numberOr('rank', 8), 8],
      [
        'any',
        isOneOf('class', 'railway hospital college attraction museum stadium airport town_hall'),
        isOneOf('subclass', 'mall station bus_station museum theatre stadium university hospital townhall'),
      ],
    ),
    layout: {
      'text-field': expression('coalesce', get('name:bg'), get('name')),
      'text-font': ['Noto Sans Regular'],
      'text-size': 11,
      'text-max-width': 11,
      'text-padding': 18,
      'text-optional': true,
      'text-pitch-alignment': 'viewport',
    },
    paint: {'text-opacity': 0.82, 'text-halo-width': 1.5, 'text-halo-blur': 0},
  });
}

/** What the transparent edge takes over from the map's `roads`. */
export interface FollowedRoads {
  source: string;
  sourceLayer?: string | undefined;
  filter?: FilterSpecification | undefined;
  /**
   * Handed on unchanged, so the unseen line is as wide as the roads it follows.
   */
  lineWidth: NonNullable<LineLayerSpecification['paint']>['line-width'];
}

/** A line along the roads that is never seen: it keeps their geometry at hand for the close city. */
export function passengerRoadReadabilityLayer(roads: FollowedRoads): LineLayerSpecification {
  // Spreading an undefined `sourceLayer` or `filter` adds nothing, so the key is absent instead of
  // present with an undefined value.
  return {
    id: 'roads-readability-edge',
    type: 'line',
    source: roads.source,
    ...(roads.sourceLayer && {'source-layer': roads.sourceLayer}),
    minzoom: 13,
    ...(roads.filter && {filter: roads.filter}),
    layout: {'line-cap': 'butt', 'line-join': 'round'},
    paint: {
      'line-color': roadClassColor(PASSENGER_NATIVE_GRAPHITE),
      'line-opacity': 0,
      'line-gap-width': 0,
      'line-width': roads.lineWidth,
      'line-blur': 0,
    },
  };
}
