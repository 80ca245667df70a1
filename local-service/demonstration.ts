/*
 * Fills the parts it is handed with sample accounts, completed rides and one answered support
 * ticket, and holds the sign-in text that describes them. Places are resolved first because
 * accounts and rides both use them, accounts come before rides because each ride needs an owner,
 * and the ticket comes last because it refers to a ride. Accounts go in through the ordinary add
 * method, so its rules hold: a second run on the same accounts stops at the first repeated phone
 * number with a 409.
 */
import type {BookingPoint, CostCenter, RideRecord} from '../shared/records.ts';
import type {City} from './city/city.ts';
import {Employer} from './employer.ts';
import {type Accounts, hashPassword, type PassengerAccount} from './identity/accounts.ts';
import type {RideDesk} from './rides/desk.ts';
import {fare} from './rides/fares.ts';
import type {Fleet} from './rides/fleet.ts';
import type {Support} from './support.ts';

export const PASSWORD = 'sedem-tepeta';
export const PASSENGERS = {
  private: '+359888000001',
  corporate: '+359888000002',
  direct: '+359888000003',
} as const;

/**
 * The password is filled in from its constant, but the numbers and the voucher are written out, so
 * they must change together with PASSENGERS and the employer below. phoneNumber turns the typed
 * 0888 000 001 into +359888000001.
 */
export const welcome = `
Sign in with a phone number and the password ${PASSWORD}:
  0888 000 001  Мария, with saved places, past rides and a support ticket
  0888 000 002  Калин, whose employer pays (voucher TQ-PLOVDIV-1)
  0888 000 003  signs in with a code by SMS
Any other number registers. Codes appear here as "code <phone or e-mail> <digits>".
`;

interface Parts {
  accounts: Accounts;
  city: City;
  desk: RideDesk;
  fleet: Fleet;
  support: Support;
}

/** People to sign in as, with something to see in every list. */
export function seedDemonstration({accounts, city, desk, fleet, support}: Parts): void {
  const password = hashPassword(PASSWORD);
  // Takes the first search hit, or the given coordinates with the query as address when nothing is
  // found.
  const place = (query: string, lat: number, lng: number): BookingPoint =>
    city.search(query, 'destination', false)[0] ?? {lat, lng, address: query};
  const address = (lat: number, lng: number): BookingPoint => ({lat, lng, address: city.reverse({lat, lng}).address});
  const home = {...address(42.1437, 24.7656), type: 'home', label: 'Дом'};
  const work = {...address(42.1339, 24.7889), type: 'work', label: 'Работа'};
  const station = place('Централна гара', 42.1346, 24.7413);
  const oldTown = place('Старият град', 42.1486, 24.7526);
  const mall = place('Мол', 42.1414, 24.7215);

  const maria = accounts.add({
    first_name: 'Мария',
    last_name: 'Петрова',
    phone: PASSENGERS.private,
    contact_phone: PASSENGERS.private,
    email: 'maria.petrova@example.com',
    password,
    favorites: [home, work],
  });
  // The limit is in minor units, so 30_000 is 300.00 EUR a month.
  const kalin = accounts.add({
    first_name: 'Калин',
    last_name: 'Димов',
    phone: PASSENGERS.corporate,
    contact_phone: PASSENGERS.corporate,
    email: 'kalin.dimov@example.com',
    password,
    employer: new Employer('Тепе Софтуер', 30_000, ['TQ-PLOVDIV-1', 'TQ-PLOVDIV-2', 'TQ-PLOVDIV-3'], costCenters()),
  });
  accounts.add({
    first_name: 'Яна',
    last_name: 'Колева',
    phone: PASSENGERS.direct,
    contact_phone: PASSENGERS.direct,
    direct: true,
  });
  // Has no password; the linked identity matches an address on the consent page, and choosing it
  // there signs him in.
  accounts.add({
    first_name: 'Иван',
    last_name: 'Георгиев',
    phone: '+359888000004',
    contact_phone: '+359888000004',
    email: 'ivan.georgiev@example.com',
    linked_identity: 'ivan.georgiev@example.com',
  });

  const drivers = fleet.free().map(({taxi}) => taxi.driver);
  const past = (owner: PassengerAccount, daysAgo: number, pickup: BookingPoint, dropoff: BookingPoint, score = 0) => {
    // Each day back adds another 52 min 10 s, which spreads the rides over the clock: 12 days ago
    // lies a further 10 h 26 min earlier.
    const requested = Date.now() - daysAgo * 86_400_000 - daysAgo * 3_130_000;
    const at = (minutes: number) => new Date(requested + minutes * 60_000).toISOString();
    const {price} = fare(2000 + daysAgo * 310, 500 + daysAgo * 40, new Date(requested));
    // With 5 drivers, 12 days picks index 2; with none, the index is NaN and the driver becomes
    // null. The amount is rounded because a price such as 4.35 times 100 gives 434.99999999999994.
    const ride: Partial<RideRecord> = {
      scheduled_for: null,
      scheduled_pending: false,
      driver: drivers[daysAgo % drivers.length] ?? null,
      times: {
        requested_at: at(0),
        assigned_at: at(1),
        arrived_at: at(5),
        started_at: at(7),
        completed_at: at(16),
      },
      price: {final: price, currency: 'EUR'},
      meter_control: {phase: 'completed', amount_due_minor: Math.round(price * 100)},
      passenger_rating: score ? {score, tags: [], comment: ''} : null,
    };
    return desk.add(owner, {...ride, pickup, dropoff, status: 'completed'});
  };
  past(maria, 12, oldTown, home, 5);
  past(maria, 8, home, station, 4);
  past(maria, 5, station, mall, 5);
  // No score is passed, so this ride stays unrated.
  const latest = past(maria, 2, home, oldTown);
  past(kalin, 3, station, work, 5);

  const ticket = support.open(maria, 'Забравих чадър на задната седалка.', latest.record);
  support.answer(ticket, 'Шофьорът го намери. Можеш да го вземеш от офиса ни до 18 ч.', 'resolved');
}

/** More than one page of them. */
function costCenters(): CostCenter[] {
  const teams = ['Продажби', 'Разработка', 'Поддръжка', 'Маркетинг', 'Финанси', 'Човешки ресурси'];
  const cities = ['Пловдив', 'София', 'Бургас', 'Варна'];
  // Four cities by six teams make 24 centers, so with pages of 20 the second holds 4. Row 3,
  // column 5 becomes cc_35 with code 460.
  return cities.flatMap((city, row) =>
    teams.map((team, column) => ({
      id: `cc_${row}${column}`,
      version: 1,
      code: `${row + 1}${column + 1}0`,
      name: `${team} · ${city}`,
    })),
  );
}
