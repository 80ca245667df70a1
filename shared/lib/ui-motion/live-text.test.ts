// @vitest-environment happy-dom
import {afterEach, expect, test, vi} from 'vitest';
import {changedParts, createLiveText, rollsDown} from './live-text.ts';

afterEach(() => void vi.useRealTimers());

// Strings are unchanged runs, objects are changed places. Alignment at the end gives the 1 of '10'
// an empty predecessor, and drops it without a part on the way back to '9'. The last row has five
// changes, one over the limit, so the value changes whole.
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
  // Only the digits are compared, 11 against 12; an explicit trend overrides the comparison.
  expect(rollsDown('12 мин', '11 мин')).toBe(true);
  expect(rollsDown('9', '10')).toBe(false);
  expect(rollsDown('9', '10', 'down')).toBe(true);
  expect(rollsDown('12', '11', 'up')).toBe(false);
});

/** An element of the page and everything that assistive technology is told in it. */
function region(role: string, {on = true} = {}) {
  const element = document.body.appendChild(document.createElement('p'));
  element.setAttribute('role', role);
  // This animation never finishes, so the moving text is settled only by the deadline: 100 + 2 ×
  // 100 + 80 = 380 ms with the timing below.
  element.animate = () => ({finished: new Promise(() => {}), cancel() {}}) as unknown as Animation;
  const text = createLiveText({on: () => on, timing: {ms: () => 100, easing: () => 'ease'}, low: () => false});
  const heard: (string | null)[] = [];
  // Watches added nodes only. Replacing the text of the spoken element adds a text node and counts
  // as heard; editing an existing text node or removing the moving layer does not.
  new MutationObserver(records => {
    for (const {target, addedNodes} of records) {
      if (addedNodes.length === 0) continue;
      const told = [target as Element, ...addedNodes].find(
        node => node instanceof Element && node.className === 'kv-live',
      );
      if (told) heard.push(told.textContent);
    }
  }).observe(element, {childList: true, subtree: true});
  const parts = () => [...element.children].map(({className, textContent}) => [className, textContent]);
  return {element, heard, parts, ...text};
}

test('a live region says each value once, also where the page is read in English', async () => {
  vi.useFakeTimers();
  const {element, heard, swap} = region('status');
  // An instant change settles at once and leaves the spoken element in place, so the next swap
  // replaces its text instead of creating it anew.
  swap(element, 'Търсим кола', {instant: true});
  await vi.advanceTimersByTimeAsync(10);
  swap(element, 'Колата идва');
  await vi.advanceTimersByTimeAsync(10);
  expect(heard).toEqual(['Търсим кола', 'Колата идва']);

  const spoken = element.querySelector('.kv-live')?.firstChild;
  // Stands for a page translator, which edits the text node in place. When the deadline settles
  // the text, the spoken element must be left as it is: writing the value again would announce it
  // twice and undo the translation.
  if (spoken) spoken.nodeValue = 'The car is on its way';
  await vi.advanceTimersByTimeAsync(1000);
  expect(heard).toHaveLength(2);
  expect(element.querySelector('.kv-text')?.textContent).toBe('Колата идва');
});

test('where nothing may move the new text simply stands there', () => {
  const live = region('status', {on: false});
  // A live region announces its own text, so the label is dropped.
  live.roll(live.element, '5 мин', {label: 'unheard'});
  expect(live.parts()).toEqual([
    ['kv-live', '5 мин'],
    ['kv-text', '5 мин'],
  ]);
  expect(live.element.hasAttribute('aria-label')).toBe(false);

  // This role does not announce, so the settled element holds bare text without spans and takes
  // the label.
  const plain = region('none', {on: false});
  plain.roll(plain.element, '5 мин', {label: 'Още 5 минути'});
  expect([plain.element.innerHTML, plain.element.getAttribute('aria-label')]).toEqual(['5 мин', 'Още 5 минути']);
});
