import type {ApiClient} from '../lib/api-client.ts';
import {serviceNow} from '../service-clock.ts';
import {steadyNow} from '../steady-clock.ts';
import {
  capabilityOf,
  isCanonical,
  isUUID,
  leaseFrom,
  type NativeRideUpdateCapability,
  type NativeRideUpdateContext,
  type NativeRideUpdatesBridge,
  ownerOf,
  type RideUpdatePointer,
  type Role,
  scopeOf,
} from './lease.ts';
import {createLeaseDesk, leaseRequest, UNCONNECTED} from './lease-desk.ts';
import {createLeaseMemory} from './lease-memory.ts';
import {requestUUID} from './request-uuid.ts';
import {createAlarm} from './timers.ts';

const WAIT = {
  service: 30_000, // ms until the service has confirmed one
  bridge: 30_000, // ms without a bridge, while the shell loads the page anew
  retry: 30_000, // ms after a failure, for whatever begins without a tap
  renewal: 60_000, // ms before its end that a lease is renewed
};

const UNCONFIRMED = 'Връзката за известия не е потвърдена. Опитай отново.';

export type NativeRideUpdateStatus =
  | 'unknown'
  | 'ready'
  | 'pending'
  | 'enabled'
  | 'offline'
  | 'blocked'
  | 'unavailable'
  | 'signed_out'
  | 'unsupported'
  | 'expired'
  | 'failed'
  | 'gps_required';

export interface NativeRideUpdateState {
  status: NativeRideUpdateStatus;
  /** After a failure that says why. */
  message?: string;
  /** The service runs a lease and has said so. */
  active: boolean;
  /** A lease is being asked for. */
  pending: boolean;
  supported: boolean;
}

/** What the service reports; `permission` is for whoever shows the choice. */
export interface NativeRideUpdateEvent {
  request_id?: string;
  lease_id?: string;
  status?: string;
  message?: string;
}

/** What the service reports when it ends a lease by itself. */
const ENDS = new Map<unknown, NativeRideUpdateStatus>([
  ['denied', 'blocked'],
  ['stopped', 'ready'],
  ['expired', 'expired'],
  ['error', 'failed'],
]);

interface Options {
  api: Pick<ApiClient, 'post' | 'request'>;
  appRole: Role;
  origin: string;
  getContext(): NativeRideUpdateContext;
  bridge?: NativeRideUpdatesBridge | null;
  /** The bridge of the moment: shells install it at any time. */
  getBridge?: () => unknown;
  isVisible?: () => boolean;
  onState?: (state: NativeRideUpdateState) => void;
  storage?: Storage | null;
  /** For pauses. */
  now?: () => number;
  /** For the end of a lease, which the service has dated. */
  serviceTime?: () => number;
  uuid?: () => string;
  schedule?: (work: () => void, ms: number) => unknown;
  cancel?: (timer: never) => void;
}

/** A lease that is being asked for, and what for. */
interface Asking {
  key: string;
  base: string;
  installationId: string;
  cancel(): void;
}

export type NativeRideUpdates = ReturnType<typeof create>;

/**
 * Lets the phone's own service tell of the ride while the page sleeps. The service never gets the passenger's login: the
 * server grants a lease for this one ride, the page hands it over, watches it, renews it, and takes it back as soon as the
 * ride, the session, the permission or the bridge no longer fits.
 */
