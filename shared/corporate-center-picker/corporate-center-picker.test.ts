// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import type {CostCenterPage, UserRecord} from '../records.ts';
import {type CorporateCenterPickerOptions, mountCorporateCenterPicker} from './corporate-center-picker.ts';

const SALES = {id: 'c1', version: 3, code: '100', name: 'Продажби'};
const TRAVEL = {id: 'c2', version: 1, code: '200', name: 'Командировки <b>'};
/**
 * Keyed by the exact address. Any other address gives null, which the picker takes for an empty
 * list.
 */
const PAGES: Record<string, CostCenterPage> = {
  '/centers?page=1': {items: [SALES], has_more: true},
  '/centers?page=2': {items: [TRAVEL], has_more: false},
  '/centers?passenger_id=p&page=1': {items: [], has_more: false},
};

let host: HTMLElement;
const onChange = vi.fn();

beforeEach(() => {
  onChange.mockReset();
  document.body.innerHTML = '<div></div>';
  host = document.querySelector('div') ?? document.body;
});

/**
 * The given options come last and replace the defaults. `api` is returned too, so that a test can
 * change its answers or its session afterwards.
 */
function mounted(options: Partial<CorporateCenterPickerOptions> = {}) {
  const api = {
    get: vi.fn(async (path: string) => PAGES[path] ?? null),
    user: {id: 'maria', role: 'passenger'} as UserRecord,
    sessionIdentity: 's1',
  };
  const picker = mountCorporateCenterPicker({
    host,
    api: api as unknown as CorporateCenterPickerOptions['api'],
    url: '/centers',
    isCurrent: () => true,
    onChange,
    ...options,
  });
  return {api, picker};
}

const select = () => host.querySelector('select') ?? document.createElement('select');
/**
 * Marks the selected option with an arrow. The `<b>` in a name has to come out as plain text.
 */
const shown = () => [...select().options].map(option => `${option.selected ? '→ ' : ''}${option.text}`);
const status = () => host.querySelector('[data-center-picker-status]')?.textContent;
const buttons = () => [...host.querySelectorAll('button')].map(button => button.textContent);

function choose(id: string) {
  // Setting the value from code fires no event, so the change is announced by hand.
  select().value = id;
  select().dispatchEvent(new Event('change'));
}

async function press(name: 'prev' | 'next' | 'refresh') {
  host.querySelector<HTMLElement>(`[data-center-picker-${name}]`)?.click();
  // The click replaces the select by a loading line at once, so a select that is found here
  // belongs to the new answer.
  await vi.waitFor(() => expect(host.querySelector('select')).not.toBeNull());
}

test('a centre stays chosen on the other pages, and can be chosen there again after none', async () => {
  const {picker} = mounted();
  await picker.load();
  expect(buttons()).toEqual(['Следващи отдели', 'Обнови отделите']);
  choose('c1');
  await press('next');
  expect(buttons()).toEqual(['Предишни отдели', 'Обнови отделите']);
  expect(shown()).toEqual(['Без избран отдел', '→ 100 · Продажби', '200 · Командировки <b>']);

  choose('');
  // `lastCall` is the list of arguments: [null] means one call with null.
  expect([picker.value(), onChange.mock.lastCall]).toEqual([null, [null]]);
  choose('c1');
  expect([picker.value(), onChange.mock.lastCall]).toEqual([{id: 'c1', version: 3}, [{id: 'c1', version: 3}]]);
});

test('a choice from earlier is shown as such until a page names it and its version', async () => {
  const {picker} = mounted({selected: {id: 'c2', version: 0}});
  await picker.load();
  // Page 1 does not name c2, so the choice stands on top under its makeshift label, and the caller
  // hears nothing yet.
  expect(shown()).toEqual(['Без избран отдел', '→ Запазен избор', '100 · Продажби']);
  expect(onChange).not.toHaveBeenCalled();
  await press('next');
  // Page 2 lists c2 with version 1, which replaces the outdated 0 and is reported once.
  expect(onChange).toHaveBeenCalledExactlyOnceWith({id: 'c2', version: 1});
  expect(shown()).toEqual(['Без избран отдел', '→ 200 · Командировки <b>']);
});

test('a list that cannot be loaded keeps the choice and says why', async () => {
  const {api, picker} = mounted({selected: {id: 'c1', version: 3}});
  api.get.mockRejectedValueOnce(new Error('Нямате служебен достъп.'));
  expect(await picker.load()).toBeNull();
  expect([status(), picker.value()]).toEqual(['Нямате служебен достъп.', {id: 'c1', version: 3}]);
  // The refresh button is there after a failure as well, and the kept choice takes its name from
  // the list that then arrives.
  await press('refresh');
  expect(shown()).toEqual(['Без избран отдел', '→ 100 · Продажби']);
});

test('a caller that gives the picker up on hearing of the choice finds it empty', async () => {
  const {picker} = mounted({selected: {id: 'c1', version: 3}});
  // The picker is cleared in the middle of `load`, between the report of the choice and the
  // drawing; drawing on would fill the host again.
  onChange.mockImplementationOnce(() => picker.clear());
  await picker.load();
  expect(host.childElementCount).toBe(0);
});

test('the address of the list may have a query of its own', async () => {
  const {api, picker} = mounted({url: '/centers?passenger_id=p'});
  await picker.load();
  expect(api.get).toHaveBeenCalledWith('/centers?passenger_id=p&page=1');
});

test.each(['cleared', 'another session', 'removed', 'a newer page'])(
  'an answer that was overtaken changes nothing: %s',
  async how => {
    const {api, picker} = mounted({selected: {id: 'c1', version: 3}});
    // Replaced by the promise's own resolve as soon as `load` asks, which it does before it first
    // waits. The test can then answer whenever it likes.
    let answer = (_page: CostCenterPage) => {};
    api.get.mockImplementationOnce(() => new Promise(resolve => (answer = resolve)));
    const late = picker.load();
    if (how === 'cleared') picker.clear();
    if (how === 'another session') api.sessionIdentity = 's2';
    if (how === 'removed') host.remove();
    // Only the first request hangs; this one gets page 2 and is drawn before the late answer
    // comes.
    if (how === 'a newer page') await picker.load(2);

    const before = host.innerHTML;
    answer({items: [SALES], has_more: false});
    expect(await late).toBeNull();
    expect(host.innerHTML).toBe(before);
    // Page 2 does not list c1, so the choice stays as it was. In the other three cases the picker
    // is no longer live and gives null.
    expect(picker.value()).toEqual(how === 'a newer page' ? {id: 'c1', version: 3} : null);
  },
);
