// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import type {CostCenterOptions, UserRecord} from '../records.ts';
import {mountOrderCorporatePayment, type OrderPaymentDraft, type OrderPaymentOptions} from './order-payment.ts';

const SALES = {id: 'c1', version: 3, code: '100', name: 'Продажби'};
/**
 * One employer with one department on a single page; each test overrides the facts it is about.
 */
const company = (facts: Partial<CostCenterOptions> = {}): CostCenterOptions => ({
  corporate_account_id: 'e1',
  company_active: true,
  company_name: 'Тепе <b>Софтуер</b>',
  items: [SALES],
  has_more: false,
  ...facts,
});

let host: HTMLElement;
let payment: ReturnType<typeof mountOrderCorporatePayment>;
let api: {get: ReturnType<typeof vi.fn>; user: UserRecord; sessionIdentity: string};
/**
 * Read anew through the function given below, so that a test can withdraw the right while the
 * payment is mounted.
 */
let allowed: boolean;
const told = vi.fn();

beforeEach(() => {
  document.body.innerHTML = '<div></div>';
  host = document.querySelector('div') ?? document.body;
  allowed = true;
  told.mockReset();
  api = {get: vi.fn(async () => company()), user: {id: 'd', role: 'dispatcher'}, sessionIdentity: 's1'};
  payment = mountOrderCorporatePayment({
    host,
    api: api as unknown as OrderPaymentOptions['api'],
    isCurrent: () => true,
    allowed: () => allowed,
    onPaymentChange: told,
  });
});

const select = (id: string) => host.querySelector<HTMLSelectElement>(`#${id}`);
/**
 * Waits for the select, because it may appear only after an answer or an earlier choice, then sets
 * the value and fires the event that a user's choice would.
 */
async function choose(id: string, value: string) {
  await vi.waitFor(() => expect(select(id)).not.toBeNull());
  Object.assign(select(id) ?? {}, {value});
  select(id)?.dispatchEvent(new Event('change'));
}
/**
 * The state that several tests start from: employer and department c1 in version 3. The space in
 * 'p 1' has to survive the address and the draft.
 */
async function corporate() {
  await payment.setPassenger('p 1');
  await choose('order-payment-method', 'corporate');
  await choose('order-corporate-center', 'c1');
}
const confirmCash = () => host.querySelector<HTMLElement>('[data-confirm-cash]')?.click();

test('an order goes to the employer and the department that the dispatcher has chosen', async () => {
  await payment.setPassenger('p 1');
  expect(api.get).toHaveBeenCalledWith('/api/admin/corporate/cost-center-options?passenger_id=p%201&page=1');
  // Cash is expressed by no fields at all. That no `b` element exists shows that the company's
  // name went in as text.
  expect([payment.values(), host.querySelector('b')]).toEqual([{}, null]);
  expect(select('order-payment-method')?.options[1]?.text).toBe('Служебно · Тепе <b>Софтуер</b>');

  await choose('order-payment-method', 'corporate');
  // The department is optional: the employer alone already makes a complete payment.
  expect(payment.values()).toEqual({payment_method: 'corporate'});
  await choose('order-corporate-center', 'c1');
  expect(payment.values()).toEqual({payment_method: 'corporate', corporate_cost_center: {id: 'c1', version: 3}});

  api.get.mockResolvedValueOnce(company({company_active: false}));
  await payment.setPassenger('p2');
  // An inactive company offers no choice: the payment falls back to cash, the caller hears of it,
  // and nothing is shown.
  expect([told.mock.lastCall, payment.values(), host.childElementCount]).toEqual([['cash'], {}, 0]);
});

test('an employer that cannot be looked up leaves the order in cash, and the answer for an earlier passenger is ignored', async () => {
  api.get.mockRejectedValueOnce(new Error('no'));
  await payment.setPassenger('p1');
  expect([host.textContent, payment.values()]).toEqual([
    'Служебното плащане не е заредено. Поръчката остава в брой.',
    {},
  ]);

  let answer = (_company: CostCenterOptions) => {};
  api.get.mockImplementationOnce(() => new Promise(resolve => (answer = resolve)));
  const earlier = payment.setPassenger('p1');
  // The reset comes while the answer is still on its way; the answer must then draw nothing.
  payment.reset();
  answer(company());
  await earlier;
  expect(host.childElementCount).toBe(0);
});

