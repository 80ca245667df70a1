import {soon} from '../../../shared/in-time.ts';
import {page} from '../../../shared/page-scope.ts';
import type {DriverPosition, Id, RideRecord} from '../../../shared/records.ts';
import {element, isVisible, show, visibleScreen} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {isDriverBound, isFinished, isLive, pendingSchedule} from '../../page/ride-record.ts';
import {request} from '../ask.ts';
import {closePlannedSheet, renderSchedBanner} from '../booking/planned.ts';
import {invalidateAddressSearch} from '../booking/search-state.ts';
import {invalidatePassengerQuote} from '../booking/shown-quote.ts';
import {paintPassengerGps, stopPassengerGpsWatch} from '../device-position.ts';
import {closeModal} from '../dialog.ts';
import {stopPassengerLocate} from '../home/pickup.ts';
import {clearLayers, mapFor} from '../map-host.ts';
import {fetchRestOfPage, isRestMissing, isRideScreenMissing, keepFetchingRest} from '../rest-of-page.ts';
import {go} from '../screen-table.ts';
import {booking, passengerSession, shell, TRIP} from '../state.ts';
import {setPassengerChatUnread} from './chat.ts';
import {tellEnding} from './endings.ts';
import {forgetRating, preparedRatingRide, renderRatingSummary, resetRating} from './finish.ts';
import {unfollow} from './following.ts';
import {
  currentRide,
  endedRides,
  keepCompleted,
  keepPlanned,
  keepRide,
  keepStrange,
  leaveRating,
  leaveRide,
  ratingRide,
  scheduledRides,
} from './known-rides.ts';
import {remindOfCancelling, syncActiveCancelConfirm} from './ride-changes.ts';
import {showRideInWords, showSearching} from './searching.ts';
import {doubtSearch, follow, listen} from './server-rides.ts';

const UNNOTICED = 1500; // ms that the screen of a ride may take to load
const LOOK_AGAIN = 1000; // ms

/**
 * The one sink of ride records, whoever received them: keeps the current and the planned rides, and shows the screen
 * of the ride's status. What the motion needs to know of the screen is read before anything is written to it.
 */
export function renderRide(ride: RideRecord): void {
  if (shell.sessionInvalidated || (isLive(ride) && endedRides.has(ride.id))) return;
  if (pendingSchedule(ride) && !isFinished(ride)) {
    showPlanned(ride);
    return;
  }

  const before = currentRide?.id === ride.id ? currentRide : null;
  if (!isLive(ride) && !isFinished(ride)) {
    if (!before) showStrange(ride); // else what is on the screen still lets the passenger act
    return;
  }
  if (before?.status === 'completed' && ride.status === 'completed') {
    repeatCompleted(ride);
    return;
  }
  if (before && leavesPassengerAlone(ride, before)) {
    keepAside(ride);
    return;
  }

  const wasOnRideScreen = before !== null && isVisible('s-active');
  const searchUpdate = before !== null && ride.status === 'searching' && isVisible('s-searching');
  const accepted = before?.status === 'searching' && isDriverBound(ride);
  const sheetTop = accepted ? (motion()?.foundFrom?.() ?? null) : null;
  if (wasOnRideScreen && before.status === 'assigned' && ride.status === 'waiting') motion()?.arrivalPrepare?.();
  if (wasOnRideScreen && isDriverBound(before) && ride.status === 'completed') holdForCompletion();

  if (booking.purpose.for === 'stop' || booking.purpose.for === 'ride') booking.purpose = TRIP;
  shell.optionsGeneration++;
  if (isFinished(ride)) {
    closeModal({instant: true});
    page.closeActiveDetails?.({animate: false});
  } else if (isDriverBound(before) && !isDriverBound(ride)) {
    closeModal({instant: true}); // the driver of an open chat has given the ride back
  }
  if (!searchUpdate && !shell.activeRideHold && !isDriverBound(ride)) page.suspendActiveRideView?.();

  closePlannedSheet(ride.id);
  if (!before) setPassengerChatUnread(false);
  keepRide(ride);
  if (isLive(ride)) follow(ride.id);
  listen();
  page.OstrelRideUpdates?.syncNative();
  paintWalkingDirections(ride);
  syncActiveCancelConfirm(ride);

  switch (ride.status) {
    case 'searching':
      if (isRestMissing()) void fetchRestOfPage(); // a driver can accept at any moment
      showSearching(ride, searchUpdate ? before : null);
      break;
    case 'assigned':
    case 'waiting':
    case 'in_progress':
      if (isRestMissing() && !isVisible('s-active')) void showWithScripts(ride, {accepted, from: sheetTop});
      else showRideScreen(ride, {accepted, from: sheetTop});
      break;
    case 'completed':
      motion()?.aura?.('off');
      clearFinishedPassengerMap();
      if (preparedRatingRide() !== ride.id) resetRating(ride.id, ride.passenger_rating);
      show('s-rate');
      renderRatingSummary(ride);
      break;
    case 'cancelled':
    case 'no_show':
      motion()?.aura?.('off');
      motion()?.phase?.(null);
      clearFinishedPassengerMap();
      tellEnding(ride.id, [ride.cancel_reason || endingOf(ride)]);
      resetOrderState(true);
      break;
  }
}

