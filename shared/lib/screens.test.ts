// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../page-scope.ts';
import {show} from './screens.ts';

/**
 * Runs `show` on a page of three screens, with and without a motion hook on the shared `page`
 * object. The tests read which ids carry `visible` and what `screenchange` announced. Fake timers
 * drive the frame and the fallback timeout.
 */
const visible = () => [...document.querySelectorAll('.visible')].map(({id}) => id);
let announced: string[] = [];
const note = (event: Event) => announced.push((event as CustomEvent).detail);

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML =
    '<div class="screen visible" id="s-login"></div><div class="screen" id="s-home"></div><div class="screen" id="s-dest"></div>';
  announced = [];
  document.addEventListener('screenchange', note);
});

afterEach(() => {
  // The hook sits on a shared object, so one left behind would take over the swaps of later tests.
  delete page.OstrelScreenTransition;
  document.removeEventListener('screenchange', note);
  vi.useRealTimers();
});

test('the new screen replaces the old one and is announced', () => {
  show('s-home');
  expect(visible()).toEqual(['s-home']);
  expect(announced).toEqual(['s-home']);

  show('s-nowhere');
  expect(visible()).toEqual([]);
  expect(announced).toEqual(['s-home', 's-nowhere']);
});

test('the journey motion applies the swap itself, once', () => {
  const hook = vi.fn((_id: string, apply: () => void) => {
    requestAnimationFrame(apply);
    return true;
  });
  page.OstrelScreenTransition = hook;
  show('s-home');
  expect(visible()).toEqual(['s-login']);
  expect(hook.mock.calls[0]?.[2 as never]).toBe('s-login');
  // Long enough for both the frame and the 600 ms fallback; the second `apply` finds the swap
  // done, hence one announcement.
  vi.advanceTimersByTime(1000);
  expect(visible()).toEqual(['s-home']);
  expect(announced).toEqual(['s-home']);
});

test('a motion that fails does not keep the passenger from the screen', () => {
  page.OstrelScreenTransition = () => {
    throw new Error('no frame');
  };
  show('s-home');
  expect(visible()).toEqual(['s-home']);
});

test('a motion that never applies is overruled after 600 ms, for the newest screen only', () => {
  page.OstrelScreenTransition = () => true;
  show('s-home');
  vi.advanceTimersByTime(300);
  show('s-dest');
  // At 899 ms the first hop's timer has already fired, at 600, and changed nothing because a newer
  // hop exists; the second is due at 300 + 600 = 900.
  vi.advanceTimersByTime(599);
  expect(visible()).toEqual(['s-login']);
  vi.advanceTimersByTime(1);
  expect(visible()).toEqual(['s-dest']);
  expect(announced).toEqual(['s-dest']);
});
