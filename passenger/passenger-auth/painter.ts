/*
 * Turns each state of the sign-in flow into what the form shows, allows and focuses. `paint`
 * derives a reading from the state, has one function for each area write it to the elements, and
 * moves the focus last, because an element must be visible and enabled to take it. Between calls
 * it keeps the last state, to tell the entry to a step from a repaint, and the focus that is still
 * owed. Registration and guest fields are filled only when the step changes, so a repaint doesn't
 * overwrite what is being typed.
 */
import {safeLegal} from './contact-legal.ts';
import type {Elements} from './elements.ts';
import {createFeedback} from './feedback.ts';
import {type FlowStep, type IdentityFlowState, isVerification, registrationOpen} from './flow-state.ts';
import {googleSupported, inIosShell, type Surroundings} from './native-shell.ts';

interface PainterOptions {
  root: HTMLElement;
  elements: Elements;
  global: Surroundings;
  /** The texts that a consent refers to have changed. */
  onLegalChange(): void;
  /** Before a state is painted whole; `entered` with the first one of a step. */
  onStep(step: FlowStep, entered: boolean): void;
}

/** The panel that serves several steps. */
const PANELS: Partial<Record<FlowStep, string>> = {
  phone_verification: 'verification',
  email_verification: 'verification',
  google_registration: 'registration',
  email_registration: 'registration',
};

/**
 * Without a config this reads 'undefined undefined', so the first config that brings versions
 * counts as a change too.
 */
const legalVersions = ({config}: IdentityFlowState) => {
  const {terms_version, privacy_version} = config?.legal ?? {};
  return `${terms_version} ${privacy_version}`;
};

/** What the flow's state means for the elements of the form. */
function readState(state: IdentityFlowState, global: Surroundings) {
  const {step, config, configLoading, signInMethods} = state;
  const google = googleSupported(global);
  // True for `registration` and its Google and email variants, but not for `local_register`.
  // `closed` builds on it and also waits until the config has loaded, so the form isn't taken away
  // while the answer is still open.
  const registering = step.endsWith('registration');
  return {
    offline: !state.online,
    google,
    googleReady: google && config?.google.available === true,
    emailReady: config?.email_signin?.available === true,
    guests: config?.guest.available === true,
    googleOnly: step === 'password' && signInMethods?.[0] === 'google',
    googleRegistration: step === 'google_registration',
    emailRegistration: step === 'email_registration',
    needsPhone: step === 'google_registration' || step === 'email_registration',
    registrationOpen: registrationOpen(state),
    closed: registering && !configLoading && !registrationOpen(state),
  };
}

type Reading = ReturnType<typeof readState>;

