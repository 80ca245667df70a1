/*
 * Checks how tyre boxes become shadow spots: their order, place and clamped size, and the empty
 * answer when one tyre is unusable.
 */
import {BoxGeometry, Group, Mesh, MeshStandardMaterial} from 'three';
import {expect, test} from 'vitest';
import {vehicleInspectionContacts} from './vehicle-contact.ts';

/** A car with a tyre of this size on every corner, the last one of another. */
function car(size: [number, number, number], last = size, corners = 4) {
  // Tyres are found by "tyre rubber" in the material's name; the body's unnamed material keeps it
  // out of the measuring.
  const rubber = new MeshStandardMaterial({name: 'Ostrel inspection Ioniq Tyre Rubber'});
  const body = new Mesh(new BoxGeometry(1.8, 1, 4.4), new MeshStandardMaterial());
  const tyres = [
    [-0.8, -1.3],
    [0.8, -1.3],
    [-0.8, 1.3],
    [0.8, 1.3],
  ].slice(0, corners);
  return new Group().add(
    body,
    ...tyres.map(([x = 0, z = 0], index) => {
      const tyre = new Mesh(new BoxGeometry(...(index === 3 ? last : size)), rubber);
      tyre.position.set(x, 0, z);
      return tyre;
    }),
  );
}

// Half the width is 0.68 of the tyre's, held within 0.12 and 0.22: 0.1 gives 0.068 and so 0.12,
// 0.3 gives 0.204, 0.4 gives 0.272 and so 0.22.
test.each<[width: number, length: number, halfWidth: number, halfLength: number]>([
  [0.1, 0.4, 0.12, 0.18],
  [0.3, 0.7, 0.204, 0.266],
  [0.4, 0.8, 0.22, 0.29],
])('a tyre %d m wide and %d m long darkens the road under it', (width, length, halfWidth, halfLength) => {
  const standing = car([width, 0.6, length]);
  // The shift shows in the spots: -0.8 becomes -0.3 and 0.8 becomes 1.3.
  standing.position.x = 0.5;
  const turned = new Group().add(standing);
  turned.rotation.y = 1; // the frame that the car stands in, which makes no difference
  const spots = vehicleInspectionContacts(standing);
  expect(spots.map(({x, z}) => [x, z].map(value => Number(value.toFixed(3))))).toEqual([
    [-0.3, -1.3],
    [1.3, -1.3],
    [-0.3, 1.3],
    [1.3, 1.3],
  ]);
  expect(spots[0]).toMatchObject({
    halfWidth: expect.closeTo(halfWidth, 5),
    halfLength: expect.closeTo(halfLength, 5),
  });
});

// A missing tyre measures 0; 0.51 is just over the widest allowed, 0.29 just under the least
// height.
test.each([
  ['a missing one', car([0.2, 0.6, 0.6], undefined, 3)],
  ['one that is too wide', car([0.2, 0.6, 0.6], [0.51, 0.6, 0.6])],
  ['one that is too flat', car([0.2, 0.6, 0.6], [0.2, 0.29, 0.6])],
])('%s leaves all tyres without a shadow of their own', (_, model) => {
  expect(vehicleInspectionContacts(model)).toEqual([]);
});
