/*
 * Puts up the ride screen with an assigned ride for the tests beside it; importing index.ts is
 * what publishes the ride extras.
 */
import {keepRide} from '../app/ride/known-rides.ts';
import {openRide, ride} from '../app/ride/ride.fixture.ts';
import {shell} from '../app/state.ts';
import './index.ts';

export const PICKED_UP = ride({
  status: 'assigned',
  driver: {id: 'd1', name: 'Георги'},
  times: {requested_at: '2026-06-01T09:00:00.000Z', assigned_at: '2026-06-01T09:01:00.000Z'},
});

/** The ride screen of a passenger whose driver is coming. */
export function openAssigned() {
  const opened = openRide('s-active');
  // A copy for each test, and below it an empty chat, so that none starts with another's messages.
  keepRide({...PICKED_UP});
  Object.assign(shell, {chatMessages: [], chatRefresh: null});
  return opened;
}

export const press = (id: string) => document.getElementById(id)?.click();
