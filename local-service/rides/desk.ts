/*
 * Holds rides in memory and carries them from search to end. An order is checked and planned, then
 * booked as `searching`; from there `advance` steps each ride for as long as its present status is
 * over, and then tells followers where the car is. A status ends when the ride clock reaches
 * `until`, or when the drive has lasted its time, so rides stand still unless `advance` is called.
 * Planned orders and share links go by wall time instead. Status changes go through `change`,
 * which raises the version and publishes the record, while `#dismiss` gives the car back when a
 * ride ends.
 */
import {randomInt, randomUUID} from 'node:crypto';
import type {
  AddressChangeAnswer,
  BookingPoint,
  CaptureStatus,
  ChatMessage,
  Estimate,
  LatLng,
  LatLngPair,
  NavigationSnapshot,
  PickupAccessAnswer,
  PickupCandidate,
  Receipt,
  RideRecord,
  RideStatus,
  TrafficSnapshot,
  VehicleFix,
} from '../../shared/records.ts';
import type {City, CityRoute} from '../city/city.ts';
import type {RideClock} from '../clock.ts';
import type {Accounts, PassengerAccount} from '../identity/accounts.ts';
import type {LiveEvents} from '../live-events.ts';
import {Refusal} from '../refusal.ts';
import {type Drive, lasting, metres, onRoad} from './drive.ts';
import {fare} from './fares.ts';
import type {Fleet, Taxi} from './fleet.ts';
import {paceOf} from './pace.ts';
import {Receiver} from './receiver.ts';

/** Seconds of ride time, unless a line says otherwise. */
const PACE = {
  search: 7,
  searchAgain: 4,
  boarding: 60,
  answer: 3,
  position: 2000, // ms between two fixes, at speed 1
  plannedAhead: 8 * 60_000, // ms before the planned time at which the search begins
};
/**
 * The comparisons are strict, so exactly 350 m passes. An estimate below it still names a price
 * and adds a notice, while an order or a new destination is refused.
 */
const SHORTEST_RIDE = 350; // m
/**
 * Told to the passenger on arrival; the wait itself ends after `PACE.boarding`.
 */
const FREE_WAIT = 3; // min

/**
 * The desk's state around the public record. `taxi` and `drive` are filled together when a car is
 * assigned and emptied together by `#dismiss`.
 */
export interface Ride {
  record: RideRecord;
  owner: PassengerAccount;
  taxi: Taxi | null;
  /** The route that is driven in the present status. */
  drive: Drive | null;
  /** Makes the car drive as cars do, and its positions as vague as a real receiver's. */
  recording: Recording | null;
  /**
   * Exists only for a ride with a recording. Each drive gets a new one, because it is read in
   * seconds since that drive began.
   */
  receiver: Receiver | null;
  /** What the driver's phone has told last. */
  fix: VehicleFix | null;
  /** The driver's phone tells no speed, as many don't. */
  speedless: boolean;
  /** End of a status that is not driven, on the ride clock. */
  until: number;
  /** Stays in its status until it is moved on. */
  held: boolean;
  /**
   * Wall time in ms of the last fix told without a receiver; 0 makes the next one due at once.
   */
  lastFix: number;
  messages: ChatMessage[];
  /**
   * `expiresAt` is wall time in ms, so a fast or stopped ride clock doesn't change how long a link
   * works. The link also ends with the ride.
   */
  share: {key: string; expiresAt: number} | null;
  riderLocation: (LatLng & {accuracy: number; observed_at: string}) | null;
  voucher: string | null;
  /** Most that the ride may cost, in cents. */
  reserved: number;
  /** What is recorded about the payment of a finished ride. */
  payment: CaptureStatus;
}

/**
 * `add` starts a ride without one. `#setOff` reads it at the start of a drive, so a recording set
 * midway shapes the pace of the next drive, not of the present one.
 */
export interface Recording {
  /** The same seed gives the same drive. */
  seed: number;
  /** Where the car is when it is assigned; wherever a free one is when left out. */
  from?: LatLng;
}

/**
 * With a `vehiclePickupToken` the route begins at the stop that `pickupAccess` offered; without
 * one it begins at the pickup itself.
 */
export interface Quote {
  pickup: BookingPoint;
  dropoff: BookingPoint;
  stops: BookingPoint[];
  scheduledFor: Date | null;
  vehiclePickupToken: string;
}

export interface Order extends Quote {
  note: string;
  paymentMethod: 'cash' | 'corporate';
  voucher: string;
  center: {id: string; version: number} | null;
  requestId: string;
}

interface DeskOptions {
  accounts: Accounts;
  city: City;
  clock: RideClock;
  fleet: Fleet;
  live: LiveEvents;
}

/**
 * A planned order counts as live too, since it is booked as `searching` with `scheduled_pending`
 * set. Only live rides can be cancelled.
 */
