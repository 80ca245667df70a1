/*
 * Turns messages of the live-event socket into changes of the passenger's page. onWsMessage sends
 * ride records to rideUpdated and notifications to presentPassengerNotification, and both fall
 * back on checkRides when the pushed data does not settle what is running. They share the known
 * rides: currentRide, the planned ones, the one being rated and endedRides, which keeps a finished
 * ride from returning. A notification and its ride's record can come in either order, so some news
 * waits briefly before it is told.
 */
import type {SocketMessage} from '../../shared/lib/live-socket.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideNotification, RideRecord, RideStatus} from '../../shared/records.ts';
import {isVisible, toast} from '../page/library.ts';
import {isFinished, isLive} from '../page/ride-record.ts';
import {notificationFrom, rideFrom} from './answers.ts';
import {plannedRideEnded} from './booking/planned.ts';
import {onChatMessage} from './ride/chat.ts';
import {learnReason, tellEnding} from './ride/endings.ts';
import {currentRide, endedRides, expectRecord, ratingRide, scheduledRides} from './ride/known-rides.ts';
import {cancelDestinationEdit, ownAddressChangeEcho} from './ride/ride-changes.ts';
import {onDriverPosition, renderRide, repeatCompleted} from './ride/ride-status.ts';
import {checkRides, isOutdated, refreshCurrentRide} from './ride/server-rides.ts';
import {booking, passengerSession, shell} from './state.ts';

/** Routes every message of the live-event socket. */
export function onWsMessage(message: SocketMessage): void {
  if (shell.sessionInvalidated) return;
  // Navigation news of the current ride ends here and reaches neither support nor the switch.
  if (message.type === 'navigation_update' && message.ride_id === currentRide?.id) {
    const scene = page.activeScene;
    if (scene?.navigationChanged) scene.navigationChanged();
    else scene?.refresh?.();
    return;
  }
  shell.support?.onUpdate(message);

  switch (message.type) {
    case 'ride_update':
      rideUpdated(rideFrom(message.ride));
      break;
    case 'driver_position':
      onDriverPosition(message);
      break;
    case 'ride_address_changed':
      if (message.ride_id !== currentRide?.id) break;
      expectRecord();
      // The edit began from a route that has just been replaced, so it ends before the new one is
      // read.
      if (booking.purpose.for === 'ride') cancelDestinationEdit();
      if (!ownAddressChangeEcho(message)) toast('Маршрутът на курса е обновен.');
      void refreshCurrentRide();
      break;
    case 'chat_message':
      onChatMessage(message.message);
      break;
    case 'notification': {
      const notification = notificationFrom(message.notification);
      // The hook is null while no receipt wants reloading, and the call is then skipped.
      if (notification?.type.startsWith('payment_')) shell.receiptRefresh?.();
      if (notification) presentPassengerNotification(notification);
      break;
    }
  }
}

function rideUpdated(ride: RideRecord | null): void {
  if (!ride) {
    void checkRides(); // something has changed, whatever it was
    return;
  }
  const planned = scheduledRides.get(ride.id);
  const known = ride.id === currentRide?.id ? currentRide : planned;
  // An ended ride never counts as unknown: a late 'assigned' record for an id in endedRides
  // matches no branch that would draw it.
  const unknown = !known && isLive(ride) && !endedRides.has(ride.id);

  if (known || (unknown && !currentRide)) {
    // Asked before renderRide or plannedRideEnded acts on the record, while the known one is still
    // the earlier state.
    const outdated = isOutdated(ride, known);
    // A planned ride that ends is taken off the plans and not drawn, so the screen in use stays as
    // it is.
    if (planned && isFinished(ride)) {
      plannedRideEnded(ride.id);
      learnReason(ride);
    } else {
      renderRide(ride);
    }
    if (outdated) void checkRides();
  } else if (ride.id === ratingRide?.id && ride.status === 'completed') {
    repeatCompleted(ride);
  } else if (unknown) {
    void checkRides(); // the ride on the screen is not the one that runs
  } else if (isFinished(ride)) {
    // The ride is neither current nor planned, but its record may still hold the reason for an
    // ending already announced.
    learnReason(ride);
  }
}

// Notifications

/** The ride's own event can come a moment after its notification, and its screen then says the same. */
const SAME_NEWS = 350; // ms

/**
 * The status in which the ride's own screen tells the same news. A type without an entry is not
 * held back.
 */
const PHASES: Record<string, RideStatus> = {ride_assigned: 'assigned', driver_arrived: 'waiting'};

export function presentPassengerNotification({type, title, body, payload}: RideNotification): void {
  const cancelled = type === 'ride_cancelled';
  const failed = cancelled || type === 'payment_failed';
  const announce = () => toast(body ? `${title} — ${body}` : title, failed ? 'error' : 'success');

  const phase = PHASES[type];
  const id = payload?.ride_id;
  const current = id !== undefined && id === currentRide?.id;
  const delayed = phase !== undefined && current && !document.hidden;
  // Cancellations go through tellEnding, which also serves the ride's record, so that the two do
  // not repeat each other. Other news is told now unless it is held for the timer.
  if (cancelled && id) tellEnding(id, [title, body ?? ''], 'error');
  else if (!delayed) announce();
  if (!id || endedRides.has(id)) return;

  const session = passengerSession();
  setTimeout(() => {
    if (!session() || endedRides.has(id)) return;
    // Read afresh, because a record that came during the wait may have replaced the ride or
    // changed its status.
    const ride = currentRide;
    // For 'driver_arrived', a ride still 'assigned' gives false and the rides are checked;
    // 'waiting' gives true. A cancelled ride that is still current also gives false, since its
    // record has not ended it.
    const told = ride?.id === id && (phase ? accountsFor(ride, phase) : !cancelled);
    if (!told) void checkRides(); // the ride's own event was lost, or this page has never heard of the ride
    const shown = told && isVisible('s-active') && !document.hidden;
    // Held news is dropped only when the ride's screen is in sight and accounts for it.
    if (delayed && ride?.id === id && !shown) announce();
  }, SAME_NEWS);
}

/**
 * A later status covers earlier news: 'waiting' accounts for an assignment, but 'assigned' does
 * not account for an arrival.
 */
const accountsFor = ({status}: RideRecord, phase: RideStatus) =>
  status === phase || status === 'in_progress' || (phase === 'assigned' && status === 'waiting');
