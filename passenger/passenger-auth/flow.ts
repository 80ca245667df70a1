import type {
  BrowserSignInStart,
  DeliveryStatus,
  PassengerAuthConfig,
  ServerStep,
  SessionGrant,
  StepAnswer,
} from '../../shared/records.ts';
import {createAttempts, PAGE_TIMERS, type Timers} from './attempts.ts';
import {
  ASKED,
  configCopy,
  type FlowMemory,
  type FlowStep,
  firstStep,
  type IdentityFlowState,
  isVerification,
  registrationOpen,
} from './flow-state.ts';
import {
  emailAddress,
  fullName,
  guestName,
  type Input,
  knownPassword,
  loginName,
  newPassword,
  normalizePhone,
  sixDigits,
  text,
  WrongInput,
} from './input.ts';

export type GoogleMode = 'web' | 'native';
export type FlowHaptic = 'selection' | 'confirm' | 'reject';
type Fields = Record<string, unknown>;

export interface IdentityFlowOptions extends Partial<Timers> {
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
  openGoogle?(start: BrowserSignInStart & {mode: GoogleMode}): void;
  haptic?(kind: FlowHaptic): void;
  now?(): number;
}

const BASE = '/api/auth/passenger';

const OPAQUE = /^[A-Za-z0-9_-]{43}$/;
export const isOpaqueToken = (value: unknown): value is string => typeof value === 'string' && OPAQUE.test(value);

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

const SAY = {
  offline: 'Няма интернет. Свържи се и опитай отново.',
  settling: 'Изчакваме предишната заявка. Опитай след малко.',
  unconfirmed: 'Входът не е потвърден. Опитай отново.',
  stuck: 'Не успяхме да продължим. Опитай отново.',
  codeExpired: 'Кодът изтече. Поискай нов код.',
  startOver: 'Времето за регистрация изтече. Въведи номера отново.',
  confirmEmail: 'Потвърди имейла отново.',
  registrationClosed: 'Регистрацията временно не е достъпна. Опитай по-късно.',
  noGuests: 'Временният достъп не е включен. Опитай по-късно.',
  noGoogle: 'Google не се отвори. Опитай отново.',
};

interface Refusal {
  /** Instead of the server's own words. */
  say: string;
  /** Where the passenger goes on; without it, the step stays. */
  from?: 'phone' | 'email_login';
  /** The consents were given for an identity that has to be confirmed again. */
  untick?: true;
}

const LAPSED: Refusal = {say: 'Времето за вход изтече. Въведи номера отново.', from: 'phone'};

/** The refusals that the client knows by name. */
const REFUSALS: Record<string, Refusal> = {
  AUTH_FLOW_EXPIRED: LAPSED,
  AUTH_FLOW_CHANGED: LAPSED,
  EMAIL_REGISTRATION_EXPIRED: {say: SAY.confirmEmail, from: 'email_login', untick: true},
  GOOGLE_FLOW_EXPIRED: {say: 'Входът с Google изтече. Продължи с Google отново.', from: 'phone', untick: true},
  AUTH_LEGAL_CHANGED: {say: 'Условията са обновени. Прегледай ги отново.', from: 'phone'},
  REGISTRATION_REQUIRED: {say: 'За този номер е необходима регистрация.'},
  GOOGLE_ACCOUNT_LINK_REQUIRED: {say: 'Този номер вече има акаунт. Влез с телефона и паролата си.'},
};

class FlowLapsed extends Error {
  readonly code: string;

  constructor(message: string, code: string) {
    super(message);
    this.code = code;
  }
}

/** Any answer of the sign-in paths. Its members are checked where they are used. */
type Answer = {[member in keyof (Omit<StepAnswer, 'step'> & SessionGrant)]?: unknown} & {step?: unknown};

const seconds = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value * 1000 : null);

export type IdentityFlow = ReturnType<typeof create>;

/**
 * The way of one passenger through sign-in or registration, without a screen. The server names every next step; the
 * flow checks the answer, moves there and reports. Its token and all that is typed stay in memory, and an outcome
 * that was overtaken by Back, a hidden form or another tab's session changes nothing.
 */
