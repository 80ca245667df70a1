import type {RideRecord} from '../../shared/records.ts';
import {serviceNow} from '../../shared/service-clock.ts';

type Status = Pick<RideRecord, 'status'> | null | undefined;

export const isLive = (ride: Status) =>
  ['searching', 'assigned', 'waiting', 'in_progress'].includes(ride?.status ?? '');

export const isFinished = (ride: Status) => ['completed', 'cancelled', 'no_show'].includes(ride?.status ?? '');

/** The ride has a driver: only then are the ride screen and its map shown. */
export const isDriverBound = (ride: Status) => ['assigned', 'waiting', 'in_progress'].includes(ride?.status ?? '');

/** A planned order that is not active yet. The server decides; records without its word go by the clock. */
export function pendingSchedule(
  ride: Pick<RideRecord, 'status' | 'scheduled_for' | 'scheduled_pending'> | null | undefined,
  now = serviceNow(),
): boolean {
  if (typeof ride?.scheduled_pending === 'boolean') return ride.scheduled_pending;
  return ride?.status === 'searching' && Date.parse(ride.scheduled_for ?? '') > now;
}

/** The driver is told of a new destination only when the route's revision is known. */
export const destinationChangeable = (ride: RideRecord | null | undefined): ride is RideRecord =>
  isDriverBound(ride) && Number.isInteger(ride?.address_version);
