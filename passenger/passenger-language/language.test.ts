// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {ApiClient} from '../../shared/lib/api-client.ts';
import {ENGLISH} from '../passenger-english/english.ts';
import {createPassengerLocale, type LocaleOptions, type PassengerLocale} from './language.ts';

/**
 * The elements stand for the rules: texts and spoken attributes change; skipped parts, field
 * values and map markers do not; the canvas changes only its aria-label. The spaces around the
 * heading's text show that padding survives.
 */
const PAGE = `
  <button data-language-toggle data-i18n-skip aria-label="BG · Смени на английски">BG</button>
  <h1 title="Вземане"> Вход </h1>
  <p><b>Дестинация</b> <span data-i18n-skip>Вход</span></p>
  <input placeholder="Адрес или обект" value="Вход">
  <textarea id="rate-comment" placeholder="Добави свое впечатление…" aria-label="Коментар">Вход</textarea>
  <div class="maplibregl-marker">Вход</div>
  <canvas class="maplibregl-canvas" aria-label="Карта на Пловдив" title="Вход"></canvas>`;

let locale: PassengerLocale;
/**
 * The server's side of the story: the stored language, a log of requests, and `answer`, which a
 * test swaps to delay, spoil or fail a reply.
 */
let account: {language: unknown; requests: string[]; answer: () => Promise<unknown>};
/**
 * Shared by the tests and changed in place. The client reads it through getters, so a test can
 * sign in or change accounts after the switch was made.
 */
const session = {user: {role: 'passenger'}, accessToken: 'token' as string | null, sessionIdentity: 'one'};

/**
 * Requests are logged before they are answered, so one that fails or is still on its way counts as
 * well. A PUT stores its language only after the answer has come.
 */
const client = {
  get user() {
    return session.user;
  },
  get accessToken() {
    return session.accessToken;
  },
  get sessionIdentity() {
    return session.sessionIdentity;
  },
  async get() {
    account.requests.push('GET');
    return account.answer();
  },
  async request(method: string, _: string, body: {language: string}) {
    account.requests.push(`${method} ${body.language}`);
    await account.answer();
    account.language = body.language;
  },
} as unknown as ApiClient;

/** Starts the switch on a new page; its watcher and click stay on the document, so each test has a body of its own. */
function open({dictionary = () => ENGLISH, fetchDictionary = async () => {}}: Partial<LocaleOptions> = {}) {
  document.title = 'Острел такси · Пловдив';
  document.body.innerHTML = PAGE;
  const made = createPassengerLocale({dictionary, fetchDictionary, api: () => client});
  locale = made.locale;
  made.start();
}

/**
 * Bound before the spy is set, so the mock can register listeners for real without calling itself.
 */
const listen = document.addEventListener.bind(document);
const listeners: [string, EventListener][] = [];

beforeEach(() => {
  localStorage.clear();
  // Signed out by default: without a token nothing is sent, and a test that needs an account sets
  // one.
  Object.assign(session, {user: {role: 'passenger'}, accessToken: null, sessionIdentity: 'one'});
  account = {language: 'bg', requests: [], answer: async () => ({language: account.language})};
  // Listeners on the document outlive the body, so each is noted here and taken off in afterEach.
  // Otherwise one click would also reach the switches of earlier tests.
  vi.spyOn(document, 'addEventListener').mockImplementation((type: string, listener: unknown) => {
    listeners.push([type, listener as EventListener]);
    listen(type, listener as EventListener);
  });
});

afterEach(() => {
  // The click has to come before the listeners are removed, or nothing would react to it.
  if (locale.language === 'en') toggle(); // stops the watcher
  // splice(0) hands over the list and empties it, so the next test starts with none.
  for (const [type, listener] of listeners.splice(0)) document.removeEventListener(type, listener);
  vi.restoreAllMocks();
});

const toggle = () => document.querySelector<HTMLElement>('[data-language-toggle]')?.click();
/**
 * Waits for one timer turn, which lets promise callbacks and mutation observers that are already
 * due run first.
 */
const settled = () => new Promise(resolve => setTimeout(resolve));
const find = <Found extends Element>(selector: string) => document.querySelector(selector) as Found;

