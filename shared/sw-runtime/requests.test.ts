/*
 * Runs the worker against a simulated server and disk and checks where each answer comes from: the
 * network, the kept files, or a notice made on the spot. The kept files say 'installed' and the
 * server afterwards says 'newer', so the text of an answer tells its source. Tests swap
 * `device.server` to lose the network, stall it or break an answer half way.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {type Asked, createDevice, file, page, redirected, typeOf, VERSION} from './worker.fixture.ts';

const ICON = 'c'.repeat(20);
const CHUNK = '/shared/maps/chunks/road-1.js';
const LISTS = {
  required: ['/', '/app.js', '/icons/passenger-192.png', '/media/menu-film-day.webp'],
  optional: [CHUNK, '/aura.js', '/car.glb'],
  iconVersions: {'/icons/passenger-192.png': ICON},
};
const lost = () => Promise.reject(new TypeError('no network'));
/**
 * The type follows the path without its query, so a versioned address gets the same type as the
 * plain one.
 */
const serve = (text: string) => async (asked: Asked) =>
  file(page(text), {'Content-Type': typeOf(asked.address.split('?')[0] ?? '')});

let device: ReturnType<typeof createDevice>;
beforeEach(async () => {
  device = createDevice();
  device.server = serve('installed');
  device.run({...LISTS, digests: {'/aura.js': '0'.repeat(20), '/car.glb': '0'.repeat(20)}});
  await device.send('install');
  // The chunk is only optional, so it is asked for once while the server still says 'installed';
  // later cases expect that copy.
  await device.request(CHUNK);
  device.server = serve('newer');
});

afterEach(() => void vi.useRealTimers());

/**
 * Gives null when the worker leaves the request to the browser, which differs from an answer with
 * an empty text.
 */
const texts = async (path: string, options = {}) => (await (await device.request(path, options))?.text()) ?? null;

test('the service itself is never answered from here; a page learns when it cannot be reached', async () => {
  // A 500 is still an answer: it goes through unchanged and the page is told nothing. Only a
  // failed fetch is turned into the 503 below.
  device.server = async () => new Response('{"error":"no"}', {status: 500});
  const asking = device.open('/');
  expect((await device.request('/api/rides', {method: 'POST', body: '{}'}))?.status).toBe(500);
  expect(asking.log).toEqual([]);

  device.server = lost;
  const answer = await device.request('/api/rides', {method: 'POST', body: '{}'});
  expect([answer?.status, answer?.headers.get('Cache-Control')]).toEqual([503, 'no-store']);
  expect(await answer?.json()).toMatchObject({code: 'OFFLINE_API', error: expect.stringContaining('Няма връзка')});
  expect(asking.log).toEqual([{type: 'OSTREL_OFFLINE_API'}]);
  expect(device.keeps()).not.toContain('/api/rides');
});

test('a question that the page has given up says nothing about the network', async () => {
  const asking = device.open('/');
  const ending = new AbortController();
  device.server = async () => {
    // The fetch fails here just as it does without a network; only the aborted signal tells the
    // two apart.
    ending.abort();
    throw ending.signal.reason;
  };
  const answer = await device.request('/api/geo/search', {signal: ending.signal}).catch(() => 'given up');
  expect([answer, asking.log]).toEqual(['given up', []]);
});

test('a page learns of a line that stays silent, and still gets the answer when it comes', async () => {
  vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout']});
  const asking = device.open('/');
  device.server = () => new Promise(resolve => setTimeout(resolve, 9000, new Response('late')));
  const asked = device.request('/api/rides');
  await vi.advanceTimersByTimeAsync(7999);
  expect(asking.log).toEqual([]);
  // This reaches 9000 ms, when the answer comes. The page must have been told in between, and the
  // late answer must still arrive whole, so telling the page doesn't end the request.
  await vi.advanceTimersByTimeAsync(1001);
  expect([await (await asked)?.text(), asking.log]).toEqual(['late', [{type: 'OSTREL_OFFLINE_API'}]]);
});

// Each row misses by one thing: an unlisted path, another version, an extra parameter,
// credentials, a method, an icon version other than its own in `iconVersions`, or another origin.
test.each<[string, RequestInit]>([
  ['/unlisted.js', {}],
  [`/app.js?v=${'b'.repeat(20)}`, {}],
  [`/app.js?v=${VERSION}&again=1`, {}],
  ['/app.js', {headers: {Authorization: 'Bearer x'}}],
  ['/app.js', {method: 'POST'}],
  [`/icons/passenger-192.png?v=${'b'.repeat(20)}`, {}],
  ['https://other.test/app.js', {}],
])('%s %j is left to the browser', async (path, options) => {
  expect(await device.request(path, options)).toBeNull();
});

