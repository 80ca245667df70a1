/*
 * Pins the pure arithmetic of the sheet's gestures with plain numbers, no DOM involved: which
 * state a swipe leads to, how fast the finger left, and how overshoot, glide and marks behave.
 */
import {expect, test} from 'vitest';
import {
  addSample,
  crosses,
  glideDistance,
  nextState,
  releaseSpeed,
  rubberBand,
  type Sample,
  swipeTarget,
} from './sheet-rules.ts';

test('steps go through the middle height unless the sheet expands directly', () => {
  const way = (direct: boolean, direction: 1 | -1) =>
    (['collapsed', 'medium', 'expanded'] as const).map(state => nextState(state, direction, direct));
  expect(way(false, 1)).toEqual(['medium', 'expanded', 'expanded']);
  expect(way(false, -1)).toEqual(['collapsed', 'collapsed', 'medium']);
  expect(way(true, 1)).toEqual(['expanded', 'expanded', 'expanded']);
  expect(way(true, -1)).toEqual(['collapsed', 'collapsed', 'collapsed']);
});

// Negative values point upwards. At 28 px the step is taken, while 27 px falls back even at speed
// -0.31; a downward 0.32 overrules 60 px of upward travel.
test.each([
  ['a slow 28 px step up', {dy: -28, speed: 0}, 'expanded'],
  ['27 px return', {dy: -27, speed: -0.31}, 'medium'],
  ['a flick wins over the way travelled', {dy: -60, speed: 0.32}, 'collapsed'],
  ['a long way down', {dy: 400, speed: 0}, 'collapsed'],
] as const)('from the middle, %s', (_name, {dy, speed}, target) => {
  expect(swipeTarget({from: 'medium', dy, speed, windowHeight: 844, direct: false})).toBe(target);
});

// The limit lies at 42% of the window: 336 of 800 px still stops at medium, one more pixel skips
// it.
test('a swipe over much of the window goes all the way', () => {
  const up = (dy: number) => swipeTarget({from: 'collapsed', dy, speed: 0, windowHeight: 800, direct: false});
  expect([up(-336), up(-337)]).toEqual(['medium', 'expanded']);
});

test('the speed is that of the last moment, and none after a pause', () => {
  const samples: Sample[] = [];
  for (let time = 0; time <= 300; time += 10) addSample(samples, {time, y: time < 200 ? 0 : -(time - 200)});
  expect(releaseSpeed(samples, 310)).toBeCloseTo(-1);
  expect(releaseSpeed(samples, 390)).toBeCloseTo(-1);
  expect(releaseSpeed(samples, 391)).toBe(0);
  expect(releaseSpeed([{time: 5, y: 0}], 6)).toBe(0);
});

test('the rubber band gives way less and less, and never more than 38 px', () => {
  expect(rubberBand(300, 100, 400)).toBe(300);
  // Ten px too far shows as about 5.
  expect(rubberBand(410, 100, 400)).toBeCloseTo(400 + 38 * Math.tanh(10 ** 0.7 / 38));
  expect(rubberBand(5000, 100, 400)).toBeLessThanOrEqual(438);
  expect(rubberBand(-5000, 100, 400)).toBeGreaterThanOrEqual(62);
});

test('a glide takes over the speed of the finger and never passes its end', () => {
  expect(glideDistance(0, 200, 0, 0.017)).toBe(200);
  expect(glideDistance(1, 200, 2, 0.017)).toBeGreaterThan(200);
  for (let t = 0; t < 900; t += 10) expect(glideDistance(t, 200, 0, 0.017)).toBeGreaterThan(0);
});

// Starting on a mark doesn't count, so stopping there and moving on is felt once.
test('a mark is felt when the edge reaches it, from either side', () => {
  expect([crosses([100], 90, 100), crosses([100], 100, 120), crosses([100], 110, 95)]).toEqual([true, false, true]);
});
