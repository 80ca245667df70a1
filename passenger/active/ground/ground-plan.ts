import type {GroundCoverage} from '../layer/ground-query-coverage.ts';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {QualityTier, RendererMap} from '../types.ts';
import {boundsMeet} from './metre-bounds.ts';
import type {SurfaceReader, SurfaceView} from './surface-reader.ts';
import {inPaintingOrder, type SurfaceRecord} from './surface-records.ts';
import {worldSurfaceViewProfile, worldSurfaceViewRadius} from './world-surface-cache.ts';

/** Which ground a view asks for. */
export interface GroundChoice {
  readonly coverage: GroundCoverage;
  /** Metres from the view's middle over which surfaces are gathered. */
  readonly radius: number;
  /** Of the records that it is made of, in painting order. */
  readonly keys: readonly string[];
  /** What was chosen, once with and once without the exact view. */
  readonly signature: string;
  readonly selectionSignature: string;
  readonly quality: QualityTier;
  readonly lod: number | 'close';
  readonly origin: readonly [x: number, y: number];
  readonly hasCanopy: boolean;
}

/** The same with everything that it is meshed from. */
export interface GroundPlan extends GroundChoice {
  readonly records: readonly SurfaceRecord[];
}

export const middleOf = (map: RendererMap): [x: number, y: number] => {
  const {lng, lat} = map.getCenter();
  return toLocalMetres([lng, lat]);
};

/** How finely streets are drawn in this view. */
export const lodOf = (map: RendererMap) => worldSurfaceViewProfile(map.getZoom()).lod?.zoom ?? 'close';

/** `canopy` is tree cover of the caller's own, which lies over what the map has loaded. */
export function planGround(
  map: RendererMap,
  reader: SurfaceReader,
  view: SurfaceView,
  quality: QualityTier,
  canopy: readonly SurfaceRecord[],
): GroundPlan {
  const centre = map.getCenter();
  const padding = worldSurfaceViewProfile(map.getZoom()).overview ? 80 : 64; // px
  const coverage = reader.coverage(map, padding);
  const radius = worldSurfaceViewRadius(centre, coverage.geographic, quality === 'ultra' ? 1400 : 1000);
  const canopyInView = canopy.filter(({bounds}) => boundsMeet(bounds, coverage));
  const records = [...reader.records(map, view, padding, coverage), ...canopyInView].sort(inPaintingOrder);

  const lod = lodOf(map);
  const place = [centre.lng.toFixed(2), centre.lat.toFixed(2)];
  const selectionSignature = [quality, ...place, lod, Math.ceil(radius / 100)].join('|');
  const {west, east, north, south} = coverage;
  return {
    ...{coverage, radius, records, quality, lod, selectionSignature},
    keys: records.map(({key}) => key),
    signature: [selectionSignature, west, east, north, south].join('|'),
    origin: middleOf(map),
    hasCanopy: canopyInView.length > 0,
  };
}

/** Both would be meshed alike, or so nearly that nobody sees it. */
export function isSameGround(plan: GroundChoice, other: GroundChoice): boolean {
  const isSameView = plan.signature === other.signature || plan.selectionSignature === other.selectionSignature;
  return isSameView && plan.keys.length === other.keys.length && plan.keys.every((key, i) => key === other.keys[i]);
}
