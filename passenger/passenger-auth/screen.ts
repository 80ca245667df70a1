/*
 * Wires the sign-in form to its flow: the flow reports each state to onState, which has the
 * painter draw it, while form controls, Google and page events call back into the flow. The parts
 * refer to one another through closures, so the flow must not report a state before mount has
 * declared them all; the first refresh therefore stands near the end. The flag entered freezes the
 * form between a successful sign-in and the next screen.
 */
import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {HapticKind} from '../../shared/lib/ui-motion/contract.ts';
import {page} from '../../shared/page-scope.ts';
import type {SessionGrant} from '../../shared/records.ts';
import {createCodeField} from './code-field.ts';
import {createLegalDialog} from './contact-legal.ts';
import {createElements} from './elements.ts';
import {create, type IdentityFlow} from './flow.ts';
import {isVerification} from './flow-state.ts';
import {bindFormControls} from './form-controls.ts';
import {clearGoogleLogin, createGoogleSignIn} from './google.ts';
import {createKeyboardRoom} from './keyboard-room.ts';
import type {Surroundings} from './native-shell.ts';
import {createPainter} from './painter.ts';
import {createSecrets} from './secrets.ts';
import {travelSheet} from './sheet-travel.ts';

interface MountOptions {
  root: HTMLElement | null;
  api: ApiClient | null;
  onAuthenticated(grant: SessionGrant): void;
  onGoogleLinked?(result: {ok: boolean; message?: string}): void;
  getSessionIdentity?(): string | null;
  global?: Surroundings;
}