const LIVE: RideStatus[] = ['searching', 'assigned', 'waiting', 'in_progress'];
export const isLive = ({status}: RideRecord) => LIVE.includes(status);
/**
 * The destination can be changed only in these statuses; a ride still searching is refused.
 */
const DRIVER_BOUND: RideStatus[] = ['assigned', 'waiting', 'in_progress'];
const now = () => new Date().toISOString();

/** Takes orders and drives every ride from its search to its end. */
export class RideDesk {
  readonly #options: DeskOptions;
  /**
   * Finished rides stay in here, because receipts and the passenger's list are read from it.
   */
  readonly #rides = new Map<string, Ride>();
  /** By passenger and client request id, so that an order sent again makes no second ride. */
  readonly #orders = new Map<string, Ride>();
  /**
   * By token. The pickup is kept beside the stop so that `#plan` can tell whether the token still
   * fits the quote. Using a token doesn't remove it, as an estimate and the order after it both
   * need it.
   */
  readonly #stops = new Map<string, {pickup: LatLng; stop: PickupCandidate}>();
  readonly #timers = new Set<NodeJS.Timeout>();
  /**
   * Raised before use, so the first ride added gets 48 211 unless its details bring a number of
   * their own.
   */
  #numbers = 48_210;

  constructor(options: DeskOptions) {
    this.#options = options;
  }

  // Reading

  find(account: PassengerAccount, id: string): Ride {
    const ride = this.#rides.get(id);
    // Owners are compared as objects, so the caller must pass the very account that ordered. A
    // ride of somebody else gets the same answer as an unknown id and so isn't given away.
    if (ride?.owner !== account) throw new Refusal(404, 'Курсът не е намерен.');
    return ride;
  }

  byId(id: string): Ride | undefined {
    return this.#rides.get(id);
  }

