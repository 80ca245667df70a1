import type {Elements} from './elements.ts';
import type {IdentityFlow} from './flow.ts';
import {createSurnameCheck} from './surname-check.ts';

interface FormControlsOptions {
  elements: Elements;
  flow: IdentityFlow;
  google: {start(): void; drop(): void};
  forgetGoogle(): void;
  busy(): boolean;
}

/** What each form of the sign-in sends, and what each of its buttons does. */
export function bindFormControls({elements, flow, google, forgetGoogle, busy}: FormControlsOptions) {
  const {get, value, fill} = elements;
  /** The button that asked for the running request, where it is not a form's own. */
  let pressed: HTMLElement | null = null;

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

  // The older sign-in gives its button away; here it only submits the form.
  const send = get('btn-send-otp');
  if (send) send.onclick = null;

  return {
    /** The passenger comes back from Google, whose button shows what is still to be asked. */
    returnFromGoogle() {
      pressed = get('identity-google');
    },
    showBusy(busy: boolean) {
      pressed?.setAttribute('aria-busy', String(busy));
      if (!busy) pressed = null;
    },
    clearComplaints() {
      localSurname.clear();
      surname.clear();
    },
  };
}
