// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import {openRideScreen, ride} from './ride-screen.fixture.ts';

let screen: ReturnType<typeof openRideScreen>;
const openDialer = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  screen = openRideScreen();
  // The reset drops earlier calls as well as behaviour, so the positions that `asked` reads count
  // from this test's first call and a dialer that throws does not outlive its test.
  openDialer.mockReset().mockReturnValue(true);
  vi.stubGlobal('OstrelNativeDial', {openDialer});
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const FAILED = 'Телефонът не се отвори. Опитай отново.';
const OVER = 'Пътуването вече не е активно.';
const call = (id = 'r1') => page.OstrelPassengerContact?.call(id);
const link = () => document.getElementById('active-call-fallback') as HTMLAnchorElement;
/**
 * Plays the shell's answer through the same window event that the ride screen listens for.
 */
const shell = (request_id: string, status: string) =>
  window.dispatchEvent(new CustomEvent('ostrel:native-dial', {detail: {request_id, status}}));
/**
 * The second argument of a dialer call is its request id: -1 takes the latest call, -2 the one
 * before.
 */
const asked = (time = -1): string => openDialer.mock.calls.at(time)?.[1];

test('a dialer that opens needs no words, and one that does not gives a link instead', () => {
  screen.show(ride());
  expect(call()).toBe(true);
  expect(openDialer).toHaveBeenCalledWith('+359888123456', expect.any(String));
  shell(asked(), 'opened');
  // Well past the 6000 ms limit, so a timer that the answer had left running would have shown its
  // toast by now.
  vi.advanceTimersByTime(10_000);
  expect(screen.toasts).toEqual([]);

  call();
  vi.advanceTimersByTime(6000);
  expect(screen.toasts).toEqual([FAILED]);
  expect([link().hidden, link().getAttribute('href')]).toEqual([false, 'tel:+359888123456']);

  // A throw is caught and told at once, without a timer; hence the second toast needs no advance
  // of the clock.
  openDialer.mockImplementation(() => {
    throw new Error('No dialer.');
  });
  expect(call()).toBe(false);
  expect(screen.toasts).toEqual([FAILED, FAILED]);
});

test('the word on an earlier call changes nothing', () => {
  screen.show(ride());
  call();
  call();
  // The second call retired the first request, so this id matches nothing and the error is
  // dropped.
  shell(asked(-2), 'error');
  expect(screen.toasts).toEqual([]);
  shell(asked(), 'error');
  expect(screen.toasts).toEqual([FAILED]);
});

test('nobody is called, or told of a call, once the ride is over', () => {
  screen.show(ride());
  call();
  // Only the current ride changes here. The contact and the timer stay, so it is the check when
  // the timer fires that keeps the failure quiet.
  Object.assign(globalThis, {currentRide: ride({status: 'completed'})});
  vi.advanceTimersByTime(6000);
  expect(screen.toasts).toEqual([]);
  expect(call()).toBe(false);
  expect(screen.toasts).toEqual([OVER]);

  screen.show(ride());
  openDialer.mockReturnValue(false);
  call();
  // The link is already showing when the session changes, so the tap itself has to check the
  // contact again.
  Object.assign(globalThis, {api: {sessionIdentity: 'two'}});
  const tap = new MouseEvent('click', {cancelable: true});
  link().dispatchEvent(tap);
  expect(tap.defaultPrevented).toBe(true);
  expect([screen.toasts.at(-1), link().hidden]).toEqual([OVER, true]);
});

// A plus, a first digit other than zero, then 8 to 14 more: 9 to 15 digits in all. The second
// number has 15 and passes, the third has 16 and the fourth 8.
test.each([
  ['+35988812345', true],
  ['+359888123456789', true],
  ['+3598881234567890', false],
  ['+35912345', false],
  ['+0359888123456', false],
  ['+359 888 123 456', false],
  ['0888123456', false],
])('the number %s can be called: %s', (phone, callable) => {
  screen.show(ride({driver: {id: 'd1', phone}}));
  expect(call()).toBe(callable);
  expect(screen.toasts).toEqual(callable ? [] : ['Няма телефон за този шофьор. Използвай чата.']);
});

test('without the native shell the phone takes the number over', () => {
  vi.stubGlobal('OstrelNativeDial', undefined);
  const assign = vi.spyOn(location, 'assign').mockImplementation(() => {});
  screen.show(ride());
  expect(call()).toBe(true);
  expect(assign).toHaveBeenCalledWith('tel:+359888123456');
});
