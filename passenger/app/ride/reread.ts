/*
 * Fetches the current ride anew and hands it to the screens if nothing overtook the request. A
 * failure is reported on the ride screen under the same condition.
 */
import {page} from '../../../shared/page-scope.ts';
import type {RideRecord} from '../../../shared/records.ts';
import {go} from '../screen-table.ts';
import {passengerSession, shell} from '../state.ts';
/** Reads the current ride again; null when there is none or the answer was overtaken. */
export async function refreshCurrentRide(): Promise<RideRecord | null> {
  const id = shell.currentRide?.id;
  if (id === undefined) return null;
  const refresh = ++shell.rideRefreshGeneration;
  const {rideRevision: revision, bootGeneration: boot} = shell;
  const session = passengerSession();
  // A later refresh, newer ride news, a restart, another ride or another session each make this
  // answer outdated.
  const current = () =>
    refresh === shell.rideRefreshGeneration &&
    revision === shell.rideRevision &&
    boot === shell.bootGeneration &&
    shell.currentRide?.id === id &&
    session();

  try {
    const ride = await shell.api.get<RideRecord>(`/api/rides/${encodeURIComponent(id)}`);
    if (!ride || !current()) return null;
    // Raised before showing, so that answers requested earlier count as older.
    shell.rideRevision++;
    go.ride(ride);
    return ride;
  } catch {
    if (current()) page.activeStatus?.('connection', 'Не успяхме да обновим пътуването');
    return null;
  }
}
