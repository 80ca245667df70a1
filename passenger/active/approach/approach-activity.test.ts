/*
 * Checks what a car on its way is said to be doing, judged from its position fixes and the latest
 * navigation snapshot. Small builders make fixes and a road at set distances and seconds from one
 * fixed place and time. `seen` plays them into a fresh activity and reads the answer, so each
 * table row states only what differs from a standing car or a jammed road.
 */
import {expect, test} from 'vitest';
import type {NavigationSnapshot, TrafficSection, TrafficSnapshot, VehicleFix} from '../../../shared/records.ts';
import {groundPoint} from '../camera/ground-fit.ts';
import type {LatLng} from '../types.ts';
import {ApproachActivity} from './approach-activity.ts';

const NOW = Date.parse('2026-06-01T09:10:00.000Z');
const HERE = {lat: 42.1437, lng: 24.7496};

const north = (metres: number): LatLng => {
  // `groundPoint` answers longitude first, while the route geometry below wants latitude first;
  // mixing them up would move the road far away.
  const [lng, lat] = groundPoint(HERE, {east: 0, north: metres});
  return {lat, lng};
};
const time = (seconds: number) => new Date(NOW + seconds * 1000).toISOString();
const fix = (seconds: number, change: Partial<VehicleFix> = {}): VehicleFix => ({
  ...HERE,
  ts: time(seconds),
  accuracy: 10,
  speed: 0,
  ...change,
});

/** The car as it was seen at these seconds; answers what it does at the last of them. */
function seen(fixes: VehicleFix[], snapshot: NavigationSnapshot | null = null, later = 0) {
  const activity = new ApproachActivity();
  activity.navigation(snapshot);
  // Each fix is observed at its own timestamp, so it is never old here; `later` only moves the
  // moment of reading.
  for (const one of fixes) activity.observe(one, Date.parse(one.ts));
  return activity.read(Date.parse(fixes.at(-1)?.ts ?? '') + later * 1000);
}

/**
 * A straight road of 100 m north from the car, with lights at 20 m and a jam over its whole
 * length. The arguments replace single fields of the traffic or of its one section.
 */
const road = (traffic: Partial<TrafficSnapshot> = {}, section: Partial<TrafficSection> = {}): NavigationSnapshot => {
  const geometry = [HERE, north(100)].map(({lat, lng}): [number, number] => [lat, lng]);
  return {
    position: fix(0),
    mapped_signals: [north(20)],
    route: {
      approximate: false,
      geometry,
      duration_s: 600,
      traffic: {
        available: true,
        provider: 'tomtom_orbis',
        calculated_at: time(0),
        delay_s: 120,
        sections: [{from_index: 0, to_index: 1, geometry, delay_s: 90, kind: 'jam', ...section}],
        ...traffic,
      },
    },
  };
};
const signals: NavigationSnapshot = {mapped_signals: [north(20)], route: {approximate: false}};

// Standing takes six seconds of unbroken watching. The row with fixes at 0, 16 and 20 spans 20 s,
// but the gap of 16 s does not count and 4 s are too few. Lights are named only with a precise
// enough fix: 10 m will do, 20 m will not.
test.each<[string, VehicleFix[], NavigationSnapshot | null, string | undefined]>([
  ['five seconds', [fix(0), fix(5)], null, undefined],
  ['six seconds', [fix(0), fix(6)], null, 'stopped'],
  ['six seconds before lights', [fix(0), fix(6)], signals, 'signal'],
  ['before lights, by a vague fix', [fix(0), fix(6, {accuracy: 20})], signals, 'stopped'],
  ['with nobody watching for a while', [fix(0), fix(16), fix(20)], null, undefined],
  ['and is carried off', [fix(0), fix(6, north(11))], null, undefined],
  ['as far as anybody can tell without a speed', [fix(0), fix(6, {speed: null})], null, undefined],
  ['no more', [fix(0), fix(6), fix(8, {speed: 5})], null, 'moving'],
])('a car that stands %s', (_, fixes, snapshot, kind) => {
  expect(seen(fixes, snapshot)?.kind).toBe(kind);
});

