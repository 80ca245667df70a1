/*
 * Checks the path from tree stands to a mesh: an index of parts is made from features, a selection
 * is taken around a centre, and the parts become triangles through a projection that the caller
 * supplies. Limits leave out whole stands, never pieces of them.
 */
import {expect, test} from 'vitest';
import {CENTRE, places, square} from '../ground.fixture.ts';
import {
  CANOPY_EDGE_HEIGHT,
  CANOPY_SYMBOL_HEIGHT,
  canopyMeshGeometry,
  createCanopyIndex,
  visibleCanopyParts,
} from './canopy-geometry.ts';

const stand = (half: number, id?: string, hole = 0) => ({...square('x', half, {kind: 'canopy_area'}, hole), id});
/**
 * Flat metres around `CENTRE`, with the second value growing southwards.
 */
const metres = ([lng, lat]: readonly [number, number]) => [(lng - CENTRE[0]) * 82_500, (CENTRE[1] - lat) * 111_200];

test('a stand is a cap over its trees and a low wall around them, with its clearing open', () => {
  const index = createCanopyIndex([stand(20, 'a', 10)]);
  const {positions, normals, parts, triangles} = canopyMeshGeometry(index, metres);
  expect([parts, triangles]).toEqual([1, positions.length / 9]);
  const corners = Array.from({length: positions.length / 3}, (_, i) => positions.slice(3 * i, 3 * i + 3));
  // The larger of both distances is the same all along a square's edge: 20 on the outer one, 10 on
  // the clearing's.
  const reach = ([x = 0, , z = 0]: Float32Array) => Math.max(Math.abs(x), Math.abs(z));
  for (const corner of corners) {
    expect(reach(corner)).toBeGreaterThan(9.9);
    const [, height = 0] = corner;
    if (reach(corner) > 19.9) expect(height).toBeLessThan(CANOPY_EDGE_HEIGHT + 0.01);
  }
  expect(Math.max(...corners.map(([, height = 0]) => height))).toBeCloseTo(CANOPY_SYMBOL_HEIGHT, 2);
  // Its faces look up and outwards.
  expect(normals.every((value, i) => i % 3 !== 1 || value >= 0)).toBe(true);
});

test('what does not fit is left out whole', () => {
  const [small, large] = createCanopyIndex([stand(5, 'small'), stand(90, 'large')]);
  if (!small || !large) throw new Error('no stands');
  // The large stand exceeds the limit, yet the small one after it is still taken.
  expect(canopyMeshGeometry([small, large, small], metres, {maxTriangles: 200})).toMatchObject({parts: 2, omitted: 1});
  expect(canopyMeshGeometry([small], () => [Number.NaN, 0])).toMatchObject({parts: 0, triangles: 0});

  const huge = {...small, id: 'huge', vertices: 2001};
  // Padded ids sort as text in the order of their numbers. Of 171 stands 160 stay, so 11 are
  // omitted: `huge` and the ten from '160' on.
  const many = Array.from({length: 170}, (_, i) => ({...small, id: String(i).padStart(3, '0')}));
  const selection = visibleCanopyParts([huge, ...many], {center: CENTRE});
  expect([selection.parts.length, selection.omitted, selection.parts.at(-1)?.id]).toEqual([160, 11, '159']);
  expect(visibleCanopyParts(many, {center: CENTRE, quality: 'medium'}).parts).toEqual([]);
  expect(visibleCanopyParts([small], {center: places([900, 0])[0] ?? CENTRE}).parts).toEqual([]);
});

test('a broken ring takes only its own stand along', () => {
  // The first three places alone do not return to their start, which breaks the second polygon.
  const ring = places([0, 0], [9, 0], [9, 9], [0, 0]);
  const geometry = {type: 'MultiPolygon' as const, coordinates: [[ring], [ring.slice(0, 3)]]};
  const feature = {...stand(5), geometry};
  // Without an id the coordinates name the stand, so the feature given twice yields one entry.
  expect(createCanopyIndex([feature, feature]).map(({id}) => id)).toEqual([
    `${JSON.stringify(geometry.coordinates)}:0`,
  ]);
});
