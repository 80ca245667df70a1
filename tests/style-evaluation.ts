/*
 * Evaluates map style values and filters outside the renderer, against a made-up feature. Both
 * exported functions default to zoom 16 and build the feature from the same description.
 */
import {createExpression, type FilterSpecification, featureFilter} from '@maplibre/maplibre-gl-style-spec';

export interface Seen {
  zoom?: number;
  state?: Record<string, unknown>;
  type?: 'Point' | 'LineString' | 'Polygon';
  [property: string]: unknown;
}

const TYPES = {Point: 1, LineString: 2, Polygon: 3} as const;

/**
 * Zoom and state are taken out, so only the remaining keys become feature properties.
 */
function feature({zoom: _, state: __, type = 'LineString', ...properties}: Seen) {
  return {type: TYPES[type], properties, geometry: []};
}

/** What the renderer makes of a style value for a feature at a zoom. */
export function evaluate(value: unknown, seen: Seen = {}): unknown {
  // An array that starts with a number, such as [2, 1], is a literal and comes back unchanged.
  if (!Array.isArray(value) || typeof value[0] !== 'string') return value;
  const parsed = createExpression(value, 'value');
  if (parsed.result === 'error') throw new Error(parsed.value.map(error => error.message).join('\n'));
  const result = parsed.value.evaluate({zoom: seen.zoom ?? 16}, feature(seen), seen.state ?? {});
  // Objects become strings for plain comparison, while null, 0 and false pass through.
  return result && typeof result === 'object' && 'toString' in result ? String(result) : result;
}

export function passes(filter: unknown, seen: Seen): boolean {
  return featureFilter(filter as FilterSpecification, 'filter').filter({zoom: seen.zoom ?? 16}, feature(seen));
}
