/*
 * Checks which features are read from loaded tiles and under which style layer each is filed,
 * using a fake map that notes every query. Snapshots go through `sourceSurfaceFeatures` as they
 * would for drawing, while green areas and ground lines are read straight from the map.
 */
import {expect, test} from 'vitest';
import type {RendererMap} from '../types.ts';
import {road, square} from './ground.fixture.ts';
import {type RawFeature, worldSourceGroupCache} from './world-source-cache.ts';
import {
  sourceGreenAreas,
  sourceGroundLines,
  sourceSurfaceFeatures,
  sourceSurfaceSnapshot,
} from './world-surface-sources.ts';

const tile = (x: number) => ({z: 14, x, y: 3});
const way = (kind: string, brunnel?: string): RawFeature => ({
  ...road(
    [
      [0, 0],
      [9, 0],
    ],
    {class: kind, brunnel},
  ),
  tile: tile(1),
});
const area = (kind: string, x = 1): RawFeature => ({...square('', 9, {class: kind}), tile: tile(x)});

/**
 * Keyed by source layer, or by the source's own name where the query gives no layer, as for
 * road-details.
 */
const CITY: Record<string, RawFeature[]> = {
  landcover: [area('grass', 2), area('sand')],
  park: [area('whatever')],
  transportation: [way('minor'), way('minor', 'bridge'), way('minor', 'tunnel'), way('path', 'tunnel'), way('rail')],
  water: [area('river'), way('river')],
  'road-details': [way('service'), way('service', 'tunnel')],
};

const MISSING = ['land-use', 'waterway', 'parking-surfaces']; // layers that the style does not have

function mapWith(city = CITY) {
  const asked: string[] = [];
  const map = {
    getLayer: (id: string) => (MISSING.includes(id) ? undefined : {id, source: id === 'roads' ? 'regional' : 'city'}),
    querySourceFeatures(source: string, {sourceLayer = source}: {sourceLayer?: string}) {
      asked.push(`${source}:${sourceLayer}`);
      // `readSource` must turn this into an empty list, or the whole snapshot would fail.
      if (sourceLayer === 'mapped-environment') throw new Error('no such source');
      return city[sourceLayer] ?? [];
    },
  };
  return {map: map as unknown as RendererMap, asked};
}

const read = (map: RendererMap, nearHorizon: boolean) =>
  sourceSurfaceFeatures(sourceSurfaceSnapshot(map, nearHorizon, 0, ''), nearHorizon, worldSourceGroupCache()).map(
    ({layer, properties}) => `${layer.id}: ${properties['class']}`,
  );

// Sand is not a green class, but anything in a park counts. Land use is never asked for, since its
// style layer is missing.
test('seen from above, only green land is read from the tiles', () => {
  const {map, asked} = mapWith();
  expect(read(map, false)).toEqual(['land: grass', 'parks: whatever']);
  expect(asked).toEqual(['city:landcover', 'city:park']);
  expect(sourceGreenAreas(map)).toHaveLength(2);
});

// Rail and the service tunnel drop out as well, and so does the river drawn as a line, because
// water takes polygons only.
test('near the horizon everything is, but for bridges', () => {
  const {map, asked} = mapWith();
  expect(read(map, true)).toEqual([
    ...['land: grass', 'land: sand', 'parks: whatever'],
    ...['roads: minor', 'roads-tunnel: minor', 'paths: path', 'roads-detail: service', 'water: river'],
  ]);
  expect(asked).toContain('regional:transportation');
  expect(sourceGroundLines(map)).toHaveLength(4);
});

// The key counts features per tile, here one and two, so losing a duplicate changes it. The view
// matters only where a feature has no tile.
test('a snapshot names its tiles, in whatever order they come', () => {
  const key = (landcover: RawFeature[], view = '') =>
    sourceSurfaceSnapshot(mapWith({landcover}).map, false, 4, view)?.key;
  const known = key([area('wood', 1), area('wood', 2), area('wood', 2)]);
  expect(key([area('wood', 2), area('wood', 1), area('wood', 2)], 'elsewhere')).toBe(known);
  expect(key([area('wood', 1), area('wood', 2)])).not.toBe(known);
  const placeless = {...area('wood'), tile: undefined};
  expect(key([placeless], 'here')).not.toBe(key([placeless], 'there'));
});
