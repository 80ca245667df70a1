import type {Paths} from './requests.ts';
import type {ClickEvent, NotificationLook, PushEvent, WorkerScope} from './worker-scope.ts';

const NAME = 'Острел такси';
const FRESH = 120_000; // ms; what a ride did longer ago is no news
const URGENT = [230, 170, 230]; // ms
const PLAIN = [200, 100, 200];

/** Members may be of any type: only `type` and the payload's own rules decide what is used. */
interface PushMessage {
  type?: string;
  title?: string;
  body?: string;
  notification_id?: string;
  payload?: Record<string, unknown> | null;
}

/** Shows what the server pushes, and brings the app to the front when a notification is tapped. */
export function createNotifications(worker: WorkerScope, app: string, paths: Paths) {
  const {registration, clients} = worker;
  const home = app === 'driver' ? '/driver' : '';
  let lastRidePhase: Promise<unknown> = Promise.resolve();

  function receive(event: PushEvent): void {
    const message = read(event.data?.text() ?? '');
    if (message.type !== 'ride_phase') {
      event.waitUntil(showMessage(message));
      return;
    }
    // One after the other: each looks at what the one before it has left on the screen.
    lastRidePhase = lastRidePhase.catch(() => undefined).then(() => showRidePhase(message));
    event.waitUntil(lastRidePhase);
  }

  async function showRidePhase({title, body, payload}: PushMessage): Promise<void> {
    const {role, ride_id, revision, created_at, phase, alert} = payload ?? {};
    const created = Date.parse(String(created_at));
    if (role !== app || !ride_id || !Number.isSafeInteger(revision) || !(Date.now() - created <= FRESH)) return;

    const tag = `ride-phase:${app}:${ride_id}`;
    const shown = (await registration.getNotifications?.({tag})) ?? [];
    if (shown.some(({data}) => Number(data?.revision) >= Number(revision))) return;

    const alerts = alert === true || phase === 'waiting' || phase === 'cancelled';
    await registration.showNotification(title || NAME, {
      ...(body !== undefined && {body}),
      icon: `${home}/icons/${app}-192.png`,
      tag,
      lang: 'bg',
      timestamp: created,
      renotify: alerts,
      ...(alerts ? {vibrate: URGENT} : {silent: true}), // a browser refuses a silent one that vibrates
      data: {notification_type: 'ride_phase', revision},
    });
  }

  async function showMessage({type, title, body, payload, notification_id}: PushMessage): Promise<void> {
    const {offer_id, expires_at, dispatch_message_id, ride_id} = payload ?? {};
    const isOffer = type === 'driver_offer';
    if (isOffer && !(app === 'driver' && offer_id && Date.parse(String(expires_at)) > Date.now())) return;

    const isBroadcast = app === 'driver' && type === 'campaign';
    const isUrgent = isBroadcast || (app === 'driver' && (type === 'ride_cancelled' || type === 'dispatcher_message'));
    const about = isBroadcast ? notification_id : isUrgent && (dispatch_message_id || ride_id);
    let tag = type || 'ostrel';
    if (isOffer) tag = `driver-offer:${offer_id}`;
    else if (about) tag = `${type}:${about}`;
    else if (isBroadcast) tag = ''; // each stands alone

    const look: NotificationLook = {
      body: body || '',
      icon: `${home}/icon.svg`,
      badge: `${home}/icon.svg`,
      renotify: isUrgent && tag !== '',
      vibrate: isUrgent ? URGENT : PLAIN,
      data: isOffer ? {notification_type: type, expires_at} : (payload ?? {}),
    };
    if (tag) look.tag = tag;
    await registration.showNotification(title || NAME, look);
  }

  function open(event: ClickEvent): void {
    event.notification.close();
    event.waitUntil(bringForward(event.notification.data?.notification_type));
  }

  async function bringForward(about: unknown): Promise<void> {
    const {origin} = new URL(registration.scope);
    for (const page of await clients.matchAll({type: 'window', includeUncontrolled: true})) {
      const address = new URL(page.url);
      if (address.origin !== origin || !paths.isShell(address.pathname)) continue;
      if (about === 'ride_phase' || (app === 'driver' && about === 'driver_offer')) {
        page.postMessage({type: `OSTREL_${app.toUpperCase()}_RECONCILE`});
      }
      await page.focus();
      return;
    }
    await clients.openWindow(registration.scope);
  }

  return {receive, open};
}

/** Whatever is no message is shown as the text that it is. */
function read(text: string): PushMessage {
  try {
    const message: unknown = JSON.parse(text);
    if (message && typeof message === 'object' && !Array.isArray(message)) return message;
  } catch {
    // plain text
  }
  return {title: NAME, body: text};
}
