/*
 * Connects the session held in `shell` to the device. Ride updates receive functions instead of
 * values, so they read the session at the moment they ask. Logout is wrapped: the device is let go
 * first, then the handler found at binding runs, which is why that handler must be set beforehand.
 * Pause and resume flip one shared flag and bring the position watch into line with it.
 */
import {page} from '../../shared/page-scope.ts';
import {isLive} from '../page/ride-record.ts';
import {giveUpPush} from './account/sign-out.ts';
import {paintPassengerGps, stopPassengerGpsWatch, syncPassengerGpsWatch} from './device-position.ts';
import {pausePassengerLocate, resumeHomePickup, stopPassengerLocate} from './home/pickup.ts';
import {whenPublished} from './rest-of-page.ts';
import {currentRide} from './ride/known-rides.ts';
import {checkRides} from './ride/server-rides.ts';
import {forgetGoogle} from './session-guard.ts';
import {passengerSessionCurrent, shell} from './state.ts';

/** What the session means to the device: ride updates, sign-out, and the native shell's pause and resume. */
export function bindSession(): void {
  const {api} = shell;

  whenPublished('OstrelRideUpdates', updates =>
    updates.configure({
      api,
      session: () => (passengerSessionCurrent() ? api.sessionIdentity : null),
      getNativeContext: () => ({
        role: api.user?.role ?? null,
        userId: api.user?.id ?? null,
        sessionIdentity: api.sessionIdentity,
        authenticated: passengerSessionCurrent() && api.user?.role === 'passenger',
        hydrated: shell.passengerBootReady || currentRide !== null,
        eligible: !shell.sessionInvalidated && isLive(currentRide),
        rideId: currentRide?.id ?? null,
      }),
    }),
  );

  // Taken before the wrapper replaces it; read later, it would be the wrapper, calling itself
  // without end.
  const passengerDefaultLogout = api.onLogout;
  api.onLogout = async () => {
    // All up to the wait below runs in one go, so a slow answer about push cannot delay it.
    forgetGoogle();
    shell.passengerGpsEnabled = false;
    stopPassengerLocate();
    stopPassengerGpsWatch();
    shell.pickupGpsFix = null;
    paintPassengerGps();
    page.OstrelRideUpdates?.invalidateNative();
    await giveUpPush(); // a page that goes would break it off
    passengerDefaultLogout();
  };

  window.addEventListener('ostrel-native-pause', () => {
    // The flag changes before the sync, because the same call ends the watch here and starts it on
    // resume.
    shell.passengerGpsPaused = true;
    shell.pickupGpsFix = null;
    pausePassengerLocate();
    syncPassengerGpsWatch();
    paintPassengerGps();
  });
  window.addEventListener('ostrel-native-resume', () => {
    shell.passengerGpsPaused = false;
    syncPassengerGpsWatch();
    paintPassengerGps();
    resumeHomePickup();
    page.OstrelRideUpdates?.syncNative();
    if (passengerSessionCurrent()) void checkRides();
  });
}
