// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import type {OperationReason, UserRecord} from '../records.ts';
import {OperationReasonPicker, type OperationReasonPickerOptions} from './operation-reason-picker.ts';

/**
 * The label carries markup, so a test can tell whether it was shown as text or became an element.
 */
const reason = (id: string, asks: Partial<OperationReason> = {}): OperationReason => ({
  id,
  version: 3,
  label: `<b>${id}</b>`,
  note_required: false,
  confirmation_required: false,
  ...asks,
});
/**
 * One reason that asks for nothing, one that needs a note and one that needs a tick.
 */
const LIST = [reason('late'), reason('other', {note_required: true}), reason('fault', {confirmation_required: true})];

let host: HTMLElement;
let api: {get: ReturnType<typeof vi.fn>; user: UserRecord; sessionIdentity: string};
const onChange = vi.fn();

beforeEach(() => {
  onChange.mockReset();
  document.body.innerHTML = '<div></div>';
  host = document.querySelector('div') ?? document.body;
  // Pages 1 and 2 say that more follow, page 3 does not. The object is made anew for each test,
  // since one of them changes its session.
  api = {
    get: vi.fn(async (path: string) => ({items: LIST, has_more: !path.endsWith('page=3')})),
    user: {id: 'd', role: 'dispatcher'},
    sessionIdentity: 's1',
  };
});

/**
 * Creating a picker fetches nothing, so the first page is loaded here before a test goes on.
 */
async function opened(options: Partial<OperationReasonPickerOptions> = {}) {
  const picker = OperationReasonPicker.create({
    host,
    api: api as unknown as OperationReasonPickerOptions['api'],
    context: 'cancel & release',
    onChange,
    ...options,
  });
  await picker.load();
  return picker;
}

/**
 * Looked up at each call, because every load replaces the elements.
 */
const part = <Part extends HTMLElement>(mark: string) => host.querySelector<Part>(`[data-reason-${mark}]`);
const buttons = () => [...host.querySelectorAll('button')].map(({textContent}) => textContent);
/**
 * Setting a select's value from a script fires no change event, so it is sent by hand.
 */
function choose(id: string) {
  const select = part<HTMLSelectElement>('choice');
  if (select) select.value = id;
  select?.dispatchEvent(new Event('change'));
}
const write = (text: string) => Object.assign(part<HTMLInputElement>('note') ?? {}, {value: text});

test('each page of the catalogue has its ways on, and shows labels as the text that they are', async () => {
  await opened();
  // Unescaped, the ampersand would end the context and begin another parameter.
  expect(api.get).toHaveBeenLastCalledWith(
    '/api/admin/dispatch/operation-reasons?context=cancel%20%26%20release&active=1&page=1',
  );
  // Option 0 is the empty one, so the first reason stands at 1.
  expect([host.querySelector('b'), part<HTMLSelectElement>('choice')?.options[1]?.text]).toEqual([null, '<b>late</b>']);
  expect(buttons()).toEqual(['Следващи причини']);
  part('next')?.click();
  await vi.waitFor(() => expect(buttons()).toEqual(['Предишни причини', 'Следващи причини']));
  part('next')?.click();
  await vi.waitFor(() => expect(buttons()).toEqual(['Предишни причини']));

  await opened({driver: true});
  expect(api.get.mock.lastCall?.[0]).toMatch('/api/driver/operation-reasons?');
});

test('a reason is taken once it has what it asks for', async () => {
  const picker = await opened();
  // With the empty option selected there is no error, just null.
  expect(picker.value()).toBeNull();

  choose('other');
  expect([part('note-row')?.hidden, part('confirm-row')?.hidden]).toEqual([false, true]);
  // Spaces at the ends do not count: this note has two letters and fails, the next has three and
  // passes.
  write(' аб ');
  expect(() => picker.value()).toThrow('Добавете уточнение към избраната причина.');
  write(' абв ');
  expect(picker.value()).toEqual({
    reason_id: 'other',
    reason_version: 3,
    reason_note: 'абв',
    reason_confirmed: false,
  });

  choose('fault');
  expect(() => picker.value()).toThrow('Потвърдете избраната причина.');
  part('confirmed')?.click();
  expect(picker.value()?.reason_confirmed).toBe(true);
  // Going to another reason and back clears the tick, so the confirmation is asked for again.
  choose('late');
  choose('fault');
  expect(() => picker.value()).toThrow('Потвърдете избраната причина.');
  expect(onChange.mock.lastCall).toEqual([LIST[2]]);
});

test('a catalogue that is loading or lost leaves the reason to the caller', async () => {
  const picker = await opened();
  choose('late');
  // Rejects one call; the retry gets the usual answer.
  api.get.mockRejectedValueOnce(new Error('Грешка 500'));
  const loading = picker.load(2);
  // Checked before the load is awaited: the old choice is gone and the caller told as soon as
  // loading starts.
  expect([picker.value(), onChange.mock.lastCall]).toEqual([null, [null]]);
  await loading;
  expect([host.querySelector('[role=alert]')?.textContent, picker.value()]).toEqual(['Грешка 500', null]);
  part('retry')?.click();
  await vi.waitFor(() => expect(part('choice')).not.toBeNull());
  // The retry asks for the page that failed, not for the first.
  expect(api.get.mock.lastCall?.[0]).toMatch(/page=2$/);
});

test.each(['another session', 'the action is over', 'disposed', 'a newer page'])(
  'an answer that was overtaken changes nothing: %s',
  async how => {
    let current = true;
    const picker = await opened({isCurrent: () => current});
    let answer = (_page: object) => {};
    // Holds back one answer. The newer page in the last case gets the usual one and is drawn
    // first.
    api.get.mockImplementationOnce(() => new Promise(resolve => (answer = resolve)));
    const late = picker.load();
    // Nothing tells the picker of these changes; it finds them when the answer arrives and it
    // checks.
    if (how === 'another session') api.sessionIdentity = 's2';
    if (how === 'the action is over') current = false;
    if (how === 'disposed') picker.dispose();
    if (how === 'a newer page') await picker.load(2);

    answer({items: [reason('stale')], has_more: false});
    await late;
    expect(host.textContent).not.toContain('stale');
    if (how === 'a newer page') {
      // A newer page leaves the picker open, so an empty choice gives null where the other cases
      // throw.
      expect(picker.value()).toBeNull();
      return;
    }
    // Disposing empties the host without a word, while a changed session or a finished action
    // leaves a message.
    expect(host.textContent).toBe(how === 'disposed' ? '' : 'Изборът е затворен поради промяна на сесията.');
    expect(() => picker.value()).toThrow('Сесията се промени. Отворете действието отново.');
  },
);
