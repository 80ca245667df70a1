/*
 * Shows how long the car has been waiting and how much of the free waiting is used up.
 * `startWaitTimer` takes both values from a ride record into module state, `syncWaitTimer` starts
 * or pauses the ticking according to what covers the screen, and `paint` writes the clock and the
 * ring. Elapsed time is computed anew from the start time at each paint, so a pause loses nothing.
 */
import type {RideRecord} from '../../shared/records.ts';
import {serviceNow} from '../../shared/service-clock.ts';
import {element, isVisible} from '../page/library.ts';
import {activeText, activeVisible} from './live-text.ts';
import {active} from './state.ts';

/** When the car began to wait, ms since the epoch; null while no car waits or nobody knows since when. */
let activeWaitSince: number | null = null;
/** Free waiting, seconds. */
let activeWaitLimitSeconds: number | null = null;
let ticks: ReturnType<typeof setInterval> | undefined;

export function freeWaitMinutes({waiting}: RideRecord): number | null {
  // Zero, negative or non-finite minutes count as unknown, which hides the ring but not the clock.
  const minutes = waiting?.free_wait_min;
  return typeof minutes === 'number' && Number.isFinite(minutes) && minutes > 0 ? minutes : null;
}

/** Counts while the car waits and the passenger looks. */
export function startWaitTimer(ride: RideRecord): void {
  // A missing time parses to NaN and is passed over; the record's `waiting` time wins over the one
  // in `times`.
  const told = [ride.waiting?.arrived_at, ride.times?.arrived_at].map(time => Date.parse(time ?? ''));
  const since = told.find(Number.isFinite);
  if (ride.status !== 'waiting' || since === undefined) {
    stopWaitTimer();
    // Stopping does not touch the screen, so the old clock has to be cleared by this paint.
    paint();
    return;
  }
  const minutes = freeWaitMinutes(ride);
  activeWaitSince = since;
  activeWaitLimitSeconds = minutes === null ? null : minutes * 60;
  syncWaitTimer();
}

export function stopWaitTimer(): void {
  pauseWaitTimer();
  activeWaitSince = null;
  activeWaitLimitSeconds = null;
}

export function pauseWaitTimer(): void {
  clearInterval(ticks);
  ticks = undefined;
}

const seen = () =>
  !document.hidden &&
  isVisible('s-active') &&
  !active.activeInspectionCovered &&
  !active.activeOverlayCovered &&
  !active.activeDetailsCovered &&
  !active.activeBoardingCovered;

export function syncWaitTimer(): void {
  if (activeWaitSince === null || !seen()) {
    pauseWaitTimer();
    return;
  }
  paint();
  // `??=` keeps a running interval, so repeated renders never stack a second one.
  ticks ??= setInterval(() => {
    if (seen()) paint();
    else pauseWaitTimer();
  }, 1000);
}

function paint(): void {
  if (activeWaitSince !== null && !seen()) return; // what ended under a cover is cleared all the same
  const timer = element('active-wait-timer');
  const ring = element('active-wait-ring');
  // A start time ahead of the service clock counts as 0. 65 seconds read as 1:05.
  const elapsed = activeWaitSince === null ? null : Math.max(0, Math.floor((serviceNow() - activeWaitSince) / 1000));
  const clock = elapsed === null ? '' : `${Math.floor(elapsed / 60)}:${String(elapsed % 60).padStart(2, '0')}`;
  activeVisible(timer, clock !== '');
  activeText(timer, clock && `Чака те от ${clock}`, 'roll', {instant: true}); // a clock that ticks does not dance

  // With 5 free minutes, 150 seconds give 150 / 300 = 0.5; past the limit the ring stays at 1.
  const share = elapsed === null || !activeWaitLimitSeconds ? null : Math.min(1, elapsed / activeWaitLimitSeconds);
  activeVisible(ring, share !== null);
  const progress = String(share ?? 0);
  if (ring.style.getPropertyValue('--wait-progress') !== progress) ring.style.setProperty('--wait-progress', progress);
}
