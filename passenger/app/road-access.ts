import type {Estimate, PickupCandidate} from '../../shared/records.ts';
import type {MobilitySceneProxy} from '../active/types.ts';
import type {PickupRoadReview} from './state.ts';

/** Asks whether a car can stop at the pickup. */
export async function checkPickupRoadAccess(_options: {retry?: boolean} = {}): Promise<void> {}

export function currentPickupRoadReview(): PickupRoadReview | null {
  return null;
}

/** The stopping place that the passenger accepted instead of the pin. */
export function selectedVehiclePickup(): PickupCandidate | null {
  return null;
}

export function paintPickupRoadChoice(): void {}

/** True when it dealt with the failure of a quote or an order. */
export function rejectVehiclePickup(_failure: unknown): boolean {
  return false;
}

export function paintDropoffRoadChoice(): void {}

/** False when the quote does not lead where the passenger agreed to get out. */
export async function confirmDropoffAccess(_quote: Estimate): Promise<boolean> {
  return true;
}

export function renderBookingPoints(_map: MobilitySceneProxy): void {}

/** Frames the whole trip; without a duration the map takes its own time. */
export function fitQuoteRoute(_map: MobilitySceneProxy, _duration?: number): void {}

export function focusPickupRoadChoice(_map: MobilitySceneProxy): void {}

export function bindRoadAccess(): void {}