/** A planned order waits on home and disturbs nothing of what the passenger is doing. */
function showPlanned(ride: RideRecord): void {
  const known = scheduledRides.has(ride.id);
  const putOff = currentRide?.id === ride.id;
  keepPlanned(ride);
  if (putOff) page.OstrelRideUpdates?.syncNative();
  follow(ride.id);
  renderSchedBanner();
  if (!known && !currentRide) void go.home();
}

function showStrange(ride: RideRecord): void {
  keepStrange(ride);
  renderSchedBanner();
  if (!currentRide) void go.home();
}

/** Screens on which the passenger can be busy with something of their own while a ride is under way. */
const ASIDE = ['s-menu', 's-profile', 's-history', 's-wallet', 's-dest', 's-pin', 's-rate'];

/** News without a step of the ride, such as its note, is no reason to take anybody out of what they are doing. */
function leavesPassengerAlone(ride: RideRecord, before: RideRecord): boolean {
  const asked = ride === before; // somebody leads back to the ride
  if (asked || !isLive(ride) || !ASIDE.includes(motion()?.pendingScreen?.() ?? visibleScreen() ?? '')) return false;
  const rerouted = booking.purpose.for === 'ride' && ride.address_version !== before.address_version;
  return ride.status === before.status && ride.driver?.id === before.driver?.id && !rerouted;
}

/** The ride's screen shows the record once the passenger comes back to it. */
function keepAside(ride: RideRecord): void {
  keepRide(ride);
  follow(ride.id);
  listen();
  page.OstrelRideUpdates?.syncNative();
}

/** The final sum can come after the end. */
export function repeatCompleted(ride: RideRecord): void {
  keepCompleted(ride);
  page.OstrelRideUpdates?.syncNative();
  if (ratingRide === ride) renderRatingSummary(ride);
  shell.receiptRefresh?.();
}

function holdForCompletion(): void {
  const completion = motion()?.completion;
  if (shell.activeRideHold || !completion) return;
  const scene = page.activeScene;
  shell.activeRideHold =
    completion({
      onEnd: finishActiveRide,
      recap: scene?.recap ? options => scene.recap(options) : undefined,
      freeze: page.freezeActiveRideMap,
    }) === true;
}

/** The panel grows out of the searching sheet. */
function raiseRidePanel(from: number | null): void {
  const panel = document.querySelector<HTMLElement>('#s-active .active-arrival');
  const found = motion()?.found;
  if (panel && found) {
    found(panel, {from, restingTop: () => restingTop(page.activeBottomSheet)});
    return;
  }
  if (panel) page.animateActivePanel?.(panel, 'assignment');
  motion()?.aura?.('accepted');
}

const restingTop = (sheet: PageNames['activeBottomSheet'] | undefined) =>
  sheet?.state ? sheet.restingTop(sheet.state) : null;

/** An order that never had a driver was no ride yet. */
const endingOf = ({status, times}: RideRecord) =>
  status === 'cancelled' && !times?.assigned_at ? 'Поръчката е отменена.' : 'Курсът е отменен.';

