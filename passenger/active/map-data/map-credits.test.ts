// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';

let credits: typeof import('./map-credits.ts');
/**
 * Set by the constructor of the fake observer, so it reports to whichever observer was created
 * last.
 */
let look: (onScreen: boolean) => void;

beforeEach(async () => {
  vi.useFakeTimers();
  // Together with the import below this gives each test a newly evaluated module, so nothing that
  // it keeps in variables carries over.
  vi.resetModules();
  // A mark left by an earlier test would suppress the introduction.
  localStorage.clear();
  document.body.innerHTML = '';
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(report: (entries: {isIntersecting: boolean}[]) => void) {
        look = isIntersecting => report([{isIntersecting}]);
      }
      observe() {}
      disconnect() {}
    },
  );
  credits = await import('./map-credits.ts');
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function creditLine(text = '© OpenStreetMap contributors, OpenMapTiles') {
  const container = document.createElement('div');
  const native = document.createElement('div');
  native.textContent = text;
  const {line, destroy} = credits.mapCreditLine(native, container);
  // The line has to be in the document for focus to work and for events to bubble up to the
  // container.
  container.append(line);
  document.body.append(container);
  const link = line.querySelector('a') as HTMLAnchorElement;
  const button = line.querySelector('button') as HTMLButtonElement;
  return {container, native, button, link, destroy, text: () => (link.hidden ? null : link.textContent)};
}

test('full credits become short names, in one order', () => {
  // The order does not follow the input, where the ministry comes first, and lower case is
  // recognised too.
  expect(credits.shortMapCredits('Ministry of Agriculture and Food, data © openstreetmap')).toBe(
    '© OpenStreetMap · © МЗХ',
  );
  expect(credits.shortMapCredits('  Somebody else ')).toBe('Somebody else');
  document.documentElement.dataset['aerialPhotographer'] = 'Ива Летцова';
  expect(credits.shortMapCredits('Снимки: ИВА ЛЕТЦОВА, TomTom')).toBe('© OpenAerialMap · © TomTom');
  // The attribute sits on the root element, which emptying the body before each test does not
  // reset.
  delete document.documentElement.dataset['aerialPhotographer'];
});

test('the source introduces itself for five seconds, once per device', () => {
  const first = creditLine();
  expect(first.text()).toBeNull();
  look(true);
  expect(first.text()).toBe('© OpenStreetMap');
  vi.advanceTimersByTime(4999);
  expect(first.text()).toBe('© OpenStreetMap');
  vi.advanceTimersByTime(1);
  expect(first.text()).toBeNull();

  // A second line on the same device stays silent even when it is seen.
  const second = creditLine();
  look(true);
  expect(second.text()).toBeNull();
  expect(localStorage.getItem('kx_map_sources_seen_v1')).toBe('1');
});

test('an introduction that scrolls away starts anew when it is back', () => {
  const {text} = creditLine();
  look(true);
  vi.advanceTimersByTime(3000);
  look(false);
  expect(text()).toBeNull();
  // The first 3 s are not credited: 4999 ms after the return the name still shows, where a resumed
  // introduction would have ended after 2 s.
  vi.advanceTimersByTime(10_000);
  look(true);
  vi.advanceTimersByTime(4999);
  expect(text()).toBe('© OpenStreetMap');
});

test('a hand on the map ends the introduction, but never an opened line', () => {
  const {container, button, text} = creditLine();
  look(true);
  // This event bubbles from the button to the container, yet the introduction goes on. The wheel
  // on the map itself ends it.
  button.dispatchEvent(new Event('pointerdown', {bubbles: true}));
  expect(text()).toBe('© OpenStreetMap');
  container.dispatchEvent(new Event('wheel'));
  expect(text()).toBeNull();

  // Once opened by hand, the line shows all the names and outlasts both the wheel and the five
  // seconds.
  button.click();
  container.dispatchEvent(new Event('wheel'));
  vi.advanceTimersByTime(10_000);
  expect(text()).toBe('© OpenStreetMap · © OpenMapTiles');
  expect(button.getAttribute('aria-expanded')).toBe('true');
});

test('an opened line follows what is drawn, and Escape returns to the button', async () => {
  const {native, button, link, text} = creditLine('');
  button.click();
  expect(text()).toBe('Картографски данни');
  native.textContent = 'TomTom';
  // Advancing by nothing still lets pending callbacks run, so the changed text can be noticed.
  await vi.advanceTimersByTimeAsync(0);
  expect(text()).toBe('© TomTom');

  // Focus starts on the link, which is about to be hidden, to show that it moves to the button.
  link.focus();
  link.dispatchEvent(new KeyboardEvent('keydown', {key: 'Escape', bubbles: true}));
  expect(text()).toBeNull();
  expect(document.activeElement).toBe(button);
});

test('a line that is gone reacts to nothing', () => {
  const {container, text, destroy} = creditLine();
  look(true);
  destroy();
  container.dispatchEvent(new Event('wheel'));
  // An introduction broken off by `destroy` does not count as seen.
  expect(localStorage.getItem('kx_map_sources_seen_v1')).toBeNull();
  // The text is unchanged because the wheel no longer reaches the line, which the test still holds
  // although it has left the container.
  expect(text()).toBe('© OpenStreetMap');
  expect(container.children).toHaveLength(0);
});
