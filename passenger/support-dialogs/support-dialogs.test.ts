// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {esc} from '../../shared/lib/page.ts';
import type {TicketDetail, TicketMessage, TicketSummary} from '../../shared/records.ts';
import {closeModal, modal} from '../app/dialog.ts';
import {openShell, settled, text} from '../app/shell.fixture.ts';
import {create, type Support} from '../support/support.ts';
import './index.ts';

const TICKETS = '/api/support/tickets';
const LOST = 'Връзката е прекъсната. Опитайте отново.';
const WORDS = 'Забравих чадър на задната седалка.';

let opened: ReturnType<typeof openShell>;
let support: Support;
/**
 * Counts the ids handed out. By id-1 or id-2 a test can tell whether a request went out as a
 * repeat or as a new one.
 */
let ids = 0;

// Lasting request ids are looked up in sessionStorage before a new one is made, so without the
// clearing a test could send the id of the test before it.
beforeEach(() => {
  opened = openShell();
  ids = 0;
  sessionStorage.clear();
  support = createSupport();
});

/**
 * The user's id is read anew at each call, so a test can put another passenger into the session
 * while the support lives on. A second call starts with an empty memory but keeps sessionStorage
 * and the counter, which is how a test plays a reload.
 */
function createSupport() {
  const {session} = opened;
  const api = session as never;
  return create({api, modal, closeModal, esc, getUserId: () => session.user.id, uuid: () => `id-${++ids}`});
}

// Closes what the test left open, and gives back the real clock to the tests that follow one with
// fake timers.
afterEach(() => {
  support.invalidate();
  vi.useRealTimers();
});

const summary = (id: string, change: Partial<TicketSummary> = {}): TicketSummary => ({
  id,
  ride_number: null,
  status: 'new',
  updated_at: '2026-06-01T09:05:00.000Z',
  message: WORDS,
  ...change,
});

const said = (message: string, change: Partial<TicketMessage> = {}): TicketMessage => ({
  visibility: 'public',
  author_type: 'support',
  created_at: '2026-06-01T09:05:00.000Z',
  message,
  ...change,
});

/**
 * The slash in the id is deliberate: requests for this ticket must go to t%2F1, so an id that was
 * not encoded would miss the expected path.
 */
const detail = (ticket: Partial<TicketDetail['ticket']> = {}, messages = [said('Търсим го.')]) => ({
  ticket: {id: 't/1', status: 'in_review', ...ticket},
  messages,
});

const field = () => document.getElementById('support-text') as HTMLTextAreaElement;
const press = (id: string) => document.getElementById(id)?.click();
/**
 * Bodies of the POST requests so far, in the order they were sent, whether answered or not.
 */
const sent = () => opened.requests.filter(({method}) => method === 'POST').map(({body}) => body);
const rows = () => [...document.querySelectorAll('#support-list > .row')].map(row => row.textContent);
const bubbles = () => [...document.querySelectorAll('#support-messages > *')].map(bubble => bubble.textContent);
/**
 * The title tells which dialog is open; null means that none is.
 */
const open = () => document.querySelector('#modal-holder dialog[open] h3')?.textContent ?? null;

/**
 * Setting the value from a script fires no event, so the input event is sent by hand before the
 * form is submitted.
 */
async function write(words: string) {
  field().value = words;
  field().dispatchEvent(new Event('input', {bubbles: true}));
  press('support-submit');
  await settled();
}

/** Opens the one ticket of the tests, and has its conversation come. */
async function openTicket(answer: object = detail()) {
  support.openTicket('t/1');
  await settled();
  await opened.request(`${TICKETS}/t%2F1`).answer(answer);
}

// The list

test('each ticket tells its ride, its state and its words, and none of them is markup', async () => {
  support.openList();
  await settled();
  // The first ticket carries markup in its message, the second a state missing from STATUS and a
  // time that cannot be read. The second still gets a row, with the general words for its state
  // and nothing where the time would stand.
  const items = [
    summary('t1', {ride_number: 815, message: '<img src=x onerror=alert(1)>'}),
    summary('t2', {status: 'closed_by_hand' as never, updated_at: 'x'}),
  ];
  await opened.request(TICKETS).answer({items, page: 1, total: 2});
  // The text content shows the img tag letter by letter, which proves that it was escaped. The
  // time 09:05 UTC is expected as 12:05, three hours ahead.
  expect(rows()).toEqual([
    expect.stringMatching(/^Курс №815Получен · 1\D.*12:05<img src=x onerror=alert\(1\)>$/),
    `Общ сигналОбновяваме статуса · ${WORDS}`,
  ]);
  // Two tickets fit on one page of 20, so the page buttons stay hidden.
  expect(text('support-pages')).toBeNull();
});

