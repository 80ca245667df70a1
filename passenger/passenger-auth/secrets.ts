/*
 * Switches password fields between dots and readable text, and hands back a function that empties
 * all secrets and hides them again.
 */
import type {Elements} from './elements.ts';

/** The fields of passwords and codes: shown on request, and emptied with every step. */
export function createSecrets({get, all, fill}: Elements, onToggle: () => void) {
  const toggles = all('[data-identity-password-toggle]');

  function reveal(toggle: HTMLElement, shown: boolean) {
    const field = get<HTMLInputElement>(toggle.dataset['identityPasswordToggle'] ?? '');
    if (field) field.type = shown ? 'text' : 'password';
    toggle.ariaPressed = String(shown);
    toggle.textContent = shown ? 'Скрий' : 'Покажи';
  }

  for (const toggle of toggles) {
    toggle.addEventListener('click', () => {
      // The pressed state is the only memory of what is shown; anything but 'true' counts as
      // hidden.
      reveal(toggle, toggle.ariaPressed !== 'true');
      onToggle();
    });
  }

  return function clear() {
    for (const field of all<HTMLInputElement>('[data-identity-secret]')) field.value = '';
    for (const toggle of toggles) reveal(toggle, false);
    // The address shown beside the email login's password goes too.
    fill('identity-email-login-address', '');
  };
}
