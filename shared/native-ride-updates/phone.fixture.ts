import {vi} from 'vitest';
import {create, type NativeRideUpdateEvent} from './client.ts';
import type {NativeRideUpdateCapability, NativeRideUpdateContext, Role} from './lease.ts';

export const ORIGIN = 'https://taxi.example';
const MINUTE = 60_000;

/** A phone with the shell's service, a server that grants leases when the test lets it, and a clock. */
export function createPhone(context: Partial<NativeRideUpdateContext> = {}) {
  let clock = Date.parse('2026-06-01T09:00:00.000Z');
  const timers = new Map<number, {at: number; work: () => void}>();
  let made = 0;
  const memory = new Map<string, string>();
  const storage = {
    getItem: (key: string) => memory.get(key) ?? null,
    setItem: (key: string, value: string) => void memory.set(key, value),
    removeItem: (key: string) => void memory.delete(key),
  } as Storage;

  const service: Partial<NativeRideUpdateCapability> & {[more: string]: unknown} = {
    protocol_version: 1,
    app_role: 'passenger',
    installation_id: '0f8fad5b-d9cb-469f-a165-70867728950e',
    notification_permission: 'granted',
    running: false,
  };
  const bridge = {
    capability: () => JSON.stringify(service),
    start: vi.fn((envelope: string) => {
      const {request_id, lease_id, origin, expires_at} = JSON.parse(envelope);
      Object.assign(service, {request_id, lease_id, origin, expires_at, running: true, acknowledged: false});
    }),
    stop: vi.fn((id: string) => {
      if (id === service.request_id) service.running = false;
    }),
    clear: vi.fn(() => Object.assign(service, {running: false})),
  };

  const phone = {
    now: () => clock,
    /** Milliseconds by which the page's own count of time is ahead of the service's clock. */
    ahead: 0,
    memory,
    service,
    /** null while the shell has none. */
    bridge: bridge as typeof bridge | null,
    context: {
      role: 'passenger',
      userId: 'maria',
      sessionIdentity: 'one',
      authenticated: true,
      hydrated: true,
      eligible: true,
      rideId: 'r1',
      ...context,
    } as NativeRideUpdateContext,
    visible: true,
    origin: ORIGIN,
    states: [] as string[],
    revoked: [] as unknown[],
    /** The server's answer to the next request for a lease; a member of its own replaces the usual one. */
    grant: async (): Promise<unknown> => phone.lease(),
    lease: (change: object = {}) => ({
      protocol_version: 1,
      app_role: 'passenger',
      subject_id: phone.context.userId,
      lease_id: `l${++made}`,
      token: 'T'.repeat(43),
      origin: ORIGIN,
      poll_path: '/api/native-updates/state',
      revoke_path: '/api/native-updates/revoke',
      expires_at: new Date(clock - phone.ahead + 30 * MINUTE).toISOString(),
      poll_after_ms: 3000,
      ride_id: phone.context.rideId,
      ...change,
    }),
    asked: vi.fn(),

    /** Loads the page, as the first time or anew. */
    open(appRole: Role = 'passenger') {
      timers.clear();
      return create({
        api: {
          post: async (_: string, body: unknown) => {
            phone.asked(body);
            return phone.grant();
          },
          request: async (_: string, __: string, body: {lease_id: string}) => void phone.revoked.push(body.lease_id),
        } as unknown as Parameters<typeof create>[0]['api'],
        appRole,
        origin: phone.origin,
        getBridge: () => phone.bridge,
        getContext: () => phone.context,
        isVisible: () => phone.visible,
        onState: ({status, message}) => phone.states.push(message ? `${status}: ${message}` : status),
        storage,
        now: phone.now,
        serviceTime: () => clock - phone.ahead,
        schedule(work, ms) {
          timers.set(++made, {at: clock + ms, work});
          return made;
        },
        cancel: (timer: number) => void timers.delete(timer),
      });
    },

    /** Lets time pass, and everything run that it sets off. */
    async pass(ms: number) {
      const until = clock + ms;
      for (;;) {
        await settled();
        const [next] = [...timers].filter(([, {at}]) => at <= until).sort(([, one], [, other]) => one.at - other.at);
        if (!next) break;
        timers.delete(next[0]);
        clock = Math.max(clock, next[1].at);
        next[1].work();
      }
      clock = until;
    },

    /** The page stands still with its timers, and its clock goes on. */
    sleep(ms: number) {
      clock += ms;
      for (const timer of timers.values()) timer.at += ms;
    },

    /** The service reports, as the shell passes it on. */
    report(client: ReturnType<typeof create>, status: string, more: NativeRideUpdateEvent & {origin?: string} = {}) {
      client.event({request_id: service.request_id ?? '', lease_id: service.lease_id ?? '', status, ...more});
    },

    /** The service runs the lease and says so. */
    confirm(client: ReturnType<typeof create>) {
      Object.assign(service, {acknowledged: true, status: 'active'});
      phone.report(client, 'active');
    },
  };
  return phone;
}

export async function settled(): Promise<void> {
  for (let step = 0; step < 20; step++) await null;
}
