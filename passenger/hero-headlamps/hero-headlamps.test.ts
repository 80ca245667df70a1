/*
 * Checks the headlamps on tiny hand-made meshes: which triangles become lenses, how output reaches
 * the materials, and what disposal leaves behind. The helpers build a body from loose triangles
 * and read the lenses back as children of that body.
 */
import {BufferGeometry, Float32BufferAttribute, Group, Mesh, MeshStandardMaterial} from 'three';
import {expect, test, vi} from 'vitest';
import {createHeroHeadlamps} from './hero-headlamps.ts';

/** One triangle for each list of its three corners. */
function body(...triangles: [number, number, number][][]) {
  // No index is set, so every three positions form one triangle and a lens of one triangle counts
  // three positions.
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(triangles.flat(2), 3));
  const material = new MeshStandardMaterial({name: 'Ioniq black panoramic roof and smoked glazing'});
  return new Mesh(geometry, material);
}

const lensAt = (x: number, y = 0.747, z = 1.875): [number, number, number][] => [
  [x, y, z],
  [x + 0.01, y, z],
  [x, y + 0.01, z],
];
const lensesOf = (host: Mesh) => host.children as Mesh<BufferGeometry, MeshStandardMaterial>[];

test('only whole triangles of the two lenses shine', () => {
  const [corner, next] = lensAt(0.809) as [[number, number, number], [number, number, number]];
  // Two triangles qualify, one on each side. The third has two corners in place but its last at y
  // 0.9, and the fourth lies on the centre line.
  const host = body(lensAt(-0.81), lensAt(0.8), [corner, next, [0.8, 0.9, 1.875]], lensAt(0));
  const lamps = createHeroHeadlamps(new Group().add(host), null, {halo: false});
  expect(lamps.count).toBe(2);
  expect(lensesOf(host).map(({geometry}) => geometry.getAttribute('position').count)).toEqual([3, 3]);
});

test('a car that tells where its lamps are is believed', () => {
  const host = body(lensAt(-0.809), lensAt(-0.7, 0.6, 2), lensAt(0.7, 0.6, 2));
  const car = new Group().add(host);
  const lampAnchors = [
    [-0.7, 0.6, 2],
    [0.7, 0.6, 2],
  ];
  // The triangle at -0.809 sits where the first test finds a lens, yet the anchors at ±0.7 must
  // win over it.
  car.userData = {runtime_vehicle_object: true, lampAnchors};
  expect(createHeroHeadlamps(car, null).count).toBe(2);
  expect(lensesOf(host)[0]?.geometry.getAttribute('position').getX(0)).toBeCloseTo(-0.7);
});

test('the beam drives lenses and lamp graphics, of a restyled car too, until the lamps are taken away', () => {
  // This material belongs to a mesh of its own with empty geometry, so it can react only as a lamp
  // graphic, not as a lens.
  const graphics = new MeshStandardMaterial({name: 'Ostrel inspection Ioniq restrained cool-white LED lamps'});
  const host = body(lensAt(0.809));
  const lamps = createHeroHeadlamps(new Group().add(host, new Mesh(new BufferGeometry(), graphics)), null);
  const lens = lensesOf(host)[0];
  const released = vi.fn();
  lens?.material.addEventListener('dispose', released);

  lamps.setOutput(2, -1);
  expect(graphics.emissiveIntensity).toBeCloseTo(6.6);
  expect(lens?.material.color.r).toBe(1);
  lamps.setOutput(0);
  expect(graphics.emissiveIntensity).toBeCloseTo(0.4);

  // The second call must be harmless: the lens material is released once, and the later
  // setOutput(1) leaves the graphics at 0.4.
  lamps.dispose();
  lamps.dispose();
  lamps.setOutput(1);
  expect(released).toHaveBeenCalledTimes(1);
  expect(host.children).toHaveLength(0);
  expect(graphics.emissiveIntensity).toBeCloseTo(0.4);
});
