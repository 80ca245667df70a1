import type {SocketMessage} from '../../shared/lib/live-socket.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideNotification, RideRecord, RideStatus} from '../../shared/records.ts';
import {plannedRideEnded} from './booking/planned.ts';
import {boot} from './boot.ts';
import {isVisible, toast} from './library.ts';
import {onChatMessage} from './ride/chat.ts';
import {renderRatingSummary} from './ride/finish.ts';
import {refreshCurrentRide} from './ride/reread.ts';
import {cancelDestinationEdit, ownAddressChangeEcho} from './ride/ride-changes.ts';
import {isFinished, isLive} from './ride/ride-record.ts';
import {onDriverPosition, renderRide} from './ride/ride-status.ts';
import {booking, passengerSession, shell} from './state.ts';

/** Routes every message of the live-event socket. */
export function onWsMessage(message: SocketMessage): void {
  if (shell.sessionInvalidated) return;
  if (message.type === 'navigation_update' && message.ride_id === shell.currentRide?.id) {
    const scene = page.activeScene;
    if (scene?.navigationChanged) scene.navigationChanged();
    else scene?.refresh?.();
    return;
  }
  shell.support?.onUpdate(message);

  switch (message.type) {
    case 'ride_update':
      rideUpdated(message.ride);
      break;
    case 'driver_position':
      onDriverPosition(message);
      break;
    case 'ride_address_changed':
      if (message.ride_id !== shell.currentRide?.id) break;
      shell.rideRevision++;
      if (booking.purpose.for === 'ride') cancelDestinationEdit();
      if (!ownAddressChangeEcho(message)) toast('Маршрутът на курса е обновен.');
      void refreshCurrentRide();
      break;
    case 'chat_message':
      onChatMessage(message.message);
      break;
    case 'notification':
      if (message.notification.type.startsWith('payment_')) shell.receiptRefresh?.();
      presentPassengerNotification(message.notification);
      break;
  }
}

function rideUpdated(ride: RideRecord): void {
  const {currentRide, scheduledRides, endedRides} = shell;
  const planned = scheduledRides.has(ride.id);
  const announced = !currentRide && isLive(ride) && !endedRides.has(ride.id);

  if (ride.id === currentRide?.id || planned || announced) {
    shell.rideRevision++; // first of all: whatever is being fetched is older
    if (planned && isFinished(ride)) plannedRideEnded(ride.id);
    else renderRide(ride);
  } else if (ride.id === shell.ratingRide?.id && ride.status === 'completed') {
    shell.ratingRide = ride;
    renderRatingSummary(ride);
    shell.receiptRefresh?.();
  }
}

// Notifications

/** The ride's own event can come a moment after its notification, and its screen then says the same. */
const SAME_NEWS = 350; // ms

const PHASES: Record<string, RideStatus> = {ride_assigned: 'assigned', driver_arrived: 'waiting'};

export function presentPassengerNotification({type, title, body, payload}: RideNotification): void {
  const failed = type === 'ride_cancelled' || type === 'payment_failed';
  const announce = () => toast(body ? `${title} — ${body}` : title, failed ? 'error' : 'success');

  const phase = PHASES[type];
  const id = payload?.ride_id;
  if (!phase || !id || id !== shell.currentRide?.id || document.hidden) {
    announce();
    return;
  }
  const session = passengerSession();
  setTimeout(() => {
    const ride = shell.currentRide;
    if (ride?.id !== id || !session()) return;
    const shown = isVisible('s-active') && !document.hidden;
    if (!shown || !accountsFor(ride, phase)) announce();
  }, SAME_NEWS);
}

const accountsFor = ({status}: RideRecord, phase: RideStatus) =>
  status === phase || status === 'in_progress' || (phase === 'assigned' && status === 'waiting');

/** A tap on a notification of the ride brings the passenger back to this page, which may have slept for long. */
export function bindLiveEvents(): void {
  if (!('serviceWorker' in navigator)) return;
  navigator.serviceWorker.addEventListener('message', ({data}) => {
    if (data?.type !== 'OSTREL_PASSENGER_RECONCILE' || !shell.api.accessToken) return;
    if (shell.currentRide) void refreshCurrentRide();
    else void boot();
  });
}
