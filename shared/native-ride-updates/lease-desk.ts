/*
 * Builds the body of a lease request, sends it and returns leases to the server. A request settles
 * once, by the answer, a failure, the deadline or the caller giving up; the shared `over` flag
 * then sends a lease that still arrives to the caller's `late`, which can pass it back.
 */
import type {ApiClient} from '../lib/api-client.ts';
import type {RideUpdateLeaseRequest} from '../records.ts';
import {isIdentifier, type NativeRideUpdateContext, type Role} from './lease.ts';
import type {Timers} from './timers.ts';

const LEASE_PATH = '/api/native-updates/lease';
const PATIENCE = 12_000; // ms for a lease

export const UNCONNECTED = 'Известията не са свързани. Опитай отново.';

export function leaseRequest(
  appRole: Role,
  installationId: string,
  {rideId, deviceId}: NativeRideUpdateContext,
): RideUpdateLeaseRequest {
  return {
    app_role: appRole,
    installation_id: installationId,
    notification_consent: true,
    ...(appRole === 'passenger' ? {ride_id: rideId} : {device_id: deviceId}),
  } as RideUpdateLeaseRequest;
}

/** Where the server gives leases out and takes them back. */
export function createLeaseDesk(api: Pick<ApiClient, 'post' | 'request'>, {schedule, cancel}: Timers) {
  function giveBack(leaseId: unknown): void {
    // Callers may pass whatever id they hold, even undefined after a failed request; nothing is
    // sent then. A failed return is swallowed, as nobody waits for it.
    if (isIdentifier(leaseId)) void api.request('DELETE', LEASE_PATH, {lease_id: leaseId}).catch(() => {});
  }

  /** After `giveUp` the answer is null. One that comes after the page stopped waiting goes to `late`. */
  function ask(body: RideUpdateLeaseRequest, late: (answer: unknown) => void) {
    let giveUp = () => {};
    const answer = new Promise<unknown>((resolve, reject) => {
      let over = false;
      const finish = () => {
        over = true;
        cancel(deadline as never);
      };
      const deadline = schedule(() => {
        over = true;
        reject(new Error(UNCONNECTED));
      }, PATIENCE);
      giveUp = () => {
        finish();
        // Resolves instead of rejecting, so that a withdrawn request does not reach the caller as
        // a failure.
        resolve(null);
      };
      api.post(LEASE_PATH, body).then(
        lease => {
          // With an answer after 13 s, the deadline has rejected at 12 s: `late` gets the lease
          // and the resolve below changes nothing.
          if (over) late(lease);
          else finish();
          resolve(lease);
        },
        failure => {
          finish();
          reject(failure);
        },
      );
    });
    return {answer, giveUp: () => giveUp()};
  }

  return {ask, giveBack};
}