/** Binds the sign-in form to a flow of its own, for the life of the page. */
export function mount({
  root,
  api,
  onAuthenticated,
  onGoogleLinked = () => {},
  getSessionIdentity = () => api?.sessionIdentity ?? null,
  global = globalThis,
}: MountOptions): IdentityFlow | null {
  // Without the form's root, the client or the two elements checked below, nothing is bound and
  // the caller gets null.
  if (!root || !api) return null;
  const elements = createElements(root);
  const {get} = elements;
  if (!get('identity-phone-form') || !get('identity-feedback')) return null;

  let entered = false; // the session is being opened; the form stays as it is until the screen changes
  const shown = () => root.classList.contains('visible');
  const open = () => shown() && root.dataset['welcomeMode'] === 'auth';
  // Stricter than shown: the document must be in front, the welcome screen in its auth mode and no
  // session just being opened. Haptics need only the first and the screen itself.
  const visible = () => !document.hidden && open() && !entered;
  const pulse = page.createHaptics?.({
    getBridge: () => (global as Partial<PageNames>).OstrelHaptics,
    visible: () => !document.hidden && shown(),
  });
  const haptic = (kind: HapticKind) => {
    // a browser refuses to vibrate on a page that nobody has touched
    if (navigator.userActivation?.hasBeenActive !== false) pulse?.(kind);
  };

  const painter = createPainter({
    root,
    elements,
    global,
    // Both legal and google are declared further down; these callbacks may read them because they
    // run only when something is painted.
    onLegalChange: () => legal.close(),
    onStep(step, entered) {
      // Any step other than the redirect ends a Google attempt that is still waiting.
      if (step !== 'google_redirect') google.drop();
      if (entered) controls.clearComplaints();
    },
  });
  const busy = () => painter.last?.busy === true;
  const codeField = createCodeField(
    root,
    elements,
    () => visible() && painter.last !== null && !busy() && isVerification(painter.last.step),
  );
  // The configuration is read at each opening, since it may arrive or change after mounting.
  const legal = createLegalDialog(() => painter.last?.config ?? null);
  const clearSecrets = createSecrets(elements, () => haptic('selection'));
  const measure = createKeyboardRoom(root, shown);

  const flow = create({
    request: (method, path, body, options) =>
      method === 'GET' ? api.get(path, options) : api.post(path, body, options),
    onState(state, reason) {
      // the last step stays in sight, busy, until home takes its place
      if (state.step === 'authenticated' && !state.error) return;
      const paint = () => painter.paint(state, reason);
      const {last} = painter;
      // Only these parts count as changing the sheet's height. Before the first paint there is no
      // last state, so nothing travels then.
      const resized = (['step', 'configLoading', 'error'] as const).some(part => last && last[part] !== state[part]);
      // While the form is still arriving it is painted in place, without the travelling edge.
      if (resized && !('authArriving' in root.dataset)) travelSheet(root, paint);
      else paint();
      if (!state.configLoading) arrive();
      controls.showBusy(state.busy);
    },
    onAuthenticated(grant) {
      // This comes before the callback, so that visible() is already false while the session is
      // being opened.
      entered = true;
      try {
        onAuthenticated(grant);
      } catch (failure) {
        // such as a device that stores nothing: the first step says so
        entered = false;
        flow.invalidate();
        flow.googleHandoffError(failure instanceof Error ? failure.message : String(failure));
      }
    },
    getSessionIdentity,
    clearSecrets() {
      // This calls the constant from createSecrets and not the method itself, as a method's short
      // name isn't in scope inside it.
      clearSecrets();
      codeField.clear();
    },
    clearConsents() {
      for (const id of ['identity-terms', 'identity-privacy']) {
        const box = get<HTMLInputElement>(id);
        if (box) box.checked = false;
      }
    },
    visible,
    online: () => navigator.onLine !== false,
    openGoogle: start => google.open(start),
    haptic,
  });

  const google = createGoogleSignIn({
    api,
    global,
    flow: () => flow,
    say: status => elements.say('identity-google-status', status),
    onLinked: onGoogleLinked,
  });

  const forgetGoogle = () => clearGoogleLogin(global);
  const controls = bindFormControls({elements, flow, google, forgetGoogle, busy});

  // Whoever opens the entry wants to type.
  const entry = get<HTMLDetailsElement>('identity-phone-entry');
  entry?.querySelector('summary')?.addEventListener('click', event => {
    // The browser would toggle the details by itself; doing it inside travelSheet lets the height
    // be measured before and after. The change runs at once, so entry.open below is already the
    // new value.
    event.preventDefault();
    travelSheet(root, () => {
      entry.open = !entry.open;
    });
    if (entry.open) get('login-phone')?.focus({preventScroll: true});
  });

  for (const link of elements.all<HTMLAnchorElement>('[data-identity-legal]')) {
    link.addEventListener('click', event => legal.open(event, link));
  }

  // ---------- when the form comes and goes ----------

  const {refresh, invalidate} = flow;

  // The event names the screen that has come; any other screen than this one invalidates the flow.
  document.addEventListener('screenchange', event => {
    entered = false;
    measure();
    if ((event as CustomEvent<string>).detail === root.id) refresh();
    else invalidate();
  });
  document.addEventListener('passenger-auth-visibility', event => {
    measure();
    if ((event as CustomEvent<{visible: boolean}>).detail.visible) {
      refresh();
      return;
    }
    legal.close();
    google.drop();
    invalidate();
  });
  document.addEventListener('passenger-auth-back', () => {
    forgetGoogle();
    flow.back();
  });
  document.addEventListener('visibilitychange', refresh);

  global.addEventListener('pagehide', () => {
    google.drop();
    invalidate();
  });
  global.addEventListener('pageshow', event => {
    // Only a page restored from the back-forward cache needs this; a fresh load is refreshed by
    // mount itself.
    if (event.persisted) refresh();
  });
  global.addEventListener('offline', refresh);
  global.addEventListener('online', () => {
    refresh();
    const {step, configLoading} = flow.snapshot();
    // A configuration already on its way isn't asked for twice, and later steps are not disturbed
    // by a new one.
    if (step === 'phone' && !configLoading) void flow.loadConfig();
  });
  global.addEventListener('ostrel:native-identity-ready', refresh);
  global.addEventListener('ostrel:native-identity', event => {
    // An answer from the shell that comes after the passenger has left the redirect is ignored.
    if (flow.snapshot().step === 'google_redirect') google.heard(event);
  });
  global.addEventListener('resize', measure);
  global.visualViewport?.addEventListener('resize', measure);
  global.visualViewport?.addEventListener('scroll', measure);

  // Addresses with `?login=username` were handed out to passengers who have a user name.
  const {hash, search} = global.location;
  // Any hash takes precedence, such as the one with which Google's sign-in returns.
  const byUserName = !hash && new URLSearchParams(search).get('login') === 'username';

  // The form waits for the configuration a moment, so that the passenger doesn't see its ways in change.
  const arrive = () => delete root.dataset['authArriving'];
  root.dataset['authArriving'] = '';
  // Whichever is first ends the waiting: a state with the configuration settled, or 400 ms.
  // Removing the mark twice does no harm.
  setTimeout(arrive, 400);

  refresh();
  measure();
  void flow.loadConfig().then(loaded => {
    const {step, config} = flow.snapshot();
    // The answer may come late, so the step is read anew: a passenger who has moved on or is
    // signed in isn't pulled to the user name form.
    if (!loaded || !byUserName || api.accessToken || step !== 'phone') return;
    if (config?.local.available === true) flow.openLocal('local_login');
  });
  controls.returnFromGoogle();
  google.receiveReturn();
  return flow;
}
