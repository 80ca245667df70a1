/*
 * Checks the ground mesh by building small scenes around one centre and measuring the triangles
 * that come out. Features are laid out in metres, x to the east and y to the south, so a negative
 * y lies north. Most checks either add up the paved area or count how many layers cover a chosen
 * point, where 0 is bare, 1 is covered once and 2 is an overlap. The plain under everything comes
 * first in the vertices and is cut off before such counts, as it would add a layer everywhere.
 */
import {expect, test} from 'vitest';
import {CENTRE, depthAt, paved, places, road, square, surface} from './ground.fixture.ts';
import type {MetreBounds} from './metre-bounds.ts';
import type {SurfaceFeature} from './surface-features.ts';
import {VERTEX} from './surface-mesh.ts';
import {worldSurfaceGeometryCache} from './world-surface-cache.ts';
import {GROUND_PLANE, type WorldSurfaceBatch, worldSurfaceGeometry} from './world-surface-geometry.ts';

type Options = Parameters<typeof worldSurfaceGeometry>[2];
const build = (features: SurfaceFeature[], options?: Options) => worldSurfaceGeometry(features, CENTRE, options);
/** Without the plain that lies under everything. */
const surfaces = ({vertices}: WorldSurfaceBatch) => vertices.subarray(GROUND_PLANE * VERTEX);

/**
 * The fourth number of each vertex tells its material; the set keeps each value once, without
 * those of the plain.
 */
const materials = ({vertices}: WorldSurfaceBatch) => [
  ...new Set(vertices.filter((_, i) => i % VERTEX === 3 && i >= GROUND_PLANE * VERTEX)),
];

test('an empty view is one plain', () => {
  const batch = build([]);
  expect(batch).toMatchObject({triangles: 2, features: 0, reliefStart: 6, roadStart: 0, reliefTriangles: 0});
  // A square of 24 km; the precision of -2 allows an error of 50 m².
  expect(paved(batch.vertices)).toBeCloseTo(24_000 ** 2, -2);
});

test('a courtyard stays open, and a street is as wide as it is, with round ends', () => {
  // The numbers are half sides: 20 m squared is 400, less a hole of 8 m squared, 64.
  expect(paved(surfaces(build([square('parks', 10, {}, 4)])))).toBeCloseTo(400 - 64, 2);

  const street = surfaces(
    build([
      road([
        [0, 0],
        [50, 0],
      ]),
    ]),
  );
  // A body of 50 by 6 m and two half circles of 3 m radius, about 328 m². The loose precision
  // leaves room for round ends made of flat triangles.
  expect(paved(street)).toBeCloseTo(50 * 6 + Math.PI * 9, 0);
  expect([depthAt(street, [25, 2.9]), depthAt(street, [25, 3.1]), depthAt(street, [52.9, 0.1])]).toEqual([1, 0, 1]);
});

test('a side street ends at the middle of the main road, without a round end across it', () => {
  const main = road(
    [
      [-50, 0],
      [0, 0],
      [50, 0],
    ],
    {class: 'primary', width_m: 10},
  );
  const side = road([
    [0, 0],
    [0, 40],
  ]);
  const {vertices, edges, reliefStart} = build([main, side]);
  const kerbed = vertices.subarray(reliefStart * VERTEX);
  expect(edges.length).toBe(kerbed.length);
  // This point is 1.8 m from the joint, north of it. A round end of the side street, 3 m in
  // radius, would cover it and make 2. South of the joint both streets lie over each other.
  expect(depthAt(kerbed, [1, -1.5])).toBe(1);
  expect(depthAt(kerbed, [1, 1.5])).toBe(2);
  // A wider road that ends there reaches over the narrower one.
  const wide = build([
    road([
      [-50, 0],
      [0, 0],
      [50, 0],
    ]),
    road(
      [
        [0, 0],
        [0, 40],
      ],
      {width_m: 10},
    ),
  ]);
  // The narrow street reaches only 3 m north, so the layer at 4 m is the round end of the wide
  // one, whose radius is 5 m.
  expect(depthAt(wide.vertices.subarray(wide.reliefStart * VERTEX), [1, -4])).toBe(1);
});

test('a promenade fills the space between its houses and stops square, also where the view cuts it', () => {
  const way = {class: 'pedestrian', subclass: 'pedestrian', source_feature_id: 'way:219208076', width_m: undefined};
  const street = road(
    [
      [0, 0],
      [60, 0],
    ],
    way,
    {},
    'paths',
  );
  // 14 m wide, its middle 6 m to the right of the mapped line.
  const ground = (clipBounds?: MetreBounds) => {
    const batch = surfaces(build([street], clipBounds && {clipBounds}));
    return [-2, 0, 12, 14].map(y => depthAt(batch, [30.1, y])).concat(depthAt(batch, [-1, 6.3]));
  };
  // The stone spans y from -1 to 13, so -2 and 14 are bare. The last point lies 1 m before the
  // start, where a round end would show.
  expect(ground()).toEqual([0, 1, 1, 0, 0]);
  // Cut at y = 10, only the point at 12 is left; the last one is also west of the cut.
  expect(ground({west: 0, east: 50, north: 10, south: 50})).toEqual([0, 0, 1, 0, 0]);
});

