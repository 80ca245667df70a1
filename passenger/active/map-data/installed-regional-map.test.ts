/*
 * These tests pin down when a ride map may start from the tiles that came with the Android shell
 * instead of the revision the server offers. A fake window and a fake `fetch` stand in for the
 * shell, and one base configuration and one pack description match every condition of the startup
 * check. The success case uses them nearly as they are, while the refusal tables change one thing
 * per row. The last tests cover the time limit, the recognition of an installed revision and the
 * note of what was shown.
 */
import {afterEach, expect, test, vi} from 'vitest';
import type {ActiveRideMapConfig} from '../types.ts';
import {
  type InstalledMapScope,
  installedMapRevision,
  installedRegionalStartup,
  rememberRegionalMap,
} from './installed-regional-map.ts';

const INSTALLED = 'aaaa000011112222';
const OFFERED = 'bbbb000011112222';
const STRUCTURES = 'cccc000011112222';
const ROOT = `/map-tiles/plovdiv/${INSTALLED}`;
const BOUNDS: [number, number, number, number] = [24.6, 42.05, 24.9, 42.25];

const config: ActiveRideMapConfig = {
  vector_url: '/basemap.json',
  direct_osm_tiles_url: `/map-tiles/plovdiv/${OFFERED}/tilejson.json`,
  building_tiles_url: `/map-tiles/plovdiv/${OFFERED}/tilejson.json`,
  building_tiles_bounds: BOUNDS,
  city_buildings_minzoom: 12,
  canopy_url: '/canopy.geojson',
  data_freshness: {dataset_version: OFFERED, provider_data_as_of: '2026-01-02T00:00:00Z'},
};
const pack = {
  version: INSTALLED,
  direct_osm_format: 5,
  city_buildings_minzoom: 12,
  road_structures_url: `${ROOT}/road-structures.geojson`,
  road_structures_revision: STRUCTURES,
  bounds: BOUNDS,
};
/**
 * This has exactly the one tile address and the pack fields that `describedPack` compares, so
 * changing a single field is enough to have it turned down.
 */
const description = {tiles: [`${ROOT}/{z}/{x}/{y}.pbf`], ostrel: pack};

/**
 * `version` is `unknown` so that a test can hand in null or a number as the shell's answer. `top`
 * and `self` are the same object, which is what counts as not being in a frame.
 */
function shell(version: unknown = INSTALLED, displayed?: string) {
  const stored: Record<string, string> = displayed ? {kx_displayed_regional_map: displayed} : {};
  const window = {};
  const scope: InstalledMapScope = {
    top: window,
    self: window,
    OstrelRegionalMap: {version: () => version},
    localStorage: {
      getItem: key => stored[key] ?? null,
      setItem: (key, value) => void Object.assign(stored, {[key]: value}),
    },
  };
  return {scope, stored};
}

/**
 * A `Response` body can be read only once, so each call builds a new one.
 */
const answering = (body: unknown, headers: HeadersInit = {'X-Ostrel-Installed-Map': INSTALLED}) =>
  vi.fn(async () => new Response(JSON.stringify(body), {headers}));

afterEach(() => void vi.useRealTimers());

test('a start uses the installed tiles while the offered revision was never shown', async () => {
  // The device has shown some third revision before. Only one equal to the offered revision would
  // stop the installed tiles from being used.
  const {scope} = shell(INSTALLED, STRUCTURES);
  const request = answering(description);
  expect(await installedRegionalStartup(config, {scope, request})).toEqual({
    ...config,
    direct_osm_tiles_url: `${ROOT}/tilejson.json`,
    building_tiles_url: `${ROOT}/tilejson.json`,
    road_structures_url: `${ROOT}/road-structures.geojson`,
    road_structures_revision: STRUCTURES,
    data_freshness: {dataset_version: INSTALLED, provider_data_as_of: null},
  });
  expect(request).toHaveBeenCalledWith(`${ROOT}/tilejson.json`, expect.objectContaining({credentials: 'omit'}));
});

