/*
 * Holds the finished model files to the names, sizes and structure that their readers search for.
 * For each file the bytes are read while the tests are being collected, then parsed once into
 * `document` and flattened by `pieces` into `own`, a list of primitives with their corners in the
 * car's frame. The tests pick from that list by material or by parent node and measure the corners
 * directly. The last test stands apart and unpacks the binary arrays of the small car of the map.
 */
import {readFileSync} from 'node:fs';
import {join} from 'node:path';
import {type Document, type Node, NodeIO, type Primitive} from '@gltf-transform/core';
import {beforeAll, describe, expect, test} from 'vitest';
import {ROOT} from '../../build/page-scripts.ts';
import {FINISHES, PLAIN_FINISHES} from './materials.ts';

/**
 * What every reader of the car models relies on. The files are read as they are served, so a model that was changed by
 * hand or with another tool is held to the same rules.
 */
const file = (name: string) => join(ROOT, 'passenger', name);

interface Piece {
  node: Node;
  primitive: Primitive;
  material: string;
  /** Corners in the car's frame, three numbers each. */
  points: Float64Array;
  indices: ArrayLike<number>;
}

/** Of the car itself; another scene of its file may show it from afar. */
function pieces(document: Document): Piece[] {
  const nodes: Node[] = [];
  document
    .getRoot()
    .getDefaultScene()
    ?.traverse(node => void nodes.push(node));
  return nodes.flatMap(node =>
    (node.getMesh()?.listPrimitives() ?? []).map((primitive): Piece => {
      // The matrix is stored column after column, so places 12 to 14 hold the translation. Nothing
      // else of it is applied, so the corners are right only while no node turns or scales; the
      // test of the moving parts demands that the hinge and the wheels are unturned.
      const [, , , , , , , , , , , , x, y, z] = node.getWorldMatrix();
      const position = primitive.getAttribute('POSITION')?.getArray() ?? [];
      const points = Float64Array.from(
        position as ArrayLike<number>,
        (value, index) => value + ([x, y, z][index % 3] ?? 0),
      );
      const indices = primitive.getIndices()?.getArray() ?? [];
      return {node, primitive, material: primitive.getMaterial()?.getName() ?? '', points, indices};
    }),
  );
}

const corner = ({points}: Piece, index: number) =>
  [points[index * 3] ?? 0, points[index * 3 + 1] ?? 0, points[index * 3 + 2] ?? 0] as const;

function bounds(own: Piece[]) {
  // The limits start inside out, 9 m being more than any of these cars reaches. An empty list
  // therefore gives a size of -18 rather than an error.
  const low = [9, 9, 9];
  const high = [-9, -9, -9];
  for (const {points} of own) {
    points.forEach((value, index) => {
      low[index % 3] = Math.min(low[index % 3] ?? 9, value);
      high[index % 3] = Math.max(high[index % 3] ?? -9, value);
    });
  }
  return {low, high, size: high.map((value, axis) => value - (low[axis] ?? 0))};
}

/**
 * `nose` is half the car's length, `boarding` says that door and wheels are nodes of their own,
 * and `record` that the file carries its measures in its extras.
 */
const PASSENGER = [
  {name: 'passenger-hyundai-ioniq.glb', nose: 2.235, boarding: false, record: false},
  {name: 'passenger-hyundai-boarding.glb', nose: 2.235, boarding: true, record: false},
  {name: 'passenger-toyota-corolla.glb', nose: 2.315, boarding: false, record: true},
  {name: 'passenger-toyota-corolla-boarding.glb', nose: 2.315, boarding: true, record: true},
];

