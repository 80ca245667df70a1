/*
 * Checks the weights that depend on zoom alone, then the transition that follows them over time.
 * The transition tests feed it made-up frame times, mostly 16 ms apart, so each expected weight
 * can be worked out from its 110 ms time constant.
 */
import {expect, test} from 'vitest';
import {
  cityOverviewEnabled,
  passengerCityDetailWeight,
  passengerCityFurnitureWeight,
  passengerDetailTransition,
} from './scene-detail.ts';

test('the close city fades in over its own zooms, in 3D only', () => {
  expect(passengerCityDetailWeight(16.8)).toBe(0);
  expect(passengerCityDetailWeight(17)).toBeCloseTo(0.5, 10);
  expect(passengerCityDetailWeight(17.2)).toBeCloseTo(1, 10);
  expect(passengerCityDetailWeight(19)).toBe(1);
  expect(passengerCityDetailWeight(19, '2d')).toBe(0);
  expect(passengerCityDetailWeight(Number.NaN)).toBe(0);
  // Furniture fades between 17.5 and 17.85, so 17.675 is halfway: 0.175 / 0.35 = 0.5.
  expect([17.5, 17.675, 18].map(passengerCityFurnitureWeight)).toEqual([0, expect.closeTo(0.5, 10), 1]);
});

test('only tiles from zoom 12 carry the city overview', () => {
  const direct_osm_tiles_url = '/tiles.json';
  expect(cityOverviewEnabled({direct_osm_tiles_url, city_buildings_minzoom: 12})).toBe(true);
  expect(cityOverviewEnabled({direct_osm_tiles_url, city_buildings_minzoom: 13})).toBe(false);
  expect(cityOverviewEnabled({city_buildings_minzoom: 12})).toBe(false);
});

test('detail waits for its layers, then fades in frame by frame however long a frame took', () => {
  const clock = passengerDetailTransition();
  clock.update(17.5, '3d', false, 0);
  expect(clock.update(17.5, '3d', false, 1000)).toBe(0);
  // The 5000 ms since the last frame count as 40, so the weight reaches 1 − e^(−40/110), about
  // 0.305, and not almost 1.
  expect(clock.update(17.5, '3d', true, 6000)).toBeCloseTo(1 - Math.exp(-40 / 110), 12);
  expect(clock.moving).toBe(true);

  // `ready` is false again, yet the fade goes on because `prepared` stays set. After about 50 of
  // these 74 frames the rest is within 0.0005 and the weight snaps to 1, which ends `moving`.
  for (let now = 6016; now < 7200; now += 16) clock.update(17.5, '3d', false, now);
  expect([clock.weight, clock.moving]).toEqual([1, false]);
});

test.each([
  [true, 0],
  [false, Math.exp(-16 / 110)],
])('zooming out with tracking %s leaves %d after a frame', (trackZoomOut, left) => {
  const clock = passengerDetailTransition({trackZoomOut});
  for (let now = 0; now < 2000; now += 16) clock.update(17.5, '3d', true, now);
  // At 16.5 the zoom alone gives 0. Tracking caps the weight there at once; without it, 16 ms of
  // fading leave e^(−16/110), about 0.865.
  expect(clock.update(16.5, '3d', false, 2000)).toBeCloseTo(left, 12);
  expect([clock.target, clock.prepared]).toEqual([0, true]);

  for (let now = 2016; now < 4000; now += 16) clock.update(16.5, '3d', false, now);
  expect(clock.prepared).toBe(true);
  // Preparation is dropped only below 16.05 and with the weight at 0, so 16.5 kept it and 16.04
  // does not.
  clock.update(16.04, '3d', false, 4000);
  expect(clock.prepared).toBe(false);
});

test('leaving 3D drops the detail at once', () => {
  const clock = passengerDetailTransition();
  for (let now = 0; now < 2000; now += 16) clock.update(18, '3d', true, now);
  expect(clock.update(18, '2d', true, 2000)).toBe(0);
  expect([clock.moving, clock.prepared]).toEqual([false, false]);
});
