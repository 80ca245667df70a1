/*
 * Signs a passenger in by phone number: `send` asks whether the number may enter directly and
 * otherwise requests a code, and `verify` exchanges that code for a grant, which `enter` saves
 * before it boots the app. One operation at a time holds the form locked. After a wait, an attempt
 * goes on only if the shared generation and the session identity are unchanged.
 * `cancelPassengerOtp` raises the generation, which silences whatever is still under way.
 * `delivery` keeps the countdowns and calls back to paint the hint and the resend button.
 */
import {$} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {DirectSignInAnswer, SessionGrant} from '../../../shared/records.ts';
import {says} from '../../../shared/shown-text.ts';
import {isVisible, messageOf, toast} from '../../page/library.ts';
import {boot} from '../boot.ts';
import {adoptPassengerSession, shell} from '../state.ts';
import {createPassengerOtpDelivery, type OtpAnswer, type OtpSnapshot} from './sms-delivery.ts';

/*
 * The older sign-in: a phone number, a code by SMS, in. It serves only where the identity script is missing, which
 * otherwise takes the phone form and its button over.
 */

interface Operation {
  abort: AbortController;
  /** Fails as soon as the operation is given up. */
  waiting: Promise<never>;
  timer: ReturnType<typeof setTimeout>;
}

/**
 * While this is set, the form is locked and a further press starts nothing.
 */
let passengerAuthOperation: Operation | null = null;
/** Drops an attempt that a newer one, or a reset, has overtaken. */
let passengerAuthGeneration = 0;
/** Whose code is awaited. */
let passengerOtpPhone: string | null = null;
/** The operator has not confirmed the SMS yet, so its code has to be tried again. */
let smsPending = false;

const delivery = createPassengerOtpDelivery({
  // Wrapped, so that shell.api is read at the moment of the call and not when this module loads.
  post: (path, body, options) => shell.api.post(path, body, options),
  paint: paintDelivery,
  // Also decides whether the status is asked for at all, so a hidden tab or another screen causes
  // no new checks.
  visible: () => !document.hidden && formShown() && $('#login-code-step')?.hidden === false,
});

const formShown = () => isVisible('s-login') && $('#welcome-auth')?.hidden === false;
const button = (id: string) => $<HTMLButtonElement>(`#${id}`);
const field = (id: string) => $<HTMLInputElement>(`#${id}`);

// ---------- one operation at a time ----------

function beginPassengerAuth(): Operation | null {
  if (passengerAuthOperation) return null;
  const abort = new AbortController();
  // Made beforehand so that the abort's reason can be recognised by identity: the time limit gives
  // this message, another abort the one about cancelling.
  const late = Object.assign(new Error('Връзката се забави. Опитай отново.'), {code: 'AUTH_TIMEOUT'});
  const waiting = new Promise<never>((_, fail) => {
    abort.signal.addEventListener('abort', () => {
      const {reason} = abort.signal;
      fail(reason === late ? late : new Error('Заявката е отменена.'));
    });
  });
  waiting.catch(() => {}); // between two requests nobody listens
  // The 20 s cover the whole operation, so the two requests of `send` share them.
  passengerAuthOperation = {abort, waiting, timer: setTimeout(() => abort.abort(late), 20_000)};
  for (const id of ['btn-send-otp', 'btn-verify-otp', 'btn-resend-otp']) setDisabled(button(id), true);
  setDisabled(field('login-phone'), true);
  return passengerAuthOperation;
}

function postPassengerAuth<Answer>({abort, waiting}: Operation, path: string, body: object): Promise<Answer | null> {
  // The race ends the wait on abort even if the request itself takes no notice of the signal.
  return Promise.race([shell.api.post<Answer>(path, body, {signal: abort.signal}), waiting]);
}

function finishPassengerAuth(operation: Operation) {
  clearTimeout(operation.timer);
  // A cancelled operation gets here late through `finally`, and must not unlock the form that a
  // newer one holds.
  if (passengerAuthOperation !== operation) return;
  passengerAuthOperation = null;
  unlockPassengerAuth();
}

function unlockPassengerAuth() {
  for (const id of ['btn-send-otp', 'btn-verify-otp']) setDisabled(button(id), false);
  setDisabled(field('login-phone'), false);
  button('btn-send-otp')?.setAttribute('aria-busy', 'false');
  // Without a code there is no snapshot, and undefined is not 0, so the button stays disabled
  // until a countdown has really run out.
  setDisabled(button('btn-resend-otp'), delivery.snapshot()?.resend_after_s !== 0);
}

