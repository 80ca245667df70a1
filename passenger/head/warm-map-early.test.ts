// @vitest-environment happy-dom
import {afterEach, expect, test, vi} from 'vitest';
import {followInstallLink} from './follow-install-link.ts';
import {overviewTile, warmMapEarly} from './warm-map-early.ts';

/**
 * Meets every condition of overviewTile: buildings from zoom 12, a local address with sixteen hex
 * digits, and a centre as longitude, then latitude.
 */
const city = {
  city_buildings_minzoom: 12,
  direct_osm_tiles_url: '/map-tiles/plovdiv/0123456789abcdef/tilejson.json',
  vector_url: '/map-tiles/city/0123456789abcdef/tilejson.json',
  center: [24.7453, 42.1354],
};

afterEach(() => {
  vi.unstubAllGlobals();
  document.head.replaceChildren();
  // A version left behind would make warmMapEarly fetch the engine in later tests too.
  delete document.documentElement.dataset['assetVersion'];
});

test('the tile under the centre is warmed only for the city pack as the map expects it', () => {
  // The column is (24.7453 + 180) / 360 × 8192 ≈ 4659.1, rounded down to 4659.
  expect(overviewTile(city)).toBe('/map-tiles/plovdiv/0123456789abcdef/13/4659/3036.pbf');
  // Each change breaks one condition alone. Longitude 180 would give column 8192, one past the
  // last, and numeric strings are refused, not converted.
  for (const change of [
    {city_buildings_minzoom: 13},
    {direct_osm_tiles_url: 'https://elsewhere.example/map-tiles/plovdiv/0123456789abcdef/tilejson.json'},
    {center: [24.7, 86]},
    {center: [180, 42]},
    {center: ['24.7', '42.1']},
    {center: null},
  ]) {
    expect(overviewTile({...city, ...change})).toBeNull();
  }
});

test('nobody signed in, or storage closed: nothing is asked of the network', () => {
  const request = vi.fn<typeof fetch>();
  expect(warmMapEarly(document, request, () => null)).toBeNull();
  // A read that throws must end like an empty one, without the error reaching the caller.
  expect(
    warmMapEarly(document, request, () => {
      throw new Error('denied');
    }),
  ).toBeNull();
  expect(request).not.toHaveBeenCalled();
  expect(document.head.children).toHaveLength(0);
});

test('a signed-in passenger gets the engine, the configuration, one tile and its description under way', async () => {
  // Twenty hex digits: with a version of any other form the engine is not fetched at all.
  document.documentElement.dataset['assetVersion'] = '0123456789abcdef0123';
  // Only the parts listed after the engine's own name belong to it, so chunk-C must not be
  // fetched.
  document.documentElement.dataset['moduleParts'] = 'other chunk-C, mobility-renderer chunk-A chunk-B';
  const answers: Record<string, () => Response> = {
    '/api/public/config': () => Response.json({active_ride_map: city, map: {}}),
  };
  const asked: string[] = [];
  const request = vi.fn(async (address: RequestInfo | URL) => {
    asked.push(String(address));
    // The map files get a 404 here, which must not disturb the configuration's result.
    return answers[String(address)]?.() ?? new Response(null, {status: 404});
  });
  const fetchModule = vi.fn<typeof fetch>(async () => new Response('module'));
  vi.stubGlobal('fetch', fetchModule);

  const early = warmMapEarly(document, request, () => 'token');

  expect(await early?.config).toEqual({active_ride_map: city, map: {}});
  // The list is complete once the configuration resolves, because the three map files are
  // requested before it is returned.
  expect(asked).toEqual([
    '/api/public/config',
    '/map-tiles/plovdiv/0123456789abcdef/13/4659/3036.pbf',
    '/map-tiles/plovdiv/0123456789abcdef/tilejson.json',
    '/map-tiles/city/0123456789abcdef/tilejson.json',
  ]);
  const preloaded = () =>
    [...document.querySelectorAll('link[rel=modulepreload]')].map(link => link.getAttribute('href'));
  const engine = '/shared/maps/mobility-renderer.js?v=0123456789abcdef0123';
  // The link comes from a later task, and only after the engine and both chunks have been fetched,
  // hence the wait.
  await vi.waitFor(() => expect(preloaded()).toEqual([engine]));
  const modules = fetchModule.mock.calls.map(([address]) => address);
  expect(modules).toEqual([engine, '/shared/maps/chunks/chunk-A.js', '/shared/maps/chunks/chunk-B.js']);
});

test('a configuration that fails, or knows no map, is an empty answer and never an error', async () => {
  const answers = [
    () => Promise.reject(new TypeError('no network')),
    async () => new Response('', {status: 500}),
    async () => new Response('<html>'),
    async () => Response.json({map: {}}),
  ];
  // In order: a rejected request is caught, a 500 is never parsed, HTML fails to parse as JSON,
  // and the last answer lacks active_ride_map.
  for (const answer of answers) expect(await warmMapEarly(document, answer, () => 'token')?.config).toBeNull();
});

test('the installed app’s link leads to its page, and only from the root', () => {
  const replace = vi.fn();
  // The listener is a mock, so this covers the check made at once, not later fragment changes.
  const at = (pathname: string, hash: string) =>
    followInstallLink({location: {pathname, hash, replace} as unknown as Location, addEventListener: vi.fn()});
  at('/passenger/', '#ostrel-app');
  at('/', '#other');
  expect(replace).not.toHaveBeenCalled();
  at('/', '#ostrel-app');
  expect(replace).toHaveBeenCalledWith('/app/');
});
