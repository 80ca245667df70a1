import {soon} from '../../../shared/in-time.ts';
import {page} from '../../../shared/page-scope.ts';
import type {DriverPosition, Id, RideRecord} from '../../../shared/records.ts';
import {steadyNow} from '../../../shared/steady-clock.ts';
import {isFinished, isLive, pendingSchedule} from '../../page/ride-record.ts';
import {rideFrom, ridesFrom} from '../answers.ts';
import {ask, isRefusal, request} from '../ask.ts';
import {plannedRideEnded, renderSchedBanner} from '../booking/planned.ts';
import {rememberHistory, showMissingHistory} from '../home/home-places.ts';
import {go} from '../screen-table.ts';
import {booking, passengerSession, passengerSessionCurrent, shell} from '../state.ts';
import {learnReason} from './endings.ts';
import {subscribe} from './following.ts';
import {currentRide, endedRides, keepPlanned, rideRevision, scheduledRides} from './known-rides.ts';

/*
 * The page shows every ride that the server has. Live events tell of most changes, but an event can be lost, and there
 * are none of a ride that this page does not follow. So whatever gives reason to doubt what the page knows calls
 * `checkRides`, and the rides are read again.
 */

const FOLLOWED = 1000; // ms after which a subscription has surely reached the server
const QUIET = 30_000; // ms without a record of the live ride; its car's positions tell nothing of its state
const RETRY = {first: 2000, longest: 30_000}; // ms
const LOOK = 8000; // ms that a passenger waits to hear what became of a change

interface Check {
  /** The session and the start of the page that it belongs to. */
  session(): boolean;
  /** There was another reason since the reading began. */
  again: boolean;
  /** True when the page knows the rides now. */
  done: Promise<boolean>;
}

let check: Check | null = null;
let failures = 0;
let next: {due: number; boot: number; timer: ReturnType<typeof setTimeout>} | null = null;
let quiet: ReturnType<typeof setTimeout> | undefined;

/** Reads the rides again, once for all who ask meanwhile; true when the page knows them. */
export function checkRides(): Promise<boolean> {
  if (check?.session()) {
    check.again = true;
    return check.done;
  }
  const stands = passengerSession();
  const {bootGeneration: boot} = shell;
  const session = () => stands() && boot === shell.bootGeneration;
  const mine: Check = {session, again: true, done: Promise.resolve(false)};
  check = mine;
  mine.done = readUntilSure(mine).finally(() => {
    if (check === mine) check = null;
  });
  return mine.done;
}

async function readUntilSure(mine: Check): Promise<boolean> {
  clearTimeout(next?.timer);
  next = null;
  try {
    while (mine.again && mine.session()) {
      mine.again = false;
      await read(mine);
    }
    if (failures > 0) page.activeRideConnection?.(shell.ws?.connected === true); // takes the failure off its line
    failures = 0;
  } catch {
    if (!mine.session()) return false;
    if (isLive(currentRide)) page.activeStatus?.('connection', 'Не успяхме да обновим пътуването');
    checkLater(Math.min(RETRY.longest, RETRY.first * 2 ** failures++));
    return false;
  }
  listen();
  return mine.session();
}

/** The earliest wish counts, by the clock of the timers, which stand still while the phone sleeps. */
function checkLater(wait: number): void {
  const due = performance.now() + wait;
  const {bootGeneration: boot} = shell;
  if (next?.boot === boot && next.due <= due) return;
  clearTimeout(next?.timer);
  next = {due, boot, timer: setTimeout(() => void checkRides(), wait)};
}

/** Called with every record of the current ride: only silence is suspicious. */
export function listen(): void {
  clearTimeout(quiet);
  if (isLive(currentRide)) quiet = setTimeout(() => void checkRides(), QUIET);
}

let search = {of: '', due: 0, pause: 0};

/**
 * A car moves for a ride that still seems to look for one. Each of its positions says so again: as long as the server
 * stays with its answer, it is asked ever more rarely.
 */
export function doubtSearch({ride_id, driver_id, assigned_at}: DriverPosition): void {
  const of = JSON.stringify([ride_id, driver_id, assigned_at]);
  if (of !== search.of) search = {of, due: 0, pause: RETRY.first};
  const now = steadyNow();
  if (now < search.due) return;
  search.due = now + search.pause;
  search.pause = Math.min(RETRY.longest, search.pause * 2);
  void checkRides();
}

// Reading

const pathOf = (id: Id) => `/api/rides/${encodeURIComponent(id)}`;

