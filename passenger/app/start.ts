/*
 * Brings up the passenger page by running a fixed list of steps, each shielded so that its failure
 * is reported and the next one still runs. The steps share `shell`, whose client is set before any
 * of them. A stored access token decides the path: with it the start goes on to `boot`, without it
 * to the sign-in screen, whose success handler saves the session and then boots as well. `isBusy`
 * reads the same shared state to tell a release watcher when a reload would disturb.
 */
import {esc} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import {rememberUnderWay} from '../head/under-way.ts';
import {isVisible, show, toast} from '../page/library.ts';
import {motion} from '../page/neighbours.ts';
import {bindAccount} from './account/account.ts';
import {bindPassengerMenu} from './account/menu.ts';
import {bindOrder} from './booking/order.ts';
import {bindQuote} from './booking/quote.ts';
import {bindRoadAccess} from './booking/road-access.ts';
import {bindSearch} from './booking/search.ts';
import {bindSearchViewport} from './booking/search-viewport.ts';
import {bindStops} from './booking/stops.ts';
import {bindWakeUps, boot} from './boot.ts';
import {bindControls, bindRecentRows} from './controls.ts';
import {bindPosition} from './device-position.ts';
import {closeModal, modal} from './dialog.ts';
import {bindDockHeights} from './home/dock-heights.ts';
import {bindHome} from './home/home.ts';
import {readListsAhead} from './home/home-places.ts';
import {bindPickup} from './home/pickup.ts';
import {bindMapControls, bindMapHost} from './map-host.ts';
import {bindPin} from './pin/pin.ts';
import {fetchRestAfterStart, whenPublished} from './rest-of-page.ts';
import {bindFinish} from './ride/finish.ts';
import {currentRide} from './ride/known-rides.ts';
import {bindRideExtras} from './ride/ride-extras.ts';
import {bindScreens} from './screens.ts';
import {bindSession} from './session.ts';
import {bindSessionGuard} from './session-guard.ts';
import {bindSmsSignIn, cancelPassengerOtp, passengerOtpBusy} from './sign-in/sms-sign-in.ts';
import {adoptPassengerSession, booking, shell} from './state.ts';
import {openWays} from './ways.ts';

/**
 * Starts the passenger shell, once, after all other scripts of the page. The order matters: what a step listens to
 * or reads was made by the steps above it.
 */
export function start(): void {
  if (!page.createApi) return; // without the client library the launch overlay stays and offers to load again

  // Has to come before the steps, because reading `shell.api` throws until it is set.
  shell.api = page.createApi('passenger');
  // Read once, so that the sign-in flow is mounted exactly one time: among the steps when signed
  // out, in a later task when signed in.
  const signedIn = Boolean(shell.api.accessToken);

  const steps = [
    startAppearance,
    openWays,
    bindPosition,
    bindMapHost,
    bindScreens,
    createHelpers,
    adoptPassengerSession,
    bindSessionGuard,
    bindSmsSignIn,
    ...(signedIn ? [] : [mountIdentity]),
    bindHome,
    bindPickup,
    bindSearch,
    bindStops,
    bindSearchViewport,
    bindPin,
    bindRoadAccess,
    bindSession,
    bindQuote,
    bindOrder,
    bindControls,
    bindFinish,
    bindRideExtras,
    bindAccount,
    bindWakeUps,
    bindPassengerMenu,
    open,
    bindMapControls,
    startHomeSheet,
    bindDockHeights,
    bindRecentRows,
    registerWorker,
  ];
  // The steps run in one go, without a wait between them; what a step starts asynchronously may
  // finish after later steps.
  for (const step of steps) take(step);

  // What home does without has tasks of its own, or the start would keep the page busy for too long at once.
  for (const step of [...(signedIn ? [mountIdentity] : []), watchReleases]) setTimeout(() => take(step));
}

function take(step: () => void): void {
  try {
    // Only what a step throws synchronously lands here. Steps that start promises must catch their
    // rejections themselves, as `open` does for `boot`.
    step();
  } catch (failure) {
    reportError(failure); // one broken screen does not keep the passenger from the others
  }
}

function open() {
  if (shell.api.accessToken) void boot().catch(reportError);
  else {
    rememberUnderWay(false); // whoever signs in next has another ride, or none
    // The screen is shown before the rest of the page is fetched.
    show('s-login');
    fetchRestAfterStart();
  }
}

const THEME_NAMES = {auto: 'Автоматична', light: 'Светла', dark: 'Тъмна'};

/**
 * Hands the appearance controller its storage and three callbacks, and keeps null in the shell
 * when the page has no such controller.
 */
