/*
 * Lets a user pick a reason from a catalogue fetched page by page, and hands it over with a note
 * and a confirmation. A load empties the host, fetches one page and draws it; a change in the
 * select shows what that reason asks for; the caller then asks for the value, which is validated
 * at that moment. The choice, the note and the tick live in the drawn elements, so each load
 * discards them. A check of user, session and action can close the picker for good, and a counter
 * lets only the newest load draw.
 */
import {element, marked} from '../element.ts';
import type {ApiClient} from '../lib/api-client.ts';
import type {OperationReason, OperationReasonPage} from '../records.ts';

export interface OperationReasonPickerOptions {
  /** The picker fills and owns this element. */
  host: HTMLElement;
  /**
   * The user and the session are read again at each check, so this must be the live client; a copy
   * would hide a change.
   */
  api: Pick<ApiClient, 'get' | 'user' | 'sessionIdentity'>;
  /** The kind of action, as the server names it. */
  context: string;
  /** The driver's reasons instead of the dispatcher's. */
  driver?: boolean;
  /** Whether the action that asks for a reason is still open. */
  isCurrent?(): boolean;
  /**
   * Gets null when a load starts and again when its page is drawn, and the reason, or null for the
   * empty option, at each change.
   */
  onChange?(reason: OperationReason | null): void;
}

interface ReasonChoice {
  reason_id: string;
  reason_version: number;
  /**
   * Trimmed, and empty if the reason needs no note and none was written.
   */
  reason_note: string;
  reason_confirmed: boolean;
}

/**
 * The choice of a reason for what a driver or a dispatcher does, from a catalogue that the server gives page by page. It
 * never stands in the way: without a catalogue, or a choice from it, the caller's own free text serves. It closes for
 * good once somebody else is signed in.
 */
