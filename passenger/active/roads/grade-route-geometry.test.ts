/*
 * Checks the geometry of raised roads on small layouts given in metres: how a route is cut into
 * ground and deck stretches, how strips and slabs are built from triangles, and where tunnels get
 * their patches. The roads come from the fixture, and the expected numbers depend on its default
 * road as well as on the constants of the geometry code. Most tests build an index, run one
 * geometry function and read positions or single floats back out of the result.
 */
import type {Position} from 'geojson';
import {describe, expect, test} from 'vitest';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import {routeMotionPath, routeMotionVertices, STRIDE} from '../route/route-motion-geometry.ts';
import {DECK_STRIDE} from './deck-mesh.ts';
import {gradeDeckGeometry} from './grade-deck-geometry.ts';
import {gradeRouteGeometry, gradeRoutePartition} from './grade-route-geometry.ts';
import {indexOf, mappedRoad, places} from './roads.fixture.ts';
import {tunnelEntryContext} from './tunnel-entries.ts';

const metresEast = (line: Position[]) =>
  line.map(position => Math.round(toLocalMetres(position as [number, number])[0]));

describe('a route with bridges', () => {
  const index = indexOf(mappedRoad());

  test('without bridges it is one line on the ground', () => {
    const route = places([0, 0], [50, 0]);
    const {elevated, groundFeature, motionRuns} = gradeRoutePartition({bridges: []}, route);
    expect([elevated, motionRuns]).toEqual([[], null]);
    expect(groundFeature.geometry).toEqual({type: 'LineString', coordinates: route});
    // A single position makes no line, so the feature stays but has no coordinates.
    expect(gradeRoutePartition({bridges: []}, route.slice(1)).groundFeature.geometry.coordinates).toEqual([]);
  });

  test('a route along a deck is cut where it leaves the ground, and its stretches meet', () => {
    const route = places([-60, 0], [-20, 0], [160, 0]);
    const {elevated, groundFeature, motionRuns} = gradeRoutePartition(index, route);
    expect(elevated).toHaveLength(1);
    const {coordinates} = groundFeature.geometry as {coordinates: Position[][]};
    // Cuts fall on samples, at most 2 m apart, where the deck is higher than 0.04 m; so 4 and 97
    // are sample positions. The route's own corner at −20 is kept.
    expect(coordinates.map(metresEast)).toEqual([
      [-60, -20, 4],
      [97, 160],
    ]);
    // The deck's run is stored before the ground that leads up to it, so the runs are sorted by
    // the metres of route at their first point.
    const [ground, deck, rest] = [...(motionRuns ?? [])].sort((a, b) => (a[0]?.[3] ?? 0) - (b[0]?.[3] ?? 0));
    expect(deck?.every(([, , z]) => z > 0.04)).toBe(true);
    expect(ground?.at(-1)?.[3]).toBeCloseTo(deck?.[0]?.[3] ?? 0, 6);
    expect(deck?.at(-1)?.[3]).toBeCloseTo(rest?.[0]?.[3] ?? 0, 6);
    expect(rest?.at(-1)?.[3]).toBeCloseTo(220, 3);
  });

  test('a route below a deck stays on the ground', () => {
    const under = places([50, -100], [50, 100]);
    const {elevated, groundFeature, motionRuns} = gradeRoutePartition(index, under);
    expect(elevated).toEqual([]);
    expect(groundFeature.geometry).toEqual({type: 'LineString', coordinates: under});
    // Null is kept for an index without bridges; here the whole route is one run on the ground.
    expect(motionRuns).toHaveLength(1);
  });

  test('an unusable position breaks the line and adds no metres', () => {
    const route = [
      ...places([0, 300], [50, 300]),
      [Number.NaN, 42] as [number, number],
      ...places([90, 300], [120, 300]),
    ];
    const {groundFeature, motionRuns} = gradeRoutePartition(index, route);
    expect(groundFeature.geometry.type).toBe('MultiLineString');
    // Both segments that touch the NaN are skipped, so the second run starts at the 50 m driven so
    // far, not at 90.
    expect(motionRuns?.[1]?.[0]?.[3]).toBeCloseTo(50, 3);
  });

  test('one strip lies on a deck that the route follows over a bend', () => {
    const bent = indexOf(mappedRoad({}, places([0, 0], [50, 0], [100, 20])));
    const route = places([0, 0], [50, 0], [100, 20]);
    const partition = gradeRoutePartition(bent, route);
    expect(partition.elevated).toHaveLength(2);
    const {parts, vertices} = gradeRouteGeometry(bent, route, 2, 0.08, partition);
    expect(parts).toBe(1);
    const rims = Array.from({length: vertices.length / DECK_STRIDE}, (_, i) => vertices[i * DECK_STRIDE + 6]);
    // Only the middle of a round end has the value 0, once in each of its 12 triangles. Two ends
    // make 24; two unjoined strips would make 48.
    expect(rims.filter(across => across === 0)).toHaveLength(24);
    for (const [width, offset] of [
      [0, 0.08],
      [-1, 0.08],
      [2, Number.NaN],
    ]) {
      expect(gradeRouteGeometry(bent, route, width, offset).parts).toBe(0);
    }
  });

  test('the ribbon rises with the deck and has its round ends at the ends of the route alone', () => {
    const route = places([-60, 0], [160, 0]);
    const mesh = routeMotionVertices(routeMotionPath(route), gradeRoutePartition(index, route).motionRuns);
    const vertices = Array.from({length: mesh.length / STRIDE}, (_, i) => mesh.slice(i * STRIDE, (i + 1) * STRIDE));
    expect(Math.max(...vertices.map(([, , z = 0]) => z))).toBeCloseTo(5, 5);
    expect(vertices.filter(([, , , , , , , cap]) => cap)).toHaveLength(6);
  });
});

