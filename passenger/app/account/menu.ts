import {goHome} from '../home/home.ts';
import {element, isVisible} from '../library.ts';

/** The account drawer's gestures, keys and depth. */
export function bindPassengerMenu(): void {
  element('btn-menu-back').addEventListener('click', closePassengerMenu);
}

async function closePassengerMenu(): Promise<void> {
  await goHome({preserveCamera: true});
  if (isVisible('s-home')) element('btn-menu').focus({preventScroll: true});
}
