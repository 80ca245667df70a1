// @vitest-environment happy-dom
import {afterEach, expect, test, vi} from 'vitest';
import {paintStoredTheme} from './stored-theme.ts';

// Gives back the real localStorage after each case, also when its assertion fails.
afterEach(() => void vi.unstubAllGlobals());

test.each([
  {device: 'that remembers dark', getItem: () => 'dark', theme: 'dark'},
  {device: 'that remembers nothing', getItem: () => null, theme: 'light'},
  {
    device: 'that blocks its storage',
    // The error is caught where the theme is read, so the theme stays null and ends as light, just
    // as when nothing is stored.
    getItem: () => {
      throw new DOMException('denied', 'SecurityError');
    },
    theme: 'light',
  },
])('a device $device paints $theme first', ({getItem, theme}) => {
  vi.stubGlobal('localStorage', {getItem});
  paintStoredTheme();
  expect(document.documentElement.dataset['theme']).toBe(theme);
});