test('English covers texts and spoken labels, and Bulgarian comes back exactly', () => {
  open();
  // Read back from the document and not taken from PAGE, because serialising changes the markup:
  // an attribute without a value comes back with an empty one.
  const written = document.body.innerHTML;
  toggle();

  expect(document.documentElement.lang).toBe('en');
  expect(document.title).toBe('Ostrel Taxi · Plovdiv');
  expect(document.body.innerHTML).toBe(`
  <button data-language-toggle="" data-i18n-skip="" aria-label="EN · Switch to Bulgarian">EN</button>
  <h1 title="Pickup"> Sign in </h1>
  <p><b>Destination</b> <span data-i18n-skip="">Вход</span></p>
  <input placeholder="Address or place" value="Вход">
  <textarea id="rate-comment" placeholder="Share your impressions…" aria-label="Comment">Вход</textarea>
  <div class="maplibregl-marker">Вход</div>
  <canvas class="maplibregl-canvas" aria-label="Map of Plovdiv" title="Вход"></canvas>`);

  toggle();
  expect(document.body.innerHTML).toBe(written);
  expect(document.title).toBe('Острел такси · Пловдив');
  expect(document.documentElement.lang).toBe('bg');
});

test('what the page writes while English is on is translated at once and restored to its latest wording', async () => {
  open();
  toggle();
  const heading = find<HTMLElement>('h1');
  const destination = find<HTMLElement>('b');

  // Five ways for a page to write: new text content, a changed attribute, a swapped text node,
  // inserted markup and a new label on the canvas.
  heading.textContent = 'Вземане';
  heading.title = 'Дестинация';
  destination.firstChild?.replaceWith('Профил');
  document.body.insertAdjacentHTML('beforeend', '<p class="new" aria-label="Назад"><i>Шофьор</i></p>');
  find('canvas').setAttribute('aria-label', 'Карта');
  // Mutation observers report in a microtask, so one awaited promise is enough. Waiting for a
  // timer would also pass if Bulgarian had been on screen for a moment.
  await Promise.resolve(); // before any frame
  expect([heading.textContent, heading.title, destination.textContent]).toEqual(['Pickup', 'Destination', 'Profile']);
  expect(find('.new').outerHTML).toBe('<p class="new" aria-label="Back"><i>Driver</i></p>');
  expect(find('canvas').getAttribute('aria-label')).toBe('Map');

  toggle();
  expect([heading.textContent, heading.title, destination.textContent]).toEqual(['Вземане', 'Дестинация', 'Профил']);
  expect(find('.new').outerHTML).toBe('<p class="new" aria-label="Назад"><i>Шофьор</i></p>');
});

test('a figure written over a translated text stays when Bulgarian comes back', async () => {
  open();
  toggle();
  const text = find('b').firstChild as Text;
  // The node no longer holds what the switch wrote, so going back must not put the old Bulgarian
  // word over the figure.
  text.data = '14:05';
  await settled();
  toggle();
  expect(text.data).toBe('14:05');
});

test('the watcher takes its own writes for what they are', async () => {
  open();
  toggle();
  const text = find('b').firstChild as Text;
  const write = vi.spyOn(text, 'data', 'set');
  text.data = 'Вземане';
  // Two turns give the watcher time to answer its own write, which would show up as a third call
  // below.
  await settled();
  await settled();
  expect(write.mock.calls).toEqual([['Вземане'], ['Pickup']]);
});

test('nothing is watched in Bulgarian', async () => {
  const observe = vi.spyOn(MutationObserver.prototype, 'observe');
  open();
  expect(observe).not.toHaveBeenCalled();
  // On and off again, so that the last checks prove the watching has ended: a text that has a
  // translation stays as it is written.
  toggle();
  toggle();
  find('b').textContent = 'Вход';
  await settled();
  expect(find('b').textContent).toBe('Вход');
  expect(locale.t('Вход')).toBe('Вход');
});

test('other values than texts pass through', () => {
  // Stored before open(), so the switch finds English already chosen when it starts.
  localStorage.setItem('kx-passenger-language', 'en');
  open();
  expect(locale.t('Вход')).toBe('Sign in');
  expect([locale.t(5), locale.t(null)]).toEqual([5, null]);
});

test('English waits for its texts, and says when they do not come', async () => {
  let texts: Record<string, string> | undefined;
  const arrive = async () => {
    texts = ENGLISH;
  };
  // The first fetch fails and the second brings the texts; shift uses up one answer for each
  // fetch, and a further one would reject.
  const answers = [() => Promise.reject(new Error('lost')), arrive];
  const toast = vi.fn();
  // The message goes through a global function, so the mock is put there.
  Object.assign(globalThis, {toast});
  open({dictionary: () => texts, fetchDictionary: () => answers.shift()?.() ?? Promise.reject()});

  toggle();
  await settled();
  // A failed fetch stores neither the choice nor its pending mark, hence the length 0, and the
  // error's own message is shown.
  expect([locale.language, localStorage.length, toast.mock.calls]).toEqual(['bg', 0, [['lost', 'error']]]);
  toggle();
  await settled();
  expect([locale.language, find('b').textContent]).toEqual(['en', 'Destination']);
});

