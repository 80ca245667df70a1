import type {BookingPoint} from '../../shared/records.ts';
import type {AutomaticPickup, GpsObservation, PinTarget} from './state.ts';

export interface PinOptions {
  gpsFix?: GpsObservation | null;
  /** The place whose drop-off is to be set. */
  destinationLandmark?: BookingPoint | null;
  /** What to return to when the pin is cancelled. */
  previousSelection?: {pickup: BookingPoint | null; confirmed: boolean; automatic: AutomaticPickup | null} | null;
}

export function openPin(_which: PinTarget, _options: PinOptions = {}): void {}

/** Whatever the open editor still does comes to nothing. */
export function invalidatePin(): void {}

export function bindPin(): void {}
