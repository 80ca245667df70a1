// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {watchConnection} from './connection-watch.ts';

/**
 * A function, since a response's body can be read once and each check needs a new one.
 */
const HEALTHY = () => Response.json({ok: true});
const lost = () => Promise.reject(new TypeError('no network'));

let onLine: boolean;
let hidden: boolean;
let ended: AbortController;
let restored: number;
const health = vi.fn<(path: string, options: RequestInit) => Promise<Response> | Response>();
/**
 * A bare event target is enough, as the watch does nothing with the service worker but listen for
 * its messages.
 */
const worker = new EventTarget();

beforeEach(() => {
  vi.useFakeTimers();
  onLine = true;
  hidden = false;
  restored = 0;
  health.mockReset().mockImplementation(HEALTHY);
  vi.stubGlobal('fetch', health);
  // The getter reads the variable at each access, so a test can change the device's word halfway;
  // configurable lets the next test define it again.
  Object.defineProperty(navigator, 'onLine', {configurable: true, get: () => onLine});
  Object.defineProperty(navigator, 'serviceWorker', {configurable: true, value: worker});
  Object.defineProperty(document, 'hidden', {configurable: true, get: () => hidden});
  document.documentElement.removeAttribute('data-offline-shell');
  document.documentElement.lang = 'bg';
  document.body.innerHTML =
    '<section id="s-login"><div data-offline-status-slot></div></section><section id="s-home" class="visible"></section>';

  // Every listener of this page's watch ends with the test.
  ended = new AbortController();
  // The watch has no way to be ended, and the window outlives a test. So each listener is added
  // with a signal that afterEach aborts. The real method is bound before the spy replaces it;
  // otherwise the spy would call itself.
  for (const target of [window, document, worker]) {
    const add = target.addEventListener.bind(target);
    vi.spyOn(target, 'addEventListener').mockImplementation((name: string, listener: unknown) =>
      add(name, listener as EventListener, {signal: ended.signal}),
    );
  }
  // Added after the spies, so this counter ends with its test as well.
  window.addEventListener('ostrel-connection-restored', () => restored++);
});

