/*
 * Checks the geometry of the route from its coordinates to the triangles, with all places given in
 * metres on a small local plane. Coordinates become a path that counts its metres, the car's pose
 * becomes a number on that path, and runs of points have their corners rounded before they are
 * turned into vertices. Progress, curve and mesh share those metres, so the expectations compare
 * them throughout. The mesh tests read the flat array back in groups of `STRIDE` floats.
 */
import {describe, expect, test} from 'vitest';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import type {LatLng, LngLat} from '../types.ts';
import {
  type MotionRun,
  type PathPoint,
  routeMotionBounds,
  routeMotionCurve,
  routeMotionPath,
  routeMotionProgress,
  routeMotionVertices,
  STRIDE,
  UNSTARTED,
} from './route-motion-geometry.ts';

type Ground = [x: number, y: number];

const place = (x: number, y: number): LatLng => {
  const [lng, lat] = fromLocalMetres([x, y]);
  return {lng, lat};
};
const route = (...points: Ground[]): LngLat[] => points.map(point => fromLocalMetres(point));

/** A run through these points, measured along them. */
function run(points: number[][], from = 0): MotionRun {
  // The first point has no predecessor, so `px` and `py` fall back to its own place and it gets
  // `from` unchanged. Height adds nothing to the metres, so a deck is as long as the ground below
  // it.
  let metres = from;
  return points.map(([x = 0, y = 0, z = 0], i): PathPoint => {
    const [px = x, py = y] = points[i - 1] ?? [];
    metres += Math.hypot(x - px, y - py);
    return [x, y, z, metres];
  });
}

describe('progress of the car', () => {
  test('a path measures the route and skips positions that repeat', () => {
    const path = routeMotionPath(route([0, 0], [30, 0], [30, 0], [30, 40]));
    expect(path.map(([, , , metres]) => Math.round(metres))).toEqual([0, 30, 70]);
  });

  test.each([
    [24.75, 85],
    [Number.NaN, 42],
    [24.75, Number.NaN],
  ])('a route through [%f, %f] has no path, no mesh and no progress', (lng, lat) => {
    const path = routeMotionPath([...route([0, 0], [50, 0]), [lng, lat]]);
    expect(path).toEqual([]);
    expect(routeMotionVertices(path)).toHaveLength(0);
    expect(routeMotionProgress(path, place(0, 0))).toBe(UNSTARTED);
  });

  test('a car further than 75 m from the route is not on it', () => {
    // Distances are compared as squares: 74 m gives 5476, under the limit of 5625, while 80 m
    // gives 6400.
    const path = routeMotionPath(route([0, 0], [200, 0]));
    expect(routeMotionProgress(path, place(120, 74))).toBeCloseTo(120, 3);
    expect(routeMotionProgress(path, place(120, 80))).toBe(UNSTARTED);
    expect(routeMotionProgress(path, null)).toBe(UNSTARTED);
  });

  test('where the route crosses itself, the car stays on its branch', () => {
    // The place lies at 50 m on the first leg and at 250 m on the last, equally near. The previous
    // progress decides: 60 is closer to 50, 240 to 250. Without one, `UNSTARTED` lies far below
    // both, so the earlier branch wins.
    const path = routeMotionPath(route([0, 0], [100, 0], [100, 50], [50, 50], [50, -50]));
    const crossing = place(50, 0);
    expect(routeMotionProgress(path, crossing)).toBeCloseTo(50, 3);
    expect(routeMotionProgress(path, crossing, 60)).toBeCloseTo(50, 3);
    expect(routeMotionProgress(path, crossing, 240)).toBeCloseTo(250, 3);
  });

  test('a long route is searched by blocks, with the same answer', () => {
    const winding = Array.from({length: 400}, (_, i): Ground => [i * 12, 90 * Math.sin(i / 9)]);
    const path = routeMotionPath(route(...winding));
    const bounds = routeMotionBounds(path);
    // 399 segments in blocks of 32 make 13 boxes, while 64 points are still few enough to go
    // without. Each box reaches 1 m further than a car may be from the route, so skipping its
    // block cannot change the answer; `toBe` asks for the very same number.
    expect(bounds).toHaveLength(13);
    expect(routeMotionBounds(path.slice(0, 64))).toBeNull();
    for (const [x, y] of winding.filter((_, i) => i % 7 === 0)) {
      const car = place(x + 5, y + 40);
      expect(routeMotionProgress(path, car, 0, bounds)).toBe(routeMotionProgress(path, car, 0));
    }
  });
});

