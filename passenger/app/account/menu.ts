/*
 * Joins the drawer's motion, the finger's gestures and the keyboard to the menu screen. Back
 * button, backdrop and Escape all ask the drawer to settle outwards; once it has come to rest, its
 * callback goes home and returns focus to the menu button. The screenchange event starts and ends
 * each showing, whoever caused the change.
 */
import {element, isVisible} from '../../page/library.ts';
import {goHome} from '../home/home.ts';
import {createMenuDrawer, standsStill} from './menu-drawer.ts';
import {bindMenuSwipe} from './menu-swipe.ts';

/** The account drawer: it lies over home and the living map, and whatever dismisses it slides it out first. */
export function bindPassengerMenu(): void {
  const screen = element('s-menu');
  const panel = screen.querySelector<HTMLElement>('.menu-panel');
  if (!panel) return;

  const drawer = createMenuDrawer(screen, panel, () => void closePassengerMenu());
  const swipe = bindMenuSwipe(screen, panel, drawer);
  const dismiss = () => drawer.settle(true);
  element('btn-menu-back').addEventListener('click', dismiss);
  screen.addEventListener('click', ({target}) => {
    // Clicks inside the panel bubble up here as well; only the bare screen around it dismisses.
    if (target === screen) dismiss();
  });
  screen.addEventListener('keydown', event => {
    if (event.defaultPrevented || document.querySelector('dialog[open]')) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      dismiss();
    } else if (event.key === 'Tab') keepFocus(panel, event);
  });

  const preference = matchMedia('(prefers-reduced-motion: reduce)');
  const stillness = () => {
    if (standsStill()) drawer.finish();
  };
  const ownPreference = new MutationObserver(stillness);
  let showing = false;
  document.addEventListener('screenchange', event => {
    const entering = (event as CustomEvent).detail === 's-menu';
    // A change between two other screens must not reset anything behind the drawer.
    if (!entering && !showing) return;
    if (entering && !showing) {
      preference.addEventListener('change', stillness);
      ownPreference.observe(document.documentElement, {attributeFilter: ['data-ios-reduced-motion']});
    } else if (!entering) {
      preference.removeEventListener('change', stillness);
      ownPreference.disconnect();
    }
    showing = entering;
    // A finger still down belongs to the showing before and may not move the drawer now.
    swipe.forget();
    if (entering) drawer.enter();
    else drawer.leave();
  });
}

/** Back to home as it was left, or to the live ride. */
async function closePassengerMenu(): Promise<void> {
  await goHome({preserveCamera: true});
  // Going home may end on another screen, whose focus is left alone.
  if (isVisible('s-home')) element('btn-menu').focus({preventScroll: true});
}

/** Behind the drawer nothing can be used, so Tab goes round in it. */
function keepFocus(panel: HTMLElement, event: KeyboardEvent): void {
  const controls = [...panel.querySelectorAll<HTMLElement>('button:not(:disabled), a[href]')].filter(
    control => !control.closest('[hidden]'),
  );
  // Reversed, the first control becomes the last, so one test serves both directions; between the
  // ends the browser moves focus itself.
  if (event.shiftKey) controls.reverse();
  if (document.activeElement !== controls.at(-1)) return;
  event.preventDefault();
  controls[0]?.focus();
}
