/*
 * Gives the ride tests a sample record, a page whose ride screen consists of spies, and answers in
 * the server's place. A test opens the page with `openRide`, does something that makes the page
 * ask, and hands the returned object to `tellRides`. That function works through the requests
 * which `openShell` holds, so nothing is answered before the test wants it.
 */
import {vi} from 'vitest';
import {page} from '../../../shared/page-scope.ts';
import type {RideRecord} from '../../../shared/records.ts';
import {isLive, pendingSchedule} from '../../page/ride-record.ts';
import {fakeMap, type HeldRequest, openShell} from '../shell.fixture.ts';
import {shell} from '../state.ts';

export const ride = (change: Partial<RideRecord> = {}): RideRecord => ({
  id: 'r1',
  ride_number: 48213,
  status: 'searching',
  address_version: 4,
  pickup: {lat: 42.1437, lng: 24.7496, address: 'ул. „Железарска“ 12'},
  dropoff: {lat: 42.1414, lng: 24.7219, address: 'Мол Пловдив'},
  times: {requested_at: '2026-06-01T09:00:00.000Z'},
  currency: 'EUR',
  payment_method: 'cash',
  ...change,
});

/** What the ride screen's own script would be asked to do. */
function rideScreen() {
  const screen = {
    renderActiveRideView: vi.fn(),
    suspendActiveRideView: vi.fn(),
    retireActiveRideMap: vi.fn(),
    activeRidePosition: vi.fn(),
    activeStatus: vi.fn(),
  };
  Object.assign(page, screen);
  return screen;
}

export function openRide(screen = 's-home') {
  const opened = openShell(screen);
  // Fills the gap only where the DOM lacks `showModal`; an existing one is kept.
  HTMLDialogElement.prototype.showModal ??= function () {
    this.open = true;
  };
  // `shell` is shared by all tests of a file, so what an earlier test left there is overwritten.
  Object.assign(shell, {
    passengerMap: fakeMap(),
    activeRideHold: false,
    receiptRefresh: null,
    support: null,
  });
  return {...opened, screen: rideScreen()};
}

export const visible = () => document.querySelector('.screen.visible')?.id;
export const dialogTitle = () => document.querySelector('#modal-holder h2')?.textContent ?? null;

/**
 * Answered requests stay in `requests`; without this set the loop below would find the first one
 * again and never end.
 */
const told = new WeakSet<HeldRequest>();

/** The server's answers to everything that the page asks about the passenger's rides, until it asks no more. */
export async function tellRides({requests}: {requests: HeldRequest[]}, rides: RideRecord[]): Promise<void> {
  // Matches the list, `/api/rides/active` and `/api/rides/r1`, but no deeper path.
  const asked = () =>
    requests.find(one => !told.has(one) && one.method === 'GET' && /^\/api\/rides(\/[^/]+)?$/.test(one.path));
  // Searched anew after each answer, since an answer can make the page ask again.
  for (let request = asked(); request; request = asked()) {
    told.add(request);
    const id = request.path.split('/')[3];
    const one =
      id === 'active' ? rides.find(each => isLive(each) && !pendingSchedule(each)) : rides.find(each => each.id === id);
    // No active ride is answered with null, while an unknown id is refused with 404.
    if (id && id !== 'active' && !one)
      await request.refuse(Object.assign(new Error('Няма такъв курс.'), {status: 404}));
    else await request.answer(id ? (one ?? null) : rides);
  }
}
