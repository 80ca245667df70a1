import type {Id, RideUpdateLease, RideUpdateLeaseRequest} from '../records.ts';

/* What crosses between the page, the server and the phone's service, and when it may be trusted. */

export type Role = RideUpdateLeaseRequest['app_role'];

/** What the page knows at this moment; its ids come from outside and are checked here. */
export interface NativeRideUpdateContext {
  role: string | null;
  userId: Id | null;
  sessionIdentity: string | null;
  /** The login session is current. */
  authenticated: boolean;
  /** The page knows its ride; before that a missing one means nothing. */
  hydrated: boolean;
  /** There is something to be told about. */
  eligible: boolean;
  demo?: boolean;
  rideId?: Id | null;
  driverId?: Id | null;
  vehicleId?: Id | null;
  deviceId?: Id | null;
  shiftId?: Id | null;
  bindingKey?: string | null;
  gpsActive?: boolean;
}

/** What the phone's service says of itself. */
export interface NativeRideUpdateCapability {
  installation_id: string;
  notification_permission: 'granted' | 'prompt' | 'denied';
  running?: boolean;
  /** Of the lease that it runs. */
  request_id?: string;
  lease_id?: string;
  origin?: string;
  expires_at?: string;
  acknowledged?: boolean;
  status?: string;
  driver_gps_active?: boolean;
}

/** The phone's own service for news of the ride, which goes on while the page sleeps. */
export interface NativeRideUpdatesBridge {
  /** JSON text. */
  capability(): string;
  start(envelope: string): void;
  stop(requestId: string): void;
  clear(): void;
  /** Both answer true when the phone showed something. */
  requestPermission?(): unknown;
  openSettings?(): unknown;
}

/** The lease that the page has handed to the service, as another load of the page finds it again. */
export interface RideUpdatePointer {
  schema: 1;
  origin: string;
  appRole: Role;
  /** Whom and what it was made for. */
  key: string;
  /** Whom it was made for. */
  base: string;
  requestId: string;
  leaseId: Id;
  /** ms since the epoch, by the service's clock */
  expiresAt: number;
  installationId: string;
  consented: true;
  status: 'starting' | 'active' | 'offline';
  startedAt: number;
  /** The service has confirmed that it runs the lease. */
  acknowledged: boolean;
}

const IDENTIFIER = /^[\w-]{1,120}$/;
const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
const TOKEN = /^[\w-]{43}$/;
const matches = (pattern: RegExp) => (value: unknown) => typeof value === 'string' && pattern.test(value);

export const isIdentifier = matches(IDENTIFIER);
export const isUUID = matches(UUID);
const isToken = matches(TOKEN);

const LIFE = {least: 1000, most: 8 * 3_600_000 + 60_000}; // ms from now
const POLL: Record<Role, number> = {passenger: 3000, driver: 5000}; // ms

/** Only scheme, host and port, and encrypted. */
export function isCanonical(origin: string): boolean {
  try {
    return origin.startsWith('https://') && new URL(origin).origin === origin;
  } catch {
    return false;
  }
}

/** Who is signed in, as one text; null when that is nobody of this role. */
export function ownerOf(context: NativeRideUpdateContext, origin: string, appRole: Role): string | null {
  const {authenticated, role, userId, sessionIdentity} = context;
  const signedIn = authenticated === true && role === appRole && isIdentifier(userId) && sessionIdentity;
  return signedIn ? JSON.stringify([origin, role, userId, sessionIdentity]) : null;
}

/** What there is to be told about, and to whom; null when there is nothing. */
export function scopeOf(context: NativeRideUpdateContext, owner: string | null, appRole: Role): string | null {
  const {hydrated, eligible, demo, rideId, driverId, vehicleId, deviceId, shiftId, bindingKey} = context;
  if (!owner || hydrated !== true || eligible !== true || demo) return null;
  const ids = appRole === 'passenger' ? [rideId] : [driverId, vehicleId, deviceId, shiftId];
  if (!ids.every(isIdentifier)) return null;
  return JSON.stringify([owner, ...ids, ...(appRole === 'driver' ? [bindingKey ?? null] : [])]);
}

/** null for a bridge that is missing, of another role or version, or out of order. */
export function capabilityOf(bridge: unknown, appRole: Role): NativeRideUpdateCapability | null {
  const offered = Object(bridge);
  if (['capability', 'start', 'stop', 'clear'].some(name => typeof offered[name] !== 'function')) return null;
  try {
    const able = Object(JSON.parse(offered.capability()));
    const fits =
      able.protocol_version === 1 &&
      able.supported !== false &&
      able.app_role === appRole &&
      isUUID(able.installation_id) &&
      ['granted', 'prompt', 'denied'].includes(able.notification_permission);
    return fits ? able : null;
  } catch {
    return null;
  }
}

const LEASE = [
  'protocol_version',
  'app_role',
  'subject_id',
  'lease_id',
  'token',
  'origin',
  'poll_path',
  'revoke_path',
  'expires_at',
  'poll_after_ms',
  'ride_id',
] as const;

/**
 * The lease as the service gets it, or null when any of it is not as agreed. Nothing else of the answer is taken over, so
 * that no credential of the page can ever cross the bridge.
 */
export function leaseFrom(
  answer: unknown,
  {appRole, origin, context, now}: {appRole: Role; origin: string; context: NativeRideUpdateContext; now: number},
): RideUpdateLease | null {
  const lease = only(LEASE, answer as RideUpdateLease);
  const life = typeof lease.expires_at === 'string' ? Date.parse(lease.expires_at) - now : Number.NaN;
  const agreed =
    lease.protocol_version === 1 &&
    lease.app_role === appRole &&
    lease.subject_id === context.userId &&
    isIdentifier(lease.lease_id) &&
    isToken(lease.token) &&
    lease.origin === origin &&
    lease.poll_path === '/api/native-updates/state' &&
    lease.revoke_path === '/api/native-updates/revoke' &&
    life > LIFE.least &&
    life <= LIFE.most &&
    lease.poll_after_ms === POLL[appRole] &&
    lease.ride_id === (appRole === 'passenger' ? context.rideId : null);
  return agreed ? lease : null;
}

const POINTER = [
  'schema',
  'origin',
  'appRole',
  'key',
  'base',
  'requestId',
  'leaseId',
  'expiresAt',
  'installationId',
  'consented',
  'status',
  'startedAt',
  'acknowledged',
] as const;

/** A stored pointer of this page and role; null for anything else. */
export function pointerFrom(text: string | null, origin: string, appRole: Role): RideUpdatePointer | null {
  let pointer: RideUpdatePointer;
  try {
    pointer = only(POINTER, JSON.parse(text ?? 'null') as RideUpdatePointer);
  } catch {
    return null;
  }
  const sound =
    pointer.schema === 1 &&
    pointer.origin === origin &&
    pointer.appRole === appRole &&
    isUUID(pointer.requestId) &&
    isIdentifier(pointer.leaseId) &&
    Number.isFinite(pointer.expiresAt) &&
    Number.isFinite(pointer.startedAt) &&
    typeof pointer.acknowledged === 'boolean' &&
    typeof pointer.key === 'string' &&
    typeof pointer.base === 'string' &&
    pointer.consented === true;
  return sound ? pointer : null;
}

function only<Whole extends object>(names: readonly (keyof Whole)[], whole: Whole): Whole {
  const members = Object(whole);
  return Object.fromEntries(names.map(name => [name, members[name]])) as Whole;
}
