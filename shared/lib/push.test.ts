// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {createApi} from './api-client.ts';
import {createDevice, json, MARIA} from './device.fixture.ts';
import {detachRidePush, enablePush, rideNotificationPermission, urlBase64ToUint8Array} from './push.ts';

const subscription = {endpoint: 'push/1', unsubscribe: vi.fn(async () => true)};
const notification = {close: vi.fn()};
/**
 * Tests replace what this answers, hence the reset before each one.
 */
const ask = vi.fn<() => Promise<NotificationPermission>>();
let permission: NotificationPermission;

beforeEach(() => {
  permission = 'default';
  // Granting also changes the variable behind `Notification.permission`, as a browser would, so
  // later reads agree with the answer.
  ask.mockReset().mockImplementation(async () => {
    permission = 'granted';
    return permission;
  });
  const worker = {
    pushManager: {getSubscription: async () => null, subscribe: async () => subscription},
    getNotifications: async () => [notification],
  };
  vi.stubGlobal('PushManager', class {});
  vi.stubGlobal('isSecureContext', true);
  vi.stubGlobal('Notification', {
    // A getter, so that a test can change `permission` after the stub is in place.
    get permission() {
      return permission;
    },
    requestPermission: ask,
  });
  // `vi.unstubAllGlobals` does not undo this property. It has to be configurable so that the next
  // setup can define it again, with a fresh worker that carries no method replaced by an earlier
  // test.
  Object.defineProperty(navigator, 'serviceWorker', {
    configurable: true,
    value: {ready: Promise.resolve(worker), getRegistration: async () => worker},
  });
  // One usable control with a child to tap on, one disabled control and one element outside the
  // targets: the cases that `isBookingTap` tells apart.
  document.body.innerHTML = '<button id="btn-where"><i></i></button><button id="btn-order" disabled></button><p></p>';
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

function signedIn() {
  const device = createDevice();
  const api = createApi('passenger', device.tab());
  api.saveSession({access_token: 'a', refresh_token: 'r', user: MARIA});
  // The key request gets a key and any other request `ok: true`, without which `enablePush` would
  // not report success.
  device.answer = ({path}) => json(path.endsWith('/key') ? {key: 'AQID'} : {ok: true});
  return {device, api};
}

/**
 * Tests call the returned `sync` directly instead of dispatching clicks, so the click listeners
 * that earlier hooks left on the document stay silent.
 */
function hook(api: ReturnType<typeof createApi>, native = {autoEnable: vi.fn()}) {
  const sync = rideNotificationPermission({
    api,
    role: 'passenger',
    native,
    authenticated: () => true,
    targets: '#btn-where, #btn-order',
  });
  /** A tap of the passenger's own finger; what a script dispatches is not trusted. */
  const tap = (selector: string, isTrusted = true) =>
    sync({isTrusted, target: document.querySelector(selector)} as unknown as Event);
  return {sync, tap, native};
}

test('the server key is decoded with and without padding', () => {
  // "-" and "_" become "+" and "/", so both spellings reach `atob` as "+/8", with or without the
  // "=", and give the same two bytes. Characters outside the alphabet make it throw.
  expect([...urlBase64ToUint8Array('-_8=')]).toEqual([251, 255]);
  expect([...urlBase64ToUint8Array('-_8')]).toEqual([251, 255]);
  expect(() => urlBase64ToUint8Array('не е')).toThrow();
});

test('only a tap on a usable booking control brings up the question, and once', async () => {
  const {api, device} = signedIn();
  // The question is dismissed: the permission stays "default", so `enablePush` stops before its
  // first request and `device.asked` stays empty.
  ask.mockResolvedValue('default');
  const {sync, tap} = hook(api);
  sync();
  tap('p');
  tap('#btn-order');
  tap('#btn-where', false);
  // From `sync` to the question nothing is awaited, so a question put by mistake would already be
  // counted here.
  expect(ask).not.toHaveBeenCalled();

  // The tap lands on the icon inside the button; `closest` has to find the control around it.
  tap('#btn-where i');
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(1));
  tap('#btn-where');
  expect(ask).toHaveBeenCalledTimes(1);
  expect(device.asked).toEqual([]);
});

test('with the permission given, any tap enrols, once per session and 30 seconds after a failure', async () => {
  vi.useFakeTimers();
  permission = 'granted';
  const {api, device} = signedIn();
  const {tap} = hook(api);
  const uploads = () => device.asked.filter(({path}) => path.endsWith('/subscribe')).length;
  const answer = device.answer;
  device.answer = () => json({}, 500);
  // With the permission already granted there is no question to put, so a tap outside the booking
  // controls will do.
  tap('p');
  await vi.advanceTimersByTimeAsync(29_000);
  device.answer = answer;
  // At 29 s this tap is still within the 30 s wait and is dropped, although the server would now
  // answer well.
  tap('p');
  await vi.advanceTimersByTimeAsync(1_100);
  expect(uploads()).toBe(0);
  // At 30.1 s the wait is over and this tap enrols. The one a minute later finds the session
  // enrolled and uploads nothing more.
  tap('p');
  await vi.advanceTimersByTimeAsync(60_000);
  tap('p');
  await vi.advanceTimersByTimeAsync(10);
  expect(uploads()).toBe(1);
});

test('a sign-out while the question is open uploads nothing', async () => {
  const {api, device} = signedIn();
  // The session ends before the answer arrives. `enablePush` compares the session again after each
  // wait, so even "granted" leads to no request.
  ask.mockImplementation(async () => {
    api.clearSession();
    return 'granted';
  });
  expect(await enablePush(api)).toBe(false);
  expect(device.asked).toEqual([]);
});

test.each([
  {shell: 'that prompts', able: {notification_permission: 'prompt'}, prompts: 2, enables: 0},
  {shell: 'with the permission', able: {notification_permission: 'granted'}, prompts: 0, enables: 3},
  {shell: 'of another role', able: {notification_permission: 'prompt', app_role: 'driver'}, prompts: 0, enables: 0},
  {shell: 'without support', able: {notification_permission: 'granted', supported: false}, prompts: 0, enables: 0},
])('a native shell $shell is asked in place of the browser', ({able, prompts, enables}) => {
  // A first prompt that reports false may be repeated, the second reports true and ends the
  // asking: two prompts for three taps. A granted permission calls `autoEnable` on each tap
  // instead.
  const requestPermission = vi.fn().mockReturnValueOnce(false).mockReturnValue(true);
  const capability = () => JSON.stringify({protocol_version: 1, app_role: 'passenger', ...able});
  vi.stubGlobal('OstrelNativeRideUpdates', {capability, requestPermission});
  const {tap, native} = hook(signedIn().api);
  for (let taps = 0; taps < 3; taps++) tap('#btn-where');
  expect(requestPermission).toHaveBeenCalledTimes(prompts);
  expect(native.autoEnable).toHaveBeenCalledTimes(enables);
  expect(ask).not.toHaveBeenCalled();
});

test('signing out takes the enrolment and its notifications down, or does without', async () => {
  // `ready` and `getRegistration` give the same worker object, so `detachRidePush` sees the method
  // replaced here.
  const {pushManager} = await navigator.serviceWorker.ready;
  pushManager.getSubscription = async () => subscription as unknown as PushSubscription;
  // A refused unsubscribe must not lose the endpoint, because the server still has to be told
  // which address to forget.
  subscription.unsubscribe.mockRejectedValue(new Error('refused'));
  expect(await detachRidePush()).toBe('push/1');
  expect(notification.close).toHaveBeenCalled();

  navigator.serviceWorker.getRegistration = async () => undefined;
  expect(await detachRidePush()).toBeNull();
});
