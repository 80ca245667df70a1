/*
 * Drives the whole sign-in flow from outside, through its public calls, snapshots and hooks,
 * against a scripted server and with fake timers. `setUp` records each request and either answers
 * it at once from `replies` or leaves it open for the test to answer or refuse later, which is how
 * overtaken answers are staged. `at` loads the configuration and then brings a flow to a named
 * step by submitting a number, and `shown` reduces a snapshot to its step and message. Timers fire
 * only when a test advances them.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {PassengerAuthConfig} from '../../shared/records.ts';
import {create, type IdentityFlow, type IdentityFlowOptions} from './flow.ts';

/**
 * Exactly the 43 characters that `isOpaqueToken` demands.
 */
const TOKEN = 'f'.repeat(43);
const GRANT = {access_token: 'a', refresh_token: 'r', user: {id: 'maria', role: 'passenger'}};
const CONFIG: PassengerAuthConfig = {
  registration_available: true,
  legal: {terms_version: '1', privacy_version: '1', ready: true},
  google: {available: true, registration_available: true},
  guest: {available: true},
  local: {available: true, registration_available: true},
  email_signin: {available: true},
};
const PHONE = '0888 000 001';

/**
 * `more` comes last, so a case can replace any default; `flow_token: undefined` keeps the key in
 * the answer, which is not the same as leaving it out.
 */
const step = (name: string, more: object = {}) => ({step: name, flow_token: TOKEN, flow_expires_in_s: 900, ...more});
const refusal = (status: number, message = 'Отказ', code?: string) => Object.assign(new Error(message), {status, code});

interface Call {
  path: string;
  body: Record<string, unknown>;
  signal: AbortSignal;
  answer(value: unknown): void;
  refuse(failure: unknown): void;
}

/** A server whose answers come when the test gives them; `replies` answers a path at once. */
function setUp({config = CONFIG, ...options}: Partial<IdentityFlowOptions> & {config?: PassengerAuthConfig} = {}) {
  const calls: Call[] = [];
  // By default the first question finds nothing, so `submitPhone` goes on to `/start`.
  const replies: Record<string, unknown> = {'/config': config, '/api/auth/pilot-login': {available: false}};
  const device = {online: true, visible: true, session: null as string | null};
  const hooks = {onState: vi.fn(), onAuthenticated: vi.fn(), clearSecrets: vi.fn(), clearConsents: vi.fn()};
  const flow = create({
    request: (_method, address, body, {signal}) => {
      // Only the passenger prefix is cut off: `/login` is short for the address under it, while
      // `/api/auth/pilot-login` stays whole.
      const path = address.replace('/api/auth/passenger', '');
      const call = new Promise((answer, refuse) => {
        // The signal is recorded but not obeyed, so an aborted request stays open until the test
        // ends it.
        calls.push({path, body: body as Call['body'], signal, answer, refuse});
      });
      // Looked up by key and not by value, because null is a reply too; deleting the key leaves
      // the next call open.
      if (!(path in replies)) return call;
      const reply = replies[path];
      return reply instanceof Error ? Promise.reject(reply) : Promise.resolve(reply);
    },
    online: () => device.online,
    visible: () => device.visible,
    getSessionIdentity: () => device.session,
    ...hooks,
    ...options,
  });
  const newest = (path: string) => {
    const call = calls.findLast(one => one.path === path);
    if (!call) throw new Error(`Nothing was sent to ${path}.`);
    return call;
  };
  // Configuration reads are left out, as they run beside the flow and would blur the order of its
  // requests.
  const sent = () => calls.map(({path}) => path).filter(path => path !== '/config');
  return {flow, calls, replies, device, newest, sent, ...hooks};
}

/** A flow that the server has led to the step. */
async function at(name: string, more: object = {}, options: Parameters<typeof setUp>[0] = {}) {
  const setup = setUp(options);
  await setup.flow.loadConfig();
  setup.replies['/start'] = step(name, more);
  await setup.flow.submitPhone(PHONE);
  // Only the mocks forget the way here; `sent()` still lists the requests that led to the step.
  vi.clearAllMocks();
  return setup;
}

const shown = (flow: IdentityFlow) => {
  const {step: present, error} = flow.snapshot();
  return [present, error];
};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a number that the server knows well enough signs in without a code', async () => {
  const {flow, replies, sent, onAuthenticated} = setUp();
  replies['/api/auth/pilot-login'] = {available: true, ...GRANT};
  expect(await flow.submitPhone(PHONE)).toBe(true);
  expect(sent()).toEqual(['/api/auth/pilot-login']);
  expect(onAuthenticated).toHaveBeenCalledWith(expect.objectContaining(GRANT));
});

