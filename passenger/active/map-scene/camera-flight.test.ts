/*
 * Checks the two formulas that time a camera flight: distances against a world 512 pixels wide at
 * zoom 0, and durations against the closed form for a pure zoom, then by order and symmetry.
 */
import {expect, test} from 'vitest';
import {flightSeconds, pixelDistance} from './camera-flight.ts';

test('distances are measured in pixels of the world at a zoom', () => {
  expect(pixelDistance([0, 0], [180, 0], 0)).toBeCloseTo(256, 9);
  expect(pixelDistance([24.75, 42.14], [24.75, 42.14], 16)).toBe(0);
  const near = pixelDistance([24.75, 42.14], [24.76, 42.15], 13);
  expect(pixelDistance([24.75, 42.14], [24.76, 42.15], 14) / near).toBeCloseTo(2, 9);
});

test('a flight lasts longer the further it goes, and as long back as there', () => {
  const zoomOnly = flightSeconds(390, 844, 0, 3);
  expect(zoomOnly).toBeCloseTo(Math.log(8) / 1.42 / 1.2, 9);
  expect(flightSeconds(390, 844, 2, 3)).toBeCloseTo(zoomOnly, 2);
  const there = flightSeconds(390, 844, 1000, 3);
  expect(there).toBeGreaterThan(zoomOnly);
  expect(flightSeconds(390, 844, 4000, 3)).toBeGreaterThan(there);
  // Three levels in shrink the view eightfold, so the way back begins where the same 1000 pixels
  // measure 8000.
  expect(flightSeconds(390, 844, 8000, -3)).toBeCloseTo(there, 9);
  expect(flightSeconds(0, 0, 100, 3)).toBe(0);
});
