/*
 * Sends the sign-in flow's requests and turns each answer, refusal or lapse into the next step or
 * a message. `ask` runs one piece of work at a time and hands its outcome to `apply`, unless the
 * caller gives another receiver, or to `fail`; `proceed` does the same with the flow's token
 * added. Changes go into the shared `progress` first and then to the screen, as a snapshot,
 * through `report`. The configuration is read beside this, under attempts of its own, and
 * `destroy` ends everything for good.
 */
import type {DeliveryStatus, PassengerAuthConfig, SessionGrant} from '../../shared/records.ts';
import {steadyNow} from '../../shared/steady-clock.ts';
import {createAttempts, PAGE_TIMERS, type Timers} from './attempts.ts';
import {createCodeClock} from './code-clock.ts';
import {ASKED, configCopy, type FlowStep, guestsInstead, type IdentityFlowState, isVerification} from './flow-state.ts';
import type {Input} from './input.ts';
import {createProgress} from './progress.ts';
import {FlowLapsed, LAPSED, messageOf, REFUSALS, SAY, wrongInput} from './refusals.ts';
import {type Answer, codeIn, flowIn, profileIn, sessionIn, stepIn} from './server-answer.ts';

type FlowHaptic = 'selection' | 'confirm' | 'reject';
export type Fields = Record<string, unknown>;

export interface FlowCoreOptions extends Partial<Timers> {
  /** Fails with the server's refusal, its `status` and `code` included. */
  request(method: 'GET' | 'POST', path: string, body: unknown, options: {signal: AbortSignal}): Promise<unknown>;
  /** The reason is `clock` when only the countdowns have moved. */
  onState?(state: IdentityFlowState, reason?: 'clock'): void;
  onAuthenticated?(grant: SessionGrant): void;
  clearSecrets?(): void;
  clearConsents?(): void;
  getSessionIdentity?(): string | null;
  /** Nothing is reported or polled while the form is out of sight. */
  visible?(): boolean;
  online?(): boolean;
  haptic?(kind: FlowHaptic): void;
  now?(): number;
}

export const BASE = '/api/auth/passenger';

export type FlowCore = ReturnType<typeof createFlowCore>;

/**
 * What all ways in have in common: one request at a time, and what follows from the server's answers. The flow's token
 * and all that is typed stay in memory, and an outcome that was overtaken by Back, a hidden form or another tab's
 * session changes nothing.
 */
