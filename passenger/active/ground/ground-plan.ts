import type {GroundCoverage} from '../layer/ground-query-coverage.ts';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {LngLat, QualityTier, RendererMap} from '../types.ts';
import {boundsHold, boundsMeet} from './metre-bounds.ts';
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
  /** Of the view. */
  readonly centre: LngLat;
  readonly profile: ReturnType<typeof worldSurfaceViewProfile>;
}

export const middleOf = (map: RendererMap): [x: number, y: number] => {
  const {lng, lat} = map.getCenter();
  return toLocalMetres([lng, lat]);
};

/** How finely streets are drawn in this view. */
export const lodOf = (map: RendererMap) => worldSurfaceViewProfile(map.getZoom()).lod?.zoom ?? 'close';

/**
 * Step by step, while the camera may move on; null once it has left the ground that it began with. `canopy` is tree cover
 * of the caller's own, which lies over what the map has loaded.
 */
export function* planGround(
  map: RendererMap,
  reader: SurfaceReader,
  view: SurfaceView,
  quality: QualityTier,
  canopy: readonly SurfaceRecord[],
): Generator<void, GroundPlan | null> {
  const {lng, lat} = map.getCenter();
  const profile = worldSurfaceViewProfile(map.getZoom());
  const lod = lodOf(map);
  const origin = middleOf(map);
  const padding = profile.overview ? 80 : 64; // px
  const wanted = reader.coverage(map, padding);
  const radius = worldSurfaceViewRadius({lng, lat}, wanted.geographic, quality === 'ultra' ? 1400 : 1000);
  const loaded = yield* reader.records(map, view, padding, wanted);

  // Of what is out of the picture by now, some tiles may have gone before they were read.
  const coverage = commonGround(wanted, reader.coverage(map, padding));
  if (!isBefore(map, coverage)) return null;
  const canopyInView = canopy.filter(({bounds}) => boundsMeet(bounds, coverage));
  const records = [...loaded, ...canopyInView].sort(inPaintingOrder);
  const selectionSignature = [quality, lng.toFixed(2), lat.toFixed(2), lod, Math.ceil(radius / 100)].join('|');
  const {west, east, north, south} = coverage;
  return {
    ...{coverage, radius, records, quality, lod, origin, profile, selectionSignature},
    centre: [lng, lat],
    keys: records.map(({key}) => key),
    signature: [selectionSignature, west, east, north, south].join('|'),
    hasCanopy: canopyInView.length > 0,
  };
}

/** The middle of the view lies on it. */
export function isBefore(map: RendererMap, coverage: GroundCoverage): boolean {
  const [x, y] = middleOf(map);
  return boundsHold(coverage, {west: x, east: x, north: y, south: y});
}

function commonGround(a: GroundCoverage, b: GroundCoverage): GroundCoverage {
  if (a === b) return a;
  const [one, other] = [a.geographic, b.geographic];
  return {
    west: Math.max(a.west, b.west),
    east: Math.min(a.east, b.east),
    north: Math.max(a.north, b.north),
    south: Math.min(a.south, b.south),
    geographic: {
      west: Math.max(one.west, other.west),
      east: Math.min(one.east, other.east),
      north: Math.min(one.north, other.north),
      south: Math.max(one.south, other.south),
    },
  };
}

/** Both would be meshed alike, or so nearly that nobody sees it. */
export function isSameGround(plan: GroundChoice, other: GroundChoice): boolean {
  const isSameView = plan.signature === other.signature || plan.selectionSignature === other.selectionSignature;
  return isSameView && plan.keys.length === other.keys.length && plan.keys.every((key, i) => key === other.keys[i]);
}
