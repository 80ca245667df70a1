import type {BookingPoint, RideRecord} from '../../shared/records.ts';

export async function cancelRide(): Promise<void> {}

/** Asks first when a driver is already on the way. */
export function confirmActiveCancel(): void {}

/** Keeps an open question about cancelling true to the ride. */
export function syncActiveCancelConfirm(_ride: RideRecord): void {}

export function openDestinationEdit(): void {}

export function openDestinationEditSheet(_options: {focus?: boolean} = {}): void {}

export function confirmDestinationEdit(_point: BookingPoint): void {}

export function finishDestinationEdit(): void {}

export function cancelDestinationEdit(): void {}

/** Whether the message only repeats the passenger's own change; one change answers for one message. */
export function ownAddressChangeEcho(_message: {
  ride_id: string;
  address_version: number;
  actor_type?: string;
}): boolean {
  return false;
}
