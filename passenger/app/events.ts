import type {SocketMessage} from '../../shared/lib/live-socket.ts';
import type {RideNotification} from '../../shared/records.ts';

/** Routes every message of the live-event socket. */
export function onWsMessage(_message: SocketMessage): void {}

export function presentPassengerNotification(_notification: RideNotification): void {}

/** Listens to the service worker. */
export function bindLiveEvents(): void {}
