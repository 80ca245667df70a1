import {distanceText} from '../../shared/distance-text.ts';
import {validPosition} from '../../shared/ground.ts';
import type {BookingPoint, RideDriver, RideRecord, VehicleRecord} from '../../shared/records.ts';
import {isBarePin} from '../page/bare-pin.ts';
import type {RoadStop} from './state.ts';

/* The words of the ride panel that are made of a record's values. */

/** The short name of a place; `whole` keeps the city in an address. */
export function placeLabel(
  point: Pick<BookingPoint, 'address' | 'name'> | null | undefined,
  fallback = 'Посочено място на картата',
  {whole = false} = {},
): string {
  if (!point?.address || isBarePin(point.address)) return fallback;
  if (whole) return point.address;
  return point.name || point.address.replace(/^(?:гр\.\s*)?пловдив,\s*/i, '');
}

/** Only of interest until the passenger is in the car. */
export function activeRoadStop({status, vehicle_pickup: stop}: RideRecord): RoadStop | null {
  const meets = status === 'assigned' || status === 'waiting';
  if (!meets || !validPosition(stop)) return null;
  return {lat: stop.lat, lng: stop.lng, address: stop.road_name || 'До улицата'};
}

export function fleetLabel(vehicle: VehicleRecord | undefined): string {
  return Number.isInteger(vehicle?.fleet_number) ? `Такси ${vehicle?.fleet_number}` : '';
}

export function ratingText({rating, rating_count: count}: RideDriver): string {
  if (count === 0) return 'Още няма оценки';
  if (!Number.isInteger(count) || !count || count < 0 || typeof rating !== 'number' || !Number.isFinite(rating)) {
    return 'Оценката е недостъпна';
  }
  return `${rating.toFixed(1)} / 5 · ${count} ${count === 1 ? 'оценка' : 'оценки'}`;
}

/** How far it is, as one says it on the road: metres in steps of ten. */
export function roadDistance(metres: number): string {
  const rounded = Math.max(10, Math.round(metres / 10) * 10);
  return distanceText(rounded < 1000 ? rounded : Math.max(1000, metres));
}
