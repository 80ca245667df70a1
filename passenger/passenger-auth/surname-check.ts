/*
 * Judges one family-name field on the page: the trimmed value gives a message or an empty string,
 * and that string drives the hint, the ARIA attributes and the result of passes().
 */
import type {Elements} from './elements.ts';
import {isName} from './input.ts';

/** Tells of a missing or impossible family name right at its field, before the form is sent. */
export function createSurnameCheck({get, say}: Elements, fieldId: string, hintId: string) {
  const field = get<HTMLInputElement>(fieldId);

  function problem(): string {
    const name = field?.value.trim() ?? '';
    if (!name) return 'Задължително поле';
    return isName(name, field?.maxLength ?? 100) ? '' : 'Въведи валидна фамилия.';
  }

  function paint(message: string) {
    say(hintId, message, {hides: true});
    if (message) {
      field?.setAttribute('aria-invalid', 'true');
      field?.setAttribute('aria-describedby', hintId);
    } else {
      field?.removeAttribute('aria-invalid');
      field?.removeAttribute('aria-describedby');
    }
  }

  field?.addEventListener('input', () => {
    // Typing raises no first complaint; it only updates or lifts one that passes() has already
    // painted.
    if (field.getAttribute('aria-invalid') === 'true') paint(problem());
  });

  return {
    passes(): boolean {
      const message = problem();
      // Painted on success too, so that an earlier complaint goes away.
      paint(message);
      if (message) field?.focus();
      return !message;
    },
    clear: () => paint(''),
  };
}
