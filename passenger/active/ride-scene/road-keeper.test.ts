import {expect, test} from 'vitest';
import {groundPoint} from '../camera/ground-fit.ts';
import type {LatLng, LngLat} from '../types.ts';
import {keepToRoad} from './road-keeper.ts';

const START = {lat: 42.14, lng: 24.75};
const at = (east: number, north: number): LatLng => {
  const [lng, lat] = groundPoint(START, {east, north});
  return {lat, lng};
};
/** 200 m north, then east. */
const ROAD: LngLat[] = [at(0, 0), at(0, 200), at(300, 200)].map(({lng, lat}) => [lng, lat]);
/** Up a wide street, and back on its other side. */
const THERE_AND_BACK: LngLat[] = [at(0, 0), at(0, 160), at(15, 160), at(15, 0)].map(({lng, lat}) => [lng, lat]);
/** Where the car has come to stand, a few centimetres of road are left before the trip's next leg. */
const FROM_THE_KERB: LngLat[] = [at(0, 100), at(0.03, 99.97), at(-60, 100)].map(({lng, lat}) => [lng, lat]);
const CAR = {...at(0, 100), heading: 0};

/** Metres east and north that the car has gone from `CAR`, and where it faces. */
function step(
  fix: LatLng & {heading?: number},
  {speed = 10, gap = 3, previous = CAR as typeof CAR | null, road = ROAD} = {},
) {
  const pose = keepToRoad({road, fix: {...fix, speed}, previous, previousSpeed: speed, gap});
  if (!pose || pose === previous) return pose && 'stays';
  const eastMetres = 111_320 * Math.cos((START.lat * Math.PI) / 180);
  return [(pose.lng - START.lng) * eastMetres, (pose.lat - START.lat) * 111_320 - 100, pose.heading].map(Math.round);
}

test.each([
  ['beside its road, as far as receivers err', step(at(-28, 130)), [0, 30, 0]],
  ['too far ahead for its speed: half the way there', step(at(0, 150)), [0, 40, 0]],
  ['behind it: on, but slowly', step(at(0, 90)), [0, 15, 0]],
  ['behind it at a light', step(at(5, 85), {speed: 0.4}), 'stays'],
  ['around the corner', step(at(20, 195), {speed: 20, gap: 6}), [20, 100, 90]],
  ['nearer to the other carriageway, which the road takes back', step(at(14, 130), {road: THERE_AND_BACK}), [0, 30, 0]],
  ['in another street', step(at(-60, 130)), null],
  ['as the first one', step(at(12, 40), {previous: null}), [0, -60, 0]],
  ['as the first one at the kerb', step(at(0, 100), {previous: null, speed: 0, road: FROM_THE_KERB}), [0, 0, 270]],
  [
    'as the first one of a car that stands the other way',
    step({...at(0, 100), heading: 80}, {previous: null, speed: 0, road: FROM_THE_KERB}),
    [0, 0, 90],
  ],
])('a position %s', (_, shown, expected) => {
  expect(shown).toEqual(expected);
});
