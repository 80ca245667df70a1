/*
 * Shows a paged list of departments in an element of the caller's and keeps the choice made from
 * it. Each `load` empties the host, asks for one page, brings the kept choice up to date and has
 * `draw` build the select and the buttons, which lead back to `load`. After each wait, and before
 * a choice is reported or given out, `isLive` decides whether the picker still counts. A running
 * number lets only the latest request draw.
 */
import {element} from '../element.ts';
import type {ApiClient} from '../lib/api-client.ts';
import type {CostCenter, CostCenterChoice, CostCenterPage} from '../records.ts';

export interface CorporateCenterPickerOptions {
  /** The picker fills and owns this element. */
  host: HTMLElement;
  api: Pick<ApiClient, 'get' | 'user' | 'sessionIdentity'>;
  /** Address of the list, possibly with a query. */
  url: string;
  /** Whether the caller still wants this picker. */
  isCurrent(): boolean;
  onChange(choice: CostCenterChoice | null): void;
  selected?: CostCenterChoice | null | undefined;
  /** Element id of the select. */
  id?: string;
}

export interface CorporateCenterPicker {
  load(page?: number): Promise<CostCenterPage | null>;
  clear(): void;
  value(): CostCenterChoice | null;
}

/**
 * The label is kept with the choice, so that it can be shown on pages that do not list it.
 */
interface Chosen {
  choice: CostCenterChoice;
  label: string;
}

const asChosen = ({id, version, code, name}: CostCenter): Chosen => ({
  choice: {id, version},
  label: `${code} · ${name}`,
});

/**
 * The optional choice of the employer's department that pays for the ride, from a list that the server gives page by
 * page. A choice outlives the page it was made on, and a list that cannot be loaded.
 */
export function mountCorporateCenterPicker({
  host,
  api,
  url,
  isCurrent,
  onChange,
  selected = null,
  id = 'corporate-center',
}: CorporateCenterPickerOptions): CorporateCenterPicker {
  const userId = api.user?.id;
  const session = api.sessionIdentity;
  let newest = 0;
  let cleared = false;
  let page = 1;
  let answer: CostCenterPage | null = null;
  let chosen: Chosen | null = selected && {choice: selected, label: 'Запазен избор'};

  // The user and the session have to be those from the time of mounting; an answer or a choice
  // must not pass from one account to another.
  const isLive = () =>
    !cleared && host.isConnected && isCurrent() && api.user?.id === userId && api.sessionIdentity === session;

  // Gives the page that arrived, or null if the request failed, was overtaken or the picker is no
  // longer live. A failure is shown in the picker and not thrown.
  async function load(wanted = 1): Promise<CostCenterPage | null> {
    if (!isLive()) return null;
    const mine = ++newest;
    // Asked before the host is emptied, since the button that was pressed loses the focus when it
    // is removed.
    const hadFocus = host.contains(document.activeElement);
    page = wanted;
    host.replaceChildren(status('Зареждане на отделите…'));

    let items: CostCenter[] = [];
    let problem = '';
    let arrived: CostCenterPage | null = null;
    try {
      // '/centers' becomes '/centers?page=1', and '/centers?passenger_id=p' becomes
      // '/centers?passenger_id=p&page=1'.
      arrived = await api.get<CostCenterPage>(`${url}${url.includes('?') ? '&' : '?'}page=${page}`);
      items = arrived?.items ?? [];
    } catch (failure) {
      problem =
        (failure instanceof Error && failure.message) ||
        'Отделите не са заредени. Запазеният избор ще бъде проверен при поръчката.';
    }
    // Applies to failures too: an overtaken request must not put its error over a newer list.
    if (mine !== newest || !isLive()) return null;

    if (!problem) {
      answer = arrived;
      const listed = items.find(item => item.id === chosen?.choice.id);
      // The server's version replaces the kept one, and the caller is told on each load that lists
      // the choice, even if nothing changed.
      if (listed) {
        chosen = asChosen(listed);
        onChange(chosen.choice);
        if (!isLive()) return arrived; // hearing of the choice, the caller has moved on
      }
    }
    draw(items, problem);
    if (hadFocus) host.querySelector('select')?.focus();
    return arrived;
  }

  function draw(items: CostCenter[], problem: string) {
    const offered = items.map(asChosen);
    // Without an option of its own the kept choice could not be selected, and the select would
    // show none.
    if (chosen && !offered.some(({choice}) => choice.id === chosen?.choice.id)) offered.unshift(chosen);

    const select = element(
      'select',
      {id},
      element('option', {value: '', textContent: 'Без избран отдел'}),
      ...offered.map(({choice, label}) => element('option', {value: choice.id, textContent: label})),
    );
    select.value = chosen?.choice.id ?? '';
    select.addEventListener('change', () => {
      if (!isLive()) return;
      // The empty option matches no department and so gives null.
      chosen = offered.find(({choice}) => choice.id === select.value) ?? null;
      onChange(chosen?.choice ?? null);
    });

    const caption = element('label', {htmlFor: id, textContent: 'Отдел или център на разход · по избор'});
    const field = element('span', {className: 'field'}, select);
    const actions = element('div', {className: 'duo'});
    if (page > 1) actions.append(turn('Предишни отдели', 'centerPickerPrev', page - 1));
    if (answer?.has_more) actions.append(turn('Следващи отдели', 'centerPickerNext', page + 1));
    actions.append(turn('Обнови отделите', 'centerPickerRefresh', page));
    host.replaceChildren(
      element(
        'div',
        {className: 'stack'},
        element('div', {className: 'labelled'}, caption, field),
        status(problem || 'Изборът се записва към тази поръчка. Бюджетът на компанията се прилага отделно.'),
        actions,
      ),
    );
  }

  function turn(text: string, mark: string, to: number): HTMLButtonElement {
    // Only the refresh button leads to the present page, so it alone gets the plainer look.
    const weight = to === page ? 'btn-text' : 'btn-quiet';
    const button = element('button', {type: 'button', className: `btn ${weight} btn-small`, textContent: text});
    button.dataset[mark] = '';
    button.addEventListener('click', () => void load(to));
    return button;
  }

  return {
    load,
    // Final: `cleared` is not taken back, so a later `load` does nothing. The choice is dropped
    // without a call to `onChange`.
    clear() {
      newest++;
      cleared = true;
      chosen = null;
      host.replaceChildren();
    },
    value: () => (isLive() ? (chosen?.choice ?? null) : null),
  };
}

function status(text: string): HTMLElement {
  const line = element('p', {className: 'note', role: 'status', textContent: text});
  line.dataset['centerPickerStatus'] = '';
  return line;
}

declare global {
  interface PageNames {
    mountCorporateCenterPicker: typeof mountCorporateCenterPicker;
  }
}
