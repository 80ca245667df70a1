// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {metresApart} from '../../../shared/ground.ts';
import type {DriverPosition} from '../../../shared/records.ts';
import {wrappedDifference} from '../camera/camera.ts';
import {focalLength, groundOffset, metreScale, seenFrom} from '../camera/ground-fit.ts';
import type {RouteMotionLayer} from '../map-scene/city-parts.ts';
import {nearestRoutePoint} from '../route/geometry.ts';
import type {CameraFrame, LngLat, VehiclePose} from '../types.ts';
import {DRIVE_END, forgetful, MOTORWAY, onDrive, recordedDrive, streetsOf} from './recorded-drive.fixture.ts';
import {ASSIGNED_AT, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000}));
afterEach(() => void vi.useRealTimers());

/** Where the car stands on the screen, px from the middle of the clear view. */
function onScreen({center: [lng, lat], bearing, zoom, pitch}: CameraFrame, car: VehiclePose) {
  const scale = metreScale(zoom, car.lat);
  const {right, forward} = seenFrom(bearing, groundOffset({lng, lat}, car));
  const [focal, tilt] = [focalLength(844), (pitch * Math.PI) / 180];
  const distance = focal + forward * scale * Math.sin(tilt);
  return {x: (right * scale * focal) / distance, y: (forward * scale * Math.cos(tilt) * focal) / distance};
}

const ON_ITS_ROAD = 1000; // ms; the road comes a moment after the first position
const CLEAR = {width: 390, height: 844 - 90 - 330};

interface Worst {
  zoom: number;
  turn: number;
  tilt: number;
  /** px that the car jumps on the screen */
  car: number;
  /** degrees that the car turns on its spot */
  heading: number;
  /** m that the car goes on from one frame to the next, or back */
  leap: number;
  backwards: number;
  offRoad: number;
  /** m between the car and where it really is */
  astray: number;
  fromMiddle: {x: number; y: number};
}

/** Plays a drive and keeps the largest difference between any two frames that follow each other. */
async function play(
  status: 'assigned' | 'in_progress',
  options: object,
  recording: Parameters<typeof recordedDrive>[1],
  /** ms of the drive when the passenger chooses another destination. */
  rethinks = 0,
): Promise<Worst> {
  const drive = recordedDrive(status, recording);
  const {scene, map} = await rideScene({
    options,
    snapshot: () => new Promise(resolve => setTimeout(() => resolve(drive.snapshot()), 180)),
  });
  const ride = rideRecord({status, pickup: DRIVE_END, dropoff: DRIVE_END});
  scene.setRide(ride);
  if (rethinks) setTimeout(() => scene.setRide({...ride, address_version: 2}), rethinks);

  const fromMiddle = {x: 0, y: 0};
  const worst = {
    zoom: 0,
    turn: 0,
    tilt: 0,
    car: 0,
    heading: 0,
    leap: 0,
    backwards: 0,
    offRoad: 0,
    astray: 0,
    fromMiddle,
  };
  let calm = 0;
  let last: {frame: CameraFrame; car: VehiclePose} | null = null;
  const jump = map.jumpTo.getMockImplementation();
  map.jumpTo.mockImplementation(frame => {
    jump?.(frame);
    const car = scene.car.pose;
    const now = performance.now();
    if (!car || now < ON_ITS_ROAD) return;
    const seen = onScreen(map.camera, car);
    const most = (name: Exclude<keyof Worst, 'fromMiddle'>, value: number) => {
      worst[name] = Math.max(worst[name], value);
    };
    if (last) {
      const before = onScreen(last.frame, last.car);
      most('zoom', Math.abs(map.camera.zoom - last.frame.zoom));
      most('turn', Math.abs(wrappedDifference(map.camera.bearing, last.frame.bearing)));
      most('tilt', Math.abs(map.camera.pitch - last.frame.pitch));
      most('leap', metresApart(last.car, car));
      if (metresApart(last.car, car) > 3)
        calm = now + 1500; // nobody knows where it was meanwhile
      else most('backwards', onDrive(last.car).along - onDrive(car).along);
      if (now > calm) {
        most('heading', Math.abs(wrappedDifference(car.heading, last.car.heading)));
        most('car', Math.hypot(seen.x - before.x, seen.y - before.y));
        worst.fromMiddle.x = Math.max(worst.fromMiddle.x, Math.abs(seen.x));
        worst.fromMiddle.y = Math.max(worst.fromMiddle.y, Math.abs(seen.y));
      }
    }
    most('offRoad', onDrive(car).beside);
    most('astray', metresApart(drive.place, car));
    last = {frame: map.camera, car};
  });
  while (!drive.arrived) {
    await vi.advanceTimersByTimeAsync(drive.TICK);
    const fix = drive.drive();
    if (fix) scene.position(fix);
  }
  scene.destroy();
  return worst;
}

test.each([
  ['comes, in 3D', 'assigned', 1, {}],
  ['comes, with a long silence', 'assigned', 8, {}],
  ['comes, on a flat map', 'assigned', 2, {displayMode: '2d'}],
  ['comes, on a weak phone', 'assigned', 3, {qualityPreference: 'low', native3dOnLow: true}],
  ['drives, in 3D', 'in_progress', 4, {}],
] as const)(
  'a car that %s keeps to its road, and the camera follows it in one movement',
  async (_, status, seed, options) => {
    const worst = await play(status, options, {seed});
    expect(worst.backwards).toBeLessThan(0.001);
    expect(worst.offRoad).toBeLessThan(1); // a corner is driven round
    expect(worst.zoom).toBeLessThan(0.02);
    expect(worst.turn).toBeLessThan(3);
    expect(worst.tilt).toBeLessThan(0.5);
    expect(worst.heading).toBeLessThan(6);
    expect(worst.car).toBeLessThan(6);
    expect(worst.fromMiddle.x).toBeLessThan(CLEAR.width / 2);
    expect(worst.fromMiddle.y).toBeLessThan(CLEAR.height / 2);
  },
);

