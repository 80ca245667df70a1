import type {Elements} from './elements.ts';
import type {IdentityFlowState} from './flow-state.ts';

/**
 * The line that says what went wrong. It stands at the field that it is about, which is marked, and below the main
 * button when it is about none.
 */
export function createFeedback({get, all}: Elements) {
  const line = get('identity-feedback');
  const fields = all<HTMLInputElement>('[data-input]');
  let marked: {field: HTMLInputElement; help: string | null} | null = null;
  let told = '';

  function mark(field: HTMLInputElement) {
    const help = field.getAttribute('aria-describedby');
    marked = {field, help};
    field.setAttribute('aria-invalid', 'true');
    field.setAttribute('aria-describedby', `identity-feedback ${help ?? ''}`.trim());
  }

  function unmark() {
    if (!marked) return;
    const {field, help} = marked;
    marked = null;
    field.removeAttribute('aria-invalid');
    if (help) field.setAttribute('aria-describedby', help);
    else field.removeAttribute('aria-describedby');
  }

  /** Out of sight, but with its room: the button below must not move under a thumb that tries again. */
  function pass() {
    unmark();
    told = '';
    line?.setAttribute('data-past', '');
  }

  for (const field of fields) {
    field.addEventListener('input', () => {
      if (field === marked?.field) pass();
    });
  }

  /** Answers the field that a new message is about. */
  return function paint({busy, error, wrong}: IdentityFlowState): HTMLInputElement | null {
    if (!line) return null;
    if (busy && !error) {
      pass();
      return null;
    }
    const saying = `${error} ${wrong}`;
    if (saying === told) return null;
    told = saying;

    unmark();
    line.removeAttribute('data-past');
    line.hidden = !error;
    line.role = error ? 'alert' : 'status';
    const field =
      error && fields.find(each => each.dataset['input'] === wrong && !each.checked && !each.closest('[hidden]'));
    if (field) {
      field.closest('.field, #identity-consents')?.after(line);
      mark(field);
    } else {
      get('identity-network')?.after(line);
    }
    line.textContent = error;
    if (error) line.scrollIntoView?.({block: 'nearest', behavior: 'instant'});
    return field || null;
  };
}