// Each address is asked for twice, with the network and then without. Where the second answer is
// 'newer' too, the first must have taken the place of the installed copy. An address without a
// version, or a forced reload, goes to the server first; the film and the chunk come from the kept
// files even without a version.
test.each<[string, RequestInit, 'installed' | 'newer']>([
  [`/app.js?v=${VERSION}`, {}, 'installed'],
  [`/passenger/app.js?v=${VERSION}`, {}, 'installed'],
  [`/icons/passenger-192.png?v=${ICON}`, {}, 'installed'],
  ['/media/menu-film-day.webp', {}, 'installed'],
  [CHUNK, {}, 'installed'],
  ['/app.js', {}, 'newer'],
  [`/app.js?v=${VERSION}`, {cache: 'reload'}, 'newer'],
])('%s %j comes as it was %s, and without a network as it is kept', async (path, options, expected) => {
  expect(await texts(path, options)).toBe(page(expected));
  device.server = lost;
  expect(await texts(path, options)).toBe(page(expected));
});

test('code of another release reaches no page, and is not kept', async () => {
  expect((await device.request(`/aura.js?v=${VERSION}`))?.type).toBe('error');
  expect(await texts(`/car.glb?v=${VERSION}`)).toBe(page('newer')); // a shape fits any release
  expect(device.keeps()).not.toContain('/car.glb');
  device.server = lost;
  // A lost network gives a 503, while a refused file gives a network error, so the two can be told
  // apart.
  expect((await device.request(`/aura.js?v=${VERSION}`))?.status).toBe(503);
});

const open = (path = '/') => device.request(path, {navigation: true});
/**
 * The whole text is compared: 'installed' shows that the pages seen from the network didn't
 * replace the kept one, and the attribute and the header mark it as opened offline.
 */
const isKeptPage = async (answer: Response | null) => {
  expect(await answer?.text()).toBe(
    `<!doctype html><html data-offline-shell="true" lang="bg" data-asset-version="${VERSION}">installed</HTML>`,
  );
  expect([answer?.status, answer?.headers.get('X-Ostrel-Offline')]).toEqual([200, '1']);
};

test('the page comes from the network, and as it is kept when the network or the server fails', async () => {
  for (const path of ['/', '/?from=icon', '/index.html', '/passenger/']) {
    expect(await (await open(path))?.text()).toBe(page('newer'));
  }
  expect(await open('/install/')).toBeNull();

  device.server = lost;
  await isKeptPage(await open());
  device.server = async () => new Response('', {status: 502});
  await isKeptPage(await open());
  device.server = async () => {
    // Status and headers arrive, then the body fails at the first read. An answer that has begun
    // is therefore not enough to give up the kept page.
    const broken = new ReadableStream({pull: stream => stream.error(new TypeError('cut off'))});
    return new Response(broken, {headers: {'Content-Type': 'text/html'}});
  };
  await isKeptPage(await open());
});

// In the second case the headers come after 7 s and the body never does. The 8 s cover both
// together; a new count from the headers would last until 15 s and fail this test.
test.each([
  ['says nothing', null],
  ['begins late and then stops', 7000],
])('a line that %s has 8 s for the page, then the kept one opens', async (_, begins) => {
  // `performance` is faked too, so that time measured with it moves along with the timers.
  vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout', 'performance']});
  device.server = ({options: {signal}}) =>
    new Promise((answer, reject) => {
      // A real fetch rejects when its signal is aborted; without this the pretended one would hang
      // for good.
      signal?.addEventListener('abort', () => reject(signal.reason));
      if (begins) setTimeout(() => answer(new Response(new ReadableStream())), begins);
    });
  const opening = open();
  // The worker gets to its timers through asynchronous steps. Time moved on before one is set
  // would not count towards it.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  await vi.advanceTimersByTimeAsync(8000);
  vi.useRealTimers();
  await isKeptPage(await opening);
});

test('a page that lies elsewhere is opened there, unless that is this page again', async () => {
  device.server = async () => redirected(file('closed'), '/closed');
  const away = await open();
  expect([away?.status, away?.headers.get('Location')]).toEqual([302, 'https://taxi.test/closed']);

  // The redirect leads to the start page with another query. A browser refuses a redirected answer
  // to a navigation, so the page has to come as a plain one; a 302 could send it round in a
  // circle.
  device.server = async () => redirected(file('here'), '/?lang=bg');
  const here = await open();
  expect([here?.redirected, await here?.text()]).toEqual([false, 'here']);

  // A sign-in page of another origin is no answer of the service, so the kept page opens instead.
  device.server = async () => redirected(file('Wi-Fi: sign in'), 'https://hotel.test/');
  await isKeptPage(await open());
});

test('without anything kept a page says what is missing, and a newer one is not kept among older files', async () => {
  device.disk.clear();
  device.server = lost;
  const notice = await open();
  expect([notice?.status, await notice?.text()]).toEqual([503, expect.stringContaining('Няма интернет връзка')]);

  // The page names another version than the worker's, so it is shown but not kept: later it would
  // open offline beside files of a different release.
  device.server = async () => file(page('newer', 'b'.repeat(20)));
  expect(await (await open())?.text()).toContain('newer');
  expect(device.keeps()).toEqual([]);
  device.server = serve('same');
  await open();
  // A page of the worker's own version fills the empty place again.
  expect(device.keeps()).toEqual(['/']);
});