test('another destination on the way turns neither the car nor the camera away from their road', async () => {
  const worst = await play('in_progress', {}, {}, 40_000);
  expect(worst.offRoad).toBeLessThan(1);
  expect(worst.zoom).toBeLessThan(0.02);
  expect(worst.turn).toBeLessThan(3);
});

test.each([null, 0])('a car drives on evenly also when its phone always tells %s for its speed', async speed => {
  const worst = await play('assigned', {}, {phone: reading => ({...reading, speed})});
  expect(worst.backwards).toBeLessThan(0.001);
  expect(worst.leap).toBeLessThan(0.8); // 50 m/s, for a moment
  expect(worst.astray).toBeLessThan(130);
});

test('a car never turns round for an old place that its phone tells once more', async () => {
  const worst = await play('assigned', {}, {seed: 5, phone: forgetful()});
  expect(worst.backwards).toBeLessThan(0.001);
  expect(worst.heading).toBeLessThan(6);
});

test('behind a long tunnel the car is elsewhere at once, and the camera goes there without a cut', async () => {
  const worst = await play('assigned', {}, {tunnel: [70, 100]});
  expect(worst.zoom).toBeLessThan(0.02);
  expect(worst.turn).toBeLessThan(3);
});

test.each([
  [1, 'its road'],
  [1, 'its position'],
  [4, 'its road'],
])(
  'on the motorway the road is drawn around the car in every frame (drive %i, %s comes first)',
  async (seed, first) => {
    const drive = recordedDrive('in_progress', {seed, route: MOTORWAY, joined: 0.5});
    const {scene} = await rideScene({
      snapshot: () => new Promise(resolve => setTimeout(() => resolve(drive.snapshot()), 180)),
    });
    let ribbon: readonly LngLat[] = [];
    const layer: Partial<RouteMotionLayer> = {
      ready: () => true,
      setRoute: road => {
        ribbon = road;
      },
      setPose() {},
      setTraffic: () => [],
      endReveal() {},
      invalidateGeometry() {},
    };
    scene.layers.routeMotion = layer as RouteMotionLayer;
    scene.setRide(rideRecord({status: 'in_progress', route_geometry: MOTORWAY.geometry}));
    const {position} = drive.snapshot();
    if (position && first === 'its position') scene.position(position as DriverPosition);

    let farthest = 0;
    let frames = 0;
    while (!drive.arrived) {
      await vi.advanceTimersByTimeAsync(drive.TICK);
      if (scene.car.pose && ribbon.length > 1) {
        farthest = Math.max(farthest, nearestRoutePoint(ribbon, scene.car.pose).distanceM);
        frames++;
      }
      const fix = drive.drive();
      if (fix) scene.position(fix);
    }
    scene.destroy();
    expect(frames).toBeGreaterThan(500);
    expect(farthest).toBeLessThan(30); // a first position may lie beside it
  },
);

const ROUNDABOUT = Array.from({length: 12}, (_, i) => [(45 + i * 22.5) % 360, 8.6] as const);
const WAYS = {
  'a U-turn': [
    [0, 350],
    [90, 15],
    [180, 300],
    [90, 250],
  ],
  'a block': [
    [0, 200],
    [90, 90],
    [180, 90],
    [270, 90],
    [0, 300],
    [90, 200],
  ],
  'a dead end': [
    [0, 300],
    [90, 160],
    [270, 160],
    [0, 300],
    [90, 200],
  ],
  hairpins: [
    [0, 250],
    [90, 30],
    [180, 250],
    [90, 30],
    [0, 300],
  ],
  'a roundabout': [[0, 250], ...ROUNDABOUT, [270, 300]],
} as const;
const PHONES = {
  'whose phone tells all': {},
  'whose phone tells its place alone': {speed: null, heading: null},
};

test.each(
  Object.entries(WAYS).flatMap(([name, way]) =>
    Object.entries(PHONES).map(([phone, tells]) => ({name, way, phone, tells})),
  ),
)('a car that comes by $name, $phone, is never shown standing or off its road', async ({way, tells}) => {
  for (const joined of [0.12, 0.22]) {
    const route = streetsOf(way);
    const road = route.geometry.map(([lat, lng]): LngLat => [lng, lat]);
    const drive = recordedDrive('assigned', {seed: 7, route, joined, phone: reading => ({...reading, ...tells})});
    const {scene} = await rideScene({
      snapshot: () => new Promise(resolve => setTimeout(() => resolve(drive.snapshot()), 180)),
    });
    const [lat, lng] = route.geometry.at(-1) ?? [0, 0];
    scene.setRide(rideRecord({pickup: {lat, lng, address: ''}}));
    let shown = scene.car.pose;
    let standsSince = performance.now();
    let longest = 0;
    let farthest = 0;
    while (!drive.arrived) {
      await vi.advanceTimersByTimeAsync(drive.TICK);
      const car = scene.car.pose;
      if (!car || !shown || metresApart(shown, car) > 0.02) standsSince = performance.now();
      longest = Math.max(longest, performance.now() - standsSince);
      if (car) farthest = Math.max(farthest, nearestRoutePoint(road, car).distanceM);
      shown = car;
      const fix = drive.drive();
      if (fix) scene.position(fix);
    }
    scene.destroy();
    expect(longest).toBeLessThan(15_000);
    expect(farthest).toBeLessThan(12);
  }
});
