/*
 * Turns a ride and the phase of the window into one plain object of texts, worked out afresh on
 * each call. Missing data ends in a general wording or in an empty text.
 */
import {validPosition} from '../../shared/ground.ts';
import {page} from '../../shared/page-scope.ts';
import type {Point, RideRecord} from '../../shared/records.ts';
import {isBarePin} from '../page/bare-pin.ts';
import type {BoardingView} from './controller.ts';

/**
 * `||` lets an empty name fall through to the address.
 */
const nameOf = (place: Partial<Point> | null | undefined) => place?.name || place?.address || '';

/** Where the car stands. A place that was only pointed at on the map has no name to tell. */
function meetingPlace({pickup, vehicle_pickup: stop}: RideRecord): string {
  // A valid stop decides alone: without a road name the text is empty, and the pickup address is
  // not told instead.
  const place = validPosition(stop) ? (stop.road_name ?? '') : nameOf(pickup);
  return isBarePin(place) ? '' : place;
}

/** Everything that the window says of a ride; an empty text hides its line. */
export function windowWords({phase, ride}: {phase: BoardingView['phase']; ride: RideRecord}) {
  const boards = phase === 'boarding';
  const vehicle = ride.driver?.vehicle;
  const {fleet_number: fleet, plate} = vehicle ?? {};
  // Fleet number 0 counts as a number; a missing one or one kept as text does not.
  const numbered = Number.isInteger(fleet);
  const destination = nameOf(ride.dropoff);
  const free = ride.waiting?.free_wait_min;
  // Zero, negative and non-finite minutes promise nothing.
  const told = typeof free === 'number' && Number.isFinite(free) && free > 0;

  // The plate fills `registration` only beside a fleet number; otherwise it already stands in
  // `number`.
  return {
    heading: boards ? 'Колата пристигна' : 'Потегляме',
    copy: boards ? meetingPlace(ride) : destination ? `Към ${destination}` : 'Към дестинацията',
    identityLabel: numbered ? 'Номер на таксито' : plate ? 'Регистрационен номер' : 'Автомобил',
    number: numbered ? `№${fleet}` : plate || 'Твоето такси',
    registration: (numbered && plate) || '',
    model: page.VehiclePresentation?.modelLabel(vehicle) ?? '',
    pin: ride.pickup_pin || '',
    freeWaiting: told ? `Безплатно изчакване до ${free} мин.` : '',
    from: nameOf(ride.pickup) || 'Място на вземане',
    destination,
    toRoute: destination ? `Покажи маршрута до ${destination}` : 'Покажи маршрута на картата',
  };
}
