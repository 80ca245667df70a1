/*
 * Checks that a published getter and setter work in both directions.
 */
import {expect, test} from 'vitest';
import {page, publish} from './page-scope.ts';

declare global {
  interface PageNames {
    testRide: string | null;
  }
}

test('a published accessor shows the present value and passes on what another script assigns', () => {
  const state = {ride: null as string | null};
  publish({
    get testRide() {
      return state.ride;
    },
    set testRide(ride) {
      state.ride = ride;
    },
  });
  // Changed after publishing, so a value copied at that time would still be null.
  state.ride = 'r1';
  expect(page.testRide).toBe('r1');
  page.testRide = 'r2';
  expect(state.ride).toBe('r2');
});
