// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {boot} from '../boot.ts';
import {openShell} from '../shell.fixture.ts';
import {shell} from '../state.ts';
import {bindSmsSignIn, cancelPassengerOtp} from './sms-sign-in.ts';

// A sign-in ends by calling boot; mocked, it starts nothing of the real app.
vi.mock('../boot.ts');

let page: ReturnType<typeof openShell>;
beforeEach(() => {
  vi.clearAllMocks();
  // The code calls `.catch` on what boot returns, so the mock has to give a promise.
  vi.mocked(boot).mockResolvedValue();
  page = openShell('s-login');
  // The fake api brings no saveSession of its own.
  shell.api.saveSession = vi.fn();
  bindSmsSignIn();
  // The module keeps its operation, phone and code between tests; cancelling drops them and frees
  // the buttons of the new markup.
  cancelPassengerOtp();
});

afterEach(() => void vi.useRealTimers());

const get = (id: string) => document.getElementById(id) as HTMLInputElement;
const answer = (path: string, value: unknown) => page.request(path, 'POST').answer(value);
const refuse = (path: string, code: string) =>
  page.request(path, 'POST').refuse(Object.assign(new Error('Отказ.'), {code}));
const hide = () => document.dispatchEvent(new CustomEvent('passenger-auth-visibility', {detail: {visible: false}}));
const GRANT = {access_token: 'a', refresh_token: 'r', user: {id: 'maria', role: 'passenger'}};

/** To the step that waits for the code. */
async function askForCode() {
  get('login-phone').value = '0888 123 456';
  get('btn-send-otp').click();
  // The code is requested only after this refusal of a direct sign-in, so the two answers have to
  // come in this order.
  await answer('/api/auth/pilot-login', {available: false});
  await answer('/api/auth/otp/request', {challenge_id: 'c'});
}

test('a code that the operator has not confirmed yet is kept and tried again', async () => {
  vi.useFakeTimers();
  await askForCode();
  get('login-code').value = '123456';
  get('btn-verify-otp').click();
  // The second press finds the button disabled and sends nothing. The two verify requests counted
  // below are the first press and the later try.
  get('btn-verify-otp').click();
  await refuse('/api/auth/otp/verify', 'SMS_PENDING');
  // Each tick paints the hint again, and the waiting text has to survive that.
  await vi.advanceTimersByTimeAsync(5000); // its countdowns go on
  expect(get('dev-code-hint').textContent).toMatch(/^Изчакваме потвърждение за SMS/);
  expect([get('login-code').value, get('login-code-step').hidden, page.toasts]).toEqual(['123456', false, []]);

  get('btn-verify-otp').click();
  await answer('/api/auth/otp/verify', GRANT);
  expect(page.requests.filter(({path}) => path.endsWith('/verify'))).toHaveLength(2);
  expect(shell.api.saveSession).toHaveBeenCalledWith(GRANT);
  expect(boot).toHaveBeenCalledOnce();
});

test('a number that gets no SMS is told why', async () => {
  get('btn-send-otp').click();
  await answer('/api/auth/pilot-login', {available: false});
  await refuse('/api/auth/otp/request', 'SMS_UNAVAILABLE');
  expect(page.toasts).toEqual(['Регистрацията с SMS временно не е достъпна. Опитай по-късно.']);
  expect(get('btn-send-otp').disabled).toBe(false);
});

test('a form that was left drops what it was sending, and its late answer', async () => {
  get('btn-send-otp').click();
  const request = page.request('/api/auth/pilot-login', 'POST');
  hide();
  expect(request.signal?.aborted).toBe(true);
  // The abort has already rejected this call, so the grant reaches nobody: no session is saved and
  // no message shown.
  await request.answer({available: true, ...GRANT});
  expect([page.toasts, vi.mocked(shell.api.saveSession).mock.calls]).toEqual([[], []]);
  expect(get('login-code-step').hidden).toBe(true);
});

test('a session that the device cannot keep is said, and the form is free again', async () => {
  await askForCode();
  // Saving throws before the attempt is cancelled, so the failure still counts as current and gets
  // its message.
  vi.mocked(shell.api.saveSession).mockImplementation(() => {
    throw new Error('Входът не можа да се запази на това устройство.');
  });
  get('btn-verify-otp').click();
  await answer('/api/auth/otp/verify', GRANT);
  expect(page.toasts).toEqual(['Входът не можа да се запази на това устройство.']);
  expect(get('btn-verify-otp').disabled).toBe(false);
  expect(boot).not.toHaveBeenCalled();
});