describe.each([...PASSENGER, {name: 'vehicle.glb', nose: 2.35, boarding: false, record: false}])('$name', car => {
  const bytes = readFileSync(file(`models/${car.name}`));
  let document: Document;
  let own: Piece[];
  // Works only inside a test, because `own` is not filled until `beforeAll` has run.
  const of = (material: string) => own.filter(piece => piece.material === material);

  beforeAll(async () => {
    document = await new NodeIO().readBinary(bytes);
    own = pieces(document);
  });

  test('is one plain file that the worker keeps', () => {
    expect(bytes.length).toBeLessThanOrEqual(2 * 1024 * 1024);
    expect(document.getRoot().listExtensionsUsed()).toEqual([]);
    expect(document.getRoot().listBuffers()).toHaveLength(1);
  });

  test('has indexed meshes with normals of length one, and few enough corners for the map', () => {
    for (const {primitive, indices, node} of own) {
      expect(indices.length, node.getName()).toBeGreaterThan(0);
      const normals = primitive.getAttribute('NORMAL')?.getArray() ?? [];
      // Triangles share corners, so each index is looked at once. A missing normal counts as
      // length 0 and fails too.
      for (const index of new Set(Array.from(indices))) {
        const length = Math.hypot(normals[index * 3] ?? 0, normals[index * 3 + 1] ?? 0, normals[index * 3 + 2] ?? 0);
        if (Math.abs(length - 1) > 0.01) throw new Error(`${node.getName()}: normal ${index} has length ${length}`);
      }
    }
    // The sum runs over the whole car, not over each mesh, so that even all pieces joined into one
    // could still be addressed with 16-bit indices.
    expect(own.reduce((sum, {points}) => sum + points.length / 3, 0)).toBeLessThanOrEqual(65_535);
  });

  test('stands on the road, centred, with its bumpers where lights and shadows expect them', () => {
    const {low, high} = bounds(own);
    // Four digits allow 0.05 mm either way, which the models meet because `measured` stretches
    // both ends to the exact length. The three digits below allow half a millimetre.
    expect(high[2]).toBeCloseTo(car.nose, 4);
    expect(low[2]).toBeCloseTo(-car.nose, 4);
    expect(low[1]).toBeCloseTo(0, 3);
    expect(low[0]).toBeCloseTo(-(high[0] ?? 0), 3);
  });

  if (car.name === 'vehicle.glb') {
    test('has the five surfaces of the plain car', () => {
      const names = new Set(own.map(piece => piece.material));
      expect(names).toEqual(new Set(Object.values(PLAIN_FINISHES).map(({name}) => name)));
      expect(bounds(own).size.map(size => Number(size.toFixed(2)))).toEqual([1.9, 1.5, 4.7]);
    });
    // Leaves the describe block while tests are still being collected, so none of those below
    // exist for the plain car.
    return;
  }

  test('names its surfaces as the scenes look for them', () => {
    // The inside of the rear door can be seen only when the door opens, so the files for the map
    // must not contain it.
    const expected = Object.values(FINISHES)
      .map(({name}) => name)
      .filter(name => car.boarding || !name.includes('rear door inner'));
    expect(new Set(own.map(piece => piece.material))).toEqual(new Set(expected));
    for (const material of document.getRoot().listMaterials()) {
      expect(material.getAlphaMode()).toBe(material.getName() === FINISHES.glass.name ? 'BLEND' : 'OPAQUE');
      const lit = /LED lamps|tail lamps|lettering/.test(material.getName());
      // Tested both ways: a lamp that does not glow fails, and so does any other surface that
      // does.
      expect(material.getEmissiveFactor().some(value => value > 0)).toBe(lit);
    }
  });

  test('tells cabin from roof on the black surface, which has no transform of its own', () => {
    const black = of(FINISHES.black.name).filter(({node}) => node.getParentNode()?.getName() === 'Car');
    const marks = black.flatMap(({primitive}) => Array.from(primitive.getAttribute('_OSTREL_CABIN')?.getArray() ?? []));
    expect(new Set(marks)).toEqual(new Set([0, 1]));
    // A black piece hung under the hinge or a wheel would take on that pivot's place and fail
    // here.
    for (const {node} of of(FINISHES.black.name)) {
      expect(node.getWorldTranslation(), node.getName()).toEqual([0, 0, 0]);
    }
  });

  test('has two lit lenses where the headlamps are searched for', () => {
    const anchors: number[][] = car.record
      ? ((document.getRoot().listNodes()[0]?.getExtras()['lampAnchors'] as number[][]) ?? [])
      : [
          [-0.809, 0.747, 1.875],
          [0.809, 0.747, 1.875],
        ];
    expect(anchors).toHaveLength(2);
    for (const [ax = 0, ay = 0, az = 0] of anchors) {
      // With recorded anchors this is a box of 5 cm each way around the anchor. Otherwise it is a
      // fixed zone at the front corner, where the sign of `ax` folds both sides into one: for the
      // anchor at -0.809, an x of -0.8 becomes 0.8 and passes 0.7.
      const inside = ([x, y, z]: readonly [number, number, number]) =>
        car.record
          ? Math.max(Math.abs(x - ax), Math.abs(y - ay), Math.abs(z - az)) < 0.05
          : x * Math.sign(ax) > 0.7 && y > 0.69 && y < 0.81 && z > 1.8;
      const lens = of(FINISHES.black.name).flatMap(piece => {
        const faces: (readonly [number, number, number])[] = [];
        for (let index = 0; index < piece.indices.length; index += 3) {
          const face = [0, 1, 2].map(side => corner(piece, piece.indices[index + side] ?? 0));
          // A triangle counts only with all three corners inside, so larger black faces that
          // merely touch the zone stay out.
          if (face.every(inside)) faces.push(...face);
        }
        return faces;
      });
      // Corners come in threes, so more than six means at least three triangles. The distance
      // below is stricter than the box, whose own corners lie almost 8.7 cm from the anchor.
      expect(lens.length).toBeGreaterThan(6);
      for (const [x, y, z] of lens) expect(Math.hypot(x - ax, y - ay, z - az)).toBeLessThan(0.05);
    }
  });

  test('has a tyre of a real size on every corner', () => {
    const corners = [1, -1].flatMap(side => [1, -1].map(end => ({side, end})));
    for (const {side, end} of corners) {
      const points = of(FINISHES.tyre.name).flatMap(piece =>
        Array.from({length: piece.points.length / 3}, (_, index) => corner(piece, index)),
      );
      // The signs of x and z choose one quarter of the car, which holds a single tyre. If there is
      // none, every extent becomes -18 and fails the ranges below. A radius of 0.3169 gives a
      // height of about 0.634.
      const tyre = points.filter(([x, , z]) => x * side > 0 && z * end > 0);
      const [width = 0, height = 0, length = 0] = [0, 1, 2].map(axis => {
        const values = tyre.map(point => point[axis] ?? 0);
        return values.reduce((a, b) => Math.max(a, b), -9) - values.reduce((a, b) => Math.min(a, b), 9);
      });
      expect(width > 0.08 && width < 0.5).toBe(true);
      expect(height > 0.3 && height < 0.9 && length > 0.3 && length < 0.9).toBe(true);
    }
  });

  test(car.record ? 'brings its own measures' : 'leaves every measure to the readers', () => {
    const extras = document.getRoot().listNodes()[0]?.getExtras();
    if (!car.record) return expect(extras).toEqual({});
    // Further keys are allowed here; the lamp anchors among them are checked by the lens test.
    expect(extras).toMatchObject({
      runtime_vehicle_object: true,
      rollingRadius: 0.3169,
      axleZ: {front: 1.35, rear: -1.35},
    });
  });

  test(car.boarding ? 'has a right rear door on its hinge and four wheels that turn' : 'has no moving parts', () => {
    const nodes = document.getRoot().listNodes();
    const hinges = nodes.filter(node => node.getName() === 'OstrelBoardingRearDoor');
    const wheels = nodes.filter(node => node.getName().startsWith('OstrelBoardingWheel'));
    expect([hinges.length, wheels.length]).toEqual(car.boarding ? [1, 4] : [0, 0]);
    for (const node of [...hinges, ...wheels]) {
      expect(node.getParentNode()?.getName()).toBe('Car');
      expect(node.getRotation()).toEqual([0, 0, 0, 1]);
    }
    const [hinge] = hinges;
    if (!hinge) return;
    const door = bounds(own.filter(({node}) => node.getParentNode() === hinge));
    expect(hinge.getTranslation()[1]).toBe(0);
    expect(door.high[0]).toBeLessThan(-0.4);
    // The nose points to positive z, so the door must lie behind its hinge, with 5 mm to spare:
    // for a hinge at -0.24 it may reach -0.235.
    expect(door.high[2]).toBeLessThanOrEqual((hinge.getTranslation()[2] ?? 0) + 0.005);
    // These names belong to nodes alone, so that a search by name cannot hit a mesh instead of the
    // node that moves.
    for (const mesh of document.getRoot().listMeshes()) expect(mesh.getName()).not.toMatch(/^OstrelBoarding/);
  });
});

