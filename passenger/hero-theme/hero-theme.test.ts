/*
 * Drives the easing by hand with millisecond steps, since the theme has no clock of its own.
 */
import {expect, test} from 'vitest';
import {createHeroTheme} from './hero-theme.ts';

test('a change of theme eases, and turns back from where it is', () => {
  const theme = createHeroTheme();
  expect(theme.set('dark')).toBe(false);
  expect(theme.set('sepia')).toBe(false);
  expect(theme.set('light')).toBe(true);
  theme.step(-50);
  theme.step(Number.NaN);
  expect(theme.step(210)).toBe(0.5);
  expect(theme.set('dark')).toBe(true);
  // The way back starts at 0.5, and half of the 420 ms covers half of it: 0.5 - 0.5 * 0.5 = 0.25.
  expect(theme.step(210)).toBe(0.25);
  expect(theme.state()).toEqual({name: 'dark', weight: 0.25, transitioning: true});
  expect(theme.step(1000)).toBe(0);
  expect(theme.state().transitioning).toBe(false);
});

test('a scene that nobody sees takes the theme at once, also in the middle of a change', () => {
  const theme = createHeroTheme('light');
  theme.set('dark');
  theme.step(100);
  // The name is already dark here; only immediate lets the repeated request through to end the
  // easing.
  expect(theme.set('dark', {immediate: true})).toBe(true);
  expect(theme.state()).toEqual({name: 'dark', weight: 0, transitioning: false});
});