function paintWalkingDirections({id, status, pickup: {lat, lng}}: RideRecord): void {
  const button = document.getElementById('ios-pickup-directions');
  if (!button || !page.OstrelIOSPassenger) return;
  const session = passengerSession();
  const useful = status === 'assigned' || status === 'waiting';
  button.hidden = !useful || !Number.isFinite(lat) || !Number.isFinite(lng);
  button.onclick = () => {
    if (currentRide?.id === id && session()) page.OstrelIOSPassenger?.walkToPickup?.(lat, lng);
  };
}

/** The panel may grow out of the sheet on which a driver was searched, whose top stood at `from`. */
function showRideScreen(ride: RideRecord, {accepted, from}: {accepted: boolean; from: number | null}): void {
  if (accepted) motion()?.expectFound?.();
  renderActive(ride);
  if (accepted) {
    raiseRidePanel(from);
    remindOfCancelling();
  } else motion()?.aura?.('off');
  motion()?.phase?.(ride.status);
}

/**
 * The ride came before its screen's scripts. When these take long the ride is told of in words; what the screen can do
 * without is added when it comes.
 */
async function showWithScripts(ride: RideRecord, change: Parameters<typeof showRideScreen>[1]): Promise<void> {
  const session = passengerSession();
  const stands = () => session() && currentRide === ride;
  const inWords = isVisible('s-searching') && !change.accepted;
  await soon(fetchRestOfPage(), inWords ? 0 : UNNOTICED);
  while (stands() && isRideScreenMissing()) {
    showRideInWords(ride);
    keepFetchingRest();
    await new Promise(resolve => setTimeout(resolve, LOOK_AGAIN));
  }
  if (!stands()) return;
  showRideScreen(ride, change);
  if (!isRestMissing()) return;
  await fetchRestOfPage();
  if (stands() && isVisible('s-active')) renderActive(ride);
}

function renderActive(ride: RideRecord): void {
  // a live ride that comes during a completion hold ends it, before anything of the new ride is drawn
  if (!isVisible('s-active') || shell.activeRideHold) show('s-active');
  page.renderActiveRideView?.(ride, (path, {method = 'GET', body} = {}) => request(method, path, {body}));
  paintPassengerGps('s-active');
}

/** Ends a completion hold once; false when none was active. */
export function finishActiveRide(): boolean {
  if (!shell.activeRideHold) return false;
  shell.activeRideHold = false;
  page.suspendActiveRideView?.();
  page.retireActiveRideMap?.();
  return true;
}

function clearFinishedPassengerMap(): void {
  shell.passengerGpsLayer?.clear();
  stopPassengerGpsWatch();
  shell.pickupGpsFix = null;
  if (!shell.activeRideHold) page.retireActiveRideMap?.();
  if (shell.passengerMap) clearLayers(mapFor('map-search', shell.passengerMapIsBootPreview));
}

/** Whose car it is, and whether the fix is fresh, is for the ride's map to say. */
export function onDriverPosition(position: DriverPosition): void {
  const ride = currentRide;
  if (ride?.id !== position.ride_id) return;
  if (isDriverBound(ride)) page.activeRidePosition?.(position);
  else if (isLive(ride)) doubtSearch(position);
}

/** Forgets the booking and the ride; the payment method and the saved places stay. */
export function resetOrderState(goToHome = true): void {
  stopPassengerLocate();
  delete booking.pay.voucher;
  Object.assign(booking, {
    pickup: null,
    dropoff: null,
    stops: [],
    purpose: TRIP,
    pickupConfirmed: false,
    dropoffAlternative: null,
    rejectedDropoff: null,
    scheduleEnabled: false,
    passengerBookingRequest: null,
    passengerOrderPending: false,
    lostOrder: null,
    initialPickupRequested: false,
    lastAutomaticPickup: null,
  });
  booking.pickupRoadReviews.clear();
  element<HTMLInputElement>('inp-when').value = '';
  element<HTMLInputElement>('inp-note').value = '';
  invalidateAddressSearch();
  booking.pinGeneration++;
  shell.optionsGeneration++;
  invalidatePassengerQuote();

  forgetCurrentRide(currentRide?.id);
  leaveRating();
  shell.chatMessages = [];
  shell.chatRefresh = null;
  forgetRating();
  if (goToHome) void go.home();
}

function forgetCurrentRide(id: Id | undefined): void {
  if (id === undefined) return;
  unfollow(id);
  leaveRide();
  page.OstrelRideUpdates?.syncNative();
}
