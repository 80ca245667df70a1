import {statedNumber} from './stated-number.ts';

/** Metres of a road whose width nobody stated. */
const CLASS_METRES: ReadonlyMap<unknown, number> = new Map([
  ['motorway', 8.5],
  ['trunk', 8.5],
  ['primary', 7.4],
  ['secondary', 6.6],
  ['tertiary', 6],
  ['minor', 5.2],
  ['residential', 5.2],
  ['service', 3.4],
  ['path', 1.3],
  ['track', 2],
  ['pedestrian', 2.4],
]);
const OTHER_METRES = 5.2;
const LANE_METRES = 3.05;
const VERGE_METRES = 0.5;

type Properties = Readonly<Record<string, unknown>>;

/** Where the width of a road comes from, best first. */
export type RoadWidthSource = 'width' | 'lanes' | 'class';

/** Metres across a road: what it says of itself where that is believable, else what its kind usually has. */
export function surfaceRoadWidth(properties: Properties = {}): number {
  return measureRoad(properties).metres;
}

export function measureRoad(properties: Properties): {metres: number; source: RoadWidthSource} {
  const width = statedNumber(properties['width_m'] ?? properties['width']);
  if (width >= 1 && width <= 50) return {metres: width, source: 'width'};
  const lanes = statedNumber(properties['lanes']);
  if (lanes >= 1 && lanes <= 12) return {metres: lanes * LANE_METRES + VERGE_METRES, source: 'lanes'};
  return {metres: CLASS_METRES.get(properties['class']) ?? OTHER_METRES, source: 'class'};
}
