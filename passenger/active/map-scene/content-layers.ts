/*
 * Adds the map content that callers supply: service zones, the fleet, pickup demand and journey
 * points, each as an empty GeoJSON source with styled layers on it. Data arrives later through
 * `fill`, which swaps the contents of a source by its id, so the look of a feature follows from
 * its own properties, read by style expressions. The driver flag, mode and options are read while
 * the layers are built, and a later change to them does not restyle the layers. Click handlers
 * turn hits on four of those layers into scene events or a zoom into a cluster, and ignore a map
 * that the scene no longer holds.
 */
import type {FeatureCollection} from 'geojson';
import type {GeoJSONSource, LayerSpecification, MapLayerMouseEvent} from 'maplibre-gl';
import {byProperty, byZoom, expression, get, numberOr, type StyleValue} from '../style/style-expressions.ts';
import type {RendererMap} from '../types.ts';
import {below} from './layers.ts';
import {empty, fleetSprite} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';

/** Peers on a driver's map, by what they do. */
export const PEER_COLORS: Readonly<Record<string, string>> = {
  free: '#57d64e',
  busy: '#fa525f',
  arriving: '#ffc34a',
  paused: '#58a5fa',
  stopped: '#272e34',
  unknown: '#87929c',
};

const FONT = ['Noto Sans Regular'];
const LABEL = expression('coalesce', get('label'), '');
const ZONE_COLOR = expression('coalesce', get('color'), '#7a8995');
/**
 * Clustering gives `point_count` to merged features only, so SINGLE and CLUSTER split one source
 * between layers without overlap. With clustering off, every feature is SINGLE.
 */
const SINGLE = expression('!', expression('has', 'point_count'));
const CLUSTER = expression('has', 'point_count');

/**
 * An absent property counts as false, so callers may leave a flag out. In nested calls the outer
 * flag wins.
 */
const when = (property: string, value: StyleValue, otherwise: StyleValue) =>
  expression('case', expression('to-boolean', get(property)), value, otherwise);

/** Puts the sources and layers of everything that callers show on a renderer map that is new. */
export function addContentLayers(map: RendererMap, scene: MapScene): void {
  // Layers added without a `before` go on top of the earlier ones, so this order puts points above
  // vehicles and vehicles above zone outlines.
  addZones(map, scene);
  addFleet(map, scene);
  addDemand(map);
  addPoints(map);
  listen(map, scene);
}

export function fill(map: RendererMap, source: string, data: FeatureCollection): void {
  // Replaces the whole collection rather than merging into it, and does nothing if the map has no
  // such source.
  (map.getSource(source) as GeoJSONSource | undefined)?.setData(data);
}

function add(map: RendererMap, layer: object, before?: string): void {
  map.addLayer(layer as LayerSpecification, before);
}

function addZones(map: RendererMap, {options, driver}: MapScene): void {
  const source = 'service-zones';
  /** Booking shows how far the service reaches, and nothing more of a zone. */
  const outline = options.bookingMap === true && !driver;
  map.addSource(source, {type: 'geojson', data: empty()});
  // A zone with both flags gets 0.18, one merely selected 0.15, and any other 0.035, or 0 on a
  // booking map. Fill at opacity 0 still receives taps, so `zoneclick` works there too.
  const paint = {
    'fill-color': ZONE_COLOR,
    'fill-opacity': when('editor_selected', 0.18, when('selected', 0.15, outline ? 0 : 0.035)),
  };
  add(map, {id: 'service-zone-fill', type: 'fill', source, paint}, below(map, 'roads-edge'));
  add(map, {
    id: 'service-zone-lines',
    type: 'line',
    source,
    paint: {
      'line-color': outline ? '#888888' : ZONE_COLOR,
      'line-width': when('editor_selected', 3, when('selected', 2, 1)),
      'line-opacity': when('editor_selected', 1, 0.5),
    },
  });
}