test('many tickets come in pages', async () => {
  support.openList(3);
  await settled();
  expect(opened.request(TICKETS).path).toBe(`${TICKETS}?page=3&page_size=20`);
  // Page 3 begins at (3 - 1) * 20 + 1 = 41 and would end at 60, but the total cuts it to 45. As 60
  // reaches past 45, there is no next page.
  await opened.request(TICKETS).answer({items: [summary('t1')], page: 3, total: 45});
  expect(text('support-range')).toBe('41–45 от 45');
  expect((document.getElementById('support-next') as HTMLButtonElement).disabled).toBe(true);
  press('support-prev');
  expect(opened.request(TICKETS).path).toContain('page=2&');
});

test('a list that did not load can be asked for again, and an unreadable one is none', async () => {
  support.openList();
  await settled();
  await opened.request(TICKETS).refuse();
  expect([text('support-error'), text('support-list')]).toEqual(['Няма връзка.', 'Сигналите не са заредени.']);
  press('support-retry');
  // An empty answer has no array of items, so it counts as a failure with a message of its own and
  // not as a passenger without tickets.
  await opened.request(TICKETS).answer(null);
  expect(text('support-error')).toBe('Списъкът със сигнали не е потвърден.');
  press('support-retry');
  // An array without tickets is a valid answer: it takes away the error and the retry button and
  // says that there are no tickets yet.
  await opened.request(TICKETS).answer({items: [], page: 1, total: 0});
  expect([text('support-error'), text('support-retry')]).toEqual([null, null]);
  expect(text('support-list')).toContain('Още нямаш сигнали.');
});

test('news of a ticket reaches what is open, and leaves the rest of it alone', async () => {
  support.openList();
  await settled();
  await opened.request(TICKETS).answer({items: [summary('t1'), summary('t2')], page: 1, total: 2});
  const second = document.querySelector<HTMLElement>('[data-ticket="t2"]');
  second?.focus();
  support.onUpdate({type: 'support_update', ticket_id: 't2'});
  // The second ticket now comes first, so the pieces differ from index 0 on and all rows are built
  // anew. The focused element is gone with them, and the focus has to be found again by the
  // ticket's id.
  await opened
    .request(TICKETS)
    .answer({items: [summary('t2', {status: 'resolved'}), summary('t1')], page: 1, total: 2});
  expect(document.activeElement?.getAttribute('data-ticket')).toBe('t2');

  await openTicket();
  const first = document.querySelector('#support-messages > *');
  const asked = opened.requests.length;
  // News of another ticket must not make the open conversation load again, hence the unchanged
  // number of requests.
  support.onUpdate({type: 'support_update', ticket_id: 't2'});
  expect(opened.requests).toHaveLength(asked);
  support.onUpdate({type: 'support_update', ticket_id: 't/1'});
  await opened.request(`${TICKETS}/t%2F1`).answer(detail({}, [said('Търсим го.'), said('Намерихме го.')]));
  expect(bubbles()).toHaveLength(2);
  // The same element, not merely the same text: the painter keeps the first bubble and appends
  // only the second.
  expect(document.querySelector('#support-messages > *')).toBe(first);
});

test('what was missed without a connection is there once it is back', async () => {
  await openTicket();
  // The returning connection makes the open conversation load again, without any news of its
  // ticket.
  dispatchEvent(new Event('ostrel-connection-restored'));
  await opened.request(`${TICKETS}/t%2F1`).answer(detail({}, [said('Търсим го.'), said('Намерихме го.')]));
  expect(bubbles()).toHaveLength(2);
});

// Writing

test.each([
  ['  аб  ', 0],
  ['  абвгд  ', 1],
  ['а'.repeat(2001), 0],
])('a report of “%s” sends %i requests', async (words, requests) => {
  // The limits hold for the trimmed text: two letters are too few, five are just enough, 2001 are
  // one too many. The form is marked novalidate, so it is the submit handler that refuses.
  support.compose();
  await settled();
  await write(words);
  expect(sent()).toHaveLength(requests);
  expect(text('support-error') ?? '').toBe(requests ? '' : 'Опиши случая с между 5 и 2000 символа.');
});

