import type {Feature, FeatureCollection} from 'geojson';
import {statedNumber} from '../roads/stated-number.ts';

const COARSE_METRES = 5; // resolution of an observation from far above
const SMALLEST_STAND = 1600; // m², which it can still tell from a single tree

const isArea = ({geometry}: Feature) => geometry?.type === 'Polygon' || geometry?.type === 'MultiPolygon';

export function isFeatureCollection(data: unknown): data is FeatureCollection {
  const {type, features} = Object(data) as Partial<FeatureCollection>;
  return type === 'FeatureCollection' && Array.isArray(features);
}

/** The tree cover that is drawn: stands that were really seen as such. */
export function passengerCanopyDisplay(data: FeatureCollection): FeatureCollection {
  if (!isFeatureCollection(data)) return data;
  const isShown = (feature: Feature) => {
    const {kind, resolution_m: resolution, source_area_m2: area} = feature.properties ?? {};
    if (kind !== 'canopy_area' || !isArea(feature)) return false;
    return resolution !== COARSE_METRES || statedNumber(area) >= SMALLEST_STAND;
  };
  return {...data, features: data.features.filter(isShown)};
}

/** Grounds alone: single trees and furniture are not drawn flat. */
export function passengerEnvironmentDisplay(data: FeatureCollection): FeatureCollection {
  return {...data, features: data.features.filter(isArea)};
}