async function read(mine: Check): Promise<void> {
  if (currentRide && isLive(currentRide)) {
    const {id} = currentRide;
    const asked = rideRevision;
    const ride = await ask('GET', pathOf(id), {read: rideFrom}).catch(unlessUnknown);
    if (!mine.session() || currentRide?.id !== id) return; // whoever replaced it knew more
    if (ride) learn(ride, asked);
    if (ride && isLive(ride)) return; // nobody has two
  }

  const revision = rideRevision;
  const [active, rides] = await Promise.all([
    request('GET', '/api/rides/active').then(rideFrom),
    ask('GET', '/api/rides', {read: ridesFrom}),
  ]);
  if (!mine.session()) return;
  if (active) learn(active, revision);
  learnAll(rides, revision);
  if (active || rides.some(isRunning) || !isLive(currentRide)) return;
  if (revision === rideRevision) go.anew();
  else mine.again = true;
}

/** Null for a ride that the server does not know. */
function unlessUnknown(failure: unknown): null {
  if (isRefusal(failure)) return null;
  throw failure;
}

const isRunning = (ride: RideRecord) => isLive(ride) && !pendingSchedule(ride) && !endedRides.has(ride.id);

/** Takes a record that was asked for at the given revision, unless the page knows the same or newer. */
function learn(ride: RideRecord, revision: number): void {
  const known = currentRide?.id === ride.id ? currentRide : scheduledRides.get(ride.id);
  if (known && !isNewer(ride, known, revision === rideRevision)) return;
  go.ride(ride);
}

/** Records without a version are told apart by what they say; live news since the question is newer than they are. */
function isNewer(ride: RideRecord, known: RideRecord, undisturbed: boolean): boolean {
  if (typeof ride.version === 'number' && typeof known.version === 'number') return ride.version > known.version;
  return undisturbed && JSON.stringify(ride) !== JSON.stringify(known);
}

/** A live event that is older than what it replaces: the events came out of order, or one is missing. */
export const isOutdated = ({version}: RideRecord, known: RideRecord | null | undefined): boolean =>
  typeof version === 'number' && typeof known?.version === 'number' && version < known.version;

function learnAll(rides: RideRecord[], revision: number): void {
  rememberHistory(rides);
  let changed = false;
  for (const ride of rides) {
    const {id} = ride;
    const known = scheduledRides.get(id);
    if (isRunning(ride) || (id === currentRide?.id && isLive(ride))) {
      learn(ride, revision);
    } else if (isFinished(ride)) {
      if (known) plannedRideEnded(id);
      learnReason(ride);
    } else if (isLive(ride) && pendingSchedule(ride) && !endedRides.has(id)) {
      if (known && !isNewer(ride, known, revision === rideRevision)) continue;
      keepPlanned(ride, {news: false});
      follow(id);
      changed = true;
      if (!known && answersLostOrder(ride)) go.anew();
    }
  }
  if (changed) renderSchedBanner();
}

/** Reads the list of rides, of which home makes its recent addresses; settles when it has come or failed. */
export async function loadRecents(): Promise<void> {
  const session = passengerSession();
  const revision = rideRevision;
  try {
    const rides = await ask('GET', '/api/rides', {read: ridesFrom});
    if (session()) learnAll(rides, revision);
  } catch (failure) {
    if (!session()) return;
    showMissingHistory(failure);
    checkLater(RETRY.first);
  }
}

/** Reads the current ride again; null when there is none any more or it could not be read. */
export async function refreshCurrentRide(): Promise<RideRecord | null> {
  const id = currentRide?.id;
  if (id === undefined || !(await checkRides())) return null;
  return currentRide?.id === id ? currentRide : null;
}

// Changes whose answer says nothing plain

/**
 * The answer to a change was lost, came garbled or contradicts what the page knows. Settles when the rides have been
 * read again, or after as long as a passenger can be kept waiting: only then is it said what became of the change.
 */
export async function lookWhatBecame(failure: unknown): Promise<void> {
  if (!isRefusal(failure)) await soon(checkRides(), LOOK);
}

/** A planned ride for the very moment of an order that was never answered. */
const answersLostOrder = ({scheduled_for: time}: RideRecord) =>
  booking.lostOrder !== null && Date.parse(time ?? '') === Date.parse(booking.lostOrder.scheduled_for ?? '');

/** Follows a ride. What happened before the subscription reached the server was told to nobody. */
export function follow(id: Id): void {
  if (!subscribe(id)) return;
  checkLater(FOLLOWED);
  otherTabs?.postMessage('followed');
}

let otherTabs: BroadcastChannel | null = null;

/** A ride that is new to one tab is news to the others. */
export function listenToOtherTabs(): void {
  if (!('BroadcastChannel' in window)) return;
  otherTabs = new BroadcastChannel('passenger-rides');
  otherTabs.addEventListener('message', () => {
    if (shell.passengerBootReady && passengerSessionCurrent()) void checkRides();
  });
}
