import type {FastifyInstance} from 'fastify';
import type {
  AppRole,
  CaptureStatus,
  LatLng,
  LiveEvent,
  RideRecord,
  RideStatus,
  SessionGrant,
  TicketStatus,
} from '../shared/records.ts';
import type {City} from './city/city.ts';
import type {RideClock} from './clock.ts';
import {PASSENGERS} from './demonstration.ts';
import type {Fault, Faults} from './faults.ts';
import type {Accounts} from './identity/accounts.ts';
import type {Codes} from './identity/codes.ts';
import type {Sessions} from './identity/sessions.ts';
import type {LiveEvents} from './live-events.ts';
import {Refusal} from './refusal.ts';
import {COURSES, type Course} from './rides/courses.ts';
import {isLive, type RideDesk} from './rides/desk.ts';
import type {Support} from './support.ts';

interface ControlParts {
  accounts: Accounts;
  city: City;
  clock: RideClock;
  codes: Codes;
  desk: RideDesk;
  faults: Faults;
  live: LiveEvents;
  sessions: Sessions;
  support: Support;
  /** What the release check answers instead of the built version. */
  release: {version: string | null};
  handshakes: {hang: boolean};
}

interface RideWish {
  status?: RideStatus;
  /** Stays in this status until it is moved on. */
  hold?: boolean;
  /** Share of the present way that the car has behind it, 0 to 1. */
  progress?: number;
  /** The driver's phone tells no speed with its positions. */
  speedless?: boolean;
  /** Members of the record to set as they are. */
  record?: Partial<RideRecord>;
}

