/*
 * Checks how PhotoTiles turns arrivals and failures into a coverage label and into requests for
 * another try, and how cityBlend fades the city's picture. The tests play the renderer: they
 * report tiles by hand and move fake time past the 3500 ms retry delay. A small mutable view
 * stands in for the camera, and the label and reload callbacks record what comes out.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {CITY, type LngLatLike, type Rectangle, tileAt} from './photo-areas.ts';
import {cityBlend, type FailedTile, PhotoTiles} from './photo-tiles.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const CENTRE = {lng: 24.7496, lat: 42.1437};

function createTiles({online = true, center = CENTRE as LngLatLike} = {}) {
  // PhotoTiles reads the view through functions at each use, so a test moves the map by assigning
  // to these fields.
  const view = {center, level: 16, bounds: [24.73, 42.13, 24.77, 42.16] as Rectangle};
  const labels: string[] = [];
  const reload = vi.fn<(failed: FailedTile[]) => void>();
  const tiles = new PhotoTiles({
    view: {level: () => view.level, center: () => view.center, bounds: () => view.bounds},
    onCoverage: label => labels.push(label),
    reload,
  });
  tiles.online = online;
  return {tiles, view, labels, reload};
}

test('the label names the best picture under the middle, once for each change', () => {
  const {tiles, view, labels} = createTiles();
  tiles.updateCoverage();
  tiles.pictures.city = true;
  tiles.updateCoverage(); // there, and not shown yet
  tiles.pictures.cityOpacity = 0.5;
  tiles.updateCoverage();
  // The search starts at level 16 and goes down to 10, so a tile of level 13 already counts; the
  // one of level 16 then changes no label.
  tiles.received(tileAt(CENTRE, 13)); // coarser than wanted, and a photograph all the same
  tiles.received(tileAt(CENTRE, 16));
  view.center = {lng: 24.2, lat: 41.7};
  tiles.updateCoverage();
  expect(labels).toEqual(['Снимката се зарежда', 'Sentinel-2 · общ изглед', 'Ортофото · МЗХ', 'Снимката се зарежда']);

  const offline = createTiles({online: false});
  offline.tiles.updateCoverage();
  expect(offline.labels).toEqual(['Няма снимка офлайн']);
});

test('a failed tile is asked for twice more while it is in view', () => {
  const {tiles, view, reload} = createTiles();
  const tile = tileAt(CENTRE, 16);
  const far = tileAt({lng: 24.65, lat: 42.07}, 16);
  // Rounds one and two each lead to a reload; from the third on both retries are spent and the
  // tile counts as lost. The far tile is dropped each time because it does not overlap the view.
  for (let attempt = 0; attempt < 4; attempt++) {
    tiles.failed({tile, from: 'survey'});
    tiles.failed({tile: far, from: 'survey'});
    vi.advanceTimersByTime(3500);
  }
  expect(reload.mock.calls.map(([failed]) => failed.map(one => one.tile))).toEqual([[tile], [tile]]);

  tiles.received(tile); // a new count begins
  tiles.failed({tile, from: 'survey'});
  // The tile is waiting when the view leaves it, so the timer finds nothing visible and reload is
  // not called a third time.
  view.bounds = [24.8, 42.2, 24.82, 42.21];
  vi.advanceTimersByTime(3500);
  expect(reload).toHaveBeenCalledTimes(2);
});

test('tiles that were given up are asked for again once the connection returns', () => {
  const {tiles, labels, reload} = createTiles({online: false});
  const tile = tileAt(CENTRE, 16);
  const fail = () => tiles.failed({tile, from: 'survey'});
  for (let attempt = 0; attempt < 3; attempt++) {
    fail();
    vi.advanceTimersByTime(3500);
  }
  tiles.updateCoverage();
  // Two reloads came from the ordinary retries; clearing them leaves just what the reconnection
  // causes.
  reload.mockClear();
  tiles.reconnected();
  expect(reload.mock.calls).toEqual([[[{tile, from: 'survey'}]]]);
  expect(labels).toEqual(['Няма снимка офлайн', 'Снимката се зарежда']);

  fail();
  vi.advanceTimersByTime(3500);
  expect(reload).toHaveBeenCalledTimes(2); // with all its chances
  // An arrival also takes the tile off the waiting and lost lists, so another reconnection has
  // nothing to ask for.
  tiles.received(tile);
  tiles.reconnected();
  expect(reload).toHaveBeenCalledTimes(2);
});

test('no more than 24 tiles wait for their second chance', () => {
  const {tiles, reload} = createTiles();
  const {x, y} = tileAt(CENTRE, 18);
  // A block of six by five tiles, all within the view: 24 fill the waiting list, and the last six
  // go to the lost ones.
  for (let i = 0; i < 30; i++) tiles.failed({tile: {z: 18, x: x + (i % 6), y: y + Math.floor(i / 6)}, from: 'survey'});
  vi.advanceTimersByTime(3500);
  expect(reload.mock.calls[0]?.[0]).toHaveLength(24);
});

// The smallest gap to the city's border, as a share of the view's width or height, is multiplied
// by five, held between 0 and 1 and rounded to sixteenths. So 0.4375 is 7/16, and a view that
// reaches past the border has a negative gap and gets 0.
test.each<[string, number, number]>([
  ['well inside the city', 0.06, 1],
  ['near its border', 0.12, 0.4375],
  ['beyond it', 0.2, 0],
])('the picture of the city in a view %s', (_, half, shown) => {
  const [west, south, east, north] = CITY.bounds;
  const [lng, lat] = [(west + east) / 2, (south + north) / 2];
  expect(cityBlend([lng - half, lat - half * 0.6, lng + half, lat + half * 0.6])).toBe(shown);
});
