/*
 * Checks how a planned road is cut, measured and searched for turns, and what cue the passenger
 * gets from it. Roads are built from headings and metres, so an expectation reads directly in
 * metres, and many cases sit just beside a limit. Each call stands alone; the tests share only
 * constants and helpers.
 */
import {describe, expect, test} from 'vitest';
import type {LngLat} from '../types.ts';
import {
  nextRouteTurnDistance,
  passengerCameraRoute,
  passengerCameraRouteFits,
  passengerRouteGuidance,
  passengerRouteTurnFraming,
  remainingRouteDistance,
} from './camera-route.ts';

const START = {lng: 24.75, lat: 42.14};

/** A road of straight legs, each a compass direction and metres. */
function road(...legs: [heading: number, metres: number][]): LngLat[] {
  const points: LngLat[] = [[START.lng, START.lat]];
  for (const [heading, metres] of legs) {
    const [lng, lat] = points.at(-1) ?? [0, 0];
    const angle = (heading * Math.PI) / 180;
    // A degree of longitude shrinks with the cosine of the latitude, here to about 82.5 km.
    // Without the division, eastward legs would come out too short.
    const east = (Math.sin(angle) * metres) / (111_320 * Math.cos((lat * Math.PI) / 180));
    points.push([lng + east, lat + (Math.cos(angle) * metres) / 111_320]);
  }
  return points;
}

const broken = [Number.NaN, 42.14] as LngLat;

describe('the road that the camera may look at', () => {
  test('ends after exactly 500 m, and at 256 points', () => {
    expect(remainingRouteDistance(passengerCameraRoute(road([90, 300], [90, 700])))).toBeCloseTo(500, 6);
    // These 300 legs make only 90 m, so the cap on points ends the road, not its length.
    const dense = Array.from({length: 300}, (): [number, number] => [0, 0.3]);
    expect(passengerCameraRoute(road(...dense))).toHaveLength(256);
  });

  test('is void with a false point in it, but not for one beyond its end', () => {
    // At 100 m the false point is still read and voids everything. The 600 m leg is cut at 500 m
    // and reading stops there, leaving the start and the cut.
    expect(passengerCameraRoute([...road([0, 100]), broken])).toEqual([]);
    expect(passengerCameraRoute([...road([0, 600]), broken])).toHaveLength(2);
  });

  test('must begin at the car', () => {
    const [, [lng, lat] = [0, 0]] = road([60, 25.1]);
    const [, [nearLng, nearLat] = [0, 0]] = road([60, 24.9]);
    expect(passengerCameraRouteFits(road([0, 100]), {lng, lat})).toBe(false);
    expect(passengerCameraRouteFits(road([0, 100]), {lng: nearLng, lat: nearLat})).toBe(true);
  });
});

// A bend counts up to 220 m and above 0.52 rad; 28 degrees is 0.49. In the last road both corners
// of the 2 m leg are skipped, but its length still counts: 50 + 2 + 50 = 102.
test.each([
  ['a bend within reach', road([0, 219], [90, 30]), 219],
  ['a bend too far away', road([0, 221], [90, 30]), Number.POSITIVE_INFINITY],
  ['a gentle curve', road([0, 100], [28, 50]), Number.POSITIVE_INFINITY],
  ['a kink of short noise before the bend', road([0, 50], [90, 2], [0, 50], [270, 40]), 102],
])('the next bend: %s', (_, given, distance) => {
  expect(nextRouteTurnDistance(given)).toBeCloseTo(distance, 1);
});

describe('a turn that is framed', () => {
  test.each([
    ['left', road([10, 150], [325, 50]), {distance: 150, angle: -45, incomingHeading: 10, outgoingHeading: 325}],
    ['right through north', road([350, 60], [80, 90]), {distance: 60, angle: 90, outgoingHeading: 80}],
    // The first corner is followed by too little street to be one.
    ['a jog', road([0, 100], [90, 15], [180, 60]), {distance: 115, outgoingHeading: 180}],
  ])('%s', (_, given, turn) => {
    const framed = passengerRouteTurnFraming(given);
    for (const [name, value] of Object.entries(turn)) expect(framed?.[name as 'angle']).toBeCloseTo(value, 1);
  });

  // Each road misses one limit: 160 m to the corner, 80 m of road in all, and 3 m for a leg to
  // count.
  test.each([
    ['starts too far away', road([0, 161], [45, 60])],
    ['has too short a road', road([0, 40], [90, 35])],
    ['consists of noise', road(...Array.from({length: 60}, (_, i): [number, number] => [i * 20, 2.9]))],
  ])('none where the road %s', (_, given) => {
    expect(passengerRouteTurnFraming(given)).toBeNull();
  });

  test('a fast car has its road read further', () => {
    const bent = road([0, 100], [90, 900]);
    // Half of the full 22 m/s adds half of the 150 m: 250 + 75 = 325.
    expect([0, 11, 22].map(speed => passengerRouteTurnFraming(bent, speed)?.horizon)).toEqual([250, 325, 400]);
  });
});

describe('the turn that the passenger is shown', () => {
  const ask = (more = {}) =>
    passengerRouteGuidance({
      remaining: road([0, 300], [0, 200]),
      position: START,
      ageMs: 0,
      status: 'in_progress',
      ...more,
    });

  test('straight, then its side and distance', () => {
    expect(ask()).toEqual({direction: 'straight', distanceM: null, remainingM: expect.closeTo(500, 6)});
    expect(ask({remaining: road([0, 90], [270, 100])})).toMatchObject({
      direction: 'left',
      distanceM: expect.closeTo(90, 6),
    });
  });

  // Each case spoils one condition of a call that otherwise gives a cue. An age of 60 s is already
  // too old, while 60 m of accuracy would still pass.
  test.each([
    ['before the ride', {status: 'assigned'}],
    ['without a known road', {approximate: true}],
    ['for an old fix', {ageMs: 60_000}],
    ['for a poor fix', {position: {...START, accuracy: 61}}],
    ['off the road', {position: {...START, lat: START.lat - 46 / 111_320}}],
    ['at the end of the way', {remaining: road([0, 40], [0, 39])}],
    ['with a false point', {remaining: [...road([0, 300]), broken]}],
  ])('nothing %s', (_, given) => {
    expect(ask(given)).toBeNull();
  });
});
