/*
 * Takes a passenger from a phone number, an email address, a login name or just a guest's details
 * to a session, over HTTP. The longer ways run as flows: one request opens a flow, and later ones
 * send its token back, are checked against the step the flow is on, and either move it on or end
 * it with a session. A flow adds a new account only after its codes are confirmed, from what it
 * has gathered by then. Local names, guests, the pilot login and the older phone sign-in use no
 * flow and begin a session directly. Flows and remembered guests live in memory, so a restart
 * forgets both.
 */
import type {FastifyInstance} from 'fastify';
import type {DirectSignInAnswer, FlowPurpose, ServerStep, SignInAnswer, StepAnswer} from '../../shared/records.ts';
import {Fields} from '../fields.ts';
import {Refusal} from '../refusal.ts';
import {
  type Accounts,
  emailAddress,
  newPassword,
  type PassengerAccount,
  passwordMatches,
  personName,
  phoneNumber,
  userRecord,
} from './accounts.ts';
import type {Codes} from './codes.ts';
import {LEGAL} from './legal.ts';
import {type Sessions, token} from './sessions.ts';

const FLOW_LIFE = 900; // s

/** One passenger's way through the sign-in steps; what is proven so far stays on the server. */
interface Flow {
  token: string;
  /**
   * Milliseconds since the epoch, set once at opening. Moving to another step or resending a code
   * does not extend it.
   */
  expiresAt: number;
  step: ServerStep;
  /**
   * Steers what a confirmed code leads to: `recovery` goes on to a new password, `email_signin` to
   * the account with that address or to registration.
   */
  purpose: FlowPurpose;
  phone: string | null;
  email: string | null;
  /** The account that is being signed in to or recovered. */
  account: PassengerAccount | null;
  /** Names and password of the account that is being registered. */
  draft: {first_name: string; last_name: string; password: string | null} | null;
  /**
   * When true, confirming the phone creates the account at once instead of sending a code to the
   * email as well.
   */
  emailProven: boolean;
  linkedIdentity: string | null;
}

export interface SignInParts {
  accounts: Accounts;
  sessions: Sessions;
  codes: Codes;
  /**
   * Switches the pilot login on. The account must also be marked `direct`, so neither is enough
   * alone.
   */
  directSignIn: boolean;
}

export class SignInFlows {
  readonly #flows = new Map<string, Flow>();

