import {RECONNECTING} from '../../shared/connection.ts';
import {createMapNotice} from '../../shared/mobility-map/map-notice.ts';
import {page} from '../../shared/page-scope.ts';
import type {MapStatusKind} from '../active/types.ts';
import {element} from '../page/library.ts';
import {isFinished} from '../page/ride-record.ts';
import {activeText, activeVisible} from './live-text.ts';
import {active} from './state.ts';

/** A map that loads quickly says nothing of it. */
const ACTIVE_MAP_CAPTION_DELAY_MS = 1200;

const notice = createMapNotice();
let activeLoadingCaption = false;
let captionTimer: ReturnType<typeof setTimeout> | undefined;

/** An empty text withdraws its kind. */
export function tellMapStatus(kind: MapStatusKind, text: string): void {
  if (kind === 'connection' && text && isFinished(page.currentRide)) return; // its last question came too late
  if (kind === 'loading' && text && !notice.said('loading')) {
    active.activeMapReady = false;
    clearTimeout(captionTimer);
    captionTimer = setTimeout(() => {
      activeLoadingCaption = true;
      paintMapStatus();
    }, ACTIVE_MAP_CAPTION_DELAY_MS);
  }
  notice.tell(kind, text);
  if (!notice.said('loading')) forgetCaption();
  paintMapStatus();
}

let lineLost = false;

/** Whatever the map lacks without a connection comes with it, so that is what there is to say. */
export function tellConnection(connected: boolean): void {
  lineLost = !connected;
  queueMicrotask(paintMapStatus); // the map takes its fault back with the same news
}

export const mapFailed = (): boolean => notice.said('error') !== undefined;

function forgetCaption(): void {
  clearTimeout(captionTimer);
  activeLoadingCaption = false;
}

export function forgetMapLoading(): void {
  notice.tell('loading', '');
  forgetCaption();
  paintMapStatus();
}

/** One line at a time, a fault before anything else. */
export function paintMapStatus(): void {
  const loads = activeLoadingCaption && !active.activeBookingMapHeld;
  const fault = lineLost && mapFailed() ? RECONNECTING : notice.said('error');
  const shown = fault ?? notice.line({loading: loads});
  const line = element('active-map-status');
  activeVisible(line, shown !== '');
  line.toggleAttribute('data-connection', mapFailed() || shown === notice.said('connection'));
  activeText(element('active-map-status-text'), shown, 'swap', {live: true});
  activeVisible(element('active-map-retry'), mapFailed());
}