describe('corners', () => {
  const corner = (first: number, second: number, turn = 90, raised = 0) => {
    const angle = (turn * Math.PI) / 180;
    return run([
      [0, 0],
      [first, 0, raised],
      [first + second * Math.cos(angle), second * Math.sin(angle)],
    ]);
  };
  // The first two turn too little or too much to get a trim, the third is not flat at its corner,
  // and the last has a leg of only 7 m before its bend.
  const sharp: [string, MotionRun][] = [
    ['a bend', corner(20, 20, 44)],
    ['nearly a U-turn', corner(20, 20, 111)],
    ['on a ramp', corner(20, 20, 90, 0.5)],
    [
      'after a short leg',
      run([
        [0, 0],
        [10, 0],
        [17, 0],
        [17, 20],
        [17, 40],
      ]),
    ],
  ];

  // Two ends and 13 points of the curve make 15. Point 7 is the middle of the curve, a quarter of
  // the entry, half of the corner and a quarter of the exit: with legs of 20 and a trim of 3 that
  // is (19.25, 0.75). Its metres are still 20, because those of entry and exit, 17 and 23, balance
  // around the corner.
  test.each([
    [20, 3],
    [10, 2.5],
  ])('between legs of %i m, a right angle is rounded over %f m', (leg, trim) => {
    const rounded = routeMotionCurve(corner(leg, leg));
    expect(rounded).toHaveLength(15);
    expect(rounded[1]).toEqual([leg - trim, 0, 0, leg - trim].map(metres => expect.closeTo(metres, 9)));
    expect(rounded[13]).toEqual([leg, trim, 0, leg + trim].map(metres => expect.closeTo(metres, 9)));
    expect(rounded[7]).toEqual([leg - trim / 4, trim / 4, 0, leg].map(metres => expect.closeTo(metres, 9)));
  });

  test.each(sharp)('%s stays as it is', (_, given) => {
    expect(routeMotionCurve(given)).toBe(given);
  });

  test('a long route rounds the corners at its head', () => {
    // Stairs of 102 points have 100 right angles. The budget rounds the first 96, each adding 12
    // points, and leaves the last four corners and the end point untouched.
    const steps = Array.from({length: 102}, (_, i) => [Math.ceil(i / 2) * 20, Math.floor(i / 2) * 20]);
    const stairs = run(steps);
    const budget = {remaining: 96};
    const rounded = routeMotionCurve(stairs, budget);
    expect(budget.remaining).toBe(0);
    expect(rounded.length).toBe(102 + 96 * 12);
    expect(rounded.slice(-5)).toEqual(stairs.slice(-5));
  });

  test('a run whose metres fall, or that holds anything else, is dropped', () => {
    const [a, b] = run([
      [0, 0],
      [9, 0],
    ]) as [PathPoint, PathPoint];
    expect(routeMotionCurve([b, a])).toEqual([]);
    expect(routeMotionCurve([a, [1, 2, 3] as unknown as PathPoint])).toEqual([]);
    expect(routeMotionCurve([a, [9, 0, Number.NaN, 9]])).toEqual([]);
  });
});

