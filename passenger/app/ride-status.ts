import type {DriverPosition, RideRecord} from '../../shared/records.ts';

/** The one sink of ride records: shows the screen of the ride's status. */
export function renderRide(_ride: RideRecord): void {}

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
