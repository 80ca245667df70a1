import {validPosition} from '../../shared/ground.ts';
import {page} from '../../shared/page-scope.ts';
import type {DriverPosition, LatLng, NavigationSnapshot, RideRecord, VehicleRecord} from '../../shared/records.ts';
import {serviceNow} from '../../shared/service-clock.ts';
import {steadyNow} from '../../shared/steady-clock.ts';
import {compassLabel, relativeLabel, turnBetween, vector, wholeTurn} from './direction.ts';

const MAX_AGE = 30_000; // ms; an older fix, of either side, shows no direction
const AHEAD = 5000; // ms that a fix may be dated ahead of the clock
const MAX_ACCURACY = 60; // m
const UNKNOWN_ACCURACY = 25; // m, of a car that tells none
const REPAINT = 1000; // ms; fixes grow old by themselves

const HEADING = {
  fresh: 3000, // ms
  step: 0.8, // degrees
  pause: 32, // ms between two repaints
};

const WATCH = {enableHighAccuracy: true, maximumAge: 5000, timeout: 15_000};

const PERMISSION_DENIED = 1;

export interface FinderContext {
  ride: RideRecord | null;
  /** Tells one sign-in from another; null without one. */
  session: string | null;
}

export interface OpenFinderView {
  open: true;
  fleetNumber: VehicleRecord['fleet_number'];
  plate: string;
  /** The very model of the car can be shown. */
  showModel: boolean;
  modelKey: string | null;
  model: string;
  /** Degrees from north, or from where the phone points when `relative`. */
  bearing: number | null;
  /** m, in steps of five */
  distance: number | null;
  relative: boolean;
  note: string;
  status: string;
}

export type FinderView = {open: false} | OpenFinderView;

interface FinderOptions {
  context(): FinderContext;
  request(path: string): Promise<unknown>;
  geo?: Geolocation | undefined;
  paint?(view: FinderView): void;
  clock?(): number;
  /** For pauses. */
  steady?(): number;
  repeat?(callback: () => void, ms: number): unknown;
  stopRepeat?(handle: never): void;
}

interface Fix extends LatLng {
  /** ms since the epoch */
  time: number;
  accuracy: number | null;
}

/** Everything that one opening knows; whatever arrives for an earlier one finds it replaced. */
interface Opening {
  scope: string;
  ride: RideRecord;
  watch: number | null;
  repeat: unknown;
  passenger: Fix | null;
  car: Fix | null;
  /** Of the newest accepted fixes, also of those that were dropped since; the passenger's by the phone's own clock. */
  passengerTime: number;
  carTime: number;
  error: string;
  carError: string;
  heading: {value: number; readAt: number; paintedAt: number} | null;
  /** The last view had an arrow. */
  directed: boolean;
}

/**
 * Leads a passenger on foot to the car that waits: from the phone's own fixes and the car's reported ones, never from the
 * car that the map moves along its road. It closes itself as soon as it would lead to the wrong car.
 */