test('what a car does is forgotten 25 seconds after its last sign, and an old or vague sign tells nothing', () => {
  const fixes = [fix(0), fix(6)];
  expect(seen(fixes)?.expires).toBe(NOW + 31_000);
  // The last fix is at second 6, so the state holds at second 30 and is gone at 31, the very
  // moment of `expires`.
  expect([seen(fixes, null, 24)?.kind, seen(fixes, null, 25)]).toEqual(['stopped', null]);
  // A vague last fix also wipes out the stop that the two before it had shown.
  expect(seen([...fixes, fix(7, {accuracy: 36})])).toBeNull();
  const activity = new ApproachActivity();
  activity.observe(fix(-30, {speed: 5}), NOW);
  expect(activity.read(NOW)).toBeNull();
});

// Works are told even when they cost no time, unlike a jam. The jam further on changes only its
// indices, so `here` follows those and not the geometry. `constructor` is a name that every plain
// object inherits, so a careless lookup by kind would find something there.
test.each<[string, Partial<TrafficSection>, string, boolean]>([
  ['a jam', {}, 'traffic', true],
  ['a jam further on', {from_index: 1, to_index: 2}, 'traffic', false],
  ['works that cost no time', {kind: 'roadWorks', delay_s: 0}, 'works', true],
  ['an accident', {kind: 'accident'}, 'incident', true],
  ['a closed road', {kind: 'roadClosed'}, 'closure', true],
  ['something new', {kind: 'constructor'}, 'delay', true],
])('%s on the road is told', (_, section, kind, here) => {
  const state = seen([fix(1, {speed: 5})], road({}, section));
  expect(state).toMatchObject({kind, here, minutes: 2, focus: HERE, expires: NOW + 26_000});
});

// Each row spoils one thing about the traffic, and the section that leads nowhere starts and ends
// at index 0.
test.each<[string, Partial<TrafficSnapshot>, Partial<TrafficSection>]>([
  ['of another provider', {provider: 'other'}, {}],
  ['that is out of date', {stale: true}, {}],
  ['from two minutes ago', {calculated_at: time(-120)}, {}],
  ['with a jam that costs no time', {}, {delay_s: 0}],
  ['with a section that leads nowhere', {}, {to_index: 0}],
])('traffic %s says nothing, but the lights still count', (_, traffic, section) => {
  const snapshot = road(traffic, section);
  expect(seen([fix(1, {speed: 5})], snapshot)?.kind).toBe('moving');
  // The same snapshot still places lights 20 m ahead, so a standing car is put down to them.
  expect(seen([fix(0), fix(6)], snapshot)?.kind).toBe('signal');
});

// The whole delay is rounded to the nearest minute, so 89 s gives 1 and 90 s gives 2. Under a
// minute no number is told, nor for 601 s, which is more than the route's 600 s; the state itself
// remains.
test.each([
  [59, null],
  [61, 1],
  [89, 1],
  [90, 2],
  [601, null],
])('a delay of %s s on the whole way is told as %s min', (delay_s, minutes) => {
  expect(seen([fix(1, {speed: 5})], road({delay_s}))).toMatchObject({minutes});
});

test('the first trouble on the way counts, as long as the car is still where the road was looked at', () => {
  const snapshot = road();
  snapshot.route?.traffic?.sections?.unshift(null as unknown as TrafficSection); // broken ones are passed over
  // This one ends up first in the list, but the road has only points 0 and 1, so its indices lie
  // past the end and the jam behind it counts.
  snapshot.route?.traffic?.sections?.unshift({
    from_index: 4,
    to_index: 5,
    geometry: [
      [42, 24],
      [42, 25],
    ],
    kind: 'accident',
  });
  expect(seen([fix(1, {speed: 5})], snapshot)?.kind).toBe('traffic');
  // The car is still on the 100 m road, but 46 m from the snapshot's position, so the traffic no
  // longer speaks for it.
  expect(seen([fix(1, {speed: 5, ...north(46)})], snapshot)?.kind).toBe('moving');
});