export function createFlowCore({
  request,
  onState = () => {},
  onAuthenticated = () => {},
  clearSecrets = () => {},
  clearConsents = () => {},
  getSessionIdentity = () => null,
  visible = () => true,
  online = () => true,
  haptic = () => {},
  now = steadyNow,
  schedule = PAGE_TIMERS.schedule,
  cancel = PAGE_TIMERS.cancel,
}: FlowCoreOptions) {
  const progress = createProgress();
  const {state, held} = progress;
  let closed = false;

  const timers = {schedule, cancel};
  // A separate set from `reads`, so that a configuration being loaded neither blocks a sign-in
  // step nor is dropped when the flow starts over.
  const steps = createAttempts({...timers, owner: getSessionIdentity});
  const reads = createAttempts({...timers, limit: 10_000});
  const clock = createCodeClock({
    ...timers,
    progress,
    steps,
    askDelivery: (flow_token, signal) =>
      request('POST', `${BASE}/phone/status`, {flow_token}, {signal}) as Promise<Answer | null>,
    getSessionIdentity,
    visible,
    now,
    report,
    giveUp(message) {
      // In this order, because starting over empties the message that `refuse` sets.
      reset();
      refuse(message);
    },
  });

  function snapshot(): IdentityFlowState {
    // Rounded up, so a countdown shows 0 only when the moment has come: 2300 ms left give 3, and a
    // past moment or 0 gives 0.
    const left = (moment: number) => Math.max(0, Math.ceil((moment - now()) / 1000));
    return {
      ...state,
      config: state.config && configCopy(state.config),
      online: online(),
      resendAfter: left(state.resendAt),
      codeExpiresIn: left(state.codeExpiresAt),
    };
  }

  function report(reason?: 'clock') {
    // Changes made while the form is hidden stay in `progress`; `refresh` brings the screen up to
    // date.
    if (!closed && visible()) onState(snapshot(), reason);
  }

  /** Says why nothing was sent. */
  function refuse(message: string, wrong: Input | null = null): false {
    progress.refuse(message, wrong);
    report();
    return false;
  }

  /** The checked input, or null after its message was shown. */
  function checked<Value>(read: () => Value): Value | null {
    try {
      return read();
    } catch (failure) {
      refuse(messageOf(failure), wrongInput(failure));
      return null;
    }
  }

  // ---------- one request at a time ----------

  type Post = (path: string, body: unknown) => Promise<Answer | null>;

  /** Work answers undefined when it found itself overtaken between two of its calls. */
  async function ask<Outcome = Answer | null>(
    work: (post: Post, stands: () => boolean) => Promise<Outcome>,
    receive: (answer: Exclude<Outcome, undefined>) => void = answer => apply(answer as Answer),
  ): Promise<boolean> {
    // A second tap is ignored without a word, while a request that was given up but has not ended
    // gets its own message below.
    if (closed || steps.running) return false;
    if (!online()) return refuse(SAY.offline);
    if (steps.settling) return refuse(SAY.settling);

    const attempt = steps.begin();
    const {signal, stands} = attempt;
    progress.beginRequest();
    report();
    try {
      const answer = await attempt.wait(() =>
        work((path, body) => request('POST', path, body, {signal}) as Promise<Answer | null>, stands),
      );
      // Undefined means that the work stopped itself; null is an answer, though an empty one, and
      // goes on to `receive`.
      if (!stands() || answer === undefined) return false;
      // Inside the try, so an answer that `receive` throws over is shown by `fail` like a refusal
      // from the server.
      receive(answer as Exclude<Outcome, undefined>);
      return true;
    } catch (failure) {
      if (stands()) fail(failure);
      return false;
    } finally {
      if (attempt.end()) {
        progress.endRequest();
        report();
      }
    }
  }

  /** Continues the server's flow from the step that the passenger sees. */
  function proceed(path: string, body: Fields = {}, receive?: (answer: Answer | null) => void): Promise<boolean> {
    return ask(async post => {
      // Checked within the work, so that a lapsed flow reaches `fail` and nothing is sent.
      checkFlow();
      return post(BASE + path, {flow_token: held.flowToken, ...body});
    }, receive);
  }

  function checkFlow() {
    if (held.flowToken && now() < state.flowExpiresAt) return;
    // An address proven by a code has to be proven again, so this case goes back to the e-mail and
    // not to the phone number.
    if (state.step === 'email_registration') throw new FlowLapsed(SAY.confirmEmail, 'EMAIL_REGISTRATION_EXPIRED');
    throw new FlowLapsed(SAY.startOver, 'AUTH_FLOW_EXPIRED');
  }

  function fail(failure: unknown) {
    const {code, status} = (failure ?? {}) as {code?: unknown; status?: unknown};
    // Own keys only: a code such as `toString` would otherwise find an inherited function.
    const known = typeof code === 'string' && Object.hasOwn(REFUSALS, code) ? REFUSALS[code] : undefined;
    // A 422 without a known code is pinned to what the step asks for: in `phone_verification` it
    // marks the code field.
    let wrong = wrongInput(failure) ?? (status === 422 && !known ? (ASKED[state.step] ?? null) : null);
    let error = known?.say ?? (messageOf(failure) || SAY.stuck);

    if (known === LAPSED && state.step === 'email_verification' && state.purpose === 'email_signin') {
      // The step and its address stay, so that a new code can be requested at once.
      progress.loseCode();
      [error, wrong] = [SAY.codeExpired, 'code'];
    } else if (code === 'AUTH_LEGAL_CHANGED' && state.step.endsWith('registration')) {
      // what was typed stays; only the new texts have to be read
      wrong = 'consents';
      clearConsents();
      // Not awaited, so the message appears at once; `loadConfig` turns its own failures into
      // false.
      void loadConfig();
    } else if (known?.from) {
      if (known.untick) clearConsents();
      reset(known.from);
    }
    haptic('reject');
    refuse(error, wrong);
  }

  // ---------- the server's answers ----------

  function apply(received: Answer | null, delivery?: DeliveryStatus) {
    const answer = received ?? {};
    if (answer.step === 'google_existing_account') {
      clearSecrets();
      progress.meetExistingAccount(
        'Вече имаш профил с този имейл. Влез по обичайния начин, после свържи Google от профила си.',
      );
      report();
      return;
    }
    // One token is enough to be taken as a grant, so half a pair is refused by `sessionIn` and not
    // read as a step.
    if (answer.access_token || answer.refresh_token) {
      enter(answer);
      return;
    }

    const step = stepIn(answer);
    // Checked before the flow is held: an answer about another address leaves the step and its
    // token usable for another try.
    if (step === 'email_registration' && !provesEmail(answer)) throw new Error(SAY.confirmEmail);
    // Without the key the flow held so far goes on; with the key, even an undefined token is
    // checked and refused.
    if ('flow_token' in answer) progress.holdFlow(flowIn(answer, now()));
    const googleProfile = step === 'google_registration' ? profileIn(answer) : state.googleProfile;

    if (step === 'email_registration' || step === 'google_registration') clearConsents();
    const {sign_in_methods: methods, phone_hint, email_hint, purpose} = answer;
    // `['google']` alone counts; `['google', 'password']` gives null.
    const googleOnly = step === 'password' && Array.isArray(methods) && methods.length === 1 && methods[0] === 'google';
    progress.reach({
      step,
      googleProfile,
      signInMethods: googleOnly ? ['google'] : null,
      ...(typeof phone_hint === 'string' && {phoneHint: phone_hint.slice(0, 40)}),
      ...(typeof email_hint === 'string' && {emailHint: email_hint.slice(0, 254)}),
      ...((purpose === 'registration' || purpose === 'recovery') && {purpose}),
    });
    if (isVerification(step)) progress.sendCode(codeIn(answer, now(), delivery));

    clearSecrets();
    report();
    clock.arm();
    haptic('confirm');
  }

  /** Whether the address that may now register is the one whose code was entered. */
  function provesEmail({email, purpose, flow_token}: Answer): boolean {
    // The server's word is compared with the address that this client asked a code for, so both
    // must agree before registration opens.
    return (
      state.step === 'email_verification' &&
      state.purpose === 'email_signin' &&
      held.signInEmail !== null &&
      email === held.signInEmail &&
      purpose === 'registration' &&
      Boolean(flow_token)
    );
  }

  function enter(answer: Answer) {
    // Throws for an incomplete grant before anything is cleared, so what was typed stays for
    // another try.
    const grant = sessionIn(answer);
    clearSecrets();
    progress.enterAccount();
    clock.disarm();
    report();
    haptic('confirm');
    onAuthenticated(grant);
  }

  // ---------- the configuration ----------

  async function loadConfig(): Promise<boolean> {
    if (closed || reads.running) return false;
    const attempt = reads.begin();
    const {signal} = attempt;
    progress.beginConfig();
    report();
    try {
      const config = (await attempt.wait(() => request('GET', `${BASE}/config`, undefined, {signal}))) as
        | PassengerAuthConfig
        | null
        | undefined;
      if (!attempt.stands()) return false;

      const versions = ({legal}: PassengerAuthConfig) => `${legal?.terms_version} ${legal?.privacy_version}`;
      const next = config && typeof config === 'object' ? config : null;
      // From '1 1' to '2 1' the consents go. After a failed read the old configuration is null, so
      // the next good one also counts as new.
      if (versions(state.config ?? {}) !== versions(next ?? {})) clearConsents();
      progress.keepConfig(next);
      if (state.step === 'registration' && guestsInstead(state)) {
        progress.registerAsGuest();
        clearSecrets();
      }
      return true;
    } catch {
      if (attempt.stands()) progress.keepConfig(null);
      return false;
    } finally {
      if (attempt.end()) {
        progress.endConfig();
        report();
      }
    }
  }

  // ---------- leaving ----------

  function reset(step?: FlowStep) {
    // Stopped first, so that no answer to the old flow can land in the new one.
    steps.stop();
    clock.disarm();
    clearSecrets();
    progress.startOver(step);
  }

  /** Back to the first step; whatever still runs is dropped. */
  function invalidate() {
    reset();
    report();
  }

  /** `resume` goes on with what had to wait until the form could be used again. */
  function refresh(resume: () => void) {
    if (closed) return;
    report();
    if (online() && visible()) resume();
    clock.wake();
  }

  /** Leaves the flow so far for a step of the client's own. */
  function open(step: FlowStep): true {
    clearSecrets();
    progress.open(step);
    report();
    haptic('selection');
    return true;
  }

  return {
    progress,
    snapshot,
    report,
    online,
    now,
    clearSecrets,
    refuse,
    checked,
    ask,
    proceed,
    apply,
    enter,
    open,
    loadConfig,
    invalidate,
    refresh,
    back() {
      haptic('selection');
      invalidate();
    },
    destroy() {
      // Before `closed` is set, because `report` is silent afterwards and the screen would keep
      // the old step.
      invalidate();
      closed = true;
      reads.stop();
      clock.stop();
    },
  };
}
