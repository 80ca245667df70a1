import type {RendererMap} from '../types.ts';

/**
 * Does a part's work. Whoever waits for the part looks at it in drawn frames alone, and a still map draws none by itself:
 * so work that has made the part ready asks for one.
 */
export function tellReady(map: Pick<RendererMap, 'triggerRepaint'>, isReady: () => boolean, work: () => void): void {
  const wasReady = isReady();
  work();
  if (!wasReady && isReady()) map.triggerRepaint();
}
