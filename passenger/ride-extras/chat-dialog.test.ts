// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {announceReconnection} from '../../shared/connection.ts';
import type {ChatMessage} from '../../shared/records.ts';
import {onChatMessage} from '../app/ride/chat.ts';
import {keepRide} from '../app/ride/known-rides.ts';
import {bindRideExtras, openChat} from '../app/ride/ride-extras.ts';
import {SESSION_CHANGES, settled, text} from '../app/shell.fixture.ts';
import {shell} from '../app/state.ts';
import {openAssigned, PICKED_UP, press} from './ride-extras.fixture.ts';

/**
 * Ride r1 is the one that openAssigned puts on the screen. History and sending share this path, so
 * a lookup by path alone meets the GETs, and sending is asked for with 'POST'.
 */
const MESSAGES = '/api/rides/r1/messages';
let opened: ReturnType<typeof openAssigned>;

beforeEach(() => {
  opened = openAssigned();
});
// The shell outlives a single test, so a session marked invalid in one would otherwise still be
// invalid in the next.
afterEach(() => void Object.assign(shell, {sessionInvalidated: false}));

/**
 * It runs on through the whole file, so messages get later times in the order in which they are
 * made: the first is said at 09:11, the second at 09:12. The fiftieth would get minute 60, which
 * is no valid time.
 */
let minute = 0;
/**
 * The id comes from the words, so saying the same words twice gives the same message again,
 * whoever says them. A test that needs a second message with equal words has to pass its own id in
 * `change` or spread over it.
 */
const said = (body: string, change: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `m-${body}`,
  ride_id: 'r1',
  sender_role: 'driver',
  body,
  created_at: `2026-06-01T09:${10 + ++minute}:00.000Z`,
  ...change,
});
const own = (body: string) => said(body, {sender_role: 'passenger'});

const field = () => document.getElementById('chat-input') as HTMLInputElement;
/**
 * A bubble holds a hidden speaker's name and then the words, so the last child is the words alone.
 * Words that had been put in as markup would fall into several nodes and come out cut short.
 */
const shown = () => [...document.querySelectorAll('.chat-said')].map(line => line.lastChild?.textContent);
const sent = () => opened.requests.filter(({method}) => method === 'POST').map(({body}) => body);

/**
 * Opens the dialog and answers its history, without which the field and the buttons stay disabled.
 */
async function chat(messages: ChatMessage[] = []) {
  await openChat();
  await opened.request(MESSAGES).answer(messages);
}

/**
 * Returns with the POST still unanswered, so that each test decides what becomes of it.
 */
async function write(words: string) {
  field().value = words;
  press('chat-send');
  await settled();
}

test('what is said while the history loads stays, once each and in order', async () => {
  const [first, second, third] = [said('Тръгвам'), said('Близо съм'), said('Тук съм')];
  await openChat();
  // This one is heard as an event before the history arrives, and the history then brings it a
  // second time and in the wrong order.
  onChatMessage(third);
  onChatMessage(said('От друг курс', {ride_id: 'r2'}));
  await opened.request(MESSAGES).answer([second, third, first]);
  expect(shown()).toEqual(['Тръгвам', 'Близо съм', 'Тук съм']);
  expect([text('chat-status'), opened.toasts]).toEqual(['', []]);
});

test('a chat that did not load opens by itself once the line is back', async () => {
  await openChat();
  await opened.request(MESSAGES).refuse();
  expect(field().disabled).toBe(true);
  // The failed load has left the retry button visible. On reconnection index.ts clicks a visible
  // one, which runs the same load again.
  announceReconnection();
  await opened.request(MESSAGES).answer([said('Тук съм')]);
  expect([field().disabled, text('chat-status'), shown()]).toEqual([false, '', ['Тук съм']]);
});

test('the driver’s words reach a passenger who is not reading, once, and as words', async () => {
  const message = said('<b>Тук</b> съм');
  onChatMessage(message);
  // The same id comes twice, as an event may, and must give one toast only.
  onChatMessage(message);
  onChatMessage(said('Чужд курс', {ride_id: 'r2'}));
  expect(opened.toasts).toEqual(['Шофьорът: <b>Тук</b> съм']);
  expect(document.getElementById('chat-badge')?.hidden).toBe(false);

  await chat([message]);
  expect(shown()).toEqual(['<b>Тук</b> съм']);
  expect(document.getElementById('chat-badge')?.hidden).toBe(true);
});

test('a ready answer leaves alone what is being typed', async () => {
  await chat();
  field().value = 'Аз съм с чер';
  // A quick reply is sent with `typed` false, and only a typed message empties the field when it
  // succeeds.
  document.querySelector<HTMLElement>('.chat-quick > [value="Чакам отвън"]')?.click();
  await settled();
  await opened.request(MESSAGES, 'POST').answer(own('Чакам отвън'));
  expect([sent(), field().value, shown()]).toEqual([[{body: 'Чакам отвън'}], 'Аз съм с чер', ['Чакам отвън']]);

  // Blank words are turned away before anything is asked, so the count stays at the one quick
  // reply.
  await write('   ');
  expect(sent()).toHaveLength(1);
});

