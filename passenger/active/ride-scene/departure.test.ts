// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {DepartureAnchor} from '../types.ts';
import {ASSIGNED_AT, fixAt, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000}));
afterEach(() => void vi.useRealTimers());

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const CAR = {lat: 42.14, lng: 24.75};
const BOX = {x: 195, y: 300, vehicleWidthPx: 60, vehicleHeightPx: 90};

/** The window opens over the waiting car, the ride begins beneath it, and the map is let draw again. */
async function departing({moved = 0} = {}) {
  const geometry: [number, number][] = [0, 500].map(metres => [CAR.lat + metres / 111_320, CAR.lng]);
  const made = await rideScene({snapshot: () => ({route: {geometry, approximate: false}})});
  const {scene} = made;
  vi.stubGlobal('VehiclePresentation', {
    companyVehicleModel: () => ({assets: {map: '/models/car.glb'}}),
    describedVehicleModel: () => null,
  });
  scene.setRide(rideRecord({status: 'waiting'}));
  scene.position(fixAt(CAR));
  await pass(3000);
  const boarding = made.map.camera;
  scene.setCovered(true);
  if (moved) scene.position(fixAt({...CAR, lat: CAR.lat + moved}));
  scene.setRide(rideRecord({status: 'in_progress'}));
  scene.setCovered(false);
  await pass(100);
  scene.geography.geographyAvailable = true;
  return {...made, boarding};
}

test('the ride map takes over once its own car can be drawn, and says so cheaply until then', async () => {
  const {scene} = await departing();
  expect(scene.departureReadiness('r_1')).toBe('pending');
  expect(scene.prepareDepartureHandoff('a')).toBeNull();
  scene.model.ready = true;
  expect(scene.departureReadiness('r_1')).toBe('ready');
  expect(scene.departureReadiness('r_2')).toBe('unavailable');
  scene.stopFollow();
  expect(scene.departureReadiness('r_1')).toBe('unavailable');
});

test('a car that moved on beneath the window is held where the waiting one was on the screen', async () => {
  const {scene, map, boarding} = await departing({moved: 0.0003});
  scene.model.ready = true;
  scene.prepareDepartureHandoff('a');
  const moved = (scene.car.pose?.lat ?? 0) - CAR.lat;
  expect(moved).toBeGreaterThan(0.0002);
  expect(map.camera.center[1] - boarding.center[1]).toBeCloseTo(moved, 6);
});

test('the map holds the picture of the waiting car, tells where it draws it, and rises from there', async () => {
  const {scene, map, boarding} = await departing();
  scene.model.ready = true;
  expect(scene.capturesVehicle()).toBe(false);
  const held: DepartureAnchor[] = [];
  expect(scene.prepareDepartureHandoff('a', anchor => held.push(anchor))).toBeNull();
  expect(scene.capturesVehicle()).toBe(true);
  expect(map.camera.zoom).toBeCloseTo(boarding.zoom, 6);
  scene.vehicleProjected(BOX);
  expect(scene.prepareDepartureHandoff('a')).toMatchObject({...BOX, pitch: map.camera.pitch});
  expect(held).toHaveLength(1);

  const anchors: DepartureAnchor[] = [];
  expect(scene.revealDepartureHandoff('b')).toBe(false);
  expect(scene.revealDepartureHandoff('a', 1100, anchor => anchors.push(anchor))).toBe(true);
  await pass(500);
  scene.vehicleProjected(BOX);
  expect(anchors).toHaveLength(1);
  expect(scene.departure.holds).toBe(true);
  expect(scene.revealDepartureHandoff('a')).toBe(true); // changes nothing
  await pass(650);
  expect(scene.departure.holds).toBe(false);
  expect(map.camera).toMatchObject({zoom: scene.composition.compose()?.zoom});

  scene.stopFollow();
  scene.vehicleProjected(BOX);
  expect(anchors).toHaveLength(1);
});
