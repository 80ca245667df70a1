import {page} from '../../shared/page-scope.ts';
import {isVisible} from '../page/library.ts';
import {mapFailed, paintMapStatus} from './map-status.ts';
import {active, screenMotion} from './state.ts';

/*
 * After a driver has accepted, the booking map stays in sight beneath the ride panel until the ride's own map has drawn
 * the taxi; the passenger never looks at an empty map.
 */

/** Longest hold, ms. */
const ACTIVE_MAP_HANDOFF_LIMIT_MS = 6000;
/** How long a ready map may take to frame the taxi. */
const ACTIVE_MAP_FRAME_GRACE_MS = 700;
/** Longest fade of the ride's map. */
const ACTIVE_MAP_REVEAL_LIMIT_MS = 700;

interface MapHandoff {
  /** Puts the booking map away. */
  release: () => void;
  limit: ReturnType<typeof setTimeout> | undefined;
  grace: ReturnType<typeof setTimeout> | undefined;
  /** Ends the wait for the fade. */
  fade: AbortController;
}

let activeMapHandoff: MapHandoff | null = null;
/** The taxi is in view, but its model has not drawn yet. */
let activeMapFraming = false;
let activeMapFramed = false;

/** Asks to keep the booking map under the ride screen; false when the ride's map is there already, or can't come. */
export function holdBookingMapForRide(release: () => void): boolean {
  if (active.activeScene && (active.activeMapReady || mapFailed())) return false;
  cancelMapHandoff();
  const screen = document.getElementById('s-active');
  if (!screen) return false;

  const limit = setTimeout(revealActiveMap, ACTIVE_MAP_HANDOFF_LIMIT_MS);
  activeMapHandoff = {release, limit, grace: undefined, fade: new AbortController()};
  active.activeBookingMapHeld = true;
  screen.dataset['mapHandoff'] = 'hold';
  return true;
}

export function forgetMapFraming(): void {
  activeMapFraming = false;
  activeMapFramed = false;
}

export function rideFraming(): void {
  activeMapFraming = true;
}

export function rideFramed(): void {
  activeMapFramed = true;
  continueMapHandoff();
}

/** Without a position of the car nothing is ever framed; the map then opens around the pickup. */
export function continueMapHandoff(): void {
  const handoff = activeMapHandoff;
  if (!handoff || !active.activeBookingMapHeld || !active.activeMapReady) return;
  if (activeMapFramed) {
    revealActiveMap();
    return;
  }
  handoff.grace ??= setTimeout(() => {
    if (handoff === activeMapHandoff && !activeMapFraming) revealActiveMap();
  }, ACTIVE_MAP_FRAME_GRACE_MS);
}

export function revealActiveMap(): void {
  const handoff = activeMapHandoff;
  if (!handoff || !active.activeBookingMapHeld) return;
  active.activeBookingMapHeld = false;
  clearTimeout(handoff.limit);
  clearTimeout(handoff.grace);
  paintMapStatus();

  const finish = () => {
    if (handoff !== activeMapHandoff) return;
    cancelMapHandoff();
    handoff.release();
  };
  const screen = document.getElementById('s-active');
  const map = document.getElementById('map-active');
  if (!screen || !map || document.hidden || !isVisible('s-active') || !screenMotion()) {
    finish();
    return;
  }
  const faded = ({target, propertyName}: TransitionEvent) => {
    if (target === map && propertyName === 'opacity') finish();
  };
  map.addEventListener('transitionend', faded, {signal: handoff.fade.signal});
  screen.dataset['mapHandoff'] = 'reveal';
  page.PassengerJourneyMotion?.foundReveal?.({point: carOnScreen()});
  handoff.limit = setTimeout(finish, ACTIVE_MAP_REVEAL_LIMIT_MS);
}

function carOnScreen() {
  try {
    return active.activeScene?.vehicleScreenPoint() ?? null;
  } catch {
    return null; // the light gathers in its middle
  }
}

/** Ends a hold without touching either map. */
export function cancelMapHandoff(): void {
  const handoff = activeMapHandoff;
  if (!handoff) return;
  activeMapHandoff = null;
  active.activeBookingMapHeld = false;
  clearTimeout(handoff.limit);
  clearTimeout(handoff.grace);
  handoff.fade.abort();
  delete document.getElementById('s-active')?.dataset['mapHandoff'];
  paintMapStatus();
}
