import type {DeliveryStatus, PassengerAuthConfig, ServerStep, SessionGrant, StepAnswer} from '../../shared/records.ts';
import {createAttempts, PAGE_TIMERS, type Timers} from './attempts.ts';
import {
  ASKED,
  configCopy,
  type FlowMemory,
  type FlowStep,
  firstStep,
  type IdentityFlowState,
  isOpaqueToken,
  isVerification,
} from './flow-state.ts';
import {type Input, text} from './input.ts';
import {FlowLapsed, LAPSED, messageOf, REFUSALS, SAY, wrongInput} from './refusals.ts';

export type FlowHaptic = 'selection' | 'confirm' | 'reject';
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

const SERVER_STEPS: ReadonlySet<unknown> = new Set<ServerStep>([
  'password',
  'registration',
  'phone_verification',
  'email_verification',
  'reset_password',
  'google_registration',
  'google_redirect',
  'guest',
  'local_login',
  'local_register',
  'email_login',
  'email_registration',
]);

const DELIVERIES: ReadonlySet<unknown> = new Set<DeliveryStatus>([
  'queued',
  'submitted',
  'failed',
  'expired',
  'unknown',
  'requested',
]);

const FLOW_LIFE = 1800; // s, at most
const POLL = {every: 3000, limit: 6000}; // ms

/** Any answer of the sign-in paths. Its members are checked where they are used. */
export type Answer = {[member in keyof (Omit<StepAnswer, 'step'> & SessionGrant)]?: unknown} & {step?: unknown};

const seconds = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value * 1000 : null);

/** What the ways in share and no snapshot shows. */
interface Held {
  flowToken: string | null;
  /** Where the code went with which the passenger signs in. */
  signInEmail: string | null;
  /** Google's word, which came while there was no network. */
  waitingCompletion: string | null;
}

export type FlowCore = ReturnType<typeof createFlowCore>;

