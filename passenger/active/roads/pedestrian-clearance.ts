/*
 * Mapped pedestrian streets are drawn as one line, while the stone between their façades is wide and seldom centred on
 * it. The tables hold what was measured between the buildings of one regional map, by the street's
 * `source_feature_id`; on another map they are measured anew.
 */

/** The regional map on which the streets were measured. */
export const PEDESTRIAN_CLEARANCE_SOURCE = '6048baf264537d7b';

/** Metres between the façades. */
export const PEDESTRIAN_CLEARANCE: ReadonlyMap<unknown, number> = new Map([
  ['way:118820595', 5],
  ['way:118820610', 19],
  ['way:219208076', 14],
  ['way:35952013', 17.5],
  ['way:481953218', 4],
  ['way:481953222', 6],
  ['way:481960643', 4],
]);

/** Metres from the mapped line to the middle between the façades, positive to the right of its direction. */
export const PEDESTRIAN_CLEARANCE_OFFSET: ReadonlyMap<unknown, number> = new Map([
  ['way:118820610', -3],
  ['way:219208076', 6],
  ['way:35952013', -1.5],
  ['way:481953218', -0.1],
  ['way:481953222', -4.2],
  ['way:481960643', 0.1],
]);