test('a right that is lost blocks an order for the employer until the dispatcher takes cash, and no other order', async () => {
  await payment.setPassenger('p1');
  allowed = false;
  // Nothing had been chosen for the employer, so the lost right costs nothing: the order is in
  // cash and ready.
  expect([payment.values(), payment.ready(), host.childElementCount]).toEqual([{}, true, 0]);

  allowed = true;
  await corporate();
  allowed = false;
  // Here the employer was chosen. Falling back to cash silently would change who pays, so `values`
  // throws until cash is confirmed.
  expect(() => payment.values()).toThrow('Служебният достъп е променен.');
  expect([payment.ready(), payment.getDraft()]).toEqual([false, null]);
  confirmCash();
  expect([payment.ready(), payment.values(), host.childElementCount]).toEqual([true, {}, 0]);
});

test('a kept choice comes back with the present version of its department', async () => {
  await corporate();
  const draft = payment.getDraft();
  // The draft holds the department's id without its version, which may be outdated by the time it
  // is restored.
  expect(draft).toEqual({passenger_id: 'p 1', company_id: 'e1', method: 'corporate', center_id: 'c1'});
  payment.reset();

  // The department has moved from version 3 to 4 in the meantime; the restored payment has to
  // carry 4.
  api.get.mockImplementation(async () => company({items: [{...SALES, version: 4}]}));
  const restored = payment.restoreDraft(draft);
  // Until the check is over the order can't be sent, yet the draft can still be read, so leaving
  // at this moment loses nothing.
  expect(() => payment.values()).toThrow('Проверка на служебното плащане…');
  expect(payment.getDraft()).toEqual(draft);
  await restored;
  expect(payment.values()).toEqual({payment_method: 'corporate', corporate_cost_center: {id: 'c1', version: 4}});
  expect([select('order-payment-method')?.value, told.mock.lastCall]).toEqual(['corporate', ['corporate']]);
});

const DRAFT: OrderPaymentDraft = {passenger_id: 'p1', company_id: 'e1', method: 'corporate', center_id: 'c1'};

// Each case has a name, an answer by address, and the text that must appear. The request with
// `selected_id=c1` asks for the kept department; answering it differently from the plain one lets
// a case fail at the second step.
test.each<[string, (path: string) => CostCenterOptions, string]>([
  ['the employer changed', () => company({corporate_account_id: 'e2'}), 'Служебната сметка е променена.'],
  ['there is no employer', () => company({corporate_account_id: null}), 'Служебната сметка е променена.'],
  [
    'the department is gone',
    path => company(path.includes('selected_id=c1') ? {items: []} : {}),
    'Запазеният отдел вече не е достъпен.',
  ],
  [
    'the employer changes meanwhile',
    path => company(path.includes('selected_id=c1') ? {corporate_account_id: 'e2'} : {}),
    'Запазеният отдел вече не е достъпен.',
  ],
  [
    'the service fails',
    () => {
      throw new Error('Грешка 500');
    },
    'Грешка 500',
  ],
])('a kept choice for the employer never turns into cash by itself: %s', async (_, answer, text) => {
  // The async wrapper turns the error thrown by the last case into a rejected request.
  api.get.mockImplementation(async (path: string) => answer(path));
  await payment.restoreDraft(DRAFT);
  expect(host.querySelector('[role=alert]')?.textContent).toContain(text);
  // The same reason is shown to the dispatcher and thrown at whoever asks for the values, and the
  // draft stays whole for another attempt.
  expect(() => payment.values()).toThrow(text);
  expect(payment.getDraft()).toEqual(DRAFT);
  // Only this step, taken by the dispatcher, turns the order into cash.
  confirmCash();
  expect(payment.values()).toEqual({});
});

test('what the dispatcher chooses while a kept choice is checked counts', async () => {
  let answer = (_company: CostCenterOptions) => {};
  // Holds back the check of the kept department, while the plain request is answered at once and
  // the selects can be used.
  const slow = new Promise<CostCenterOptions>(resolve => (answer = resolve));
  api.get.mockImplementation(async (path: string) => (path.includes('selected_id') ? slow : company()));
  const restored = payment.restoreDraft(DRAFT);
  await choose('order-payment-method', 'corporate');
  answer(company());
  await restored;
  // The draft named c1, but the dispatcher chose the employer anew during the check; the late
  // answer must not add the department.
  expect(payment.values()).toEqual({payment_method: 'corporate'});
});

test('a kept cash order stays one, and nothing of another session is kept or restored', async () => {
  await payment.restoreDraft({...DRAFT, method: 'cash'});
  expect([payment.values(), payment.getDraft()?.method]).toEqual([{}, 'cash']);
  // Another session from here on: the draft can't be read, and restoring one does not even send a
  // request.
  api.sessionIdentity = 's2';
  expect(payment.getDraft()).toBeNull();
  // Forgets earlier calls, so that the last check counts those of the second restore alone.
  api.get.mockClear();
  await payment.restoreDraft(DRAFT);
  expect(api.get).not.toHaveBeenCalled();
});
