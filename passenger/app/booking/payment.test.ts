// @vitest-environment happy-dom
import {afterEach, expect, test} from 'vitest';
import {mountCorporateCenterPicker} from '../../../shared/corporate-center-picker/corporate-center-picker.ts';
import {page} from '../../../shared/page-scope.ts';
import type {CorporateBudget} from '../../../shared/records.ts';
import {SESSION_CHANGES, text} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import {ON_ROAD, openBooking, press, quoteOf} from './booking.fixture.ts';
import {corporateReason} from './payment.ts';
import {gotoOptions} from './quote.ts';

/**
 * Amounts are in cents: remaining_minor 12_050 is shown as 120,50 €.
 */
const BUDGET: CorporateBudget = {
  active: true,
  currency: 'EUR',
  remaining_minor: 12_050,
  month: '2026-12',
  charged_minor: 2000,
  reserved_minor: 500,
  unresolved_legacy_count: 0,
};
/**
 * The name contains markup on purpose; a test below checks that no image element comes of it.
 */
const KALIN = {corporate: {name: 'Тракия <img src=x> Софтуер'}};

// Some tests end the session, and shell is shared by the whole file, so the mark is taken back
// even when an expectation fails.
afterEach(() => {
  shell.sessionInvalidated = false;
});

/**
 * Stops when the quote is there. The request for /api/me is left open, so that each test decides
 * how and when the employer is known.
 */
async function quoted(change = {}) {
  const opened = openBooking();
  void gotoOptions();
  await opened.request('/api/rides/pickup-access/preview', 'POST').answer(ON_ROAD);
  await opened.request('/api/rides/estimate', 'POST').answer(quoteOf(change));
  return opened;
}
/**
 * The budget is answered after /api/me, because it is asked for only once an employer is known.
 */
async function corporate(change = {}, budget: Partial<CorporateBudget> = {}) {
  const opened = await quoted(change);
  await opened.request('/api/me').answer(KALIN);
  await opened.request('/api/corporate/budget').answer({...BUDGET, ...budget});
  return opened;
}
const rows = () =>
  [...document.querySelectorAll<HTMLButtonElement>('[data-pay-key]')].map(row => ({
    on: row.getAttribute('aria-pressed') === 'true',
    open: !row.disabled,
    text: row.querySelector('small')?.textContent,
  }));
/**
 * A key without a row is passed over silently and shows up only in a later expectation. Being
 * async, it gives the page a turn to react when awaited.
 */
const choose = async (key: string) => {
  document.querySelector<HTMLElement>(`[data-pay-key="${key}"]`)?.click();
};

test('who has no employer is not asked how to pay', async () => {
  const opened = await quoted();
  // A method left from before, which nobody without an employer can choose here; the answer has to
  // bring it back to cash.
  booking.pay.method = 'card_online';
  await opened.request('/api/me').answer({corporate: null});
  expect([text('pay-list'), booking.pay]).toEqual([null, {method: 'cash', card_id: null}]);
});

test('the employer can pay, with its name as text', async () => {
  const opened = await corporate();
  expect(text('choose-payment')).toBe('В брой');
  await press('choose-payment');
  expect(rows()).toEqual([
    {on: true, open: true, text: 'На шофьора в края на курса'},
    {on: false, open: true, text: 'Свободни 120,50 € · 2026-12'},
  ]);
  await choose('corporate');
  // Choosing the account reads the employer and the budget again, so both need a second answer
  // before the label is painted.
  await opened.request('/api/me').answer(KALIN);
  await opened.request('/api/corporate/budget').answer(BUDGET);
  expect(text('choose-payment')).toBe(KALIN.corporate.name);
  expect(document.querySelector('#pay-list img')).toBeNull();
});