function setDisabled(control: HTMLButtonElement | HTMLInputElement | null, disabled: boolean) {
  if (control) control.disabled = disabled;
}

/** Ends a sign-in of either kind, with everything that it still waits for. */
export function cancelPassengerOtp(): void {
  shell.identity?.invalidate();
  // Raised before the abort below: the failure which that causes finds its attempt overtaken and
  // shows no message.
  passengerAuthGeneration++;
  passengerOtpPhone = null;
  delivery.stop();
  const operation = passengerAuthOperation;
  passengerAuthOperation = null;
  if (operation) {
    clearTimeout(operation.timer);
    operation.abort.abort();
  }
  unlockPassengerAuth();
}

/** A request runs or a code is on its way. */
export function passengerOtpBusy(): boolean {
  return passengerAuthOperation !== null || delivery.snapshot() !== null;
}

/** Tells after every wait whether the attempt still counts. */
function attempt(): () => boolean {
  const generation = passengerAuthGeneration;
  // A session changed by something other than this form ends the attempt too.
  const session = shell.api.sessionIdentity;
  return () => generation === passengerAuthGeneration && session === shell.api.sessionIdentity;
}

// ---------- the number, then its code ----------

async function send(event: Event) {
  event.preventDefault(); // the button also submits the identity form, which nobody handles here
  const sender = button('btn-send-otp');
  const operation = sender?.disabled ? null : beginPassengerAuth();
  if (!operation) return;

  // Raised before `attempt` reads it; the other way round, the attempt would overtake itself.
  passengerAuthGeneration++;
  const current = attempt();
  const phone = field('login-phone')?.value ?? '';
  const feedback = $('#login-phone-feedback');
  if (feedback) feedback.hidden = true;
  sender?.setAttribute('aria-busy', 'true');

  try {
    const known = {phone, app_role: 'passenger'};
    const direct = await postPassengerAuth<DirectSignInAnswer>(operation, '/api/auth/pilot-login', known);
    if (!current()) return;
    // the server may know this number well enough to ask for nothing more
    if (direct?.available === true && direct.access_token) {
      enter(direct);
      return;
    }
    const answer = await postPassengerAuth<OtpAnswer>(operation, '/api/auth/otp/request', {phone});
    if (!current()) return;
    // Kept for `verify`, so the code goes with the number it was requested for even if the field
    // changes.
    passengerOtpPhone = phone;
    smsPending = false;
    // The step has to be shown first, because `delivery.start` paints at once and does so only
    // while the code step is visible.
    showStep('code');
    delivery.start(phone, answer);
    if (formShown()) field('login-code')?.focus();
  } catch (failure) {
    if (!current()) return;
    const message =
      codeOf(failure) === 'SMS_UNAVAILABLE'
        ? 'Регистрацията с SMS временно не е достъпна. Опитай по-късно.'
        : messageOf(failure);
    if (feedback) {
      feedback.textContent = message;
      feedback.hidden = false;
    }
    toast(message, 'error');
  } finally {
    finishPassengerAuth(operation);
  }
}

async function verify() {
  const operation = button('btn-verify-otp')?.disabled ? null : beginPassengerAuth();
  if (!operation) return;
  const current = attempt();
  smsPending = false;
  const phone = passengerOtpPhone ?? field('login-phone')?.value ?? '';

  try {
    const code = field('login-code')?.value ?? '';
    const grant = await postPassengerAuth<SessionGrant>(operation, '/api/auth/otp/verify', {phone, code});
    if (current()) enter(grant);
  } catch (failure) {
    if (!current()) return;
    const code = codeOf(failure);
    if (code === 'SMS_PENDING') {
      // Set before the refresh, whose hint reads it. The code stays in its field and the step
      // open, so the passenger can simply press again.
      smsPending = true;
      delivery.refresh();
      return;
    }
    if (code === 'SMS_DELIVERY_FAILED') delivery.fail('failed');
    toast(messageOf(failure), 'error');
  } finally {
    finishPassengerAuth(operation);
  }
}

function enter(grant: Partial<SessionGrant> | null) {
  const {access_token, refresh_token, user} = grant ?? {};
  // Both tokens and the passenger role are required. The error goes to the caller's catch, which
  // shows it, and the form is free again.
  if (!access_token || !refresh_token || user?.role !== 'passenger') {
    throw new Error('Входът не е потвърден. Опитай отново.');
  }
  shell.api.saveSession({access_token, refresh_token, user}); // may fail, and then the attempt still has to say so
  // Ends the code and its countdown as well; the caller's `finally` then finds the form already
  // unlocked.
  cancelPassengerOtp();
  adoptPassengerSession();
  void boot().catch(reportError);
}

