import {announceReconnection, whenReconnected} from '../../shared/connection.ts';
import {soon} from '../../shared/in-time.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import {steadyNow} from '../../shared/steady-clock.ts';
import {rememberUnderWay, wasUnderWay} from '../head/under-way.ts';
import {element, isVisible, messageOf, show, visibleScreen} from '../page/library.ts';
import {isFinished, isLive, pendingSchedule} from '../page/ride-record.ts';
import {rideFrom} from './answers.ts';
import {request} from './ask.ts';
import {refreshPassengerOrderButton} from './booking/order-button.ts';
import {renderSchedBanner} from './booking/planned.ts';
import {invalidatePassengerQuote} from './booking/shown-quote.ts';
import {onWsMessage} from './events.ts';
import {goHome} from './home/home.ts';
import {requestInitialPickup} from './home/pickup.ts';
import {mapFor} from './map-host.ts';
import {fetchRestAfterStart, fetchRestOfPage} from './rest-of-page.ts';
import {
  beginStart,
  currentRide,
  endedRides,
  failStart,
  leaveRide,
  rideRevision,
  scheduledRides,
  startFailure,
} from './ride/known-rides.ts';
import {renderRide} from './ride/ride-status.ts';
import {checkRides, listenToOtherTabs, loadRecents} from './ride/server-rides.ts';
import {passengerSession, shell} from './state.ts';

/** A quick answer about a live ride needs no booking map at all; a slow one shows the city meanwhile. */
const PASSENGER_HOME_MAP_PREVIEW_MS = 180;
const ACTIVE_RIDE_LIMIT = 8000; // ms
/** Home keeps its dock down until the check has ended, or until it takes this long. */
const HOME_HELD_BACK = 1200; // ms
/** Booking opens without the ride history when that takes longer. */
const HISTORY_LIMIT = 8000; // ms
/** Least time between two starts that nobody asked for: a server in trouble must not be asked all the time. */
const START_PAUSE = 2000; // ms

let startedAt = 0;
let lineLost = false; // the one for live events, or an attempt to open it
let nextStart: ReturnType<typeof setTimeout> | undefined;

/**
 * Brings the signed-in passenger onto the screens: into the ride that is under way, or home with booking open. Every
 * run overtakes the one before it.
 */
export async function boot(): Promise<void> {
  void page.OstrelPassengerLocale?.sync?.();
  if (shell.sessionInvalidated) return;
  shell.passengerBootReady = false;
  beginStart();
  startedAt = steadyNow();
  invalidatePassengerQuote();

  const generation = ++shell.bootGeneration;
  const revision = rideRevision;
  const session = passengerSession();
  const current = () => session() && generation === shell.bootGeneration;
  const undisturbed = () => revision === rideRevision;

  shell.ws?.close();
  const firstLook = visibleScreen() === null;
  show('s-home');
  const home = firstLook ? holdHomeBack() : null;
  const preview = previewMap(() => current() && undisturbed());
  element('home-greeting').textContent = '';
  renderSchedBanner();
  lockBooking(true);

  shell.passengerBootRequest?.abort();
  const request = new AbortController();
  shell.passengerBootRequest = request;
  connect(current);
  if (wasUnderWay()) void fetchRestOfPage(); // it comes beside the answer

  let ride: RideRecord | null;
  try {
    ride = await readActiveRide(request.signal);
    if (ride && (isFinished(ride) || endedRides.has(ride.id))) ride = null; // it ended on the way here
  } catch (failure) {
    home?.release();
    if (!current()) return;
    if (undisturbed() || !currentRide) {
      showFailure(failure);
      return;
    }
    ride = null; // a live event has told of it meanwhile
  } finally {
    clearTimeout(preview);
    if (shell.passengerBootRequest === request) shell.passengerBootRequest = null;
  }
  if (!current()) {
    home?.release();
    return;
  }

  let presented = false;
  if (undisturbed()) {
    if (ride && !isLive(ride)) {
      renderRide(ride); // in a status of a newer server: home tells of it, and booking opens
      ride = null;
    }
    if (ride && !pendingSchedule(ride)) {
      presented = true;
      home?.untilScreenChanges();
      renderRide(ride);
    } else if (!ride && !currentRide && isVisible('s-home')) {
      element('home-greeting').textContent = '';
      renderSchedBanner();
      mapFor('map');
      requestInitialPickup();
      lockBooking(false);
    }
    if (!currentRide) rememberUnderWay(false); // what was under way has ended without this page
  }

  if (!presented) home?.release();
  fetchRestAfterStart();

  await soon(loadRecents(), HISTORY_LIMIT);
  if (!current()) return;

  shell.passengerBootReady = true;
  refreshPassengerOrderButton();
  lockBooking(false);
  if (!undisturbed() || presented) {
    renderSchedBanner();
  } else if (ride) {
    renderRide(ride);
  } else {
    leaveRide();
    page.OstrelRideUpdates?.syncNative();
    if (isVisible('s-home')) void goHome({refreshRecents: false});
    else renderSchedBanner();
  }
}

