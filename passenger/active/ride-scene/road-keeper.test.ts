import {describe, expect, test} from 'vitest';
import {groundPoint} from '../camera/ground-fit.ts';
import {shortestAngle} from '../route/geometry.ts';
import type {LatLng, LngLat, VehiclePose} from '../types.ts';
import {RoadKeeper, type Step} from './road-keeper.ts';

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

type Fix = Step['fix'];

/** Where a car is shown for one fix after the other, 3 s apart: metres east and north, and where it faces. */
function drive(fixes: Fix[], {road = ROAD, gap = 3} = {}) {
  const keeper = new RoadKeeper();
  let previous: VehiclePose | null = null;
  return fixes.map(fix => {
    const pose = keeper.next({road, fix, gap, age: 0, drawn: previous})?.pose ?? null;
    if (pose === previous) return 'stays';
    previous = pose;
    if (!pose) return null;
    const eastMetres = 111_320 * Math.cos((START.lat * Math.PI) / 180);
    return [(pose.lng - START.lng) * eastMetres, (pose.lat - START.lat) * 111_320, pose.heading].map(Math.round);
  });
}

/** The second of two fixes, the first of which has put the car 100 m up the road. */
const next = (fix: Fix, {speed = 10, ...options}: {speed?: number; road?: LngLat[]; gap?: number} = {}) =>
  drive(
    [
      {...at(0, 100), speed},
      {speed, ...fix},
    ],
    options,
  )[1];
const first = (fix: Fix, road = ROAD) => drive([fix], {road})[0];

test.each([
  ['beside its road, as far as receivers err', next(at(-28, 130)), [0, 130, 0]],
  ['beside its road, as far as its own phone says that it errs', next({...at(-60, 130), accuracy: 45}), [0, 130, 0]],
  ['as far beside it, where the car may turn off: no further', next({...at(-60, 110), accuracy: 45}), [0, 110, 0]],
  ['too far ahead for its speed: half the way there', next(at(0, 150)), [0, 140, 0]],
  ['both too far ahead and beside', next({...at(-60, 150), accuracy: 45}), [0, 140, 0]],
  ['less than a metre ahead', next(at(0, 100.7), {speed: 1, gap: 0.7}), [0, 101, 0]],
  ['behind it: on, but slowly', next(at(0, 90)), [0, 110, 0]],
  ['behind it at a light', next(at(5, 85), {speed: 0.4}), 'stays'],
  ['around the corner', next(at(20, 195), {speed: 20, gap: 6}), [20, 200, 90]],
  [
    'nearer to the other carriageway, which the road takes back',
    next(at(14, 130), {road: THERE_AND_BACK}),
    [0, 130, 0],
  ],
  ['in another street', next(at(-60, 130)), null],
  ['as the first one', first({...at(12, 40), speed: 10}), [0, 40, 0]],
  ['as the first one at the kerb', first({...at(0, 100), speed: 0}, FROM_THE_KERB), [0, 100, 270]],
  [
    'as the first one of a car that stands the other way',
    first({...at(0, 100), speed: 0, heading: 80}, FROM_THE_KERB),
    [0, 100, 90],
  ],
])('a position %s', (_, shown, expected) => {
  expect(shown).toEqual(expected);
});

test('a car that comes from streets before its way drives over the beginning, also when the next position interrupts it', () => {
  const keeper = new RoadKeeper();
  const [from, still] = [at(-80, 0), at(-60, 0)].map(place => ({...place, heading: 90}));
  const see = (north: number, drawn?: VehiclePose) =>
    keeper.next({road: ROAD, fix: {...at(0, north), speed: 10}, gap: 3, age: 0, drawn: drawn ?? null})?.drive?.path;
  keeper.next({road: ROAD, fix: {...at(-80, 0), speed: 10}, gap: 0, age: 20, drawn: null});
  expect(see(20, from)?.slice(0, 2)).toEqual([[from?.lng, from?.lat], ROAD[0]]);
  expect(see(50, still)?.slice(0, 2)).toEqual([[still?.lng, still?.lat], ROAD[0]]);
  expect(see(80, {...at(0, 30), heading: 0})?.[0]?.[1]).toBeCloseTo(at(0, 30).lat, 6);
});

test.each([
  ['wherever the phone sees the car', (north: number) => [at(9, north), at(0, north + 1)]],
  ['far beside it between high houses', (north: number) => [at(45, north), at(0, north + 1)]],
  ['as roads do that leave out points', (north: number) => [at(9, north), at(4.5, north + 5)]],
  ['far beside it, straight to the corner', (north: number) => [at(25, north)]],
  ['in the street beside', (north: number) => [at(20, north), at(20, north + 30), at(0, north + 30)]],
  ['along the other side of the same street', (north: number) => [at(4, north), at(4, 190)]],
])('a road that is planned anew at each position, and begins %s, hardly turns the car', (_, begins) => {
  const keeper = new RoadKeeper();
  let drawn: VehiclePose | null = null;
  for (let north = 20; north <= 140; north += 30) {
    const planned = north === 20 ? [at(0, 20)] : begins(north);
    const road = [...planned.map(({lng, lat}): LngLat => [lng, lat]), ...ROAD.slice(1)];
    const kept = keeper.next({road, fix: {...at(9, north), speed: 10}, gap: 3, age: 0, drawn});
    for (const [lng] of kept?.drive?.path ?? [])
      expect(Math.abs(lng - START.lng)).toBeLessThan(at(5, 0).lng - START.lng);
    drawn = kept?.pose ?? null;
    expect(Math.abs(shortestAngle(0, drawn?.heading ?? 180))).toBeLessThan(10);
  }
  expect(drawn?.lat).toBeCloseTo(at(0, 140).lat, 4);
});

