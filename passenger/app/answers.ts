import {validPair, validPosition} from '../../shared/ground.ts';
import type {
  Account,
  BookingPoint,
  CorporateBudget,
  Estimate,
  ReverseAnswer,
  RideNotification,
  RideRecord,
  SavedPlace,
} from '../../shared/records.ts';

/*
 * Takes the server's answers apart, once, where they come in. A member of a wrong type counts as absent, so that
 * everything behind this can rely on the types of the records.
 */

/**
 * An `id` is a text or a number, a `pair` the latitude and longitude of a place, and a list holds one shape. Members that
 * no shape names stay as they are.
 */
type Shape = 'string' | 'number' | 'boolean' | 'id' | 'pair' | [Shape] | {[member: string]: Shape};

type Members = Record<string, unknown>;

const isObject = (value: unknown): value is Members =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The very value when nothing is wrong with it; undefined when it has another shape altogether. */
export function fitted(value: unknown, shape: Shape): unknown {
  if (shape === 'id') return (typeof value === 'string' && value) || typeof value === 'number' ? value : undefined;
  if (shape === 'pair') return validPair(value) ? value : undefined;
  if (shape === 'number') return Number.isFinite(value) ? value : undefined;
  if (typeof shape === 'string') return typeof value === shape ? value : undefined;
  if (Array.isArray(shape)) {
    if (!Array.isArray(value)) return undefined;
    const each = value.map(one => fitted(one, shape[0]));
    return each.some((one, at) => one !== value[at]) ? each.filter(one => one !== undefined) : value;
  }
  if (!isObject(value)) return undefined;
  let result = value;
  for (const [name, of] of Object.entries(shape)) {
    const member = value[name];
    const fit = fitted(member, of);
    if (member === null || fit === member) continue;
    if (result === value) result = {...value};
    if (fit === undefined) delete result[name];
    else result[name] = fit;
  }
  return placed(result);
}

/** A place off the earth is none, and neither is one coordinate alone. */
function placed(members: Members): Members {
  if (!('lat' in members || 'lng' in members) || validPosition(members)) return members;
  const {lat: _, lng: __, ...rest} = members;
  return rest;
}

const SPOT: Shape = {lat: 'number', lng: 'number'};
const POINT: Shape = {
  ...SPOT,
  address: 'string',
  name: 'string',
  source: 'string',
  type: 'string',
  label: 'string',
  provenance: {coordinate_basis: 'string', source_url: 'string'},
  confirm_dropoff_on_map: 'boolean',
};
const ACCESS: Shape = {...SPOT, address: 'string', label: 'string', walking_distance_m: 'number', entrance: SPOT};
const VEHICLE: Shape = {make: 'string', model: 'string', color: 'string', plate: 'string', fleet_number: 'id'};

const RIDE: Shape = {
  id: 'id',
  ride_number: 'id',
  status: 'string',
  version: 'number',
  address_version: 'number',
  scheduled_for: 'string',
  scheduled_pending: 'boolean',
  note: 'string',
  vehicle_pickup: {...SPOT, offset_m: 'number', road_name: 'string'},
  pickup_pin: 'string',
  route_geometry: ['pair'],
  estimated_duration_s: 'number',
  driver: {
    id: 'id',
    name: 'string',
    phone: 'string',
    rating: 'number',
    rating_count: 'number',
    portrait_revision: 'id',
    vehicle: VEHICLE,
  },
  driver_id: 'id',
  times: {requested_at: 'string', assigned_at: 'string', arrived_at: 'string'},
  waiting: {arrived_at: 'string', free_wait_min: 'number'},
  dispatch_search: {state: 'string', area: 'string'},
  incoming_dispatch: {state: 'string', reservation_expires_at: 'string', estimated_arrival_at: 'string'},
  price: {final: 'number', currency: 'string'},
  currency: 'string',
  payment_method: 'string',
  meter_control: {phase: 'string', amount_due_minor: 'number'},
  passenger_rating: {score: 'number', tags: ['string'], comment: 'string'},
  cancel_reason: 'string',
};

