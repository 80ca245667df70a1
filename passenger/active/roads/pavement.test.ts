/*
 * Checks how widths and materials are read from map properties, with emphasis on values that are
 * missing, given as text or out of range.
 */
import {expect, test} from 'vitest';
import {surfaceWaterwayWidth} from '../style/waterway-width.ts';
import {isStonePaving, roadMaterial} from './pavement.ts';
import {surfaceRoadWidth} from './surface-road-width.ts';

// Two lanes give 2 * 3.05 + 0.5 = 6.6; 60 m is above the limit of 50, so the class decides.
test.each([
  [{lanes: 2}, 6.6],
  [{width_m: '7.5'}, 7.5],
  [{width_m: null, width: 6}, 6],
  [{width_m: 60, class: 'primary'}, 7.4],
  [{width_m: true, class: 'motorway'}, 8.5],
  [{class: 'constructor'}, 5.2],
  [undefined, 5.2],
])('a road %j is %f m wide', (properties, metres) => {
  expect(surfaceRoadWidth(properties)).toBeCloseTo(metres, 9);
});

test.each([
  [undefined, 1.4],
  [{class: 'river', width: 0.2}, 4],
  [{width_m: '12'}, 12],
  [{width_m: 250, class: 'canal'}, 3],
  [{width_m: null, width: 6}, 6],
  [{width_m: 'x', width: 6, class: 'river'}, 4],
  [{class: 'toString'}, 1.4],
])('a watercourse %j is %f m wide', (properties, metres) => {
  expect(surfaceWaterwayWidth(properties)).toBe(metres);
});

test('a road takes its material from its class, and stone from its surface', () => {
  expect(['trunk', 'tertiary', 'residential', undefined].map(kind => roadMaterial({class: kind}))).toEqual([
    1, 2, 3, 3,
  ]);
  expect([undefined, {surface: 'asphalt'}, {surface: 'sett'}].map(isStonePaving)).toEqual([false, false, true]);
});
