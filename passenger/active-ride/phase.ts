import type {Id, RideRecord, RideStatus} from '../../shared/records.ts';

/** The newest record whose phase counts. */
export interface PresentationRide {
  id: Id;
  driverId: Id | null;
  status: RideStatus;
  version: number | null;
}

/** The car reaches the pickup; the passenger sets off. */
export type PhaseMoment = 'arrival' | 'boarding';

const ORDER: Partial<Record<RideStatus, number>> = {
  searching: 0,
  assigned: 1,
  waiting: 2,
  in_progress: 3,
  completed: 4,
  cancelled: 4,
};

export const isSameAssignment = (previous: PresentationRide | null, ride: RideRecord): previous is PresentationRide =>
  previous !== null && previous.id === ride.id && previous.driverId === (ride.driver?.id ?? null);

/**
 * Takes a record into account unless it is older than what was shown: one that comes late, twice or out of order brings
 * no moment back.
 */
export function acceptPhase(
  previous: PresentationRide | null,
  ride: RideRecord,
): {presented: PresentationRide | null; moment: PhaseMoment | null} {
  const {id, status} = ride;
  const version = typeof ride.version === 'number' && Number.isFinite(ride.version) ? ride.version : null;
  if (!isSameAssignment(previous, ride)) {
    return {presented: {id, driverId: ride.driver?.id ?? null, status, version}, moment: null};
  }

  const repeated = version !== null && previous.version !== null && version <= previous.version;
  const backwards = (ORDER[status] ?? Number.POSITIVE_INFINITY) < (ORDER[previous.status] ?? 0);
  if (repeated || backwards) return {presented: previous, moment: null};
  return {
    presented: {...previous, status, version: version ?? previous.version},
    moment: momentBetween(previous.status, status),
  };
}

function momentBetween(before: RideStatus, now: RideStatus): PhaseMoment | null {
  if (before === 'assigned' && now === 'waiting') return 'arrival';
  if (before === 'waiting' && now === 'in_progress') return 'boarding';
  return null;
}
