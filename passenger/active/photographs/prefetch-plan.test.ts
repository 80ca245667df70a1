/*
 * Checks the size chosen for photo tiles and the order in which prefetchPlan lists the tiles worth
 * warming. The plans are made for a view two tiles wide and high at level 16, so expected columns
 * and levels can be counted by hand. Small limits show which group comes first, since later groups
 * get what room is left.
 */
import {describe, expect, test} from 'vitest';
import {DETAIL, eastward, type LngLatLike, southward, tileAt, WIDE} from './photo-areas.ts';
import {photoTileSize, prefetchPlan} from './prefetch-plan.ts';

// For ratio 2, 470 / 2 / 8 is 29.375, which rounds to 29 steps of 8, or 232; saving data doubles
// it to 464. Ratio 4 gives 120 and is raised to 128, while 0 and NaN count as 1.
test.each([
  [1, false, 472],
  [1.25, false, 376],
  [2, false, 232],
  [2.625, false, 176],
  [4, false, 128],
  [0, false, 472],
  [Number.NaN, false, 472],
  [2, true, 464],
  [1, true, 512],
])('a tile on a screen of ratio %d (saving data: %s) is %d pixels wide', (ratio, saveData, size) => {
  expect(photoTileSize(ratio, saveData)).toBe(size);
});

describe('the tiles to warm', () => {
  const center = {lng: 24.7496, lat: 42.1437};
  /** A view over so many tiles of level 16, its centre in the middle of one. */
  const plan = (zoom: number, previous: LngLatLike | null = null, limit = 24) => {
    const tile = 360 / 2 ** 16;
    // Mercator tiles span fewer degrees of latitude away from the equator, by the cosine of the
    // latitude.
    const tall = tile * Math.cos((center.lat * Math.PI) / 180);
    const bounds = [center.lng - tile, center.lat - tall, center.lng + tile, center.lat + tall] as const;
    return prefetchPlan({zoom, bounds, center, previous, layers: [WIDE, DETAIL], offset: 0, limit});
  };
  const here = tileAt(center, 16);

  test('lie deeper first, then all round, and are few at the start', () => {
    const first = plan(16, null, 6);
    expect(first).toHaveLength(6);
    // Half the limit of 6 goes to the deeper level, and the ring around the view fills the rest.
    expect(first.map(({z}) => z)).toEqual([17, 17, 17, 16, 16, 16]);
    const [nearest] = first;
    const x = eastward(center.lng) * 2 ** 17;
    const y = southward(center.lat) * 2 ** 17;
    expect(nearest).toEqual({z: 17, x: Math.floor(x), y: Math.floor(y)});
  });

  test('lie ahead of the hand, two rows when it is quick', () => {
    // The earlier centre lies to the west, so the hand moves east and new columns are expected on
    // that side.
    const from = (tiles: number) => ({...center, lng: center.lng - (tiles * 360) / 2 ** 16});
    const columns = (tiles: number) =>
      new Set(plan(16, from(tiles), 8).flatMap(({z, x}) => (z === 16 ? [x - here.x] : [])));
    // The view ends one column east of the centre tile; half a tile of movement adds column 2, and
    // more than one tile adds column 3 too.
    expect(Math.max(...columns(0.5))).toBe(2);
    expect(Math.max(...columns(1.5))).toBe(3);
    expect(plan(16, from(0.5), 8)[0]).toMatchObject({z: 16, x: here.x + 2});
    // A movement below a quarter of a tile adds no row ahead, so the deeper tiles lead.
    expect(plan(16, from(0.2), 8)[0]).toMatchObject({z: 17});
  });

  test('end with the survey', () => {
    // 9.4 rounds to level 9, above where the survey begins; 18.4 rounds to its last level, which
    // has nothing deeper.
    expect(plan(9.4)).toEqual([]);
    expect(new Set(plan(18.4).map(({z}) => z))).toEqual(new Set([18]));
    const abroad = {lng: 23.32, lat: 42.7};
    const bounds = [23.3, 42.69, 23.34, 42.71] as const;
    expect(prefetchPlan({zoom: 14, bounds, center: abroad, layers: [WIDE, DETAIL], offset: 0})).toEqual([]);
  });
});
