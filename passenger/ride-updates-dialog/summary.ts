import {fmtMin} from '../../shared/lib/formats.ts';
import {page} from '../../shared/page-scope.ts';
import type {LiveRideStatus, RideRecord} from '../../shared/records.ts';
import {says} from '../../shared/shown-text.ts';
import type {Eta} from '../ride-updates/ride-updates.ts';

const FRESH = 60_000; // ms
const AHEAD = 5000; // ms that another clock may be ahead of this one

/** The line that tells the phase, the stage (from 1) that is lit, and how much of the rail is filled. */
const PHASES: Record<LiveRideStatus, {line: string; stage: number; fill: number}> = {
  searching: {line: 'Търсим такси', stage: 0, fill: 0},
  assigned: {line: 'Автомобилът идва', stage: 1, fill: 0.25},
  waiting: {line: 'Автомобилът те чака', stage: 2, fill: 0.5},
  in_progress: {line: 'Пътуваш към дестинацията', stage: 3, fill: 0.75},
};

function isFresh({timestamp}: Eta, now: number): boolean {
  const age = now - timestamp;
  return age >= -AHEAD && age < FRESH;
}

interface Known {
  eta: Eta | null;
  offline: boolean;
  now: number;
}

/** The ride in one line, and whether that is the answer which stands large. */
export function arrivalLine(status: string, {eta, offline, now}: Known): {text: string; large: boolean} {
  const waits = status === 'waiting';
  if (offline) return {text: 'Няма връзка', large: waits};
  if (waits) return {text: 'Колата е на място', large: true};
  if (status === 'searching') return {text: 'Търсим такси', large: false};
  if (!eta || !isFresh(eta, now)) return {text: 'Обновяваме часа…', large: false};
  const minutes = `${eta.approximate ? '≈ ' : ''}${fmtMin(eta.seconds)}`;
  return {text: `След ${minutes}`, large: true};
}

/** Paints the ride at a glance and answers after how many ms what it says will be old; null when it will not. */
export function paintSummary(dialog: HTMLElement, ride: RideRecord, known: Known): number | null {
  const {status} = ride;
  const phase = PHASES[status as LiveRideStatus];
  const {text, large} = arrivalLine(status, known);
  dialog.dataset['ridePhase'] = status;
  dialog.dataset['hasEta'] = String(large);
  dialog.style.setProperty('--ride-progress', String(phase.fill));
  write(dialog, 'eta', text);
  write(dialog, 'phase', phase.line);
  dialog.querySelectorAll<HTMLElement>('[data-stage]').forEach((stage, at) => {
    const step = at + 1;
    stage.dataset['stage'] = step < phase.stage ? 'passed' : step === phase.stage ? 'current' : 'ahead';
    if (step === phase.stage) stage.setAttribute('aria-current', 'step');
    else stage.removeAttribute('aria-current');
  });
  paintVehicle(dialog, ride);

  const {eta, offline, now} = known;
  const ages = eta && !offline && isFresh(eta, now) && status !== 'waiting';
  return ages ? eta.timestamp + FRESH - now : null;
}

function paintVehicle(dialog: HTMLElement, {driver}: RideRecord): void {
  const {vehicle} = driver ?? {};
  const fleet: unknown = vehicle?.fleet_number;
  const identity = Number.isInteger(fleet) ? `Такси №${fleet}` : (vehicle?.plate ?? '');
  const box = dialog.querySelector<HTMLElement>('#ride-updates-vehicle');
  const picture = dialog.querySelector<HTMLImageElement>('#ride-updates-car');
  write(dialog, 'plate', identity);
  if (box) box.hidden = !identity;
  if (picture) page.VehiclePresentation?.paintVehicleImage(picture, vehicle, {describe: false});
}

function write(dialog: HTMLElement, name: string, text: string): void {
  const line = dialog.querySelector(`#ride-updates-${name}`);
  if (line && !says(line, text)) line.textContent = text;
}
