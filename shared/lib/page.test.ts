// @vitest-environment happy-dom
import {afterEach, expect, test, vi} from 'vitest';
import {page} from '../page-scope.ts';
import {debounce, esc, icon, setTheme} from './page.ts';
import {toast} from './toasts.ts';
import type {Motion} from './ui-motion/contract.ts';

// The body class, the motion object and the toasts sit on globals shared by the tests here, so one
// left behind would change how the next toast leaves.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  delete page.OstrelMotion;
  document.body.className = '';
  document.body.replaceChildren();
});

test('text from data cannot become markup', () => {
  expect(esc(`<b a="1" b='2'>&`)).toBe('&lt;b a=&quot;1&quot; b=&#39;2&#39;&gt;&amp;');
  // `??` replaces null and undefined but not other falsy values, so 0 stays "0".
  expect([esc(null), esc(undefined), esc(0)]).toEqual(['', '', '0']);
  // Both arguments try to close their attribute with a quote. Parsing the result shows whether an
  // element or a handler got out, which comparing strings would not.
  document.body.innerHTML = icon('"><img src=x>', '" onload="x');
  expect(document.querySelector('img, [onload]')).toBeNull();
});

test('a debounced function runs once, with the newest arguments', () => {
  vi.useFakeTimers();
  const search = vi.fn();
  const later = debounce(search, 200);
  // The calls come at 0, 150 and 300 ms, each inside the 200 ms wait of the one before, which it
  // cancels. The last is due at 500 ms; the loop ends at 450, so 50 more reach it.
  for (const text of ['п', 'пл', 'пло']) {
    later(text);
    vi.advanceTimersByTime(150);
  }
  vi.advanceTimersByTime(50);
  expect(search.mock.calls).toEqual([['пло']]);
});

test('the theme is applied and announced, and remembered only when asked to', () => {
  const themes: string[] = [];
  document.addEventListener('themechange', event => themes.push((event as CustomEvent).detail));
  // Anything other than "dark" is applied, announced and stored as "light". The second call then
  // changes the page but leaves that stored value alone.
  setTheme('blue');
  setTheme('dark', {persist: false});
  expect(themes).toEqual(['light', 'dark']);
  expect(document.documentElement.dataset['theme']).toBe('dark');
  expect(localStorage.getItem('kx_theme')).toBe('light');
});

test('a toast shows its message as text and leaves after its time', async () => {
  vi.useFakeTimers();
  toast('<b>Няма връзка</b>', 'error');
  toast('Готово', 'success', 5000);
  const [first, second] = document.querySelectorAll('#toasts > .toast');
  expect(first?.className).toBe('toast error');
  expect(first?.textContent).toBe('<b>Няма връзка</b>');
  // By now the toast without a duration is gone, while the one given 5000 ms still stands.
  await vi.advanceTimersByTimeAsync(3800);
  expect([first?.isConnected, second?.isConnected]).toEqual([false, true]);
});

test.each(['reduced motion', 'a page out of sight', 'a driver’s page that has not started'])(
  'with %s a toast goes without an exit',
  async why => {
    // This exit never finishes, so a toast that waited for it would stay and the wait below would
    // fail.
    const exit = vi.fn(() => new Promise<void>(() => {}));
    // Each row switches on one reason and leaves the other two off, so that reason alone must be
    // enough to skip the exit.
    page.OstrelMotion = {reduced: () => why === 'reduced motion', exit} as unknown as Motion;
    vi.spyOn(document, 'hidden', 'get').mockReturnValue(why === 'a page out of sight');
    document.body.className = why.startsWith('a driver') ? 'driver-app' : '';
    toast('Готово', '', 0);
    await vi.waitFor(() => expect(document.querySelector('.toast')).toBeNull());
    expect(exit).not.toHaveBeenCalled();
  },
);

test('the toasts below a leaving one slide up by the gap that it leaves', async () => {
  vi.useFakeTimers();
  page.OstrelMotion = {
    reduced: () => false,
    exit: () => new Promise(gone => setTimeout(gone, 150)),
    ms: () => 330,
    easing: () => 'ease',
  } as unknown as Motion;
  toast('Първо', '', 100);
  toast('Второ');
  const [first, second] = document.querySelectorAll<HTMLElement>('.toast');
  if (!first || !second) throw new Error('two toasts expected');
  // The boxes are fixed by hand: 72 - 16 = 56 px, the distance the second toast has to travel. It
  // starts that far below its new place and ends at no offset.
  first.getBoundingClientRect = () => ({top: 16}) as DOMRect;
  second.getBoundingClientRect = () => ({top: 72}) as DOMRect;
  const slide = vi.fn(() => ({}) as Animation);
  second.animate = slide;

  // The first toast's time ends at 100 ms, but its exit takes 150 more, so it must still be in the
  // page here and gone at 250.
  await vi.advanceTimersByTimeAsync(100);
  expect(first.isConnected).toBe(true);
  await vi.advanceTimersByTimeAsync(150);
  expect(first.isConnected).toBe(false);
  expect(slide.mock.calls[0]?.[0 as never]).toEqual([{translate: '0 56px'}, {translate: '0 0'}]);
});
