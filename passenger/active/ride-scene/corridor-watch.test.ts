// @vitest-environment happy-dom
import type {Feature} from 'geojson';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {wrappedDifference} from '../camera/camera.ts';
import {PassengerCameraCorridor} from '../camera/camera-corridor.ts';
import {groundPoint} from '../camera/ground-fit.ts';
import {fixAt, PICKUP, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A row of houses along a street to the north, so many metres beside its middle. */
function row(west: number, east: number): Feature {
  const corners = [
    [west, -100],
    [east, -100],
    [east, 100],
    [west, 100],
    [west, -100],
  ];
  // Each corner is metres east and north of the pickup; the first one is repeated because a
  // GeoJSON ring has to be closed.
  const ring = corners.map(([x = 0, y = 0]) => groundPoint(PICKUP, {east: x, north: y}));
  return {
    type: 'Feature',
    properties: {render_height: 20},
    geometry: {type: 'Polygon', coordinates: [ring]},
  };
}

test('between houses the camera turns evenly, however far aside the planned view lies', async () => {
  // The corridor gets these two rows whatever the map would report, leaving a street 14 m wide.
  const corridor = () => new PassengerCameraCorridor(() => [row(-20, -7), row(7, 20)]);
  const {scene} = await rideScene({rideParts: {corridor}});
  scene.setRide(rideRecord());
  scene.position(fixAt(PICKUP));
  await vi.advanceTimersByTimeAsync(1000);
  const seen = (aside: number) => {
    const frame = {
      center: [PICKUP.lng, PICKUP.lat] as [number, number],
      zoom: 17,
      pitch: 58,
      padding: {top: 0, bottom: 0, left: 0, right: 0},
    };
    // Successive calls lie one second apart in the time passed here, and a far share of 0 leaves
    // the houses their full say.
    const {bearing} = scene.corridor.steer({...frame, bearing: 360 - aside}, null, 0, (1000 + aside) * 1000);
    return -wrappedDifference(bearing, 0);
  };
  // Below 30 degrees aside the corridor's turn counts in full, so the view is pulled well back
  // towards the street.
  expect(seen(20)).toBeLessThan(13);
  let before = seen(30);
  for (let aside = 31; aside < 80; aside++) {
    const now = seen(aside);
    expect(Math.abs(now - before)).toBeLessThan(5);
    before = now;
  }
  // From 60 degrees on the corridor's share is 0, so the last planned view, 79 degrees aside,
  // comes back unturned.
  expect(before).toBeCloseTo(79);
});
