/*
 * Holds `normalizePhone` to its contract: four spellings give one number, and seven unusable
 * values, null among them, throw the passenger's text.
 */
import {expect, test} from 'vitest';
import {normalizePhone} from './input.ts';

test.each(['0888 123 456', '00359 888-123-456', '+359 (888) 123 456', ' +359888123456 '])(
  '%s is one and the same number',
  typed => expect(normalizePhone(typed)).toBe('+359888123456'),
);

test.each(['12345', '+35988812', '+3598881234567890', '0888.123.456', '+0888123456', '', null])(
  '%s is no number',
  typed => expect(() => normalizePhone(typed)).toThrow('Въведи валиден телефонен номер.'),
);
