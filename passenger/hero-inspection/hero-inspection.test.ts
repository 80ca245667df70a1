/*
 * Checks the drawn copy of a car from three sides: how material names lead to colours, what the
 * copy owns and releases, and how theme and emphasis alter surfaces and lines. The geometry tests
 * call panelBoundaries directly and compare the total length of its lines with figures that can be
 * worked out by hand. Small boxes and planes stand for the car, so each case turns on one rule.
 */
import {
  BoxGeometry,
  type BufferGeometry,
  Color,
  Float32BufferAttribute,
  Group,
  type LineBasicMaterial,
  type LineSegments,
  Mesh,
  type MeshPhysicalMaterial,
  MeshStandardMaterial,
  type Object3D,
  PlaneGeometry,
  SphereGeometry,
  Texture,
} from 'three';
import {expect, test, vi} from 'vitest';
import {makeVehicleInspection} from './hero-inspection.ts';
import {panelBoundaries} from './panel-boundaries.ts';

const PAINT = 'Ioniq taxi lime-green satin paint';
const authored = (name: string, values = {}) => new MeshStandardMaterial({name, ...values});
const meshes = (root: Object3D) =>
  root.getObjectsByProperty('isMesh', true) as Mesh<BufferGeometry, MeshPhysicalMaterial>[];
const hex = ({color}: {color: Color}) => color.getHexString();

// Matching respects case, so "Lime-Green paint" misses the "lime-green" fragment and falls to
// trim, as does an empty name.
test.each([
  ['black panoramic roof and transparent smoked glazing', '#172221'],
  [PAINT, '#5f8637'],
  ['Lime-Green paint', '#0a170f'],
  ['', '#0a170f'],
])('a surface called "%s" is drawn as what it is', (name, night) => {
  // The authored colour equals the expected night tone. Blending the two changes nothing, so the
  // result differs only if the name led to another category.
  const {group, setArchitecture} = makeVehicleInspection(new Mesh(new BoxGeometry(), authored(name, {color: night})));
  // A value that is not finite counts as full emphasis; let through, it would spoil the colour.
  setArchitecture(Number.NaN);
  const [drawn] = meshes(group);
  expect(`#${drawn && hex(drawn.material)}`).toBe(night);
  expect(drawn?.material.name).toBe(`Ostrel inspection ${name || 'surface'}`);
});

test('the copy keeps the moving parts and nothing that the loaded car could take away with it', () => {
  const paint = authored(PAINT, {map: new Texture()});
  const panel = new BoxGeometry();
  const door = new Group().add(new Mesh(panel, paint));
  door.name = 'OstrelBoardingRearDoor';
  // One geometry and one material are used three ways: alone, in a list and inside a named group.
  // The copy must keep that sharing, with one clone for all three meshes.
  const car = new Group().add(new Mesh(panel, paint), new Mesh(panel, [paint, paint]), door);
  const {group, dispose} = makeVehicleInspection(car);

  expect(group.getObjectByName(door.name)).not.toBe(door);
  const [first, second, third] = meshes(group);
  expect([second?.material, third?.material]).toEqual([[first?.material, first?.material], first?.material]);
  expect(new Set(meshes(group).map(({geometry}) => geometry)).size).toBe(1);
  expect([first?.geometry === panel, first?.material.map]).toEqual([false, null]);

  const released = vi.fn();
  first?.geometry.addEventListener('dispose', released);
  first?.material.addEventListener('dispose', released);
  // Gives the group a parent, so that its removal by dispose can be seen.
  new Group().add(group);
  dispose();
  dispose();
  // One event from the geometry and one from the material make two; the second dispose adds none.
  expect([released.mock.calls.length, group.parent, group.children]).toEqual([2, null, []]);
});