  byShare(key: string): Ride | undefined {
    return [...this.#rides.values()].find(({share}) => share?.key === key && share.expiresAt > Date.now());
  }

  /** Newest first. */
  of(account: PassengerAccount): Ride[] {
    // Times made by `now()` are ISO strings in UTC of equal length, so comparing them as text puts
    // them in order of time.
    return [...this.#rides.values()]
      .filter(({owner}) => owner === account)
      .sort((one, other) => other.record.times.requested_at.localeCompare(one.record.times.requested_at));
  }

  active(account: PassengerAccount): Ride | undefined {
    const live = this.of(account).filter(({record}) => LIVE.includes(record.status));
    // A planned order that isn't due yet doesn't count, so a passenger can hold some and still
    // order a car for now.
    return live.find(({record}) => !record.scheduled_pending);
  }

  // Quote and order

  pickupAccess(pickup: LatLng, dropoff: LatLng): PickupAccessAnswer {
    const access = this.#options.city.roadAccess(pickup, dropoff);
    if (access.road_access !== 'nearby') return access;
    // Each answer gets a fresh token, which must come back in the quote together with the same
    // pickup.
    const stop = {...access.candidate, token: randomUUID()};
    this.#stops.set(stop.token, {pickup, stop});
    return {...access, candidate: stop};
  }

  estimate(quote: Quote): Estimate {
    const {fleet, city} = this.#options;
    // Throws for points outside the area or a stale token. Only a missing route gets as far as the
    // next line and gives an answer without a fare.
    const route = this.#plan(quote);
    if (!route) return {currency: 'EUR', fare_available: false, approximate: true, options: []};
    const {price, most} = fare(route.distance_m, route.duration_s, quote.scheduledFor ?? new Date());
    const cars = fleet.nearby(quote.pickup);
    // Only the first car is routed, and the search time is added to its drive: 240.4 s gives 240 +
    // 7 = 247 s. Without a car or a route the pickup time is null.
    const nearest = cars[0] && city.route([cars[0], quote.pickup]);
    return {
      currency: 'EUR',
      price,
      price_min: price,
      price_max: most,
      fare_available: true,
      approximate: false,
      distance_m: Math.round(route.distance_m),
      duration_s: Math.round(route.duration_s),
      route_geometry: route.geometry,
      traffic_pricing: {included: true, forecast_available: quote.scheduledFor !== null},
      min_distance:
        route.distance_m < SHORTEST_RIDE ? {satisfied: false, notice: tooShort().message} : {satisfied: true},
      options: [
        {
          category: 'standard',
          cars_nearby: cars.length,
          pickup_eta_s: nearest ? Math.round(nearest.duration_s) + PACE.search : null,
          price_min: price,
          price_max: most,
          currency: 'EUR',
        },
      ],
    };
  }

  order(owner: PassengerAccount, order: Order): Ride {
    // The owner's id is part of the key, so two passengers may use the same request id without
    // getting each other's ride.
    const key = `${owner.id} ${order.requestId}`;
    const known = order.requestId && this.#orders.get(key);
    // Must come before the check for an active ride. Otherwise a repeated order would be refused
    // because of the ride that its first sending made.
    if (known) return known;
    if (!order.scheduledFor && this.active(owner)) throw new Refusal(409, 'Вече имаш поръчка.');
    if (order.scheduledFor && order.scheduledFor.getTime() < Date.now() + 15 * 60_000) {
      throw new Refusal(422, 'Избери час поне 20 минути отсега.');
    }
    const route = this.#plan(order);
    // A missing route doesn't stop a cash order, which is then booked without geometry and with 0
    // reserved. A corporate one is refused below, as it needs an amount to reserve.
    if (route && route.distance_m < SHORTEST_RIDE) throw tooShort();

    const at = order.scheduledFor ?? new Date();
    const id = `r_${randomUUID()}`;
    // In whole cents, from the upper price rather than the expected one: a `most` of 8.02 reserves
    // 802.
    const reserved = route ? Math.round(fare(route.distance_m, route.duration_s, at).most * 100) : 0;
    if (order.paymentMethod === 'corporate') {
      if (!owner.employer) throw new Refusal(403, 'Нямаш служебна сметка.');
      if (!route) throw new Refusal(422, 'За служебно плащане е нужна прогнозна цена.');
      // The order of these steps matters. Both checks run before money is reserved, and the
      // voucher is spent last, so a refusal by a check or by the reservation leaves the voucher
      // unspent. The reservation is kept under the ride's id, which is why that id is made before
      // the ride; `charge` and `release` use it again later.
      if (order.center) owner.employer.checkCenter(order.center.id, order.center.version);
      if (order.voucher) owner.employer.checkVoucher(order.voucher);
      owner.employer.reserve(id, reserved, at);
      if (order.voucher) owner.employer.spendVoucher(order.voucher);
    }

    // `#plan` has already refused an unknown token, so here a missing entry means that the order
    // came without one.
    const {stop} = this.#stops.get(order.vehiclePickupToken) ?? {};
    // The upper bound of `randomInt` is exclusive, so a boarding code lies between 1000 and 9999
    // and has four digits in every case.
    const ride = this.add(owner, {
      id,
      status: 'searching',
      scheduled_for: order.scheduledFor?.toISOString() ?? null,
      scheduled_pending: order.scheduledFor !== null,
      note: order.note || null,
      pickup: order.pickup,
      dropoff: order.dropoff,
      stops: order.stops,
      vehicle_pickup: stop
        ? {lat: stop.lat, lng: stop.lng, offset_m: stop.offset_m, road_name: stop.road_name ?? ''}
        : null,
      // An employer asks its people to prove who boards.
      pickup_pin: order.paymentMethod === 'corporate' ? String(randomInt(1000, 10_000)) : null,
      ...(route && {route_geometry: route.geometry, estimated_duration_s: Math.round(route.duration_s)}),
      dispatch_search: {state: 'searching', area: 'pickup'},
      payment_method: order.paymentMethod,
    });
    // `add` fills these with 0 and null, so they can be set only after it.
    Object.assign(ride, {reserved, voucher: order.voucher || null});
    // Remembered only once the ride is booked, so an order that was refused can be sent again
    // under the same id.
    if (order.requestId) this.#orders.set(key, ride);
    return ride;
  }

  /** Puts a ride into the books as it stands. */
  add(owner: PassengerAccount, details: Partial<RideRecord> & Pick<RideRecord, 'pickup' | 'dropoff' | 'status'>): Ride {
    // `details` is spread last and wins over the defaults, including the id, the number and the
    // times.
    const record: RideRecord = {
      id: `r_${randomUUID()}`,
      ride_number: ++this.#numbers,
      version: 1,
      address_version: 1,
      times: {requested_at: now()},
      currency: 'EUR',
      payment_method: 'cash',
      ...details,
    };
    const ride: Ride = {
      record,
      owner,
      taxi: null,
      drive: null,
      recording: null,
      receiver: null,
      fix: null,
      speedless: false,
      until: this.#options.clock.seconds + PACE.search,
      held: false,
      lastFix: 0,
      messages: [],
      share: null,
      riderLocation: null,
      voucher: null,
      reserved: 0,
      payment: details.payment_method === 'corporate' ? 'captured' : 'unrecorded',
    };
    // Nothing is published here; followers first hear of the ride with its next change.
    this.#rides.set(record.id, ride);
    return ride;
  }

  // The ride's way

  /** Takes every ride as far as the ride clock has come. */
  advance(): void {
    for (const ride of this.#rides.values()) {
      // `#step` returns true only when the status has moved on. A drive of no length is over at
      // once, so a ride can go through several statuses in one call. A held ride isn't stepped but
      // is still reported.
      while (!ride.held && this.#step(ride)) {
        // a fast clock can pass several moments at once
      }
      this.#report(ride);
    }
  }

  #step(ride: Ride): boolean {
    const {record, drive} = ride;
    const seconds = this.#options.clock.seconds;
    // A drive begun at second 100 that lasts 240 s is over from second 340 on.
    const driven = drive !== null && seconds >= drive.since + lasting(drive);
    switch (record.status) {
      case 'searching':
        if (record.scheduled_pending) {
          // The planned time is a calendar date, so it is held against wall time: a ride for 12:00
          // starts its search at 11:52. A missing or unreadable date gives NaN, which makes the
          // comparison false and starts the search at once.
          if (Date.parse(record.scheduled_for ?? '') > Date.now() + PACE.plannedAhead) return false;
          this.activate(ride);
          return true;
        }
        if (seconds < ride.until) return false;
        return this.#assign(ride);
      case 'assigned':
        if (driven) this.#arrive(ride);
        return driven;
      case 'waiting':
        if (seconds < ride.until) return false;
        this.#depart(ride);
        return true;
      case 'in_progress':
        if (driven) this.#complete(ride);
        return driven;
      default:
        return false;
    }
  }

  /** A planned order becomes a search. */
  activate(ride: Ride): void {
    // `add` set `until` when the order was made, perhaps hours ago, so the search time has to be
    // counted anew.
    ride.until = this.#options.clock.seconds + PACE.search;
    this.change(ride, {scheduled_pending: false});
  }

  /**
   * Gives the ride the first car from which a route leads to the pickup, and returns false when
   * there is none.
   */
  #assign(ride: Ride): boolean {
    const {fleet, city, clock} = this.#options;
    const {record} = ride;
    const target = record.vehicle_pickup ?? record.pickup;
    const from = ride.recording?.from;
    // A recording with its own start takes any free car, however far away, since the drive begins
    // at that start and not where the car is.
    for (const car of from ? fleet.free() : fleet.nearby(target, Number.POSITIVE_INFINITY)) {
      const route = city.route([from ?? car, target]);
      if (!route) continue;
      car.taxi.free = false;
      ride.taxi = car.taxi;
      // The taxi must be set before this call, which hands the drive to it. The drive in turn must
      // be there before `change`, which tells followers to fetch the navigation.
      this.#setOff(ride, route);
      this.change(ride, {
        status: 'assigned',
        driver: car.taxi.driver,
        times: {...record.times, assigned_at: now()},
        dispatch_search: null,
      });
      this.#notify(ride, 'ride_assigned', 'Шофьорът идва', `${car.taxi.driver.name} · ${plate(car.taxi)}`);
      return true;
    }
    ride.until = clock.seconds + PACE.searchAgain;
    // The search is repeated every 4 s of ride time, but only the first failure is published, so
    // the version doesn't rise with each attempt.
    if (record.dispatch_search?.state !== 'waiting_for_driver') {
      this.change(ride, {dispatch_search: {state: 'waiting_for_driver', area: 'eligible_zones'}});
    }
    return false;
  }

