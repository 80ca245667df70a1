import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {HapticKind} from '../../shared/lib/ui-motion/contract.ts';
import {page} from '../../shared/page-scope.ts';
import type {SessionGrant} from '../../shared/records.ts';
import {createCodeField} from './code-field.ts';
import {createLegalDialog} from './contact-legal.ts';
import {createElements} from './elements.ts';
import {create, type IdentityFlow} from './flow.ts';
import {isVerification} from './flow-state.ts';
import {clearGoogleLogin, createGoogleSignIn} from './google.ts';
import {createKeyboardRoom} from './keyboard-room.ts';
import type {Surroundings} from './native-shell.ts';
import {createPainter} from './painter.ts';
import {travelSheet} from './sheet-travel.ts';
import {createSurnameCheck} from './surname-check.ts';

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
  if (!root || !api) return null;
  const elements = createElements(root);
  const {get, value, fill} = elements;
  if (!get('identity-phone-form') || !get('identity-feedback')) return null;

  /** The button that asked for the running request, where it is not a form's own. */
  let pressed: HTMLElement | null = null;
  let entered = false; // the session is being opened; the form stays as it is until the screen changes
  const shown = () => root.classList.contains('visible');
  const open = () => shown() && root.dataset['welcomeMode'] === 'auth';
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
    onLegalChange: () => legal.close(),
    onStep(step, entered) {
      if (step !== 'google_redirect') google.drop();
      if (!entered) return;
      localSurname.clear();
      surname.clear();
    },
  });
  const busy = () => painter.last?.busy === true;
  const codeField = createCodeField(
    root,
    elements,
    () => visible() && painter.last !== null && !busy() && isVerification(painter.last.step),
  );
  const legal = createLegalDialog(() => painter.last?.config ?? null);
  const measure = createKeyboardRoom(root, shown);

  const flow = create({
    request: (method, path, body, options) =>
      method === 'GET' ? api.get(path, options) : api.post(path, body, options),
    onState(state, reason) {
      // the last step stays in sight, busy, until home takes its place
      if (state.step === 'authenticated' && !state.error) return;
      const paint = () => painter.paint(state, reason);
      const {last} = painter;
      const resized = (['step', 'configLoading', 'error'] as const).some(part => last && last[part] !== state[part]);
      if (resized && !('authArriving' in root.dataset)) travelSheet(root, paint);
      else paint();
      if (!state.configLoading) arrive();
      pressed?.setAttribute('aria-busy', String(state.busy));
      if (!state.busy) pressed = null;
    },
    onAuthenticated(grant) {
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
    clearSecrets,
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

  // ---------- passwords ----------

  const toggles = elements.all('[data-identity-password-toggle]');

  function reveal(toggle: HTMLElement, shown: boolean) {
    const field = get<HTMLInputElement>(toggle.dataset['identityPasswordToggle'] ?? '');
    if (field) field.type = shown ? 'text' : 'password';
    toggle.ariaPressed = String(shown);
    toggle.textContent = shown ? 'Скрий' : 'Покажи';
  }

  function clearSecrets() {
    for (const field of elements.all<HTMLInputElement>('[data-identity-secret]')) field.value = '';
    for (const toggle of toggles) reveal(toggle, false);
    codeField.clear();
    fill('identity-email-login-address', '');
  }

  for (const toggle of toggles) {
    toggle.addEventListener('click', () => {
      reveal(toggle, toggle.ariaPressed !== 'true');
      haptic('selection');
    });
  }

  // ---------- forms and buttons ----------

  const forgetGoogle = () => clearGoogleLogin(global);
  const localSurname = createSurnameCheck(elements, 'identity-local-last', 'identity-local-last-error');
  const surname = createSurnameCheck(elements, 'identity-last-name', 'identity-last-name-error');
  const ticked = (id: string) => get<HTMLInputElement>(id)?.checked === true;

  const forms: Record<string, () => unknown> = {
    'identity-phone-form'() {
      forgetGoogle();
      return flow.submitPhone(value('login-phone'));
    },
    'identity-email-login-form': () => flow.requestEmailLogin(value('identity-email-login-address')),
    'identity-local-login-form': () =>
      flow.localLogin({
        login_name: value('identity-local-login-name'),
        password: value('identity-local-login-password'),
      }),
    'identity-local-register-form': () =>
      localSurname.passes() &&
      flow.localRegister({
        first_name: value('identity-local-first'),
        last_name: value('identity-local-last'),
        contact_phone: value('identity-local-contact'),
        login_name: value('identity-local-name'),
        password: value('identity-local-password'),
      }),
    'identity-guest-form': () =>
      flow.startGuest({first_name: value('identity-guest-name'), contact_phone: value('identity-guest-phone')}),
    'identity-password-form': () => flow.signIn(value('identity-password')),
    'identity-registration-form': () =>
      surname.passes() &&
      flow.register({
        first_name: value('identity-first-name'),
        last_name: value('identity-last-name'),
        email: value('identity-email'),
        password: value('identity-registration-password'),
        phone: value('identity-google-phone'),
        accepted_terms: ticked('identity-terms'),
        acknowledged_privacy: ticked('identity-privacy'),
      }),
    'identity-verification-form': () => flow.verify(value('identity-code')),
    'identity-reset-form': () => flow.resetPassword(value('identity-new-password')),
  };
  for (const [id, submit] of Object.entries(forms)) {
    get(id)?.addEventListener('submit', event => {
      event.preventDefault();
      if (busy()) return;
      pressed = null;
      submit();
    });
  }

  function leaveStep() {
    forgetGoogle();
    google.drop();
    flow.back();
  }

  function openGuest() {
    forgetGoogle();
    if (!value('identity-guest-phone')) fill('identity-guest-phone', value('login-phone'));
    void flow.openGuest();
  }

  const buttons: Record<string, () => unknown> = {
    'identity-email-login-open'() {
      forgetGoogle();
      fill('identity-email-login-address', '');
      flow.openEmailLogin();
    },
    'identity-guest-open': openGuest,
    'identity-guest-password': openGuest,
    'identity-google': google.start,
    'identity-google-existing': google.start,
    'identity-google-only-retry': flow.loadConfig,
    'identity-check-availability': flow.loadConfig,
    'identity-back': leaveStep,
    'identity-google-cancel': leaveStep,
    'identity-resend': flow.resend,
    'identity-recover': flow.recover,
  };
  for (const [id, press] of Object.entries(buttons)) {
    get(id)?.addEventListener('click', () => {
      pressed = get(id);
      press();
    });
  }

  // Whoever opens the entry wants to type.
  const entry = get<HTMLDetailsElement>('identity-phone-entry');
  entry?.querySelector('summary')?.addEventListener('click', event => {
    event.preventDefault();
    travelSheet(root, () => {
      entry.open = !entry.open;
    });
    if (entry.open) get('login-phone')?.focus({preventScroll: true});
  });

  for (const link of elements.all<HTMLAnchorElement>('[data-identity-legal]')) {
    link.addEventListener('click', event => legal.open(event, link));
  }

  // The older sign-in gives its button away; here it only submits the form.
  const send = get('btn-send-otp');
  if (send) send.onclick = null;

  // ---------- when the form comes and goes ----------

  const {refresh, invalidate} = flow;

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
    if (event.persisted) refresh();
  });
  global.addEventListener('offline', refresh);
  global.addEventListener('online', () => {
    refresh();
    const {step, configLoading} = flow.snapshot();
    if (step === 'phone' && !configLoading) void flow.loadConfig();
  });
  global.addEventListener('ostrel:native-identity-ready', refresh);
  global.addEventListener('ostrel:native-identity', event => {
    if (flow.snapshot().step === 'google_redirect') google.heard(event);
  });
  global.addEventListener('resize', measure);
  global.visualViewport?.addEventListener('resize', measure);
  global.visualViewport?.addEventListener('scroll', measure);

  // Addresses with `?login=username` were handed out to passengers who have a user name.
  const {hash, search} = global.location;
  const byUserName = !hash && new URLSearchParams(search).get('login') === 'username';

  // The form waits for the configuration a moment, so that the passenger doesn't see its ways in change.
  const arrive = () => delete root.dataset['authArriving'];
  root.dataset['authArriving'] = '';
  setTimeout(arrive, 400);

  refresh();
  measure();
  void flow.loadConfig().then(loaded => {
    const {step, config} = flow.snapshot();
    if (!loaded || !byUserName || api.accessToken || step !== 'phone') return;
    if (config?.local.available === true) flow.openLocal('local_login');
  });
  pressed = get('identity-google');
  google.receiveReturn();
  return flow;
}
