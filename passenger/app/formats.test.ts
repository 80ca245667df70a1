/*
 * Checks the texts for money, quotes, pickup labels and times, in Bulgarian by default and in
 * English once a test puts a locale on the page scope.
 */
import {afterEach, expect, test} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import {
  passengerDateTime,
  passengerMoney,
  passengerMoneyRange,
  passengerQuoteCurrency,
  pickupFieldText,
} from './formats.ts';

afterEach(() => {
  // Without this the English of one test would carry over into the next.
  delete page.OstrelPassengerLocale;
});

const inEnglish = () => {
  // The prefix shows which texts went through the translator.
  Object.assign(page, {OstrelPassengerLocale: {language: 'en', t: (text: string) => `en:${text}`}});
};

// Number would turn null and an empty string into 0, so they must be refused first, while a real 0
// is a price.
test.each([
  [12.5, 'BGN', '12,50 лв.'],
  [0, 'EUR', '0,00 €'],
  [null, 'EUR', '—'],
  ['', 'EUR', '—'],
  ['много', 'EUR', '—'],
  [5, 'USD', '—'],
])('%s in %s reads %s', (value, currency, text) => {
  expect(passengerMoney(value, currency)).toBe(text);
});

test('a range shows both ends only when they differ', () => {
  expect(passengerMoneyRange(3.4, 4.1, 'EUR')).toBe('3,40–4,10 €');
  expect(passengerMoneyRange(3.4, 3.4, 'EUR')).toBe('3,40 €');
  expect(passengerMoneyRange(null, 4.1, 'EUR')).toBe('—');
});

test('a quote is shown in euro or not at all', () => {
  expect(passengerQuoteCurrency({currency: 'EUR'}, {})).toBe('EUR');
  // An option in another currency refuses the whole quote.
  expect(passengerQuoteCurrency({currency: 'EUR'}, {currency: 'BGN'})).toBeNull();
  expect(passengerQuoteCurrency({currency: 'BGN'}, {currency: 'EUR'})).toBeNull();
});

test('English changes numbers, the lev and automatic pickup labels, and leaves addresses alone', () => {
  inEnglish();
  expect(passengerMoney(12.5, 'BGN')).toBe('12.50 BGN');
  expect(pickupFieldText('Близо до ул. „Иван Вазов“')).toBe('en:Близо до ул. „Иван Вазов“');
  expect(pickupFieldText('ул. „Иван Вазов“ 3')).toBe('ул. „Иван Вазов“ 3');
});

test('times are those of Sofia, wherever the device is', () => {
  // In January Sofia is two hours ahead of UTC, so 22:30 on the 15th reads 00:30 on the 16th.
  expect(passengerDateTime('2026-01-15T22:30:00Z')).toMatch(/16\.0?1.*0?0:30/);
  expect(passengerDateTime('утре')).toBe('—');
});
