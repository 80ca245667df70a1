import {createMapNotice} from '../../shared/mobility-map/map-notice.ts';
import {page} from '../../shared/page-scope.ts';
import type {MapStatusKind} from '../active/types.ts';
import {element} from '../page/library.ts';
import {isFinished} from '../page/ride-record.ts';
import {continueMapHandoff, mapHandoffWaits, revealActiveMap} from './booking-map-hold.ts';
import {activeText, activeVisible} from './live-text.ts';
import {active} from './state.ts';

/** A map that loads quickly says nothing of it. */
const ACTIVE_MAP_CAPTION_DELAY_MS = 1200;

const notice = createMapNotice();
let activeLoadingCaption = false;
let captionTimer: ReturnType<typeof setTimeout> | undefined;

/** Takes what the map reports of itself; an empty text withdraws its kind. */
export function activeStatus(kind: MapStatusKind, text: string): void {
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

  if (kind === 'ready') {
    active.activeMapReady = true;
    continueMapHandoff();
  } else if ((kind === 'error' || kind === 'degraded') && text) {
    revealActiveMap(); // whoever waits for the map shall read what is wrong with it
  }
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
  const loads = activeLoadingCaption && !mapHandoffWaits(); // the booking map still shows the city meanwhile
  const shown = notice.said('error') ?? notice.line({loading: loads});
  activeVisible(element('active-map-status'), shown !== '');
  activeText(element('active-map-status-text'), shown, 'swap', {live: true});
  activeVisible(element('active-map-retry'), mapFailed());
}
