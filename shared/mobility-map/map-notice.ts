import type {FlatMap, MapStatusKind, MobilitySceneProxy} from './contract.ts';

/** What a map has to say of itself, for a screen with one line for it. */
export function createMapNotice() {
  /** Oldest first. */
  const messages = new Map<MapStatusKind, string>();
  return {
    /** Takes what the map reports; an empty text withdraws its kind. */
    tell(kind: MapStatusKind, text: string): void {
      if (kind === 'ready') for (const settled of ['loading', 'error', 'degraded']) messages.delete(settled);
      if (text) messages.set(kind, text);
      else messages.delete(kind);
    },
    said: (kind: MapStatusKind): string | undefined => messages.get(kind),
    /** The oldest message that still holds; that the map loads can be left out. */
    line({loading = true} = {}): string {
      for (const [kind, text] of messages) if (loading || kind !== 'loading') return text;
      return '';
    },
    clear: () => messages.clear(),
  };
}

/**
 * The flat map has taken the place of one that failed. It is an empty grid until it has streets, or says itself why it has
 * none; until then the failure should stay to be read.
 */
export function whenFlatMapSpeaks(map: Pick<MobilitySceneProxy, 'getFlatMap'> | null, work: () => void): void {
  const flatMap: FlatMap | null | undefined = map?.getFlatMap();
  if (flatMap) flatMap.once('basemapstatus', work);
  else work();
}