/** An answer that cannot be read names no ride; the list that is read next then does. */
async function readActiveRide(signal: AbortSignal): Promise<RideRecord | null> {
  const late = 'Проверката на поръчката отнема повече време.';
  return rideFrom(await request('GET', '/api/rides/active', {signal, limit: ACTIVE_RIDE_LIMIT, late}));
}

/** The city shows itself when the answer takes a moment; booking stays locked meanwhile. */
function previewMap(wanted: () => boolean): ReturnType<typeof setTimeout> | undefined {
  if (shell.passengerMap) return undefined;
  page.warmMobilityMap?.((path: string) => shell.api.get(path));
  return setTimeout(() => {
    if (wanted() && !currentRide && isVisible('s-home')) mapFor('map', true);
  }, PASSENGER_HOME_MAP_PREVIEW_MS);
}

/** A passenger who is under way must not see the question where to go before the ride appears. */
function holdHomeBack() {
  const {dataset} = element('s-home');
  dataset['held'] = '';
  const timer = setTimeout(release, HOME_HELD_BACK);
  function release() {
    clearTimeout(timer);
    delete dataset['held'];
  }
  return {
    release,
    /** The ride's screen may take a frame to come. */
    untilScreenChanges() {
      clearTimeout(timer);
      document.addEventListener('screenchange', release, {once: true});
    },
  };
}

function connect(current: () => boolean): void {
  let known = false;
  let open = false;
  const ws =
    page.createWs?.(shell.api, onWsMessage, connected => {
      lineLost ||= !connected;
      if (!current()) return;
      page.activeRideConnection?.(connected);
      // A page that is seen again hears of its line also where that was open all along.
      const opens = connected && !open;
      open = connected;
      if (!connected) return;
      // The first connection has missed nothing but what was known before it.
      if (known || currentRide || scheduledRides.size > 0) void checkRides();
      known = true;
      if (!opens) startAgain();
      else announceReconnection({first: !lineLost}); // what others lost may be older than this line
    }) ?? null;
  shell.ws = ws;
  ws?.connect();
}

function showFailure(failure: unknown): void {
  show('s-home');
  mapFor('map', true);
  element('home-greeting').textContent = 'Проверяваме текущата поръчка';
  failStart(messageOf(failure));
  renderSchedBanner();
}

function lockBooking(locked: boolean): void {
  const where = element<HTMLButtonElement>('btn-where');
  where.disabled = locked;
  where.style.pointerEvents = locked ? 'none' : '';
  if (locked) where.setAttribute('aria-disabled', 'true');
  else where.removeAttribute('aria-disabled');
}

/** A tap on a notification of a ride brings the passenger back to this page, which may have slept for long. */
export function bindWakeUps(): void {
  whenReconnected(startAgain);
  element('sched-banner-holder').addEventListener('click', ({target}) => {
    if ((target as Element).id === 'boot-retry') void boot();
  });
  let away = false;
  document.addEventListener('screenchange', () => {
    const home = isVisible('s-home');
    if (home && away) startAgain();
    away = !home;
  });
  listenToOtherTabs();
  if (!('serviceWorker' in navigator)) return;
  navigator.serviceWorker.addEventListener('message', ({data}) => {
    if (data?.type !== 'OSTREL_PASSENGER_RECONCILE' || !shell.api.accessToken) return;
    if (shell.passengerBootReady) void checkRides();
    else void boot();
  });
}

/**
 * Repeats a start that failed, once there is hope and the passenger looks at home. Meanwhile a live event can have led
 * through a whole ride, and booking is locked until the start succeeds.
 */
function startAgain(): void {
  if (!shell.api.accessToken || startFailure === null || !isVisible('s-home')) return;
  clearTimeout(nextStart);
  const wait = startedAt + START_PAUSE - steadyNow();
  if (wait > 0) nextStart = setTimeout(startAgain, wait);
  else void boot();
}
