// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {pageMarkup} from '../../build/page-markup.ts';
import type {ApiClient} from '../../shared/lib/api-client.ts';
import {page} from '../../shared/page-scope.ts';
import type {NativeIdentity, Surroundings} from './native-shell.ts';
import {mount} from './screen.ts';

/**
 * Script and link tags are cut out, so the document gets bare markup with nothing to run or fetch,
 * and the form is bound only by the mount call in open.
 */
const MARKUP = pageMarkup().replace(/<script[\s\S]*?<\/script>|<link[^>]*>/g, '');
/**
 * One ticket stands in for the flow token, the browser ticket and the token in the return address.
 */
const TICKET = 't'.repeat(43);
const CONFIG = {
  registration_available: true,
  legal: {terms_version: '1', privacy_version: '1', ready: true},
  google: {available: true},
  local: {available: true, registration_available: true},
};
/**
 * A life of 900 s lies within the 1800 s that flowIn accepts; zero or anything longer would be
 * refused as unconfirmed.
 */
const step = (name: string) => ({step: name, flow_token: TICKET, flow_expires_in_s: 900});

interface Setting {
  onAuthenticated?(): void;
  onGoogleLinked?(result: {ok: boolean; message?: string}): void;
  session?: object;
}

/** The form as a passenger finds it, with a server that answers at once. */
async function open(
  answers: Record<string, unknown> = {},
  {onAuthenticated = () => {}, onGoogleLinked = () => {}, session = {}}: Setting = {},
) {
  document.body.innerHTML = MARKUP;
  const root = document.getElementById('s-login') as HTMLElement;
  root.classList.add('visible');
  const replies: Record<string, unknown> = {'/api/auth/pilot-login': {available: false}, '/config': CONFIG, ...answers};
  // Answers are keyed by the path without its passenger prefix; a path outside that prefix, such
  // as the pilot login, keeps its full name. An Error in the table is thrown, a promise is waited
  // for, and a path without an entry answers undefined.
  const ask = async (path: string) => {
    const reply = replies[path.replace('/api/auth/passenger', '')];
    if (reply instanceof Error) throw reply;
    return reply;
  };
  // The session comes last, so that a test can replace the signed-out defaults above it.
  const api = {accessToken: null, sessionIdentity: null, user: null, get: ask, post: ask, ...session};
  const flow = mount({root, api: api as unknown as ApiClient, onAuthenticated, onGoogleLinked});
  if (!flow) throw new Error('The form did not mount.');
  // No time passes here, but the pending promises settle, so a configuration that is answered at
  // once is in place before the test goes on.
  await vi.advanceTimersByTimeAsync(0);
  return flow;
}

const get = <E extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as E;
const submit = (id: string) => get<HTMLFormElement>(id).dispatchEvent(new Event('submit', {cancelable: true}));
/**
 * The names of all panels in sight, so that comparing with a list of one also proves that no
 * second panel is open.
 */
const shown = () =>
  [...document.querySelectorAll<HTMLElement>('[data-identity-step]')]
    .filter(panel => !panel.hidden)
    .map(panel => panel.dataset['identityStep']);

beforeEach(() => void vi.useFakeTimers());
// The bridge hangs on the page scope, which outlives a test; left there, it would turn the next
// form into one inside a native shell.
afterEach(() => {
  delete (page as Surroundings).OstrelNativeIdentity;
  vi.useRealTimers();
});

test('a missing family name is said at its field, until it is there or the step is left', async () => {
  const flow = await open();
  flow.openLocal('local_register');
  submit('identity-local-register-form');
  expect(get('identity-local-last-error').textContent).toBe('Задължително поле');
  expect(document.activeElement?.id).toBe('identity-local-last');

  get('identity-local-last').value = 'Стоянова';
  get('identity-local-last').dispatchEvent(new Event('input'));
  expect(get('identity-local-last-error').hidden).toBe(true);

  // A value that is there but isn't a name gets other words than an empty field.
  get('identity-local-last').value = '42';
  submit('identity-local-register-form');
  expect(get('identity-local-last-error').textContent).toBe('Въведи валидна фамилия.');
  // No input event is sent here, so it is the change of step alone that takes the complaint away.
  flow.back();
  flow.openLocal('local_register');
  expect(get('identity-local-last-error').hidden).toBe(true);
  expect(get('identity-local-last').hasAttribute('aria-invalid')).toBe(false);
});

