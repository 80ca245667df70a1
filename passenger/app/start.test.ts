// @vitest-environment happy-dom

import {beforeEach, expect, test} from 'vitest';
import type {RideRecord} from '../../shared/records.ts';
import {forgetRides, keepRide} from './ride/known-rides.ts';
import {isBusy} from './start.ts';
import {booking, shell} from './state.ts';

/**
 * Each test changes the token here, and `shell.api` sees it because it is this very object.
 */
const session = {accessToken: null as string | null};

function at(screen: string) {
  document.body.innerHTML = `<section class="screen visible" id="${screen}"></section>`;
}

beforeEach(() => {
  shell.api = session as unknown as typeof shell.api;
  forgetRides();
  Object.assign(shell, {passengerBootReady: true, identity: null});
  Object.assign(booking, {passengerOrderPending: false, passengerQuotePending: null});
});

test('a new release waits while somebody is signing in', () => {
  session.accessToken = null;
  at('s-login');
  expect(isBusy()).toBe(false);
  // Past the phone step the flow counts as busy even when no request runs; on the phone step only
  // a running request counts.
  for (const [step, busy] of [
    ['password', false],
    ['phone', true],
  ] as const) {
    Object.assign(shell, {identity: {snapshot: () => ({step, busy})}});
    expect(isBusy()).toBe(true);
  }
});

test('for a signed-in passenger it comes only on an idle home', () => {
  session.accessToken = 'a';
  at('s-home');
  expect(isBusy()).toBe(false);

  for (const [state, change] of [
    [shell, {passengerBootReady: false}],
    [booking, {passengerOrderPending: true}],
    [booking, {passengerQuotePending: 'key'}],
  ] as const) {
    // The spread also reads the accessor `shell.api`, which throws until `beforeEach` has set it.
    const before = {...state};
    Object.assign(state, change);
    expect(isBusy(), JSON.stringify(change)).toBe(true);
    // Puts the old value back, so that each row is judged by its own change alone.
    for (const name of Object.keys(change)) Reflect.set(state, name, Reflect.get(before, name));
  }

  at('s-dest');
  expect(isBusy()).toBe(true);

  at('s-home');
  // Even a completed ride blocks a release while it is the current one.
  keepRide({id: '7', status: 'completed'} as RideRecord);
  expect(isBusy()).toBe(true);
});