describe('mesh', () => {
  const vertices = (mesh: Float32Array) =>
    Array.from({length: mesh.length / STRIDE}, (_, i) => Array.from(mesh.slice(i * STRIDE, (i + 1) * STRIDE)));
  // Three of the six vertices of a round end carry a cap, so a ribbon with two ends counts 6.
  const caps = (mesh: Float32Array) => vertices(mesh).filter(([, , , , , , , cap]) => cap !== 0).length;

  test('a straight route is one strip with two round ends, its right edge to the south of an eastward road', () => {
    const mesh = routeMotionVertices(
      run([
        [0, 0],
        [40, 0],
      ]),
    );
    const all = vertices(mesh);
    expect(all).toHaveLength(18);
    expect(all.slice(0, 3)).toEqual([
      [0, 0, 0, 0, -1, 0, -1, 0],
      [40, 0, 0, 0, -1, 40, -1, 0],
      [0, 0, 0, 0, 1, 0, 1, 0],
    ]);
    // The cap vertices of an end are pushed along the road as well as sideways: backwards by 1 at
    // the start, forwards by 1 at the finish.
    expect(all[6]).toEqual([0, 0, 0, -1, -1, 0, -1, -1]);
    expect(all[12]).toEqual([40, 0, 0, 1, -1, 40, -1, 1]);
  });

  test('stretches that meet make one ribbon, whatever their order; only its real ends are round', () => {
    const path = run([
      [0, 0],
      [90, 0],
    ]);
    const ground = run([
      [0, 0],
      [30, 0],
    ]);
    const deck = run(
      [
        [30, 0],
        [45, 0, 4],
        [60, 0],
      ],
      30,
    );
    const rest = run(
      [
        [60, 0],
        [90, 0],
      ],
      60,
    );
    const mesh = routeMotionVertices(path, [deck, rest, ground]);
    expect(vertices(mesh)).toHaveLength(4 * 6 + 12);
    expect(caps(mesh)).toBe(6);

    // A step of 0.1 m is below `SILL`, so the stretches are joined and each joint keeps the higher
    // of its two points. Both sides then share one height at 30 and at 60 m.
    const raised = run(
      [
        [30, 0, 0.1],
        [60, 0, 0.1],
      ],
      30,
    );
    const ribbon = vertices(routeMotionVertices(path, [ground, raised, rest]));
    expect(ribbon.filter(([, , , , , , , cap]) => cap !== 0)).toHaveLength(6);
    // No gap shows the asphalt where the deck begins or ends.
    const heights = (metres: number) => new Set(ribbon.filter(vertex => vertex[5] === metres).map(([, , z]) => z));
    expect([heights(30).size, heights(60).size]).toEqual([1, 1]);
  });

  test('a bend keeps its width, and no hairpin grows a spike', () => {
    // The second vertex is the left edge at the corner, and its offset is in half widths. A right
    // angle needs 1.41; the turn of about 104° would need 1.62 and is capped at 1.5. Straight back
    // is a fold, where the strip ends square with its plain width of 1.
    const reach = (...points: number[][]) => {
      const [, b] = vertices(routeMotionVertices(run(points)));
      return Math.hypot(b?.[3] ?? 0, b?.[4] ?? 0);
    };
    expect(reach([0, 0], [5, 0], [5, 5])).toBeCloseTo(Math.SQRT2, 5);
    expect(reach([0, 0], [5, 0], [4, 4])).toBeCloseTo(1.5, 5);
    expect(reach([0, 0], [5, 0], [0, 0])).toBeCloseTo(1, 5);
  });

  test.each([
    [0, 0],
    [0, 8],
    [10, -70],
  ])('both streets keep their width where the route turns round for %f, %f', (x, y) => {
    const mesh = vertices(
      routeMotionVertices(
        run([
          [0, 0],
          [200, 0],
          [x, y],
        ]),
      ),
    );
    const length = Math.hypot(x - 200, y);
    // The cross product with the street's unit direction leaves the part of the offset that lies
    // across the street, where 1 is half the width. Cap vertices are left out because they also
    // point along it.
    const across = (metres: number, [east, south]: [number, number]) =>
      mesh
        .filter(vertex => vertex[5] === metres && vertex[7] === 0)
        .map(([, , , dx = 0, dy = 0]) => Math.abs(dx * south - dy * east));
    // The fold closes the first street with a round end of its own, besides the route's start and
    // finish: three ends of three cap vertices. The second street gets none where it begins, since
    // its metres start at 200.
    expect(mesh.filter(([, , , , , , , cap]) => cap !== 0)).toHaveLength(9);
    // The first three are the corners of the street that ends there, and then come its round end and the next one's.
    const there = across(200, [1, 0]);
    const back = across(200, [(x - 200) / length, y / length]);
    expect([...there.slice(0, 3), ...back.slice(-3)].every(width => Math.abs(width - 1) < 1e-6)).toBe(true);
  });
});