// Each row gives the arguments of corporateReason and the beginning of the expected reason; ''
// means that the employer can pay. The limits are compared in cents: 10.01 is 1001 and exceeds
// 1000, while 10.004 rounds to 1000 and still fits. A remaining_minor of null sets no limit at
// all.
test.each<[string, Parameters<typeof corporateReason>, string]>([
  ['no fare', [quoteOf({fare_available: false}), BUDGET], 'За служебно плащане е нужна прогнозна цена.'],
  ['no answer', [quoteOf(), null, 'Няма връзка.'], 'Няма връзка.'],
  ['a budget without currency', [quoteOf(), {...BUDGET, currency: undefined as never}], 'Валутата'],
  ['a closed account', [quoteOf(), {...BUDGET, active: false}], 'Сметката не е активна.'],
  ['old records', [quoteOf(), {...BUDGET, unresolved_legacy_count: 2}], 'Корпоративната история'],
  ['a cent too little', [quoteOf({price_max: 10.01}), {...BUDGET, remaining_minor: 1000}], 'Свободният месечен лимит'],
  ['just enough', [quoteOf({price_max: 10.004}), {...BUDGET, remaining_minor: 1000}], ''],
  ['no limit', [quoteOf({price_max: 1000}), {...BUDGET, remaining_minor: null}], ''],
])('with %s the employer’s account answers %j', (_, situation, reason) => {
  const answer = corporateReason(...situation);
  // Every string starts with '', so an expected empty reason is compared exactly; otherwise that
  // row would accept any refusal.
  expect(reason ? answer.startsWith(reason) : answer === '').toBe(true);
});

test('a trip without a fare cannot go to the employer until cash is chosen', async () => {
  const opened = openBooking();
  booking.pay.method = 'corporate';
  void gotoOptions();
  await opened.request('/api/rides/pickup-access/preview', 'POST').answer(ON_ROAD);
  await opened.request('/api/rides/estimate', 'POST').answer(quoteOf({approximate: true}));
  await opened.request('/api/me').answer(KALIN);
  await opened.request('/api/corporate/budget').answer(BUDGET);
  // Read anew at each call, since the same button changes between the two expectations.
  const orderable = () => !(document.getElementById('btn-order') as HTMLButtonElement).disabled;
  expect(orderable()).toBe(false);
  await press('choose-payment');
  // Without a usable fare the voucher is not offered either.
  expect(document.getElementById('payment-voucher')).toBeNull();
  await choose('cash');
  // Cash needs no new answer from the server: the button opens right after the choice.
  expect(orderable()).toBe(true);
});

test('department and voucher: choosing the account keeps the one, a voucher clears it', async () => {
  // The picker is put on the page scope by hand, where the payment code looks for it.
  Object.assign(page, {mountCorporateCenterPicker});
  const opened = await corporate();
  // Each change of payment reads the account again. This answers both requests and reopens the
  // choice, so that the next step finds its rows.
  const again = async () => {
    await opened.request('/api/me').answer(KALIN);
    await opened.request('/api/corporate/budget').answer(BUDGET);
    await press('choose-payment');
  };
  await press('choose-payment');
  await choose('corporate');
  await again();
  await opened
    .request('/api/corporate/cost-centers')
    .answer({items: [{id: 'c1', version: 2, code: '100', name: 'Продажби'}], has_more: false});
  const select = document.getElementById('payment-cost-center') as HTMLSelectElement;
  select.value = 'c1';
  select.dispatchEvent(new Event('change'));
  // Pressing the account that is already chosen must not drop the department just picked.
  await choose('corporate');
  expect(booking.pay).toEqual({method: 'corporate', card_id: null, center: {id: 'c1', version: 2}});

  await again();
  await press('payment-voucher');
  const submit = (code: string) => {
    (document.getElementById('voucher-code') as HTMLInputElement).value = code;
    // Cancelable, so that the form's handler can hold back the browser's own submission.
    document.getElementById('voucher-form')?.dispatchEvent(new Event('submit', {cancelable: true}));
  };
  submit(' tq-1 ');
  const check = () => opened.request('/api/corporate/vouchers/validate', 'POST');
  // ' tq-1 ' was trimmed and put in capitals before it was sent; service_at is null because the
  // ride is for now.
  expect(check().body).toEqual({code: 'TQ-1', service_at: null});
  await check().refuse(new Error('Ваучерът е използван.'));
  expect(text('voucher-error')).toBe('Ваучерът е използван.');
  // Sent through the same form: a refused code leaves the dialog open for another try.
  submit('tq-22');
  await check().answer({code_suffix: 'Q-22'});
  // The accepted voucher takes the place of the department, so `center` is gone. The code is kept
  // for the order, while the label below shows only the suffix from the server.
  expect(booking.pay).toEqual({method: 'corporate', card_id: null, voucher: {code: 'TQ-22', suffix: 'Q-22'}});
  await again();
  expect(text('choose-payment')).toBe(`${KALIN.corporate.name} · ваучер …Q-22`);

  await press('payment-voucher');
  await press('voucher-remove');
  // Removing the voucher returns to the plain account, not to cash, and does not bring the
  // department back.
  expect(booking.pay).toEqual({method: 'corporate', card_id: null});
});

