// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {createApi} from '../../shared/lib/api-client.ts';
import {createDevice} from '../../shared/lib/device.fixture.ts';
import {openProfile} from './account/account.ts';
import {request} from './ask.ts';
import {MALL, ON_ROAD, openBooking, quoteOf} from './booking/booking.fixture.ts';
import {gotoOptions} from './booking/quote.ts';
import {bindSearch, openDest, queueDestinationSearch} from './booking/search.ts';
import {openVoucherEntry} from './booking/voucher.ts';
import {editFavorite, saveFavorite} from './home/home-places.ts';
import {settled, text} from './shell.fixture.ts';
import {shell} from './state.ts';

type Opened = ReturnType<typeof openBooking>;

const LOST = 'Връзката е прекъсната. Опитайте отново.';
const PREVIEW = '/api/rides/pickup-access/preview';

beforeEach(() => {
  // The clock is faked before a test asks anything, so that the time limits set by request run on
  // it.
  vi.useFakeTimers();
  // Fills in showModal only where the DOM has none, and does no more than mark the dialog open.
  HTMLDialogElement.prototype.showModal ??= function () {
    this.open = true;
  };
});
afterEach(() => vi.useRealTimers());

/**
 * gotoOptions is not awaited: it cannot finish before the preview is answered, which happens on
 * the next line.
 */
async function quote(opened: Opened) {
  void gotoOptions();
  await opened.request(PREVIEW, 'POST').answer(ON_ROAD);
}
async function pay(opened: Opened) {
  await quote(opened);
  await opened.request('/api/rides/estimate', 'POST').answer(quoteOf());
}
function voucher() {
  openVoucherEntry(null, () => {});
  (document.getElementById('voucher-code') as HTMLInputElement).value = 'TQ-1';
  document.getElementById('voucher-form')?.dispatchEvent(new Event('submit', {cancelable: true}));
}
function search() {
  bindSearch();
  openDest();
  queueDestinationSearch('гара', 'dropoff');
}
/**
 * Saving first reads the account. That question is answered here with an empty list, so the one
 * left open for the tests is the question that follows it.
 */
async function savePlace(opened: Opened) {
  editFavorite('home');
  void saveFavorite(MALL);
  await settled();
  const reading = opened.requests.find(({method, path}) => method === 'GET' && path === '/api/me');
  await reading?.answer({favorites: []});
}

/** What the passenger does, the question that is never answered or cannot be read, and where the way on stands. */
const WAITING: [string, (opened: Opened) => unknown, string, (opened: Opened) => string | null | undefined][] = [
  ['the pickup’s road', () => gotoOptions(), 'Провери отново', () => text('pickup-road-choice')],
  ['a price', quote, 'Опитай отново', () => text('opt-meta')],
  ['the ways to pay', pay, 'опитай отново', () => text('pay-list')],
  ['an address', search, 'Опитай отново', () => text('dest-suggestions')],
  ['a voucher', voucher, LOST, () => text('voucher-error')],
  ['a saved place', savePlace, LOST, ({toasts}) => toasts.at(-1)],
  ['the profile', () => openProfile(), LOST, ({toasts}) => toasts.at(-1)],
];

// 20,500 ms outlasts both limits of ask.ts, 12,000 for an ordinary question and 20,000 for a
// change, with half a second to spare for a search that is queued before it is sent. The action is
// not awaited, since it may hang until its limit ends it.
test.each(WAITING)('%s that is never answered leaves a way on', async (_, act, way, place) => {
  const opened = openBooking();
  void act(opened);
  await vi.advanceTimersByTimeAsync(20_500);
  expect(place(opened)).toContain(way);
});

// The 220 ms let the queued search go out. The helpers have answered all earlier questions, so the
// last request is the one under test.
test.each(WAITING)('%s is nothing but what the server says: an empty answer is none', async (_, act, way, place) => {
  const opened = openBooking();
  void act(opened);
  await vi.advanceTimersByTimeAsync(220);
  await opened.requests.at(-1)?.answer(null);
  expect(place(opened)).toContain(way);
});

test('what had failed is asked again when the line is open again', async () => {
  const opened = openBooking();
  await quote(opened);
  await opened.request('/api/rides/estimate', 'POST').refuse();
  // Counted after the refusal, so that the one request more can only come from the event.
  const {length} = opened.requests;
  window.dispatchEvent(new Event('passenger-live-again'));
  expect(opened.requests).toHaveLength(length + 1);
});

test('a large answer has all the time it needs, for as long as more of it comes', async () => {
  const device = createDevice();
  let line: ReadableStreamDefaultController | undefined;
  // The stream calls this while it is being constructed, so the controller is known once the
  // device answers. Each request gets a new stream and replaces it.
  const start = (controller: ReadableStreamDefaultController) => {
    line = controller;
  };
  device.answer = () => new Response(new ReadableStream({start}));
  shell.api = createApi('passenger', device.tab());

  const whole = request('GET', '/api/rides');
  // The text with its quotes is eight bytes, two for each Cyrillic letter, so the answer takes 64
  // seconds in all. No gap exceeds 8 of the 12 seconds allowed, and every byte starts the limit
  // anew. Letters arrive split in two and must still be read whole.
  for (const byte of new TextEncoder().encode('"бял"')) {
    await vi.advanceTimersByTimeAsync(8000);
    line?.enqueue(Uint8Array.of(byte));
  }
  line?.close();
  expect(await whole).toBe('бял');

  // The catch is attached at once, because the rejection comes while the clock is being advanced,
  // before anything awaits it.
  const broken = request('GET', '/api/rides').catch(({message}) => message);
  await vi.advanceTimersByTimeAsync(8000);
  // An opening quote after 8 seconds restarts the limit. The 12 seconds of silence after it end
  // the request, though part of an answer has come.
  line?.enqueue(Uint8Array.of(34));
  await vi.advanceTimersByTimeAsync(12_000);
  expect(await broken).toBe(LOST);
});
