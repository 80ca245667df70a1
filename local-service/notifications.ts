/*
 * Lets a signed-in passenger enrol a browser for pushes and take out or give back a lease for
 * updates on a ride. Devices come from the caller, while leases are known only inside the register
 * function. Both map to an account id, which decides who may claim or revoke them.
 */
import {createECDH, randomUUID} from 'node:crypto';
import type {FastifyInstance} from 'fastify';
import type {PushKey, RideUpdateLease} from '../shared/records.ts';
import {Fields} from './fields.ts';
import {type Sessions, token} from './identity/sessions.ts';
import {Refusal} from './refusal.ts';
import {isLive, type RideDesk} from './rides/desk.ts';

/**
 * 30 * 60,000 = 1,800,000 ms, or half an hour.
 */
const LEASE_LIFE = 30 * 60_000; // ms

/** The account that gets a browser's pushes, by the browser's push address. Signing out sets it free. */
export type PushDevices = Map<string, string>;

/**
 * Enrolment for ride notifications. Nothing is ever pushed from here: a push needs the browser maker's own
 * service, and this one stays on the machine.
 */
export function registerNotifications(
  server: FastifyInstance,
  sessions: Sessions,
  desk: RideDesk,
  devices: PushDevices,
): void {
  // Only the public half is kept, in the form a browser expects as its application server key. It
  // is new at each start.
  const key = createECDH('prime256v1').generateKeys().toString('base64url');
  const leases = new Map<string, string>();

  server.get('/api/notifications/push/key', async (request): Promise<PushKey> => {
    sessions.require(request);
    return {key};
  });

  server.post('/api/notifications/push/subscribe', async request => {
    const account = sessions.require(request);
    const endpoint = new Fields(new Fields(request.body).raw('subscription')).text('endpoint', 2000);
    if (!endpoint) throw new Refusal(422, 'Абонаментът не е валиден.');
    // An address nobody holds falls back to the caller's own id and passes, as does enrolling the
    // same browser twice.
    if ((devices.get(endpoint) ?? account.id) !== account.id) {
      throw new Refusal(409, 'Това устройство е свързано с друг акаунт.');
    }
    devices.set(endpoint, account.id);
    return {ok: true};
  });

  server.post('/api/native-updates/lease', async (request): Promise<RideUpdateLease> => {
    const account = sessions.require(request);
    const body = new Fields(request.body);
    if (body.text('app_role') !== 'passenger' || body.raw('notification_consent') !== true) {
      throw new Refusal(403, 'Известията не са разрешени.');
    }
    // `desk.find` is given the account together with the ride id. The lease is recorded only once
    // the ride is known to be live.
    const {record} = desk.find(account, body.text('ride_id'));
    if (!isLive(record)) throw new Refusal(403, 'Курсът вече е приключил.');
    const lease_id = `l_${randomUUID()}`;
    leases.set(lease_id, account.id);
    return {
      protocol_version: 1,
      app_role: 'passenger',
      subject_id: account.id,
      lease_id,
      token: token(),
      origin: request.headers.origin ?? `${request.protocol}://${request.host}`,
      poll_path: '/api/native-updates/state',
      revoke_path: '/api/native-updates/revoke',
      expires_at: new Date(Date.now() + LEASE_LIFE).toISOString(),
      poll_after_ms: 3000,
      ride_id: record.id,
    };
  });

  server.delete('/api/native-updates/lease', async request => {
    const account = sessions.require(request);
    const id = new Fields(request.body).text('lease_id');
    // An unknown lease gives undefined, which differs from any id, so it gets the same 404 as
    // somebody else's.
    if (leases.get(id) !== account.id) throw new Refusal(404, 'Връзката за известия не е намерена.');
    leases.delete(id);
    return {ok: true};
  });
}