const codeOf = (failure: unknown) => (failure as {code?: unknown} | null)?.code;

function showStep(step: 'phone' | 'code') {
  const phone = $('#login-phone-step');
  const code = $('#login-code-step');
  if (phone) phone.hidden = step === 'code';
  if (code) code.hidden = step === 'phone';
  document.dispatchEvent(new CustomEvent('passenger-auth-step', {detail: {step}}));
}

// ---------- what the passenger reads meanwhile ----------

function say(text: string) {
  const hint = $('#dev-code-hint');
  if (hint && !says(hint, text)) hint.textContent = text;
}

function paintDelivery(snapshot: OtpSnapshot) {
  say(deliveryHint(snapshot));
  const resend = button('btn-resend-otp');
  if (!resend) return;
  const wait = snapshot.resend_after_s;
  // With 30 s left the button is disabled and reads 'Нов код след 30 сек'; at 0 it opens, unless a
  // request is running.
  resend.disabled = passengerAuthOperation !== null || wait > 0;
  const label = wait > 0 ? `Нов код след ${wait} сек` : 'Изпрати отново';
  if (!says(resend, label)) resend.textContent = label;
}

/**
 * The order decides: a demo code comes before everything, then a final status, then the wait for
 * the operator, then a failed check. So a code that expires while its SMS is unconfirmed is shown
 * as expired.
 */
function deliveryHint({dev_code, delivery_status, network}: OtpSnapshot): string {
  if (dev_code) return `Демо режим — вашият код е: ${dev_code}`;
  switch (delivery_status) {
    case 'expired':
      return 'Кодът изтече. Поискай нов код.';
    case 'failed':
      return 'Не успяхме да изпратим кода. Поискай нов код.';
    case 'unknown':
      return 'Изпращането не е потвърдено. Ако не получиш SMS, поискай нов код.';
  }
  if (smsPending) return 'Изчакваме потвърждение за SMS. Кодът е запазен — опитай пак след малко.';
  if (network) return 'Проверяваме изпращането. Ако получиш SMS, въведи кода.';
  if (delivery_status === 'queued') return 'Подготвяме SMS. Можеш да въведеш кода веднага щом го получиш.';
  return 'Въведи кода от SMS.';
}

// ---------- controls ----------

function startOver() {
  cancelPassengerOtp();
  const code = field('login-code');
  if (code) code.value = '';
  showStep('phone');
}

function pressOnEnter(fieldId: string, buttonId: string) {
  field(fieldId)?.addEventListener('keydown', event => {
    // An Enter that only completes a composition in an input method does not submit.
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    const target = button(buttonId);
    if (target && !target.disabled) target.click();
  });
}

export function bindSmsSignIn(): void {
  const sender = button('btn-send-otp');
  // A property holds one handler, so assigning another replaces this one instead of adding to it.
  if (sender) sender.onclick = event => void send(event);
  button('btn-verify-otp')?.addEventListener('click', () => void verify());
  button('btn-back-phone')?.addEventListener('click', () => {
    startOver();
    field('login-phone')?.focus();
  });
  button('btn-resend-otp')?.addEventListener('click', event => {
    // Strictly 0: without a code the value is undefined and nothing is sent. A disabled send
    // button means that an operation still runs.
    if (delivery.snapshot()?.resend_after_s !== 0 || button('btn-send-otp')?.disabled) return;
    setDisabled(button('btn-resend-otp'), true);
    void send(event);
  });
  pressOnEnter('login-phone', 'btn-send-otp');
  pressOnEnter('login-code', 'btn-verify-otp');

  document.addEventListener('passenger-auth-visibility', event => {
    if ((event as CustomEvent<{visible: boolean}>).detail.visible) delivery.refresh();
    else startOver();
  });
  // Hiding the tab leads here too, but then nothing is painted; on return the hint catches up at
  // once.
  document.addEventListener('visibilitychange', delivery.refresh);
  window.addEventListener('pagehide', cancelPassengerOtp);

  if (!page.PassengerIdentity) standIn();
}

/** Brings the form's older parts out, and takes away what only the identity script can do. */
function standIn() {
  const legacy = $('#identity-legacy');
  // Both have to go: with `inert` left on, the form would be visible but could not be used.
  if (legacy) Object.assign(legacy, {hidden: false, inert: false});
  const others = $('#identity-provider-actions');
  if (others) others.hidden = true;
}
