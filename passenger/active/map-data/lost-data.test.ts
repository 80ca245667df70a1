// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {steadyNow} from '../../../shared/steady-clock.ts';
import type {RendererMap} from '../types.ts';
import {recoverLostData} from './lost-data.ts';

/**
 * Vitest moves `vi.mock` above the imports, so the mock that its factory refers to has to be
 * created by `vi.hoisted` before that.
 */
const weak = vi.hoisted(() => vi.fn());
vi.mock('../../../shared/weak-line.ts', () => ({isLineWeak: weak}));

beforeEach(() => {
  vi.useFakeTimers();
  // Set before each test, because the weak line test switches it to true and does not switch it
  // back.
  weak.mockReturnValue(false);
});
afterEach(() => vi.useRealTimers());

interface Tile {
  tileID: ReturnType<typeof tileAt>;
  state: 'loading' | 'loaded' | 'errored';
}

const LAST_ZOOM = 14;

/** One letter names a tile of the source's last zoom, each further one a part of it. */
const tileAt = (key: string) => ({
  key,
  canonical: {z: LAST_ZOOM - 1 + key.length, url: ([folder]: string[]) => folder + key},
  // For example, 'aa' lies at zoom 14 - 1 + 2 = 15, and scaling it to 14 keeps slice(0, 1), the
  // tile 'a'.
  scaledTo: (zoom: number) => tileAt(key.slice(0, zoom - LAST_ZOOM + 1)),
});

/** One vector source whose view is at first two tiles. Like the renderer, it asks for a tile once and keeps what became of it. */
function mapWithTiles() {
  const handlers = new Map<string, Set<(event: object) => void>>();
  const fire = (name: string, event: object) => {
    // Goes over a copy, so handlers added or removed meanwhile do not disturb the round.
    for (const handler of [...(handlers.get(name) ?? [])]) handler(event);
  };
  const there = new Map<string, Tile>();
  const asked: string[] = [];
  const view = ['a', 'b'];
  const source = {
    type: 'vector',
    url: '/tiles.json',
    setUrl: vi.fn(),
    tiles: ['/'],
    maxzoom: LAST_ZOOM,
    map: {getPixelRatio: () => 2},
  };
  const tiles = {
    used: true,
    _sourceErrored: false,
    getSource: () => source,
    // A failed tile counts as loaded, since nothing is on its way for it any more.
    loaded: () => [...there.values()].every(({state}) => state !== 'loading'),
    _inViewTiles: {getAllTiles: () => [...there.values()]},
    _removeTile: (key: string) => there.delete(key),
    update() {
      for (const key of view) {
        // A tile that failed is still there and is skipped too. Only `_removeTile` followed by
        // `update` makes the source ask for it again.
        if (there.has(key)) continue;
        const tile: Tile = {tileID: tileAt(key), state: 'loading'};
        there.set(key, tile);
        asked.push(key);
        fire('sourcedataloading', {tile});
      }
    },
  };
  const map = {
    on: (name: string, handler: () => void) => handlers.set(name, (handlers.get(name) ?? new Set()).add(handler)),
    off: (name: string, handler: () => void) => handlers.get(name)?.delete(handler),
    getSource: () => source,
    style: {tileManagers: {city: tiles}},
  } as unknown as RendererMap;
  // The state is set before the event fires. A failure reaches the recovery as 'error' and an
  // arrival as 'sourcedata'; a key that is not there is ignored.
  const answer = (key: string, state: Tile['state']) => {
    const tile = there.get(key);
    if (!tile) return;
    tile.state = state;
    fire(state === 'errored' ? 'error' : 'sourcedata', {tile, source});
  };
  /** The page's own data, such as the car that it follows, are made into tiles too. */
  const drawCar = () => {
    // This tile also gets a start time through 'sourcedataloading', so only the type of its source
    // keeps it from counting as a sign of life from the line.
    const tile = {tileID: {key: 'car'}, state: 'loaded'};
    fire('sourcedataloading', {tile});
    fire('sourcedata', {tile, source: {type: 'geojson'}});
  };
  // Reading `asked()` empties the list, so each call tells only what was asked for since the last
  // one. Some tests call it just for that.
  return {map, tiles, source, view, answer, drawCar, asked: () => asked.splice(0).join('')};
}