test('a road whose points lie far apart takes the car along from where it crosses its street', () => {
  const crosses = [at(25, 110), at(-20, 180), at(-100, 180)].map(({lng, lat}): LngLat => [lng, lat]);
  const drawn = {...at(0, 100), heading: 0};
  const keeper = new RoadKeeper();
  keeper.next({road: ROAD, fix: {...at(0, 100), speed: 10}, gap: 3, age: 0, drawn: null});
  const kept = keeper.next({road: crosses, fix: {...at(-6, 158), speed: 15}, gap: 4, age: 0, drawn});
  expect(Math.max(...(kept?.drive?.path ?? crosses).map(([lng]) => lng))).toBeCloseTo(START.lng, 5);
  expect(kept?.pose.lng).toBeLessThan(START.lng);
});

test('a road that leads into another street takes the car there', () => {
  const keeper = new RoadKeeper();
  const see = (fix: Fix, road: LngLat[]) =>
    keeper.next({road, fix: {speed: 10, ...fix}, gap: 3, age: 0, drawn: null})?.pose;
  see(at(0, 90), ROAD);
  const turnsOff = [at(6, 100), at(0, 101), at(-200, 101)].map(({lng, lat}): LngLat => [lng, lat]);
  see(at(0, 101), turnsOff);
  expect(see(at(-30, 101), turnsOff)?.heading).toBeCloseTo(270, 0);
});

test('a car that has driven past the beginning of a road that leads back turns round where it is', () => {
  const keeper = new RoadKeeper();
  const see = (road: LngLat[], fix: Fix) => keeper.next({road, fix, gap: 3, age: 0, drawn})?.pose ?? null;
  let drawn: VehiclePose | null = null;
  for (const north of [60, 90, 120]) drawn = see(ROAD, {...at(0, north), speed: 10});
  const back = [at(8, 85), at(0, 0), at(-100, 0)].map(({lng, lat}): LngLat => [lng, lat]);
  const line = (keeper.reachBack(back, back, drawn ?? {...START, heading: 0}) ?? []).map(([, lat]) => lat);
  expect(Math.max(...line)).toBeCloseTo(at(0, 120).lat, 4);

  drawn = see(back, {...at(12, 122), speed: 0.5});
  expect(drawn?.lng).toBeCloseTo(START.lng, 6);
  for (const north of [110, 80, 50]) drawn = see(back, {...at(6, north), speed: 10, heading: 180});
  expect([drawn?.lng, drawn?.heading]).toEqual([expect.closeTo(START.lng, 6), 180]);
});

test('a car that has waited faces its road once the trip begins, though it has not been seen to move', () => {
  const keeper = new RoadKeeper();
  const trip = [at(0, 103), at(60, 40), at(60, 0)].map(({lng, lat}): LngLat => [lng, lat]);
  const see = (road: LngLat[], speed: number, setsOff: boolean) =>
    keeper.next({road, fix: {...at(0, 100), speed}, gap: 3, age: 0, drawn: null, setsOff})?.pose.heading;
  see(ROAD, 5, false);
  see(ROAD, 0, false);
  expect(see(trip, 0, false)).toBeCloseTo(0, 0);
  expect(see(trip, 0, true)).toBeCloseTo(136, 0);
});

test('a road that begins a hand beside the last one does not turn the car across', () => {
  const keeper = new RoadKeeper();
  const turnsOff = [at(-0.2, 100.1), at(200, 100)].map(({lng, lat}): LngLat => [lng, lat]);
  const drawn = {...at(0, 90), heading: 0};
  keeper.next({road: ROAD, fix: {...at(0, 90), speed: 10}, gap: 3, age: 0, drawn: null});
  const path = keeper.next({road: turnsOff, fix: {...at(30, 100), speed: 10}, gap: 3, age: 0, drawn})?.drive?.path;
  expect(path?.[1]).toEqual(turnsOff[0]);
});

describe('a car whose phone', () => {
  const norths = (fixes: Fix[]) => drive(fixes).map(shown => (Array.isArray(shown) ? shown[1] : shown));
  const seen = (metres: number[], more: Partial<Fix> = {}) => metres.map(north => ({...at(0, north), ...more}));

  test('tells no speed sets off once it has really moved, and stops without a wandering receiver pushing it on', () => {
    expect(norths(seen([20, 28, 12, 31, 50, 80, 110, 112, 104, 119, 100]))).toEqual([
      20,
      ...['stays', 'stays', 'stays'],
      ...[50, 80, 110, 112],
      ...['stays', 'stays', 'stays'],
    ]);
  });

  test('tells no speed drives no faster because one position has jumped', () => {
    const keeper = new RoadKeeper();
    let drawn: VehiclePose | null = null;
    const speeds = [20, 50, 80, 160].map(metres => {
      const kept = keeper.next({road: ROAD, fix: at(0, metres), gap: 3, age: 0, drawn});
      drawn = kept?.pose ?? null;
      return Math.round(kept?.drive?.speed ?? 0);
    });
    expect(speeds).toEqual([0, 0, 10, 10]);
  });

  test('repeats an old place with its old speed rolls out a little and waits there', () => {
    const shown = norths(seen([40, 70, 70, 70, 70, 70, 30, 70, 120], {speed: 10, heading: 0}));
    expect(shown).toEqual([40, 70, 85, 90, 'stays', 'stays', 'stays', 'stays', 120]);
  });

  test('sees it come back has turned, a little later where no heading says so', () => {
    expect(norths(seen([100, 130, 100, 70], {speed: 10, heading: 180}))).toEqual([100, 130, 'stays', null]);
    expect(norths(seen([100, 130, 100, 70, 40], {speed: 10}))).toEqual([100, 130, 'stays', 'stays', null]);
  });
});
