/*
 * Lets the passenger write a note to the driver in a dialog and keeps it in the page's `inp-note`
 * field, which the order reads when it is sent. That field is the only store: the dialog is filled
 * from it and writes back to it. The button that opens the dialog is then repainted from the same
 * field.
 */
import {esc, icon} from '../../../shared/lib/page.ts';
import {element} from '../../page/library.ts';
import {closeModal, modal} from '../dialog.ts';
import {mayEdit} from './edit-lock.ts';

const LONGEST_NOTE = 200; // characters

const field = () => element<HTMLInputElement>('inp-note');
export function paintDriverNote(): void {
  const noted = field().value !== '';
  const button = element('btn-quote-note');
  // The first call finds no hasNote, and undefined differs from 'false', so the icon is drawn;
  // later calls replace it only when the state turns.
  const changed = button.dataset['hasNote'] !== String(noted);
  button.dataset['hasNote'] = String(noted);
  button.ariaLabel = noted ? 'Редактирай бележката към шофьора' : 'Бележка към шофьора';
  const symbol = button.querySelector('svg');
  if (symbol && changed) symbol.outerHTML = icon(noted ? 'check' : 'pencil');
}

/** The note goes to the driver with the order; the price does not depend on it. */
function openDriverNote(): void {
  if (!mayEdit()) return;
  modal(`
    <header class="dialog-head">
      <h2>Бележка към шофьора</h2>
      <button class="icon-btn icon-flat" type="button" id="close-driver-note" aria-label="Затвори">${icon('x')}</button>
    </header>
    <form id="driver-note-form">
      <label class="spoken" for="driver-note-text">Бележка към шофьора</label>
      <textarea id="driver-note-text" rows="3" maxlength="${LONGEST_NOTE}" placeholder="Например „чакам на задния вход“">${esc(field().value)}</textarea>
      <button class="btn btn-main">Запази бележката</button>
    </form>`);
  element('close-driver-note').addEventListener('click', closeModal);
  element('driver-note-form').addEventListener('submit', event => {
    event.preventDefault();
    // An order may have been sent since the dialog opened, so the lock is asked again.
    if (!mayEdit()) return;
    // Trimmed before it is cut, so leading spaces use up none of the 200; a note of spaces alone
    // becomes '' and counts as none.
    field().value = element<HTMLTextAreaElement>('driver-note-text').value.trim().slice(0, LONGEST_NOTE);
    paintDriverNote();
    closeModal();
  });
}

export function bindDriverNote(): void {
  element('btn-quote-note').addEventListener('click', openDriverNote);
}