  /**
   * Expired flows are swept out only here, whenever a new one opens, so `continue` still has to
   * check the time itself. `begin` is spread last and replaces the defaults. A flow lives 900 *
   * 1000 = 900,000 ms.
   */
  open(begin: Partial<Flow>): Flow {
    const now = Date.now();
    for (const [key, {expiresAt}] of this.#flows) if (expiresAt < now) this.#flows.delete(key);
    const flow: Flow = {
      token: token(),
      expiresAt: now + FLOW_LIFE * 1000,
      step: 'registration',
      purpose: 'registration',
      phone: null,
      email: null,
      account: null,
      draft: null,
      emailProven: false,
      linkedIdentity: null,
      ...begin,
    };
    this.#flows.set(flow.token, flow);
    return flow;
  }

  /** The flow that a request continues; a request from a step that the flow has left is refused. */
  continue(body: Fields, ...steps: ServerStep[]): Flow {
    // An unknown token and an expired one get the same 410, so a client that returns after its
    // flow was closed simply has to start again.
    const flow = this.#flows.get(body.text('flow_token'));
    if (!flow || flow.expiresAt < Date.now()) {
      // The code follows the step that the request was meant for, not the one the flow is on.
      const code = steps.includes('email_registration') ? 'EMAIL_REGISTRATION_EXPIRED' : 'AUTH_FLOW_EXPIRED';
      throw new Refusal(410, 'Времето за вход изтече.', code);
    }
    if (!steps.includes(flow.step)) throw new Refusal(409, 'Входът е продължен другаде.', 'AUTH_FLOW_CHANGED');
    return flow;
  }

  /**
   * After this the token is unknown, and a repeated request with it gets the 410 of `continue`.
   */
  close(flow: Flow): void {
    this.#flows.delete(flow.token);
  }
}

/** Names the next step and what the screen shows on it. */
export function step(flow: Flow, name: ServerStep, more: StepAnswer = {}): StepAnswer {
  // The flow moves before the answer is built, and from here on requests for the former step get a
  // 409. A null phone or email adds no hint, and `more` comes last, so its fields win. With 0.3 s
  // left the time rounds to 0 and is raised to 1, so the client never reads a flow as having no
  // time left.
  flow.step = name;
  return {
    step: name,
    flow_token: flow.token,
    flow_expires_in_s: Math.max(1, Math.round((flow.expiresAt - Date.now()) / 1000)),
    purpose: flow.purpose,
    ...(flow.phone && {phone_hint: maskedPhone(flow.phone)}),
    ...(flow.email && {email_hint: maskedEmail(flow.email)}),
    ...more,
  };
}

/**
 * Keeps the first four and last three characters: +359000000123 becomes "+359 ••• 123".
 */
const maskedPhone = (phone: string) => `${phone.slice(0, 4)} ••• ${phone.slice(-3)}`;
const maskedEmail = (email: string) => email.replace(/^(.).*@/, '$1•••@');

/**
 * `startService` hands the same `flows` to `registerBrowserConsent`, so both work with one set of
 * flows.
 */
export function registerSignIn(server: FastifyInstance, parts: SignInParts & {flows: SignInFlows}): void {
  const {accounts, sessions, codes, directSignIn, flows} = parts;
  const base = '/api/auth/passenger';

  // The step changes after sending, so if `codes.send` throws, the flow stays where it was. The
  // code is tied to the phone text itself, which `/phone/verify` must pass on unchanged.
  function sendPhoneCode(flow: Flow): StepAnswer {
    const phone = flow.phone ?? '';
    codes.send(phone);
    return step(flow, 'phone_verification', codes.delivery(phone));
  }

  function sendEmailCode(flow: Flow): StepAnswer {
    const email = flow.email ?? '';
    codes.send(email);
    return step(flow, 'email_verification', codes.delivery(email));
  }

  // Closing comes first, so one flow yields at most one session.
  function finish(flow: Flow, account: PassengerAccount): SignInAnswer {
    flows.close(flow);
    return sessions.begin(account);
  }

  // Needs the draft that one of the register routes left in the flow; a flow without one is
  // refused. The confirmed number also becomes the contact number.
  function createAccount(flow: Flow): SignInAnswer {
    if (!flow.draft) throw new Refusal(409, 'Входът е продължен другаде.', 'AUTH_FLOW_CHANGED');
    const account = accounts.add({
      ...flow.draft,
      phone: flow.phone,
      contact_phone: flow.phone,
      email: flow.email,
      linked_identity: flow.linkedIdentity,
    });
    return finish(flow, account);
  }

  // Both consents must be the JSON value true; the text "true" is refused. The versions must match
  // the current ones, so a passenger who read older terms gets a 409 with its own code and has to
  // look again.
  function checkConsents(body: Fields): void {
    if (body.raw('accepted_terms') !== true || body.raw('acknowledged_privacy') !== true) {
      throw new Refusal(422, 'Прегледай и потвърди условията и поверителността.');
    }
    if (body.text('terms_version') !== LEGAL.terms.version || body.text('privacy_version') !== LEGAL.privacy.version) {
      throw new Refusal(409, 'Условията са обновени. Прегледай ги отново.', 'AUTH_LEGAL_CHANGED');
    }
  }

  // Expects a password that `newPassword` has already passed, or null for an account that signs in
  // through a linked identity.
  const draft = (body: Fields, password: string | null) => ({
    first_name: personName(body.text('first_name')),
    last_name: personName(body.text('last_name')),
    password,
  });

  // A switched-off service, an unknown number and an unmarked account all get the same `available:
  // false`.
  server.post('/api/auth/pilot-login', async (request): Promise<DirectSignInAnswer> => {
    const account = accounts.find('phone', phoneNumber(new Fields(request.body).text('phone')));
    return directSignIn && account?.direct ? {available: true, ...sessions.begin(account)} : {available: false};
  });

  // The order of the cases matters: an account with both a password and a linked identity is asked
  // for the password, and one with neither gets a code by phone.
  server.post(`${base}/start`, async (request): Promise<StepAnswer> => {
    const phone = phoneNumber(new Fields(request.body).text('phone'));
    const account = accounts.find('phone', phone) ?? null;
    const flow = flows.open({phone, account});
    if (!account) return step(flow, 'registration');
    if (account.password) return step(flow, 'password');
    if (account.linked_identity) return step(flow, 'password', {sign_in_methods: ['google']});
    return sendPhoneCode(flow);
  });

  // A wrong password leaves the flow on its step, so the passenger can try again until it expires.
  server.post(`${base}/login`, async (request): Promise<SignInAnswer> => {
    const body = new Fields(request.body);
    const flow = flows.continue(body, 'password');
    if (!flow.account || !passwordMatches(flow.account, body.secret('password'))) {
      throw new Refusal(422, 'Паролата не е вярна. Опитай отново.');
    }
    return finish(flow, flow.account);
  });

  // Takes the email from the account, as that decides the length of the way: with one, both phone
  // and email must be confirmed; without one, the phone code leads straight to the new password.
  server.post(`${base}/recovery`, async (request): Promise<StepAnswer> => {
    const flow = flows.continue(new Fields(request.body), 'password');
    flow.purpose = 'recovery';
    flow.email = flow.account?.email ?? null;
    return sendPhoneCode(flow);
  });

  server.post(`${base}/reset-password`, async (request): Promise<SignInAnswer> => {
    const body = new Fields(request.body);
    const flow = flows.continue(body, 'reset_password');
    if (!flow.account) throw new Refusal(409, 'Входът е продължен другаде.', 'AUTH_FLOW_CHANGED');
    // The account object is changed in place. If `newPassword` refuses, the old password stays and
    // the flow remains open for another try.
    flow.account.password = newPassword(body.secret('password'));
    return finish(flow, flow.account);
  });

  // The phone was stored by `/start`. The flow is written to only after the checks, so a refused
  // form can be sent again on the same step.
  server.post(`${base}/register`, async (request): Promise<StepAnswer> => {
    const body = new Fields(request.body);
    const flow = flows.continue(body, 'registration');
    checkConsents(body);
    const email = emailAddress(body.text('email'));
    if (accounts.find('email', email)) throw new Refusal(409, 'Този имейл вече се използва.');
    flow.draft = draft(body, newPassword(body.secret('password')));
    flow.email = email;
    return sendPhoneCode(flow);
  });

  // The mirror of `/register`: here the email is already proven and the phone is new, so it is the
  // number that must not belong to an account yet.
  server.post(`${base}/email/register`, async (request): Promise<StepAnswer> => {
    const body = new Fields(request.body);
    const flow = flows.continue(body, 'email_registration');
    checkConsents(body);
    const phone = phoneNumber(body.text('phone'));
    if (accounts.find('phone', phone)) throw new Refusal(409, 'Този номер вече има акаунт. Влез с телефона си.');
    flow.draft = draft(body, newPassword(body.secret('password')));
    flow.phone = phone;
    return sendPhoneCode(flow);
  });

  server.post(`${base}/google/register`, async (request): Promise<StepAnswer> => {
    const body = new Fields(request.body);
    const flow = flows.continue(body, 'google_registration');
    checkConsents(body);
    const phone = phoneNumber(body.text('phone'));
    if (accounts.find('phone', phone)) {
      throw new Refusal(409, 'Този номер вече има акаунт.', 'GOOGLE_ACCOUNT_LINK_REQUIRED');
    }
    flow.draft = draft(body, null);
    flow.phone = phone;
    return sendPhoneCode(flow);
  });

  server.post(`${base}/phone/verify`, async (request): Promise<SignInAnswer> => {
    const body = new Fields(request.body);
    const flow = flows.continue(body, 'phone_verification');
    // The result is not read, so only an exception from `check` stops a wrong code. The same holds
    // for the other verify routes.
    codes.check(flow.phone ?? '', body.text('code'));
    // Recovery must be tested before the account, because a recovering flow has one too and would
    // otherwise be signed in without setting a new password.
    if (flow.purpose === 'recovery') return flow.email ? sendEmailCode(flow) : step(flow, 'reset_password');
    if (flow.account) return finish(flow, flow.account);
    return flow.emailProven ? createAccount(flow) : sendEmailCode(flow);
  });

  server.post(`${base}/email/verify`, async (request): Promise<SignInAnswer> => {
    const body = new Fields(request.body);
    const flow = flows.continue(body, 'email_verification');
    codes.check(flow.email ?? '', body.text('code'));
    // A flow opened for email sign-in can be on this step as well, but it has no draft, so
    // `createAccount` refuses it.
    return flow.purpose === 'recovery' ? step(flow, 'reset_password') : createAccount(flow);
  });

  server.post(`${base}/phone/resend`, async request =>
    sendPhoneCode(flows.continue(new Fields(request.body), 'phone_verification')),
  );

  server.post(`${base}/email/resend`, async request =>
    sendEmailCode(flows.continue(new Fields(request.body), 'email_verification')),
  );

  server.post(`${base}/phone/status`, async request => {
    const flow = flows.continue(new Fields(request.body), 'phone_verification');
    // Picks two fields by name, so that a `dev_code` does not get into the answer.
    const {delivery_status, expires_in_s} = codes.delivery(flow.phone ?? '');
    return {delivery_status, expires_in_s};
  });

  // Does not look for an account, so the answer is the same kind for known and unknown addresses.
  server.post(`${base}/email/sign-in/start`, async (request): Promise<StepAnswer> => {
    const email = emailAddress(new Fields(request.body).text('email'));
    return sendEmailCode(flows.open({email, purpose: 'email_signin'}));
  });

  server.post(`${base}/email/sign-in/verify`, async (request): Promise<SignInAnswer> => {
    const body = new Fields(request.body);
    const flow = flows.continue(body, 'email_verification');
    const email = emailAddress(body.text('email'));
    // Registration and recovery use the same step, so the purpose is checked too, and the address
    // sent must be the one the code went to.
    if (flow.purpose !== 'email_signin' || flow.email !== email) {
      throw new Refusal(409, 'Потвърди имейла отново.', 'AUTH_FLOW_CHANGED');
    }
    codes.check(email, body.text('code'));
    const account = accounts.find('email', email);
    if (account) return finish(flow, account);
    // Nobody has this address yet, so the flow turns into a registration. The email counts as
    // proven and `/phone/verify` will not ask for it again.
    flow.purpose = 'registration';
    flow.emailProven = true;
    return step(flow, 'email_registration', {email});
  });

  server.post(`${base}/local/login`, async request => {
    const body = new Fields(request.body);
    // Lowercased as in `/local/register`, so "Ivan" finds "ivan".
    const account = accounts.find('login_name', body.text('login_name').toLowerCase());
    if (!account || !passwordMatches(account, body.secret('password'))) {
      throw new Refusal(422, 'Името или паролата не са верни.');
    }
    return sessions.begin(account);
  });

  server.post(`${base}/local/register`, async request => {
    const body = new Fields(request.body);
    const login_name = body.text('login_name').toLowerCase();
    // One letter and 3 to 31 more characters make 4 to 32: "ivan" passes, "iva" and "1van" do not.
    if (!/^[a-z][a-z0-9._-]{3,31}$/.test(login_name)) {
      throw new Refusal(422, 'Потребителското име започва с латинска буква и има 4–32 знака.');
    }
    const password = newPassword(body.secret('password'));
    const account = accounts.add({...draft(body, password), kind: 'local', login_name, contact_phone: contact(body)});
    return sessions.begin(account);
  });

  // A guest has nothing to sign in with, so the browser remembers the account in a cookie that no script can read.
  const remembered = new Map<string, PassengerAccount>();
  // `token()` must give exactly 43 characters of this set, or no guest is found again. The start
  // of the pattern keeps a cookie whose name merely ends in `ostrel_guest` from matching.
  const guestOf = (cookies = '') => remembered.get(/(?:^|; )ostrel_guest=([\w-]{43})/.exec(cookies)?.[1] ?? '');

  server.post(`${base}/guest/resume`, async request => {
    const account = guestOf(request.headers.cookie);
    if (!account) throw new Refusal(401, 'Няма запазен временен достъп.');
    return sessions.begin(account);
  });

  server.post(`${base}/guest/start`, async (request, reply) => {
    const body = new Fields(request.body);
    const account = accounts.add({...guestNames(body), kind: 'guest', contact_phone: contact(body)});
    const key = token();
    remembered.set(key, account);
    // The browser keeps the cookie for 2,592,000 s, which is 30 days, and sends it only to
    // addresses under `base`, where `/guest/resume` and `/config` read it.
    reply.header('Set-Cookie', `ostrel_guest=${key}; Path=${base}; Max-Age=2592000; HttpOnly; SameSite=Strict`);
    return sessions.begin(account);
  });

  server.put(`${base}/guest/contact`, async request => {
    const account = sessions.require(request);
    if (account.kind === 'full') throw new Refusal(403, 'Отвори отново профила си.');
    const body = new Fields(request.body);
    // The new values are all checked before `assign` runs, so a refused one changes nothing. A
    // last name left out becomes null and replaces the former one.
    Object.assign(account, guestNames(body), {contact_phone: contact(body)});
    return {user: userRecord(account)};
  });

  server.get(`${base}/config`, async request => ({
    registration_available: true,
    legal: {
      terms_version: LEGAL.terms.version,
      privacy_version: LEGAL.privacy.version,
      terms_url: LEGAL.terms.path,
      privacy_url: LEGAL.privacy.path,
      ready: true,
    },
    google: {available: true, registration_available: true},
    guest: {available: true, resume_available: Boolean(guestOf(request.headers.cookie))},
    local: {available: true, registration_available: true},
    email_signin: {available: true},
  }));

  // The older sign-in, which knows a phone number and an SMS code only.

  server.post('/api/auth/otp/request', async request => {
    const phone = phoneNumber(new Fields(request.body).text('phone'));
    codes.send(phone);
    return {challenge_id: token(), ...codes.delivery(phone)};
  });

  server.post('/api/auth/otp-status', async request => {
    const {dev_code: _, ...delivery} = codes.delivery(phoneNumber(new Fields(request.body).text('phone')));
    return delivery;
  });

  // Signs in and registers in one: a number without an account gets one under a general name, but
  // only after its code was checked.
  server.post('/api/auth/otp/verify', async request => {
    const body = new Fields(request.body);
    const phone = phoneNumber(body.text('phone'));
    codes.check(phone, body.text('code'));
    const account = accounts.find('phone', phone) ?? accounts.add({first_name: 'Пътник', phone, contact_phone: phone});
    return sessions.begin(account);
  });
}

const contact = (body: Fields) => phoneNumber(body.text('contact_phone'));

const guestNames = (body: Fields) => ({
  first_name: personName(body.text('first_name')),
  last_name: personName(body.text('last_name'), {required: false}) || null,
});
