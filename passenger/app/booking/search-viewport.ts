import {element, isVisible} from '../../page/library.ts';

/*
 * Keeps the address search above the on-screen keyboard. Some phones shrink the whole window for it, others only the
 * visible part of the page, so both are compared with the height before a field was touched.
 */

const KEYBOARD = 100; // px; what is lost to less than that are the browser's own bars
const COMPACT = 340; // px of visible height

let addressViewportBaseline = 0;
let addressViewportWidth = 0;
let addressViewportKey = '';
let addressViewportPending = false;

/** One measurement now. */
export function updateAddressViewport(): void {
  if (!isVisible('s-dest')) return;
  const screen = element('s-dest');
  const {visualViewport: visible, innerHeight, innerWidth} = window;
  const editing = focusedField();

  const height = Math.round(visible?.height ?? innerHeight);
  if (!(height > 0)) return;
  const width = Math.round(innerWidth || visible?.width || 0);
  if (width !== addressViewportWidth) addressViewportBaseline = height;
  addressViewportWidth = width;
  if (!editing) addressViewportBaseline = Math.max(addressViewportBaseline, height);

  const keyboard = editing !== '' && Math.max(addressViewportBaseline, innerHeight) - height > KEYBOARD;
  const wasCompact = screen.dataset['addressCompact'] === 'true';
  const compact = height < COMPACT && (editing !== '' || wasCompact);
  const top = Math.max(0, Math.round(visible?.offsetTop ?? 0));
  const covered = Math.max(0, Math.round((innerHeight || height) - height - top));

  const key = [editing, keyboard, compact, height, covered, top].join();
  if (key === addressViewportKey) return;
  addressViewportKey = key;
  screen.dataset['editing'] = editing;
  screen.dataset['keyboard'] = String(keyboard);
  screen.dataset['addressCompact'] = String(compact);
  screen.style.setProperty('--address-viewport-height', `${height}px`);
  screen.style.setProperty('--address-viewport-top', `${top}px`);
  screen.style.setProperty('--address-keyboard-offset', `${covered}px`);
  if (compact !== wasCompact) placeShortcuts(compact);
}

function focusedField(): 'pickup' | 'dropoff' | '' {
  const focused = document.activeElement?.id;
  if (focused === 'inp-pickup') return 'pickup';
  return focused === 'inp-dropoff' ? 'dropoff' : '';
}

/** In a compact sheet the results come first, for the eye and for the focus alike. */
function placeShortcuts(afterList: boolean): void {
  const list = element('dest-suggestions');
  const shortcuts = element('pick-on-map').parentElement;
  if (!shortcuts) return;
  const focused = document.activeElement;
  const held = focused instanceof HTMLElement && shortcuts.contains(focused) ? focused : null;
  if (afterList) list.after(shortcuts);
  else list.before(shortcuts);
  held?.focus({preventScroll: true});
}

/** One measurement with the next drawn frame. */
export function queueAddressViewport(): void {
  if (addressViewportPending || !isVisible('s-dest')) return;
  addressViewportPending = true;
  requestAnimationFrame(() => {
    addressViewportPending = false;
    updateAddressViewport();
  });
}

export function bindSearchViewport(): void {
  window.addEventListener('resize', queueAddressViewport);
  window.visualViewport?.addEventListener('resize', queueAddressViewport);
  window.visualViewport?.addEventListener('scroll', queueAddressViewport);

  // A pressed result must not take the focus from the field: the keyboard would close and the row move away from the
  // finger before the click lands. Cancelling the pointer itself would suppress the click on some engines.
  element('s-dest').addEventListener('mousedown', event => {
    const pressed = event.target instanceof Element && event.target.closest('.destination-sheet button');
    if (event.button === 0 && pressed) event.preventDefault();
  });
}
