import {expect, test} from 'vitest';
import {changedParts, rollsDown} from './live-text.ts';

test.each([
  ['12 мин', '11 мин', ['1', {old: '2', next: '1'}, ' мин']],
  [
    '9',
    '10',
    [
      {old: '', next: '1'},
      {old: '9', next: '0'},
    ],
  ],
  ['10', '9', [{old: '0', next: '9'}]],
  ['1 234', '5 678', [{old: '1', next: '5'}, ' ', {old: '2', next: '6'}, {old: '3', next: '7'}, {old: '4', next: '8'}]],
  ['1 234', '56 789', [{old: '1 234', next: '56 789'}]],
])('from %s to %s only what changed moves', (old, next, parts) => {
  expect(changedParts(old, next)).toEqual(parts);
});

test('a value that falls rolls down unless the caller knows better', () => {
  expect(rollsDown('12 мин', '11 мин')).toBe(true);
  expect(rollsDown('9', '10')).toBe(false);
  expect(rollsDown('9', '10', 'down')).toBe(true);
  expect(rollsDown('12', '11', 'up')).toBe(false);
});
