/*
 * Checks the way of buildings from loaded tiles to the records that can reach the screen: asking
 * for them, sharing them within one task, keeping what was prepared, and testing volumes against a
 * camera. A LoadedCity plays the map, and counts of queries, fan-outs and preparations show what
 * was reused. The cache and sharing tests are sequences in which a step builds on the state left
 * by the one before, so their lines can't be reordered.
 */
import {mat4} from 'gl-matrix';
import {expect, test, vi} from 'vitest';
import {mapResourceBudget} from '../cost/map-resource-budget.ts';
import {
  buildingSourceRecordCache,
  buildingVolumeQuerySnapshot,
  type LoadedBuildingFeature,
  loadedBuildingSourceFeatures,
  renderedBuildingFeatures,
  sharedBuildingSourceAdmission,
  visibleBuildingVolumeRecords,
} from './building-volume-query.ts';
import {box, house} from './buildings.fixture.ts';
import {LoadedCity, loaded, row, tileEvent} from './loaded-city.fixture.ts';

test('the loaded buildings are asked for as the style filters them', () => {
  const city = new LoadedCity();
  city.filters['buildings-3d'] = ['!=', ['get', 'source_feature_id'], 'way:1'];
  loadedBuildingSourceFeatures(city.map);
  expect(city.querySourceFeatures.mock.calls[0]?.[1]).toMatchObject({
    sourceLayer: 'building',
    filter: city.filters['buildings-3d'],
  });
});

test.each([loadedBuildingSourceFeatures, renderedBuildingFeatures])(
  'a building belongs to the tile that carried it, and a curated one keeps sharp corners',
  read => {
    const city = new LoadedCity();
    const named = {geometry_tile_z: 13, geometry_tile_x: 4659, geometry_tile_y: 3036, geometry_tile_extent: 4096};
    const [plain] = row(1);
    city.houses = [loaded(house({}, box(0, 0, 10, 10))), loaded(house({}, box(0, 0, 10, 10)), named), plain as object];
    city.curated = [loaded(house({}, box(0, 0, 10, 10)))];
    const tiles = read(city.map).map(({properties: p}) =>
      ['z', 'x', 'y', 'extent'].map(name => p[`geometry_tile_${name}`]),
    );
    const own = [14, 9318, 6073, 8192];
    // The second house names its tile and extent itself and keeps both; the others get the tile
    // that carried them. The curated one comes last, with half of 8192.
    expect(tiles).toEqual([own, [13, 4659, 3036, 4096], own, [14, 9318, 6073, 4096]]);
  },
);

test('all who ask in one task see the same buildings, and the next task looks again', async () => {
  const city = new LoadedCity();
  city.houses = row(2);
  const seen: unknown[] = [];
  const shadows = sharedBuildingSourceAdmission(city.map, () => seen.push(shadows.read()));
  const coat = sharedBuildingSourceAdmission(city.map, () => seen.push('coat'));
  const first = coat.read();
  expect(seen).toEqual([first]);
  expect(seen[0]).toBe(first);
  // The coat's read queries and tells the shadows, whose own read from inside the callback is the
  // one reuse and tells nobody.
  expect(coat.stats()).toEqual({queries: 1, reuses: 1, fanouts: 1});

  const news = tileEvent();
  coat.invalidate(news);
  shadows.invalidate(news);
  expect(coat.read()).not.toBe(first);
  shadows.release();
  await null;
  // Neither camera nor epoch has changed since the last read; the sample is gone because its
  // microtask ran during the await. With the shadows released nobody is left to tell, so the
  // fan-outs stay at 2.
  coat.read();
  expect(coat.stats()).toMatchObject({queries: 3, fanouts: 2});
  expect(shadows.read()).toEqual([]);
});