test('only a 401 of the first question goes on to an ordinary flow', async () => {
  const {flow, replies, sent} = setUp();
  replies['/start'] = step('password');
  // A 429 stops at the phone step with the server's words and no `/start`; the 401 below lets the
  // same number go on.
  replies['/api/auth/pilot-login'] = refusal(429, 'Твърде много опити.');
  await flow.submitPhone(PHONE);
  expect(shown(flow)).toEqual(['phone', 'Твърде много опити.']);

  replies['/api/auth/pilot-login'] = refusal(401);
  await flow.submitPhone(PHONE);
  expect(shown(flow)).toEqual(['password', '']);
  expect(sent()).toEqual(['/api/auth/pilot-login', '/api/auth/pilot-login', '/start']);
});

// The number step stays in each case. The bounds are probed from outside: 42 characters where 43
// are needed, no seconds at all, and 1801 seconds, where `step` passes with 900.
test.each([
  ['no token', {flow_token: undefined}],
  ['a short token', {flow_token: 'f'.repeat(42)}],
  ['no time left', {flow_expires_in_s: 0}],
  ['too long a life', {flow_expires_in_s: 1801}],
])('a flow with %s is not entered', async (_, wrong) => {
  const {flow} = await at('password', wrong);
  expect(shown(flow)).toEqual(['phone', 'Входът не е потвърден. Опитай отново.']);
});

test.each([
  ['guests are let in', CONFIG, 'guest'],
  ['guests are not', {...CONFIG, guest: {available: false}}, 'registration'],
])('with registration closed and a new number, %s', async (_, config, expected) => {
  // The server answers with `registration` both times; the client turns it into the guest step
  // where the configuration lets guests in.
  const {flow} = await at('registration', {}, {config: {...config, registration_available: false}});
  expect(flow.snapshot().step).toBe(expected);
});

test.each([
  ['another role', {...GRANT, user: {id: 'd', role: 'driver'}}],
  ['no refresh token', {...GRANT, refresh_token: ''}],
  ['no user', {...GRANT, user: null}],
])('a grant with %s opens no session', async (_, grant) => {
  const {flow, replies, onAuthenticated} = await at('password');
  // The grant is `GRANT` with one part spoilt, and the password step stays so that the passenger
  // can try again.
  replies['/login'] = grant;
  expect(await flow.signIn('secret')).toBe(false);
  expect(shown(flow)).toEqual(['password', 'Входът не е потвърден. Опитай отново.']);
  expect(onAuthenticated).not.toHaveBeenCalled();
});

test.each<[string, (setup: Awaited<ReturnType<typeof at>>) => void]>([
  ['back', ({flow}) => flow.back()],
  ['a hidden form', ({flow}) => flow.invalidate()],
  ['a session of another tab', ({device}) => void Object.assign(device, {session: 'other'})],
  ['the end', ({flow}) => flow.destroy()],
])('an answer that %s has overtaken changes nothing, a refusal included', async (_, overtake) => {
  // Every way of overtaking is tried against a grant and against a 500, since either could still
  // change the screen.
  for (const finish of ['answer', 'refuse'] as const) {
    const setup = await at('password');
    const {flow, newest, onAuthenticated} = setup;
    const result = flow.signIn('secret');
    overtake(setup);
    // Taken after overtaking, because `back` itself moves the flow to another step.
    const before = shown(flow);
    newest('/login')[finish](finish === 'answer' ? GRANT : refusal(500));
    expect(await result).toBe(false);
    expect(shown(flow)).toEqual(before);
    expect(onAuthenticated).not.toHaveBeenCalled();
    expect(flow.snapshot().busy).toBe(false);
  }
});

test('a number given up between its two questions never starts a flow', async () => {
  const {flow, replies, newest, sent} = setUp();
  // The first question now stays open, which leaves room for `back` before its answer would lead
  // to `/start`.
  delete replies['/api/auth/pilot-login'];
  const result = flow.submitPhone(PHONE);
  flow.back();
  newest('/api/auth/pilot-login').answer({available: false});
  await result;
  expect(sent()).toEqual(['/api/auth/pilot-login']);
});

