/*
 * Typing, a paste into the field and a button that reads the clipboard all fill one input, and
 * `data-code-ready` on the root says whether it now holds exactly six digits. Pasted text goes
 * through `insert` either way, and `clear` also cancels a clipboard read that is still waiting.
 */
import type {Elements} from './elements.ts';

/** The field for the one-time code; a code can be pasted as the message spells it, with spaces or hyphens. */
export function createCodeField(root: HTMLElement, {get, show, say}: Elements, canPaste: () => boolean) {
  const field = get<HTMLInputElement>('identity-code');
  let generation = 0;

  const advise = (text: string) => say('identity-paste-status', text, {hides: true});

  function changed() {
    root.dataset['codeReady'] = String(/^[0-9]{6}$/.test(field?.value ?? ''));
    advise('');
  }

  function insert(text: string) {
    const code = text.replace(/[\s-]/g, '');
    if (!field || !/^[0-9]{6}$/.test(code)) {
      advise('Копирай само шестте цифри от кода.');
      return;
    }
    field.value = code;
    // A value set by script fires no input event, so readiness has to be brought up to date here.
    changed();
  }

  async function pasteFromClipboard() {
    if (!canPaste()) return;
    const began = generation;
    const text = await navigator.clipboard.readText().catch(() => null);
    // The wait may include a permission prompt; a `clear` meanwhile raises the generation, and the
    // text is then dropped.
    if (began !== generation || !canPaste()) return;
    field?.focus();
    if (text === null) advise('Задръж върху полето, за да поставиш кода.');
    else insert(text);
  }

  field?.addEventListener('input', changed);
  field?.addEventListener('focus', () => field.select()); // what is typed replaces a refused code
  field?.addEventListener('paste', event => {
    if (!canPaste() || !event.clipboardData) return;
    event.preventDefault();
    insert(event.clipboardData.getData('text/plain'));
  });
  show('identity-code-paste', typeof navigator.clipboard?.readText === 'function');
  get('identity-code-paste')?.addEventListener('click', () => void pasteFromClipboard());

  return {
    clear() {
      generation++;
      if (field) field.value = '';
      changed();
    },
  };
}