test('a report whose answer was lost or unreadable goes out again as the same one', async () => {
  // The clock is faked so that the test need not wait out the 20 seconds after which the request
  // is given up and the field can be used again.
  vi.useFakeTimers();
  support.compose({id: 'r1', ride_number: 815});
  await settled();
  expect(open()).toBe('Сигнал за курс №815');
  await write(WORDS);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([text('support-error'), field().disabled]).toEqual([LOST, false]);
  press('support-submit');
  // A ticket without an id confirms nothing. The request keeps its id, and the passenger is asked
  // to repeat the same text.
  await opened.request(TICKETS, 'POST').answer({ticket: {}});
  expect(text('support-error')).toBe('Получаването не е потвърдено. Повтори със същия текст.');

  press('support-close');
  // Closing the dialog does not lose the draft: the same ride finds its words again.
  support.compose({id: 'r1', ride_number: 815});
  expect(field().value).toBe(WORDS);
  // The message is part of the key, so changed words are another request and get id-2. Returning
  // to the first words brings back id-1, which was never confirmed.
  await write(`${WORDS} Черен.`);
  await opened.request(TICKETS, 'POST').refuse();
  await write(WORDS);
  await opened.request(TICKETS, 'POST').answer({ticket: {id: 't/1'}});
  const body = (message: string, client_request_id: string) => ({ride_id: 'r1', message, client_request_id});
  expect(sent()).toEqual([
    body(WORDS, 'id-1'),
    body(WORDS, 'id-1'),
    body(`${WORDS} Черен.`, 'id-2'),
    body(WORDS, 'id-1'),
  ]);
  expect(open()).toBe('Разговор с поддръжката');

  // The confirmed report took its draft and its id with it. The same words are now a new report,
  // with id-3.
  support.compose({id: 'r1', ride_number: 815});
  expect(field().value).toBe('');
  await write(WORDS);
  expect(sent().at(-1)).toEqual(body(WORDS, 'id-3'));
});

test('the account’s deletion is asked for once, however often the button is pressed', async () => {
  support.requestDeletion();
  await settled();
  // The click handler ignores a press while the button is disabled, so two presses in a row make
  // one request.
  press('delete-confirm');
  press('delete-confirm');
  expect(sent()).toHaveLength(1);
  await opened.request(TICKETS, 'POST').answer(null);
  expect(text('support-error')).toBe('Получаването не е потвърдено. Опитай отново.');
  press('delete-cancel');
  expect(open()).toBeNull();

  support.requestDeletion();
  press('delete-confirm');
  await opened.request(TICKETS, 'POST').answer({ticket: {id: 't/1'}});
  // The whole body is the same, its id included, though the dialog was closed and opened again in
  // between.
  expect(sent()[1]).toEqual(sent()[0]);
  expect(open()).toBe('Разговор с поддръжката');
});

test('a deletion request whose answer was lost is the same one after a reload, and another passenger’s is not', async () => {
  const ask = async () => {
    // A new support knows nothing from memory; only sessionStorage can still give it the id of the
    // deletion request.
    support = createSupport();
    support.requestDeletion();
    await settled();
    press('delete-confirm');
    return opened.request(TICKETS, 'POST');
  };
  await (await ask()).refuse();
  const {user} = opened.session;
  // The stored key names its passenger, so Kalin gets an id of his own and leaves the first
  // passenger's in place.
  Object.assign(opened.session, {user: {id: 'kalin'}});
  await (await ask()).refuse();
  Object.assign(opened.session, {user});
  await (await ask()).answer({ticket: {id: 't/1'}});
  await (await ask()).refuse(); // a new wish
  // The first passenger sends id-1, Kalin id-2, then the first passenger id-1 again. That one is
  // confirmed and forgotten, so the last request starts over with id-3.
  expect(sent().map(body => Object(body).client_request_id)).toEqual(['id-1', 'id-2', 'id-1', 'id-3']);
});

test.each<[string, () => void, () => void]>([
  ['a report', () => support.compose(), () => write(WORDS)],
  ['the deletion', () => support.requestDeletion(), () => press('delete-confirm')],
  ['a reply', () => support.openTicket('t/1'), () => write(WORDS)],
])('%s that is still on its way cannot be sent again from a dialog that was opened anew', async (_, show, send) => {
  // A reply is written inside a conversation, so in that case showing the dialog also means
  // answering its request; the other two need no answer before they can send.
  const conversation = () => opened.request(`${TICKETS}/t%2F1`).answer(detail());
  const showAll = async () => {
    show();
    await settled();
    if (open() === 'Разговор с поддръжката') await conversation();
  };
  await showAll();
  send();
  await settled();
  press('support-close');
  await showAll();
  // The new dialog takes up the request still on its way, so its button is disabled from the
  // start.
  const button = document.querySelector<HTMLButtonElement>('#support-submit, #delete-confirm');
  expect(button?.disabled).toBe(true);
  // One answer serves the three cases: a report and a deletion are confirmed by the ticket's id, a
  // reply by the message's. It reaches the dialog opened last, which then loads the conversation.
  await opened.request(TICKETS, 'POST').answer({ticket: {id: 't/1'}, message_id: 'm1'});
  await conversation();
  expect([open(), field().value, field().disabled, sent().length]).toEqual(['Разговор с поддръжката', '', false, 1]);
});