test('a request is given up after 20 s, and the next one waits until it has really ended', async () => {
  const {flow, replies, newest} = await at('password');
  const slow = flow.signIn('secret');
  expect(await flow.signIn('again')).toBe(false);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await slow).toBe(false);
  expect(flow.snapshot().error).toBe('Връзката се забави. Опитай отново.');
  expect(newest('/login').signal.aborted).toBe(true);

  // The mock server has not let go of the aborted request, so this one is held back with a
  // message.
  await flow.signIn('secret');
  expect(flow.snapshot().error).toBe('Изчакваме предишната заявка. Опитай след малко.');
  newest('/login').refuse(refusal(0));
  // No time passes; this only lets the waiting promise callbacks run.
  await vi.advanceTimersByTimeAsync(0);
  replies['/login'] = GRANT;
  expect(await flow.signIn('secret')).toBe(true);
});

test('without a network nothing is sent and what to do is said', async () => {
  const {flow, device, sent} = await at('password');
  device.online = false;
  const before = sent().length;
  await flow.signIn('secret');
  expect(shown(flow)).toEqual(['password', 'Няма интернет. Свържи се и опитай отново.']);
  expect(sent()).toHaveLength(before);
});

// Four codes bring a message of the client's own in place of the server's words; `toString`, a
// name that ordinary objects inherit, must count as unknown and keep them.
test.each([
  ['AUTH_FLOW_EXPIRED', 'phone', 'Времето за вход изтече. Въведи номера отново.'],
  ['AUTH_FLOW_CHANGED', 'phone', 'Времето за вход изтече. Въведи номера отново.'],
  ['AUTH_LEGAL_CHANGED', 'registration', 'Условията са обновени. Прегледай ги отново.'],
  ['REGISTRATION_REQUIRED', 'registration', 'За този номер е необходима регистрация.'],
  ['toString', 'registration', 'Думите на сървъра.'],
])('the refusal %s leads to the step %s', async (code, expected, message) => {
  const {flow, replies} = await at('registration');
  replies['/register'] = refusal(409, 'Думите на сървъра.', code);
  await flow.register(NEWCOMER);
  expect(shown(flow)).toEqual([expected, message]);
});

/**
 * Spaces and capitals in the e-mail let a test below see that the checked form is sent. The test
 * above may use this constant because its callback runs after the whole module has been evaluated.
 */
const NEWCOMER = {
  first_name: 'Ивана',
  last_name: 'Стоянова',
  email: ' Ivana@Example.com ',
  password: 'lyulyak-26',
  phone: '',
  accepted_terms: true,
  acknowledged_privacy: true,
};

test.each([
  ['a name of digits', {last_name: '42'}, 'Въведи име и фамилия.'],
  ['markup', {first_name: '<b>Ива</b>'}, 'Въведи име и фамилия.'],
  ['half an address', {email: 'ivana@example'}, 'Въведи валиден имейл адрес.'],
  ['no consent', {accepted_terms: false}, 'Прегледай и потвърди условията и поверителността.'],
  ['nine characters', {password: '123456789'}, 'Паролата трябва да е между 10 и 128 знака.'],
])('a registration with %s is not sent', async (_, wrong, message) => {
  const {flow, sent} = await at('registration');
  await flow.register({...NEWCOMER, ...wrong});
  expect(shown(flow)).toEqual(['registration', message]);
  expect(sent()).not.toContain('/register');
});

test('a registration carries the checked values and the versions that were agreed to', async () => {
  const {flow, newest} = await at('registration');
  // Not awaited, since nothing answers `/register` here; the body is there at once because the
  // request goes out before the first wait.
  void flow.register(NEWCOMER);
  expect(newest('/register').body).toEqual({
    flow_token: TOKEN,
    first_name: 'Ивана',
    last_name: 'Стоянова',
    email: 'ivana@example.com',
    password: 'lyulyak-26',
    accepted_terms: true,
    acknowledged_privacy: true,
    terms_version: '1',
    privacy_version: '1',
  });
});

test('new versions of the terms take the consents back, the same ones leave them', async () => {
  const {flow, replies, clearConsents} = await at('registration');
  await flow.loadConfig();
  expect(clearConsents).not.toHaveBeenCalled();
  // One of the two versions is enough: '1 1' becomes '2 1'.
  replies['/config'] = {...CONFIG, legal: {terms_version: '2', privacy_version: '1'}};
  await flow.loadConfig();
  expect(clearConsents).toHaveBeenCalledOnce();
});

// ---------- codes ----------

const CODE = {delivery_status: 'queued', resend_after_s: 30, expires_in_s: 300};