function create({
  host,
  api,
  context,
  driver = false,
  isCurrent = () => true,
  onChange = () => {},
}: OperationReasonPickerOptions) {
  // Who was signed in at creation; every later check compares with these two.
  const userId = api.user?.id;
  const session = api.sessionIdentity;
  const path = driver ? '/api/driver/operation-reasons' : '/api/admin/dispatch/operation-reasons';
  // The reasons of the page on show, not of the whole catalogue.
  let items: OperationReason[] = [];
  // The number of the latest load. A load whose own number is lower has been overtaken and must
  // not touch the host.
  let newest = 0;
  let loading = false;
  let closed = false;

  // These look the elements up at each use, since a load replaces them; they give null while no
  // catalogue is drawn.
  const select = () => host.querySelector<HTMLSelectElement>('[data-reason-choice]');
  const note = () => host.querySelector<HTMLInputElement>('[data-reason-note]');
  const confirmation = () => host.querySelector<HTMLInputElement>('[data-reason-confirmed]');
  const chosen = () => items.find(({id}) => id === select()?.value) ?? null;

  function close(...left: Node[]) {
    closed = true;
    // Makes a load that is still waiting count as overtaken.
    newest++;
    items = [];
    host.replaceChildren(...left);
  }

  // Not a mere question: the first failure closes the picker and puts a message in the host. From
  // then on the answer is false, even if the same session came back.
  function check(): boolean {
    if (closed) return false;
    if (isCurrent() && api.user?.id === userId && api.sessionIdentity === session) return true;
    close(status('Изборът е затворен поради промяна на сесията.'));
    return false;
  }

  async function load(page = 1): Promise<void> {
    if (!check()) return;
    const mine = ++newest;
    // Must be read before the host is emptied, as removing the focused element loses the focus.
    const hadFocus = host.contains(document.activeElement);
    loading = true;
    items = [];
    host.replaceChildren(status('Зареждане на причините…'));
    onChange(null);
    try {
      const query = `context=${encodeURIComponent(context)}&active=1&page=${page}`;
      const answer = await api.get<OperationReasonPage>(`${path}?${query}`);
      // The check comes first, so a changed session closes the picker even when the answer itself
      // is out of date.
      if (!check() || mine !== newest) return;
      items = answer?.items ?? [];
      draw(page, answer?.has_more === true);
      if (hadFocus) select()?.focus();
      // The new select starts at its empty option.
      onChange(null);
    } catch (failure) {
      // The failure of an overtaken load must not wipe out the newer page.
      if (!check() || mine !== newest) return;
      const retry = button('Обнови причините', 'reasonRetry', () => load(page));
      const text = failure instanceof Error ? failure.message : '';
      host.replaceChildren(
        element('div', {className: 'stack'}, element('p', {className: 'note note-error', role: 'alert'}, text), retry),
      );
    } finally {
      // If load 1 ends while load 2 waits, 1 is not the newest and the flag stays set, so no value
      // is taken in between.
      if (mine === newest) loading = false;
    }
  }

  function draw(page: number, hasMore: boolean) {
    const choice = marked(
      element(
        'select',
        {},
        element('option', {value: ''}, 'Свободно основание'),
        ...items.map(({id, label}) => element('option', {value: id}, label)),
      ),
      'reasonChoice',
    );
    choice.addEventListener('change', adapt);

    const words = marked(element('input', {type: 'text', maxLength: 170, autocomplete: 'off'}), 'reasonNote');
    const box = marked(element('input', {type: 'checkbox'}), 'reasonConfirmed');
    const turns = element('div', {className: 'duo'});
    // Page 1 has no way back, and the way on depends on the server's word that more follow.
    if (page > 1) turns.append(button('Предишни причини', 'reasonPrev', () => load(page - 1)));
    if (hasMore) turns.append(button('Следващи причини', 'reasonNext', () => load(page + 1)));

    host.replaceChildren(
      element(
        'div',
        {className: 'stack'},
        labelled('Причина от каталога', choice),
        marked(Object.assign(labelled('Уточнение', words), {hidden: true}), 'reasonNoteRow'),
        marked(
          element(
            'label',
            {className: 'check', hidden: true},
            box,
            element('span', {}, 'Потвърждавам избраната причина'),
          ),
          'reasonConfirmRow',
        ),
        marked(status(''), 'reasonFeedback'),
        ...(turns.childElementCount > 0 ? [turns] : []),
      ),
    );
  }

  /** Asks for what the chosen reason needs. */
  function adapt() {
    if (!check()) return;
    const reason = chosen();
    const show = (row: string, shown: boolean) => {
      const found = host.querySelector<HTMLElement>(row);
      if (found) found.hidden = !shown;
    };
    // A note can be added to any reason; whether it is required is set separately below.
    show('[data-reason-note-row]', reason !== null);
    show('[data-reason-confirm-row]', reason?.confirmation_required === true);
    const [words, box] = [note(), confirmation()];
    if (words) words.required = reason?.note_required === true;
    // A tick belongs to the reason it was given for. The written note, however, is kept when the
    // choice changes.
    if (box) box.checked = false;
    onChange(reason);
  }

  /** Null leaves the reason to the caller; a failure says what the choice still lacks. */
  function value(): ReasonChoice | null {
    if (!check()) throw new Error('Сесията се промени. Отворете действието отново.');
    // While loading, after a failed load or with the empty option, there is no choice to validate.
    if (loading || !select()?.value) return null;
    const reason = chosen();
    if (!reason) throw new Error('Обновете избраната причина.');
    const words = note()?.value.trim() ?? '';
    const confirmed = confirmation()?.checked === true;
    // Counted after trimming, so two letters between spaces are too few and three will do.
    if (reason.note_required && words.length < 3) throw new Error('Добавете уточнение към избраната причина.');
    if (reason.confirmation_required && !confirmed) throw new Error('Потвърдете избраната причина.');
    return {reason_id: reason.id, reason_version: reason.version, reason_note: words, reason_confirmed: confirmed};
  }

  return {load, value, check, dispose: () => close()};
}

const status = (text: string) => element('p', {className: 'note', role: 'status'}, text);

/**
 * The control stands inside its label, which ties the two together without an id.
 */
const labelled = (text: string, control: HTMLElement) =>
  element('label', {className: 'labelled'}, element('span', {}, text), element('span', {className: 'field'}, control));

function button(text: string, mark: string, press: () => unknown): HTMLButtonElement {
  const made = marked(element('button', {type: 'button', className: 'btn btn-quiet btn-small'}, text), mark);
  // The result is dropped, since load shows a failed request in the host itself.
  made.addEventListener('click', () => void press());
  return made;
}

export const OperationReasonPicker = {create};

declare global {
  interface PageNames {
    OperationReasonPicker: typeof OperationReasonPicker;
  }
}
