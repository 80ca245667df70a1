/*
 * Builds a modal dialog from a fixed list of themes and marks the one that the shell's appearance
 * state reports as preferred. That state is read anew at each opening, and a pressed key goes back
 * to the same object just before the dialog closes.
 */
import {icon} from '../../../shared/lib/page.ts';
import {element, isVisible} from '../../page/library.ts';
import {closeModal, modal} from '../dialog.ts';
import {shell} from '../state.ts';

const THEMES = [
  {key: 'auto', name: 'Автоматична', detail: 'По изгрева и залеза в Пловдив'},
  {key: 'light', name: 'Светла'},
  {key: 'dark', name: 'Тъмна'},
];

export function openAppearancePicker(): void {
  const {appearance} = shell;
  // Without an appearance object in the shell the entry does nothing.
  if (!appearance) return;
  const {preference} = appearance.state();
  const holder = modal(`
    <header class="dialog-head">
      <h2>Изглед на приложението</h2>
      <button class="icon-btn icon-flat" type="button" id="appearance-close" aria-label="Затвори">${icon('x')}</button>
    </header>
    <div class="choice" role="group" aria-label="Избери тема">${THEMES.map(({key, name, detail}) => {
      const on = key === preference;
      return `<button class="row" type="button" data-appearance="${key}" aria-pressed="${on}" data-haptic>
        <i class="swatch" aria-hidden="true"></i><span><b>${name}</b>${detail ? `<small>${detail}</small>` : ''}</span>${on ? icon('check') : ''}</button>`;
    }).join('')}</div>`);

  element('appearance-close').addEventListener('click', closeModal);
  // Focus goes back to the drawer's entry only if closing left it on the body, so a control
  // focused meanwhile keeps it.
  holder.firstElementChild?.addEventListener('close', () => {
    if (document.activeElement === document.body && isVisible('s-menu')) {
      element('mi-theme').focus({preventScroll: true});
    }
  });

  // One choice per opening: the buttons may still take presses while the dialog leaves.
  let chosen = false;
  for (const button of holder.querySelectorAll<HTMLElement>('[data-appearance]')) {
    button.addEventListener('click', () => {
      if (chosen) return;
      chosen = true;
      appearance.select(button.dataset['appearance']); // the page shows the theme while the dialog leaves
      closeModal();
    });
  }
}
