import type {PickupCandidate} from '../../../shared/records.ts';
import {booking, type PickupRoadReview, passengerSessionCurrent, shell} from '../state.ts';
/** Names the review that the present booking needs; null until there is something to review. */
export function pickupRoadKey(): string | null {
  const {pickup, dropoff, pickupConfirmed} = booking;
  if (!pickupConfirmed || !pickup || !dropoff || !passengerSessionCurrent()) return null;
  const {user, sessionIdentity} = shell.api;
  return JSON.stringify([user?.id ?? null, sessionIdentity, pickup.lat, pickup.lng, dropoff.lat, dropoff.lng]);
}

export function currentPickupRoadReview(): PickupRoadReview | null {
  const key = pickupRoadKey();
  return (key !== null && booking.pickupRoadReviews.get(key)) || null;
}

/** The stopping place that the passenger accepted instead of the pin. */
export function selectedVehiclePickup(): PickupCandidate | null {
  const review = currentPickupRoadReview();
  return review?.status === 'selected' ? (review.candidate ?? null) : null;
}
