import {inTime} from '../../../shared/in-time.ts';
import {page} from '../../../shared/page-scope.ts';
import {element} from '../../page/library.ts';
import {request} from '../ask.ts';
import {paintPassengerGps, stopPassengerGpsWatch} from '../device-position.ts';
import {shell} from '../state.ts';

/** Milliseconds: after five seconds nobody is signed in here any more, whatever the network does. */
const WAIT = {push: 2000, server: 3000};

/** Takes down this browser's enrolment for notifications; with it the next passenger here could not enrol. */
export async function giveUpPush(): Promise<string | null> {
  return (await inTime(Promise.resolve(page.detachRidePush?.()), WAIT.push).catch(() => null)) ?? null;
}

/**
 * Ends the session here and on the server, and opens the page anew on its sign-in. Whatever the network does, the
 * passenger is signed out of this device.
 */
export async function signOut(reload: () => void = () => location.reload()): Promise<void> {
  const button = element('mi-logout');
  if (button.getAttribute('aria-busy') === 'true') return;
  button.setAttribute('aria-busy', 'true');

  const {api} = shell;
  shell.passengerGpsEnabled = false;
  stopPassengerGpsWatch();
  shell.pickupGpsFix = null;
  paintPassengerGps();

  const session = api.sessionIdentity;
  const same = () => api.sessionIdentity === session; // else another tab was quicker, and the session guard acts
  const endpoint = await giveUpPush();
  if (!same()) return;

  page.OstrelRideUpdates?.invalidateNative();
  const body = {
    /** Read for every attempt: when the access token has run out, the pair is renewed on the way. */
    get refresh_token() {
      return api.refreshToken;
    },
    push_endpoint: endpoint,
  };
  await request('POST', '/api/auth/logout', {body, limit: WAIT.server}).catch(() => null);
  if (!same()) return;

  shell.googleLink?.clear();
  page.PassengerIdentity?.clearGoogleLogin(globalThis);
  api.clearSession();
  reload();
}
