import {page} from '../../shared/page-scope.ts';
import type {Point, RideRecord} from '../../shared/records.ts';
import type {BoardingView} from './controller.ts';

const nameOf = (place: Partial<Point> | null | undefined) => place?.name || place?.address || '';

const within = (value: unknown, limit: number) =>
  typeof value === 'number' && Number.isFinite(value) && Math.abs(value) <= limit;

/** Where the car stands. A place that was only pointed at on the map has no name to tell. */
function meetingPlace({pickup, vehicle_pickup: stop}: RideRecord): string {
  const atStop = stop && within(stop.lat, 90) && within(stop.lng, 180);
  const place = atStop ? (stop.road_name ?? '') : nameOf(pickup);
  return place.startsWith('Избрана точка:') ? '' : place;
}

/** Everything that the window says of a ride; an empty text hides its line. */
export function windowWords({phase, ride}: {phase: BoardingView['phase']; ride: RideRecord}) {
  const boards = phase === 'boarding';
  const vehicle = ride.driver?.vehicle;
  const {fleet_number: fleet, plate} = vehicle ?? {};
  const numbered = Number.isInteger(fleet);
  const destination = nameOf(ride.dropoff);
  const free = ride.waiting?.free_wait_min;
  const told = typeof free === 'number' && Number.isFinite(free) && free > 0;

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
  };
}
