// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import {syncPassengerGpsWatch} from './device-position.ts';
import {keepRide} from './ride/known-rides.ts';
import {bindSession} from './session.ts';
import {openShell, position, settled} from './shell.fixture.ts';
import {shell} from './state.ts';

const watches = new Set<number>();
/**
 * The stub reports a 10 m fix at once and keeps its one id in `watches`, so the size of that set
 * is 1 while the position is followed and 0 after clearWatch.
 */
const geolocation = {
  getCurrentPosition() {},
  watchPosition(report: PositionCallback) {
    watches.add(1);
    report(position(10));
    return 1;
  },
  clearWatch: (id: number) => void watches.delete(id),
};
const updates = {configure: vi.fn(), syncNative: vi.fn(), invalidateNative: vi.fn()};
/**
 * The check sits inside the call because it must hold at the moment of loading again, not merely
 * at the end of the test.
 */
const reload = vi.fn(() => expect([watches.size, shell.pickupGpsFix]).toEqual([0, null]));

let page: ReturnType<typeof openShell>;
beforeEach(() => {
  vi.stubGlobal('navigator', {...navigator, geolocation});
  watches.clear();
  page = openShell();
  Object.assign(scope, {OstrelRideUpdates: updates});
  shell.api.onLogout = reload;
  // bindSession keeps the onLogout it finds and wraps it, so the mock has to be in place before
  // this call.
  bindSession();
  shell.passengerGpsEnabled = true;
  syncPassengerGpsWatch();
});
afterEach(() => {
  vi.unstubAllGlobals();
  delete scope.OstrelRideUpdates;
});

test('a session that the server ended lets go of the device before the page loads again', async () => {
  const clear = vi.fn();
  let detached = (_endpoint: null) => {};
  // The promise stays open until the test calls `detached`, which holds the logout at its last
  // wait.
  scope.detachRidePush = () =>
    new Promise(resolve => {
      detached = resolve;
    });
  Object.assign(shell, {googleLink: {clear}});
  expect(watches.size).toBe(1);
  shell.api.onLogout();
  await settled();
  expect(reload).not.toHaveBeenCalled();
  detached(null);
  await settled();
  expect(reload).toHaveBeenCalledOnce();
  expect(clear).toHaveBeenCalledOnce();
  expect(updates.invalidateNative).toHaveBeenCalledOnce();
  shell.googleLink = null;
  delete scope.detachRidePush;
});

test('a native shell that sleeps pauses the position, and the ride is read again when it wakes', () => {
  keepRide({id: 'r1', status: 'assigned'} as RideRecord);
  window.dispatchEvent(new Event('ostrel-native-pause'));
  expect([watches.size, shell.pickupGpsFix]).toEqual([0, null]);
  // Waking starts the watch anew and, as the session is still current, asks the server for the
  // kept ride.
  window.dispatchEvent(new Event('ostrel-native-resume'));
  expect(watches.size).toBe(1);
  expect(page.request('/api/rides/r1')).toBeDefined();
});
