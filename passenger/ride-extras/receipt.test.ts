// @vitest-environment happy-dom
import {beforeEach, expect, test} from 'vitest';
import {openReceipt} from '../app/ride/ride-extras.ts';
import {settled} from '../app/shell.fixture.ts';
import {shell} from '../app/state.ts';
import {openAssigned, press} from './ride-extras.fixture.ts';

const PATH = '/api/rides/r1/receipt';
/**
 * The tests spread over this one. Its zeros are there to show which sums lose their line, and the
 * second address is markup that must come out as text.
 */
const receipt = {
  ride_number: 48213,
  times: {completed_at: '2026-06-01T09:30:00.000Z'},
  currency: 'EUR',
  net_charged: 3.8,
  capture_status: 'pending',
  pickup: {address: 'ул. „Железарска“ 12'},
  dropoff: {address: '<img src=x>'},
  gross_meter_fare: 3.8,
  discount_amount: 0,
  captured_fare_total: 0,
  captured_tip_total: 0,
  driver: {name: 'Георги', vehicle: {plate: 'РВ 0252 ТХ'}},
};
let opened: ReturnType<typeof openAssigned>;

beforeEach(async () => {
  opened = openAssigned();
  await openReceipt('r1');
});

const box = () => document.getElementById('receipt-content') as HTMLElement;
/**
 * Each line of the list becomes one string, name and sum, so that a missing or extra line shows as
 * well.
 */
const sums = () =>
  [...box().querySelectorAll('dl > div')].map(line => [...line.children].map(part => part.textContent).join(': '));
/**
 * The refresh asks at once, before the answer is looked for.
 */
const refresh = (answer: unknown) => {
  shell.receiptRefresh?.();
  return opened.request(PATH).answer(answer);
};

test('only sums that there are have a line, and texts stay texts', async () => {
  await opened.request(PATH).answer(receipt);
  expect(sums()).toEqual(['По таксиметровия апарат: 3,80 €', 'Отчетено за курса: 0,00 €']);
  expect([box().querySelector('img'), box().textContent]).toEqual([null, expect.stringContaining('Очаква плащане')]);

  // Without a currency the sums come out in лв., and a discount and a tip above zero now get their
  // lines.
  await refresh({...receipt, currency: undefined, discount_amount: 0.5, captured_tip_total: 1});
  expect(sums()).toEqual([
    'По таксиметровия апарат: 3,80 лв.',
    'Отстъпка: −0,50 лв.',
    'Отчетено за курса: 0,00 лв.',
    'Отчетен бакшиш: 1,00 лв.',
  ]);
});

test('a payment that is recorded later shows, and disturbs nobody until then', async () => {
  await opened.request(PATH).answer(receipt);
  const download = document.getElementById('receipt-download');
  download?.focus();
  // The answer equals the one shown, so nothing is painted and the button keeps its focus.
  await refresh({...receipt});
  expect(document.activeElement).toBe(download);
  await refresh({...receipt, capture_status: 'captured', captured_fare_total: 3.8});
  expect(box().textContent).toContain('Отчетено');
  // The changed answer replaced the button. The focus is on the new one with the same id.
  expect([download?.isConnected, document.activeElement?.id]).toEqual([false, 'receipt-download']);
});

test('an overtaken answer is dropped, and a failure leaves a way on', async () => {
  // The first request has to be picked up before the refresh adds a second one on the same path.
  const slow = opened.request(PATH);
  await refresh(null);
  // The older load is answered last, and although its receipt is good it must not replace the
  // newer failure.
  await slow.answer(receipt);
  expect(box().textContent).toContain('Връзката е прекъсната.');
  press('receipt-retry');
  await settled();
  await opened.request(PATH).answer(receipt);
  expect(sums()).toHaveLength(2);
});