test('what was typed wrong is said at its field, until it is typed anew', async () => {
  await open();
  const number = get('login-phone');
  number.value = '123';
  submit('identity-phone-form');
  const message = get('identity-feedback');
  // The shared message is moved to stand directly behind the field it speaks of, and the field
  // points to it by id for screen readers.
  expect(message.previousElementSibling).toBe(number.closest('.field'));
  expect([number.getAttribute('aria-invalid'), number.getAttribute('aria-describedby')]).toEqual(['true', message.id]);
  expect(document.activeElement).toBe(number);

  // Typing lifts the mark from the field at once, while the message is only marked as past and not
  // removed.
  number.dispatchEvent(new Event('input'));
  expect([number.hasAttribute('aria-invalid'), message.hasAttribute('data-past')]).toEqual([false, true]);
});

test('new terms are to be agreed to, with everything that was typed still there', async () => {
  // The error has no message of its own, so what the form does can follow only from the code and
  // the status.
  const refusal = Object.assign(new Error(), {code: 'AUTH_LEGAL_CHANGED', status: 409});
  const flow = await open({'/start': step('registration'), '/register': refusal});
  await flow.submitPhone('0888000001');
  const typed = {
    'first-name': 'Ива',
    'last-name': 'Стоева',
    email: 'iva@example.com',
    'registration-password': 'lyulyak-26',
  };
  for (const [field, text] of Object.entries(typed)) get(`identity-${field}`).value = text;
  const consents = [get('identity-terms'), get('identity-privacy')];
  for (const box of consents) box.checked = true;
  submit('identity-registration-form');
  await vi.advanceTimersByTimeAsync(0);

  // Both consents are taken back because they were given to the earlier terms; focus and message
  // go to the first box, and the typed name survives.
  expect(consents.map(({checked}) => checked)).toEqual([false, false]);
  expect(document.activeElement).toBe(consents[0]);
  expect(get('identity-feedback').previousElementSibling?.contains(consents[0] ?? null)).toBe(true);
  expect(get('identity-first-name').value).toBe('Ива');
});

test('the phone’s form folds up where there are other ways in, but never under the passenger’s eyes', async () => {
  await open();
  const folded = () => !get<HTMLDetailsElement>('identity-phone-entry').open;
  expect(folded()).toBe(true);

  // The configuration is held back by a promise that the test resolves by hand, so that the form
  // comes into sight before its ways in are known.
  let answer = (_: object) => {};
  const late = new Promise<object>(resolve => {
    answer = resolve;
  });
  await open({'/config': late});
  // One second is well past the 400 ms for which mount waits, so the passenger already sees the
  // phone's form when the answer comes. From then on Google may become usable, but the form must
  // stay unfolded.
  await vi.advanceTimersByTimeAsync(1000);
  answer(CONFIG);
  await vi.advanceTimersByTimeAsync(0);
  expect([folded(), get('identity-google').disabled]).toEqual([false, false]);
});

test('a session that the device cannot keep leads back to the first step, which says why', async () => {
  const grant = {access_token: 'a', refresh_token: 'r', user: {id: 'maria', role: 'passenger'}};
  const flow = await open(
    {'/start': step('password'), '/login': grant},
    {
      // The callback runs only during signIn, after open has returned, so it can use the constant
      // that is still being assigned here.
      onAuthenticated() {
        flow.invalidate(); // as the shell does before it stores the session
        throw new Error('Входът не можа да се запази на това устройство.');
      },
    },
  );
  await flow.submitPhone('0888 000 001');
  await flow.signIn('sedem-tepeta');
  expect(shown()).toEqual(['phone']);
  expect(get('identity-feedback').textContent).toBe('Входът не можа да се запази на това устройство.');
  // The form must be usable again: a request left marked as busy would keep this button disabled.
  expect(get<HTMLButtonElement>('btn-send-otp').disabled).toBe(false);
});

