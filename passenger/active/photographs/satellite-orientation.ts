import type {FilterSpecification, LayerSpecification} from 'maplibre-gl';
import {byZoom, expression, isOneOf, type StyleValue} from '../style/style-expressions.ts';
import type {RendererMap} from '../types.ts';

/*
 * Thin lines of the map's own data that keep streets readable over the blurred pictures from space. They lie below the
 * survey's detail, so each sharp tile hides them where it has come.
 */

const onGround = ['!=', ['get', 'brunnel'], 'tunnel'];
const roads = (classes: string) => ['all', isOneOf('class', classes), onGround] as unknown as FilterSpecification;
const SURFACE_ROADS = roads(
  'motorway trunk primary secondary tertiary minor residential unclassified living_street service',
);
const ROUND = {'line-cap': 'round', 'line-join': 'round'} as const;
const FADES_IN = byZoom([15.5, 0], [17, 1]);

const roadWidth = (scale: number): StyleValue =>
  expression(
    'interpolate',
    ['exponential', 1.45],
    ['zoom'],
    ...[
      [15.5, 1.2],
      [17, 4],
      [18.5, 11],
      [20, 20],
    ].flatMap(([zoom = 0, width = 0]) => [zoom, width * scale]),
  );

interface Orientation {
  id: string;
  /** The layer whose data it draws. */
  like: string;
  look: object;
}

const REGIONAL: Orientation[] = [
  {
    id: 'satellite-regional-roads',
    like: 'roads',
    look: {
      type: 'line',
      minzoom: 10,
      maxzoom: 14,
      filter: roads('motorway trunk primary'),
      layout: ROUND,
      paint: {
        'line-color': '#cecabe',
        'line-width': byZoom([10, 1.15], [13, 1.85]),
        'line-opacity': byZoom([10, 0.72], [12, 0.64], [13.75, 0]),
      },
    },
  },
];

const DETAILED: Orientation[] = [
  {
    id: 'satellite-footprints',
    like: 'building-flat',
    look: {
      type: 'fill',
      minzoom: 13,
      paint: {
        'fill-color': 'rgba(244,242,231,.13)',
        'fill-outline-color': 'rgba(255,254,245,.8)',
        'fill-opacity': FADES_IN,
      },
    },
  },
  {
    id: 'satellite-road-casing',
    like: 'roads',
    look: {
      type: 'line',
      minzoom: 13,
      filter: SURFACE_ROADS,
      layout: ROUND,
      paint: {'line-color': '#4e504b', 'line-width': roadWidth(1.4), 'line-opacity': FADES_IN},
    },
  },
  {
    id: 'satellite-road-surface',
    like: 'roads',
    look: {
      type: 'line',
      minzoom: 13,
      filter: SURFACE_ROADS,
      layout: ROUND,
      paint: {'line-color': '#bfbdaf', 'line-width': roadWidth(1), 'line-opacity': FADES_IN},
    },
  },
];

/** Main roads over the whole region; answers what takes them off again. */
export const addSatelliteRegionalOrientation = (map: RendererMap, before?: string) => add(map, REGIONAL, before);

/** Streets and houses of the near view; answers what takes them off again. */
export const addSatelliteOrientation = (map: RendererMap, before?: string) => add(map, DETAILED, before);

function add(map: RendererMap, layers: readonly Orientation[], before?: string): () => void {
  const added: string[] = [];
  const remove = () => {
    for (const id of added.splice(0).reverse()) if (map.getLayer(id)) map.removeLayer(id);
  };
  try {
    for (const {id, like, look} of layers) {
      const base = map.getLayer(like);
      if (!base?.source || !base.sourceLayer) continue;
      const data = {source: base.source, 'source-layer': base.sourceLayer};
      map.addLayer({id, ...data, ...look} as LayerSpecification, before);
      added.push(id);
    }
  } catch (failure) {
    remove();
    throw failure;
  }
  return remove;
}
