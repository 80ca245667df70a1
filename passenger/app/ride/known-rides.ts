import type {Id, RideRecord} from '../../../shared/records.ts';
import {rememberUnderWay} from '../../head/under-way.ts';
import {isDriverBound, isFinished} from '../../page/ride-record.ts';

/*
 * What the page knows of the passenger's rides. Everybody may read it; it changes only through the operations below,
 * each of which is something that happens to a ride. What the screens do about it stands in `ride-status.ts`.
 */

/** The ride that the page shows, until the passenger has left it behind. */
export let currentRide: RideRecord | null = null;
/** The ride on the finish screen; from the history it is not the current one. */
export let ratingRide: RideRecord | null = null;
/** A live ride in a status that this page does not know. */
export let strangeRide: RideRecord | null = null;
/** Why the page could not ask for a running ride when it started; booking is locked meanwhile. */
export let startFailure: string | null = null;
/** Rises with all news of the rides: what was asked for at a lower revision may be older than what the page knows. */
export let rideRevision = 0;

const planned = new Map<Id, RideRecord>();
const ended = new Set<Id>();
const rated = new Set<Id>();

/** Planned rides that are not active yet. */
export const scheduledRides: ReadonlyMap<Id, RideRecord> = planned;
/** Rides that this page has seen end: a live record of one of them is a late one. */
export const endedRides: ReadonlySet<Id> = ended;
/** Rides whose rating the server has, as far as this page has heard. */
export const submittedRatings: ReadonlySet<Id> = rated;

/** A record came of a ride that is under way, or has just ended. Somebody who only leads back to it brings no news. */
export function keepRide(ride: RideRecord): void {
  if (ride !== currentRide) rideRevision++;
  currentRide = ride;
  rememberUnderWay(isDriverBound(ride));
  strangeRide = null;
  planned.delete(ride.id);
  if (isFinished(ride)) ended.add(ride.id);
  if (ride.status === 'completed') ratingRide = ride;
}

/** A planned order waits for its time, or the service has put off the ride. A list of all rides is no news by itself. */
export function keepPlanned(ride: RideRecord, {news = true} = {}): void {
  if (news) rideRevision++;
  if (currentRide?.id === ride.id) leaveRide();
  planned.set(ride.id, ride);
}

export function keepStrange(ride: RideRecord): void {
  strangeRide = ride;
}

/** A completed ride's record came again, mostly with the final sum; the passenger may be rating another one. */
export function keepCompleted(ride: RideRecord): void {
  if (currentRide?.id === ride.id) currentRide = ride;
  if (ratingRide?.id === ride.id) ratingRide = ride;
}

/** A planned ride ended before it began; false when it was not planned any more. */
export function endPlanned(id: Id): boolean {
  ended.add(id);
  return planned.delete(id);
}

/** A ride has changed, and its record is still to come. */
export function expectRecord(): void {
  rideRevision++;
}

/** The page has nothing to show of a current ride. */
export function leaveRide(): void {
  currentRide = null;
  rememberUnderWay(false);
}

/** The passenger opens the finish screen of a past ride. */
export function rateRide(ride: RideRecord): void {
  ratingRide = ride;
}

export function leaveRating(): void {
  ratingRide = null;
}

export function keepRating(id: Id): void {
  rated.add(id);
}

/** The page starts, and asks anew whether a ride is running. */
export function beginStart(): void {
  strangeRide = null;
  startFailure = null;
}

export function failStart(why: string): void {
  startFailure = why;
}

/** Nothing of one passenger may be left for the next. */
export function forgetRides(): void {
  rideRevision++;
  currentRide = null;
  ratingRide = null;
  planned.clear();
  ended.clear();
  rated.clear();
  beginStart();
}
