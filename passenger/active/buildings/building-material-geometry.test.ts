import {expect, test} from 'vitest';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import {buildingMaterialGeometryCache} from './building-material-cache.ts';
import {buildingMaterialGeometry} from './building-material-geometry.ts';
import {BUILDING_MATERIAL_STRIDE, prepareBuildingMaterial} from './building-part-mesh.ts';
import {standingWalls} from './building-roof-walls.ts';
import {box, house, TILE, tileHouse} from './buildings.fixture.ts';

interface Vertex {
  x: number;
  y: number;
  z: number;
  normal: [x: number, y: number, z: number];
  keyVisibility: number;
}

function verticesOf(mesh: Float32Array): Vertex[] {
  return Array.from({length: mesh.length / BUILDING_MATERIAL_STRIDE}, (_, i) => {
    const [x = 0, y = 0, z = 0, nx = 0, ny = 0, nz = 0, , , keyVisibility = 0] = mesh.subarray(
      i * BUILDING_MATERIAL_STRIDE,
    );
    return {x, y, z, normal: [nx, ny, nz], keyVisibility};
  });
}

const wallsOf = (mesh: Float32Array) => verticesOf(mesh).filter(({normal}) => normal[2] === 0);

test('the same houses give the same bytes in any order, whatever the cache has seen before', () => {
  const street = [
    tileHouse(box(4000, 4000, 4060, 4100), TILE, {render_height: 20}),
    tileHouse(box(4060, 4000, 4130, 4100), TILE, {render_height: 4}),
    tileHouse(box(4130, 4010, 4190, 4100), TILE, {render_height: 12}),
    tileHouse(box(4060, 4100, 4200, 4160), TILE, {render_height: 31, render_min_height: 3}),
    house({render_height: 9}, box(500, 60, 520, 90), box(505, 65, 515, 80)),
  ];
  const expected = buildingMaterialGeometry(street);
  expect(expected.roofKeyShadowTriangles).toBeGreaterThan(0);
  expect(expected.roofContactTriangles).toBeGreaterThan(0);

  const cache = buildingMaterialGeometryCache();
  const [first, second, ...others] = street;
  const far = {tier: 'overview', center: fromLocalMetres([0, 0]), radius: 80} as const;
  if (first && second) buildingMaterialGeometry([second, first], cache);
  buildingMaterialGeometry(others, cache, far);
  expect(buildingMaterialGeometry([...street].reverse(), cache)).toEqual(expected);
  const {partMisses, roofMisses} = cache.stats();
  expect(buildingMaterialGeometry(street, cache)).toEqual(expected);
  expect(cache.stats()).toMatchObject({partMisses, roofMisses});
});

test('a view that is larger than the cache still finds in it what it holds', () => {
  const street = Array.from({length: 20}, (_, i) => house({}, box(20 * i, 0, 20 * i + 15, 10)));
  const cache = buildingMaterialGeometryCache(20); // 10 of them parts
  for (const partHits of [0, 10, 20]) {
    buildingMaterialGeometry(street, cache);
    expect(cache.stats()).toMatchObject({parts: 10, partHits});
  }
});

test('copies of a house from two tiles meet in the very same points and overlap nowhere', () => {
  const copy = (across: number, tile = TILE) => {
    const ring = [[8130, 4000] as const, [8260, 4037] as const, [8233, 4119] as const, [8110, 4090] as const];
    return prepareBuildingMaterial(
      tileHouse(
        ring.map(([x, y]) => [x - across, y]),
        tile,
      ),
    );
  };
  const west = copy(0);
  const east = copy(TILE.extent, {...TILE, x: TILE.x + 1});
  if (!west || !east) throw new Error('The house has no mesh');

  const seam = west.materialClip?.east;
  const onSeam = ({walls}: typeof west) =>
    new Set(verticesOf(walls).flatMap(({x, y, z}) => (x === seam ? [`${y} ${z}`] : [])));
  expect(onSeam(west).size).toBe(6); // foot, top and diagonal of two walls
  expect(onSeam(east)).toEqual(onSeam(west));
  const all = ({walls, roof}: typeof west) => [...verticesOf(walls), ...verticesOf(roof)];
  expect(all(west).every(({x}) => x <= (seam ?? 0))).toBe(true);
  expect(all(east).every(({x}) => x >= (seam ?? 0))).toBe(true);
});

