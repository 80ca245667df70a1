/*
 * Checks the drawing's coordinates, how long routes are thinned out, and which input gets null.
 */
import {expect, test} from 'vitest';
import {routePreview} from './route-preview.ts';

test('a route fills its drawing with north up, however long it is', () => {
  // The 0.1 degrees of latitude fill 40 px around the middle at 30, hence 50 and 10.
  expect(
    routePreview([
      [42, 24.7],
      [42.1, 24.7],
    ]),
  ).toEqual({path: 'M 48 50 L 48 10', from: [48, 50], to: [48, 10]});

  // The last index is 199, so the stride is ceil(199 / 62) = 4: indexes 0 to 196 give 50 spots,
  // and the last point makes 51.
  const east = Array.from({length: 200}, (_, step) => [42, 24 + step / 1000]);
  const drawing = routePreview(east);
  expect(drawing).toMatchObject({from: [10, 30], to: [86, 30]});
  expect(drawing?.path.match(/[ML]/g)).toHaveLength(51);
});

test.each([
  ['nothing', undefined],
  ['a single point', [[42, 24]]],
  [
    'a place without extent',
    [
      [42, 24],
      [42, 24],
    ],
  ],
  [
    'a point off the map',
    [
      [42, 24],
      [86, 24],
    ],
  ],
  [
    'a point that is none',
    [
      [42, 24],
      ['42', 25],
    ],
  ],
  ['more points than a ride has', Array.from({length: 20_001}, (_, step) => [42, step / 1000])],
])('%s is not drawn', (_, points) => {
  expect(routePreview(points)).toBeNull();
});
