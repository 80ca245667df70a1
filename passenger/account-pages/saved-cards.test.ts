// @vitest-environment happy-dom
import {beforeAll, beforeEach, expect, test, vi} from 'vitest';
import {openWallet} from '../app/account/pages.ts';
import {go} from '../app/screen-table.ts';
import {openShell, settled} from '../app/shell.fixture.ts';
import {booking} from '../app/state.ts';
import {element} from '../page/library.ts';
import './index.ts';

const VISA = {id: 'c1', brand: 'Visa', last4: '4242'};
/**
 * Keyed by the ids of the form's fields, so that `press` can write them and `typed` can read them
 * back in the same order.
 */
const TYPED = {'card-num': '4242 4242 4242 4242', 'card-mm': '12', 'card-yy': '2030', 'card-cvc': '123'};

let server: ReturnType<typeof openShell>;
const field = (id: string) => element<HTMLInputElement>(id);
const typed = () => Object.keys(TYPED).map(id => field(id).value);
const add = () => element<HTMLButtonElement>('btn-add-card');
const sent = (method: string) => server.requests.filter(request => request.method === method);

/**
 * Opens the wallet and answers its two requests, the cards first. A null for health means that the
 * request itself fails, not that its answer is empty.
 */
async function open(cards: object[] = [], health: object | null = {card_payments_available: true}) {
  void openWallet();
  await settled();
  await server.request('/api/cards').answer(cards);
  if (health) await server.request('/api/health').answer(health);
  else await server.request('/api/health').refuse();
}

beforeAll(() => {
  server = openShell('s-menu');
});

beforeEach(() => {
  server.show('s-menu');
  // One shell serves all the tests, so its records are emptied in place before each; the arrays
  // stay the same objects.
  server.requests.length = server.toasts.length = 0;
  booking.pay = {method: 'cash', card_id: null};
});

function press() {
  for (const [id, value] of Object.entries(TYPED)) field(id).value = value;
  add().click();
}

test('one press saves one card and leaves nothing of it in the page', async () => {
  await open();
  press();
  // This click comes while the first POST is still unanswered, and must not lead to a second.
  add().click();
  expect(sent('POST')).toMatchObject([
    {body: {number: '4242 4242 4242 4242', exp_month: '12', exp_year: '2030', cvc: '123'}},
  ]);
  await server.request('/api/cards', 'POST').answer(VISA);
  expect([server.toasts, typed().join('')]).toEqual([['Картата Visa •••• 4242 е запазена.'], '']);
  expect(booking.pay).toEqual({method: 'card_online', card_id: 'c1'});
  // Saving ends in a new reading of the list, which is where the painted card comes from.
  await server.request('/api/cards').answer([VISA]);
  expect(element('cards-list').textContent).toContain('•••• 4242');
});

// In both cases the POST gets no answer, and the list read right after it decides between success
// and failure.
test.each([
  {what: 'a card whose answer was lost is found on the list', cards: [VISA], toast: /е запазена/},
  {what: 'a card that never arrived is not there', cards: [], toast: /Няма връзка/},
])('$what', async ({cards, toast}) => {
  await open();
  press();
  await server.request('/api/cards', 'POST').refuse();
  await server.request('/api/cards').answer(cards);
  expect(server.toasts).toEqual([expect.stringMatching(toast)]);
  // Number and code are gone in either case, and the card was sent just once.
  expect([field('card-num').value, field('card-cvc').value, sent('POST').length]).toEqual(['', '', 1]);
});

test('a card whose answer and list were both lost is looked for before it is sent again', async () => {
  await open();
  press();
  await server.request('/api/cards', 'POST').refuse();
  await server.request('/api/cards').refuse();
  // The first failure cleared number and code, so they are typed again. This press reads the list
  // before sending, finds the card there and needs no second POST.
  press();
  await server.request('/api/cards').answer([VISA]);
  expect([sent('POST').length, server.toasts.at(-1)]).toEqual([1, 'Картата Visa •••• 4242 е запазена.']);
});

test('number and code go with the page, and no second card can be sent beside the first', async () => {
  await open();
  press();
  const first = server.request('/api/cards', 'POST');
  server.show('s-menu');
  // Month and year may stay when the screen is left; only number and code are cleared.
  expect(typed()).toEqual(['', '12', '2030', '']);

  await open();
  // The service has already said yes here, yet the form stays shut because the first POST is still
  // open.
  expect([add().disabled, field('card-num').disabled]).toEqual([true, true]);
  await first.answer(VISA);
  // The answer belongs to the earlier opening: it shows no toast and leaves the payment in cash.
  expect([server.toasts, booking.pay.method]).toEqual([[], 'cash']);
  // Once the first card is settled, the wallet reads list and health again, and only then opens
  // the form.
  await server.request('/api/cards').answer([VISA]);
  await server.request('/api/health').answer({card_payments_available: true});
  expect([add().disabled, element('cards-list').textContent]).toEqual([false, expect.stringContaining('4242')]);
});

// Only a real `true` opens the form: a failed request and the text "yes" both leave it shut.
test.each([
  [null, 'Платежният оператор не е свързан. Добавянето на карта временно е недостъпно.', false],
  [
    {card_payments_available: 'yes'},
    'Платежният оператор не е свързан. Добавянето на карта временно е недостъпно.',
    false,
  ],
  [{card_payments_available: true, payment_demo: true}, 'Тестов режим. Използвай само тестов номер на карта.', true],
])('cards can be added only where the service says so: %j', async (health, note, offered) => {
  await open([], health);
  expect([element('wallet-provider-note').textContent, !add().disabled]).toEqual([note, offered]);
});

test('a removed card goes once the server has let go of it', async () => {
  await open([{...VISA, id: 'a/b', brand: '<i>Visa</i>'}]);
  const remove = element('cards-list').querySelector('button');
  remove?.click();
  remove?.click();
  // Two presses make one DELETE, and the slash in the id is encoded so that it does not split the
  // path.
  expect(sent('DELETE').map(({path}) => path)).toEqual(['/api/cards/a%2Fb']);
  await server.request('/api/cards/', 'DELETE').refuse();
  // The list still has the card, so the button works again and the failure is told.
  await server.request('/api/cards').answer([{...VISA, id: 'a/b'}]);
  expect([remove?.disabled, server.toasts]).toEqual([false, ['Няма връзка.']]);
  remove?.click();
  await server.request('/api/cards/', 'DELETE').refuse(); // the card is gone, and only the answer was lost
  // The first empty list answers the check after the failed DELETE, the second the refill that
  // follows it.
  await server.request('/api/cards').answer([]);
  await server.request('/api/cards').answer([]);
  // The one toast is from the first failure; the second ended with the card gone and is not
  // reported.
  expect(server.toasts).toHaveLength(1);
  expect(element('cards-list').textContent).toBe('Все още нямаш запазена карта.');
});

test('who came from the price of a ride goes back there with the new card', async () => {
  // The spy takes the place of the real step, so the test ends at the call and no options are
  // loaded.
  const options = vi.spyOn(go, 'options').mockResolvedValue();
  void openWallet({returnTo: 'options'});
  await open();
  press();
  await server.request('/api/cards', 'POST').answer(VISA);
  expect(options).toHaveBeenCalledOnce();
});
