import type {GpsObservation} from './state.ts';

/** Finds the pickup from the device's position, once, when home opens without one. */
export function requestInitialPickup(): void {}

/** Looks again after the page was away. */
export function resumeHomePickup(): void {}

export async function locatePassengerPickup(_search = false, _initial = false): Promise<void> {}

export function stopPassengerLocate(): void {}

/** The page was hidden or paused: a running request ends and an automatic one may start again later. */
export function pausePassengerLocate(): void {}

export function pickupAddressAtFix(address: string, _fix: GpsObservation): string {
  return address;
}

/** A better fix may name a nearer street. */
export function improveAutomaticPickupLabel(_fix: GpsObservation): void {}

export function bindPickup(): void {}
