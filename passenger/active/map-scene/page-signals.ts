import {whenReconnected} from '../../../shared/connection.ts';
import {page} from '../../../shared/page-scope.ts';
import type {MapScene} from './map-scene.ts';

declare global {
  interface PageNames {
    /** Any of them true: a map's camera moves, so costly work elsewhere should wait. */
    OstrelMapMotion: Set<() => boolean>;
    OstrelMapDevelopment: boolean;
  }
}

/** Lets the boarding stage hold its warm-up back while this map's camera moves. Ends with `signal`. */
export function announceCameraMotion(scene: MapScene, signal: AbortSignal): void {
  const probe = () => !scene.destroyed && scene.isVisible() && (scene.map?.isMoving() ?? false);
  page.OstrelMapMotion ??= new Set();
  const probes = page.OstrelMapMotion;
  probes.add(probe);
  signal.addEventListener('abort', () => probes.delete(probe));
}

/** Runs the work whenever there may be a connection again, until `signal`: for what a map asks for by itself. */
export function whenOnlineAgain(work: (afterLoss: boolean) => void, signal: AbortSignal): void {
  addEventListener('online', () => work(true), {signal});
  whenReconnected(work, {signal});
}

export function announceDevelopment(): void {
  page.OstrelMapDevelopment = true;
}
