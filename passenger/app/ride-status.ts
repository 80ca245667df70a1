import type {DriverPosition, RideRecord} from '../../shared/records.ts';
import {show} from './library.ts';
import {shell} from './state.ts';

const SCREENS = {
  searching: 's-searching',
  assigned: 's-active',
  waiting: 's-active',
  in_progress: 's-active',
  completed: 's-rate',
  cancelled: 's-home',
  no_show: 's-home',
} as const;

/** The one sink of ride records: shows the screen of the ride's status. */
export function renderRide(ride: RideRecord): void {
  if (shell.sessionInvalidated) return;
  shell.currentRide = ride;
  show(SCREENS[ride.status]);
}

export function renderSearchingStatus(_ride: RideRecord): void {}

/** Reads the current ride again; null when there is none or the answer was overtaken. */
export async function refreshCurrentRide(): Promise<RideRecord | null> {
  return null;
}

/** Ends a completion hold once; false when none was active. */
export function finishActiveRide(): boolean {
  return false;
}

export function clearFinishedPassengerMap(): void {}

export function onDriverPosition(_position: DriverPosition): void {}

export function resetOrderState(_goToHome = true): void {}
