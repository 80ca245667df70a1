import type {FlatMap, MobilitySceneProxy} from './contract.ts';

/**
 * The flat map has taken the place of one that failed. It is an empty grid until it has streets, or says itself why it has
 * none; until then the failure should stay to be read.
 */
export function whenFlatMapSpeaks(map: Pick<MobilitySceneProxy, 'getFlatMap'> | null, work: () => void): void {
  const flatMap: FlatMap | null | undefined = map?.getFlatMap();
  if (flatMap) flatMap.once('basemapstatus', work);
  else work();
}