test('the line along which a tile cut a house is no wall, and a wall on the tile’s very edge is one', () => {
  const hasEastWall = (east: number) => {
    const part = prepareBuildingMaterial(tileHouse(box(8100, 4000, east, 4100)));
    return part && standingWalls(part.building).some(({normal}) => normal[0] === 1);
  };
  expect([8192, 8352].map(hasEastWall)).toEqual([true, false]);
});

test('walls face away from the house, in its courtyard too and whichever way its rings run', () => {
  const outer = box(0, 0, 40, 30);
  const court = box(10, 10, 30, 20);
  const isBuilt = (x: number, y: number) =>
    x > 0 && x < 40 && y > 0 && y < 30 && !(x > 10 && x < 30 && y > 10 && y < 20);
  for (const rings of [
    [outer, court],
    [[...outer].reverse(), court],
    [outer, [...court].reverse()],
  ]) {
    const walls = wallsOf(buildingMaterialGeometry([house({}, ...rings)]).vertices);
    expect(walls).toHaveLength(48);
    // A step from each corner, out of its wall and a little along towards the middle of the side.
    for (let i = 0; i < walls.length; i += 3) {
      const corners = walls.slice(i, i + 3);
      const middle = (axis: 'x' | 'y') => corners.reduce((sum, corner) => sum + corner[axis] / 3, 0);
      const [nx = 0, ny = 0] = corners[0]?.normal ?? [];
      expect(isBuilt(middle('x') + nx, middle('y') + ny)).toBe(false);
      expect(isBuilt(middle('x') - nx, middle('y') - ny)).toBe(true);
    }
  }
});

test('a rounded corner is shaded as one curve', () => {
  const part = prepareBuildingMaterial(tileHouse(box(4000, 4000, 4100, 4100)));
  const normals = new Map<string, Set<string>>();
  for (const {x, y, normal} of verticesOf(part?.walls ?? new Float32Array())) {
    const place = `${x} ${y}`;
    normals.set(place, (normals.get(place) ?? new Set()).add(normal.map(value => value.toFixed(5)).join()));
  }
  expect(normals.size).toBeGreaterThan(8);
  expect([...normals.values()].every(({size}) => size === 1)).toBe(true);
});

test('ranges name their parts by the sorted keys, those without a mesh included', () => {
  const low = house({render_height: 10}, box(0, 0, 10, 10));
  const broken = house({render_height: 2, render_min_height: 5}, box(0, 0, 10, 10));
  const high = house({render_height: 30}, box(50, 0, 60, 10));
  const {parts, partRanges, vertices} = buildingMaterialGeometry([high, broken, low, high]);
  expect(parts).toBe(3);
  expect(partRanges.map(({keyIndex}) => keyIndex)).toEqual([0, 3, 3, 0, 3, 3]); // walls and roofs, "10" < "2" < "30"
  const last = partRanges.at(-1);
  expect((last?.first ?? 0) + (last?.count ?? 0)).toBe(vertices.length / BUILDING_MATERIAL_STRIDE);
});

test('seen from above, only houses near the place have roof detail, and far ones still shade them', () => {
  const near = house({render_height: 10}, box(0, 0, 20, 20));
  const tower = (render_height: number) => house({render_height}, box(-50, 30, -20, 60)); // to the south-west
  const overview = {tier: 'overview', center: fromLocalMetres([10, 10]), radius: 15} as const;
  const plain = buildingMaterialGeometry([near], null, overview);
  const low = buildingMaterialGeometry([near, tower(40)], null, overview);
  const high = buildingMaterialGeometry([near, tower(90)], null, overview);
  expect(low.roofShoulderTriangles).toBe(plain.roofShoulderTriangles);
  expect(low.roofKeyShadowTriangles).toBe(0);
  expect(high.roofKeyShadowTriangles).toBeGreaterThan(0);
  expect(buildingMaterialGeometry([])).toMatchObject({parts: 0, triangles: 0, partRanges: [], roofRanges: []});
});
