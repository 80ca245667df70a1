// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {MotionTier} from './contract.ts';
import {createElementMotion} from './element-motion.ts';
import {createTiming} from './springs.ts';
import {createMotionWindows, type Tier} from './tier.ts';

// Checks how elements enter, leave and stagger, and when richer features and the keyboard watch
// answer yes. `device` joins real timing to a tier fixed by the test, and `element` records the
// calls to `animate`. Fake timers move the deadlines, while page state such as `document.hidden`,
// open dialogs and root attributes is set by hand and mostly undone after each test.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  // The attribute sits on the root element, out of reach of `replaceChildren` on the body, and
  // would go on blocking `vt`.
  document.documentElement.removeAttribute('data-kv-hop');
  document.body.replaceChildren();
});

function device(tier: MotionTier, reduced = false) {
  const current = () => ({tier, reduced});
  const timing = createTiming({current, supportsLinear: () => true});
  return createElementMotion({tier: {current} as unknown as Tier, timing, windows: createMotionWindows()});
}

/** An element whose animations start and never end. */
function element() {
  const made = document.createElement('p');
  const animate = vi.fn(
    (_keyframes: Keyframe[], _timing: KeyframeAnimationOptions) =>
      ({finished: new Promise(() => {}), cancel: vi.fn()}) as unknown as Animation,
  );
  // An own `animate` function makes `canAnimate` accept the element. As `finished` stays pending,
  // only the deadline timer can settle an exit.
  made.animate = animate as unknown as Element['animate'];
  return {made, animate};
}

test('an exit settles even when the platform never reports its end', async () => {
  const gone = vi.fn();
  void device('high').exit(element().made).then(gone);
  // The exit token is 150 ms on the high tier and the deadline adds 80, so the promise settles at
  // 230 ms.
  await vi.advanceTimersByTimeAsync(229);
  expect(gone).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(gone).toHaveBeenCalledOnce();
});

test('an exit without a duration, or with motion off, settles at once', async () => {
  const {made, animate} = element();
  await device('high').exit(made, {ms: 0});
  await device('high', true).exit(made);
  expect(animate).not.toHaveBeenCalled();
});

test('on a page out of sight nothing moves, and everything is where it should be', async () => {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  const {made, animate} = element();
  const {enter, exit, stagger, allows} = device('high');
  await exit(made);
  expect([enter(made, {y: 8}), stagger([made]), allows('plate')]).toEqual([null, [], false]);
  expect(animate).not.toHaveBeenCalled();
});

test('a move that is called off takes its fade along', async () => {
  const running: {keyframes: Keyframe[]; cancel: ReturnType<typeof vi.fn>; stop(): void}[] = [];
  const made = document.createElement('p');
  made.animate = keyframes => {
    let stop = () => {};
    // The executor runs at once, so `stop` already rejects `finished` when the entry is pushed.
    const finished = new Promise((_end, fail) => (stop = () => fail(new Error('cancelled'))));
    const cancel = vi.fn();
    running.push({keyframes: keyframes as Keyframe[], cancel, stop});
    return {finished, cancel} as unknown as Animation;
  };
  device('high').enter(made, {y: 8});
  const [move, fade] = running;
  // `enter` starts the move before the fade, hence the order here. Rejecting the move's `finished`
  // reaches the `catch` in `enter`, which cancels the fade; the fade's own promise is still
  // pending, so the one cancel can only come from there.
  move?.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect([fade?.keyframes, fade?.cancel.mock.calls.length]).toEqual([[{opacity: 0}], 1]);
});

test.each([
  {during: 'nothing else', markup: '', allowed: true},
  {during: 'an open dialog', markup: '<dialog open></dialog>', allowed: false},
  {during: 'a sheet under the finger', markup: '<p data-sheet-resizing="true"></p>', allowed: false},
  {during: 'a gliding sheet', markup: '<p data-sheet-gliding="true"></p>', allowed: false},
  {during: 'a hop between screens', markup: '', hop: true, allowed: false},
])('a view transition during $during: $allowed', ({markup, hop = false, allowed}) => {
  vi.stubGlobal('CSS', {supports: () => true});
  document.startViewTransition = vi.fn();
  document.body.innerHTML = markup;
  document.documentElement.toggleAttribute('data-kv-hop', hop);
  expect(device('high').allows('vt')).toBe(allowed);
  // The low tier is refused before the page's state is looked at, whatever the markup.
  expect(device('low').allows('vt')).toBe(false);
});

test.each([
  ['high', [0, 36, 72, 108, 144, 144, 144]],
  ['low', [0, 0, 0, 0, 0, 0, 0]],
] as const)('on %s the rows of a list rise after %o ms', (tier, delays) => {
  const rows = Array.from({length: 7}, element);
  device(tier).stagger(rows.map(({made}) => made));
  expect(rows.map(({animate}) => animate.mock.calls[0]?.[1].delay)).toEqual(delays);
});

test('what the device may not do is refused by name', () => {
  const {allows} = device('low');
  // `plate` is granted before the tier is considered; the other two fall to the low tier.
  expect([allows('plate'), allows('stagger'), allows('aura')]).toEqual([true, false, false]);
  expect(device('high').allows('hero')).toBe(true);
  expect(device('high', true).allows('plate')).toBe(false);

  vi.stubGlobal('navigator', {connection: {saveData: true}});
  expect([device('high').allows('aura'), device('high').allows('stagger')]).toEqual([false, true]);
});

test('the keyboard is open while the visible part is far smaller than the window has been', () => {
  const {keyboardOpen} = device('high');
  const resize = (width: number, height: number) => Object.assign(window, {innerWidth: width, innerHeight: height});
  resize(390, 844);
  // This call also records 844 as the tallest height, since `resize` here sends no event. At 500
  // the loss is 344 px, above the limit of 80.
  expect(keyboardOpen()).toBe(false);
  resize(390, 500);
  expect(keyboardOpen()).toBe(true);
  // A new width resets the tallest height to 390, so nothing counts as lost.
  resize(844, 390); // turned round, not covered
  expect(keyboardOpen()).toBe(false);

  const field = document.body.appendChild(document.createElement('input'));
  field.dispatchEvent(new FocusEvent('focusout', {bubbles: true}));
  expect(keyboardOpen()).toBe(true); // it is still sliding away
  // The grace period ends at exactly 300 ms, as the comparison is strict.
  vi.advanceTimersByTime(300);
  expect(keyboardOpen()).toBe(false);
});
