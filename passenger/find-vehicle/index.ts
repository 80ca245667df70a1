/*
 * Connects the page to the finder: it keeps the latest ride and the way to ask the server, and
 * lends both to one dialog made at load. The dialog gets callbacks instead of values, so a later
 * setRide reaches a finder that is already open. Nothing opens before setRide has run once, nor on
 * a page without the dialog element.
 */
import {page, publish} from '../../shared/page-scope.ts';
import type {DriverPosition, RideRecord} from '../../shared/records.ts';
import type {RideRequest} from '../page/neighbours.ts';
import {createVisualLifecycle} from './car-view.ts';
import {compassHeading, vector} from './direction.ts';
import {createFinder, type FinderContext, isEligible} from './finder.ts';
import {createFinderDialog} from './finder-dialog.ts';

let ride: RideRecord | null = null;
let request: RideRequest | null = null;
let finder: ReturnType<typeof createFinderDialog> | null = null;

function context(): FinderContext {
  const {user, sessionIdentity} = page.api ?? {};
  // A change of either part gives another scope, which closes an open finder; if either is
  // missing, nobody counts as signed in.
  return {ride, session: user?.id && sessionIdentity ? JSON.stringify([user.id, sessionIdentity]) : null};
}

/** Leads the passenger to the taxi that waits for them. */
const OstrelFindVehicle = {
  /** Takes every live record, with the way to ask the server about it. */
  setRide(next: RideRecord, send: RideRequest): void {
    ride = next;
    request = send;
    // Must follow the assignment, since the check reads the ride back through context().
    finder?.controller.check();
    const opener = document.getElementById('active-find-vehicle');
    if (opener) opener.hidden = !OstrelFindVehicle.canOpen();
  },
  canOpen: (): boolean => finder !== null && request !== null && isEligible(context()),
  open(): void {
    if (OstrelFindVehicle.canOpen()) finder?.start();
  },
  position: (message: DriverPosition): void => finder?.controller.position(message),
  close: (): void => finder?.controller.close(),
  create: createFinder,
  vector,
  compassHeading,
  createVisualLifecycle,
};

declare global {
  interface PageNames {
    OstrelFindVehicle: typeof OstrelFindVehicle;
  }
}

publish({OstrelFindVehicle});
bindFinder();

function bindFinder(): void {
  const dialog = document.getElementById('find-vehicle-dialog');
  if (!(dialog instanceof HTMLDialogElement)) return;
  finder = createFinderDialog({
    dialog,
    context,
    request: async path => request?.(path),
  });
  document.getElementById('active-find-vehicle')?.addEventListener('click', OstrelFindVehicle.open);
  // Closes at once instead of at the next repaint, and so ends the position watch too.
  document.addEventListener('visibilitychange', () => document.hidden && OstrelFindVehicle.close());
  addEventListener('pagehide', OstrelFindVehicle.close);
}
