/*
 * Checks the translator with the real English dictionary and the rule table behind it, then the
 * conversion of planned pickup times by itself. A row in the first table may be answered by a
 * dictionary entry, by a rule, or by a rule that hands its parts back to the translator, so a
 * change to either source can break it. The second table calls the time function directly, without
 * a sentence around it.
 */
import {expect, test} from 'vitest';
import {ENGLISH} from '../passenger-english/english.ts';
import {englishDayTime} from './rules.ts';
import {createTranslator} from './translator.ts';

const translate = createTranslator(ENGLISH);

// Some rows guard details of the lookup. "constructor" stays because inherited object properties
// do not count as entries, and the no-break spaces in "Карта на Пловдив" are folded into ordinary
// ones before the lookup. "$&" stays literal because captured text is inserted as it is.
test.each([
  // whole texts
  ['\n  Вход ', '\n  Sign in '],
  ['Карта\u00a0на\u202fПловдив', 'Map of Plovdiv'],
  ['ул. „Иван Вазов“ 23', 'ул. „Иван Вазов“ 23'],
  ['constructor', 'constructor'],
  ['  ', '  '],
  // an entry comes before a rule that fits as well
  ['Такси №252', 'Taxi 252'],
  ['Острелно такси Ioniq', 'Ostrel Taxi Ioniq'],
  ['Острелно такси Auris', 'Ostrelno taxi Auris'],
  ['· не е свързан', '· disconnected'],
  ['Google · не е свързан', 'Google · not connected'],
  // a tail is split off before the head is looked at
  ['Близо до бул. Марица · 120 м', 'Near бул. Марица · 120 m'],
  ['Дестинация · пристигане ≈ 9:05', 'Destination · arriving ≈ 9:05'],
  ['Покажи маршрута до Летище Пловдив', 'Show the route to Летище Пловдив'],
  ['Курс №   482', 'Ride no. 482'],
  ['Курс №482', 'Ride no. 482'],
  ['Курс №482 · Разглежда се', 'Ride no. 482 · Under review'],
  ['Редактирай спирка 2: ул. Рожен', 'Edit stop 2: ул. Рожен'],
  ['Редактирай спирка 2', 'Edit stop 2'],
  // figures
  ['≈ 2,6 км', '≈ 2.6 km'],
  ['2,5 км', '2.5 km'],
  ['1 200 км', '1 200 km'],
  ['1,5 км с кола', '1.5 km by car'],
  ['300 м с кола', '300 m by car'],
  ['≈ 40 м пеша до входа', '≈ 40 m walk to the entrance'],
  ['Пристигане след ≈ 4 мин', 'Arriving in ≈ 4 min'],
  ['След ≈ 5 мин', 'In ≈ 5 min'],
  ['След 5 мин.', 'In 5 min'],
  ['4,8 / 5 · 1 оценка', '4,8 / 5 · 1 rating'],
  ['4,8 / 5 · 12 оценки', '4,8 / 5 · 12 ratings'],
  // sentences
  ['По права линия · твоята точност ±12 м', 'Straight line · your accuracy ±12 m'],
  ['По права линия · твоята точност ±12 м · автомобил ±8 м', 'Straight line · your accuracy ±12 m · car ±8 m'],
  [
    'По права линия · твоята точност ±12 м · точността на автомобила е неизвестна',
    'Straight line · your accuracy ±12 m · car accuracy unknown',
  ],
  [
    'Планирана поръчка приета — Ще търсим кола около 7.3, 9:05.',
    'Scheduled ride booked — we will look for a car around 7 Mar, 09:05.',
  ],
  [
    'Планирана поръчка приета — Ще търсим кола около обяд.',
    'Scheduled ride booked — we will look for a car around обяд.',
  ],
  ['Пристигане около 14:05 · Запазена до 14:09', 'Arriving about 14:05 · Held until 14:09'],
  ['Избери: $& и $1', 'Choose: $& и $1'],
  ['Шофьорът идва — Иван · РВ 0252 ТХ', 'The driver is on the way — Иван · РВ 0252 ТХ'],
  [
    'Този маршрут е твърде кратък за поръчка през приложението. Дестинацията остава без промяна.',
    'This route is too short to book in the app. The destination stays the same.',
  ],
])('%s → %s', (bulgarian, english) => {
  // The comparison is exact, so the line break and spaces around "Вход" must survive too.
  expect(translate(bulgarian)).toBe(english);
});

// 29.2 stays in February because the assumed year is a leap year, and 31.4 rolls over to 1 May.
// The last three rows miss the form by a year, a space before the comma and seconds, so they come
// back unchanged.
test.each([
  ['29.2, 8:05', '29 Feb, 08:05'],
  ['31.4, 23:30', '1 May, 23:30'],
  ['7.3.2026, 9:05', '7.3.2026, 9:05'],
  ['7.3 , 9:05', '7.3 , 9:05'],
  ['7.3, 9:05:00', '7.3, 9:05:00'],
])('a planned time %s reads %s', (written, english) => {
  expect(englishDayTime(written)).toBe(english);
});
