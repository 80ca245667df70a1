/*
 * Builds the line layers that draw a journey on the map: the route, the part already driven and
 * the trace. The passenger's paint comes from the route profile and can be asked for again by
 * layer id when mode, quality or theme changes; other appearances use a fixed table. MapLibre
 * draws layers in list order, so the key order of these objects decides what covers what.
 */
import type {LineLayerSpecification} from 'maplibre-gl';
import {
  passengerRouteBlurExpression,
  passengerRouteProfile,
  passengerRouteWidthExpression,
  type RouteLayer,
} from '../route/route-materials.ts';
import {byZoom, expression, get, type StyleProperties} from './style-expressions.ts';

/** The trail behind the car, beneath the fully opaque route. */
export const PASSENGER_COMPLETED_ROUTE_OPACITY = Object.freeze({navigation: 0.18, approach: 0.32});

/** Paint of the passenger's route by layer id. The theme changes colours alone, the mode everything. */
export function passengerRoutePaint(
  mode = 'navigation',
  highQuality = true,
  themeWeight = 0,
): Record<string, StyleProperties> {
  const {layers} = passengerRouteProfile(mode, themeWeight);
  // Without high quality the glow turns transparent but keeps its entry, so the set of layer ids
  // stays the same.
  const entries = (Object.keys(layers) as RouteLayer[]).map((part): [string, StyleProperties] => [
    `journey-route-${part}`,
    {
      'line-color': layers[part].color,
      'line-opacity': part === 'glow' && !highQuality ? 0 : layers[part].opacity,
      'line-width': passengerRouteWidthExpression(mode, part),
      'line-blur': passengerRouteBlurExpression(mode, part),
    },
  ]);
  const completed = {
    'line-color': layers.line.color,
    'line-opacity': PASSENGER_COMPLETED_ROUTE_OPACITY[mode === 'approach' ? 'approach' : 'navigation'],
    'line-width': passengerRouteWidthExpression(mode, 'line'),
    'line-blur': layers.line.blur,
  };
  return {...Object.fromEntries(entries), 'journey-completed-line': completed};
}

/**
 * Each traced feature may bring its own `trace_color`; the grey stands in where it has none.
 */
const TRACE = {
  'line-color': expression('coalesce', get('trace_color'), '#a7b0ba'),
  'line-width': 2,
  'line-opacity': 0.6,
  'line-dasharray': [2, 2],
};

const OPERATIONAL: Readonly<Record<string, StyleProperties>> = {
  'journey-completed-line': {'line-color': '#68717a', 'line-width': 3, 'line-opacity': 0.45},
  'journey-trace-line': TRACE,
  'journey-route-glow': {'line-color': '#1873e8', 'line-width': 10, 'line-blur': 5, 'line-opacity': 0.24},
  'journey-route-line': {'line-color': '#398fff', 'line-width': byZoom([12, 2.2], [17, 3.6], [20, 5])},
};

/** The layers of a journey in their drawing order, each over the source that its id begins with. */
export function journeyRouteLayers(appearance?: string): LineLayerSpecification[] {
  const passenger = appearance === 'passenger-ride';
  const {'journey-completed-line': completed, ...route} = passengerRoutePaint();
  // The completed trail is last in the paint record, so it is pulled out and put first here to lie
  // beneath the route. An id such as `journey-route-glow` then yields the source `journey-route`,
  // which the route's layers share.
  const stack = passenger ? {'journey-completed-line': completed, 'journey-trace-line': TRACE, ...route} : OPERATIONAL;
  return Object.entries(stack).map(([id, paint]) => ({
    id,
    type: 'line',
    source: id.split('-').slice(0, 2).join('-'),
    layout: {'line-cap': 'round', 'line-join': 'round', ...(passenger && {'line-round-limit': 1})},
    paint: paint as LineLayerSpecification['paint'],
  }));
}
