/*
 * Pins the geometry of the finder with values worked out by hand, from two places on the ground to
 * the words for a direction and from a phone's attitude to a heading. The functions under test
 * keep no state, so each case stands alone. Angles wrap at 360, which is why many of the numbers
 * lie close to north or to the border between two labels.
 */
import {expect, test} from 'vitest';
import {compassHeading, compassLabel, relativeLabel, turnBetween, vector} from './direction.ts';

// A thousandth of a degree of latitude is 6,371,008.8 × π / 180 / 1000, about 111.195 m; one
// decimal allows a difference below 0.05.
test('distance and bearing follow the ground', () => {
  const here = {lat: 42.1437, lng: 24.7496};
  const {distance, bearing} = vector(here, {lat: 42.1447, lng: 24.7496});
  expect(distance).toBeCloseTo(111.19, 1);
  expect(bearing).toBe(0);
  expect(vector(here, {lat: 42.1437, lng: 24.7486}).bearing).toBeCloseTo(270, 1);
  expect(vector(here, here).distance).toBe(0);
});

// Borders round upwards: 22.5 / 45 is 0.5 and becomes side 1, while 337.5 / 45 is 7.5, becomes 8
// and wraps to side 0, north.
test.each([
  [22.5, 'североизток'],
  [200, 'юг'],
  [337.5, 'север'],
])('%s° on the compass is %s', (bearing, side) => {
  expect(compassLabel(bearing)).toBe(`Автомобилът е на ${side}`);
});

// 330 is 30 to the left and 336 is 24 to the left, which still falls inside the 25 that count as
// ahead.
test.each([
  [0, 'пред теб'],
  [30, 'вдясно'],
  [160, 'зад теб'],
  [200, 'зад теб'],
  [330, 'вляво'],
  [336, 'пред теб'],
])('%s° from where the phone points is %s', (bearing, side) => {
  expect(relativeLabel(bearing)).toBe(`Автомобилът е ${side}.`);
});

test('a turn goes the short way across north', () => {
  expect([turnBetween(350, 10), turnBetween(10, 350)]).toEqual([20, -20]);
});

// `alpha` grows anticlockwise, so 270 faces east, a heading of 90. Upright, the top edge has no
// horizontal part and the back decides. A compass reading skips the angles: 300 + 90 wraps to 30.
test.each([
  ['flat on the hand, facing east', {alpha: 270, beta: 0, gamma: 0}, 0, 90],
  ['tilted towards the eyes', {alpha: 270, beta: 50, gamma: 0}, 0, 90],
  ['upright, as for a photograph', {alpha: 270, beta: 90, gamma: 0}, 0, 90],
  ['leaning over its holder', {alpha: 270, beta: 110, gamma: 0}, 0, 90],
  ['rolled to its side a little', {alpha: 270, beta: 0, gamma: 25}, 0, 90],
  ['turned to the left with its picture', {alpha: 270, beta: 0, gamma: 0}, 90, 180],
  ['upright on its side', {alpha: 0, beta: 0, gamma: -90}, 90, 90],
  ['with a compass of its own', {webkitCompassHeading: 300, alpha: 12, beta: 0, gamma: 0}, 90, 30],
])('a phone %s has a heading', (_, reading, screenAngle, heading) => {
  // Compared as a turn, so that 359.99999 and 0 would count as neighbours.
  expect(turnBetween(heading, compassHeading(reading, screenAngle))).toBeCloseTo(0, 5);
});

test('a phone without a compass, or with one that is lost, has none', () => {
  expect(compassHeading({alpha: null, beta: 1, gamma: 1}, 0)).toBeNaN();
  expect(compassHeading({webkitCompassHeading: 12, webkitCompassAccuracy: -1}, 0)).toBeNaN();
});