test('a street that only ends on a promenade stops at its edge', () => {
  const stone = {class: 'pedestrian', width_m: 10, source_feature_id: 'way:1'};
  const promenade = road(
    [
      [0, -50],
      [0, 0],
      [0, 50],
    ],
    stone,
    {},
    'paths',
  );
  const street = road(
    [
      [0, 0],
      [60, 0],
    ],
    {source_feature_id: 'way:2'},
  );
  const depths = (...features: SurfaceFeature[]) => {
    const ground = surfaces(build(features));
    // The promenade is 5 m wide to each side, so these points lie just within and just beyond its
    // edge. One layer at 4.9 means that the street stopped there; two mean that it runs on beneath
    // or over the stone.
    return [4.9, 5.1].map(x => depthAt(ground, [x, 1]));
  };
  expect(depths(promenade, street)).toEqual([1, 1]);
  expect(
    depths(
      promenade,
      street,
      road([
        [0, 0],
        [-60, 0],
      ]),
    ),
  ).toEqual([2, 1]); // it goes on beyond the stone
  expect(
    depths(
      road(
        [
          [0, 0],
          [0, 50],
        ],
        stone,
        {},
        'paths',
      ),
      street,
    ),
  ).toEqual([2, 1]); // or the stone ends here
});

test('a roundabout has a join where its ring closes, and no ends', () => {
  // The remainder makes the last point exactly equal to the first. An angle of a full turn would
  // differ by rounding, and the ring might not count as closed.
  const ring = Array.from({length: 13}, (_, i): [number, number] => {
    const angle = (i % 12) * (Math.PI / 6);
    return [20 * Math.cos(angle), 20 * Math.sin(angle)];
  });
  const {vertices, reliefStart} = build([road(ring)]);
  const kerbed = vertices.subarray(reliefStart * VERTEX);
  const around = (angle: number, radius: number) =>
    depthAt(kerbed, [radius * Math.cos(angle), radius * Math.sin(angle)]);
  // Each outer corner is filled once, the first like all others.
  for (const corner of [0, 1, 5]) expect(around((corner * Math.PI) / 6 + 0.003, 22.9)).toBe(1);
  expect(around(0, 10)).toBe(0);
});

test('streets stop square at the mouth of a tunnel, a footway only where it ends there', () => {
  const tunnel = road(
    [
      [0, 0],
      [0, -50],
    ],
    {brunnel: 'tunnel'},
    {},
    'roads-tunnel',
  );
  const atMouth = (...features: SurfaceFeature[]) => {
    const {vertices, reliefStart} = build([tunnel, ...features]);
    // Just north of the mouth, on the tunnel's side. Round ends of the streets below, 3 m in
    // radius, would reach it even from y = 2, where the end would come to y = -1.
    return depthAt(vertices.subarray(reliefStart * VERTEX), [0.1, -0.4]);
  };
  const footway = road(
    [
      [0, 0],
      [0, 40],
    ],
    {class: 'path', width_m: 2, source_feature_id: 'way:1'},
    {},
    'paths',
  );
  const crossing = road(
    [
      [-30, 5],
      [0, 0],
      [30, 5],
    ],
    {class: 'path', width_m: 1, source_feature_id: 'way:2'},
    {},
    'paths',
  );
  const street = (y: number) =>
    road([
      [0, y],
      [0, 40],
    ]);
  expect(atMouth(street(0))).toBe(0);
  expect(atMouth(street(0.3))).toBe(0); // from another source
  expect(atMouth(street(2))).toBe(0); // cut by its tile
  expect(atMouth(footway)).toBe(0);
  // The crossing way runs through the mouth without ending there. Its line passes 0.41 m from the
  // point, within its half width of 0.5 m, so there is ground.
  expect(atMouth(footway, crossing)).toBeGreaterThan(0);
});