test.each<[string, (opened: ReturnType<typeof openBooking>) => unknown]>([
  ['the route changed', () => void gotoOptions()],
  ...SESSION_CHANGES.map(([how, change]): [string, (opened: ReturnType<typeof openBooking>) => unknown] => [
    how,
    ({session}) => change(session),
  ]),
])('a voucher or a list that comes after %s changes nothing', async (_, change) => {
  const opened = await corporate();
  await press('choose-payment');
  await press('payment-voucher');
  (document.getElementById('voucher-code') as HTMLInputElement).value = 'TQ-1';
  document.getElementById('voucher-form')?.dispatchEvent(new Event('submit', {cancelable: true}));
  // The added stop makes the route a different one, so the voucher being checked belongs to a trip
  // that no longer exists.
  booking.stops.push({...quoteOf(), lat: 42.15, lng: 24.75, address: 'ул. „Гладстон“ 1'});
  change(opened);
  await opened.request('/api/corporate/vouchers/validate', 'POST').answer({code_suffix: 'Q-1'});
  expect(booking.pay).toEqual({method: 'cash', card_id: null});

  const late = await quoted();
  // Now the change comes before the first answer about the employer, whereas above it came during
  // the check of a voucher.
  change(late);
  // Taken after the change, so that the comparison shows only what the late answer does.
  const before = document.getElementById('pay-list')?.innerHTML;
  await late.request('/api/me').answer(KALIN);
  expect(document.getElementById('pay-list')?.innerHTML).toBe(before);
  // A stale answer must not start the next step either: no budget is asked for.
  expect(late.requests.some(({path}) => path.startsWith('/api/corporate'))).toBe(false);
});

test('a list that could not be read is read again; the order stays possible', async () => {
  const opened = await quoted();
  await opened.request('/api/me').refuse();
  expect(text('pay-retry')).toBe('Плащането не се зареди · опитай отново');
  // Cash is the method in use, so a payment list that failed to load does not hold up the order.
  expect((document.getElementById('btn-order') as HTMLButtonElement).disabled).toBe(false);
  await press('pay-retry');
  await opened.request('/api/me').answer(KALIN);
  await opened.request('/api/corporate/budget').refuse();
  await press('choose-payment');
  // With the budget unread the account stays in the list, but closed and with the failure as its
  // text.
  expect(rows()[1]).toEqual({on: false, open: false, text: 'Няма връзка.'});
  await press('corporate-budget-retry');
  // The retry begins at the employer again, not at the budget that failed.
  await opened.request('/api/me').answer(KALIN);
  await opened.request('/api/corporate/budget').answer(BUDGET);
  expect(text('choose-payment')).toBe('В брой');
});