/** Shows each state of the flow on the sign-in form. A tick of the clock repaints the countdowns only. */
export function createPainter({root, elements, global, onLegalChange, onStep}: PainterOptions) {
  const {get, show, enable, say, fill} = elements;
  const panels = elements.all('[data-identity-step]');
  const controls = elements.all<HTMLInputElement>('[data-identity-control]');
  const submits = elements.all<HTMLButtonElement>('[data-identity-submit]');
  const paintFeedback = createFeedback(elements);
  const legalLinks = elements.all<HTMLAnchorElement>('[data-identity-legal]');
  let last: IdentityFlowState | null = null;
  // Begins as `phone`, so opening the page on that step moves no focus; opening on another step
  // does.
  let settledStep: FlowStep = 'phone';
  let awaitingFocus: FlowStep | null = null;
  // Set once the phone entry has been folded or left open for the first time; from then on the
  // passenger's own choice stands.
  let entryPlaced = false;
  /** A control that is disabled while a request runs loses the focus; it gets it back. */
  let lostFocus: HTMLElement | null = null;
  /** What has to be typed or ticked anew, until it has the focus. */
  let wrongField: HTMLInputElement | null = null;

  function paint(state: IdentityFlowState, reason?: 'clock') {
    const before = last;
    last = state;
    // A tick repaints everything after all if the step or the network state has changed since the
    // last paint, or if nothing has been painted yet.
    if (reason === 'clock' && before?.step === state.step && before.online === state.online) {
      paintCode(state);
      return;
    }

    const reading = readState(state, global);
    const entered = before?.step !== state.step;
    if (before && legalVersions(before) !== legalVersions(state)) onLegalChange();
    // `registration` shares this field, and the address from the email registration must not be
    // carried over into it.
    if (before?.step === 'email_registration' && entered) fill('identity-email', '');
    // The first paint has no earlier step, so it sets no direction and leaves the scroll position
    // alone.
    if (before && entered) root.dataset['stepDirection'] = state.step === 'phone' ? 'back' : 'forward';
    if (before && entered) root.scrollTop = 0;
    root.dataset['authStage'] = state.step;
    const panel = PANELS[state.step] ?? state.step;
    for (const element of panels) element.hidden = element.dataset['identityStep'] !== panel;
    onStep(state.step, entered);

    const focused = document.activeElement;
    // Has to come before the loop that disables the controls, since afterwards the focus may
    // already be gone. Later paints of the same request find the focus outside the form and keep
    // the element noted here.
    if (state.busy && focused instanceof HTMLElement && root.contains(focused)) lostFocus = focused;
    // Only a running request locks the fields. Being offline stops just the submits below, so
    // typing can go on without a network.
    for (const control of controls) control.disabled = state.busy;
    for (const submit of submits) {
      submit.disabled = state.busy || reading.offline;
      submit.ariaBusy = String(state.busy);
    }
    paintFirstStep(state, reading, entered);
    paintPassword(state, reading);
    paintRegistration(state, reading, entered);
    if (state.step === 'guest' && entered && state.phone) fill('identity-guest-phone', state.phone);
    enable('identity-guest-submit', !state.busy && !reading.offline && reading.guests);
    paintVerification(state);
    paintCode(state);
    paintMessages(state);
    paintLegal(state);
    moveFocus(state, reading);
  }

  function paintFirstStep(state: IdentityFlowState, reading: Reading, entered: boolean) {
    const {step, busy, error, config, configLoading} = state;
    const {offline, google, googleReady, emailReady, guests} = reading;
    const able = !busy && !offline;

    show('identity-social', google);
    enable('identity-google', able && !configLoading && googleReady);
    for (const id of ['identity-guest-open', 'identity-guest-password']) {
      show(id, guests);
      enable(id, able);
    }

    // Until a config is known the text assumes that an account can be created. After that one open
    // way is enough: registration, guests, or Google when it is both ready and taking new
    // accounts.
    const creatable =
      !config ||
      config.registration_available === true ||
      guests ||
      (googleReady && config.google.registration_available === true);
    say('identity-phone-lead', creatable ? 'Влез с акаунт или създай нов за минута.' : 'Влез с акаунта си.');

    // Google is reported as down only where this device supports it. With Google down and email
    // ready the note names Google alone; with both down it names both; where Google isn't
    // supported, only missing email codes are mentioned.
    const unavailable = google && !googleReady ? (emailReady ? 'Входът с Google' : 'Входът с Google и имейл') : '';
    const note =
      configLoading || offline
        ? ''
        : unavailable
          ? `${unavailable} временно е недостъпен.`
          : emailReady
            ? ''
            : 'Имейл кодовете временно са недостъпни.';
    say('identity-provider-note', note, {hides: true});
    // A button refers to the note only while the note has text and the button's own way is down,
    // so a working way isn't described as unavailable.
    describe('identity-google', note !== '' && !googleReady);
    describe('identity-email-login-open', note !== '' && !emailReady);
    const noCodes = step === 'email_login' && config !== null && !emailReady;
    say('identity-email-code-help', noCodes ? 'Имейл кодовете временно са недостъпни.' : 'Ще получиш шестцифрен код.');

    const field = get<HTMLInputElement>('login-phone');
    const entry = get<HTMLDetailsElement>('identity-phone-entry');
    if (!entry || !field) return;
    if (entered && error && field.value) entry.open = true; // a number that has to be sent again
    // Waits for the config, because until then neither way is known to be ready. The opening above
    // stands outside this limit and can happen on any later entry with an error.
    if (entryPlaced || configLoading) return;
    entryPlaced = true;
    const seen = !('authArriving' in root.dataset); // what a passenger looks at doesn't fold up
    // Unfolds when the phone is the only way left, with neither Google nor email ready. An entry
    // that is filled or has the focus is left as it is.
    if (!seen && !field.value && document.activeElement !== field) entry.open = !googleReady && !emailReady;
  }

  function describe(id: string, byNote: boolean) {
    if (byNote) get(id)?.setAttribute('aria-describedby', 'identity-provider-note');
    else get(id)?.removeAttribute('aria-describedby');
  }

  function paintPassword(state: IdentityFlowState, {offline, google, googleOnly, googleReady}: Reading) {
    const {busy, configLoading, phone, phoneHint} = state;
    const able = !busy && !offline;
    // Held back while the config loads, so that Google isn't called unavailable before that is
    // known.
    const missing = googleOnly && !configLoading && !googleReady;

    const title = googleOnly ? (inIosShell() ? 'Вход в профила' : 'Продължи с Google') : 'Здравей!';
    say('identity-password-title', title);
    say('identity-password-phone', phoneHint || phone);
    fill('identity-password-username', phone);
    show('identity-password-details', !googleOnly);
    show('identity-google-only', googleOnly);
    show('identity-google-existing', googleOnly && googleReady);
    enable('identity-google-existing', able);
    show('identity-google-only-unavailable', missing);
    say(
      'identity-google-only-unavailable',
      inIosShell()
        ? 'Върни се и избери вход с потвърден имейл, ако е наличен, или се свържи с централата.'
        : google
          ? 'Входът с Google временно не е достъпен. Опитай отново.'
          : 'Обнови приложението, за да влезеш с Google.',
    );
    // In the iOS shell `googleSupported` is false whatever the config says, so a retry there could
    // not make Google ready.
    show('identity-google-only-retry', missing && !inIosShell());
    enable('identity-google-only-retry', able && !configLoading);
  }

  function paintRegistration(state: IdentityFlowState, reading: Reading, entered: boolean) {
    const {busy, config, configLoading, googleProfile, verifiedEmail} = state;
    const {offline, closed, needsPhone, googleRegistration, emailRegistration} = reading;
    const able = !busy && !offline && !configLoading;

    // Both variants start with an empty phone. Names come from the Google profile if there is one;
    // the email variant clears them, so nothing stays from an earlier registration.
    if (entered && needsPhone) {
      fill('identity-google-phone', '');
      fill('identity-first-name', (googleRegistration && googleProfile?.first_name) || '');
      fill('identity-last-name', (googleRegistration && googleProfile?.last_name) || '');
    }
    if (entered && emailRegistration) fill('identity-email', verifiedEmail ?? '');
    say('identity-google-email', (googleRegistration && googleProfile?.email) || '', {hides: true});

    const email = get<HTMLInputElement>('identity-email');
    const phone = get<HTMLInputElement>('identity-google-phone');
    const password = get<HTMLInputElement>('identity-registration-password');
    // The address is already verified in the email variant and can't be edited. It is set on each
    // paint because the other registrations use the same field and need it open again.
    if (email) email.readOnly = emailRegistration;
    // Email and password are hidden in the Google registration. A hidden field that stayed
    // required would make the browser's own form check block the submit without being able to show
    // why.
    if (email) email.required = !googleRegistration;
    if (password) password.required = !googleRegistration;
    if (phone) phone.required = needsPhone;

    show('identity-registration-lead', !closed);
    say(
      'identity-registration-lead',
      needsPhone ? 'Потвърди номера за връзка с шофьора.' : 'Само няколко данни за връзка.',
    );
    show('identity-google-contact', needsPhone && !closed);
    show('identity-name-fields', !closed);
    show('identity-manual-credentials', !googleRegistration && !closed);
    show('identity-consents', !closed);
    for (const id of ['identity-terms', 'identity-privacy']) {
      // Consent can't be ticked before the config says that the legal texts are ready. Being
      // offline doesn't matter here, unlike for the submit.
      enable(id, !busy && !configLoading && config?.legal.ready === true);
    }
    show('identity-registration-submit', !closed);
    enable('identity-registration-submit', able && reading.registrationOpen);

    // The reason given for this very profile goes before the general one for Google.
    // `find(Boolean)` passes over missing and empty reasons, and the fixed text is used if none is
    // left.
    const reasons = googleRegistration
      ? [googleProfile?.registration_unavailable_reason, config?.google.registration_unavailable_reason]
      : [config?.registration_unavailable_reason];
    const shut = !configLoading && !reading.registrationOpen;
    show('identity-registration-unavailable', shut);
    say(
      'identity-registration-unavailable',
      reasons.find(Boolean) ?? 'Регистрацията временно не е достъпна. Опитай по-късно.',
    );
    show('identity-check-availability', shut);
    enable('identity-check-availability', able);
  }

  function paintVerification({step, purpose, emailHint, phoneHint, phone}: IdentityFlowState) {
    const byEmail = step === 'email_verification';
    // The purpose matters only for codes by email: `email_signin` asks for a sign-in code, any
    // other purpose for a confirmation of the address.
    const title = !byEmail ? 'Потвърди номера' : purpose === 'email_signin' ? 'Код за вход' : 'Потвърди имейла';
    say('identity-verification-title', title);
    say('identity-verification-hint', byEmail ? emailHint : phoneHint || phone);
    say('identity-verification-copy', byEmail ? 'Въведи кода от имейла.' : 'Въведи кода от SMS.');
  }

  /** All that changes by itself from one second to the next. */
  function paintCode(state: IdentityFlowState) {
    const {step, busy, online, resendAfter, codeExpiresIn} = state;
    say('identity-delivery', deliveryText(state), {hides: true});
    // Minutes and padded seconds: 125 gives 2:05 and 59 gives 0:59. At zero the whole line is
    // emptied instead of showing 0:00.
    const left = `${Math.floor(codeExpiresIn / 60)}:${String(codeExpiresIn % 60).padStart(2, '0')}`;
    const counts = isVerification(step) && codeExpiresIn > 0;
    say('identity-code-expiry', counts ? `Кодът е валиден още ${left} мин` : '', {hides: true});
    enable('identity-resend', !busy && online && resendAfter === 0);
    say('identity-resend', resendAfter > 0 ? `Изпрати отново след ${resendAfter} сек` : 'Изпрати отново');
  }

  function paintMessages(state: IdentityFlowState) {
    show('identity-network', !state.online);
    show('identity-back', state.step !== 'phone');
    // When the feedback names no new field, the earlier one stays owed until `moveFocus` can serve
    // it, which may take several paints.
    wrongField = paintFeedback(state) ?? wrongField;
  }

  function paintLegal({config}: IdentityFlowState) {
    const addresses = {
      terms: safeLegal(config?.legal.terms_url, location.origin),
      privacy: safeLegal(config?.legal.privacy_url, location.origin),
    };
    // Needs both addresses as well as the config's word, so the summary doesn't appear with one of
    // its links dead.
    show('identity-legal-summary', config?.legal.ready === true && Boolean(addresses.terms && addresses.privacy));
    for (const link of legalLinks) {
      const address = addresses[link.dataset['identityLegal'] === 'terms' ? 'terms' : 'privacy'];
      if (address) {
        link.href = address;
        link.removeAttribute('aria-disabled');
        link.removeAttribute('tabindex');
      } else {
        // An anchor without `href` can't be followed; the other two attributes tell assistive
        // technology so and keep it out of the tab order. Both are removed again above once an
        // address is there.
        link.removeAttribute('href');
        link.ariaDisabled = 'true';
        link.tabIndex = -1;
      }
    }
  }

  /** A new step takes the focus once its controls can take it. */
  function moveFocus(state: IdentityFlowState, reading: Reading) {
    if (state.step !== settledStep) {
      settledStep = state.step;
      awaitingFocus = state.step;
      // The panels have been switched by now, so a field inside a hidden one belongs to the step
      // just left and could not take the focus.
      if (wrongField?.closest('[hidden]')) wrongField = null;
    }
    // The controls are disabled during a request, so whatever focus is owed waits for the next
    // paint that isn't busy.
    if (state.busy) return;
    const lost = lostFocus;
    // Cleared whichever branch follows: a wrong field comes first, then the target of a new step,
    // and the lost control last.
    lostFocus = null;
    if (wrongField) {
      if (wrongField.disabled) return; // consents can be given again once the new texts are known
      awaitingFocus = null;
      wrongField.focus({preventScroll: true});
      wrongField = null;
    } else if (awaitingFocus === state.step) {
      awaitingFocus = null;
      const target = focusTarget(state, reading);
      if (target && !document.hidden) get(target)?.focus({preventScroll: true});
    } else if (lost && document.activeElement === document.body) {
      // a refused code is typed again at once
      (isVerification(state.step) ? get('identity-code') : lost)?.focus({preventScroll: true});
    }
  }

  return {
    paint,
    // A getter, because `last` is replaced on each paint; a plain property would stay at the null
    // it had on creation.
    get last() {
      return last;
    },
  };
}