// Each row holds how the shell's open behaves, then the error and the status expected after it.
test.each<[string, (id: string) => boolean, string, string]>([
  [
    'confirms while it is being asked',
    request_id => {
      // The confirmation is dispatched before open has even returned, so the form has to know the
      // request and be listening before it asks the shell.
      window.dispatchEvent(new CustomEvent('ostrel:native-identity', {detail: {request_id, status: 'opened'}}));
      return true;
    },
    '',
    'Избери Google акаунт, за да продължиш.',
  ],
  [
    'never confirms',
    () => true,
    'Браузърът не потвърди отварянето. Върни се и опитай отново.',
    'Отваряме избора на Google акаунт…',
  ],
  [
    'breaks',
    () => {
      throw new Error('bridge');
    },
    'Браузърът не се отвори. Опитай отново.',
    'Отваряме избора на Google акаунт…',
  ],
])('a native shell that %s leaves the passenger with the right words', async (_, answer, error, status) => {
  const bridge: NativeIdentity = {available: () => true, open: answer};
  // The bridge is put in place before the form is mounted.
  Object.assign(page, {OstrelNativeIdentity: bridge});
  const authorization_url = `${location.origin}/api/auth/passenger/google/browser?ticket=${TICKET}`;
  await open({'/google/start': {browser_ticket: TICKET, authorization_url, expires_in_s: 600}});
  get('identity-google').click();
  // Ten seconds outlast the wait for a confirmation, which in the silent case has to end in an
  // error. In the confirmed case the same time must pass without one.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(shown()).toEqual(['google_redirect']);
  expect([get('identity-feedback').textContent, get('identity-google-status').textContent]).toEqual([error, status]);
});

// Spaces, hyphens and line breaks between the digits are dropped. Text with words and only five
// digits fills in nothing and brings advice instead.
test.each([
  ['123 456', '123456', ''],
  ['123-456\n', '123456', ''],
  ['Код 12345', '', 'Копирай само шестте цифри от кода.'],
])('what is pasted as “%s” fills the code with “%s”', async (text, code, advice) => {
  const flow = await open({'/start': step('phone_verification')});
  await flow.submitPhone('0888 000 001');
  // A plain event gets just the one clipboard method that is needed to read the pasted text.
  const paste = Object.assign(new Event('paste', {cancelable: true}), {clipboardData: {getData: () => text}});
  get('identity-code').dispatchEvent(paste);
  expect([get('identity-code').value, get('identity-paste-status').textContent]).toEqual([code, advice]);
});

const LINKED = {google_linked: true, user_id: 'maria', session_version: 2};
const UNCONFIRMED = {ok: false, message: 'Свързването с Google не е потвърдено.'};

// Each row holds the server's answer, a change to the session and the calls expected. Another
// user's id, or an answer that brings a new access token, is told as unconfirmed; a marker from
// another session leads to no call at all.
test.each<[string, object, object, unknown[]]>([
  ['this passenger', LINKED, {}, [[{ok: true}]]],
  ['somebody else', {...LINKED, user_id: 'kalin'}, {}, [[UNCONFIRMED]]],
  ['a new session', {...LINKED, access_token: 'a'}, {}, [[UNCONFIRMED]]],
  ['a journey of an earlier session', LINKED, {sessionIdentity: 'two'}, []],
])('a Google link that comes back for %s is told truly, and once', async (_, answer, change, told) => {
  const session = {accessToken: 'a', sessionIdentity: 'one', user: {id: 'maria', role: 'passenger'}};
  // The marker ties the journey to the user and the session it was begun in, and by the fake clock
  // it is good for another minute.
  const marker = {userId: 'maria', sessionIdentity: 'one', expiresAt: Date.now() + 60_000};
  localStorage.setItem('kx_passenger_google_link123', JSON.stringify(marker));
  history.replaceState(null, '', `/?from=profile#google_complete=${TICKET}`);
  const onGoogleLinked = vi.fn();
  // The form is mounted twice on the same address and storage; the second start must find nothing
  // left to report.
  for (let starts = 0; starts < 2; starts++) {
    await open({'/google/complete': answer}, {onGoogleLinked, session: {...session, ...change}});
  }
  expect(onGoogleLinked.mock.calls).toEqual(told);
  // The token is gone from the address, while the query that was there before stays.
  expect([location.search, location.hash]).toEqual(['?from=profile', '']);
});
