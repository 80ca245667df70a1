/**
 * Records what a form field held before the passenger's first edit and compares it with what it
 * holds now. Capturing listeners on the document feed two stores: focusin notes a field's content,
 * and the first input or change turns that note, or the field's default where there is none, into
 * the baseline. A form reset drops both for its fields. Asking for unsent edits compares shown
 * fields with their baselines, so text typed and then restored doesn't count. The listeners end
 * with the signal.
 */
type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const NOT_EDITED = ['button', 'submit', 'reset', 'hidden'];

/** Knows whether a visible form field holds something that the passenger typed or chose and has not sent yet. */
export function trackEdits(signal: AbortSignal) {
  const focused = new WeakMap<Field, string | boolean>();
  const before = new Map<Field, string | boolean>();

  function note({target}: Event) {
    if (isField(target) && !focused.has(target)) focused.set(target, currentOf(target));
  }

  function edited({target}: Event) {
    // A field that a script filled with "B" over the default "A" gets the baseline "B", because
    // focus came before typing.
    if (isField(target) && !before.has(target)) before.set(target, focused.get(target) ?? defaultOf(target));
  }

  function forget({target}: Event) {
    for (const field of [...before.keys()]) {
      if (field.form === target) before.delete(field);
    }
    if (target instanceof HTMLFormElement) {
      for (const field of target.elements) focused.delete(field as Field);
    }
  }

  const options = {capture: true, signal};
  document.addEventListener('focusin', note, options);
  document.addEventListener('input', edited, options);
  document.addEventListener('change', edited, options);
  document.addEventListener('reset', forget, options);

  return {
    unsent(): boolean {
      for (const field of before.keys()) if (!field.isConnected) before.delete(field);
      return [...before].some(([field, value]) => isShown(field) && currentOf(field) !== value);
    },
  };
}

function isField(target: EventTarget | null): target is Field {
  if (target instanceof HTMLInputElement) return !NOT_EDITED.includes(target.type);
  return target instanceof HTMLTextAreaElement || target instanceof HTMLSelectElement;
}

const isTicked = (field: Field): field is HTMLInputElement => field.type === 'checkbox' || field.type === 'radio';

const isShown = (field: Field) => !field.closest('[hidden]') && field.getClientRects().length > 0;

const currentOf = (field: Field) => (isTicked(field) ? field.checked : field.value);

function defaultOf(field: Field): string | boolean {
  if (isTicked(field)) return field.defaultChecked;
  if (!(field instanceof HTMLSelectElement)) return field.defaultValue;
  const options = [...field.options];
  // With no option marked as default the first one counts; an empty select gives an empty string.
  return (options.find(option => option.defaultSelected) ?? options[0])?.value ?? '';
}
