/*
 * Keeps a fixed list of taxis in memory and works out where one is only when asked. No timer moves
 * them: `position` compares the ride clock with the end of the taxi's drive, sends a free taxi on
 * a new cruise once that has run out, and otherwise reads the place from the drive. `free` and
 * `nearby` go through the same method, so merely listing taxis can start new drives and change
 * their state.
 */
import type {LatLng, RideDriver} from '../../shared/records.ts';
import type {City} from '../city/city.ts';
import type {RideClock} from '../clock.ts';
import {type Drive, lasting, metres, type OnRoad, onRoad} from './drive.ts';

const IONIQ = {make: 'Hyundai', model: 'Ioniq'};
const COROLLA = {make: 'Toyota', model: 'Corolla'};
const CENTRE = {lat: 42.1444, lng: 24.7495};

const DRIVERS = [
  ['Георги Стоянов', 4.9, 812, IONIQ, 127, 'РВ 4821 КН'],
  ['Мария Илиева', 4.95, 1240, COROLLA, 84, 'РВ 7312 ТА'],
  ['Петър Николов', 4.8, 430, IONIQ, 252, 'РВ 1946 СМ'],
  ['Красимир Тодоров', 4.7, 655, COROLLA, 39, 'РВ 5508 ВХ'],
  ['Десислава Маринова', 4.92, 318, IONIQ, 141, 'РВ 2087 РК'],
  ['Стефан Ангелов', 4.85, 971, IONIQ, 208, 'РВ 6634 МН'],
  ['Николай Вълчев', 4.6, 122, COROLLA, 66, 'РВ 9150 АС'],
  ['Радослав Динев', 4.88, 540, IONIQ, 173, 'РВ 3379 НТ'],
  ['Ивелина Пенева', 4.97, 706, COROLLA, 95, 'РВ 8263 КВ'],
  ['Тодор Кирилов', 4.75, 289, IONIQ, 230, 'РВ 1127 ОМ'],
  ['Живко Атанасов', 4.82, 1503, COROLLA, 12, 'РВ 4096 РХ'],
  ['Анелия Русева', 4.9, 377, IONIQ, 189, 'РВ 7745 ЕС'],
] as const;

export interface Taxi {
  driver: RideDriver;
  /** Busy taxis take no other ride. */
  free: boolean;
  drive: Drive | null;
  stands: LatLng;
}

/** The town's taxis. Free ones cruise from place to place; where they are is worked out when somebody asks. */
export class Fleet {
  readonly #city: City;
  readonly #clock: RideClock;
  readonly #taxis: Taxi[];
  #turns = 0;

  constructor(city: City, clock: RideClock) {
    this.#city = city;
    this.#clock = clock;
    this.#taxis = DRIVERS.map(([name, rating, rating_count, car, fleet_number, plate], index) => ({
      driver: {
        id: `d_${fleet_number}`,
        name,
        phone: `+35988810${String(1000 + index * 37)}`,
        rating,
        rating_count,
        // Some drivers have no portrait, and show their initials.
        ...(index % 4 !== 3 && {portrait_revision: `r${fleet_number}`}),
        vehicle: {...car, color: 'зелено-бяло', plate, fleet_number},
      },
      free: true,
      drive: null,
      stands: this.#somewhere(),
    }));
  }

  free(): (OnRoad & {taxi: Taxi})[] {
    return this.#taxis.filter(({free}) => free).map(taxi => ({taxi, ...this.position(taxi)}));
  }

  nearby(point: LatLng, within = 2500): (OnRoad & {taxi: Taxi})[] {
    const distance = (car: LatLng) => metres([point.lat, point.lng], [car.lat, car.lng]);
    return this.free()
      .filter(car => distance(car) <= within)
      .sort((one, other) => distance(one) - distance(other));
  }

  position(taxi: Taxi): OnRoad {
    const now = this.#clock.seconds;
    // Only free taxis are sent cruising. A busy one keeps the drive it has, even after that has
    // run out, until `release` is called.
    if (taxi.free && (!taxi.drive || now > taxi.drive.since + lasting(taxi.drive))) this.#cruise(taxi, now);
    if (!taxi.drive) return {...taxi.stands, heading: 0, speed: 0, ahead: [], left_s: 0, covered: false};
    return onRoad(taxi.drive, now);
  }

  release(taxi: Taxi): void {
    // The place has to be read before the drive is dropped, because it comes from that drive. The
    // next question then starts a cruise from here.
    const {lat, lng} = this.position(taxi);
    Object.assign(taxi, {free: true, drive: null, stands: {lat, lng}});
  }

  #cruise(taxi: Taxi, now: number): void {
    const end = taxi.drive?.route.geometry.at(-1);
    // The next cruise begins at the last point of the finished one, so the car does not jump. If
    // the city finds no route, the taxi stands here and the next question tries another target.
    if (end) taxi.stands = {lat: end[0], lng: end[1]};
    const route = this.#city.route([taxi.stands, this.#somewhere()]);
    taxi.drive = route && {route, since: now};
  }

  /** A place in the inner town, spread evenly and the same in every run. */
  #somewhere(): LatLng {
    const turn = ++this.#turns;
    const angle = turn * 2.399963; // the golden angle
    // The square root spreads the places evenly over the area instead of crowding the middle. Turn
    // 4 reaches 0.022 * sqrt(4/17), about 0.0107 degrees, and turn 17 lands on the centre itself.
    // North is scaled by 0.75 because a degree of longitude is shorter here.
    const reach = 0.022 * Math.sqrt((turn % 17) / 17);
    return {lat: CENTRE.lat + Math.cos(angle) * reach * 0.75, lng: CENTRE.lng + Math.sin(angle) * reach};
  }
}