function startAppearance() {
  const root = document.documentElement;
  let first = true;
  shell.appearance =
    page.OstrelAppearance?.create({
      storage: deviceStorage(),
      apply(theme) {
        const set = () => page.setTheme?.(theme, {persist: false});
        // The first theme is set directly, without asking for a transition. Later, `themeChange`
        // gets the setter, and any answer but true, also a missing motion script, means that it is
        // called here.
        if (first || motion()?.themeChange?.(set) !== true) set();
        first = false;
      },
      applyBackdrop(value) {
        root.dataset['backdropEffects'] = value;
      },
      onChange({preference}) {
        root.dataset['appearance'] = preference;
        const line = document.getElementById('passenger-theme-value');
        if (line) line.textContent = THEME_NAMES[preference];
      },
    }) ?? null;
}

function deviceStorage(): Storage | null {
  try {
    // Merely reading `localStorage` can throw when the browser blocks storage, hence the try
    // around a plain return.
    return localStorage;
  } catch {
    return null;
  }
}

function createHelpers() {
  const {api} = shell;
  // The helper may be published later than this step runs, so its place in the shell stays null
  // until then and readers must allow for that.
  whenPublished('TariffDetails', ({create}) => {
    shell.tariffDetails = create({api});
  });
  whenPublished('PassengerSupport', ({create}) => {
    // The user is looked up at each call, since somebody else may have signed in after the helper
    // was created.
    shell.support = create({api, modal, closeModal, esc, getUserId: () => api.user?.id ?? null});
  });
}

function mountIdentity() {
  const {api} = shell;
  const login = document.getElementById('s-login');
  const profile = document.getElementById('s-profile');
  const identity = page.PassengerIdentity;
  // Without the script or either screen nothing is mounted, and `shell.identity` stays null;
  // `isBusy` then treats the flow as standing at its phone step.
  if (!identity || !login || !profile) return;

  shell.identity = identity.mount({
    root: login,
    api,
    // A function rather than a value, because the identity changes when a session is saved.
    getSessionIdentity: () => api.sessionIdentity,
    onAuthenticated(grant) {
      // The order counts: the older sign-in ends first, then the grant is saved, and only then
      // adopted, since adopting copies the user and identity out of the client. Adopted earlier,
      // the page would be bound to the previous session and `passengerSessionCurrent` would answer
      // false.
      cancelPassengerOtp();
      api.saveSession(grant);
      adoptPassengerSession();
      void readListsAhead().then(boot).catch(reportError);
    },
    onGoogleLinked({ok, message = ''}) {
      if (ok) toast('Google е свързан.', 'success');
      else toast(message, 'error');
      // Looked up when the event comes, because the link is mounted only after this object has
      // been handed over.
      shell.googleLink?.refresh();
    },
  });
  shell.googleLink = identity.mountLink({root: profile, api, global: globalThis});
}

function startHomeSheet() {
  const dock = document.getElementById('passenger-booking-dock');
  const Sheet = page.RideBottomSheet;
  if (dock && Sheet) new Sheet(dock, {initial: 'medium', directExpand: true});
}

function registerWorker() {
  // A page marked as installed web registers no worker here.
  if (!('serviceWorker' in navigator) || document.documentElement.hasAttribute('data-installed-web')) return;
  const address = page.ostrelAssetUrl?.('/sw.js') ?? 'sw.js';
  // A failed registration is swallowed, as the page works on without it. With `none` the browser's
  // HTTP cache is passed over when it checks the worker for updates.
  const register = () => navigator.serviceWorker.register(address, {updateViaCache: 'none'}).catch(() => undefined);
  // It fetches the whole release, which the first screen must not wait for.
  if (document.readyState === 'complete') void register();
  else addEventListener('load', register, {once: true});
}

function watchReleases() {
  // The function itself is handed over, so the answer can be taken at the moment a release turns
  // up.
  page.watchClientVersion?.({isBusy});
}

/** Whether loading a new release now would interrupt the passenger. */
export function isBusy(): boolean {
  if (!shell.api.accessToken) {
    const flow = shell.identity?.snapshot();
    // Signed out, only an idle phone step on the visible sign-in screen is free. A flow with step
    // `password` and busy false gives true; no flow at all falls back to `phone` and gives false.
    return !isVisible('s-login') || passengerOtpBusy() || flow?.busy === true || (flow?.step ?? 'phone') !== 'phone';
  }
  // Signed in, one reason is enough: an unfinished boot, an order or quote under way, a current
  // ride, or any screen other than home.
  return (
    !shell.passengerBootReady ||
    booking.passengerOrderPending ||
    booking.passengerQuotePending !== null ||
    currentRide !== null ||
    !isVisible('s-home')
  );
}
