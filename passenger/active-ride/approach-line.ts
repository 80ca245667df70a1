import {clamp} from '../../shared/clamp.ts';
import type {RideRecord} from '../../shared/records.ts';
import {element} from '../page/library.ts';
import {activeVisible} from './live-text.ts';
import {screenMotion} from './state.ts';

/** A slim line that fills while the car comes. It is left out: the minutes above say the same. */
const APPROACH_LINE: boolean = false;
const APPROACH_GPS_CADENCE_MS = 5000;
const NEAR = 120; // s; the last stretch of the line, a fifth of it, stands for these

let scope = '';
/** The assignment's first estimate, seconds. */
let start: number | null = null;
let shown = {from: 0, to: 0, since: 0, duration: 0};
let running: Animation[] = [];

/** How much of the way is done, 0 to 1, measured by the time that is left against the first estimate. */
function approachProgress(eta: number | null, first: number | null): number | null {
  if (eta === null) return null;
  if (eta <= NEAR) return clamp(0.8 + 0.2 * (1 - eta / NEAR), 0.8, 1);
  const whole = Math.max(eta, first ?? eta);
  return whole > NEAR ? clamp(0.8 * (1 - (eta - NEAR) / (whole - NEAR)), 0, 0.8) : 0;
}

export function paintApproachLine(ride: RideRecord | null | undefined, eta: number | null, fresh: boolean): void {
  if (!APPROACH_LINE) return;
  const line = element('active-approach-line');
  const visible = ride?.status === 'assigned';
  activeVisible(line, visible);
  element('s-active').toggleAttribute('data-approach-line', visible);
  if (!visible) return;

  const assignment = JSON.stringify([ride.id, ride.driver?.id, ride.times.assigned_at]);
  if (assignment !== scope) {
    scope = assignment;
    start = null;
    shown = {from: 0, to: 0, since: 0, duration: 0};
  }
  start ??= eta;
  line.dataset['stale'] = String(!fresh);

  const now = performance.now();
  const part = shown.duration > 0 ? clamp((now - shown.since) / shown.duration, 0, 1) : 1;
  const from = shown.from + (shown.to - shown.from) * part;
  const target = fresh ? approachProgress(eta, start) : null;
  const to = target ?? from;
  const still = !screenMotion() || document.hidden || target === null || Math.abs(to - from) < 0.001;
  const back = Math.max(600, APPROACH_GPS_CADENCE_MS / 4);
  shown = {from, to, since: now, duration: still ? 0 : to < from ? back : APPROACH_GPS_CADENCE_MS};
  draw();
}

/** Scale and a translation in per cent: nothing is measured. */
function draw(): void {
  const fill = element('active-approach-fill');
  const car = element('active-approach-car');
  const {from, to, duration} = shown;
  const width = (value: number) => ({scale: `${value} 1`});
  const place = (value: number) => ({translate: `${(value * 100).toFixed(2)}% 0`});
  for (const animation of running) animation.cancel();
  Object.assign(fill.style, width(to));
  Object.assign(car.style, place(to));
  running =
    duration === 0
      ? []
      : [fill.animate([width(from), width(to)], duration), car.animate([place(from), place(to)], duration)];
}
