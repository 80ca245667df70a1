// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import type {FareView} from '../../shared/records.ts';
import {create} from './tariff-details.ts';

const FEES = {app_call: 0.7, dispatcher_call: 0.7, initial_day: 2, initial_night: 2.2, waiting_per_minute: 0.2};
const TARIFF = {day: {per_km: 1}, night: {per_km: 1.1}, fees: FEES};
const FARE: FareView = {
  available: true,
  currency: 'EUR',
  provenance: {kind: 'recorded_operator_entry'},
  tariff: TARIFF,
};
/**
 * In the order of the card: kilometre, initial fee and waiting, each by day and by night, then the
 * call-out fee.
 */
const PUBLISHED = ['0,85 €', '0,95 €', '1,70 €', '1,90 €', '0,16 €', '0,16 €', '0,50 €'];
/**
 * The same order, from FARE. It has a single waiting price, which stands for both day and night.
 */
const CURRENT = ['1,00 €', '1,10 €', '2,00 €', '2,20 €', '0,20 €', '0,20 €', '0,70 €'];

/**
 * Formatted amounts may hold a no-break space before the euro sign; any white space is made a
 * plain one to compare.
 */
const amounts = () =>
  [...document.querySelectorAll('#tariff-details-dialog :is(td, dd)')].map(({textContent}) =>
    textContent?.replace(/\s/g, ' '),
  );

/** The server answers when the test lets it, and doesn't notice that nobody waits any more. */
function openCard() {
  const requests: {path: string; signal: AbortSignal | null | undefined; answer(view: unknown): Promise<void>}[] = [];
  const api = {
    user: {id: 'maria', role: 'passenger'},
    sessionIdentity: 'one' as string | null,
    get: <Answer>(path: string, {signal}: {signal?: AbortSignal | null | undefined} = {}) =>
      new Promise<Answer | null>(resolve => {
        const answer = async (view: unknown) => {
          resolve(view as Answer);
          // Moves the fake clock by nothing, but lets the card's pending promises run before the
          // test looks.
          await vi.advanceTimersByTimeAsync(0);
        };
        requests.push({path, signal, answer});
      }),
  };
  const card = create({api});
  const opener = document.querySelector('button');
  expect(card.open({opener})).toBe(true);
  const answer = (view: unknown, request = 0) => requests[request]?.answer(view);
  return {api, card, opener, requests, answer};
}

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<button>Цени и такси</button>';
});

afterEach(() => {
  vi.useRealTimers();
  // The page scope outlives a test, so a language left there would change the decimal mark in the
  // next.
  delete page.OstrelPassengerLocale;
});

test('the published prices stand at once, and the current ones take their place', async () => {
  const {requests, answer} = openCard();
  // Checked before any answer: the card doesn't wait for the server to show prices.
  expect(amounts()).toEqual(PUBLISHED);
  expect(requests.map(({path}) => path)).toEqual(['/api/public/tariffs']);
  await answer(FARE);
  expect(amounts()).toEqual(CURRENT);
});

test('English prices have a decimal point', () => {
  Object.assign(page, {OstrelPassengerLocale: {language: 'en'}});
  openCard();
  expect(amounts()).toEqual(PUBLISHED.map(amount => amount.replace(',', '.')));
});

const withFees = (fees: object) => ({...FARE, tariff: {...TARIFF, fees: {...FEES, ...fees}}});
const HOSTILE = '<img src=x onerror=alert(1)>';

// The card has one line for the call-out fee, so 0.70 by app and 0.80 by dispatcher can't both
// stand there, and the answer is dropped whole.
test.each([
  ['two call-out fees', withFees({dispatcher_call: 0.8})],
  ['levs', {...FARE, currency: 'BGN'}],
  ['no fare', {...FARE, available: false}],
  ['an estimate', {...FARE, provenance: {kind: 'estimate'}}],
  ['markup for a fee', withFees({app_call: HOSTILE, dispatcher_call: HOSTILE})],
  ['nothing', null],
])('an answer with %s leaves the published card', async (_, view) => {
  await openCard().answer(view);
  expect(amounts()).toEqual(PUBLISHED);
});

// One bad price rejects the other prices with it, while the call-out fee is judged on its own.
// Hence six published amounts and a current 0,70 € at the end.
test.each([
  ['negative', withFees({initial_day: -1})],
  ['missing', {...FARE, tariff: {day: TARIFF.day, fees: FEES}}],
  ['markup', withFees({waiting_night: HOSTILE})],
])('a price that is %s lets only the fee through', async (_, view) => {
  await openCard().answer(view);
  expect(amounts()).toEqual([...PUBLISHED.slice(0, -1), '0,70 €']);
});

test('an answer that comes too late, or to another passenger, changes nothing', async () => {
  const {api, card, requests, answer} = openCard();
  // After five seconds the card gives up and aborts. The stub answers all the same, so the card
  // itself must ignore what comes late.
  await vi.advanceTimersByTimeAsync(5000);
  expect(requests[0]?.signal?.aborted).toBe(true);
  await answer(FARE);
  expect(amounts()).toEqual(PUBLISHED);

  card.close();
  card.open();
  card.close();
  card.open();
  // Request 1 belongs to the opening that was closed, request 2 to the one now on screen.
  await answer(FARE, 1); // of the opening before
  expect(amounts()).toEqual(PUBLISHED);

  // The card is still open, but the session is another one than at the time of asking.
  api.sessionIdentity = 'two';
  await answer(FARE, 2);
  expect(amounts()).toEqual(PUBLISHED);
});

test('an open card is not opened twice, and gives the focus back when it closes', () => {
  const {card, opener, requests} = openCard();
  const close = document.querySelector('dialog button');
  expect(document.activeElement).toBe(close);
  expect(card.open({opener: null})).toBe(false);
  expect(requests).toHaveLength(1);

  // The button is the only stop in the card, so Tab has to be held back and the focus stays on it.
  const tab = new KeyboardEvent('keydown', {key: 'Tab', bubbles: true, cancelable: true});
  close?.dispatchEvent(tab);
  expect([tab.defaultPrevented, document.activeElement]).toEqual([true, close]);

  // A key event made by a script triggers no closing by the browser; the card's own handler has to
  // do it.
  close?.dispatchEvent(new KeyboardEvent('keydown', {key: 'Escape', bubbles: true}));
  expect(document.querySelector('dialog')?.open).toBe(false);
  expect(document.activeElement).toBe(opener);
  expect(requests[0]?.signal?.aborted).toBe(true);
});

test('the card closes with its screen and with its session, and is gone for good once destroyed', () => {
  const {api, card} = openCard();
  const isOpen = () => document.querySelector('dialog')?.open;
  // A change of storage alone doesn't close the card. It closes only when the session's identity
  // has changed as well.
  window.dispatchEvent(new Event('storage'));
  expect(isOpen()).toBe(true);
  api.sessionIdentity = null;
  window.dispatchEvent(new Event('storage'));
  expect(isOpen()).toBe(false);

  card.open();
  document.dispatchEvent(new Event('screenchange'));
  expect(isOpen()).toBe(false);

  // Unlike close, destroy takes the dialog out of the document, and open then answers false.
  card.destroy();
  expect(card.open()).toBe(false);
  expect(document.querySelector('dialog')).toBeNull();
});
