/*
 * Checks how the measures in a car's `userData` are found and which values are refused with null.
 * Each test builds a small tree with `car` and reads it through the exported functions.
 */
import {Group, Object3D} from 'three';
import {describe, expect, test} from 'vitest';
import {vehicleAxles, vehicleExtras, vehicleLampAnchors, vehicleRollingRadius} from './vehicle-extras.ts';

/**
 * An unmarked sibling stands first, so the search has to pass it by.
 */
function car(extras: object, marked: unknown = true) {
  const body = new Object3D();
  body.userData = {runtime_vehicle_object: marked, ...extras};
  return new Group().add(new Object3D(), body);
}

// Of two marked children the earlier wins, 0.31 over 0.4, until the root itself is marked. The
// string 'true' is no mark.
test('the first marked object speaks for the car, parents before children', () => {
  const root = car({rollingRadius: 0.31});
  root.add(car({rollingRadius: 0.4}));
  expect(vehicleRollingRadius(root)).toBe(0.31);
  root.userData = {runtime_vehicle_object: true, rollingRadius: 0.33};
  expect(vehicleRollingRadius(root)).toBe(0.33);
  expect(vehicleExtras(car({rollingRadius: 0.31}, 'true'))).toBeNull();
  expect(vehicleExtras(null)).toBeNull();
});

describe('measures that no car can have leave the usual ones in place', () => {
  const lamps = [
    [-0.8, 0.7, 1.9],
    [0.8, 0.7, 1.9],
  ];
  // The lamp with negative x must come first, so the same pair reversed is refused.
  test.each([
    [lamps, true],
    [[...lamps].reverse(), false],
    [[...lamps, [0, 0, 0]], false],
    [[[-0.8, '0.7', 1.9], lamps[1]], false],
    ['lamps', false],
    [undefined, false],
  ])('lamps %j', (lampAnchors, valid) => {
    expect(vehicleLampAnchors(car({lampAnchors}))).toEqual(valid ? lamps : null);
  });

  // The bounds 0.2 and 0.5 are themselves outside.
  test.each([
    [0.2, false],
    [0.3169, true],
    [0.5, false],
    ['0.3', false],
  ])('rolling radius %j', (rollingRadius, valid) => {
    expect(vehicleRollingRadius(car({rollingRadius}))).toBe(valid ? rollingRadius : null);
  });

  // The distance front minus rear must lie between 2 and 3.5, both excluded: 2.8 passes, and
  // swapped axles give -2.8.
  test.each([
    [{front: 1.4, rear: -1.4}, true],
    [{front: 1, rear: -1}, false],
    [{front: 1.75, rear: -1.75}, false],
    [{front: -1.4, rear: 1.4}, false],
    [{front: 1.4}, false],
    [null, false],
  ])('axles %j', (axleZ, valid) => {
    expect(vehicleAxles(car({axleZ}))).toEqual(valid ? axleZ : null);
  });
});

test('what was read stays as it is when the record changes', () => {
  const lampAnchors = [
    [-0.8, 0.7, 1.9],
    [0.8, 0.7, 1.9],
  ];
  const read = vehicleLampAnchors(car({lampAnchors}));
  // Changes the source arrays after reading, which only copies survive.
  lampAnchors.forEach(anchor => {
    anchor[0] = 9;
  });
  expect(read?.map(([x]) => x)).toEqual([-0.8, 0.8]);
  expect(Object.isFrozen(read) && read?.every(Object.isFrozen)).toBe(true);
});
