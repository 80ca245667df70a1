// @vitest-environment happy-dom
import {expect, test, vi} from 'vitest';
import {fetchRestOfPage, isRestMissing, keepFetchingRest, whenPublished} from './rest-of-page.ts';

type Part = HTMLScriptElement | HTMLLinkElement;

test('what comes soon keeps its place, and what is lost is fetched again by whoever needs it next', async () => {
  document.head.innerHTML =
    '<link rel="soon-stylesheet" href="/ride.css"><link rel="soon-script" href="/one.js"><link rel="soon-script" href="/two.js">';
  const asked: Part[] = [];
  // The parts never enter the document, so nothing loads by itself and the test decides each
  // outcome through the handlers.
  vi.spyOn(HTMLLinkElement.prototype, 'after').mockImplementation(part => void asked.push(part as Part));
  const settle = (part: Part | undefined, outcome: 'onload' | 'onerror') => part?.[outcome]?.(new Event('settled'));
  const address = (part: Part) => new URL('src' in part ? part.src : part.href, 'https://taxi.example').pathname;
  const met = vi.fn();
  whenPublished('toast', met);

  const first = fetchRestOfPage();
  expect(fetchRestOfPage()).toBe(first);
  expect(asked.map(address)).toEqual(['/ride.css', '/one.js', '/two.js']);
  // Emptying the list leaves only the second round for the later check.
  const [sheet, one, two] = asked.splice(0);
  settle(sheet, 'onload');
  settle(one, 'onerror');
  settle(two, 'onload');
  await first;
  // The failed script does not reject the shared promise; its mark stays, and so it still counts
  // as missing.
  expect([isRestMissing(), met.mock.calls]).toEqual([true, []]);

  const again = fetchRestOfPage();
  expect(asked.map(address)).toEqual(['/one.js']);
  // The name must exist before the load is reported, because that is when waiting work looks for
  // it.
  Object.assign(globalThis, {toast: () => {}});
  settle(asked[0], 'onload');
  await again;
  await fetchRestOfPage();
  // The third fetch finds nothing missing and checks the waiting work again, yet the count stays
  // at one: work that has been met is dropped.
  expect([isRestMissing(), met.mock.calls.length]).toEqual([false, 1]);
});

test('a script that hangs is not asked for twice, and is met however late it comes', async () => {
  vi.useFakeTimers();
  document.head.innerHTML = '<link rel="soon-script" href="/one.js">';
  const asked: Part[] = [];
  vi.spyOn(HTMLLinkElement.prototype, 'after').mockImplementation(part => void asked.push(part as Part));
  const met = vi.fn();
  whenPublished('modal', met);
  const first = fetchRestOfPage();
  // Long enough for the wait to be given up, though the script itself has not settled.
  await vi.advanceTimersByTimeAsync(20_000);
  await first;
  void fetchRestOfPage();
  await vi.advanceTimersByTimeAsync(20_000);
  // The second fetch waits on the first request instead of adding another part, hence one.
  expect([asked.length, isRestMissing()]).toEqual([1, true]);

  Object.assign(globalThis, {modal: () => {}});
  // No fetch is waiting any more, so the late load itself has to set off the waiting work.
  asked[0]?.onload?.(new Event('load'));
  await vi.advanceTimersByTimeAsync(0);
  expect([isRestMissing(), met.mock.calls.length]).toEqual([false, 1]);
  vi.useRealTimers();
});

test('whoever looks again every second has a refused script fetched ever more rarely', async () => {
  vi.useFakeTimers();
  document.head.innerHTML = '<link rel="soon-script" href="/one.js">';
  const asked: number[] = [];
  const start = performance.now();
  vi.spyOn(HTMLLinkElement.prototype, 'after').mockImplementation(part => {
    asked.push(Math.round((performance.now() - start) / 1000));
    queueMicrotask(() => (part as Part).onerror?.(new Event('error')));
  });
  for (let second = 0; second < 50; second++) {
    keepFetchingRest();
    await vi.advanceTimersByTimeAsync(1000);
  }
  // The gaps double from one second: 1, 2, 4, 8 and 16. After 31 the next would be 32, at second
  // 63, beyond the 50 looked at.
  expect(asked).toEqual([0, 1, 3, 7, 15, 31]);
  vi.useRealTimers();
});
