// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../../shared/page-scope.ts';
import type {RideRecord} from '../../../shared/records.ts';
import {SESSION_CHANGES, settled, text} from '../shell.fixture.ts';
import {shell} from '../state.ts';
import {bindFinish} from './finish.ts';
import {currentRide, keepRide} from './known-rides.ts';
import {openRide, ride, visible} from './ride.fixture.ts';
import {renderRide} from './ride-status.ts';

let page: ReturnType<typeof openRide>;

/**
 * Goes through a running ride to the completed one, as a passenger would, on a page opened anew; a
 * test may call it again to replace the page from `beforeEach`.
 */
function finished(change: Partial<RideRecord> = {}) {
  page = openRide();
  bindFinish();
  renderRide(ride({status: 'in_progress'}));
  renderRide(ride({status: 'completed', ...change}));
}
beforeEach(() => finished());

const press = (selector: string) => {
  document.querySelector<HTMLElement>(selector)?.click();
  return settled();
};
const send = () => press('#btn-send-rating');
const comment = () => document.getElementById('rate-comment') as HTMLTextAreaElement;

// The meter's 1250 counts as 12,50 once its phase is completed; while it runs, the final price of
// 9 stands. A price of 0 is a sum, and just a missing one leaves the waiting text.
test.each<[string, Partial<RideRecord>]>([
  ['12,50 €', {meter_control: {phase: 'completed', amount_due_minor: 1250}, price: {final: 9}}],
  ['9,00 €', {meter_control: {phase: 'running', amount_due_minor: 1250}, price: {final: 9}}],
  ['0,00 €', {price: {final: 0}}],
  ['Очаква сума', {}],
])('the sum reads %s', (sum, record) => {
  finished(record);
  expect(text('rate-total')).toBe(sum);
});

test('a rating needs stars, goes out once, and stays readable', async () => {
  await send();
  expect(text('rate-feedback')).toBe('Избери колко звезди да дадеш.');
  await press('#rate-stars [value="4"]');
  await press('[value="Бързо пристигане"]');
  // The second press of the same tag must not add its sentence again.
  await press('[value="Бързо пристигане"]');
  expect([text('rate-feedback'), comment().value]).toEqual(['', 'Таксито пристигна навреме.']);

  await send();
  // The first request is still unanswered here, so this press must send nothing.
  await send();
  const sent = page.requests.filter(({path}) => path === '/api/rides/r1/rate');
  expect(sent.map(({body}) => body)).toEqual([
    {score: 4, tags: ['Бързо пристигане'], comment: 'Таксито пристигна навреме.'},
  ]);
  await sent[0]?.answer({ok: true});
  expect([text('rate-feedback'), comment().readOnly]).toEqual(['Оценката е запазена.', true]);
  // Once the rating is stored, the same button leads out of the screen instead of sending.
  await send();
  expect([visible(), currentRide]).toEqual(['s-home', null]);
});

// The POST fails both times, and the ride read afterwards decides: a stored score of 5 counts as
// saved, null gives the form back for another try.
test('a lost answer is not a lost rating', async () => {
  for (const [stored, words] of [
    [{score: 5}, 'Оценката е запазена.'],
    [null, 'Оценката ти е тук. Опитай отново.'],
  ] as const) {
    finished();
    await press('#rate-stars [value="5"]');
    await send();
    await page.request('/api/rides/r1/rate', 'POST').refuse();
    await page.request('/api/rides/r1').answer(ride({status: 'completed', passenger_rating: stored}));
    expect(text('rate-feedback')).toBe(words);
  }
});

test.each(SESSION_CHANGES)('the answer to a rating shows nothing after %s', async (_, change) => {
  await press('#rate-stars [value="5"]');
  await send();
  change(page.session);
  await page.request('/api/rides/r1/rate', 'POST').answer({ok: true});
  // The text from before the change stays, which shows that the late answer was dropped and did
  // not touch the screen.
  expect(text('rate-feedback')).toBe('Изпращаме оценката…');
  // `shell` outlives the single test, so a flag raised by one of the changes must be lowered for
  // the next.
  shell.sessionInvalidated = false;
});

