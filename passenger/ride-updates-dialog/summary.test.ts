/*
 * Checks arrivalLine against a fixed clock, chiefly at its edges: an estimate counts from 5000 ms
 * ahead of the clock until just before it is 60 000 ms old.
 */
import {expect, test} from 'vitest';
import {arrivalLine} from './summary.ts';

const now = Date.parse('2026-06-01T09:00:00.000Z');

test.each([
  ['assigned', {seconds: 0}, 'След 1 мин'],
  ['assigned', {seconds: 61}, 'След 2 мин'],
  ['in_progress', {seconds: 61, approximate: true}, 'След ≈ 2 мин'],
  ['assigned', {age: -5000}, 'След 1 мин'],
  ['assigned', {age: -5001}, 'Обновяваме часа…'],
  ['assigned', {age: 59_999}, 'След 1 мин'],
  ['assigned', {age: 60_000}, 'Обновяваме часа…'],
  ['assigned', {offline: true}, 'Няма връзка'],
  ['waiting', {age: 60_000}, 'Колата е на място'],
  ['searching', {}, 'Търсим такси'],
])('%s with an estimate of %o reads “%s”', (status, given, text) => {
  const {seconds = 30, approximate = false, age = 0, offline = false} = given as Record<string, never>;
  // A negative age puts the timestamp ahead of now, as another device's clock might.
  const line = arrivalLine(status, {eta: {seconds, approximate, timestamp: now - age}, offline, now});
  expect(line).toEqual({text, large: /\d|на място/.test(text)});
});
