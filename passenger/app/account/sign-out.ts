import {page} from '../../../shared/page-scope.ts';
import {paintPassengerGps, stopPassengerGpsWatch} from '../device-position.ts';
import {shell} from '../state.ts';

/**
 * Ends the session here and on the server, and opens the page anew on its sign-in. Whatever the network does, the
 * passenger is signed out of this device.
 */
export async function signOut(reload: () => void = () => location.reload()): Promise<void> {
  const {api} = shell;
  shell.passengerGpsEnabled = false;
  stopPassengerGpsWatch();
  shell.pickupGpsFix = null;
  paintPassengerGps();

  const session = api.sessionIdentity;
  const same = () => api.sessionIdentity === session; // else another tab was quicker, and the session guard acts
  const endpoint = (await page.detachRidePush?.()) ?? null;
  if (!same()) return;

  page.OstrelRideUpdates?.invalidateNative();
  await api.post('/api/auth/logout', {refresh_token: api.refreshToken, push_endpoint: endpoint}).catch(() => null);
  if (!same()) return;

  shell.googleLink?.clear();
  page.PassengerIdentity?.clearGoogleLogin(globalThis);
  api.clearSession();
  reload();
}
