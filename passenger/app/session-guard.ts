import {$$} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import {invalidatePassengerQuote} from './booking/shown-quote.ts';
import {stopPassengerGpsWatch} from './device-position.ts';
import {closeModal} from './dialog.ts';
import {stopPassengerLocate} from './home/pickup.ts';
import {forgetEndings} from './ride/endings.ts';
import {forgetRides} from './ride/known-rides.ts';
import {cancelPassengerOtp} from './sign-in/sms-sign-in.ts';
import {booking, shell} from './state.ts';

const WATCHED = ['kx_passenger_user', 'kx_passenger_access', 'kx_passenger_refresh', 'kx_passenger_session_identity'];

/**
 * Another tab that signs out, or signs in as somebody else, ends what this page shows: it forgets everything of the
 * old session at once and loads again under the stored one.
 */
export function bindSessionGuard(reload: () => void = () => location.reload()): void {
  function guard() {
    if (shell.sessionInvalidated || sameSession()) return;
    forgetSession();
    reload();
  }
  window.addEventListener('storage', ({storageArea, key}) => {
    if (storageArea && storageArea !== localStorage) return;
    if (key === null || WATCHED.includes(key)) guard();
  });
  window.addEventListener('pageshow', ({persisted}) => {
    if (persisted) guard(); // a page that Back brings from memory was told of nothing meanwhile
  });
}

/** A refresh in another tab writes its tokens one by one but removes none, so it always finds the same session. */
function sameSession(): boolean {
  const {api, boundPassengerId, boundPassengerSession} = shell;
  return (
    api.sessionIdentity === boundPassengerSession &&
    (api.user?.id ?? null) === boundPassengerId &&
    (boundPassengerId === null || (api.accessToken !== null && api.refreshToken !== null))
  );
}

function forgetSession(): void {
  attempt(() => page.OstrelRideUpdates?.invalidateNative());
  shell.sessionInvalidated = true;
  shell.passengerBootReady = false;
  shell.bootGeneration++;
  shell.optionsGeneration++;
  shell.payGeneration++;

  // Out of sight before anything that could fail on the way.
  document.body.hidden = true;
  document.body.inert = true;

  attempt(() => invalidatePassengerQuote());
  attempt(cancelPassengerOtp);
  attempt(forgetGoogle);
  booking.pay = {method: 'cash', card_id: null};

  attempt(() => shell.ws?.close());
  shell.ws = null;
  attempt(() => shell.support?.invalidate());
  attempt(() => closeModal({instant: true}));
  for (const dialog of $$<HTMLDialogElement>('dialog[open]')) attempt(() => dialog.close());

  forgetRides();
  forgetEndings();
  shell.historyCache = [];
  shell.chatMessages = [];
  shell.cards = [];

  attempt(stopPassengerLocate);
  attempt(stopPassengerGpsWatch);
  shell.pickupGpsFix = null;
  booking.pickupRoadReviews.clear();
  attempt(() => shell.passengerGpsLayer?.destroy());
  attempt(() => shell.passengerMap?.destroy());
  attempt(() => page.activeScene?.destroy());
}

/** Removes what a sign-in or a linking through the browser left on the device. */
export function forgetGoogle(): void {
  shell.googleLink?.clear();
  page.PassengerIdentity?.clearGoogleLogin(globalThis);
}

/** One part that fails to let go must not keep the others. */
function attempt(step: () => void): void {
  try {
    step();
  } catch (failure) {
    reportError(failure);
  }
}