  #arrive(ride: Ride): void {
    const arrived_at = now();
    // The finished drive is left in place. A car past the end of its route stands at the last
    // point, so positions can still be reported while it waits.
    ride.until = this.#options.clock.seconds + PACE.boarding;
    this.change(ride, {
      status: 'waiting',
      times: {...ride.record.times, arrived_at},
      waiting: {arrived_at, free_wait_min: FREE_WAIT},
    });
    this.#notify(ride, 'driver_arrived', 'Таксито е пред теб', ride.taxi ? plate(ride.taxi) : '');
  }

  #depart(ride: Ride): void {
    const {record} = ride;
    // The destination is read only now, so a change made before boarding is followed without
    // further work.
    this.#drive(ride, [...(record.stops ?? []), record.dropoff]);
    ride.riderLocation = null;
    this.change(ride, {status: 'in_progress', times: {...record.times, started_at: now()}});
  }

  #complete(ride: Ride): void {
    const {record} = ride;
    // A missing start parses to NaN and falls back to the present. The day or night tariff goes by
    // the start of the ride, not its end.
    const began = Date.parse(record.times.started_at ?? '') || Date.now();
    const {distance_m, duration_s} = ride.drive?.route ?? {distance_m: 0, duration_s: 0};
    const {price} = fare(distance_m, duration_s, new Date(began));
    const minor = Math.round(price * 100);
    if (record.payment_method === 'corporate') ride.owner.employer?.charge(record.id, minor);
    // Comes after the price, which needs the drive that this clears, and before `change`, which
    // then sends no navigation update as the taxi is gone.
    this.#dismiss(ride);
    this.change(ride, {
      status: 'completed',
      times: {...record.times, completed_at: now()},
      price: {final: price, currency: 'EUR'},
      meter_control: {phase: 'completed', amount_due_minor: minor},
    });
  }

  /**
   * Shared by completing, cancelling and a driver who gives up. Clearing `held` lets a ride that
   * returns to the search move on by itself.
   */
  #dismiss(ride: Ride): void {
    if (ride.taxi) this.#options.fleet.release(ride.taxi);
    Object.assign(ride, {taxi: null, drive: null, receiver: null, share: null, riderLocation: null, held: false});
  }

  /** Sends the car through the points; where no road leads, it stays and the ride goes on at once. */
  #drive(ride: Ride, points: LatLng[]): void {
    const {city, fleet} = this.#options;
    if (!ride.taxi) return;
    const here = fleet.position(ride.taxi);
    // The standing route lasts 0 s, so the next step finds it driven.
    const route = city.route([here, ...points]) ?? standing(here);
    this.#setOff(ride, route);
  }

  #setOff(ride: Ride, route: CityRoute): void {
    const {recording, taxi} = ride;
    // Ride and taxi share this one object. Moving its `since`, as `place` and `#skip` do,
    // therefore moves the car for both; a copy would let them drift apart.
    ride.drive = {route, since: this.#options.clock.seconds, ...(recording && {pace: paceOf(route, recording.seed)})};
    ride.receiver = recording && new Receiver(ride.drive, recording.seed);
    if (taxi) taxi.drive = ride.drive;
  }

  // What the passenger does

  cancel(ride: Ride, reason: string | null = null, status: 'cancelled' | 'no_show' = 'cancelled'): void {
    const {record} = ride;
    if (!LIVE.includes(record.status)) throw new Refusal(409, 'Курсът вече е приключил.');
    // Frees the amount that `order` reserved under this id.
    if (record.payment_method === 'corporate') ride.owner.employer?.release(record.id);
    this.#dismiss(ride);
    this.change(ride, {
      status,
      cancel_reason: reason,
      scheduled_pending: false,
      dispatch_search: null,
      times: {...record.times, cancelled_at: now()},
    });
    // Without a reason the passenger gets no notification, though the record's change is still
    // published.
    if (reason) this.#notify(ride, 'ride_cancelled', 'Поръчката е отменена', reason);
  }

  changeDestination(ride: Ride, dropoff: BookingPoint, expected: number, actor = 'passenger'): AddressChangeAnswer {
    const {record} = ride;
    const {city} = this.#options;
    if (!DRIVER_BOUND.includes(record.status)) {
      throw new Refusal(409, 'Промяната вече не е възможна за този курс.', 'ADDRESS_CHANGE_STATUS');
    }
    // Guards against two changes made from the same state: if both expect 3, the first makes it 4
    // and the second is refused.
    if (record.address_version !== expected) {
      throw new Refusal(409, 'Дестинацията беше променена междувременно.', 'ADDRESS_VERSION_CHANGED');
    }
    if (!city.inServiceArea(dropoff)) throw outside();
    // Planned from the pickup over all stops, as price and geometry describe the whole ride and
    // not just what is left of it.
    const route = city.route([record.vehicle_pickup ?? record.pickup, ...(record.stops ?? []), dropoff]);
    if (!route) throw new Refusal(422, 'Маршрутът не може да се изчисли сега.', 'ROUTE_PLAN_UNAVAILABLE');
    if (route.distance_m < SHORTEST_RIDE) throw tooShort();

    // Set only after the last check, so a refused change leaves the record as it was.
    record.dropoff = dropoff;
    // Before boarding the car is still on its way to the pickup and must not be sent elsewhere;
    // `#depart` takes up the new destination later.
    if (record.status === 'in_progress') this.#drive(ride, [dropoff]);
    const address_version = expected + 1;
    this.change(ride, {
      address_version,
      route_geometry: route.geometry,
      estimated_duration_s: Math.round(route.duration_s),
    });
    const {live} = this.#options;
    live.toRide(record.id, {type: 'ride_address_changed', ride_id: record.id, address_version, actor_type: actor});
    const {price, most} = fare(route.distance_m, route.duration_s, new Date());
    return {
      new_estimate: {
        fare_available: true,
        approximate: false,
        price,
        price_min: price,
        price_max: most,
        currency: 'EUR',
      },
    };
  }

  say(ride: Ride, sender_role: ChatMessage['sender_role'], body: string): ChatMessage {
    const message = {id: `m_${randomUUID()}`, ride_id: ride.record.id, sender_role, body, created_at: now()};
    ride.messages.push(message);
    this.#options.live.toRide(ride.record.id, {type: 'chat_message', message});
    if (sender_role === 'passenger') {
      // Only a passenger's message is answered, so the driver's answer, which comes through `say`
      // as well, doesn't call for another.
      this.#later(PACE.answer, () => {
        // Taxi and status are read when the answer is due, not when the question came. If the ride
        // has ended by then, nobody answers.
        if (ride.taxi) this.say(ride, 'driver', driverAnswer(body, ride.record.status));
      });
    }
    return message;
  }

  // What the passenger sees

  navigation(ride: Ride): NavigationSnapshot {
    const {record, taxi, drive} = ride;
    if (!taxi || !record.driver) throw new Refusal(409, 'Още няма шофьор.');
    const {clock} = this.#options;
    const car = drive ? onRoad(drive, clock.seconds) : this.#options.fleet.position(taxi);
    const waits = record.status === 'waiting';
    // While the car waits, the way ahead is the one that the passenger is about to take.
    const ahead = waits ? (record.route_geometry ?? []) : car.ahead;
    // Ride time, turned into real seconds below. While the car waits this is the length of the
    // coming ride, whereas `eta_s` is 0.
    const time = waits ? (record.estimated_duration_s ?? 0) : car.left_s;
    // With a receiver the position is what was last heard, which can be null before the first
    // reading; without one it is worked out exactly for this moment.
    return {
      ride_id: record.id,
      status: record.status,
      assignment: {driver_id: record.driver.id, assigned_at: record.times.assigned_at ?? ''},
      route: {
        geometry: ahead,
        approximate: ahead.length < 2,
        duration_s: Math.round(clock.real(time)),
        traffic: {
          available: true,
          stale: false,
          provider: 'tomtom_orbis',
          calculated_at: now(),
          ...jamAhead(ride, clock.seconds),
        },
      },
      position: ride.receiver ? ride.fix : this.#fix(ride, car),
      eta_s: waits ? 0 : Math.round(clock.real(car.left_s)),
      eta_approximate: false,
      mapped_signals: drive && !waits ? signalsAhead(drive.route, car.ahead) : [],
    };
  }

  receipt(ride: Ride): Receipt {
    const {record} = ride;
    if (record.status !== 'completed') throw new Refusal(409, 'Разписката е готова след края на курса.');
    const paid = record.price?.final ?? null;
    const corporate = record.payment_method === 'corporate';
    // A completed cash ride starts as `unrecorded`, so for a price of 7.01 the receipt names 7.01
    // as charged and 0 as captured until `pay` records the capture.
    const captured = ride.payment === 'captured' ? paid : 0;
    return {
      ride_number: record.ride_number,
      times: {completed_at: record.times.completed_at ?? null},
      currency: record.currency ?? 'EUR',
      net_charged: paid,
      capture_status: ride.payment,
      pickup: {address: record.pickup.address},
      dropoff: {address: record.dropoff.address},
      gross_meter_fare: paid,
      discount_amount: 0,
      captured_fare_total: captured,
      captured_tip_total: 0,
      driver: record.driver ?? null,
      notice: corporate
        ? 'Сумата е отчетена по служебната сметка.'
        : 'Плащането в брой или на терминала в автомобила се удостоверява с касовия бон от шофьора.',
    };
  }

  /** Records what became of the payment, and tells the passenger. */
  pay(ride: Ride, payment: CaptureStatus): void {
    // Kept outside the record, so neither the version nor the followers' copy changes; the
    // passenger hears of it by notification alone.
    ride.payment = payment;
    const number = `Курс №${ride.record.ride_number}`;
    if (payment === 'failed') this.#notify(ride, 'payment_failed', 'Плащането не успя', number);
    else this.#notify(ride, `payment_${payment}`, 'Плащането е обновено', number);
  }

  /** Every change of a record goes through here, so that its version rises and followers hear of it. */
  change(ride: Ride, changes: Partial<RideRecord>): void {
    const {record} = ride;
    // The record is changed in place, so whoever holds it sees the new state. The version comes
    // last and overrides one given in `changes`.
    Object.assign(record, changes, {version: (record.version ?? 0) + 1});
    this.#options.live.toRide(record.id, {type: 'ride_update', ride: record});
    if (ride.taxi) this.#options.live.toRide(record.id, {type: 'navigation_update', ride_id: record.id});
  }

  /** Takes the ride through the missing steps into a status; back to the search when its driver gives it up. */
  moveTo(ride: Ride, status: RideStatus): void {
    const {record} = ride;
    if (status === 'cancelled' || status === 'no_show') {
      this.cancel(ride, status === 'no_show' ? 'Шофьорът не те откри.' : 'Отменена от диспечера.', status);
      return;
    }
    if (record.scheduled_pending) this.activate(ride);
    if (status === 'searching' && record.status === 'assigned') {
      // The car is freed first and the search starts afresh: later times are dropped and only the
      // moment of the request is kept.
      this.#dismiss(ride);
      ride.until = this.#options.clock.seconds + PACE.search;
      this.change(ride, {
        status: 'searching',
        driver: null,
        times: {requested_at: record.times.requested_at},
        dispatch_search: {state: 'searching', area: 'pickup'},
      });
    }
    const order: RideStatus[] = ['searching', 'assigned', 'waiting', 'in_progress', 'completed'];
    // Moves forward only, one status per turn. From `searching` to `waiting` it assigns a car,
    // lets it arrive and stops; a status that lies behind is left to the refusal below.
    while (order.includes(record.status) && order.indexOf(record.status) < order.indexOf(status)) {
      // A failed search would leave the status as it is and the loop without an end, so it is
      // refused here.
      if (record.status === 'searching' && !this.#assign(ride)) throw new Refusal(409, 'No taxi can reach the pickup.');
      else if (record.status === 'assigned' && status !== 'assigned') this.#skip(ride, () => this.#arrive(ride));
      else if (record.status === 'waiting' && status !== 'waiting') this.#depart(ride);
      else if (record.status === 'in_progress' && status !== 'in_progress')
        this.#skip(ride, () => this.#complete(ride));
    }
    if (record.status !== status) throw new Refusal(409, `A ride that is ${record.status} cannot become ${status}.`);
  }

  /** Puts the car at a share of its present way, 0 to 1. */
  place(ride: Ride, share: number): void {
    if (!ride.drive) throw new Refusal(409, 'The ride has no car on its way.');
    // Moves the start instead of the car: at clock second 1000, a share of 0.25 of a 200 s drive
    // sets `since` to 950. Shares outside 0 to 1 are clamped.
    ride.drive.since = this.#options.clock.seconds - lasting(ride.drive) * Math.min(1, Math.max(0, share));
    ride.lastFix = 0;
    // Without this a stopped clock would go on repeating the fix from the old place.
    ride.fix = null;
    if (ride.recording) ride.receiver = new Receiver(ride.drive, ride.recording.seed);
    this.#report(ride);
  }

  close(): void {
    for (const timer of this.#timers) clearTimeout(timer);
  }

  /**
   * Ends the present drive before the next status begins, so that the car stands at the end of its
   * way and not somewhere along it.
   */
  #skip(ride: Ride, then: () => void): void {
    if (ride.drive) ride.drive.since = this.#options.clock.seconds - lasting(ride.drive);
    then();
  }

  #report(ride: Ride): void {
    const {clock, live} = this.#options;
    const {record, taxi, drive} = ride;
    if (!taxi || !drive) return;
    const assignment = {ride_id: record.id, driver_id: taxi.driver.id, assigned_at: record.times.assigned_at ?? ''};
    const position = this.#hear(ride, drive);
    const eta_s = Math.round(clock.real(onRoad(drive, clock.seconds).left_s));
    if (position) live.toRide(record.id, {type: 'driver_position', ...assignment, ...position, eta_s});
  }

  /** What the driver's phone has to say since it was last heard. */
  #hear(ride: Ride, drive: Drive): VehicleFix | null {
    const {clock, live} = this.#options;
    // A stopped clock with a fix at hand takes the lower path, which repeats that fix.
    if (ride.receiver && !(ride.fix && clock.speed === 0)) {
      const seconds = clock.seconds - drive.since;
      const reading = ride.receiver.read(seconds);
      // No reading means that nothing is sent; the last fix stays as it was.
      if (!reading) return null;
      const {at, ...position} = reading;
      // A reading can be older than the moment it is heard. At speed 1, one from second 58 heard
      // at second 60 is stamped two seconds ago.
      const ts = new Date(Date.now() - clock.real(seconds - at) * 1000).toISOString();
      ride.fix = {...position, ts, ...(ride.speedless && {speed: null})};
      return ride.fix;
    }
    const wait = Math.max(1000, clock.real(PACE.position / 1000) * 1000);
    // Fixes without a new reading are made only while somebody follows the ride, and at least a
    // second of real time apart, however fast the clock runs.
    if (!live.followed(ride.record.id) || Date.now() < ride.lastFix + wait) return null;
    ride.lastFix = Date.now();
    // A receiver's last fix is preferred to the exact position, so a car doesn't jump when the
    // clock is stopped.
    ride.fix = this.#fix(ride, (ride.receiver && ride.fix) || onRoad(drive, clock.seconds));
    return ride.fix;
  }

  /** What an exact phone says of the car, which stands while the ride clock does. */
  #fix({speedless}: Ride, {lat, lng, heading, speed, accuracy = 5}: Omit<VehicleFix, 'ts'>): VehicleFix {
    // Rounded to one decimal, 8.347 to 8.3.
    const driven = this.#options.clock.speed > 0 ? Math.round((speed ?? 0) * 10) / 10 : 0;
    return {
      lat,
      lng,
      ts: now(),
      accuracy,
      heading: typeof heading === 'number' ? Math.round(heading) : null,
      speed: speedless ? null : driven,
    };
  }

  #notify(ride: Ride, type: string, title: string, body: string): void {
    const {live} = this.#options;
    const notification = {type, title, body, payload: {ride_id: ride.record.id}};
    // Goes to the owner alone, not to everyone who follows the ride.
    live.toPassenger(ride.owner.id, {type: 'notification', notification});
  }

  #plan({pickup, dropoff, stops, vehiclePickupToken}: Quote): CityRoute | null {
    const {city} = this.#options;
    if (![pickup, ...stops, dropoff].every(point => city.inServiceArea(point))) throw outside();
    if (stops.length > 3) throw new Refusal(422, 'Можеш да добавиш до 3 спирки.');
    if (!vehiclePickupToken) return city.route([pickup, ...stops, dropoff]);
    const chosen = this.#stops.get(vehiclePickupToken);
    // A token holds only for the pickup it was given for. Moving that by more than a metre calls
    // for a new check, as another stop may then be the right one.
    if (!chosen || metres([chosen.pickup.lat, chosen.pickup.lng], [pickup.lat, pickup.lng]) > 1) {
      throw new Refusal(409, 'Мястото за спиране трябва да се провери отново.', 'VEHICLE_PICKUP_CHANGED');
    }
    const route = city.route([chosen.stop, ...stops, dropoff]);
    if (route) return route;
    throw new Refusal(422, 'Няма пътен маршрут до мястото за спиране.', 'VEHICLE_PICKUP_ROUTE_UNAVAILABLE');
  }

  #later(seconds: number, work: () => void): void {
    // The delay is converted once, so a later change of the clock's speed doesn't move it. A timer
    // leaves the set when it fires, which keeps just the pending ones for `close`.
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      work();
    }, this.#options.clock.real(seconds) * 1000);
    this.#timers.add(timer);
  }
}