export function create({
  request,
  onState = () => {},
  onAuthenticated = () => {},
  clearSecrets = () => {},
  clearConsents = () => {},
  getSessionIdentity = () => null,
  visible = () => true,
  online = () => true,
  openGoogle = () => {
    throw new Error(SAY.noGoogle);
  },
  haptic = () => {},
  now = Date.now,
  schedule = PAGE_TIMERS.schedule,
  cancel = PAGE_TIMERS.cancel,
}: IdentityFlowOptions) {
  const state: FlowMemory = {...firstStep(), phone: '', busy: false, configLoading: true, config: null};
  let flowToken: string | null = null;
  let signInEmail: string | null = null;
  let waitingCompletion: string | null = null;
  let clock: unknown = null;
  let nextPoll = 0;
  let closed = false;

  const timers = {schedule, cancel};
  const steps = createAttempts({...timers, owner: getSessionIdentity});
  const reads = createAttempts({...timers, limit: 10_000});
  const polls = createAttempts({
    ...timers,
    limit: POLL.limit,
    owner: () => [steps.turn, getSessionIdentity(), flowToken].join(' '),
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
      return post(BASE + path, {flow_token: flowToken, ...body});
    }, receive);
  }

  function checkFlow() {
    if (flowToken && now() < state.flowExpiresAt) return;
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
      flowToken = null;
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
      flowToken = null;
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
        signInEmail !== null &&
        answer.email === signInEmail &&
        answer.purpose === 'registration' &&
        Boolean(answer.flow_token);
      if (!proven) throw new Error(SAY.confirmEmail);
    }
    if ('flow_token' in answer) acceptFlowToken(answer);
    const googleProfile = step === 'google_registration' ? profileFrom(answer) : state.googleProfile;

    if (step === 'email_registration') state.verifiedEmail = signInEmail;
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
    flowToken = null;
    signInEmail = null;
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
    flowToken = answer.flow_token;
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
    if (!closed && flowToken && isVerification(state.step) && counting) clock = schedule(tick, 1000);
  }

  function stopClock() {
    if (clock !== null) cancel(clock);
    clock = null;
  }

  function tick() {
    clock = null;
    if (!flowToken) return;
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
      const body = {flow_token: flowToken};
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

  // ---------- what the passenger does ----------

  async function submitPhone(value: unknown): Promise<boolean> {
    const phone = checked(() => normalizePhone(value));
    if (!phone || state.busy) return false;
    flowToken = null;
    Object.assign(state, {phone, phoneHint: phone, purpose: 'registration'});

    return ask<(() => void) | undefined>(
      async (post, stands) => {
        const direct = await post('/api/auth/pilot-login', {phone, app_role: 'passenger'}).catch(failure => {
          if ((failure as {status?: unknown}).status === 401) return null;
          throw failure;
        });
        if (!stands()) return undefined;
        // the server may know this number well enough to ask for nothing more
        if ((direct as {available?: unknown} | null)?.available === true && direct?.access_token)
          return () => enter(direct);
        const answer = await post(`${BASE}/start`, {phone});
        return () => {
          acceptFlowToken(answer ?? {});
          apply(answer?.step === 'registration' && guestsInstead() ? {...answer, step: 'guest'} : answer);
        };
      },
      goOn => goOn(),
    );
  }

  function signIn(value: unknown): Promise<boolean> | false {
    if (state.signInMethods) return refuse('Продължи с Google за този акаунт.');
    const password = checked(() => knownPassword(value));
    return password !== null && proceed('/login', {password});
  }

  function register(fields: Fields): Promise<boolean> | false {
    const {step, config, verifiedEmail, googleProfile} = state;
    const withGoogle = step === 'google_registration';
    const withEmail = step === 'email_registration';
    const legal = config?.legal ?? {};

    const body = checked(() => {
      const phone = withGoogle && normalizePhone(fields['phone']);
      const names = fullName(fields);
      const email = !withGoogle && emailAddress(withEmail ? verifiedEmail : fields['email']);
      if (fields['accepted_terms'] !== true || fields['acknowledged_privacy'] !== true) {
        throw new WrongInput('consents', 'Прегледай и потвърди условията и поверителността.');
      }
      const password = !withGoogle && newPassword(fields['password']);
      if (!registrationOpen(state) || !legal.terms_version || !legal.privacy_version) {
        const reasons = withGoogle
          ? [googleProfile?.registration_unavailable_reason, config?.google?.registration_unavailable_reason]
          : [config?.registration_unavailable_reason];
        throw new Error(reasons.find(Boolean) ?? SAY.registrationClosed);
      }
      const number = withEmail ? normalizePhone(fields['phone']) : phone;
      return {
        ...names,
        ...(number && {phone: number}),
        ...(email && {email}),
        ...(password && {password}),
        accepted_terms: true,
        acknowledged_privacy: true,
        terms_version: legal.terms_version,
        privacy_version: legal.privacy_version,
      };
    });
    if (!body || state.busy) return false;

    if (body.phone) Object.assign(state, {phone: body.phone, phoneHint: body.phone});
    return proceed(withGoogle ? '/google/register' : withEmail ? '/email/register' : '/register', body);
  }

  function verify(value: unknown): Promise<boolean> | false {
    const code = checked(() => sixDigits(value));
    if (!code || !isVerification(state.step)) return false;
    if (state.step === 'phone_verification') return proceed('/phone/verify', {code});
    if (state.purpose !== 'email_signin') return proceed('/email/verify', {code});
    if (now() >= state.flowExpiresAt) return refuse(SAY.codeExpired, 'code');
    return proceed('/email/sign-in/verify', {code, email: signInEmail});
  }

  function resend(): Promise<boolean> | false {
    const {step} = state;
    if (state.busy || now() < state.resendAt || !isVerification(step)) return false;
    if (step === 'email_verification' && state.purpose === 'email_signin') return requestEmailLogin(signInEmail);
    const path = step === 'phone_verification' ? '/phone/resend' : '/email/resend';
    return proceed(path, {}, answer => apply({step, ...answer}));
  }

  function recover(): Promise<boolean> | false {
    return state.step === 'password' && !state.signInMethods && proceed('/recovery');
  }

  function resetPassword(value: unknown): Promise<boolean> | false {
    if (state.step !== 'reset_password') return false;
    const password = checked(() => newPassword(value));
    return password !== null && proceed('/reset-password', {password});
  }

  /** Leaves the flow so far for a step of the client's own. */
  function open(step: FlowStep): true {
    flowToken = null;
    signInEmail = null;
    clearSecrets();
    change({step, error: ''});
    haptic('selection');
    return true;
  }

  function openEmailLogin(): boolean {
    return !state.busy && open('email_login');
  }

  function requestEmailLogin(value: unknown): Promise<boolean> | false {
    if (state.busy || (state.step !== 'email_login' && state.purpose !== 'email_signin')) return false;
    const email = checked(() => emailAddress(value));
    if (!email) return false;
    return ask(
      post => post(`${BASE}/email/sign-in/start`, {email}),
      answer => {
        if (answer?.step !== 'email_verification' || answer.purpose !== 'email_signin') {
          throw new Error(SAY.unconfirmed);
        }
        signInEmail = email;
        Object.assign(state, {purpose: 'email_signin', emailHint: ''});
        apply(answer, 'requested');
      },
    );
  }

  /** Accounts without a confirmed phone or e-mail: the grant must not claim more than that. */
  function enterUnverified(answer: Answer | null, mode: 'guest' | 'local_password', refusal: string) {
    const {auth_mode, user, verification} = (answer ?? {}) as Partial<SessionGrant>;
    const asExpected =
      auth_mode === mode &&
      user?.is_guest === true &&
      user.phone === null &&
      (mode === 'guest' || (user.local_account === true && user.role === 'passenger')) &&
      verification?.phone_verified === false &&
      verification.email_verified === false;
    if (!answer || !asExpected) throw new Error(refusal);
    enter(answer);
  }

  const enterGuest = (answer: Answer | null) =>
    enterUnverified(answer, 'guest', 'Временният достъп не е потвърден. Опитай отново.');

  function openGuest(): Promise<boolean> | boolean {
    if (state.busy) return false;
    if (state.config?.guest?.available !== true) return refuse(SAY.noGuests);
    if (state.config.guest.resume_available !== true) {
      leaveFlow();
      return open('guest');
    }

    return ask<Answer | null>(
      post =>
        post(`${BASE}/guest/resume`, {}).catch(failure => {
          if ((failure as {status?: unknown}).status === 401) return {step: 'guest'};
          throw failure;
        }),
      answer => {
        // What was begun ends with a good answer and not before: without one, the password can still be entered.
        if (answer?.step !== 'guest') enterGuest(answer);
        leaveFlow();
        if (answer?.step === 'guest') apply(answer);
      },
    );
  }

  function leaveFlow() {
    flowToken = null;
    waitingCompletion = null;
    Object.assign(state, {googleProfile: null, signInMethods: null});
  }

  function startGuest(fields: Fields): Promise<boolean> | false {
    if (state.step !== 'guest' || state.config?.guest?.available !== true) return refuse(SAY.noGuests);
    const body = checked(() => {
      const contact_phone = normalizePhone(fields['contact_phone']);
      return {...guestName(fields), contact_phone};
    });
    return body !== null && ask(post => post(`${BASE}/guest/start`, body), enterGuest);
  }

  function openLocal(kind: 'local_login' | 'local_register'): boolean {
    if (state.busy || !['local_login', 'local_register'].includes(kind)) return false;
    const {available, registration_available} = state.config?.local ?? {};
    if (available !== true || (kind === 'local_register' && registration_available !== true)) {
      return refuse('Създаването на акаунт временно не е достъпно.');
    }
    return open(kind);
  }

  const enterLocal = (answer: Answer | null) =>
    enterUnverified(answer, 'local_password', 'Входът не беше потвърден. Опитай отново.');

  function localLogin(fields: Fields): Promise<boolean> | false {
    if (state.step !== 'local_login') return false;
    const body = checked(() => ({
      login_name: loginName(fields['login_name'], 'Въведи потребителското си име.'),
      password: knownPassword(fields['password']),
    }));
    return body !== null && ask(post => post(`${BASE}/local/login`, body), enterLocal);
  }

  function localRegister(fields: Fields): Promise<boolean> | false {
    if (state.step !== 'local_register' || state.config?.local?.registration_available !== true) return false;
    const body = checked(() => ({
      contact_phone: normalizePhone(fields['contact_phone']),
      ...fullName(fields, 60),
      login_name: loginName(fields['login_name'], 'Потребителското име започва с латинска буква и има 4–32 знака.'),
      password: newPassword(fields['password']),
    }));
    return body !== null && ask(post => post(`${BASE}/local/register`, body), enterLocal);
  }

  function startGoogle(mode: GoogleMode = 'web'): Promise<boolean> | false {
    const {available, reason} = state.config?.google ?? {};
    if (available !== true) return refuse(reason || 'Входът с Google временно не е достъпен.');
    if (mode !== 'web' && mode !== 'native') return false;
    return ask(
      post => post(`${BASE}/google/start`, {mode}),
      answer => {
        const start = (answer ?? {}) as Partial<BrowserSignInStart>;
        if (!isOpaqueToken(start.browser_ticket) || typeof start.authorization_url !== 'string') {
          throw new Error(SAY.noGoogle);
        }
        clearSecrets();
        change({step: 'google_redirect', googleProfile: null});
        openGoogle({...(start as BrowserSignInStart), mode});
      },
    );
  }

  function completeGoogle(token: unknown): Promise<boolean> | false {
    if (!isOpaqueToken(token)) return refuse('Връзката за Google е невалидна. Започни входа отново.');
    if (!online()) {
      waitingCompletion = token;
      return refuse('Няма интернет. Свържи се, за да завършиш входа с Google.');
    }
    waitingCompletion = null;
    return ask(post => post(`${BASE}/google/complete`, {completion_token: token}));
  }

  function googleHandoffError(message: string) {
    if (state.step === 'phone' || state.step === 'google_redirect') refuse(message);
  }

  function reset() {
    steps.stop();
    flowToken = null;
    signInEmail = null;
    waitingCompletion = null;
    stopClock();
    clearSecrets();
    Object.assign(state, firstStep(), {busy: false});
  }

  /** Back to the first step; whatever still runs is dropped. */
  function invalidate() {
    reset();
    report();
  }

  function refresh() {
    if (closed) return;
    report();
    if (waitingCompletion && online() && visible()) void completeGoogle(waitingCompletion);
    void poll();
    armClock();
  }

  /** A refusal is an answer too, so every operation can be awaited. */
  const settled =
    <Args extends unknown[]>(operation: (...args: Args) => Promise<boolean> | boolean) =>
    async (...args: Args) =>
      operation(...args);

  return {
    snapshot,
    loadConfig,
    submitPhone,
    openEmailLogin,
    requestEmailLogin: settled(requestEmailLogin),
    openLocal,
    localLogin: settled(localLogin),
    localRegister: settled(localRegister),
    openGuest: settled(openGuest),
    startGuest: settled(startGuest),
    startGoogle: settled(startGoogle),
    completeGoogle: settled(completeGoogle),
    googleHandoffError,
    signIn: settled(signIn),
    register: settled(register),
    verify: settled(verify),
    resend: settled(resend),
    recover: settled(recover),
    resetPassword: settled(resetPassword),
    back() {
      haptic('selection');
      invalidate();
    },
    invalidate,
    refresh,
    destroy() {
      invalidate();
      closed = true;
      reads.stop();
      polls.stop();
    },
  };
}

const messageOf = (failure: unknown) => (failure instanceof Error ? failure.message : '');

const wrongInput = (failure: unknown) => (failure instanceof WrongInput ? failure.input : null);
