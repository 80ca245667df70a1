// @vitest-environment happy-dom
import {afterEach, expect, test} from 'vitest';
import {page, publish} from './page-scope.ts';
import {says} from './shown-text.ts';

afterEach(() => void Reflect.deleteProperty(page, 'OstrelPassengerLocale'));

test('a text counts as shown in either language', () => {
  const line = document.createElement('p');
  line.textContent = 'Pickup';
  // With no locale published the translation is undefined, which an element's text never equals.
  expect(says(line, 'Вземане')).toBe(false);

  // Other texts come back unchanged, as from a dictionary without an entry, so 'Дестинация' is
  // compared with itself and still differs from 'Pickup'.
  const t = (text: unknown) => (text === 'Вземане' ? 'Pickup' : text);
  publish({OstrelPassengerLocale: {t, language: 'en'} as unknown as PageNames['OstrelPassengerLocale']});
  expect([says(line, 'Вземане'), says(line, 'Дестинация')]).toEqual([true, false]);
});
