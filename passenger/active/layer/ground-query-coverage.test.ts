/*
 * Checks the ground rectangle against a fake camera whose screen and ground are related by a plain
 * shift, so that each expected edge can be worked out by hand. The camera's bounds, pitch and
 * horizon decide which sample points count as ground. The last test compares results by identity,
 * which shows when an answer is shared and when it is calculated anew.
 */
import {expect, test, vi} from 'vitest';
import type {RendererMap} from '../types.ts';
import {worldSurfaceQueryCoverage} from './ground-query-coverage.ts';
import {fromLocalMetres, toLocalMetres} from './local-metre-frame.ts';

const CENTRE = {lng: 24.75, lat: 42.14};

/** A pixel is a metre; below `horizon` lies ground, above it the renderer still finds some place. */
function camera({pitch = 0, reach = 300, horizon = -Infinity, projection = undefined as string | undefined} = {}) {
  const [x0, y0] = toLocalMetres([CENTRE.lng, CENTRE.lat]);
  const [west, north] = fromLocalMetres([x0 - reach, y0 - reach]);
  const [east, south] = fromLocalMetres([x0 + reach, y0 + reach]);
  const unproject = vi.fn(([x, y]: [number, number]) => {
    // The canvas is 400 by 600, so its middle (200, 300) falls on the centre. A point above the
    // horizon is mirrored below it: with the horizon at 100, y = -64 gives the place of y = 264,
    // and projecting that back does not return to -64.
    const [lng, lat] = fromLocalMetres([x0 + x - 200, y0 + (y > horizon ? y : 2 * horizon - y) - 300]);
    return {lng, lat};
  });
  const project = ([lng, lat]: [number, number]) => {
    const [x, y] = toLocalMetres([lng, lat]);
    return {x: x - x0 + 200, y: y - y0 + 300};
  };
  const map = {
    getCenter: () => CENTRE,
    getBounds: () => ({getWest: () => west, getEast: () => east, getNorth: () => north, getSouth: () => south}),
    getCanvas: () => ({clientWidth: 400, clientHeight: 600}),
    getPadding: () => ({top: 0, bottom: 0, left: 0, right: 0}),
    getProjection: () => projection && {type: projection},
    getTerrain: () => null,
    ...Object.fromEntries(['getZoom', 'getBearing', 'getRoll', 'getCenterElevation'].map(name => [name, () => 0])),
    getPitch: () => pitch,
    getVerticalFieldOfView: () => 36,
    unproject,
    project,
  };
  return {map: map as unknown as RendererMap, unproject, x0, y0};
}

test('the view is covered, and no more than 12 km around its centre', () => {
  const near = camera();
  expect(worldSurfaceQueryCoverage(near.map).west).toBeCloseTo(near.x0 - 300, 3);
  // Without padding the bounds are enough, so no screen point is looked up.
  expect(near.unproject).not.toHaveBeenCalled();

  const far = worldSurfaceQueryCoverage(camera({reach: 15_000}).map);
  expect(far.east).toBeCloseTo(near.x0 + 12_000, 3);
  // The degrees belong to the rectangle after it was cut to 12 km, not to the camera's wider
  // bounds.
  expect(fromLocalMetres([far.west, far.north])[1]).toBeCloseTo(far.geographic.north, 9);
});

test('a point in the sky is no ground', () => {
  const {map, y0} = camera({pitch: 75, horizon: 100});
  const {north, south} = worldSurfaceQueryCoverage(map, 64);
  // The bottom sample at y = 664 lies 364 m south of the centre, farther than the 300 m of the
  // bounds, so it is dropped and the bounds decide alone.
  expect(south).toBeCloseTo(y0 + 300, 0); // the point below the canvas lies beyond the view's reach
  expect(north).toBeCloseTo(y0 - 300, 0);

  // With a reach of 500 m the bottom sample counts, and the search for the horizon runs; what it
  // finds lies inside the bounds, so the southern edge stays at 500 m.
  const wide = camera({pitch: 75, horizon: 100, reach: 500});
  expect(worldSurfaceQueryCoverage(wide.map, 64).south).toBeCloseTo(wide.y0 + 500, 0);
  const level = camera({horizon: -100, reach: 100});
  // The sample at y = -200 is mirrored and refused. The next try is a sixth of the height, y =
  // -100, which lies just on the horizon and gives 100 + 300 = 400 m north.
  expect(worldSurfaceQueryCoverage(level.map, 200).north).toBeCloseTo(level.y0 - 400, 0); // 100 px above the canvas
});

test('layers share the answer of one task, also before a projection was ever chosen', async () => {
  const {map, unproject} = camera();
  const first = worldSurfaceQueryCoverage(map, 64);
  const calls = unproject.mock.calls.length;
  expect(worldSurfaceQueryCoverage(map, 64)).toBe(first);
  expect(unproject).toHaveBeenCalledTimes(calls);
  // The padding is part of the compared view, so another padding is another answer.
  expect(worldSurfaceQueryCoverage(map, 80)).not.toBe(first);

  // The microtask that forgets the answers was queued before this await, so it has run when the
  // test goes on.
  await Promise.resolve();
  expect(worldSurfaceQueryCoverage(map, 64)).not.toBe(first);

  // On a globe the view can't be compared, so even two calls in a row are calculated separately.
  const globe = camera({projection: 'globe'}).map;
  expect(worldSurfaceQueryCoverage(globe, 64)).not.toBe(worldSurfaceQueryCoverage(globe, 64));
});
