// @vitest-environment happy-dom
import {beforeAll, beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../../shared/page-scope.ts';
import {element} from '../../page/library.ts';
import {openShell, settled, text} from '../shell.fixture.ts';
import {shell} from '../state.ts';
import {bindAccount, openProfile} from './account.ts';
import '../../account-pages/index.ts';

const home = {type: 'home', label: 'Дом', address: 'ул. „Железарска“ 12', lat: 42.14, lng: 24.74};
const work = {type: 'work', label: 'Работа', address: 'бул. „Руски“ 54', lat: 42.15, lng: 24.75};
const maria = {id: 'maria', first_name: 'Мария', last_name: 'Петрова', email: 'm@example.com', favorites: [home, work]};

let server: ReturnType<typeof openShell>;
const saveSession = vi.fn();
const field = (id: string) => element<HTMLInputElement>(id);
const save = () => element<HTMLButtonElement>('btn-save-profile');
/**
 * Gives null once the address is no longer listed, which the tests use as proof of removal.
 */
const removal = (type: string) => document.querySelector<HTMLElement>(`[data-place="${type}"] > [data-remove]`);

/**
 * Setting a value from a script fires no event, so the input event is sent by hand for the page to
 * notice the typing.
 */
function type(id: string, value: string) {
  field(id).value = value;
  field(id).dispatchEvent(new Event('input'));
}

async function open(account: object = maria) {
  // Not awaited, since the page is waiting for the very answer that the next line gives.
  void openProfile();
  await server.request('/api/me').answer(account);
}

// The page and its listeners are set up once and shared by all tests, so what a test leaves behind
// has to be reset before the next.
beforeAll(() => {
  server = openShell('s-menu');
  bindAccount();
});

beforeEach(() => {
  saveSession.mockClear();
  server.show('s-menu');
  // Both lists belong to the server object and are emptied in place.
  server.requests.length = server.toasts.length = 0;
  // A fresh copy of the user, so that a name saved in one test is not the starting point of
  // another.
  Object.assign(shell.api, {saveSession, user: {...maria, role: 'passenger'}});
});

test('a name that is being typed outlives a slow answer, a removed address and the way to a new one', async () => {
  void openProfile();
  // Before the account arrives the name comes from the session, and saving is locked.
  expect([field('pr-first').value, save().disabled]).toEqual(['Мария', true]);
  type('pr-first', 'Мариана');
  await server.request('/api/me').answer(maria);
  expect([field('pr-first').value, save().disabled]).toEqual(['Мариана', false]);

  removal('home')?.click();
  // The second click must not send a second removal; just one PATCH is expected below.
  removal('home')?.click();
  await settled();
  // The account is read once more before the PATCH is looked for, and the list sent is that answer
  // without the home address.
  await server.request('/api/me').answer(maria);
  const removals = () => server.requests.filter(({method}) => method === 'PATCH');
  expect(removals()).toMatchObject([{body: {favorites: [work]}}]);
  await removals()[0]?.answer({favorites: [work]});
  expect([removal('home'), removal('work')?.ariaLabel ?? '']).toEqual([null, expect.any(String)]);

  // Going to the address search and back keeps the unsaved name, whereas going through the menu
  // drops it, as the last lines show.
  server.show('s-dest');
  await open({...maria, favorites: [work]});
  expect(field('pr-first').value).toBe('Мариана');
  server.show('s-menu');
  await open();
  expect(field('pr-first').value).toBe('Мария');
});

test.each([
  {what: 'is in the drawer and in the session', saved: {id: 'maria', first_name: 'Мариана'}, name: 'Мариана Петрова'},
  {what: 'of somebody else changes neither', saved: {id: 'kalin', first_name: 'Калин'}, name: null},
])('a saved name $what', async ({saved, name}) => {
  // Emptied so that an untouched heading reads as null below, while a saved name fills it.
  element('menu-name').textContent = '';
  await open();
  type('pr-first', 'Мариана');
  save().click();
  // A second click while the first save is under way sends nothing more.
  save().click();
  await server.request('/api/me', 'PATCH').answer(saved);
  expect(server.requests.filter(({method}) => method === 'PATCH')).toHaveLength(1);
  expect([text('menu-name') || null, server.toasts]).toEqual([name, ['Профилът е запазен.']]);
  // The answer held no e-mail, so finding it here shows that the answer is merged into the known
  // user and does not replace it.
  const stored = {user: expect.objectContaining({first_name: 'Мариана', email: 'm@example.com'})};
  if (name) expect(saveSession).toHaveBeenCalledWith(expect.objectContaining(stored), {refresh: true});
  else expect(saveSession).not.toHaveBeenCalled();
});

test('an answer that says nothing is no success, and what was typed stays', async () => {
  await open();
  type('pr-last', 'Стоянова');
  save().click();
  await server.request('/api/me', 'PATCH').answer(null);
  // Saving stays open after the interrupted answer, so the passenger can try again without typing
  // the name anew.
  expect([server.toasts, field('pr-last').value, save().disabled]).toEqual([
    [expect.stringMatching(/прекъсната/)],
    'Стоянова',
    false,
  ]);
});

test('a page opened again while a name is being saved shows what became of it', async () => {
  await open();
  type('pr-first', 'Мариана');
  save().click();
  // Kept before the page is opened again, so that the save can be answered later than the
  // account's first reading.
  const saving = server.request('/api/me', 'PATCH');
  server.show('s-menu');
  await open();
  // The new page shows the old name and keeps saving locked while the earlier save is still open.
  expect([field('pr-first').value, save().disabled]).toEqual(['Мария', true]);
  await saving.answer({...maria, first_name: 'Мариана'});
  await server.request('/api/me').answer({...maria, first_name: 'Мариана'});
  expect([field('pr-first').value, save().disabled]).toEqual(['Мариана', false]);
});

test('an account that did not load can be asked for again', async () => {
  void openProfile();
  await server.request('/api/me').refuse();
  // With no account loaded there is nothing to save against, so the button stays locked until the
  // retry succeeds.
  expect([server.toasts, save().disabled]).toEqual([['Няма връзка.'], true]);
  document.getElementById('profile-retry')?.click();
  await server.request('/api/me').answer(maria);
  // The retry button goes away once the account is there.
  expect([save().disabled, document.getElementById('profile-retry')]).toEqual([false, null]);
});

test('a guest leaves a telephone instead of an e-mail', async () => {
  const saveGuestContact = vi.fn(async () => ({id: 'maria', role: 'passenger'}));
  // A guest's details are saved through this object of the page scope, so the test puts its own
  // function there.
  Object.assign(scope, {PassengerIdentity: {saveGuestContact}});
  await open({...maria, is_guest: true, contact_phone: '+359888000009'});
  expect([element('pr-email-field').hidden, element('pr-guest-contact').hidden]).toEqual([true, false]);
  save().click();
  await settled();
  // The names come from the loaded account, as nothing was typed, and no e-mail is passed on.
  expect(saveGuestContact).toHaveBeenCalledWith(shell.api, {
    first_name: 'Мария',
    last_name: 'Петрова',
    contact_phone: '+359888000009',
  });
});