describe('the slab of a bridge', () => {
  const faces = (properties: Record<string, unknown>) => {
    const span = (from: number, to: number) => mappedRoad({width_m: 8, ...properties}, places([from, 0], [to, 0]));
    const {bridges, walkways} = indexOf(span(0, 100), span(-50, 0), span(100, 150)); // the first has no ramps
    const {vertices, triangles} = gradeDeckGeometry([...bridges, ...walkways].slice(0, 1));
    const all = Array.from({length: vertices.length / DECK_STRIDE}, (_, i) =>
      Array.from(vertices.slice(i * DECK_STRIDE, (i + 1) * DECK_STRIDE)),
    );
    // Rounded because a Float32Array can't hold 0.8 exactly.
    return {all, triangles, tones: new Set(all.map(vertex => Number(vertex[6]?.toFixed(2))))};
  };

  test('has a road on top, bands, chamfers and sides that face outward', () => {
    const {all, triangles} = faces({});
    // One stretch between two cross-sections: seven quads of two triangles.
    expect(triangles).toBe(14);
    const heights = [...new Set(all.map(([, , z = 0]) => Number(z.toFixed(3))))].sort();
    // The top is at 5, the chamfer ends at 5 − 0.36 × 0.6 = 4.784 and the foot is at 5 − 0.6 =
    // 4.4.
    expect(heights).toEqual([4.4, 4.784, 5]);
    const edges = [...new Set(all.map(([, y = 0]) => Number(Math.abs(y).toFixed(2))))].sort();
    // Half of the 8 m is 4; the inset is capped at 0.55 and the band at 0.24, which leaves 3.45
    // and 3.76.
    expect(edges).toEqual([3.45, 3.76, 4]);
    for (const [, y = 0, , , ny = 0, nz = 0] of all) {
      // Level faces have no outward side. For the others the order of the corners decides the
      // normal's sign, so swapped corners in a quad fail here.
      if (nz > 0.99) continue;
      expect(Math.sign(ny)).toBe(Math.sign(y));
      expect(nz).toBeGreaterThanOrEqual(0);
    }
  });

  test.each([
    [{class: 'primary'}, 1],
    [{class: 'primary', surface: 'sett'}, 17],
    [{class: 'tertiary'}, 2],
    [{class: 'service'}, 3],
    [{class: 'path'}, 0.8],
    [{class: 'path', surface: 'sett'}, 19],
  ])('%j is paved as %f', (properties, tone) => {
    // Sett adds 16 to the material of the road, 1 + 16 = 17. A plain path has the tone of the edge
    // bands, so its set holds three values instead of four.
    expect(faces(properties).tones).toEqual(new Set([tone, 0.8, 0.72, 0.48]));
  });
});

test('a tunnel has a dark patch at each free mouth, no longer than its first stretch', () => {
  const tunnel = {brunnel: 'tunnel', layer: -1, width_m: 10};
  const {features} = tunnelEntryContext(
    indexOf(mappedRoad(tunnel, places([0, 0], [3, 0], [50, 0])), mappedRoad(tunnel, places([50, 0], [90, 0]))),
  );
  const patches = features.map(({geometry}) => metresEast(geometry.coordinates[0] ?? []));
  // The tunnels meet at 50, so only 0 and 90 are free. The first patch stops at 3, where its
  // stretch ends; the other has 40 m of room and takes 7.
  expect(patches).toEqual([
    [0, 3, 3, 0, 0],
    [90, 83, 83, 90, 90],
  ]);
});