// A conversation

test('a conversation shows what is public, and what became of it', async () => {
  // The internal note must not show. The two public messages are followed by a bubble for the
  // pending action and one for the closed ticket, four in all.
  const messages = [
    said(WORDS, {author_type: 'passenger', author_name: 'Мария'}),
    said('Бележка на екипа', {visibility: 'internal'}),
    said('<b>Намерихме</b> го.', {author_name: 'Ана'}),
  ];
  await openTicket(
    detail({ride_number: 815, ride_id: 'r1', status: 'resolved', actions: [{status: 'pending'}]}, messages),
  );
  expect(text('support-ticket-state')).toBe('Курс №815 · Приключен');
  expect(bubbles()).toEqual([
    expect.stringMatching(/^Ти · .+Забравих чадър/),
    expect.stringMatching(/^Ана · .+<b>Намерихме<\/b> го\.$/),
    expect.stringContaining('препратено действие'),
    expect.stringContaining('Разговорът е приключен.'),
  ]);
  // A resolved ticket takes no more replies. It offers a new report instead, which keeps the ride.
  expect(text('support-reply')).toBeNull();
  press('support-new-related');
  expect(open()).toBe('Сигнал за курс №815');

  // The mark for an old, unverified solution outweighs the state: the ticket is not shown as
  // closed although its status says resolved.
  await openTicket(detail({legacy_resolution_unverified: true, status: 'resolved'}));
  expect(text('support-ticket-state')).toBe('Старо решение без потвърдено изпълнение');
});

test('a reply that was lost goes out again as the same one, and is then there', async () => {
  await openTicket();
  await write('Черен е.');
  const path = `${TICKETS}/t%2F1/messages`;
  // News that arrives while the reply is being sent repaints the messages but must not unlock the
  // field, or the reply could be sent twice.
  support.onUpdate({type: 'support_update', ticket_id: 't/1'});
  await opened.request(`${TICKETS}/t%2F1`).answer(detail());
  expect(field().disabled).toBe(true); // still on its way
  await opened.request(path, 'POST').answer({});
  expect([text('support-error'), field().value]).toEqual([
    'Получаването не е потвърдено. Повтори със същия текст.',
    'Черен е.',
  ]);
  press('support-submit');
  await opened.request(path, 'POST').answer({message_id: 'm1'});
  // Both attempts carry id-1, so the server can tell that they are one reply.
  expect(sent()).toEqual([1, 2].map(() => ({message: 'Черен е.', visibility: 'public', client_message_id: 'id-1'})));
  expect(field().value).toBe('');
  // Once confirmed, the reply is not drawn from the field: the conversation is read again and
  // brings it along.
  await opened.request(`${TICKETS}/t%2F1`).answer(detail({}, [said('Черен е.', {author_type: 'passenger'})]));
  expect(bubbles()).toHaveLength(1);
  expect(field().disabled).toBe(false);
});

test('a conversation that did not load takes no reply until it has', async () => {
  // This answer names the ticket but brings neither a state nor messages, so it is not taken for a
  // conversation and the field stays locked.
  await openTicket({ticket: {id: 't/1'}});
  expect([text('support-error'), field().disabled]).toEqual(['Разговорът не е потвърден.', true]);
  press('support-retry');
  await opened.request(`${TICKETS}/t%2F1`).answer(detail());
  expect(field().disabled).toBe(false);
});

// Who may see it

test.each<[string, () => void]>([
  ['the dialog was closed', () => press('support-close')],
  ['another passenger signed in', () => Object.assign(opened.session, {user: {id: 'kalin'}})],
  ['another list was opened', () => support.openList()],
])('an answer that comes after %s is not shown', async (_, happens) => {
  support.openList();
  await settled();
  // Taken before the change, because opening another list sends a second request to the same path
  // and the late answer must belong to the first.
  const request = opened.request(TICKETS);
  happens();
  await request.answer({items: [summary('t1')], page: 1, total: 1});
  expect(rows()).toEqual([]);
});

test('another session finds neither the dialog nor what was being written', async () => {
  support.compose();
  await settled();
  await write(WORDS);
  // The draft and the unconfirmed id both go, so the same words typed again count as a new report
  // with id-2.
  support.invalidate();
  expect(open()).toBeNull();
  support.compose();
  expect(field().value).toBe('');
  await write(WORDS);
  expect(sent()[1]).toMatchObject({client_request_id: 'id-2'});
});
