/*
 * Slides the account panel in from the right and marks the drawer for as long as that lasts. Each
 * entrance first ends the one before it, and a duration of 0 means that nothing moves.
 */
import {byId} from './places.ts';
import {createRun, type Run} from './run.ts';
import {ms, prefersStill, reduced} from './runtime.ts';

const EASING = 'cubic-bezier(.28,.78,.22,1)';
const LONGEST = 320; // ms

/** The account drawer slides in over the city; the picture of the map in its glass stays where it is. */
export function createDrawer() {
  let entering: Run | null = null;

  function timing() {
    const still =
      document.hidden || prefersStill() || reduced() || document.documentElement.dataset['iosReducedMotion'] === 'true';
    return {duration: still ? 0 : Math.min(LONGEST, ms('surface')), easing: EASING};
  }

  function stop(): void {
    if (entering?.end()) byId('s-menu')?.removeAttribute('data-glass-entering');
    entering = null;
  }

  function enter(): void {
    stop();
    const drawer = byId('s-menu');
    const panel = drawer?.querySelector('.account-wrap');
    const move = timing();
    if (!drawer || !panel || move.duration === 0) return;

    const run = createRun();
    const slide = run.play(panel, [{translate: '100% 0'}, {translate: '0 0'}], move);
    if (!slide) return;
    entering = run;
    drawer.setAttribute('data-glass-entering', '');
    const glass = byId('menu-map-glass');
    run.play(glass, [{translate: '100% 0'}, {translate: '0 0'}], move);
    // The opposite shift cancels that of the glass around it: halfway, 50% - 50% = 0 for equal
    // widths. It holds only while both share one timing.
    for (const canvas of glass?.querySelectorAll('canvas') ?? []) {
      run.play(canvas, [{translate: '-100% 0'}, {translate: '0 0'}], move);
    }
    // A run that was replaced may settle late; it must not stop its successor.
    const over = () => {
      if (entering === run) stop();
    };
    slide.finished.then(over, over);
    run.deadline(move.duration + 80, over);
  }

  return {timing, enter, stop};
}
