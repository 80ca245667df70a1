/*
 * Checks how a car model becomes the city's vertex and index buffers, and how the compact car is
 * unpacked. The file loader is replaced by a mock, so the models are tiny meshes built here and no
 * car file is fetched. Expected vertices are written out as ten floats each: position, normal,
 * colour, reflection. The cache of loads lives in the module and outlasts a single test, whereas
 * the mock is reset before each.
 */
import {BoxGeometry, BufferGeometry, Float32BufferAttribute, Group, Mesh, MeshStandardMaterial} from 'three';
import {beforeEach, expect, test, vi} from 'vitest';
import {fleetBuffers, fleetDetail, fullFleetIoniq} from './passenger-fleet-detail.ts';
import {cityCarGeometry, decodeFleetMesh} from './passenger-fleet-lod.ts';

/**
 * Hoisted because vitest moves the mock below above the imports, where an ordinary constant would
 * not exist yet.
 */
const load = vi.hoisted(() => vi.fn<(url: string) => Promise<unknown>>());
vi.mock('../vehicle/car-file.ts', () => ({loadCar: load}));
// The void matters: mockReset returns the mock, and vitest would call a function returned from
// this hook as a cleanup.
beforeEach(() => void load.mockReset());

/** A model with its indices and points as they are given. */
function piece(points: number[], indices: number[], values = {}) {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(points, 3));
  // Each normal is (1, 0, 0), so a turned one shows up as (-1, 0, 0).
  geometry.setAttribute(
    'normal',
    new Float32BufferAttribute(
      points.map((_, i) => (i % 3 === 0 ? 1 : 0)),
      3,
    ),
  );
  geometry.setIndex(indices);
  return new Mesh(geometry, new MeshStandardMaterial(values));
}

/**
 * Adding 0 turns -0 into 0, which toEqual would otherwise tell apart.
 */
const rounded = (values: ArrayLike<number>) => Array.from(values, value => Number(value.toFixed(3)) + 0);

test('the nose points to the north of the map, the left side to its west, and unused corners stay out', () => {
  const nose = [0, 0.5, 2];
  const left = [1, 0, 0];
  // The corners name point 2, then 0, then 2 again: the nose becomes vertex 0, the left side
  // vertex 1, and the point of nines is never copied.
  const mesh = piece([...left, 9, 9, 9, ...nose], [2, 0, 2], {color: '#ff8000', roughness: 1});
  mesh.position.y = 0.25;
  const {vertices, indices} = fleetBuffers(new Group().add(mesh));
  expect([...indices]).toEqual([0, 1, 0]);
  expect(rounded(vertices)).toEqual([
    ...[0, -2, 0.75, -1, 0, 0, 1, 0.502, 0, 0.03],
    ...[-1, 0, 0.25, -1, 0, 0, 1, 0.502, 0, 0.03],
  ]);
});

test('a car that its indices cannot count is refused', () => {
  const cloud = (count: number) => {
    const corners = Array.from({length: count}, (_, index) => index);
    return new Group().add(piece(new Array(count * 3).fill(0), corners));
  };
  // 65,535 vertices end at index 65,534, the highest one accepted.
  expect(fleetBuffers(cloud(65_535)).indices.at(-1)).toBe(65_534);
  expect(() => fleetBuffers(cloud(65_536))).toThrow('Fleet Ioniq exceeds its index buffer');
  // A box has indices of its own, so the missing normals are what is refused here.
  const bare = new Mesh(new BoxGeometry().deleteAttribute('normal'), new MeshStandardMaterial());
  expect(() => fleetBuffers(bare)).toThrow('normals');
});

test('a model is loaded once for the page, and again only after a failure', async () => {
  load.mockRejectedValueOnce(new Error('Offline'));
  const first = fleetDetail();
  expect(fullFleetIoniq()).toBe(first);
  await expect(first).rejects.toThrow('Offline');

  // The failed load has left the cache by now, so the next call asks the loader again: two calls
  // in all.
  load.mockResolvedValue({scene: piece([0, 0, 0], [0, 0, 0])});
  const mesh = await fleetDetail();
  expect(await fullFleetIoniq()).toBe(mesh);
  expect(load).toHaveBeenCalledTimes(2);
});

test('the compact car unpacks to metres and stands on its wheels', () => {
  // One packed vertex: -32,768 mm gives -32.768 m, -127 gives -1 and 255 gives 1. Without its
  // first byte, the record is 12 bytes long and is refused.
  const record = Buffer.alloc(13);
  record.writeInt16LE(-32_768, 0);
  record.writeInt8(-127, 6);
  record.writeUInt8(255, 12);
  const {vertices} = decodeFleetMesh({vertices: record.toString('base64'), indices: ''});
  expect(rounded(vertices)).toEqual([-32.768, 0, 0, -1, 0, 0, 0, 0, 0, 1]);
  expect(() => decodeFleetMesh({vertices: record.subarray(1).toString('base64'), indices: ''})).toThrow();

  const car = cityCarGeometry();
  expect(cityCarGeometry()).toBe(car);
  const heights = car.vertices.filter((_, index) => index % 10 === 2);
  expect(heights.reduce((least, height) => Math.min(least, height))).toBeCloseTo(0, 2);
});
