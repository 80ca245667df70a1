import {steadyNow} from '../steady-clock.ts';
import type {ApiClient} from './api-client.ts';

const RETRY = 30_000; // ms after an enrolment that failed

/** What a native shell with a ride-update service of its own offers for its permission. */
interface PermissionBridge {
  /** JSON text of a `Capability`. */
  capability(): string;
  requestPermission(): boolean;
}

interface Capability {
  protocol_version?: number;
  app_role?: string;
  supported?: boolean;
  notification_permission?: string;
}

/** The server's public key as the push subscription takes it. */
export function urlBase64ToUint8Array(text: string): Uint8Array<ArrayBuffer> {
  const bytes = atob(text.replaceAll('-', '+').replaceAll('_', '/'));
  return Uint8Array.from(bytes, character => character.charCodeAt(0));
}

const offersPush = () => 'serviceWorker' in navigator && 'PushManager' in window && 'Notification' in window;

/**
 * Enrols this browser for notifications of the session's rides. True once the server knows of it; stays pending
 * while the page has no service worker.
 */
export async function enablePush(api: ApiClient): Promise<boolean> {
  if (!offersPush()) return false;
  const session = api.sessionIdentity;
  const stands = () => session !== null && api.sessionIdentity === session && api.accessToken !== null;

  try {
    const permission =
      Notification.permission === 'granted' ? Notification.permission : await Notification.requestPermission();
    if (permission !== 'granted' || !stands()) return false;

    const worker = await navigator.serviceWorker.ready;
    if (!stands()) return false;
    const subscription = (await worker.pushManager.getSubscription()) ?? (await subscribe(worker));
    if (!subscription || !stands()) return false;

    const answer = await api.post<{ok?: boolean}>('/api/notifications/push/subscribe', {subscription});
    return stands() && answer?.ok === true;
  } catch {
    return false;
  }

  async function subscribe(worker: ServiceWorkerRegistration): Promise<PushSubscription | null> {
    if (!stands()) return null;
    const answer = await api.get<{key?: string}>('/api/notifications/push/key');
    if (!answer?.key || !stands()) return null;
    return worker.pushManager.subscribe({
      userVisibleOnly: true,
      applicationServerKey: urlBase64ToUint8Array(answer.key),
    });
  }
}

interface PermissionOptions {
  api: ApiClient;
  role: string;
  /** The native ride-update client; it enrols itself once the shell has the permission. */
  native?: {autoEnable(): void} | null | undefined;
  authenticated(): boolean;
  /** Selector of the controls whose tap may bring up the browser's question. */
  targets: string;
}

/**
 * Asks for the permission to notify at a moment when the passenger wants a ride: through the native shell where there
 * is one, else on their own tap on a booking control, and at most once per page.
 */
export function rideNotificationPermission({api, role, native, authenticated, targets}: PermissionOptions) {
  let askedShell = false;
  let askedBrowser = false;
  let enrolling = false;
  let enrolled: string | null = null;
  let notBefore = 0;

  function sync(event?: Event): void {
    if (!authenticated() || document.hidden) return;
    const {OstrelNativeRideUpdates: bridge} = globalThis as {OstrelNativeRideUpdates?: PermissionBridge};
    if (bridge) askShell(bridge);
    else if (isSecureContext && offersPush() && Notification.permission !== 'denied') void enrol(event);
  }

  function askShell(bridge: PermissionBridge) {
    try {
      const able: Capability = JSON.parse(bridge.capability());
      if (able.protocol_version !== 1 || able.app_role !== role || able.supported === false) return;
      if (able.notification_permission === 'granted') native?.autoEnable();
      if (able.notification_permission === 'prompt' && !askedShell) askedShell = showsPrompt(bridge);
    } catch {
      // a shell that fails here is one without notifications
    }
  }

  /** Marked before the shell is called, which may send its events from within the call. */
  function showsPrompt(bridge: PermissionBridge): boolean {
    askedShell = true;
    try {
      return bridge.requestPermission() === true;
    } catch {
      return false;
    }
  }

  async function enrol(event: Event | undefined) {
    const session = api.sessionIdentity;
    if (!session || enrolled === session || enrolling || steadyNow() < notBefore) return;
    if (Notification.permission === 'default') {
      if (askedBrowser || !isBookingTap(event)) return;
      askedBrowser = true;
    }

    enrolling = true;
    const done = await enablePush(api);
    enrolling = false;
    if (!done) notBefore = steadyNow() + RETRY;
    else if (api.sessionIdentity === session) enrolled = session;
  }

  function isBookingTap(event: Event | undefined): boolean {
    if (!event?.isTrusted || !(event.target instanceof Element)) return false;
    return event.target.closest(targets) !== null && !event.target.closest(':disabled, [aria-disabled="true"]');
  }

  document.addEventListener('click', sync, {capture: true});
  return sync;
}

/** Takes the enrolment down at sign-out and answers its address, which the server is to forget. */
export async function detachRidePush(): Promise<string | null> {
  try {
    const worker = await navigator.serviceWorker.getRegistration();
    if (!worker) return null;
    const subscription = await worker.pushManager.getSubscription();
    for (const notification of await worker.getNotifications()) notification.close();
    await subscription?.unsubscribe().catch(() => false);
    return subscription?.endpoint ?? null;
  } catch {
    return null;
  }
}

declare global {
  interface PageNames {
    enablePush: typeof enablePush;
    rideNotificationPermission: typeof rideNotificationPermission;
    detachRidePush: typeof detachRidePush;
    urlBase64ToUint8Array: typeof urlBase64ToUint8Array;
  }
}
