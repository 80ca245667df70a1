// @vitest-environment happy-dom

import {beforeEach, expect, test, vi} from 'vitest';
import type {RideRecord} from '../../shared/records.ts';
import {currentRide, keepRide} from './ride/known-rides.ts';
import {bindSessionGuard} from './session-guard.ts';
import {adoptPassengerSession, booking, passengerSession, shell} from './state.ts';

vi.mock('./booking/shown-quote.ts');

const reload = vi.fn();
/**
 * `shell.api` is this same object throughout, so changing its fields plays the part of another tab
 * that has altered the shared session. The casts let the fields become null.
 */
const session = {
  accessToken: 'a' as string | null,
  refreshToken: 'r' as string | null,
  sessionIdentity: 'one' as string | null,
  user: {id: 'maria', role: 'passenger'} as {id: string; role: string} | null,
};
/**
 * A copy, taken before any test changes `session`; `beforeEach` restores the fields from it.
 */
const signedIn = {...session};
const signedOut = {accessToken: null, refreshToken: null, sessionIdentity: null, user: null};

bindSessionGuard(reload);

/**
 * A null key is what browsers send when a whole storage is cleared.
 */
const notice = (key: string | null, storageArea: Storage | null = localStorage) =>
  window.dispatchEvent(Object.assign(new Event('storage'), {key, storageArea}));

// A guard that went off leaves the body hidden and inert and the session invalidated, so all of it
// is undone. The session is adopted last, when its fields are those of the signed-in passenger
// again.
beforeEach(() => {
  reload.mockClear();
  document.body.innerHTML = '<div id="modal-holder"></div>';
  document.body.hidden = false;
  document.body.inert = false;
  Object.assign(session, signedIn);
  shell.api = session as unknown as typeof shell.api;
  shell.sessionInvalidated = false;
  adoptPassengerSession();
});

test.each<[string, object, object, string | null, (() => Storage | null)?]>([
  ['renews its tokens', signedIn, {accessToken: 'b', refreshToken: 's'}, 'kx_passenger_access'],
  ['changes the theme', signedIn, {}, 'kx_theme'],
  ['writes to its own session storage', signedIn, signedOut, 'kx_passenger_access', () => sessionStorage],
  ['clears a storage that nobody was signed in with', signedOut, {}, null],
])('another tab that %s changes nothing here', (_, before, change, key, area = () => localStorage) => {
  Object.assign(session, before);
  adoptPassengerSession();
  Object.assign(session, change);
  notice(key, area());
  expect(reload).not.toHaveBeenCalled();
  expect(document.body.hidden).toBe(false);
});

test.each<[string, object, object, string | null]>([
  ['signs out', signedIn, signedOut, 'kx_passenger_session_identity'],
  ['signs in as somebody else', signedIn, {sessionIdentity: 'two', user: {id: 'kalin'}}, 'kx_passenger_user'],
  ['signs the same passenger in anew', signedIn, {sessionIdentity: 'two'}, 'kx_passenger_session_identity'],
  ['signs in while nobody is here', signedOut, signedIn, 'kx_passenger_session_identity'],
  ['clears the whole storage', signedIn, signedOut, null],
])('another tab that %s ends what this page shows', (_, before, change, key) => {
  Object.assign(session, before);
  adoptPassengerSession();
  // Taken before the change, as work that is under way would do; afterwards it must answer false.
  const current = passengerSession();
  Object.assign(session, change);

  // Signing out touches several keys, and each sends an event of its own. The page must still
  // reload only once.
  notice(key);
  notice(key);

  expect(reload).toHaveBeenCalledOnce();
  expect(document.body.hidden && document.body.inert).toBe(true);
  expect(current()).toBe(false);
});

test('a page that Back brings from memory shows nothing of a passenger who has signed out meanwhile', () => {
  // `persisted` marks a page that comes out of the back/forward cache, where it ran no code and so
  // could not react to a sign-out.
  const back = () => window.dispatchEvent(Object.assign(new Event('pageshow'), {persisted: true}));
  back();
  expect(reload).not.toHaveBeenCalled();
  Object.assign(session, signedOut);
  back();
  expect(reload).toHaveBeenCalledOnce();
  expect(document.body.hidden).toBe(true);
});

test('nothing of the old passenger is left in memory, even when a part fails to let go', () => {
  const destroy = vi.fn();
  keepRide({id: '7', status: 'assigned'} as RideRecord);
  Object.assign(shell, {
    ws: {
      close() {
        // The throwing socket shows that each part is let go by itself: the error is reported
        // once, while the ride, the lists, the payment and the map are still cleared and the page
        // reloads.
        throw new Error('already gone');
      },
    },
    historyCache: [{id: '6'}],
    cards: [{id: 'c'}],
    chatMessages: [{id: 'm'}],
    passengerMap: {destroy},
  });
  booking.pay = {method: 'corporate', card_id: null, voucher: {code: 'SECRET', suffix: 'ET'}};
  const reported = vi.fn();
  vi.stubGlobal('reportError', reported);

  Object.assign(session, signedOut);
  notice(null);

  expect(currentRide).toBeNull();
  expect(shell).toMatchObject({ws: null, historyCache: [], cards: [], chatMessages: []});
  // Payment falls back to cash, and the voucher has to go with the passenger whose code it was.
  expect(booking.pay).toEqual({method: 'cash', card_id: null});
  expect(destroy).toHaveBeenCalled();
  expect(reported).toHaveBeenCalledOnce();
  expect(reload).toHaveBeenCalledOnce();
});