test('an SMS that is queued is asked after every 3 s, and its code can only get younger', async () => {
  const {flow, replies, device, newest, sent} = await at('phone_verification', CODE);
  const polls = () => sent().filter(path => path === '/phone/status').length;
  // This answer neither takes `queued` back to `requested` nor lengthens the code's life: after
  // one second 299 of the 300 seconds are left, not 900.
  replies['/phone/status'] = {delivery_status: 'requested', expires_in_s: 900};
  await vi.advanceTimersByTimeAsync(1000);
  expect(polls()).toBe(1);
  expect(flow.snapshot()).toMatchObject({deliveryStatus: 'queued', codeExpiresIn: 299});

  device.visible = false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(polls()).toBe(1);
  device.visible = true;
  // The next question stays open, so that it can be answered after `back`.
  delete replies['/phone/status'];
  await vi.advanceTimersByTimeAsync(2000);
  expect(polls()).toBe(2);

  const late = newest('/phone/status');
  flow.back();
  late.answer({delivery_status: 'failed'});
  await vi.advanceTimersByTimeAsync(0);
  expect(flow.snapshot().deliveryStatus).toBeNull();
});

test('the countdown reports each second and ends a flow whose time is over', async () => {
  // The flow ends after 5 s, long before its code would at 300 s, so the flow's end is what the
  // last part sees.
  const {flow, onState} = await at('phone_verification', {...CODE, delivery_status: 'submitted', flow_expires_in_s: 5});
  await vi.advanceTimersByTimeAsync(2000);
  expect(onState.mock.calls.map(([, reason]) => reason)).toEqual(['clock', 'clock']);
  // Two seconds on, 30 and 300 have become 28 and 298; a resend is still too early.
  expect(flow.snapshot()).toMatchObject({resendAfter: 28, codeExpiresIn: 298});
  expect(await flow.resend()).toBe(false);

  await vi.advanceTimersByTimeAsync(3000);
  expect(shown(flow)).toEqual(['phone', 'Времето за регистрация изтече. Въведи номера отново.']);
  expect(vi.getTimerCount()).toBe(0);
});

test('a code is sent as its six digits, or not at all', async () => {
  const {flow, newest, sent} = await at('phone_verification', CODE);
  // Five digits once the spaces are gone, so it is refused before sending.
  await flow.verify('12 34 5');
  expect(flow.snapshot().error).toBe('Въведи шестцифрения код.');
  expect(sent()).not.toContain('/phone/verify');
  void flow.verify(' 12 34 56 ');
  expect(newest('/phone/verify').body).toEqual({flow_token: TOKEN, code: '123456'});
});

/**
 * Leads a flow to the e-mail code, with a flow life of 200 s that is shorter than the 300 s of the
 * code.
 */
async function emailCode(email = 'iva@example.com') {
  const setup = setUp();
  await setup.flow.loadConfig();
  setup.flow.openEmailLogin();
  setup.replies['/email/sign-in/start'] = step('email_verification', {
    purpose: 'email_signin',
    expires_in_s: 300,
    flow_expires_in_s: 200, // it ends while the code still counts down
  });
  await setup.flow.requestEmailLogin(email);
  return setup;
}

test('an e-mail without an account may register, if it is the one whose code was entered', async () => {
  const {flow, replies} = await emailCode();
  const answer = step('email_registration', {purpose: 'registration', email: 'other@example.com'});
  replies['/email/sign-in/verify'] = answer;
  await flow.verify('123456');
  expect(shown(flow)).toEqual(['email_verification', 'Потвърди имейла отново.']);

  // The refusal kept the step and its token, so the right address can still be accepted.
  replies['/email/sign-in/verify'] = {...answer, email: 'iva@example.com'};
  await flow.verify('123456');
  expect(flow.snapshot()).toMatchObject({step: 'email_registration', verifiedEmail: 'iva@example.com'});

  // One second past the 900 s that `step` grants; registration then goes back to the e-mail and
  // not to the number.
  await vi.advanceTimersByTimeAsync(901_000);
  await flow.register({...NEWCOMER, phone: PHONE});
  expect(shown(flow)).toEqual(['email_login', 'Потвърди имейла отново.']);
});

test('the time of an e-mail code runs out without throwing the passenger back', async () => {
  const {flow, sent} = await emailCode();
  // Past both the 200 s of the flow and the 300 s of the code, yet the step stays and a resend
  // works.
  await vi.advanceTimersByTimeAsync(901_000);
  expect(flow.snapshot()).toMatchObject({step: 'email_verification', deliveryStatus: 'expired'});
  await flow.verify('123456');
  expect(flow.snapshot().error).toBe('Кодът изтече. Поискай нов код.');
  expect(sent()).not.toContain('/email/sign-in/verify');
  expect(await flow.resend()).toBe(true);
});