function deliveryText({devCode, deliveryStatus, deliveryMessage}: IdentityFlowState): string {
  // A code that the state itself carries is shown in place of any delivery status.
  if (devCode) return `Синтетична проверка · код ${devCode}`;
  switch (deliveryStatus) {
    case 'queued':
      return 'Подготвяме изпращането.';
    case 'failed':
      return deliveryMessage || 'Изпращането не е успешно. Поискай нов код.';
    case 'expired':
      return 'Кодът изтече. Поискай нов код.';
    case 'unknown':
      return 'Изпращането не е потвърдено.';
    default:
      return '';
  }
}

function focusTarget({step, configLoading}: IdentityFlowState, reading: Reading): string | null {
  const {closed, googleReady, googleOnly, emailReady} = reading;
  // Comes before the steps, because a closed registration hides its fields and leaves the
  // availability check as the thing to do.
  if (closed) return 'identity-check-availability';
  switch (step) {
    case 'phone':
      // The Google button is still disabled while the config loads and the best way in isn't
      // known, so the title takes the focus.
      if (configLoading) return 'welcome-auth-title';
      return googleReady ? 'identity-google' : emailReady ? 'identity-email-login-open' : 'login-phone';
    case 'password':
      if (!googleOnly) return 'identity-password';
      // If Google is the account's way in but isn't ready, going back is what remains.
      return googleReady ? 'identity-google-existing' : 'identity-back';
    case 'email_login':
      return 'identity-email-login-address';
    case 'local_login':
      return 'identity-local-login-name';
    case 'local_register':
      return 'identity-local-first';
    case 'guest':
      return 'identity-guest-name';
    case 'registration':
      return 'identity-first-name';
    case 'google_registration':
    case 'email_registration':
      // Both variants require the phone and begin with it empty, so it comes before the names.
      return 'identity-google-phone';
    case 'phone_verification':
    case 'email_verification':
      return 'identity-code';
    case 'reset_password':
      return 'identity-new-password';
    default:
      return null;
  }
}
