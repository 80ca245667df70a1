// @vitest-environment happy-dom
import {afterEach, expect, test, vi} from 'vitest';
import {page} from '../../page-scope.ts';
import type {HapticKind} from './contract.ts';
import {appleSwitchTick, createHaptics, createTimedHaptic, type HapticsBridge} from './haptics.ts';

// Runs after a failed test too, so fake timers never leak into the next one.
afterEach(() => vi.useRealTimers());

/**
 * Builds a pulse over stubs. Clock and visibility are read from `state` on each call, so a test
 * can change them between pulses; `vibrates: false` leaves the navigator without a `vibrate`
 * method, which opens the way to `apple`.
 */
function device({bridge, vibrates = true}: {bridge?: HapticsBridge; vibrates?: boolean} = {}) {
  const state = {now: 1000, visible: true};
  const vibrate = vi.fn(() => true);
  const apple = vi.fn(() => true);
  const pulse = createHaptics({
    getBridge: () => bridge,
    navigator: vibrates ? {vibrate} : {},
    visible: () => state.visible,
    now: () => state.now,
    apple,
  });
  // Sets the clock rather than advancing it: times count from one common start, so a test gives
  // them in rising order.
  const at = (time: number, kind: HapticKind) => {
    state.now = 1000 + time;
    return pulse(kind);
  };
  return {state, vibrate, apple, at};
}

test('presses and ticks are kept apart, and a press is never held back by a tick', () => {
  const {at, vibrate} = device();
  // The press at 100 comes within 120 ms of the one at 0. A refused press does not restart the
  // interval, so the one at 130 is still measured from 0 and passes.
  expect([at(0, 'selection'), at(100, 'confirm'), at(130, 'confirm')]).toEqual([true, false, true]);
  // 'selection' counts as a press, so the tick 30 ms before it is ignored. Ticks are measured from
  // the later of last tick and last press: 360 is 30 ms after the press at 330, under the 45
  // needed, while 380 is 50 ms after it.
  expect([at(300, 'detent'), at(330, 'selection'), at(360, 'detent'), at(380, 'detent')]).toEqual([
    true,
    true,
    false,
    true,
  ]);
  // Refused pulses never reach `vibrate`, so the second call is the 'confirm' at 130.
  expect(vibrate.mock.calls[1]?.[0 as never]).toEqual([10, 55, 14]);
});

test('nothing plays out of sight or for an unknown kind', () => {
  const {at, state, vibrate} = device();
  state.visible = false;
  expect(at(0, 'confirm')).toBe(false);
  state.visible = true;
  // Plain objects inherit `toString`, so only an own-property check of the pulse table turns this
  // kind away.
  expect(at(200, 'toString' as HapticKind)).toBe(false);
  expect(vibrate).not.toHaveBeenCalled();
});

// Each row holds the shell's answer, the kind asked for and the effect it is told to perform.
// Protocol 2 gets the kind itself only if it lists it; 'settle' is not listed and falls back to
// the first protocol's 'selection'. Without a protocol number nothing is performed.
test.each([
  [{supported: true, protocol_version: 1}, 'arrive', 'confirm'],
  [{supported: true, protocol_version: 1}, 'detent', 'selection'],
  [{supported: true, protocol_version: 2, kinds: ['detent']}, 'detent', 'detent'],
  [{supported: true, protocol_version: 2, kinds: ['detent']}, 'settle', 'selection'],
  [{supported: false, protocol_version: 1}, 'confirm', undefined],
  [{supported: true}, 'confirm', undefined],
] as const)('a native shell with %o plays %s as %s', (capability, kind, performed) => {
  const perform = vi.fn();
  const {at, vibrate} = device({bridge: {capability: () => JSON.stringify(capability), perform}});
  // False even when the shell performs, because its outcome is unknown. A bridge also rules out
  // vibration, including one that says it is unsupported.
  expect(at(0, kind)).toBe(false);
  expect(perform.mock.calls).toEqual(performed ? [[performed]] : []);
  expect(vibrate).not.toHaveBeenCalled();
});

test('a broken bridge is silent', () => {
  // The answer is not JSON, so parsing throws inside the pulse, which must turn that into false.
  expect(device({bridge: {capability: () => 'no', perform() {}}}).at(0, 'confirm')).toBe(false);
});

test('without vibration only presses tick', () => {
  const {at, apple} = device({vibrates: false});
  // At 300 both intervals have passed, so 'settle' is refused for being a light kind, not for
  // coming too soon.
  expect([at(0, 'confirm'), at(300, 'settle')]).toEqual([true, false]);
  expect(apple).toHaveBeenCalledOnce();
});

test('the switch that ticks is heard by nobody on the page, and never takes the focus from a field', () => {
  // The tick is tried only where inputs have a `switch` property. It is configurable so that it
  // can be deleted at the end.
  Object.defineProperty(HTMLInputElement.prototype, 'switch', {configurable: true, value: false});
  const heard = vi.fn();
  for (const type of ['click', 'change', 'input']) document.addEventListener(type, heard);
  expect([appleSwitchTick(), appleSwitchTick()]).toEqual([true, true]);
  // The second tick reuses the label that is still connected.
  expect(document.querySelectorAll('input[switch]')).toHaveLength(1);
  expect(heard).not.toHaveBeenCalled();

  document.body.appendChild(document.createElement('input')).focus();
  expect(appleSwitchTick()).toBe(false);
  Reflect.deleteProperty(HTMLInputElement.prototype, 'switch');
});

test('a beat plays when its motion lands, unless that motion was given up', () => {
  vi.useFakeTimers();
  const pulse = vi.fn(() => true);
  page.OstrelHaptic = pulse;
  const haptic = createTimedHaptic(() => false);
  const gone = new AbortController();
  haptic('confirm', 300, gone.signal);
  haptic('arrive', 300)();
  haptic('settle', 300);
  // At 200 ms all three beats were asked for and none is due: 'arrive' was cancelled through its
  // returned function, 'confirm' is about to be aborted, and only 'settle' reaches 300.
  vi.advanceTimersByTime(200);
  gone.abort();
  vi.advanceTimersByTime(200);
  expect(pulse.mock.calls).toEqual([['settle']]);
  createTimedHaptic(() => true)('confirm');
  expect(pulse).toHaveBeenCalledOnce();
});
