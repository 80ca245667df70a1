import type {BookingPoint, RideDriver, RideRecord, VehicleRecord} from '../../shared/records.ts';
import type {RoadStop} from './state.ts';

export {clockText} from '../../shared/clock-text.ts';

/* The words of the ride panel that are made of a record's values. */

/** A place that was only pointed at on the map; its coordinates tell nobody anything. */
export const isBarePin = (point: {address?: string} | null | undefined): boolean =>
  point?.address?.startsWith('Избрана точка:') === true;

/** The short name of a place; `whole` keeps the city in an address. */
export function placeLabel(
  point: Pick<BookingPoint, 'address' | 'name'> | null | undefined,
  fallback = 'Посочено място на картата',
  {whole = false} = {},
): string {
  if (!point?.address || isBarePin(point)) return fallback;
  if (whole) return point.address;
  return point.name || point.address.replace(/^(?:гр\.\s*)?пловдив,\s*/i, '');
}

const within = (value: unknown, limit: number) =>
  typeof value === 'number' && Number.isFinite(value) && Math.abs(value) <= limit;

/** Only of interest until the passenger is in the car. */
export function activeRoadStop({status, vehicle_pickup: stop}: RideRecord): RoadStop | null {
  const meets = status === 'assigned' || status === 'waiting';
  if (!meets || !stop || !within(stop.lat, 90) || !within(stop.lng, 180)) return null;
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

/** Metres as they are told on the road: in steps of ten, and never a thousand of them. */
export function distanceText(metres: number): string {
  const rounded = Math.max(10, Math.round(metres / 10) * 10);
  if (rounded < 1000) return `${rounded} м`;
  return `${(Math.max(1000, metres) / 1000).toFixed(1).replace('.', ',')} км`;
}