const cached = (options: {capacity?: number; maxBytes?: number} = {}) => {
  const prepare = vi.fn((feature: LoadedBuildingFeature) => buildingVolumeQuerySnapshot([feature]));
  const cache = buildingSourceRecordCache(prepare, {resourceBudget: mapResourceBudget(), ...options});
  const city = new LoadedCity();
  city.houses = row(3);
  const read = (revision = 1) => {
    prepare.mockClear();
    const records = cache.read(loadedBuildingSourceFeatures(city.map, {lazy: true}), revision);
    return {records: records.length, prepared: prepare.mock.calls.length};
  };
  return {cache, city, read};
};

test('a building is prepared once for as long as its tile stays the same', () => {
  const {cache, city, read} = cached();
  expect(read()).toEqual({records: 3, prepared: 3});
  const decoded = city.houses.map(each => (each as {decoded: number}).decoded);
  expect(read()).toEqual({records: 3, prepared: 0});
  expect(city.houses.map(each => (each as {decoded: number}).decoded)).toEqual(decoded);

  // The event hands over revision 2, so the read with 2 still finds what a tile elsewhere didn't
  // touch.
  cache.invalidate(tileEvent(9400), 2);
  expect(read(2).prepared).toBe(0);
  cache.invalidate(tileEvent(2 * 9318 + 1, 2 * 6073, 15), 3); // inside the houses' tile
  expect(read(3).prepared).toBe(3);
  cache.invalidate({...tileEvent(), sourceId: 'another'}, 4);
  expect(read(4).prepared).toBe(0);
  cache.invalidate({...tileEvent(), sourceDataChanged: true}, 5);
  expect(read(5).prepared).toBe(3);
  expect(read(6).prepared).toBe(3); // nobody said what had changed

  const [first] = city.houses as {properties: Record<string, unknown>}[];
  // Id, tile and revision stay the same, but the kept height differs, so this one member is
  // replaced.
  if (first) first.properties['render_height'] = 20;
  expect(read(6).prepared).toBe(1);
});

// A capacity of 0 keeps nothing, and 300 bytes are less than the flat 512 in the weight of each
// member.
test.each([{capacity: 0}, {maxBytes: 300}])('without room for it (%j) a building is still answered', options => {
  const {cache, read} = cached(options);
  expect([read(), read()]).toEqual([
    {records: 3, prepared: 3},
    {records: 3, prepared: 3},
  ]);
  expect(cache.stats()).toMatchObject({entries: 0, bytes: 0});
});

test('older regional tiles tell the part in an id, which holds only in its own tile', () => {
  const {city, read} = cached();
  const legacy = (id: string) =>
    loaded(house({}, box(0, 0, 10, 10)), {geometry_source: 'openfreemap-openmaptiles', source_feature_id: id});
  city.houses = [legacy('provider:14/9318/6073:7:3'), legacy('provider:14/9319/6073:7:3'), legacy('way:1')];
  read();
  // The first id names the tile that carries it and is found again as part 3. The second names a
  // neighbouring tile and the third tells no part, so both are prepared at each read.
  expect(read().prepared).toBe(2);
});

test('a steep view keeps a tower whose foot is below the screen, and nothing behind the camera', () => {
  // From 30 m above the ground, looking north and slightly up: y grows to the south.
  const clip = mat4.perspective(mat4.create(), Math.PI / 6, 1, 1, 500);
  mat4.multiply(clip, clip, mat4.lookAt(mat4.create(), [0, 0, 30], [0, -100, 40], [0, 0, 1]));
  const seen = (y: number, render_height: number) =>
    visibleBuildingVolumeRecords(buildingVolumeQuerySnapshot([house({render_height}, box(-5, y - 10, 5, y))]), clip)
      .length;
  // The picture reaches about 9 degrees below the horizon, so 50 to 60 m ahead it begins some 20
  // to 22 m above the ground: a 60 m tower rises into it, a 10 m house stays below. The third is
  // behind the camera, the fourth beyond the far plane at 500 m.
  expect([seen(-50, 60), seen(-50, 10), seen(60, 60), seen(-900, 60)]).toEqual([1, 0, 0, 0]);
  expect(
    visibleBuildingVolumeRecords(buildingVolumeQuerySnapshot([house({}, box(0, 0, 9, 9))]), Array.from(clip).slice(1)),
  ).toEqual([]);
});
