/*
 * Sets up a passenger with pickup and destination chosen, for tests that start just before the
 * options. openBooking opens the shell on the search screen, overwrites the booking state that all
 * tests of a module share, and only then binds the booking's handlers. What it returns is the
 * opened shell, through which tests answer requests; press and buttonLabel work on the page
 * itself.
 */
import type {BookingPoint, Estimate} from '../../../shared/records.ts';
import {bindScreens} from '../screens.ts';
import {fakeMap, openShell, settled} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import {bindOrder} from './order.ts';
import {bindQuote} from './quote.ts';
import {bindRoadAccess} from './road-access.ts';
import {bindStops} from './stops.ts';

bindScreens();

export const PICKUP: BookingPoint = {lat: 42.1437, lng: 24.7496, address: 'ул. „Железарска“ 12'};
export const MALL: BookingPoint = {lat: 42.1414, lng: 24.7219, address: 'Мол Пловдив'};
export const ON_ROAD = {road_access: 'at_meeting', road_observation: {lat: 42.1437, lng: 24.7496, offset_m: 1.5}};

/**
 * The change is spread last and only one level deep: a new price_min leaves the one inside options
 * at 3.4, and new options replace the whole list.
 */
export const quoteOf = (change: Partial<Estimate> = {}): Estimate => ({
  currency: 'EUR',
  price: 3.4,
  price_min: 3.4,
  price_max: 4.1,
  fare_available: true,
  approximate: false,
  distance_m: 2600,
  duration_s: 540,
  route_geometry: [
    [42.1437, 24.7496],
    [42.1414, 24.7219],
  ],
  options: [{category: 'standard', cars_nearby: 3, pickup_eta_s: 240, price_min: 3.4, price_max: 4.1}],
  ...change,
});

/** A passenger who has chosen both ends of the trip and stands before the options. */
export function openBooking() {
  const opened = openShell('s-dest');
  Object.assign(shell, {passengerMap: fakeMap(), displayBeforeQuote: '2d'});
  // Both places are copied, so that a test which alters the booking's point leaves the shared
  // constants as they are.
  Object.assign(booking, {
    pickup: {...PICKUP},
    dropoff: {...MALL},
    stops: [],
    pickupConfirmed: true,
    estimate: null,
    pay: {method: 'cash', card_id: null},
    scheduleEnabled: false,
    passengerBookingRequest: null,
    dropoffAlternative: null,
    rejectedDropoff: null,
    lastReadyQuote: null,
    lastQuoteEndpoints: null,
  });
  booking.pickupRoadReviews.clear();
  for (const bind of [bindStops, bindRoadAccess, bindQuote, bindOrder]) bind();
  return opened;
}

/**
 * An id that is not on the page is passed over silently; the promise still waits for the page to
 * settle.
 */
export const press = (id: string) => {
  document.getElementById(id)?.click();
  return settled();
};

/**
 * Null means that the button is missing or hidden, an empty text that it is visible but holds no
 * span.
 */
export function buttonLabel(id: string): string | null {
  const button = document.getElementById(id);
  return button && !button.hidden ? (button.querySelector('span')?.textContent ?? '') : null;
}
