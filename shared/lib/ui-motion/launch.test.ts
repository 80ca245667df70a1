// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {finishAppLaunch} from './launch.ts';

beforeEach(() => {
  vi.useFakeTimers();
  // Above the 140 ms under which a cover goes without a fade, so the fade is the default here.
  vi.spyOn(performance, 'now').mockReturnValue(500);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * The cover waits for an element with both classes. The default paragraph matches its selector;
 * passing 'screen' alone leaves the first screen not yet shown.
 */
function cover(screen = 'screen visible') {
  document.body.innerHTML = `<div data-launch-screen=".screen.visible"><i></i></div><p class="${screen}"></p>`;
  const element = document.querySelector<HTMLElement>('[data-launch-screen]');
  if (!element) throw new Error('no cover');
  return element;
}

/**
 * It bubbles, as the real event does, so one sent from a child also reaches the listener on the
 * cover.
 */
const faded = (propertyName: string) => Object.assign(new Event('transitionend', {bubbles: true}), {propertyName});

test('the cover fades and goes when its own fade has ended, not when something in it has', () => {
  const element = cover();
  finishAppLaunch(document);
  expect(element.hasAttribute('data-ready')).toBe(true);
  // Right property but wrong target; the next event has the right target but the wrong property.
  // Both must be ignored.
  element.querySelector('i')?.dispatchEvent(faded('opacity'));
  element.dispatchEvent(faded('width'));
  expect(element.hidden).toBe(false);
  element.dispatchEvent(faded('opacity'));
  expect(element.hidden).toBe(true);
});

test('the cover goes by itself when no end of the fade is reported', () => {
  const element = cover();
  finishAppLaunch(document);
  // With no published motion timing the deadline is 60 + 80 = 140 ms, so 139 is the last moment
  // before it.
  vi.advanceTimersByTime(139);
  expect(element.hidden).toBe(false);
  vi.advanceTimersByTime(1);
  expect(element.hidden).toBe(true);
});

test('the cover stays until the first screen is shown', () => {
  const element = cover('screen');
  finishAppLaunch(document);
  // The cover is left unmarked, so a later call can still uncover it.
  expect([element.hidden, element.hasAttribute('data-ready')]).toEqual([false, false]);
});

// Each case changes one condition and leaves the others at their defaults, so that one alone must
// skip the fade.
test.each([
  {why: 'that has hardly been seen', given: () => vi.mocked(performance.now).mockReturnValue(139)},
  {why: 'of a page out of sight', given: () => vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)},
  {
    why: 'under reduced motion',
    given: () => vi.spyOn(window, 'matchMedia').mockReturnValue({matches: true} as MediaQueryList),
  },
])('a cover $why goes at once', ({given}) => {
  given();
  const element = cover();
  finishAppLaunch(document);
  expect([element.hidden, element.hasAttribute('data-ready')]).toEqual([true, false]);
});