afterEach(() => {
  ended.abort();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const banner = () => document.getElementById('offline-shell-status');
/**
 * Advancing by 0 ms lets the promises of a check run to their end while the clock stands still, so
 * the waits in the tests can be counted to the millisecond.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);
const tell = (name: string, target: EventTarget = window) => {
  target.dispatchEvent(new Event(name));
  return settled();
};
/**
 * The message puts the watch in doubt. It starts a check if the device is online and there was no
 * doubt before; offline, it just shows the notice.
 */
const failedRequest = () => {
  worker.dispatchEvent(new MessageEvent('message', {data: {type: 'OSTREL_OFFLINE_API'}}));
  return settled();
};

test('a page that has its connection asks nothing and shows nothing', async () => {
  watchConnection();
  // The event does call for a check, but without doubt the check returns before it fetches.
  await tell('pageshow');
  expect([health.mock.calls.length, banner(), restored]).toEqual([0, null, 0]);
});

test('the device says at once that it is offline, and only the service says that all is well', async () => {
  watchConnection();
  onLine = false;
  // The notice comes from the event itself, with no request made.
  await tell('offline');
  expect(banner()?.textContent).toBe('Няма връзка с централата. За поръчките е нужна връзка.Опитай отново');
  expect(health).not.toHaveBeenCalled();

  onLine = true;
  // The status is 200 here, so it is the body's ok that makes this answer unhealthy.
  health.mockImplementation(() => Response.json({ok: false}));
  await tell('online');
  expect([health.mock.calls.length, banner() !== null]).toEqual([1, true]);
  health.mockImplementation(HEALTHY);
  // The failed check set the next one for 15 000 ms later: at 14 999 nothing has happened, and one
  // more millisecond brings the healthy answer.
  await vi.advanceTimersByTimeAsync(14_999);
  expect(restored).toBe(0);
  await vi.advanceTimersByTimeAsync(1);
  expect([restored, banner()]).toEqual([1, null]);
  expect(health).toHaveBeenLastCalledWith(
    '/api/health',
    expect.objectContaining({cache: 'no-store', credentials: 'same-origin', mode: 'same-origin', redirect: 'error'}),
  );
});

test('a page from the cache whose service answers shows nothing and has failed starts run again', async () => {
  // The mark on the root element puts the watch in doubt from the start, so it checks although the
  // device is online. The healthy answer comes before a notice was ever made, and the event is
  // still sent.
  document.documentElement.dataset['offlineShell'] = 'true';
  watchConnection();
  await settled();
  expect([health.mock.calls.length, banner(), restored]).toEqual([1, null, 1]);
});

test('one check at a time: further failed requests and taps wait for it, and one that hangs ends after 4 s', async () => {
  // This promise never settles and ignores the signal, so nothing but the time limit can end the
  // check.
  health.mockImplementation(() => new Promise(() => {}));
  watchConnection();
  await failedRequest();
  // The doubt is already known, so this second message starts no check.
  await failedRequest();
  await vi.advanceTimersByTimeAsync(3999);
  expect(banner()).toBeNull();
  await vi.advanceTimersByTimeAsync(1);
  expect([health.mock.calls.length, health.mock.calls[0]?.[1].signal?.aborted]).toEqual([1, true]);

  const button = banner()?.querySelector('button');
  // The limit has ended the first check, so this tap starts the second at once, without waiting
  // for the 15 s to pass. The next tap adds none, because a check is under way.
  button?.click();
  expect(button?.disabled).toBe(true);
  button?.click();
  expect(health).toHaveBeenCalledTimes(2);
});

test('once live events come again, a check that still waits for the old connection is begun anew', async () => {
  health.mockImplementation(() => new Promise(() => {}));
  watchConnection();
  await failedRequest();
  health.mockImplementation(HEALTHY);
  // The old check is aborted first; while it was pending, a new one would be turned away and the
  // page would wait out the 4 s.
  await tell('passenger-live-again');
  expect([health.mock.calls.length, restored]).toEqual([2, 1]);
});

test('a hidden page rests, and asks again as soon as it is seen', async () => {
  health.mockImplementation(lost);
  watchConnection();
  await failedRequest();
  hidden = true;
  await tell('visibilitychange', document);
  // Four repeats of 15 s would fit into this minute; hiding the page cleared the timer.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(health).toHaveBeenCalledTimes(1);
  hidden = false;
  health.mockImplementation(HEALTHY);
  // The doubt outlasts the rest, so being seen is enough to start a check.
  await tell('visibilitychange', document);
  expect(restored).toBe(1);
});

test('while the device says that it is offline, nothing is asked again by itself', async () => {
  health.mockImplementation(lost);
  watchConnection();
  // Changed without an offline event, so the message is what brings up the notice.
  onLine = false;
  await failedRequest();
  expect([banner() !== null, health.mock.calls.length]).toEqual([true, 0]);
  // A tap checks even while the device says offline, but the failure then sets no timer for
  // another try.
  banner()?.querySelector('button')?.click();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(health).toHaveBeenCalledTimes(1);
});

test('a page that is left asks nothing more, and asks anew when the passenger comes back to it', async () => {
  health.mockImplementation(() => new Promise(() => {}));
  watchConnection();
  await failedRequest();
  await tell('pagehide');
  expect(health.mock.calls[0]?.[1].signal?.aborted).toBe(true);
  // Coming online would start a check, were the page not marked as left.
  await tell('online');
  expect(health).toHaveBeenCalledTimes(1);
  health.mockImplementation(HEALTHY);
  await tell('pageshow');
  expect(restored).toBe(1);
});

test('the notice stands in the sign-in form while that is shown, and keeps its language until the next time', async () => {
  document.documentElement.lang = 'en';
  // Set before the watch starts, which therefore shows the notice at once and also checks.
  onLine = false;
  health.mockImplementation(lost);
  watchConnection();
  await settled();
  expect(banner()?.parentElement).toBe(document.body);

  const login = document.getElementById('s-login');
  // The slot counts only when the form has both this class and the auth mode. The event then moves
  // the existing notice instead of making a second one.
  login?.classList.add('visible');
  login?.setAttribute('data-welcome-mode', 'auth');
  await tell('passenger-auth-visibility', document);
  expect(banner()?.closest('#s-login')).toBe(login);
  login?.classList.remove('visible');
  // Moving the notice does not write it anew, so its English words stay.
  document.documentElement.lang = 'bg';
  await tell('screenchange', document);
  expect([banner()?.parentElement, banner()?.querySelector('button')?.textContent]).toEqual([
    document.body,
    'Try again',
  ]);

  onLine = true;
  health.mockImplementation(HEALTHY);
  // The healthy answer drops the notice; the next offline event makes another, which reads the
  // language of that moment.
  await tell('online');
  onLine = false;
  await tell('offline');
  expect(banner()?.querySelector('button')?.textContent).toBe('Опитай отново');
});