test('blocked storage leaves a working switch', () => {
  // Reading and writing both throw, so starting and toggling each have to survive it.
  vi.spyOn(Storage.prototype, 'getItem').mockImplementation(() => {
    throw new Error('blocked');
  });
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('blocked');
  });
  open();
  toggle();
  expect(find('b').textContent).toBe('Destination');
});

test('a choice made before signing in is saved to the account at the first start, once', async () => {
  open();
  toggle();
  await settled();
  // Signed out, the sync ends before it asks anything, and the choice stays pending for the first
  // start with a token.
  expect(account.requests).toEqual([]);

  session.accessToken = 'token';
  await locale.sync();
  await locale.sync();
  // The first sync sends the pending choice and remembers session 'one'; the second finds that
  // session already synced and sends nothing.
  expect(account.requests).toEqual(['PUT en']);
  expect(localStorage.getItem('kx-passenger-language-pending')).toBeNull();
});

test('English whose texts are lost reaches the account as the choice that it is', async () => {
  localStorage.setItem('kx-passenger-language', 'en');
  localStorage.setItem('kx-passenger-language-pending', '1');
  session.accessToken = 'token';
  open({dictionary: () => undefined, fetchDictionary: () => Promise.reject(new Error('lost'))});
  await locale.sync();
  // Shown and chosen language part here: the page stays Bulgarian for want of texts, yet the
  // account receives en, and the pending mark is cleared.
  expect([locale.language, account.requests]).toEqual(['bg', ['PUT en']]);
  expect(localStorage.getItem('kx-passenger-language-pending')).toBeNull();
});

test('without a choice of its own the device takes over the language of each account', async () => {
  session.accessToken = 'token';
  account.language = 'en';
  open();
  await locale.sync();
  expect(locale.language).toBe('en');
  expect(localStorage.getItem('kx-passenger-language')).toBe('en');

  // An unknown language is not adopted, but its session still counts as synced. The two GETs are
  // therefore one for 'one' and one for 'two', and the last sync asks nothing.
  account.language = 'de';
  session.sessionIdentity = 'two';
  await locale.sync();
  await locale.sync();
  expect([locale.language, account.requests]).toEqual(['en', ['GET', 'GET']]);
});

test.each([
  ['a failure', async () => Promise.reject(new Error('offline'))],
  ['an answer without a body', async () => null],
])('%s is asked about again at the next start', async (_, answer) => {
  session.accessToken = 'token';
  open();
  account.answer = answer;
  await locale.sync();
  // Neither a rejection nor a null answer marks the session as synced, so this second call asks
  // again.
  await locale.sync();
  expect([locale.language, account.requests]).toEqual(['bg', ['GET', 'GET']]);
});

test('of several quick choices only the last follows the one on its way', async () => {
  session.accessToken = 'token';
  open();
  const release: (() => void)[] = [];
  // Each request hangs until its release is called, so the test decides when a write ends.
  account.answer = () => new Promise(resolve => release.push(() => resolve(null)));
  toggle(); // en, on its way
  await settled();
  toggle(); // bg, overtaken
  toggle(); // en
  // Ends the first write. It has been overtaken, so it must leave the pending mark alone; the bg
  // write then finds itself outdated and is skipped, and the last en goes out.
  release.shift()?.();
  await settled();
  expect(localStorage.getItem('kx-passenger-language-pending')).toBe('1');
  // Ends the write of the newest choice, and only this one may clear the pending mark.
  release.shift()?.();
  await settled();
  expect(account.requests).toEqual(['PUT en', 'PUT en']);
  expect(localStorage.getItem('kx-passenger-language-pending')).toBeNull();
});

test('an answer that belongs to an earlier session changes nothing', async () => {
  session.accessToken = 'token';
  open();
  account.answer = async () => {
    // The session changes from 'one' to 'two' while the GET is on its way, so the en in its answer
    // is dropped.
    session.sessionIdentity = 'two';
    return {language: 'en'};
  };
  await locale.sync();
  expect(locale.language).toBe('bg');
});