test('a sentence that does not fit is refused whole', async () => {
  // With 490 characters and a joining space, 9 are left below the limit of 500, too few for the
  // tag's sentence. The comment keeps its length because nothing is cut to fit.
  comment().value = 'а'.repeat(490);
  await press('[value="Чиста кола"]');
  expect([comment().value.length, page.toasts]).toEqual([490, ['Коментарът е до 500 знака.']]);
});

test('skipping leads to the ride that is under way, or home', async () => {
  // Keeping r2 replaces the current ride but not the rated one, so the finish screen still belongs
  // to r1 when it is skipped.
  keepRide(ride({id: 'r2', status: 'assigned'}));
  await press('#btn-skip-rating');
  expect([visible(), currentRide?.id]).toEqual(['s-active', 'r2']);
});

// The phone's wallet

afterEach(() => {
  // The bridge and the stubbed globals are shared by the whole file and would change what later
  // tests render.
  delete scope.OstrelNativeWallet;
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

function finishedWithWallet(open: (id: string) => unknown = () => true) {
  const wallet = {available: () => true, open: vi.fn(open)};
  // The bridge must be in place before the page is finished, since rendering decides then whether
  // the button shows.
  scope.OstrelNativeWallet = wallet;
  finished();
  return wallet;
}
const walletSays = (detail: object) => window.dispatchEvent(new CustomEvent('ostrel:native-wallet', {detail}));
const walletButton = () => document.getElementById('rate-open-wallet') as HTMLButtonElement;

test('the phone’s wallet is opened once, and its own answer decides', async () => {
  const wallet = finishedWithWallet();
  await press('#rate-open-wallet');
  // Enabling the button by hand lets the second click through to the handler, so the open request
  // itself has to stop it, not the disabled attribute.
  walletButton().disabled = false;
  await press('#rate-open-wallet');
  expect(wallet.open).toHaveBeenCalledOnce();
  // An answer with a foreign request_id must leave the waiting text as it is.
  walletSays({request_id: 'another', status: 'error'});
  expect(text('rate-wallet-status')).toBe('Отваряне на Google Wallet…');
  walletSays({request_id: wallet.open.mock.lastCall?.[0], status: 'opened'});
  expect([text('rate-wallet-status'), walletButton().disabled]).toEqual([
    'Провери сумата на терминала и доближи телефона.',
    false,
  ]);
});

test('a wallet that does not open keeps nobody waiting', async () => {
  finishedWithWallet(() => {
    throw new Error('no such bridge');
  });
  await press('#rate-open-wallet');
  expect(text('rate-wallet-status')).toBe('Google Wallet не се отвори. Отвори го от телефона.');

  // The clock is replaced before the press, so that the timer started by it is a fake one; 8000 ms
  // is the full wait for an answer.
  vi.useFakeTimers();
  finishedWithWallet();
  await press('#rate-open-wallet');
  vi.advanceTimersByTime(8000);
  expect([text('rate-wallet-status'), walletButton().disabled]).toEqual([
    'Ако Wallet не се е отворил, отвори го от телефона.',
    false,
  ]);
});

test.each<[string, Partial<RideRecord>, string, string | null]>([
  ['an employer’s ride', {payment_method: 'corporate'}, 'Плащане със служебна сметка.', null],
  ['a ride paid in the car', {}, 'С карта или телефон на терминала, или в брой.', 'Apple Pay: отвори Wallet'],
])('%s says on an iPhone how it is paid', (_, record, note, help) => {
  // Stubbed before finishing, because the user agent is read while the payment note is rendered.
  // The 24 characters compared below are the start of the help, and null stands for no help shown.
  vi.stubGlobal('navigator', {userAgent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)'});
  finished(record);
  expect([text('rate-payment-note'), text('rate-wallet-help')?.slice(0, 24) ?? null]).toEqual([note, help]);
});
