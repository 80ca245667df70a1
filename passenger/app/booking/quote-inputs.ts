/*
 * Collects from the shared booking what a quote request needs, or gives null until both ends, the
 * stopping place and any planned time are settled. Points are copied, so later edits to the
 * booking's own fields do not reach a request already built.
 */
import type {QuoteRequest} from '../../../shared/records.ts';
import {element} from '../../page/library.ts';
import {passengerScheduleInstant} from '../sofia-clock.ts';
import {booking, passengerService} from '../state.ts';
import {currentPickupRoadReview, selectedVehiclePickup} from './pickup-review.ts';
export const plannedInstant = () =>
  booking.scheduleEnabled ? passengerScheduleInstant(element<HTMLInputElement>('inp-when').value) : null;

/** What a quote is asked for; null while something is missing. */
export function passengerQuoteInputs(): QuoteRequest | null {
  const {pickup, dropoff, stops, scheduleEnabled} = booking;
  if (!pickup || !dropoff || !stoppingPlaceKnown()) return null;
  const scheduled_for = plannedInstant();
  // Without this, an unusable planned time would be sent as null, just like a ride that is not
  // scheduled.
  if (scheduleEnabled && !scheduled_for) return null;
  const stopping = selectedVehiclePickup();
  return {
    pickup: {...pickup},
    dropoff: {...dropoff},
    stops: stops.map(stop => ({...stop})),
    category: passengerService,
    scheduled_for,
    ...(stopping && {vehicle_pickup_token: stopping.token}),
  };
}

export const stoppingPlaceKnown = () => ['at_meeting', 'selected'].includes(currentPickupRoadReview()?.status ?? '');
