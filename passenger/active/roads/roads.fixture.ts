import type {Feature, LineString} from 'geojson';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import type {LngLat} from '../types.ts';
import {createGradeRoadIndex} from './grade-separated-geometry.ts';

/** Metres east and south of the frame's origin. */
export const places = (...points: [x: number, y: number][]): LngLat[] => points.map(point => fromLocalMetres(point));

/** A road of the map that crosses something; 100 m to the east unless it says otherwise. */
export function mappedRoad(
  properties: Record<string, unknown> = {},
  line: LngLat[] = places([0, 0], [100, 0]),
): Feature<LineString> {
  const usual = {feature_kind: 'road', brunnel: 'bridge', layer: 1, class: 'primary', source_feature_id: 'way:1'};
  return {type: 'Feature', properties: {...usual, ...properties}, geometry: {type: 'LineString', coordinates: line}};
}

export const indexOf = (...features: Feature[]) => createGradeRoadIndex({features});
