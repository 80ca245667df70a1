// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {Motion} from '../../shared/lib/ui-motion/contract.ts';
import {page} from '../../shared/page-scope.ts';
import {$, moving, openPage, seen} from './stage.fixture.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  delete page.OstrelMotion;
});

const shown = () => [...document.querySelectorAll('.screen.visible')].map(({id}) => id);

/** View transitions whose two moments, the change of the page and the end, come when the test says so. */
function openWithTransitions(screen: string) {
  const opened = openPage(screen);
  const running: {change(): void; end(): void; options: Parameters<Motion['transition']>[1]}[] = [];
  const transition: Motion['transition'] = (update, options) => {
    // A promise runs its executor at once, so end already resolves finished when it is stored
    // below.
    let end = () => {};
    const finished = new Promise<void>(resolve => {
      end = resolve;
    });
    running.push({change: update, end, options});
    return {viewTransition: null, ready: Promise.resolve(), finished};
  };
  page.OstrelMotion = {transition, allows: () => true} as unknown as Motion;
  return {...opened, running};
}

test('an account page slides in over home, and what waits for it runs once it has arrived', async () => {
  const {show, motion, running} = openWithTransitions('s-home');
  const [arrived, swapped] = [vi.fn(), vi.fn()];
  show('s-wallet');
  // The two waits differ: swapPending settles with the change of the page, afterPush only once the
  // movement is over.
  motion.afterPush(arrived);
  void motion.swapPending()?.then(swapped);
  expect([shown(), motion.pendingScreen()]).toEqual([['s-home'], 's-wallet']);
  expect(running[0]?.options?.frames).toEqual({
    '::view-transition-new(j-new-s-wallet)': [{translate: '100% 0'}, {translate: '0 0'}],
  });

  running[0]?.change();
  await vi.advanceTimersByTimeAsync(0);
  expect([shown(), motion.pendingScreen(), swapped.mock.calls.length]).toEqual([['s-wallet'], null, 1]);

  show('s-home'); // the way back, before the page has arrived
  // The first push ends after the way back was asked for, so its end must not count as an arrival;
  // the callback runs after the second has ended.
  running[0]?.end();
  await vi.advanceTimersByTimeAsync(0);
  expect(arrived).not.toHaveBeenCalled();
  running[1]?.change();
  running[1]?.end();
  await vi.advanceTimersByTimeAsync(0);
  expect([shown(), arrived.mock.calls.length, motion.pushing()]).toEqual([['s-home'], 1, false]);
});

test('a page that is still on its way does not cover the ride that was found meanwhile', () => {
  const {show, running} = openWithTransitions('s-home');
  show('s-wallet');
  show('s-active');
  // The change comes late, after another screen was asked for, and must leave the wallet hidden.
  running[0]?.change();
  expect(shown()).toEqual(['s-active']);
});

test('nobody waits longer than 700 ms for a page that does not come', async () => {
  const {show, motion} = openWithTransitions('s-home');
  const swapped = vi.fn();
  show('s-wallet');
  void motion.swapPending()?.then(swapped);
  // No change is ever played here, so the wait settles by time alone, and its end does not prove
  // that the page is shown.
  await vi.advanceTimersByTimeAsync(699);
  expect(swapped).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(swapped).toHaveBeenCalledOnce();
});

test('where pages can’t be pushed they enter from their side, and the drawer with its mark', () => {
  const {show, motion} = openPage('s-menu');
  show('s-wallet');
  const panel = $('#s-wallet .account-wrap');
  // Read before any time passes, so this is the offset from which the panel starts.
  expect(seen(panel, 'translate')).toBe('24px 0px');
  show('s-menu');
  expect([moving(panel), $('#s-menu').hasAttribute('data-glass-entering')]).toEqual([false, true]);
  motion.interruptMenuOpen();
  expect([moving($('#s-menu .account-wrap')), $('#s-menu').hasAttribute('data-glass-entering')]).toEqual([
    false,
    false,
  ]);
});