test('what the service refuses is asked for ever more rarely, and at once when the connection is back', async () => {
  const {map, tiles, answer, asked} = mapWithTiles();
  const lost = recoverLostData(map, () => true);
  tiles.update();
  answer('a', 'loaded');
  answer('b', 'errored');
  expect(asked()).toBe('ab');

  const times: number[] = [];
  for (let second = 0.5; second <= 120; second += 0.5) {
    await vi.advanceTimersByTimeAsync(500);
    if (asked() === 'b') times.push(second);
    expect(lost.missing).toBe(true); // also while it is on its way again
    answer('b', 'errored');
  }
  // The gaps double from half a second, 0.5, 1, 2, 4, 8, 16, until the limit of 20 s holds: 32,
  // 52, 72 and so on.
  expect(times).toEqual([0.5, 1, 2, 4, 8, 16, 32, 52, 72, 92, 112]);

  lost.reconnected();
  expect(asked()).toBe('b');
  answer('b', 'loaded');
  expect(lost.missing).toBe(false);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(asked()).toBe('');
});

test('a tile that never answers is given up, one behind a slow line is not', async () => {
  const {map, tiles, answer, drawCar, asked} = mapWithTiles();
  recoverLostData(map, () => true);
  tiles.update();
  // Tile 'a' arrives at 19 s. That is news from the line, so 'b', asked for at 0 s, may stay
  // silent until 39 s instead of 20 s.
  await vi.advanceTimersByTimeAsync(19_000);
  answer('a', 'loaded');
  asked();
  await vi.advanceTimersByTimeAsync(19_000);
  expect(asked()).toBe('');
  drawCar();
  await vi.advanceTimersByTimeAsync(21_000);
  expect(asked()).toBe('b');
});

test('what is asked for once the line gives answers again is given up as soon as at first', async () => {
  const {map, tiles, view, answer, asked} = mapWithTiles();
  recoverLostData(map, () => true);
  tiles.update();
  // Nothing arrives for so long that the patience doubles from 20 s to its limit of 160 s. The
  // answers that follow took longer than 20 s and leave it there.
  await vi.advanceTimersByTimeAsync(300_000);
  answer('a', 'loaded');
  answer('b', 'loaded');
  asked();
  await vi.advanceTimersByTimeAsync(170_000);
  expect(asked()).toBe('');
  view.push('c');
  tiles.update();
  // This answer comes at once, in less than 20 s, and so sets the patience back. Tile 'd' is then
  // given up after 20 s and not after 160 s.
  answer('c', 'loaded');
  view.push('d');
  tiles.update();
  asked();
  await vi.advanceTimersByTimeAsync(21_000);
  expect(asked()).toBe('d');
});

test('an answer that waited for a sleeping page is read before the question is put again', async () => {
  const {map, tiles, answer, asked} = mapWithTiles();
  let seen = true;
  const lost = recoverLostData(map, () => seen);
  tiles.update();
  asked();
  seen = false;
  await vi.advanceTimersByTimeAsync(60_000);
  seen = true;
  // Both tiles have been silent for 60 s, but `wake` asks at once only for what failed. The look
  // at tiles on their way comes 3 s later, by which time 'a' has been read and counts as news.
  lost.wake();
  answer('a', 'loaded');
  expect(asked()).toBe('');
  await vi.advanceTimersByTimeAsync(24_000);
  expect(asked()).toBe('b'); // the line did not survive
});

test('what a phone was asking for when it fell asleep is asked for again soon after it wakes', async () => {
  const {map, tiles, answer, asked} = mapWithTiles();
  const lost = recoverLostData(map, () => true);
  tiles.update();
  // The two rounds wake in different ways: a failure that arrives brings a look after 500 ms,
  // `wake` one after 3 s. Either look finds the other requests ten minutes old and gives them up
  // as well.
  for (const [wake, within] of [
    [() => answer('a', 'errored'), 500],
    [lost.wake, 3000],
  ] as const) {
    expect(asked()).toBe('ab');
    await vi.advanceTimersByTimeAsync(1000);
    vi.setSystemTime(Date.now() + 600_000); // timers stood still
    wake();
    await vi.advanceTimersByTimeAsync(within);
  }
  expect(asked()).toBe('ab');
});

test('a hidden map asks for nothing until it is seen, then also for the description of its tiles', async () => {
  const {map, tiles, source} = mapWithTiles();
  let seen = false;
  const lost = recoverLostData(map, () => seen);
  // With this set, the recovery asks for the description through `setUrl` instead of asking for
  // single tiles.
  tiles._sourceErrored = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(source.setUrl).not.toHaveBeenCalled();
  seen = true;
  lost.wake();
  // Stopping right after `wake` shows that the question was put within that call and not by a
  // timer.
  lost.stop();
  expect(source.setUrl.mock.calls).toEqual([['/tiles.json']]);
});

