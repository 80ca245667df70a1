// @vitest-environment happy-dom
import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import type {NavigationSnapshot} from '../../../shared/records.ts';
import {wrappedDifference} from '../camera/camera.ts';
import type {CameraFrame, LatLngPair, RideSceneOptions} from '../types.ts';
import {ASSIGNED_AT, fixAt, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000}));
afterEach(() => void vi.useRealTimers());

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const CAR = {lat: 42.14, lng: 24.75};
const north = (metres: number) => ({...CAR, lat: CAR.lat + metres / 111_320});
const STREET: LatLngPair[] = [0, 300, 900].map(metres => [north(metres).lat, CAR.lng]);
const AWAY: CameraFrame = {
  center: [24.74, 42.15],
  zoom: 15,
  bearing: 100,
  pitch: 10,
  padding: {top: 0, bottom: 0, left: 0, right: 0},
};

async function riding(options: Partial<RideSceneOptions> = {}) {
  const snapshot = (): NavigationSnapshot => ({route: {geometry: STREET, approximate: false}});
  const made = await rideScene({snapshot, options});
  made.scene.setRide(rideRecord({status: 'in_progress'}));
  made.scene.position(fixAt(CAR));
  await pass(2000);
  made.heard('view');
  made.heard('follow');
  return made;
}

/** Moves the map as a finger does. */
function drag({scene, map}: Awaited<ReturnType<typeof riding>>) {
  scene.gestures.gestureOrigin = {x: 10, y: 10};
  scene.stopFollow();
  map.camera = AWAY;
  scene.gestures.gestureOrigin = null;
}

const largestStep = (frames: CameraFrame[]) =>
  Math.max(
    ...frames.slice(1).map((frame, i) => {
      const before = frames[i] ?? frame;
      return Math.abs(frame.zoom - before.zoom) + Math.abs(wrappedDifference(frame.bearing, before.bearing)) / 60;
    }),
  );

/** Every frame that the map shows while the time passes. */
async function film({map}: Awaited<ReturnType<typeof riding>>, ms: number): Promise<CameraFrame[]> {
  const frames = [map.camera];
  for (let passed = 0; passed < ms; passed += 16) {
    await pass(16);
    frames.push(map.camera);
  }
  return frames;
}

describe('the finger wins', () => {
  test('a dragged map stays where it was left, whatever the car does', async () => {
    const ride = await riding();
    drag(ride);
    for (let metres = 20; metres < 200; metres += 20) {
      ride.scene.position(fixAt(north(metres)));
      await pass(2000);
    }
    expect(ride.map.camera).toBe(AWAY);
    expect([ride.heard('view'), ride.heard('follow')]).toEqual([[['free']], [[false]]]);
  });

  test('a map under a resting finger stands still, and follows on from there once it lifts', async () => {
    const ride = await riding();
    ride.scene.gestures.gestureOrigin = {x: 10, y: 10};
    ride.map.stop.mockClear();
    const held = ride.map.camera;
    ride.scene.position(fixAt(north(40)));
    await pass(2500);
    expect(ride.map.camera).toBe(held);
    expect(ride.map.stop).not.toHaveBeenCalled(); // the renderer would forget the touch
    ride.scene.gestures.gestureOrigin = null; // and no fix comes any more
    expect(largestStep(await film(ride, 1500))).toBeLessThan(0.08);
    expect(ride.map.camera.center[1]).toBeCloseTo(ride.scene.car.pose?.lat ?? 0, 5);
  });

  test('one tap brings the camera back to a car that drives on', async () => {
    const ride = await riding();
    drag(ride);
    ride.scene.position(fixAt(north(40)));
    await pass(500);
    ride.scene.recenter();
    const frames = await film(ride, 1500);
    expect(largestStep(frames)).toBeLessThan(0.4);
    expect(ride.map.camera.zoom).toBeGreaterThan(18);
    expect(ride.heard('view')).toEqual([['free'], ['near']]);
  });
});

test('the route is shown whole, fitted again with each new road, until the passenger goes back to the car', async () => {
  const {scene, map, heard} = await riding();
  scene.overview();
  expect(heard('view').at(-1)).toEqual(['route']);
  const [bounds, options] = map.fitBounds.mock.lastCall as [number[], {pitch: number; bearing: number}];
  expect(bounds).toEqual([CAR.lng, CAR.lat, CAR.lng, north(900).lat]);
  expect(options).toMatchObject({pitch: 36, bearing: 0, maxZoom: 16.6});
  map.fitBounds.mockClear();
  await pass(4000);
  scene.position(fixAt(north(50)));
  await pass(100);
  expect(map.fitBounds).toHaveBeenCalledOnce();
  expect(scene.camera.follow).toBe(false);
});

test('the route is fitted anew where a turned phone or another panel leaves it other room', async () => {
  const {scene, map} = await riding();
  scene.overview();
  map.fitBounds.mockClear();
  scene.resize();
  expect(map.fitBounds).not.toHaveBeenCalled();
  scene.setViewportInsets({top: 72, bottom: 16, left: 420, right: 16});
  scene.car.size = {width: 844, height: 390};
  scene.resize();
  expect(map.fitBounds).toHaveBeenCalledTimes(2);
  expect(scene.view.mode).toBe('route');
});

test('between 2D and 3D the picture turns along with the moving car', async () => {
  const ride = await riding();
  ride.scene.position(fixAt(north(15)));
  await pass(60);
  void ride.scene.setDisplayMode('2d');
  const frames = await film(ride, 700);
  expect(largestStep(frames)).toBeLessThan(0.15);
  expect(Math.max(...frames.slice(1).map((frame, i) => Math.abs(frame.pitch - (frames[i]?.pitch ?? 0))))).toBeLessThan(
    9,
  );
  expect(ride.map.camera.pitch).toBe(0);
});

test('a car that stands at a light moves neither itself nor the map, though its position wanders', async () => {
  const {scene, map} = await riding();
  for (let fix = 0; fix < 10; fix++) {
    scene.position(
      fixAt({lat: CAR.lat + (fix % 3) / 30_000, lng: CAR.lng + (fix % 2) / 25_000}, 0, {
        speed: 0.2,
        accuracy: 12,
        heading: null,
      }),
    );
    await pass(2000);
    if (fix === 2) [map.jumpTo, map.triggerRepaint, map.easeTo].forEach(call => void call.mockClear());
  }
  expect(map.jumpTo).not.toHaveBeenCalled();
  expect(map.easeTo).not.toHaveBeenCalled();
  expect(map.triggerRepaint).not.toHaveBeenCalled();
});

test('a ride that begins under the boarding window is picked up from the picture before it', async () => {
  const ride = await riding();
  ride.scene.setRide(rideRecord({status: 'waiting'}));
  await pass(3000);
  const before = ride.map.camera;
  ride.scene.setCovered(true);
  ride.scene.setRide(rideRecord({status: 'in_progress'}));
  await pass(1000);
  ride.scene.setCovered(false);
  const frames = await film(ride, 1200);
  expect(Math.abs((frames[0]?.zoom ?? 0) - before.zoom)).toBeLessThan(0.01);
  expect(largestStep(frames)).toBeLessThan(0.2);
});

test('with less motion the camera cuts', async () => {
  vi.spyOn(globalThis, 'matchMedia').mockReturnValue({matches: true} as MediaQueryList);
  const ride = await riding();
  drag(ride);
  ride.scene.recenter();
  expect(ride.map.camera.zoom).toBeGreaterThan(18);
  vi.restoreAllMocks();
});