export function create({
  api,
  appRole,
  origin,
  getContext,
  bridge,
  getBridge,
  isVisible = () => true,
  onState = () => {},
  storage = null,
  now = steadyNow,
  serviceTime = serviceNow,
  uuid = requestUUID,
  schedule = (work, ms) => setTimeout(work, ms),
  cancel = timer => clearTimeout(timer),
}: Options) {
  const canonical = isCanonical(origin);
  const timers = {now, schedule, cancel};
  const memory = createLeaseMemory(storage, origin, appRole);
  const desk = createLeaseDesk(api, timers);

  /** The lease that the service was given, by this page or by an earlier load of it. */
  let held = memory.lease();
  /** It is this page's: handed over here, or recognised in the running service. */
  let owned = false;
  let asking: Asking | null = null;
  /** What the passenger has switched off; no tap elsewhere may switch it on again. */
  let declined = memory.declined();
  /** Raised by every request and every end: what belongs to an earlier one changes nothing. */
  let generation = 0;
  let retryAt = 0;
  let last: NativeRideUpdateStatus = 'unknown';
  let published = '';
  const watch = createAlarm(timers, check);
  const bridgeGap = createAlarm(timers, check);

  // The parties

  function bridgeNow(): Partial<NativeRideUpdatesBridge> | null {
    try {
      return (getBridge ? getBridge() : bridge) as NativeRideUpdatesBridge | null;
    } catch {
      return null;
    }
  }

  const capability = () => (canonical ? capabilityOf(bridgeNow(), appRole) : null);

  function tell(order: 'stop' | 'clear', requestId = ''): void {
    try {
      if (order === 'stop') bridgeNow()?.stop?.(requestId);
      else bridgeNow()?.clear?.();
    } catch {
      // a service that does not listen has nothing to stop
    }
  }

  function present() {
    const context = getContext();
    const base = ownerOf(context, origin, appRole);
    return {context, base, key: scopeOf(context, base, appRole), able: capability()};
  }

  /** Only the one to whom a lease was granted can give it back. */
  function revoke(leaseId: unknown, base: string): void {
    if (present().base === base) desk.giveBack(leaseId);
  }

  const lacksGps = (able: NativeRideUpdateCapability, context: NativeRideUpdateContext) =>
    appRole === 'driver' && !(able.driver_gps_active === true && context.gpsActive === true);

  function decline(key: string | null): void {
    declined = key;
    memory.decline(key);
  }

  // What is known of it outside

  const isActive = () => owned && held?.acknowledged === true && held.status !== 'starting';

  function publish(status: NativeRideUpdateStatus, message?: string): void {
    last = status;
    const state: NativeRideUpdateState = {
      status,
      ...(message && {message}),
      active: isActive(),
      pending: asking !== null,
      supported: capability() !== null,
    };
    const text = JSON.stringify(state);
    if (text === published) return;
    published = text;
    onState(state);
  }

  function statusOf({status, acknowledged}: RideUpdatePointer): NativeRideUpdateStatus {
    if (status === 'offline') return 'offline';
    return acknowledged ? 'enabled' : 'pending';
  }

  /** Milliseconds until it ends. */
  const lifeOf = ({expiresAt}: RideUpdatePointer) => expiresAt - serviceTime();

  function arm(): void {
    if (!held) return;
    const {startedAt, acknowledged} = held;
    const end = now() + lifeOf(held);
    watch.set(!owned || acknowledged ? end : Math.min(end, startedAt + WAIT.service + 1));
  }

  /** Ends whatever there is. A service that runs another page's lease is left alone. */
  function retire(status: NativeRideUpdateStatus, message?: string, clear = true): void {
    const old = held;
    const able = capability();
    generation++;
    asking?.cancel();
    asking = null;
    held = null;
    owned = false;
    watch.stop();
    bridgeGap.stop();
    memory.forget(old?.requestId);
    if (old) {
      tell('stop', old.requestId);
      revoke(old.leaseId, old.base);
    }
    if (clear && (!old || !able?.running || able.request_id === old.requestId)) tell('clear');
    publish(status, message);
  }

  // The watch

  /** Brings lease, page and service together again; true while the service runs a lease of this page. */
  function check(ready = false): boolean {
    const {context, base, key, able} = present();
    const leased = held !== null || asking !== null;

    if (held && lifeOf(held) <= 0) return end('expired');
    if (!able) {
      const same = held?.base === base && (context.hydrated !== true || held?.key === key);
      if (held && same && getBridge && !ready && bridgeMayReturn(held)) return false;
      return leased && end('unsupported');
    }
    bridgeGap.stop();

    /** Ends what there is; where there is nothing, it is only said. */
    const endOrSay = (status: NativeRideUpdateStatus) => {
      if (leased || able.running === true) return end(status);
      publish(status);
      return false;
    };
    if (!base) {
      if (leased || able.running === true) return end('signed_out');
      last = 'signed_out';
      return false;
    }
    if (held && held.base !== base) return end('ready');
    if (context.hydrated !== true) {
      arm();
      return false;
    }
    if (!key) return endOrSay('unavailable');
    const fits = (one: Omit<Asking, 'cancel'> | null) =>
      !one || (one.key === key && one.base === base && one.installationId === able.installation_id);
    if (!fits(asking) || !fits(held)) return end('ready');
    if (able.notification_permission === 'denied') return endOrSay('blocked');

    if (held) return owned || adopt(held, able) ? watchOver(held, able) : end('ready');
    if (asking) return false;
    if (able.running === true) return end('ready'); // what runs belongs to no page any more
    if (lacksGps(able, context)) publish('gps_required');
    else publish(last === 'failed' || last === 'expired' ? last : 'ready');
    return false;
  }

  function end(...how: Parameters<typeof retire>): false {
    retire(...how);
    return false;
  }

  /** A shell takes its bridge away while it loads a page, and brings it back. */
  function bridgeMayReturn(lease: RideUpdatePointer): boolean {
    const due = bridgeGap.due ?? now() + Math.min(lifeOf(lease), WAIT.bridge);
    bridgeGap.set(due);
    return now() < due;
  }

  const runs = (able: NativeRideUpdateCapability, {requestId, leaseId}: RideUpdatePointer) =>
    able.running === true && able.request_id === requestId && able.lease_id === leaseId && able.origin === origin;

  /** Takes over what an earlier load of the page has started, if that is what runs. */
  function adopt(lease: RideUpdatePointer, able: NativeRideUpdateCapability): boolean {
    if (!runs(able, lease) || Date.parse(able.expires_at ?? '') !== lease.expiresAt) return false;
    const {status} = able;
    lease.acknowledged = able.acknowledged === true && (status === 'active' || status === 'offline');
    lease.status = status === 'offline' ? 'offline' : lease.acknowledged ? 'active' : 'starting';
    owned = true;
    return true;
  }

  function watchOver(lease: RideUpdatePointer, able: NativeRideUpdateCapability): boolean {
    const {acknowledged, status, startedAt} = lease;
    if (!acknowledged && now() - startedAt > WAIT.service) return end('failed');
    if (appRole === 'driver' && able.driver_gps_active !== true) return end('gps_required');
    if (acknowledged && able.running === true && !runs(able, lease)) return end('ready', undefined, false);
    if (status !== 'starting' && able.running === false) return end('ready');

    arm();
    const shown = statusOf(lease);
    if (shown !== last) publish(shown);
    const due = status === 'active' && lifeOf(lease) < WAIT.renewal && now() >= retryAt;
    if (due && !asking && isVisible() && able.notification_permission === 'granted') void enroll(true);
    return isActive();
  }

  // Asking for a lease

  async function enroll(renews = false): Promise<boolean> {
    if (!renews) check();
    const {context, base, key, able} = present();
    if (asking || !base || !key || !able || !isVisible()) return false;
    const {installation_id: installationId, notification_permission: permission} = able;
    if (permission === 'denied' || lacksGps(able, context)) return false;
    if (renews && (!owned || held?.key !== key || permission !== 'granted')) return false;

    const ticket = ++generation;
    const mine: Asking = {key, base, installationId, cancel: () => {}};
    asking = mine;
    if (!renews) publish('pending');

    /** Whom and what it was asked for is still there, and so is the service. */
    const stands = () => {
      const then = present();
      const same = ticket === generation && then.base === base && then.key === key && isVisible();
      if (!same || then.able?.installation_id !== installationId) return false;
      return then.able.notification_permission !== 'denied' && !lacksGps(then.able, then.context);
    };
    let leaseId: unknown;
    try {
      // a lease that comes too late is given back: nobody would ever use it
      const request = desk.ask(leaseRequest(appRole, installationId, context), late =>
        revoke(Object(late).lease_id, base),
      );
      mine.cancel = request.giveUp;
      const answer = await request.answer;
      leaseId = Object(answer).lease_id;
      if (!stands()) {
        revoke(leaseId, base);
        return false;
      }
      const lease = leaseFrom(answer, {appRole, origin, context, now: serviceTime()});
      const requestId = uuid();
      if (!lease) throw new Error(UNCONFIRMED);
      if (!isUUID(requestId)) throw new Error(UNCONNECTED);

      return handOver(lease, {
        schema: 1,
        origin,
        appRole,
        key,
        base,
        requestId,
        leaseId: lease.lease_id,
        expiresAt: Date.parse(lease.expires_at),
        installationId,
        consented: true,
        status: 'starting',
        startedAt: now(),
        acknowledged: false,
      });
    } catch (failure) {
      revoke(leaseId, base);
      if (ticket === generation) failed(failure, renews);
      return false;
    } finally {
      if (asking === mine) {
        asking = null;
        const settled = last === 'pending' ? 'ready' : last;
        if (ticket === generation) publish(owned && held ? statusOf(held) : settled);
      }
    }
  }

  function handOver(envelope: object, lease: RideUpdatePointer): boolean {
    const previous = owned ? held : null;
    held = lease;
    owned = true;
    memory.keep(lease);
    arm();
    let taken = true;
    try {
      bridgeNow()?.start?.(JSON.stringify({...envelope, request_id: lease.requestId}));
    } catch {
      taken = false;
    }
    if (previous) revoke(previous.leaseId, previous.base);
    if (!taken) {
      retryAt = now() + WAIT.retry;
      retire('failed', UNCONNECTED);
    }
    return held === lease; // the service may have ended it from within the call
  }

  function failed(failure: unknown, renews: boolean): void {
    const {status, message}: {status?: unknown; message?: string} = Object(failure);
    retryAt = now() + WAIT.retry;
    asking = null;
    if (!held) publish(status === 401 || status === 403 ? 'unavailable' : 'failed', message);
    else if (renews) publish(statusOf(held));
    else retire('failed', message);
  }

  // What the service reports

  function event(detail: NativeRideUpdateEvent): void {
    const {request_id, lease_id, status, message} = Object(detail) as NativeRideUpdateEvent;
    const lease = owned ? held : null;
    if (!lease || request_id !== lease.requestId || lease_id !== lease.leaseId) return;
    const {base, key, able} = present();
    if (!able || base !== lease.base || key !== lease.key) return;
    const ends = ENDS.get(status);
    if (!ends && !runs(able, lease)) return;

    if (lifeOf(lease) <= 0) retire('expired');
    else if (ends) retire(ends, message);
    else if (status === 'starting') publish('pending');
    else if (status === 'offline' || (status === 'active' && able.acknowledged === true)) {
      if (status === 'active') lease.acknowledged = true;
      lease.status = status === 'offline' || able.status === 'offline' ? 'offline' : 'active';
      memory.keep(lease);
      arm();
      publish(statusOf(lease));
    }
  }

  return {
    supported: () => capability() !== null,
    check: () => check(),
    /** Begins without a tap wherever the passenger has allowed notifications and not switched these off. */
    autoEnable(): void {
      check();
      const {key, able} = present();
      const free = !held && !asking && now() >= retryAt && isVisible();
      const wanted = key !== null && key !== declined && able?.notification_permission === 'granted';
      if (free && wanted) void enroll();
    },
    /** The bridge is there, be it a new one: what it runs decides. */
    bridgeReady(): void {
      owned = false;
      check(true);
    },
    event,
    enable(): Promise<boolean> {
      decline(null);
      return enroll();
    },
    disable(): void {
      decline(present().key);
      retire('ready');
    },
    invalidate(): void {
      decline(null);
      retire('unavailable');
    },
    snapshot: () => ({
      status: last,
      active: isActive(),
      pending: asking !== null,
      leaseId: owned && held ? held.leaseId : null,
      expiresAt: owned && held ? held.expiresAt : null,
    }),
  };
}