const plate = ({driver}: Taxi) => `${driver.vehicle?.plate ?? ''}`;
const tooShort = () => new Refusal(422, 'Този маршрут е твърде кратък за поръчка през приложението.', 'RIDE_TOO_SHORT');
const outside = () => new Refusal(422, 'Адресът е извън зоната на обслужване.', 'OUTSIDE_SERVICE_AREA');

const standing = ({lat, lng}: LatLng): CityRoute => ({
  geometry: [[lat, lng]],
  distance_m: 0,
  duration_s: 0,
  times_s: [0],
  signals: [],
  tunnels: [],
});

/** Lights that the car has not passed yet. */
function signalsAhead(route: CityRoute, ahead: LatLngPair[]): LatLng[] {
  // Distance is measured to the points of the way ahead, not to the lines between them. Points
  // already passed are no longer in `ahead`, so their lights drop out.
  return route.signals.filter(({lat, lng}) => ahead.some(point => metres(point, [lat, lng]) < 25));
}

/** Every third ride meets a short jam halfway. */
function jamAhead({record, drive}: Ride, seconds: number): Pick<TrafficSnapshot, 'delay_s' | 'sections'> {
  const none = {delay_s: 0, sections: []};
  if (!drive || record.status === 'waiting' || record.ride_number % 3 !== 0) return none;
  const {route} = drive;
  // `ahead` holds the car and the points still to come. Of 100 points with 10 passed it has 91
  // entries, and 100 + 1 - 91 gives 10 again.
  const passed = route.geometry.length + 1 - onRoad(drive, seconds).ahead.length;
  const from = Math.max(passed, Math.floor(route.geometry.length * 0.45));
  const geometry = route.geometry.slice(from, Math.floor(route.geometry.length * 0.6) + 1);
  if (geometry.length < 2) return none;
  // In that example the jam covers points 45 to 60, so it runs from index 45 - 10 + 1 = 36 to 51
  // of the way ahead. It shrinks as the car moves through it, and is gone when fewer than two
  // points remain.
  const from_index = from - passed + 1; // the way ahead begins with the car itself
  const jam = {from_index, to_index: from_index + geometry.length - 1, geometry, delay_s: 60};
  return {delay_s: 60, sections: [{...jam, kind: 'jam', severity: 'moderate'}]};
}

function driverAnswer(question: string, status: RideStatus): string {
  // Tested before the status, so a request to wait gets the same answer at any stage of the ride.
  if (/минути|изчака/i.test(question)) return 'Добре, изчаквам.';
  if (status === 'assigned') return 'Идвам към теб.';
  return status === 'waiting' ? 'Пред входа съм.' : 'Разбрах.';
}