test('an e-mail sign-in that the server has given up asks for a new code, not for a phone number', async () => {
  const {flow, replies} = await emailCode();
  // At the registration step the same code leads back to the number; here the step stays and only
  // the code is lost.
  replies['/email/sign-in/verify'] = refusal(410, 'Край', 'AUTH_FLOW_EXPIRED');
  await flow.verify('123456');
  expect(shown(flow)).toEqual(['email_verification', 'Кодът изтече. Поискай нов код.']);
  expect(await flow.resend()).toBe(true);
});

// ---------- other ways in ----------

test('an account with Google only takes no password', async () => {
  const {flow, sent} = await at('password', {sign_in_methods: ['google']});
  await flow.signIn('secret');
  expect(flow.snapshot().error).toBe('Продължи с Google за този акаунт.');
  expect(await flow.recover()).toBe(false);
  expect(sent()).not.toContain('/login');
});

test('a guest comes back in, or starts anew where nothing is remembered', async () => {
  const config = {...CONFIG, guest: {available: true, resume_available: true}};
  const {flow, replies, onAuthenticated} = setUp({config});
  await flow.loadConfig();
  // A 401 means that there is no guest to resume, so the guest step opens without a message.
  replies['/guest/resume'] = refusal(401);
  await flow.openGuest();
  expect(shown(flow)).toEqual(['guest', '']);

  const guest = {id: 'g', role: 'passenger', is_guest: true, phone: null};
  const grant = {...GRANT, auth_mode: 'guest', user: guest};
  // A guest grant that claims a verified phone is refused; the one below, with both flags false,
  // is the single sign-in counted at the end.
  replies['/guest/start'] = {...grant, verification: {phone_verified: true, email_verified: false}};
  await flow.startGuest({first_name: 'Гост', contact_phone: PHONE});
  expect(flow.snapshot().error).toBe('Временният достъп не е потвърден. Опитай отново.');
  replies['/guest/start'] = {...grant, verification: {phone_verified: false, email_verified: false}};
  await flow.startGuest({first_name: 'Гост', contact_phone: PHONE});
  expect(onAuthenticated).toHaveBeenCalledOnce();
});

test('a guest sign-in that fails leaves the password step as it was', async () => {
  const config = {...CONFIG, guest: {available: true, resume_available: true}};
  const {flow, replies, onAuthenticated} = await at('password', {}, {config});
  replies['/guest/resume'] = refusal(503);
  await flow.openGuest();
  expect(shown(flow)).toEqual(['password', 'Отказ']);
  // The failed resume must not have cost the flow its state, or this password could not be sent.
  replies['/login'] = GRANT;
  await flow.signIn('sedem-tepeta');
  expect(onAuthenticated).toHaveBeenCalledOnce();
});

test('a Google return without a network is completed when it is back', async () => {
  const {flow, device, replies, sent} = setUp();
  device.online = false;
  await flow.completeGoogle(TOKEN);
  expect(flow.snapshot().error).toBe('Няма интернет. Свържи се, за да завършиш входа с Google.');
  device.online = true;
  device.visible = false;
  // Online but hidden: the return is still kept, and nothing goes out yet.
  flow.refresh();
  expect(sent()).toEqual([]);

  device.visible = true;
  replies['/google/complete'] = {step: 'google_existing_account'};
  flow.refresh();
  await vi.advanceTimersByTimeAsync(0);
  expect(flow.snapshot().error).toMatch(/^Вече имаш профил с този имейл/);
  // The return was used up by the first try, so another refresh sends nothing.
  flow.refresh();
  expect(sent()).toEqual(['/google/complete']);
});

test('a browser that does not open is said on the step that waits for it', async () => {
  const {flow, replies} = setUp({
    openGoogle() {
      // Fails after the server has answered `/google/start`, when the flow already waits on
      // `google_redirect`.
      throw new Error('Браузърът не се отвори.');
    },
  });
  await flow.loadConfig();
  replies['/google/start'] = {browser_ticket: TOKEN, authorization_url: '/'};
  await flow.startGoogle();
  expect(shown(flow)).toEqual(['google_redirect', 'Браузърът не се отвори.']);
});

test('an unreadable answer is a failure, not silence', async () => {
  const {flow, replies} = await at('password');
  // Null is a reply that arrived, so this tests the reading of an answer and not a lost request.
  replies['/login'] = null;
  await flow.signIn('secret');
  expect(shown(flow)).toEqual(['password', 'Не успяхме да продължим. Опитай отново.']);
});