/** What a test may do to the service from behind. Every operation takes one plain value, so it works over HTTP too. */
export function createControl(parts: ControlParts) {
  const {accounts, city, clock, codes, desk, faults, live, sessions, support, release, handshakes} = parts;
  const usualSpeed = clock.speed;
  const passenger = (phone: string) => {
    const account = accounts.find('phone', phone);
    if (!account) throw new Refusal(404, `Nobody has the number ${phone}.`);
    return account;
  };
  const address = (lat: number, lng: number) => ({lat, lng, address: city.reverse({lat, lng}).address});
  const ride = (id: string) => {
    const found = desk.byId(id);
    if (!found) throw new Refusal(404, `There is no ride ${id}.`);
    return found;
  };

  const control = {
    /** A fresh session, as a sign-in would give it. A number that nobody has yet gets a passenger of its own. */
    signIn({phone = PASSENGERS.private, first_name = 'Проба'}: {phone?: string; first_name?: string}): SessionGrant {
      return sessions.begin(accounts.find('phone', phone) ?? accounts.add({phone, contact_phone: phone, first_name}));
    },

    /** A session of a driver's or a dispatcher's client, with an account of its own. */
    signInStaff({role}: {role: AppRole}): SessionGrant {
      return sessions.begin(accounts.add({role, first_name: 'Проба'}));
    },

    /** Places an order for the passenger and takes it to a status; a live ride that is still there is cancelled. */
    order({phone = PASSENGERS.private, ...wish}: RideWish & {phone?: string; scheduled_for?: string}): RideRecord {
      const owner = passenger(phone);
      const live = !wish.scheduled_for && desk.active(owner);
      if (live) desk.cancel(live);
      const {record} = desk.order(owner, {
        pickup: address(42.1437, 24.7496),
        dropoff: address(42.1346, 24.7413),
        stops: [],
        scheduledFor: wish.scheduled_for ? new Date(wish.scheduled_for) : null,
        vehiclePickupToken: '',
        note: '',
        paymentMethod: 'cash',
        voucher: '',
        center: null,
        requestId: '',
      });
      return control.ride({id: record.id, ...wish});
    },

    /**
     * Takes the passenger on one of the known courses, in a car that brakes, stands at lights and picks up speed, and whose
     * positions are those of a real receiver: every few seconds, beside the road, with gaps, none in a tunnel. The same
     * seed gives the same drive.
     */
    drive({
      course = 'streets',
      phone = PASSENGERS.private,
      seed = 1,
      status = 'in_progress',
      ...wish
    }: RideWish & {course?: keyof typeof COURSES; phone?: string; seed?: number}): RideRecord {
      const owner = passenger(phone);
      const live = desk.active(owner);
      if (live) desk.cancel(live);
      const {from, pickup, dropoff, joined}: Course = COURSES[course];
      const route = city.route([pickup, dropoff]);
      const {record} = desk.add(owner, {
        status: 'searching',
        pickup: address(pickup.lat, pickup.lng),
        dropoff: address(dropoff.lat, dropoff.lng),
        ...(route && {route_geometry: route.geometry, estimated_duration_s: route.duration_s}),
      });
      ride(record.id).recording = {seed, from};
      return control.ride({id: record.id, status, ...(status === 'in_progress' && {progress: joined}), ...wish});
    },

    ride({id, status, hold, progress, speedless, record}: RideWish & {id: string}): RideRecord {
      const found = ride(id);
      if (status && (status !== found.record.status || found.record.scheduled_pending)) desk.moveTo(found, status);
      if (hold !== undefined) found.held = hold;
      if (speedless !== undefined) found.speedless = speedless;
      if (progress !== undefined) desk.place(found, progress);
      if (record) desk.change(found, record);
      return found.record;
    },

    /** Says something in the driver's name. */
    say({id, body}: {id: string; body: string}): void {
      desk.say(ride(id), 'driver', body);
    },

    /** Sends the ride somewhere else, as a dispatcher would. */
    changeDestination({id, lat, lng}: {id: string} & LatLng): RideRecord {
      const found = ride(id);
      desk.changeDestination(found, address(lat, lng), found.record.address_version ?? 0, 'dispatcher');
      return found.record;
    },

    /** Records what became of the payment of a finished ride. */
    payment({id, status}: {id: string; status: CaptureStatus}): void {
      desk.pay(ride(id), status);
    },

    /** The support team's answer to a ticket. */
    answerTicket({id, message, status}: {id: string; message: string; status: TicketStatus}): void {
      const ticket = support.byId(id);
      if (!ticket) throw new Refusal(404, `There is no ticket ${id}.`);
      support.answer(ticket, message, status);
    },

    /** Carries a deletion out: nobody can sign in or go on with this account. */
    deleteAccount({phone}: {phone: string}): void {
      const account = passenger(phone);
      for (const {record} of desk.of(account)) if (isLive(record)) desk.cancel(ride(record.id));
      accounts.remove(account);
      sessions.endAll(account.id);
    },

    fault(fault: Fault): void {
      faults.add(fault);
    },

    clearFaults(): void {
      faults.clear();
    },

    /** Every access token so far; the sessions go on. */
    expireAccess(): void {
      sessions.expireAccess();
    },

    closeSockets({code}: {code: number}): void {
      live.closeAll(code);
    },

    /** New sockets get no answer to their handshake. */
    hangHandshakes({hang}: {hang: boolean}): void {
      handshakes.hang = hang;
    },

    /** To everybody who follows the ride. */
    send({ride_id, event}: {ride_id: string; event: LiveEvent}): void {
      live.toRide(ride_id, event);
    },

    repeatEvent(): void {
      live.repeat();
    },

    /** Null gives back the version of the build. */
    releaseVersion({version}: {version: string | null}): void {
      release.version = version;
    },

    lastCode({to}: {to: string}): string | null {
      return codes.last(to);
    },

    /** 0 stops every ride where it is. */
    speed({speed}: {speed: number}): void {
      clock.speed = speed;
    },

    /** Takes back everything but the rides and people. */
    reset(): void {
      accounts.forgetLanguages(); // a later journey with the same passenger would otherwise open in English
      faults.clear();
      clock.speed = usualSpeed;
      release.version = null;
      handshakes.hang = false;
    },
  };
  return control;
}

export type Control = ReturnType<typeof createControl>;

const LOOPBACK = /^(127\.|::1$|::ffff:127\.)/;

/** `POST /control/<operation>` with its value as the body, from this machine only. */
export function registerControl(server: FastifyInstance, control: Control): void {
  const operations = new Map<string, (value: never) => unknown>(Object.entries(control));
  server.post<{Params: {operation: string}}>('/control/:operation', async (request, reply) => {
    const operation = operations.get(request.params.operation);
    // A page of another site could send requests from this machine too.
    const foreign = request.headers['sec-fetch-site'] && request.headers['sec-fetch-site'] !== 'same-origin';
    if (!operation || foreign || !LOOPBACK.test(request.socket.remoteAddress ?? '')) {
      throw new Refusal(404, 'Няма такъв адрес.');
    }
    reply.type('application/json; charset=utf-8');
    return JSON.stringify(operation(request.body as never) ?? null);
  });
}