/** As the renderer's worker tells it. */
const bytesOf = (key: string, asked: number) => ({address: new URL(`/${key}`, document.baseURI).href, asked});

test('a tile that still arrives is never given up, nor one that may wait for it; one that gets nothing beside it is', async () => {
  const {map, tiles, view, asked} = mapWithTiles();
  const lost = recoverLostData(map, () => true);
  tiles.update();
  const first = steadyNow();
  await vi.advanceTimersByTimeAsync(1000);
  view.push('c');
  tiles.update();
  expect(asked()).toBe('abc');
  // Bytes for 'a' come every 10 s. They shelter 'c', which was asked for a second later, but not
  // 'b', asked for at the same moment: only strictly older requests count as being ahead.
  for (let second = 0; second < 90; second += 10) {
    lost.moved(bytesOf('a', first));
    await vi.advanceTimersByTimeAsync(10_000);
    if (second === 10) expect(asked()).toBe('b');
  }
  expect(asked()).not.toMatch(/[ac]/);
  // The last bytes came at 81 s, so at 251 s the silence has lasted 170 s, longer than even the
  // greatest patience.
  await vi.advanceTimersByTimeAsync(160_000);
  expect(asked()).toContain('a');
});

test('a tile lives as long as the coarser one arrives that it is cut out of', async () => {
  const {map, tiles, view, asked} = mapWithTiles();
  const lost = recoverLostData(map, () => true);
  // Both tiles are one zoom closer than the source's last. The bytes of 'a' therefore keep 'aa'
  // alive, while 'bb' belongs to the address of 'b', for which nothing comes.
  view.splice(0, 2, 'aa', 'bb');
  tiles.update();
  const first = steadyNow();
  expect(asked()).toBe('aabb');
  for (let second = 0; second < 30; second++) {
    lost.moved(bytesOf('a', first));
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(asked()).toBe('bb');
});

test.each([
  {line: 'lost what was on its way', moves: null, afterLoss: true, again: 'ab'},
  {line: 'brings only what was asked for since', moves: 100, afterLoss: true, again: 'ab'},
  {line: 'goes on with one of them', moves: -100, afterLoss: true, again: ''},
  {line: 'was never lost', moves: null, afterLoss: false, again: ''},
])('a connection that is back and $line: “$again” is asked for again', async ({moves, afterLoss, again}) => {
  const {map, tiles, asked} = mapWithTiles();
  const lost = recoverLostData(map, () => true);
  tiles.update();
  asked();
  await vi.advanceTimersByTimeAsync(10_000);
  lost.reconnected(afterLoss);
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked()).toBe('');
  // The connection came back 2 s ago, so `moves` is the time of the request relative to that. With
  // -100 it is older than the return, which proves that the line survived; with 100 it proves
  // nothing.
  if (moves !== null) lost.moved(bytesOf('other', steadyNow() - 2000 + moves));
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked()).toBe(again);
});

test('on a weak line, what was asked for just before the connection is back may wait behind larger answers', async () => {
  weak.mockReturnValue(true);
  const {map, tiles, asked} = mapWithTiles();
  const lost = recoverLostData(map, () => true);
  tiles.update();
  asked();
  await vi.advanceTimersByTimeAsync(1000);
  lost.reconnected();
  // By now 9 s have passed since the tiles were asked for, less than the 10 s that an answer may
  // queue on a weak line. On a good line they would have been given up 3 s after the return.
  await vi.advanceTimersByTimeAsync(8000);
  expect(asked()).toBe('');
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked()).toBe('ab');
});

test('only what failed must come past the stores', async () => {
  const {map, tiles, answer} = mapWithTiles();
  const lost = recoverLostData(map, () => true);
  tiles.update();
  const past: boolean[] = [];
  // Registered after the first requests, so it sees only repeated ones. `asking` has to be read
  // while the event fires, because it is false again as soon as the question has been put.
  map.on('sourcedataloading', () => past.push(lost.asking));
  answer('a', 'errored');
  await vi.advanceTimersByTimeAsync(500);
  expect(past.splice(0)).toEqual([true]);
  await vi.advanceTimersByTimeAsync(25_000);
  // Both tiles were now given up for their silence. They did not fail, so a stored answer is still
  // good enough for them.
  expect(past).toEqual([false, false]);
});
