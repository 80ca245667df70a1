/*
 * Checks which source features become building parts, when two of them count as the same one, and
 * how the view limits them. The sources are 10 m squares placed in metres from a fixed point, so
 * the expected numbers can be worked out by hand.
 */
import {expect, test} from 'vitest';
import {
  type BuildingSource,
  buildingMaterialFeatureKey,
  visibleBuildingMaterialParts,
  visibleBuildingMaterialRecords,
} from './building-parts.ts';

/**
 * A complete and valid set of tile properties; with it the tile takes part in telling copies
 * apart.
 */
const TILE = {geometry_tile_z: 14, geometry_tile_x: 9318, geometry_tile_y: 6073, geometry_tile_extent: 4096};
const LAT = 42.14;
const NORTH = 1 / 111_320;
/**
 * A degree of longitude is shorter here by the cosine of the latitude, about 0.74, so a metre east
 * takes more degrees than a metre north.
 */
const EAST = NORTH / Math.cos((LAT * Math.PI) / 180);

/** A 10 m square whose south-west corner lies so many metres east and north of the city's centre. */
function square(east = 0, north = 0): number[][] {
  const corners = [
    [0, 0],
    [10, 0],
    [10, 10],
    [0, 10],
    [0, 0],
  ];
  return corners.map(([x = 0, y = 0]) => [24.75 + (east + x) * EAST, LAT + (north + y) * NORTH]);
}

const building = (properties = {}, ...rings: number[][][]): BuildingSource => ({
  properties: {render_height: 10, ...properties},
  geometry: {type: 'Polygon', coordinates: rings.length ? rings : [square()]},
});

// A height of 500 is the last one allowed, the base must lie below the height, and only the
// boolean true hides a building.
test.each([
  [{render_height: 500}, 1],
  [{render_height: 500.01}, 0],
  [{render_min_height: 10}, 0],
  [{render_min_height: -1}, 0],
  [{render_height: '10'}, 0],
  [{hide_3d: true}, 0],
  [{hide_3d: 'true'}, 1],
])('a building with %j gives %d parts', (properties, parts) => {
  expect(visibleBuildingMaterialParts([building(properties)])).toHaveLength(parts);
});

test('one bad position in any ring drops its polygon, and the others stay', () => {
  // In turn: a hole with three positions, a hole with NaN, an outer ring beyond latitude 85, and a
  // polygon without rings.
  const bad = [
    [square(), square().slice(0, 3)],
    [square(), [...square().slice(1), [Number.NaN, LAT]]],
    [[...square().slice(1), [24.75, 85.0001]]],
    [],
  ];
  const source: BuildingSource = {
    properties: {render_height: 10, name: 'Театър'},
    geometry: {type: 'MultiPolygon', coordinates: [...bad, [square(20)], [square(40), square(42)]]},
  };
  const records = visibleBuildingMaterialRecords([source], null, {meshOnly: true});
  expect(records.map(({feature}) => feature.geometry.coordinates.length)).toEqual([1, 2]);
  expect(records[0]?.feature.properties).toEqual({render_height: 10});
  // One snapshot of the properties is made for each source and shared by its polygons.
  expect(records[0]?.feature.properties).toBe(records[1]?.feature.properties);
});

test('copies of a building from two tiles are two parts, repetitions are one', () => {
  const count = (...sources: BuildingSource[]) => visibleBuildingMaterialParts(sources).length;
  expect(count(building(TILE), building({...TILE, name: 'x'}))).toBe(1);
  expect(count(building(TILE), building({...TILE, geometry_tile_x: 9319}))).toBe(2);
  // Without a tile only heights and rings count, so differing ids do not make two parts, and the
  // first source wins.
  expect(count(building({source_feature_id: 'a'}), building({source_feature_id: 'b'}))).toBe(1);
  const [first] = visibleBuildingMaterialParts([building({id: 'a'}), building({id: 'b'})]);
  expect(first?.properties['id']).toBe('a');
});

test('the key names heights, tile and rings, and null where there is no tile', () => {
  const ring = [
    [1, 2],
    [3, 4.5],
    [5, 6],
    [1, 2],
  ];
  const key = '[10,0,false,null,null,null,null,"Polygon",[[[1,2],[3,4.5],[5,6],[1,2]]]]';
  expect(buildingMaterialFeatureKey(building({}, ring))).toBe(key);
  expect(buildingMaterialFeatureKey(building({render_min_height: 0, name: 'x'}, ring))).toBe(key);
  // JSON writes undefined array entries as null, while the base falls back to 0 and the hidden
  // flag to false.
  expect(buildingMaterialFeatureKey({})).toBe('[null,0,false,null,null,null,null,null,null]');
});

test('a building outside the view stays while its shadow falls into it', () => {
  const view = {west: 24.75, south: LAT, east: 24.75 + 100 * EAST, north: LAT + 100 * NORTH};
  const seen = (east: number, north: number, render_height = 60) =>
    visibleBuildingMaterialParts([building({render_height}, square(east, north))], view).length === 1;
  // The square spans -30 to -20 m, and 28.6 m of shadow brings it to 8.6 m, inside the view. From
  // -40 it ends at -1.4 m, just short.
  expect(seen(-30, -30)).toBe(true); // its shadow reaches 28.6 m east and north
  expect(seen(-40, -30)).toBe(false);
  // At 20 m the shadow is a third as long, about 9.5 m, and ends 10.5 m short.
  expect(seen(-30, -30, 20)).toBe(false);
  // Here the shadow falls away from the view, so its length does not help.
  expect(seen(120, 120)).toBe(false);
  // West now lies beyond east, which makes the bounds invalid; they are ignored and even a distant
  // building stays.
  expect(visibleBuildingMaterialParts([building({}, square(500))], {...view, west: 25})).toHaveLength(1);
});