// Each row fails a check that comes before the request. The absolute address, for example, does
// not match the anchored `PACK` pattern and so yields no offered revision.
test.each([
  ['development', {...config, development: true}, shell()],
  ['no city overview', {...config, city_buildings_minzoom: 13}, shell()],
  ['other building tiles', {...config, building_tiles_url: '/other.json'}, shell()],
  ['absolute address', {...config, direct_osm_tiles_url: `https://maps.test${config.direct_osm_tiles_url}`}, shell()],
  ['equal revisions', config, shell(OFFERED)],
  ['offered revision shown before', config, shell(INSTALLED, OFFERED)],
  ['no installed revision', config, shell(null)],
])('%s: the given configuration without a request', async (_, given, {scope}) => {
  const request = answering(description);
  // `toBe` compares identity: the very object that was given has to come back, not an equal copy.
  expect(await installedRegionalStartup(given, {scope, request})).toBe(given);
  expect(request).not.toHaveBeenCalled();
});

// Here the checks before the request pass and the answer is at fault. Bounds are compared as JSON
// text, so the same four numbers nested as two corners differ from the flat list.
test.each([
  ['no header', answering(description, {})],
  ['another revision in the header', answering(description, {'X-Ostrel-Installed-Map': OFFERED})],
  ['no description of the pack', answering({tiles: description.tiles})],
  ['an older format', answering({...description, ostrel: {...pack, direct_osm_format: 4}})],
  ['other bounds', answering({...description, ostrel: {...pack, bounds: [24.6, 42.05, 24.9, 42.26]}})],
  ['bounds as corners', answering({...description, ostrel: {...pack, bounds: [BOUNDS.slice(0, 2), BOUNDS.slice(2)]}})],
  ['a second tile address', answering({...description, tiles: [...description.tiles, '/x']})],
  ['a refusal', vi.fn(async () => new Response('{}', {status: 404}))],
  ['nonsense', vi.fn(async () => new Response('<html>', {headers: {'X-Ostrel-Installed-Map': INSTALLED}}))],
])('an answer with %s keeps the given configuration', async (_, request) => {
  expect(await installedRegionalStartup(config, {scope: shell().scope, request})).toBe(config);
  expect(request).toHaveBeenCalled();
});

test('a start waits 450 ms at most', async () => {
  vi.useFakeTimers();
  // This request never resolves. It rejects only when its signal is aborted, which the startup
  // catches and turns into the given configuration.
  const request = ((_: string, {signal}: RequestInit) =>
    new Promise((_resolve, reject) => signal?.addEventListener('abort', reject))) as typeof fetch;
  const start = installedRegionalStartup(config, {scope: shell().scope, request});
  await vi.advanceTimersByTimeAsync(450);
  expect(await start).toBe(config);
  expect(vi.getTimerCount()).toBe(0);
});

test('only sixteen lower-case digits in the top window are an installed revision', () => {
  expect(installedMapRevision(shell().scope)).toBe(INSTALLED);
  // In turn: upper case, 15 characters, 17 characters, and a number whose 16 digits would fit the
  // pattern but which is not a string.
  for (const version of ['AAAA000011112222', INSTALLED.slice(1), `${INSTALLED}0`, 1234567890123456]) {
    expect(installedMapRevision(shell(version).scope)).toBeNull();
  }
  expect(installedMapRevision({...shell().scope, top: {}})).toBeNull();
  // Here `top` and `self` are both undefined and therefore equal, so it is the absent shell object
  // that leads to null.
  expect(installedMapRevision({})).toBeNull();
});

test('the shown revision is remembered only beside an installed one', () => {
  const {scope, stored} = shell();
  // Without a tile address there is no revision to note, although one is installed.
  rememberRegionalMap({vector_url: '/x'}, scope);
  expect(stored).toEqual({});
  rememberRegionalMap(config, scope);
  expect(stored).toEqual({kx_displayed_regional_map: OFFERED});

  const framed = shell();
  rememberRegionalMap(config, {...framed.scope, top: {}});
  expect(framed.stored).toEqual({});
});
