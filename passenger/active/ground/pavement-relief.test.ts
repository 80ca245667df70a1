/*
 * Pins down the order of the depth keys that decide which band of a street owns a sample, and the
 * window of depths they are mapped into. The expected numbers follow from the tiers, 9 metres
 * apart, and the range of -2 to 6 metres within each.
 */
import {expect, test} from 'vitest';
import {ROAD_RELIEF_DEPTH, roadReliefDepthKey, roadReliefDepthWindow, roadReliefPaintKeys} from './pavement-relief.ts';

const [CASING, GUTTER, ASPHALT, WALKWAY] = [0, 2, 4, 5];

test('asphalt wins over gutters, gutters over walkways, and those over every kerb outside', () => {
  const strength = [
    roadReliefDepthKey(CASING, -5),
    roadReliefDepthKey(CASING, -0.5),
    roadReliefDepthKey(CASING, 9),
    roadReliefDepthKey(WALKWAY, 1),
    roadReliefDepthKey(GUTTER, -9),
    roadReliefDepthKey(GUTTER, 0.3),
    roadReliefDepthKey(ASPHALT, 0),
  ];
  // The whole span is 3 * 9 + 8 = 35 metres. A gutter at 0.3 gives 2 * 9 + 0.3 + 2 = 20.3; casing
  // at -5 is clamped to -2 and gives 0.
  expect(strength).toEqual([0, 1.5, 8, 9, 18, 20.3, 35].map(metres => expect.closeTo(metres / 35, 10)));
});

test('painting keys of however many triangles stay between the owners', () => {
  for (const triangles of [0, 1, 50_000]) {
    const {walkways, carriageways, gutters} = roadReliefPaintKeys(triangles);
    const last = ([first, step]: readonly [number, number]) => first + step * Math.max(0, triangles - 1);
    const inOrder = [
      ...[roadReliefDepthKey(WALKWAY, 0), walkways[0], last(walkways), roadReliefDepthKey(GUTTER, -9)],
      ...[roadReliefDepthKey(GUTTER, 9), gutters[0], last(carriageways), carriageways[0], 1],
    ];
    expect(inOrder).toEqual([...inOrder].sort((a, b) => a - b));
  }
});

test('keys live above the depths of the houses, where the renderer leaves room', () => {
  expect(roadReliefDepthWindow([0, 0.5])).toEqual([0.505, 0.995]);
  for (const range of [[0, 1], [0, 0], [0, Number.NaN], [0, 1 - ROAD_RELIEF_DEPTH.gap / 2], null]) {
    expect(roadReliefDepthWindow(range)).toBeNull();
  }
});
