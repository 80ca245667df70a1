import type {Id} from '../../../shared/records.ts';
import {shell} from '../state.ts';

/** By the socket that follows them: every start makes a new one. */
const followed = new WeakMap<object, Set<Id>>();

/** Asks for the live events of a ride; true when they were not asked for yet. */
export function subscribe(id: Id): boolean {
  const {ws} = shell;
  if (!ws) return false;
  const rides = followed.get(ws) ?? new Set();
  followed.set(ws, rides);
  if (rides.has(id)) return false;
  rides.add(id);
  ws.subscribeRide(id);
  return true;
}

export function unfollow(id: Id): void {
  if (!shell.ws) return;
  followed.get(shell.ws)?.delete(id);
  shell.ws.unsubscribeRide(id);
}
