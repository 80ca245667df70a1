import {says} from '../../../shared/shown-text.ts';
import {element} from '../../page/library.ts';

const list = () => element('dest-suggestions');
const messageLine = () => list().querySelector<HTMLElement>('.search-message');

export const pendingShown = () => messageLine()?.dataset['pending'] === 'true';

/**
 * One sentence in place of the list. A pending one only becomes visible after a moment, so it is left as it is while
 * the passenger goes on typing.
 */
export function renderDestMessage(message: string, pending = false): void {
  if (pending && pendingShown()) return;
  let line = messageLine();
  if (!line) {
    line = document.createElement('p');
    line.className = 'note search-message';
  }
  if (line !== list().firstChild || line.nextSibling) list().replaceChildren(line);
  line.dataset['pending'] = String(pending);
  if (!says(line, message)) line.textContent = message;
}
