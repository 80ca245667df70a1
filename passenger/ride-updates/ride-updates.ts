import {whenFetched, whenIdle} from '../../shared/late-script.ts';
import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {NativeRideUpdateEvent, NativeRideUpdates} from '../../shared/native-ride-updates/client.ts';
import type {NativeRideUpdateContext} from '../../shared/native-ride-updates/lease.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import {isLive} from '../page/ride-record.ts';
import type {UpdatesDialog} from '../ride-updates-dialog/updates-dialog.ts';

/** Controls whose tap may bring up the browser's question: whoever presses them wants a ride. */
const BOOKING = '#btn-where, #btn-order';

export interface Eta {
  seconds: number;
  /** When it was made, in ms since the epoch. */
  timestamp: number;
  approximate: boolean;
}

/** What the dialog reads, at every moment anew. */
export interface RideNews {
  api: ApiClient | null;
  /** The identity of the passenger's login session; null when it is not current. */
  session(): string | null;
  ride: RideRecord | null;
  eta: Eta | null;
  native: NativeRideUpdates | null;
}

interface Configuration {
  api: ApiClient;
  session(): string | null;
  getNativeContext?(): NativeRideUpdateContext;
}

/**
 * Keeps the passenger told of the ride while the page is not in front: by the phone's own service where the shell has one,
 * else by the browser's notifications. The dialog in which they choose comes with a script of its own.
 */
export function createRideUpdates(dialog: HTMLDialogElement) {
  const news: RideNews = {api: null, session: () => null, ride: null, eta: null, native: null};
  let assignment = '';
  let estimated = '';
  let askPermission: (() => void) | null = null;
  let view: UpdatesDialog | null = null;

  const load = whenFetched('/ride-updates-dialog.js', () => {
    view ??= page.createUpdatesDialog?.(dialog, news) ?? null;
    return view;
  });

  function configure({api, session, getNativeContext}: Configuration): void {
    Object.assign(news, {api, session});
    if (page.NativeRideUpdatesClient && getNativeContext) {
      news.native?.invalidate();
      news.native = page.NativeRideUpdatesClient.create({
        api,
        appRole: 'passenger',
        getBridge: () => page.OstrelNativeRideUpdates,
        origin: location.origin,
        getContext: getNativeContext,
        isVisible: () => !document.hidden,
        storage: deviceStorage(),
        onState: ({status}) => view?.nativeChanged(status),
      });
    }
    askPermission ??=
      page.rideNotificationPermission?.({
        api,
        role: 'passenger',
        authenticated: () => Boolean(session()),
        native: {autoEnable: () => news.native?.autoEnable()},
        targets: BOOKING,
      }) ?? null;
    syncNative();
  }

  function syncNative(): void {
    news.native?.check();
    askPermission?.();
  }

  function setRide(ride: RideRecord | null): void {
    if (!ride?.id || !isLive(ride)) {
      reset();
      return;
    }
    const {id, driver, times, status, address_version, pickup, dropoff} = ride;
    const assigned = JSON.stringify([id, driver?.id, times?.assigned_at]);
    const places = [pickup?.lat, pickup?.lng, dropoff?.lat, dropoff?.lng];
    const scope = JSON.stringify([assigned, status, address_version, ...places]);
    const arrived = status === 'waiting' && news.ride?.status === 'assigned';
    if (assigned !== assignment || arrived) view?.close({instant: true}); // the boarding window comes first
    if (scope !== estimated) news.eta = null;
    assignment = assigned;
    estimated = scope;
    news.ride = ride;

    offer(status !== 'searching');
    syncNative();
    view?.rideChanged();
  }

  function reset(): void {
    news.ride = null;
    news.eta = null;
    assignment = '';
    estimated = '';
    offer(false);
    view?.close({instant: true});
  }

  function offer(offered: boolean): void {
    const button = document.getElementById('active-ride-updates-details');
    if (!button || button.hidden === !offered) return;
    button.hidden = !offered;
    if (offered) whenIdle(() => void load().catch(() => {})); // else the tap fetches it
  }

  async function open(trigger: HTMLElement, settings = false): Promise<void> {
    try {
      const updates = await load();
      if (!trigger.closest('dialog:not([open])')) updates.open(trigger, settings); // else the passenger went on
    } catch (failure) {
      page.toast?.((failure as Error).message, 'error');
    }
  }

  for (const [id, settings] of [['active-ride-updates-details'], ['mi-notifications', true]] as const) {
    const button = document.getElementById(id);
    button?.addEventListener('click', () => void open(button, settings));
  }

  addEventListener('ostrel:native-ride-updates', event => {
    const detail: NativeRideUpdateEvent = Object((event as CustomEvent).detail);
    news.native?.event(detail);
    if (detail.status === 'permission') syncNative();
    view?.phoneAnswered();
  });
  addEventListener('ostrel:native-ride-updates-ready', () => {
    news.native?.bridgeReady();
    syncNative();
  });
  addEventListener('ostrel-native-resume', () => {
    syncNative();
    view?.prepareAgain();
  });
  addEventListener('storage', () => void news.native?.check());
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && view?.returned() !== true) syncNative();
  });

  return {
    configure,
    setRide,
    reset,
    /** The ride map's estimate of the arrival, and the moment (ms) of the fix that it was made from. */
    setEta(seconds: number | null, timestamp: number | null, approximate: boolean): void {
      const known = Number.isFinite(seconds) && Number(seconds) >= 0 && Number.isFinite(timestamp);
      news.eta = known ? {seconds: Number(seconds), timestamp: Number(timestamp), approximate} : null;
      view?.rideChanged();
    },
    syncNative,
    invalidateNative: () => news.native?.invalidate(),
  };
}

function deviceStorage(): Storage | null {
  try {
    return localStorage;
  } catch {
    return null;
  }
}