test('by day colours and lines change, and emphasis turns the car into a drawing', () => {
  const {group, applyTheme, setArchitecture} = makeVehicleInspection(
    new Mesh(new BoxGeometry(), authored(PAINT, {color: '#ff0000'})),
    {architecture: 0},
  );
  const [body] = meshes(group);
  // The source mesh has no children, so the first child of its copy is the line object.
  const line = body?.children[0] as LineSegments<BufferGeometry, LineBasicMaterial>;
  // At emphasis 0 the studio look keeps all of the authored colour, here pure red.
  expect(body && hex(body.material)).toBe('ff0000');
  applyTheme(1);
  setArchitecture(1);
  // At emphasis 1 the share of authored colour is 1 - 0.72 = 0.28, laid over the daytime body
  // tone. The line opacity is then its full daytime 0.76.
  const expected = new Color('#97b861').lerp(new Color('#ff0000'), 0.28);
  expect(body && hex(body.material)).toBe(expected.getHexString());
  expect([hex(line.material), line.material.opacity]).toEqual(['386c28', 0.76]);
});

test('in the finder emphasis changes the lines alone', () => {
  const source = new Mesh(new BoxGeometry(), authored(PAINT, {color: '#ff0000'}));
  const {group, setArchitecture} = makeVehicleInspection(source, {presentation: 'finder', architecture: 0.72});
  const [body] = meshes(group);
  const line = body?.children[0] as LineSegments<BufferGeometry, LineBasicMaterial>;
  const colour = body && hex(body.material);
  // The factor is 0.12 + 0.88 * 0.72 = 0.7536, applied to the night opacity 0.55; at 0.9 it is
  // 0.912. The body colour holds because the finder look keeps a fixed share of the authored one.
  expect(line.material.opacity).toBeCloseTo(0.55 * 0.7536, 5);
  setArchitecture(0.9);
  expect(line.material.opacity).toBeCloseTo(0.55 * 0.912, 5);
  expect(body && hex(body.material)).toBe(colour);
});

/** Metres that are drawn. */
function drawn(geometry: BufferGeometry): number {
  // panelBoundaries returns null when no line is left, which counts as length zero here.
  const {array = []} = panelBoundaries(geometry)?.getAttribute('position') ?? {};
  let length = 0;
  // Six numbers make one segment: two ends with three coordinates each.
  for (let i = 0; i < array.length; i += 6) {
    length += Math.hypot(...[0, 1, 2].map(axis => (array[i + axis] ?? 0) - (array[i + axis + 3] ?? 0)));
  }
  return Number(length.toFixed(2));
}

/**
 * Three by three cells give the plane inner edges, which must not turn up among the lines.
 */
const upright = (width: number, height: number, top: number) =>
  new PlaneGeometry(width, height, 3, 3).translate(0, top - height / 2, 0);

// The limits are approached from just below: the clip's border is 0.3 m against 0.32, the narrow
// panel 0.16 m wide against 0.17, the low one 0.41 m high against 0.42. The box yields its four
// upper edges alone, since a fold needs one face that looks up and one that does not. The
// tolerance leaves room for the small distance by which lines stand off the surface.
test.each<[string, BufferGeometry, number]>([
  ['the border of an open panel and not its inside', upright(1, 0.5, 1), 3],
  ['the upper rim of a closed box', new BoxGeometry(1, 1, 1), 4],
  ['no line where a surface rounds over', new SphereGeometry(1, 32, 24), 0],
  ['nothing of a clip', upright(0.1, 0.05, 1), 0],
  ['nothing narrow', upright(0.16, 1, 1), 0],
  ['nothing near the road', upright(1, 0.3, 0.41), 0],
])('%s', (_, geometry, length) => {
  expect(drawn(geometry)).toBeCloseTo(length, 1);
});

test('the cabin has no lines, but the roof ends where it begins', () => {
  const plate = new PlaneGeometry(2, 1, 2, 1).translate(0, 1, 0).toNonIndexed();
  const inside = Array.from({length: 12}, (_, vertex) => (plate.getAttribute('position').getX(vertex) > 0 ? 1 : 0));
  // The first six vertices form the left cell, the last six the right. Without an index the cells
  // share no vertices, so those on the middle line can be marked as cabin on one side only.
  const right = inside.map((_, vertex) => (vertex < 6 ? 0 : 1));
  plate.setAttribute('_ostrel_cabin', new Float32BufferAttribute(right, 1));
  // The left square has a border of 4 m. Its middle edge counts because the cabin's triangles are
  // dropped first, which leaves that edge with a single face.
  expect(drawn(plate)).toBe(4);
});

test('only a car can be drawn', () => {
  expect(() => makeVehicleInspection({} as Object3D)).toThrow('actual vehicle object');
});