test('a message whose answer was lost is there once, however often it is sent', async () => {
  // An equal message is in the history from the start. Its id goes into `before`, so it cannot
  // pass for the one that is sent next.
  await chat([own('Идвам')]);
  await write('Идвам');
  await opened.request(MESSAGES, 'POST').refuse();
  // After the lost POST the dialog looks the message up, and that fails too, so its fate stays
  // unknown and the words stay in the field.
  await opened.request(MESSAGES).refuse();
  expect([text('chat-status'), field().value]).toEqual(['Няма връзка.', 'Идвам']);

  press('chat-send');
  await settled();
  // The second press looks first. 'm-Идвам' was there before and does not count, but 'arrived' is
  // new with the same words, so no second POST goes out.
  await opened.request(MESSAGES).answer([own('Идвам'), {...own('Идвам'), id: 'arrived'}]);
  expect([sent().length, text('chat-status'), field().value]).toEqual([1, '', '']);
});

test('a message that takes long says that it is on its way', async () => {
  await chat();
  // The clock is replaced before the message is written, because `send` sets its 800 ms timer at
  // that moment.
  vi.useFakeTimers();
  try {
    await write('Идвам');
    await vi.advanceTimersByTimeAsync(800);
    expect(text('chat-status')).toBe('Връзката е бавна. Изпращаме…');
    await opened.request(MESSAGES, 'POST').answer(own('Идвам'));
    expect(text('chat-status')).toBe('');
  } finally {
    vi.useRealTimers();
  }
});

test('one that did not arrive goes out again, and an unreadable answer is none', async () => {
  await chat();
  await write('Идвам');
  // An answer that cannot be read as a message counts as a lost one, so the history is asked
  // whether it arrived.
  await opened.request(MESSAGES, 'POST').answer(null);
  await opened.request(MESSAGES).answer([]);
  expect(field().value).toBe('Идвам');
  press('chat-send');
  await settled();
  // On the second press the history comes before the POST: it is empty, so the words go out again
  // and two POSTs are counted.
  await opened.request(MESSAGES).answer([]);
  await opened.request(MESSAGES, 'POST').answer(own('Идвам'));
  expect([sent().length, shown(), field().value]).toEqual([2, ['Идвам'], '']);
});

test('a message that fails after the chat was closed is told, and waits in the field', async () => {
  await chat();
  await write('Идвам');
  press('chat-close');
  // Ride and session are still the same, so the failure is told, but with the dialog gone it has
  // to be a toast.
  await opened.request(MESSAGES, 'POST').refuse();
  await opened.request(MESSAGES).refuse();
  expect(opened.toasts).toEqual(['Няма връзка.']);
  // The doubtful message outlives the dialog, and the load of the next one puts its words back
  // into the field.
  await chat();
  expect(field().value).toBe('Идвам');
});

// The change comes between the POST and its answer, so `current` no longer holds when the answer
// is there, and it is dropped without a word.
test.each([['another ride began', () => keepRide({...PICKED_UP, id: 'r2'})], ...SESSION_CHANGES] as const)(
  'an answer enters no list after %s',
  async (_, change) => {
    await chat();
    await write('Закъснявам');
    change(opened.session);
    await opened.request(MESSAGES, 'POST').answer(own('Закъснявам'));
    expect([shell.chatMessages, opened.toasts]).toEqual([[], []]);
  },
);

test('a history that did not load can be asked for again', async () => {
  await openChat();
  await opened.request(MESSAGES).refuse();
  expect([text('chat-status'), field().disabled]).toEqual(['Няма връзка.', true]);
  press('chat-retry');
  await opened.request(MESSAGES).answer([said('Тук съм')]);
  expect([text('chat-retry'), field().disabled, shown()]).toEqual([null, false, ['Тук съм']]);
});

test('words that were lost on the way are found again', async () => {
  // Idle work runs at once here, so the test need not wait for the browser to have time.
  vi.stubGlobal('requestIdleCallback', (work: () => void) => work());
  bindRideExtras();
  const before = said('Тръгвам');
  opened.show('s-active');
  await settled();
  // The first reading only lights the badge, since the message may be an old one. From then on the
  // ride counts as followed.
  await opened.request(MESSAGES).answer([before]);
  expect([document.getElementById('chat-badge')?.hidden, opened.toasts]).toEqual([false, []]);

  announceReconnection();
  await settled();
  // The ride is followed now, so a newest message that is fresh and the driver's is announced. The
  // one known already is not told again.
  await opened.request(MESSAGES).answer([before, said('Тук съм')]);
  expect(opened.toasts).toEqual(['Шофьорът: Тук съм']);
});
