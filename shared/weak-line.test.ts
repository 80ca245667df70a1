/*
 * Checks isLineWeak with invented timings and connections; as both arguments are given, nothing is
 * read from the browser.
 */
import {expect, test} from 'vitest';
import {isLineWeak} from './weak-line.ts';

const file = (kB: number, seconds: number) => ({
  transferSize: kB * 1000,
  requestStart: 2000,
  responseEnd: 2000 + seconds * 1000,
});

// A line is weak only if every large file stayed under 100 kB a second: 350 kB in 9 s makes 39,
// but 400 kB in 2.3 s makes 174.
test.each([
  ['its large files came slowly', [file(350, 9), file(60, 1)], {}, true],
  ['one of them came quickly, others while the page was busy', [file(350, 0.5), file(60, 1)], {}, false],
  ['several shared a line of five megabits', [file(400, 2.3), file(277, 1.6)], {}, false],
  ['only small files came', [file(5, 1)], {downlink: 10}, false],
  ['only small files came, and the browser knows the line', [file(5, 0.001)], {downlink: 0.4}, true],
  ['nobody knows anything', [], {}, false],
])('%s', (_, files, connection, weak) => {
  expect(isLineWeak(files, connection)).toBe(weak);
});
