// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {NavigationSnapshot} from '../../../shared/records.ts';
import type {RouteMotionLayer} from '../map-scene/city-parts.ts';
import {ASSIGNED_AT, fixAt, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000}));
afterEach(() => void vi.useRealTimers());

/**
 * The async form also lets promises settle between timers. The snapshot needs that, as it resolves
 * from inside a timeout.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const CAR = {lat: 42.14, lng: 24.75};
const ROAD: NavigationSnapshot = {
  route: {
    geometry: [
      [42.14, 24.75],
      [42.1437, 24.7496],
    ],
    approximate: false,
  },
};

/** A ribbon that only tells what it would show. */
function ribbon() {
  let state = 'shown';
  const layer = {
    ready: () => true,
    setRoute() {},
    setPose() {},
    // Held counts as revealing too, so `holdRoad()` does not hold a ribbon twice.
    revealing: () => state !== 'shown',
    hold() {
      state = 'held';
    },
    endReveal() {
      state = 'shown';
    },
    reveal: ({onEnd}: {onEnd?: () => void}) => {
      state = 'drawing';
      // The drawing takes 600 ms of the fake clock, so a wait of 700 ms outlasts it and one of 40
      // ms does not.
      setTimeout(() => {
        state = 'shown';
        onEnd?.();
      }, 600);
      return true;
    },
  };
  return {layer: layer as unknown as RouteMotionLayer, state: () => state};
}

async function found(roadAfter: number) {
  const line = ribbon();
  const made = await rideScene({
    snapshot: () => new Promise(resolve => setTimeout(() => resolve(ROAD), roadAfter)),
  });
  const {scene} = made;
  // The ribbon must be in place before `setRide`, because the hold that this starts reaches the
  // road through `layers.routeMotion`.
  scene.layers.routeMotion = line.layer;
  scene.setRide(rideRecord());
  return {...made, line, flag: () => (scene.route.flagHeld ? 'down' : 'up')};
}

test('the road draws itself from the car as soon as both can be seen, and the flag springs up at its end', async () => {
  const {scene, line, flag, heard} = await found(200);
  expect([line.state(), flag()]).toEqual(['held', 'down']);
  // 300 ms outlast the 200 ms of the snapshot, so here the road is known before the car.
  await pass(300);
  scene.position(fixAt(CAR));
  await pass(100);
  expect(heard('framed')).toHaveLength(1);
  expect(line.state()).toBe('held'); // the map is not ready yet
  // At most 600 ms after the framing, the map is still within the 2000 ms that `framed()` grants
  // it, so `readyShown()` may start the reveal.
  await pass(500);
  scene.geography.statusReady = true;
  scene.readyShown();
  expect([line.state(), flag()]).toEqual(['drawing', 'down']);
  // Taken while no time has passed since the reveal, when the car is at its smallest. After 700 ms
  // it has settled at 1, and the quotient 0.92 / 1 cancels whatever else goes into the scale.
  const small = scene.passengerVehicleScale();
  await pass(700);
  expect([line.state(), flag()]).toEqual(['shown', 'up']);
  expect(small / scene.passengerVehicleScale()).toBeCloseTo(0.92, 2);
});

// The two delays lie on either side of the 2000 ms that a found car waits for its road. At 1500
// the road still draws itself; at 2500 the wait has already ended the hold and raised the flag.
test.each([
  [1500, 'drawing', 'down'],
  [2500, 'shown', 'up'],
])('a road that comes %i ms after its car is %s', async (late, state, flagThen) => {
  const {scene, line, flag} = await found(late);
  scene.geography.statusReady = true;
  scene.position(fixAt(CAR));
  // Just 40 ms beyond the road's arrival, so a drawing of 600 ms is caught while it runs.
  await pass(late + 40);
  expect([line.state(), flag()]).toEqual([state, flagThen]);
});

test('without a car in view the road shows after 4 s, and at once when the ride goes on', async () => {
  const late = await found(100);
  // No position ever comes, so only the 4000 ms limit of `hold()` can let the road go: 3900 is
  // before it, 3900 + 200 = 4100 after it.
  await pass(3900);
  expect(late.line.state()).toBe('held');
  await pass(200);
  expect(late.line.state()).toBe('drawing');

  const next = await found(100);
  // No time passes after this change, so the road and the flag must come at once and without an
  // animation.
  next.scene.setRide(rideRecord({status: 'waiting'}));
  expect([next.line.state(), next.flag()]).toEqual(['shown', 'up']);
});

test('the first sight of the taxi waits for its model, but not for long', async () => {
  // This gives the taxi a model to wait for; `framed` then stays back until the model is ready or
  // the wait runs out.
  vi.stubGlobal('VehiclePresentation', {
    companyVehicleModel: () => ({assets: {map: '/models/car.glb'}}),
    describedVehicleModel: () => null,
  });
  const soon = await found(100);
  soon.scene.position(fixAt(CAR));
  await pass(100);
  expect([soon.heard('framing').length, soon.heard('framed').length]).toEqual([1, 0]);
  soon.scene.model.ready = true;
  soon.scene.renderPose();
  soon.map.fire('render');
  expect(soon.heard('framed')).toHaveLength(1);

  const never = await found(100);
  never.scene.position(fixAt(CAR));
  // The wait ends between 2900 and 3200 ms after the position. `framing` must not be told a second
  // time when it does.
  await pass(2900);
  expect(never.heard('framed')).toHaveLength(0);
  await pass(300);
  expect([never.heard('framing').length, never.heard('framed').length]).toEqual([1, 1]);
  // The hook above restores only the timers, so the stubbed global is removed here.
  vi.unstubAllGlobals();
});
