import {element, visibleScreen} from '../page/library.ts';
import {motion} from '../page/neighbours.ts';
import {shell} from './state.ts';
/**
 * Opens the page's one general dialog with the given markup, in place of an open one, and answers its holder. Texts
 * that come from elsewhere must be escaped by the caller.
 */
export function modal(markup: string): HTMLElement {
  const holder = element('modal-holder');
  const dialog = document.createElement('dialog');
  dialog.className = 'modal active-ride-modal';
  dialog.dataset['screen'] = visibleScreen() ?? '';
  dialog.innerHTML = markup;
  holder.replaceChildren(dialog);

  const heading = dialog.querySelector('h1, h2, h3');
  if (heading) {
    heading.id ||= 'passenger-modal-title';
    dialog.setAttribute('aria-labelledby', heading.id);
  }

  dialog.addEventListener('close', () => {
    if (holder.firstElementChild === dialog) motion()?.cover?.('modal', false);
  });
  dialog.addEventListener('cancel', event => {
    event.preventDefault();
    closeModal();
  });
  dialog.addEventListener('click', event => {
    if (event.target === dialog && !within(dialog.getBoundingClientRect(), event)) closeModal();
  });

  motion()?.prepareDialog?.(dialog);
  dialog.showModal();
  motion()?.cover?.('modal', true);
  motion()?.dialog?.(dialog);
  return holder;
}

function within(box: DOMRect, {clientX: x, clientY: y}: MouseEvent): boolean {
  return x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
}

/**
 * Closes the general dialog: with motion when the passenger asked for it, `instant` when what it shows has changed
 * beneath it. It may stand as a click listener itself, so anything else in its argument counts as nothing.
 */
export function closeModal(options: {instant?: boolean; after?: (() => void) | null} | Event = {}): void {
  const {instant, after} = options instanceof Event ? {} : options;
  const holder = element('modal-holder');
  const dialog = holder.querySelector('dialog');
  shell.receiptRefresh = null;
  motion()?.cover?.('modal', false);

  function gone() {
    if (holder.firstElementChild === dialog) holder.replaceChildren();
    after?.();
  }

  const journey = motion();
  if (dialog && journey?.closeDialog) {
    journey.closeDialog(dialog, {instant: instant === true, after: gone});
    return;
  }
  dialog?.close();
  gone();
}