test('the small car of the map is packed whole', () => {
  const small = JSON.parse(readFileSync(file('active/city-cars/passenger-fleet-lod.json'), 'utf8'));
  const vertices = Buffer.from(small.vertices, 'base64');
  const indices = Buffer.from(small.indices, 'base64');
  expect(small.sourceSha256).toMatch(/^[0-9a-f]{64}$/);
  // A vertex takes 13 bytes, and a triangle takes 6, as three 16-bit indices.
  expect(vertices.length % 13).toBe(0);
  expect(indices.length % 6).toBe(0);
  const count = vertices.length / 13;
  // The slice copies the bytes to a buffer of their own. A Node buffer may start at an odd offset
  // in a shared pool, and a 16-bit view on that would throw.
  const places = new Uint16Array(indices.buffer.slice(indices.byteOffset, indices.byteOffset + indices.length));
  // Equality shows two things: no index points past the vertices, and the last vertex is in use.
  expect(Math.max(...places)).toBe(count - 1);
  expect(count).toBeLessThan(9000);
  // The number at byte 2 of each vertex is its place along the car in millimetres. The ends may
  // lie anywhere from 2226 to 2244, around the 2.235 m of the full model.
  const lengths = Array.from({length: count}, (_, index) => vertices.readInt16LE(index * 13 + 2));
  expect(Math.abs(Math.min(...lengths) + 2235)).toBeLessThan(10);
  expect(Math.abs(Math.max(...lengths) - 2235)).toBeLessThan(10);
});