function addFleet(map: RendererMap, {driver, mode}: MapScene): void {
  const source = 'fleet';
  // Dispatchers and drivers see each vehicle by itself. For others, vehicles within 42 pixels
  // merge up to zoom 13, and from 14, where the labels also begin, they stand alone.
  map.addSource(source, {
    type: 'geojson',
    data: empty(),
    cluster: mode !== 'dispatch' && !driver,
    clusterRadius: 42,
    clusterMaxZoom: 13,
  });
  if (driver) {
    // The sprite names must match those that the `icon-image` expression below builds from
    // `state`.
    for (const [state, color] of Object.entries(PEER_COLORS)) {
      fleetSprite(map, `fleet-car-${state}`, color, color, state === 'stopped' ? '#f2f4f5' : '#20262a');
    }
  } else {
    fleetSprite(map, 'fleet-car', '#9dce3b', '#acd54e');
  }

  add(map, {
    id: 'fleet-clusters',
    type: 'circle',
    source,
    filter: CLUSTER,
    paint: {
      'circle-color': '#252a2e',
      'circle-radius': 18,
      'circle-stroke-width': 1,
      'circle-stroke-color': '#62696f',
    },
  });
  add(map, {
    id: 'fleet-cluster-count',
    type: 'symbol',
    source,
    filter: CLUSTER,
    layout: {'text-field': get('point_count_abbreviated'), 'text-font': FONT, 'text-size': 12},
    paint: {'text-color': '#f2f3f4'},
  });
  if (!driver) {
    add(map, {
      id: 'fleet-state',
      type: 'circle',
      source,
      filter: SINGLE,
      paint: {
        'circle-radius': when('selected', 23, 15),
        'circle-color': byProperty(
          'state',
          {free: '#508b72', 'in_ride to_pickup': '#398fff', offered: '#b99458'},
          '#6d737a',
        ),
        'circle-opacity': when('selected', 0.28, 0.1),
      },
    });
  }
  // The known states become one space-separated key that shares a single result: `busy` gives
  // `fleet-car-busy`. A missing or unlisted state falls to `fleet-car-unknown`, so a new state
  // needs only an entry in PEER_COLORS.
  const known = Object.keys(PEER_COLORS).filter(state => state !== 'unknown');
  const peer = byProperty(
    'state',
    {[known.join(' ')]: expression('concat', 'fleet-car-', get('state'))},
    'fleet-car-unknown',
  );
  // Overlap is allowed and placement ignored, so a car is never hidden by a collision and never
  // pushes a label away. Map alignment keeps the heading true when the map is turned or tilted.
  add(map, {
    id: 'fleet-cars',
    type: 'symbol',
    source,
    filter: SINGLE,
    layout: {
      'icon-image': driver ? peer : 'fleet-car',
      'icon-rotate': numberOr('heading', 0),
      'icon-rotation-alignment': 'map',
      'icon-pitch-alignment': 'map',
      'icon-allow-overlap': true,
      'icon-ignore-placement': true,
      'icon-size': driver ? byZoom([12, 0.55], [17, 0.59], [19, 0.72]) : when('selected', 1.25, 1),
    },
  });
  add(map, {
    id: 'fleet-labels',
    type: 'symbol',
    source,
    filter: SINGLE,
    minzoom: 14,
    layout: {
      'text-field': LABEL,
      'text-font': FONT,
      'text-size': 10,
      'text-offset': [0, driver ? 1.45 : 2.3],
      'text-allow-overlap': false,
    },
    paint: {'text-color': '#e6e8eb', 'text-halo-color': '#0b0c0e', 'text-halo-width': 2},
  });
}

function addDemand(map: RendererMap): void {
  const source = 'pickup-demand';
  map.addSource(source, {type: 'geojson', data: empty()});
  // Each colour pairs with the density at the same index below, so a new stop needs an entry in
  // both lists. The first is transparent, which leaves the map clear where there is no demand.
  const density = ['rgba(60,80,96,0)', '#3b5365', '#6c92ab', '#c3d7e5'];
  const paint = {
    'heatmap-weight': get('weight'),
    'heatmap-intensity': 1,
    'heatmap-radius': byZoom([11, 14], [16, 30]),
    'heatmap-opacity': 0.75,
    'heatmap-color': expression(
      'interpolate',
      ['linear'],
      ['heatmap-density'],
      ...[0, 0.25, 0.6, 1].flatMap((at, i) => [at, density[i] ?? '']),
    ),
  };
  add(map, {id: 'pickup-demand-heatmap', type: 'heatmap', source, paint}, below(map, 'buildings-3d'));
}

function addPoints(map: RendererMap): void {
  const source = 'journey-points';
  map.addSource(source, {type: 'geojson', data: empty()});
  add(map, {
    id: 'journey-point-circles',
    type: 'circle',
    source,
    paint: {
      'circle-radius': 5,
      'circle-color': when('offerPickup', '#91eab0', '#f4f5f6'),
      'circle-stroke-width': 3,
      'circle-stroke-color': '#17191c',
    },
  });
  add(map, {
    id: 'journey-point-labels',
    type: 'symbol',
    source,
    layout: {
      'text-field': LABEL,
      'text-font': FONT,
      'text-size': 11,
      'text-offset': [0, -1.4],
      'text-anchor': 'bottom',
    },
    paint: {'text-color': '#e8eaed', 'text-halo-color': '#121416', 'text-halo-width': 2},
  });
}

/** What a tap on the content tells the scene's listeners. They go with the map. */
function listen(map: RendererMap, scene: MapScene): void {
  const tell = (layer: string, emit: (event: MapLayerMouseEvent, properties: Record<string, unknown>) => void) =>
    map.on('click', layer, event => {
      const properties = event.features?.[0]?.properties;
      // A tap may still arrive from a map that the scene has replaced, and is dropped here. Each
      // layer is tested separately, so a tap on a car inside a zone emits both `vehicleclick` and
      // `zoneclick`.
      if (properties && scene.map === map) emit(event, properties);
    });
  tell('service-zone-fill', ({lngLat}, zone) => scene.emit('zoneclick', {zone, lngLat}));
  tell('journey-point-circles', ({lngLat}, point) => scene.emit('pointclick', {point, lngLat}));
  tell('fleet-cars', ({lngLat}, vehicle) => scene.emit('vehicleclick', {vehicle, lngLat}));
  tell('fleet-clusters', ({features}, {cluster_id: cluster}) => void openCluster(map, scene, features?.[0], cluster));

  const {style} = map.getCanvas();
  map.on('mouseenter', 'fleet-cars', () => {
    style.cursor = 'pointer';
  });
  map.on('mouseleave', 'fleet-cars', () => {
    style.cursor = '';
  });
}

async function openCluster(
  map: RendererMap,
  scene: MapScene,
  feature: GeoJSON.Feature | undefined,
  cluster: unknown,
): Promise<void> {
  if (feature?.geometry.type !== 'Point') return;
  const [lng = 0, lat = 0] = feature.geometry.coordinates;
  try {
    const zoom = await (map.getSource('fleet') as GeoJSONSource).getClusterExpansionZoom(Number(cluster));
    // The scene may have changed maps while the zoom was being worked out, so both conditions are
    // tested after the wait.
    if (scene.map === map && scene.loaded) map.easeTo({center: [lng, lat], zoom, duration: 400});
  } catch {
    // The fleet has changed since: that cluster is no more.
  }
}