export function createFinder({
  context,
  request,
  geo = navigator.geolocation,
  paint = () => {},
  clock = serviceNow,
  steady = steadyNow,
  repeat = (callback, ms) => setInterval(callback, ms),
  stopRepeat = handle => clearInterval(handle),
}: FinderOptions) {
  let opening: Opening | null = null;

  const fresh = (fix: Fix | null): fix is Fix => {
    const age = fix ? clock() - fix.time : Number.NaN;
    return age >= -AHEAD && age <= MAX_AGE;
  };

  /** The opening, if what it was made for still holds; otherwise the dialog closes. */
  function current(): Opening | null {
    if (!opening) return null;
    const now = context();
    if (now.ride && !document.hidden && scopeOf(now) === opening.scope) {
      opening.ride = now.ride;
      return opening;
    }
    close();
    return null;
  }

  function start(): void {
    close();
    const now = context();
    const scope = scopeOf(now);
    if (!now.ride || !scope || document.hidden) return;
    const mine: Opening = {
      scope,
      ride: now.ride,
      watch: null,
      repeat: null,
      passenger: null,
      car: null,
      passengerTime: Number.NEGATIVE_INFINITY,
      carTime: Number.NEGATIVE_INFINITY,
      error: '',
      carError: '',
      heading: null,
      directed: false,
    };
    opening = mine;
    render();
    if (!geo) {
      mine.error = 'Местоположението не се поддържа на това устройство.';
      render();
      return;
    }
    mine.repeat = repeat(render, REPAINT);
    watchPassenger(mine, geo);
    void readCar(mine);
  }

  function close(): void {
    const left = opening;
    opening = null;
    if (left?.repeat != null) stopRepeat(left.repeat as never);
    if (left?.watch != null) geo?.clearWatch(left.watch);
    paint({open: false});
  }

  function watchPassenger(mine: Opening, geo: Geolocation): void {
    const stands = () => opening === mine && current() !== null;
    try {
      mine.watch = geo.watchPosition(
        ({coords, timestamp: byPhone}) => {
          const timestamp = byPhone + (page.serviceAhead ?? 0);
          const {latitude: lat, longitude: lng, accuracy} = coords;
          const usable = validPosition({lat, lng}) && isAccuracy(accuracy);
          const newer = byPhone > mine.passengerTime && timestamp <= clock() + AHEAD;
          if (!stands() || !usable || !newer) return;
          mine.passenger = {lat, lng, accuracy, time: timestamp};
          mine.passengerTime = byPhone;
          mine.error = '';
          render();
        },
        ({code}) => {
          if (!stands()) return;
          mine.passenger = null;
          mine.error =
            code === PERMISSION_DENIED
              ? 'Местоположението не е разрешено. Можеш да се обадиш на шофьора.'
              : 'Няма GPS сигнал. Изчакай на открито или опитай отново.';
          render();
        },
        WATCH,
      );
    } catch {
      mine.error = 'Местоположението е недостъпно в този браузър.';
      render();
    }
  }

  /** Where the car stands; after this its own messages tell. */
  async function readCar(mine: Opening): Promise<void> {
    const stands = () => (opening === mine ? current() : null);
    const {id} = mine.ride;
    try {
      const answer = (await request(`/api/rides/${encodeURIComponent(id)}/navigation`)) as NavigationSnapshot | null;
      if (!stands()) return;
      if (answer?.ride_id !== id || answer.status !== 'waiting') throw new Error('The answer is about another moment.');
      if (answer.position) position({...answer.position, ...answer.assignment, ride_id: answer.ride_id});
      if (mine.car) return;
      mine.carError = 'Очакваме потвърдена позиция на автомобила.';
    } catch (failure) {
      if (!stands()) return;
      if ([401, 403, 404, 409].includes((failure as {status?: number} | null)?.status ?? 0)) {
        close();
        return;
      }
      mine.carError = 'Позицията на автомобила е недостъпна. Опитай отново.';
    }
    render();
  }

  function position(message: DriverPosition): void {
    const now = current();
    if (!now) return;
    const {id, driver, times} = now.ride;
    const {lat, lng, accuracy} = message;
    const time = Date.parse(message.ts);
    const meant =
      message.ride_id === id && message.driver_id === driver?.id && message.assigned_at === times.assigned_at;
    const timely = time >= Date.parse(times.assigned_at ?? '') && time <= clock() + AHEAD && time > now.carTime;
    if (!meant || !timely || !validPosition(message)) return;
    now.car = {lat, lng, time, accuracy: isAccuracy(accuracy) ? accuracy : null};
    now.carTime = time;
    now.carError = '';
    render();
  }

  function heading(value: number): void {
    const now = current();
    if (!now) return;
    if (!Number.isFinite(value)) {
      const known = now.heading !== null;
      now.heading = null;
      if (known) render();
      return;
    }
    const [at, turned, held] = [steady(), wholeTurn(value), now.heading];
    if (held && at - held.readAt < HEADING.fresh) {
      held.readAt = at;
      if (Math.abs(turnBetween(held.value, turned)) < HEADING.step || at - held.paintedAt < HEADING.pause) return;
    }
    now.heading = {value: turned, readAt: at, paintedAt: at};
    render();
  }

  function render(): void {
    const now = current();
    if (!now) return;
    const vehicle = now.ride.driver?.vehicle;
    const cars = page.VehiclePresentation;
    const model = cars?.companyVehicleModel(vehicle);
    const view: OpenFinderView = {
      open: true,
      fleetNumber: vehicle?.fleet_number,
      plate: vehicle?.plate ?? '',
      showModel: model?.exact === true,
      modelKey: model?.exact ? model.key : null,
      model: cars?.modelLabel(vehicle) ?? '',
      bearing: null,
      distance: null,
      relative: false,
      note: '',
      ...whereabouts(now),
    };
    now.directed = view.bearing !== null;
    paint(view);
  }

  function whereabouts(now: Opening): Pick<OpenFinderView, 'status'> & Partial<OpenFinderView> {
    const {passenger, car} = now;
    if (now.error) return {status: now.error};
    if (!fresh(passenger)) {
      return {
        status: passenger
          ? 'Позицията ти е остаряла. Изчакай нов GPS сигнал.'
          : 'Разреши местоположението, за да намериш автомобила.',
      };
    }
    if (!fresh(car)) return {status: now.carError || 'Очакваме актуална позиция на автомобила.'};
    const [own, its] = [passenger.accuracy ?? 0, car.accuracy];
    if (own > MAX_ACCURACY || (its ?? 0) > MAX_ACCURACY) {
      return {status: 'GPS сигналът е неточен. Изчакай на открито или се обади на шофьора.'};
    }

    const way = vector(passenger, car);
    const uncertain = Math.max(12, own + (its ?? UNKNOWN_ACCURACY));
    // An arrow comes a little later than it goes, or it would flicker beside a car that stands still.
    const clearance = now.directed ? 0 : Math.min(8, uncertain * 0.25);
    const seen = {
      distance: 5 * Math.round(way.distance / 5),
      note: `По права линия · твоята точност ±${Math.round(own)} м${
        its === null ? ' · точността на автомобила е неизвестна' : ` · автомобил ±${Math.round(its)} м`
      }`,
    };
    if (way.distance <= uncertain + clearance) return {...seen, status: 'Автомобилът е наблизо.'};
    const age = now.heading ? steady() - now.heading.readAt : Number.NaN;
    if (!now.heading || !(age >= 0 && age <= HEADING.fresh)) {
      return {...seen, bearing: way.bearing, status: compassLabel(way.bearing)};
    }
    const bearing = wholeTurn(way.bearing - now.heading.value);
    return {...seen, bearing, relative: true, status: relativeLabel(bearing)};
  }

  return {start, close, position, heading, check: render, isOpen: () => opening !== null};
}

export type Finder = ReturnType<typeof createFinder>;

/** A car waits for somebody who is signed in. */
export const isEligible = (context: FinderContext) => scopeOf(context) !== null;

/** Names the one car at the one moment that a dialog is opened for; null where there is none to look for. */
function scopeOf({ride, session}: FinderContext): string | null {
  const {id, status, driver, times} = ride ?? {};
  if (!session || !id || status !== 'waiting' || !driver?.id || Number.isNaN(Date.parse(times?.assigned_at ?? ''))) {
    return null;
  }
  return JSON.stringify([session, id, driver.id, driver.vehicle?.plate, times?.assigned_at]);
}

const isAccuracy = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0;