const ACCOUNT: Shape = {
  first_name: 'string',
  last_name: 'string',
  email: 'string',
  contact_phone: 'string',
  is_guest: 'boolean',
  corporate: {name: 'string'},
};

/** A place on the ground with a name to show. */
function placeFrom(value: unknown): BookingPoint | null {
  const place = fitted(value, POINT) as BookingPoint | undefined;
  if (place?.lat === undefined || place.lng === undefined || typeof place.address !== 'string') return null;
  const access = place.dropoff_access;
  if (!access) return place;
  const fit = fitted(access, ACCESS) as typeof access | undefined;
  if (fit === access && fit.lat !== undefined) return place;
  const {dropoff_access: _, ...rest} = place;
  return rest;
}

export function placesFrom<Place extends BookingPoint = BookingPoint>(value: unknown): Place[] | null {
  if (!Array.isArray(value)) return null;
  return value.map(placeFrom).filter(place => place !== null) as Place[];
}

/** The ends of a ride are shown even when one of them cannot be drawn: its coordinates are no numbers then. */
const endFrom = (value: unknown): BookingPoint =>
  placeFrom(value) ?? {lat: Number.NaN, lng: Number.NaN, address: '', ...(fitted(value, POINT) ?? {})};

export function rideFrom(value: unknown): RideRecord | null {
  const ride = fitted(value, RIDE) as RideRecord | undefined;
  if (!ride?.id || !ride.status) return null;
  const members = {
    pickup: endFrom(ride.pickup),
    dropoff: endFrom(ride.dropoff),
    times: ride.times ?? {},
    ...(ride.stops && {stops: placesFrom(ride.stops) ?? []}),
  };
  const sound = Object.entries(members).every(([name, member]) => Reflect.get(ride, name) === member);
  return sound ? ride : {...ride, ...members};
}

export function ridesFrom(value: unknown): RideRecord[] | null {
  return Array.isArray(value) ? value.map(rideFrom).filter(ride => ride !== null) : null;
}

/** Saved places that cannot be read are unknown, which is not the same as none: the account stores them as one list. */
export type ReadAccount = Omit<Account, 'favorites'> & {favorites: SavedPlace[] | null};

export function accountFrom(value: unknown): ReadAccount | null {
  const account = fitted(value, ACCOUNT) as Account | undefined;
  return account ? {...account, favorites: placesFrom(account.favorites ?? [])} : null;
}

export function addressFrom(value: unknown): ReverseAnswer | null {
  const answer = fitted(value, {address: 'string', in_service_area: 'boolean'}) as ReverseAnswer | undefined;
  return typeof answer?.in_service_area === 'boolean' ? answer : null;
}

/** What decides whether it may be shown at all is for the rules of quotes. */
export function quoteFrom(value: unknown): Estimate | null {
  const quote = fitted(value, {
    price_min: 'number',
    price_max: 'number',
    distance_m: 'number',
    duration_s: 'number',
    route_geometry: ['pair'],
    traffic_pricing: {included: 'boolean', forecast_available: 'boolean'},
    min_distance: {satisfied: 'boolean', notice: 'string'},
  });
  return (quote as Estimate | undefined) ?? null;
}

export function budgetFrom(value: unknown): CorporateBudget | null {
  const budget = fitted(value, {
    active: 'boolean',
    currency: 'string',
    remaining_minor: 'number',
    month: 'string',
    charged_minor: 'number',
    reserved_minor: 'number',
    unresolved_legacy_count: 'number',
  }) as CorporateBudget | undefined;
  return budget && budget.remaining_minor !== undefined ? budget : null;
}

export function notificationFrom(value: unknown): RideNotification | null {
  const news = fitted(value, {type: 'string', title: 'string', body: 'string', payload: {ride_id: 'id'}});
  const notification = news as RideNotification | undefined;
  return notification?.type && notification.title ? notification : null;
}
