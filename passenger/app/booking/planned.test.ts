// @vitest-environment happy-dom

import {beforeEach, expect, test} from 'vitest';
import {page as scope} from '../../../shared/page-scope.ts';
import type {BookingPoint, RideRecord} from '../../../shared/records.ts';
import {closeModal} from '../dialog.ts';
import {forgetRides, keepPlanned, scheduledRides} from '../ride/known-rides.ts';
import {ride, tellRides} from '../ride/ride.fixture.ts';
import {openShell, SESSION_CHANGES, text} from '../shell.fixture.ts';
import {shell} from '../state.ts';
import {plannedRideEnded, renderSchedBanner} from './planned.ts';
import {bindPlanned} from './planned-sheet.ts';

const point = (address: string, more: Partial<BookingPoint> = {}): BookingPoint => ({
  lat: 42,
  lng: 24,
  address,
  ...more,
});
/**
 * Only stores the ride; a test has to call renderSchedBanner before there is a ticket to press.
 */
const planned = (id: string, scheduled_for: string, more: Partial<RideRecord> = {}) => {
  const ride = {
    id,
    scheduled_for,
    status: 'searching',
    scheduled_pending: true,
    pickup: point('А'),
    dropoff: point('Я'),
  };
  keepPlanned({...ride, ...more} as RideRecord);
};
const CANCELLED = ride({id: '7', status: 'cancelled'});
const all = (selector: string) => [...document.querySelectorAll(selector)].map(one => one.textContent?.trim());
const press = (selector: string) => document.querySelector<HTMLElement>(selector)?.click();

let page: ReturnType<typeof openShell>;

beforeEach(() => {
  page = openShell();
  bindPlanned();
});

/**
 * Goes from the ticket to the confirmed cancel and returns the request still unanswered, so each
 * test decides what happens in between and how it ends.
 */
function openCancelling() {
  planned('7', '2026-08-28T06:40:00Z');
  renderSchedBanner();
  press('.trip-ticket');
  press('#scheduled-cancel');
  expect(document.activeElement?.id).toBe('scheduled-keep');
  press('#scheduled-cancel-yes');
  return page.request('/api/rides/7/cancel', 'POST');
}

test('planned rides stand on home by their time in Sofia, the next one first', () => {
  // The later ride is stored first, so the expected order can only come from sorting by time.
  planned('2', '2026-08-28T06:40:00Z', {dropoff: point('Избрана точка: 42')});
  // Sofia is three hours ahead of UTC in August: 21:05 on the 26th is 00:05 on the 27th, which
  // moves the ticket to another day.
  planned('1', '2026-08-26T21:05:00Z', {dropoff: point('ул. „Цар Борис III“', {name: 'Панаир'})});
  renderSchedBanner();
  expect(all('.ticket-day')).toEqual(['27', '28']);
  expect(all('.trip-ticket time')[0]).toBe('27 авг., 00:05');
  // The second ride has no name and only a picked-point address, so its ticket falls back to the
  // general word for a destination.
  expect(all('.trip-ticket b')).toEqual(['Панаир', 'Дестинация']);

  Object.assign(scope, {OstrelPassengerLocale: {language: 'en'}});
  renderSchedBanner();
  // The scope is shared by the tests of this file, so the English locale must not stay behind.
  delete scope.OstrelPassengerLocale;
  expect(all('.trip-ticket time')[1]).toBe('28 Aug, 09:40');
});

test('a ticket opens the whole way, whatever its texts hold', () => {
  // Put into markup unescaped, this would become an img element. It stands in a stop's name, the
  // destination's address and the note, and has to come back as plain text with no image created.
  const hostile = '<img src=x onerror=alert(1)>';
  planned('7', '2026-08-28T06:40:00Z', {
    stops: [point('Б', {name: hostile}), point('В')],
    dropoff: point(hostile),
    note: hostile,
  });
  renderSchedBanner();
  press('.trip-ticket');
  expect(all('#scheduled-trip-detail li small:first-child')).toEqual([
    'Вземане',
    'Междинна спирка',
    'Междинна спирка',
    'Дестинация',
  ]);
  expect(all('#scheduled-trip-detail li b')).toEqual(['А', hostile, 'В', hostile]);
  expect(document.querySelectorAll('#s-home img[onerror], #modal-holder img')).toHaveLength(0);
});

test('a cancelled ride leaves the banner, the socket and the dialog, and is announced once', async () => {
  const request = openCancelling();
  // Pressed again while the first request is unanswered; the disabled button must keep the count
  // at one.
  press('#scheduled-cancel-yes');
  expect(page.requests).toHaveLength(1);
  await request.answer(CANCELLED);
  expect(shell.ws?.unsubscribeRide).toHaveBeenCalledExactlyOnceWith('7');
  expect(all('.trip-ticket, dialog[open] h2')).toEqual([]);
  expect(page.toasts).toEqual(['Планираната поръчка е отменена.']);
});

test.each([
  ['with the dialog still open says so once', false, 1],
  ['with the dialog closed says nothing more', true, 0],
])('an answer after the live event, %s', async (_, closed, toasts) => {
  const request = openCancelling();
  // The live event arrives while the cancel is pending, so the dialog stays open unless the test
  // closes it, and the ride is already known to have ended when the answer comes.
  plannedRideEnded('7');
  if (closed) closeModal({instant: true});
  await request.answer(CANCELLED);
  expect(page.toasts).toHaveLength(toasts);
  expect(document.querySelector('#scheduled-trip-detail')).toBeNull();
});

test('a cancel that was lost on the way back is only believed when the server says so', async () => {
  for (const status of ['searching', 'cancelled'] as const) {
    // Both rounds use the same ride id, so what the first one left known must go before the
    // second.
    forgetRides();
    const request = openCancelling();
    await request.answer(null);
    // The server's own list settles the lost answer: a ride still searching leaves the error in
    // the dialog and no toast, a cancelled one gives a toast and no error.
    await tellRides(page, [{...CANCELLED, status, scheduled_pending: true}]);
    const [failed, toasts] = status === 'searching' ? ['Връзката е прекъсната. Опитайте отново.', 0] : [null, 1];
    expect([text('scheduled-error'), page.toasts.length]).toEqual([failed, toasts]);
  }
});

test('a refused cancel says why and leaves the ride planned', async () => {
  await openCancelling().refuse(Object.assign(new Error('Колата вече е на път.'), {status: 422}));
  expect(text('scheduled-error')).toBe('Колата вече е на път.');
  expect(scheduledRides.has('7')).toBe(true);
  // The button works again after a refusal, so the passenger can retry from the same dialog.
  expect(document.querySelector<HTMLButtonElement>('#scheduled-cancel-yes')?.disabled).toBe(false);
});

test.each(SESSION_CHANGES)('after %s a cancel changes nothing on the page', async (_, change) => {
  for (const outcome of ['answer', 'refuse'] as const) {
    // The session change spoils the page for a second round, so each outcome starts with a fresh
    // shell.
    page = openShell();
    bindPlanned();
    const request = openCancelling();
    change(page.session);
    await (outcome === 'answer' ? request.answer({}) : request.refuse());
    // The ride stays in the map even after a successful answer, because that answer belongs to a
    // session that is over.
    expect([page.toasts, text('scheduled-error'), scheduledRides.size]).toEqual([[], null, 1]);
  }
});
