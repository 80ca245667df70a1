import {expect, test} from 'vitest';
import {regionalBuildingSource} from './building-details.ts';

test.each([
  ['/map-tiles/plovdiv/tilejson.json', true],
  ['https://tiles.example/plovdiv.json', true],
  ['//tiles.example/plovdiv.json', false],
  ['/\\tiles.example/plovdiv.json', false],
  ['http://tiles.example/plovdiv.json', false],
  ['https://name:secret@tiles.example/plovdiv.json', false],
  ['tiles', false],
  ['', false],
])('building tiles at "%s" are loaded: %s', (url, loaded) => {
  const source = {type: 'vector', url, attribution: '© Plovdiv'};
  expect(regionalBuildingSource({building_tiles_url: url, attribution: '© Plovdiv'})).toEqual(loaded ? source : null);
});