/**
 * What all ways in have in common: one request at a time, the server's answers, the countdowns and the configuration.
 * The flow's token and all that is typed stay in memory, and an outcome that was overtaken by Back, a hidden form or
 * another tab's session changes nothing.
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
  now = Date.now,
  schedule = PAGE_TIMERS.schedule,
  cancel = PAGE_TIMERS.cancel,
}: FlowCoreOptions) {
  const state: FlowMemory = {...firstStep(), phone: '', busy: false, configLoading: true, config: null};
  const held: Held = {flowToken: null, signInEmail: null, waitingCompletion: null};
  let clock: unknown = null;
  let nextPoll = 0;
  let closed = false;

  const timers = {schedule, cancel};
  const steps = createAttempts({...timers, owner: getSessionIdentity});
  const reads = createAttempts({...timers, limit: 10_000});
  const polls = createAttempts({
    ...timers,
    limit: POLL.limit,
    owner: () => [steps.turn, getSessionIdentity(), held.flowToken].join(' '),
  });

  function snapshot(): IdentityFlowState {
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
    if (!closed && visible()) onState(snapshot(), reason);
  }

  function change(next: Partial<FlowMemory>) {
    Object.assign(state, next);
    report();
  }

  /** Says why nothing was sent. */
  function refuse(message: string, wrong: Input | null = null): false {
    change({error: message, wrong});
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
    if (closed || steps.running) return false;
    if (!online()) return refuse(SAY.offline);
    if (steps.settling) return refuse(SAY.settling);

    const attempt = steps.begin();
    const {signal, stands} = attempt;
    change({busy: true, error: ''});
    try {
      const answer = await attempt.wait(() =>
        work((path, body) => request('POST', path, body, {signal}) as Promise<Answer | null>, stands),
      );
      if (!stands() || answer === undefined) return false;
      receive(answer as Exclude<Outcome, undefined>);
      return true;
    } catch (failure) {
      if (stands()) fail(failure);
      return false;
    } finally {
      if (attempt.end()) change({busy: false});
    }
  }

  /** Continues the server's flow from the step that the passenger sees. */
  function proceed(path: string, body: Fields = {}, receive?: (answer: Answer | null) => void): Promise<boolean> {
    return ask(async post => {
      checkFlow();
      return post(BASE + path, {flow_token: held.flowToken, ...body});
    }, receive);
  }

  function checkFlow() {
    if (held.flowToken && now() < state.flowExpiresAt) return;
    if (state.step === 'email_registration') throw new FlowLapsed(SAY.confirmEmail, 'EMAIL_REGISTRATION_EXPIRED');
    throw new FlowLapsed(SAY.startOver, 'AUTH_FLOW_EXPIRED');
  }

  function fail(failure: unknown) {
    const {code, status} = (failure ?? {}) as {code?: unknown; status?: unknown};
    const known = typeof code === 'string' && Object.hasOwn(REFUSALS, code) ? REFUSALS[code] : undefined;
    let wrong = wrongInput(failure) ?? (status === 422 && !known ? (ASKED[state.step] ?? null) : null);
    let error = known?.say ?? (messageOf(failure) || SAY.stuck);

    if (known === LAPSED && state.step === 'email_verification' && state.purpose === 'email_signin') {
      // a new code to the same address is all that it takes
      held.flowToken = null;
      Object.assign(state, {flowExpiresAt: 0, codeExpiresAt: 0, resendAt: 0});
      [error, wrong] = [SAY.codeExpired, 'code'];
    } else if (code === 'AUTH_LEGAL_CHANGED' && state.step.endsWith('registration')) {
      // what was typed stays; only the new texts have to be read
      wrong = 'consents';
      clearConsents();
      void loadConfig();
    } else if (known?.from) {
      if (known.untick) clearConsents();
      reset();
      state.step = known.from;
    }
    haptic('reject');
    change({error, wrong});
  }

  // ---------- the server's answers ----------

  function apply(received: Answer | null, delivery?: DeliveryStatus) {
    const answer = received ?? {};
    if (answer.step === 'google_existing_account') {
      held.flowToken = null;
      clearSecrets();
      change({
        step: 'phone',
        signInMethods: null,
        googleProfile: null,
        deliveryStatus: null,
        error: 'Вече имаш профил с този имейл. Влез по обичайния начин, после свържи Google от профила си.',
        wrong: null,
      });
      return;
    }
    if (answer.access_token || answer.refresh_token) {
      enter(answer);
      return;
    }

    if (!SERVER_STEPS.has(answer.step)) throw new Error(SAY.stuck);
    const step = answer.step as ServerStep;
    if (step === 'email_registration') {
      const proven =
        state.step === 'email_verification' &&
        state.purpose === 'email_signin' &&
        held.signInEmail !== null &&
        answer.email === held.signInEmail &&
        answer.purpose === 'registration' &&
        Boolean(answer.flow_token);
      if (!proven) throw new Error(SAY.confirmEmail);
    }
    if ('flow_token' in answer) acceptFlowToken(answer);
    const googleProfile = step === 'google_registration' ? profileFrom(answer) : state.googleProfile;

    if (step === 'email_registration') state.verifiedEmail = held.signInEmail;
    if (step === 'email_registration' || step === 'google_registration') clearConsents();
    const methods = answer.sign_in_methods;
    const googleOnly = step === 'password' && Array.isArray(methods) && methods.length === 1 && methods[0] === 'google';
    Object.assign(state, {
      step,
      error: '',
      googleProfile,
      signInMethods: googleOnly ? ['google'] : null,
      deliveryStatus: null,
      ...(typeof answer.phone_hint === 'string' && {phoneHint: answer.phone_hint.slice(0, 40)}),
      ...(typeof answer.email_hint === 'string' && {emailHint: answer.email_hint.slice(0, 254)}),
      ...((answer.purpose === 'registration' || answer.purpose === 'recovery') && {purpose: answer.purpose}),
    } satisfies Partial<FlowMemory>);
    if (isVerification(step)) takeDelivery(answer, delivery);

    clearSecrets();
    report();
    armClock();
    haptic('confirm');
  }

  function enter(answer: Answer) {
    const {access_token, refresh_token} = answer;
    const user = answer.user as Partial<SessionGrant['user']> | undefined;
    const whole = [access_token, refresh_token, user?.id].every(part => typeof part === 'string' && part !== '');
    if (!whole || user?.role !== 'passenger') throw new Error(SAY.unconfirmed);

    clearSecrets();
    held.flowToken = null;
    held.signInEmail = null;
    stopClock();
    change({step: 'authenticated', busy: false, error: '', deliveryStatus: null, verifiedEmail: null});
    haptic('confirm');
    onAuthenticated(answer as unknown as SessionGrant);
  }

  function acceptFlowToken(answer: Answer) {
    const life = seconds(answer.flow_expires_in_s ?? answer.expires_in_s);
    if (!isOpaqueToken(answer.flow_token) || life === null || life <= 0 || life > FLOW_LIFE * 1000) {
      throw new Error(SAY.unconfirmed);
    }
    held.flowToken = answer.flow_token;
    state.flowExpiresAt = now() + life;
  }

  function profileFrom(answer: Answer): FlowMemory['googleProfile'] {
    const {email, email_proof} = answer;
    if (typeof email !== 'string' || email.length > 254 || (email_proof !== 'google' && email_proof !== 'email_code')) {
      throw new Error('Google профилът не е потвърден. Опитай отново.');
    }
    return {
      email,
      email_proof,
      first_name: text(answer.first_name).slice(0, 100),
      last_name: text(answer.last_name).slice(0, 100),
      registration_available: answer.registration_available === true,
      registration_unavailable_reason: text(answer.registration_unavailable_reason),
    };
  }

  function takeDelivery(answer: Answer, status: unknown = answer.delivery_status) {
    const resend = seconds(answer.resend_after_s);
    const life = seconds(answer.expires_in_s);
    state.deliveryStatus = DELIVERIES.has(status) ? (status as DeliveryStatus) : 'unknown';
    if (resend !== null) state.resendAt = now() + Math.max(0, resend);
    if (life !== null) state.codeExpiresAt = now() + Math.max(0, life);
    state.devCode = typeof answer.dev_code === 'string' ? answer.dev_code : null;
    state.deliveryMessage = (text(answer.delivery_message) || text(answer.message)).slice(0, 300);
  }

  // ---------- countdowns, and the delivery of an SMS ----------

  function armClock() {
    stopClock();
    const counting = state.resendAt > now() || state.codeExpiresAt > now() || state.deliveryStatus === 'queued';
    if (!closed && held.flowToken && isVerification(state.step) && counting) clock = schedule(tick, 1000);
  }

  function stopClock() {
    if (clock !== null) cancel(clock);
    clock = null;
  }

  function tick() {
    clock = null;
    if (!held.flowToken) return;
    if (now() >= state.flowExpiresAt && state.purpose !== 'email_signin') {
      reset();
      change({error: SAY.startOver});
      return;
    }
    if (now() >= state.codeExpiresAt) state.deliveryStatus = 'expired';
    report('clock');
    void poll();
    armClock();
  }

  async function poll() {
    const due = state.step === 'phone_verification' && state.deliveryStatus === 'queued' && now() >= nextPoll;
    if (!due || closed || polls.running || steps.running || steps.settling || !visible()) return;
    try {
      checkFlow();
    } catch (failure) {
      reset();
      change({error: messageOf(failure), wrong: null});
      return;
    }

    nextPoll = now() + POLL.every;
    const attempt = polls.begin();
    try {
      const body = {flow_token: held.flowToken};
      const answer = await attempt.wait(
        () => request('POST', `${BASE}/phone/status`, body, {signal: attempt.signal}) as Promise<Answer | null>,
      );
      if (!attempt.stands() || state.step !== 'phone_verification') return;
      const {delivery_status: status, expires_in_s} = answer ?? {};
      const life = seconds(expires_in_s);
      if (life !== null) state.codeExpiresAt = Math.min(state.codeExpiresAt, now() + life);
      if (DELIVERIES.has(status) && status !== 'requested') state.deliveryStatus = status as DeliveryStatus;
      report();
    } catch {
      // the next poll asks again
    } finally {
      attempt.end();
    }
  }

  // ---------- the configuration ----------

  /** With registration closed, a new number can still ride as a guest. */
  const guestsInstead = () => state.config?.registration_available !== true && state.config?.guest?.available === true;

  async function loadConfig(): Promise<boolean> {
    if (closed || reads.running) return false;
    const attempt = reads.begin();
    const {signal} = attempt;
    change({configLoading: true});
    try {
      const config = (await attempt.wait(() => request('GET', `${BASE}/config`, undefined, {signal}))) as
        | PassengerAuthConfig
        | null
        | undefined;
      if (!attempt.stands()) return false;

      const versions = ({legal}: PassengerAuthConfig) => `${legal?.terms_version} ${legal?.privacy_version}`;
      const next = config && typeof config === 'object' ? config : null;
      if (versions(state.config ?? {}) !== versions(next ?? {})) clearConsents();
      state.config = next;
      if (state.step === 'registration' && guestsInstead()) {
        Object.assign(state, {step: 'guest', error: ''});
        clearSecrets();
      }
      return true;
    } catch {
      if (attempt.stands()) state.config = null;
      return false;
    } finally {
      if (attempt.end()) change({configLoading: false});
    }
  }

  function reset() {
    steps.stop();
    held.flowToken = null;
    held.signInEmail = null;
    held.waitingCompletion = null;
    stopClock();
    clearSecrets();
    Object.assign(state, firstStep(), {busy: false});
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
    void poll();
    armClock();
  }

  /** Leaves the flow so far for a step of the client's own. */
  function open(step: FlowStep): true {
    held.flowToken = null;
    held.signInEmail = null;
    clearSecrets();
    change({step, error: ''});
    haptic('selection');
    return true;
  }

  return {
    state,
    held,
    snapshot,
    online,
    now,
    clearSecrets,
    change,
    refuse,
    checked,
    ask,
    proceed,
    apply,
    acceptFlowToken,
    enter,
    open,
    guestsInstead,
    loadConfig,
    invalidate,
    refresh,
    back() {
      haptic('selection');
      invalidate();
    },
    destroy() {
      invalidate();
      closed = true;
      reads.stop();
      polls.stop();
    },
  };
}
