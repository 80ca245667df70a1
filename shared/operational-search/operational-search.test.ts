/*
 * Pins down how texts in two scripts are made comparable and how matches are ordered.
 */
import {expect, test} from 'vitest';
import {fold, matches, rank} from './operational-search.ts';

test.each([
  ['  Пловдив \n ЦЕНТЪР ', 'plovdiv tsentar'],
  ['Щастлива Жълта Южна', 'shtastliva zhalta yuzhna'],
  ['Café', 'cafe'],
  ['мой, и\u0306 и\u0300 ѝ', 'moy, y i i'],
  ['ёы', 'еы'], // letters of other languages lose no more than their marks
  [undefined, ''],
  [127, '127'],
])('%j is compared as %j', (value, folded) => {
  expect(fold(value)).toBe(folded);
});

test('a query finds labels in either script, whole ones first and Bulgarian ones before Latin', () => {
  expect([matches('Център', 'tsentar'), matches('Tsentar', 'център'), matches('x', '')]).toEqual([true, true, true]);
  const ranks = (query: string, ...labels: string[]) => labels.map(label => rank(label, query));
  expect(ranks('център', 'Център', 'Tsentar')).toEqual([0, 1]);
  // Place times two, plus one for Latin: a beginning gives 2 or 3, a later place 4 or 5.
  expect(ranks('цен', 'Центъра', 'Tsentar', 'Старият център', 'Old Tsentar')).toEqual([2, 3, 4, 5]);
  expect(ranks('софия', 'Пловдив')).toEqual([Number.POSITIVE_INFINITY]);
  expect(ranks(' ', 'Tsentar')).toEqual([0]);
});