test('pieces of a view meet exactly where it is cut', () => {
  const features = [
    square('parks', 30),
    road([
      [-40, -33],
      [35, 37],
    ]),
  ];
  const clip = (west: number, east: number, north: number, south: number) =>
    surfaces(build(features, {clipBounds: {west, east, north, south}}));
  // All four share the corner at x = 7, y = 3, which cuts both the park and the slanting road. A
  // gap would make the sum smaller than the whole and an overlap would make it larger.
  const quarters = [clip(-100, 7, -100, 3), clip(7, 100, -100, 3), clip(-100, 7, 3, 100), clip(7, 100, 3, 100)];
  const whole = paved(clip(-100, 100, -100, 100));
  expect(quarters.reduce((sum, part) => sum + paved(part), 0)).toBeCloseTo(whole, 1);
  for (const x of quarters[0]?.filter((_, i) => i % VERTEX === 0) ?? []) expect(x).toBeLessThanOrEqual(7);
});

test('a stretch that two tiles have is drawn once, and ways of odd tiles are marked', () => {
  const from = (x: number, ...line: [number, number][]) => road(line, {}, {tile: {z: 14, x, y: 8}});
  const whole = from(4, [0, 0], [50, 0], [100, 0]);
  const {vertices, reliefStart} = build([whole, from(6, [0, 0], [50, 0])]);
  // The piece from 0 to 50 comes from both tiles; drawn twice, it would give 2 here.
  expect(depthAt(vertices.subarray(reliefStart * VERTEX), [25, 1])).toBe(1);
  // A way of an odd tile has half a step added to its material, 3.5 for 3, and only while relief
  // is on.
  expect(materials(build([from(5, [0, 0], [50, 0])]))).toEqual([3.5]);
  expect(materials(build([from(5, [0, 0], [50, 0])], {relief: false}))).toEqual([3]);
});

test('what does not fit is left out whole, streets last', () => {
  const streets = Array.from({length: 30}, (_, i) =>
    road([
      [-50, i * 9],
      [50, i * 9],
    ]),
  );
  const fields = Array.from({length: 30}, (_, i) => square('land-use', 5 + i, {class: 'residential'}));
  const lawns = Array.from({length: 30}, (_, i) => square('land', 5 + i, {class: 'grass'}));
  const few = build([...streets, ...fields, ...lawns], {maxFeatures: 50});
  // Of 90 features 50 may stay: all 30 streets, then 20 areas for the places left.
  expect(few).toMatchObject({features: 50, roads: 30, areas: 20});
  expect(materials(few)).not.toContain(8);
  // The limit holds for the whole mesh, the plain included.
  expect(build(streets, {maxVertices: 500}).vertices.length / VERTEX).toBeLessThanOrEqual(500);
});

test('of too many streets the main ones stay', () => {
  const ways = (kind: string, layer: string) =>
    Array.from({length: 20}, (_, i) =>
      road(
        [
          [-50, i * 9],
          [50, i * 9 + 1],
        ],
        {class: kind, width_m: kind === 'path' ? 2 : 8},
        {},
        layer,
      ),
    );
  // The paths are given first, so keeping the first 25 would lose 15 main streets.
  const few = build([...ways('path', 'paths'), ...ways('primary', 'roads')], {maxFeatures: 25});
  expect(few.features).toBe(25);
  // At x = 0 a main street has its middle at 0.5 m past its row and reaches to 4.5, while a path
  // ends near 1.5. A layer at 3 can therefore only be the main street's.
  for (let i = 0; i < 20; i++) expect(depthAt(surfaces(few), [0, i * 9 + 3])).toBe(1);
});

test('a view that comes back finds its meshes', () => {
  const cache = worldSurfaceGeometryCache();
  const features = [
    square('parks', 30),
    road([
      [-40, -33],
      [35, 37],
    ]),
  ];
  const first = build(features, {cache});
  expect(build(features, {cache}).vertices).toEqual(first.vertices);
  // One entry for each feature: both are missed by the first build and found by the second.
  expect(cache.stats()).toMatchObject({entries: 2, hits: 2, misses: 2});
  // Without the cache and in reverse order, the vertices still come out the same, so the order of
  // the input does not matter.
  expect(build([...features].reverse()).vertices).toEqual(first.vertices);
});

test('geometry that nobody can use is left out', () => {
  const broken = [
    road([[0, 0]]),
    surface('parks', {type: 'Polygon', coordinates: [places([0, 0], [1, 1])]}),
    surface('parks', {type: 'Point', coordinates: [24.75, 42.14]}),
    surface('roads', {
      type: 'LineString',
      coordinates: [
        [24.75, 42.14],
        [24.75, 86],
      ],
    }),
    surface('roads', {
      type: 'LineString',
      coordinates: [
        [Number.NaN, 42.14],
        [24.75, 42],
      ],
    }),
  ];
  // The road of a single point is left out here, since it may still count as one feature; the
  // other four must add no vertex to the plain.
  expect(surfaces(build(broken.slice(1)))).toHaveLength(0);
  expect(build(broken).features).toBeLessThanOrEqual(1);
});
