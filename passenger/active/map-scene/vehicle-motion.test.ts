// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {LatLngPair, PoseFix, VehiclePose} from '../types.ts';
import type {VehicleModule} from './city-parts.ts';
import {FakeMap} from './renderer.fixture.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

// Vitest lifts this call above the imports, so the scene's modules get the fixture in place of the
// real renderer from their first import on.
vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

// The clock read by performance.now has to move with the faked timers, as travelMs measures with
// it. The body is emptied because sceneOnFakeMap appends a container and never removes it, and one
// test counts markers in the whole document.
beforeEach(() => {
  vi.useFakeTimers();
  document.body.replaceChildren();
});
afterEach(() => void vi.useRealTimers());

/**
 * Good for latitude only. A degree of longitude is shorter by the cosine of the latitude, about
 * 0.74 here, so tests that need true metres eastwards divide by it.
 */
const METRE = 1 / 111_320; // degrees of latitude
const START = {lat: 42.14, lng: 24.75};
const north = (metres: number) => ({...START, lat: START.lat + metres * METRE});
/** Straight north for 400 m. */
const STREET: LatLngPair[] = [0, 200, 400].map(metres => [north(metres).lat, START.lng]);

/**
 * Puts the given fixes on a fresh scene in their order, then lets 20 ms pass so that a frame they
 * asked for is over before the test's own fix arrives.
 */
async function car(fixes: PoseFix[] = [], options = {}) {
  const made = await sceneOnFakeMap({mode: 'navigation', ...options});
  for (const fix of fixes) made.scene.setPose(fix, true);
  await vi.advanceTimersByTimeAsync(20);
  return {...made, car: made.scene.car};
}

/** How long the car moves after a fix; 0 when it jumps. */
async function travelMs(moving: {animation: number}): Promise<number> {
  // Looks every 10 ms, which is also how coarse the answer is. The limit of 10 s ends the loop for
  // a car that would never arrive.
  const began = performance.now();
  while (moving.animation && performance.now() - began < 10_000) await vi.advanceTimersByTimeAsync(10);
  return performance.now() - began;
}

// The travel time is the gap between two fixes, held between 350 and 5000 ms: 4000 stays 4000,
// 8000 is cut to 5000. After a gap of 20 s the car jumps.
test.each([
  [100, 350],
  [4000, 4000],
  [8000, 5000],
  [20_000, 0],
])('a fix %i ms after the last one moves the car over %i ms', async (after, expected) => {
  const {scene, car: moving} = await car([{...START, ts: 1000}]);
  // The gap lies in ts alone; the clock has moved just 20 ms since the first fix.
  scene.setPose({...north(20), ts: 1000 + after});
  const took = await travelMs(moving);
  // The tolerance covers the last frame and the 10 ms steps of travelMs.
  expect(Math.abs(took - expected)).toBeLessThanOrEqual(40);
  expect(moving.pose).toEqual({...north(20), heading: 0});
});

test('a car that has arrived stands still, however often its place is told again', async () => {
  const {scene, car: moving} = await car([{...START, ts: 0}]);
  // Twelve headings from 7 to 348, with crooked fractions in place and heading, so that a rounding
  // error on arrival would show up as a new movement.
  for (let heading = 7; heading < 360; heading += 31) {
    const there = {lat: START.lat + heading / 1e6, lng: START.lng - heading / 7e6, heading: heading + 0.1};
    const ts = heading * 1000;
    scene.setPose({...there, ts});
    await travelMs(moving);
    // Four seconds later would mean a movement of 4 s if the place were new. That none begins must
    // come from the place being the same.
    scene.setPose({...there, ts: ts + 4000});
    expect(moving.animation).toBe(0);
  }
});

test('fixes that are old, unreadable or nowhere change nothing', async () => {
  const {scene, car: still} = await car([{...START, ts: 5000}]);
  // Same time, earlier time, no time at all, and a latitude beyond the pole. The last one has a
  // newer ts, so only its place can rule it out.
  const useless: PoseFix[] = [
    {...north(50), ts: 5000},
    {...north(50), ts: 4000},
    {...north(50), ts: 'yesterday'},
    {lat: 91, lng: 24.75, ts: 6000},
  ];
  for (const fix of useless) scene.setPose(fix);
  expect(still.animation).toBe(0);
  expect(still.pose).toMatchObject(START);
});

test('the fix that is shown already glides onto a road that came late', async () => {
  const {scene, car: moving} = await car([{...START, ts: 5000}]);
  const target: VehiclePose = {...north(10), heading: 5};
  // A fix with the same ts is ignored in the test above. Here the second argument and a target
  // come with it, and the car has to move although the fix itself is not new.
  scene.setPose({...START, ts: 5000}, true, target);
  expect(await travelMs(moving)).toBeGreaterThan(300);
  expect(moving.pose).toEqual(target);
});

test('a running movement towards the very same target keeps its deadline', async () => {
  const {scene, car: moving} = await car([
    {...START, ts: 0},
    {...START, ts: 1000},
  ]);
  const target: VehiclePose = {...north(60), heading: 0};
  // The gap from 1000 to 5000 gives this movement 4 s. After 3 s the same target is told again,
  // and about 1 s must be left; a movement started afresh would take another 4 s.
  scene.setPose({...north(60), ts: 5000}, false, target);
  await vi.advanceTimersByTimeAsync(3000);
  scene.setPose({...north(60), ts: 9000}, false, target);
  expect(await travelMs(moving)).toBeLessThan(1100);
});

// The car is drawn on its road when it is 20 m off, and where it really is when it is 40 m off.
test.each([
  [20, 0],
  [40, 40],
])('a car %i m beside its road is shown %i m beside it', async (beside, shown) => {
  const {scene, car: moving} = await car();
  scene.setRoute(STREET);
  // 20 m are about 0.00018 degrees of latitude, but about 0.00024 degrees of longitude here.
  const degrees = (METRE * beside) / Math.cos((START.lat * Math.PI) / 180);
  scene.setPose({lat: north(100).lat, lng: START.lng + degrees, heading: 12, ts: 1000});
  await travelMs(moving);
  const off = ((moving.pose?.lng ?? 0) - START.lng) * 111_320 * Math.cos((START.lat * Math.PI) / 180);
  expect(off).toBeCloseTo(shown, 1);
  // The street runs due north, heading 0. The heading of the fix wins, also for a car that was
  // moved onto the road.
  expect(moving.pose?.heading).toBe(12);
});

test('a road that is planned anew on the way neither stops the car nor delays it', async () => {
  const {scene, car: moving} = await car([{...START, ts: 1000}]);
  scene.setRoute(STREET);
  // 80 m in 4 s. The new route differs only beyond 400 m, so the stretch still to drive is the
  // same before and after.
  scene.setPose({...north(80), ts: 5000});
  await vi.advanceTimersByTimeAsync(2000);
  const before = moving.pose?.lat ?? 0;
  scene.setRoute([...STREET, [north(400).lat, START.lng + 0.01]]);
  await vi.advanceTimersByTimeAsync(20);
  const after = moving.pose?.lat ?? 0;
  expect((after - before) / METRE).toBeGreaterThanOrEqual(0);
  // At 20 m a second the car covers about 0.4 m in these 20 ms. A negative value would be a step
  // back, 2 m or more a leap.
  expect((after - before) / METRE).toBeLessThan(2);
  // 4000 ms less the 2000 and the 20 that have passed.
  expect(Math.abs((await travelMs(moving)) - 1980)).toBeLessThan(60);
  expect(moving.pose).toMatchObject(north(80));
});

test('a car turns at a corner picture by picture, also on a phone that draws five in a second', async () => {
  const {scene, car: moving} = await car([{...START, heading: 0, ts: 1000}]);
  const corner: LatLngPair = [north(20).lat, START.lng];
  scene.setRoute([[START.lat, START.lng], corner, [corner[0], START.lng + 100 * METRE]]);
  // A frame comes only every 200 ms, but with the true time, so the movement keeps its duration
  // and has fewer pictures to turn in.
  const slow = vi
    .spyOn(window, 'requestAnimationFrame')
    .mockImplementation(draw => Number(setTimeout(() => draw(performance.now()), 200)));
  const headings: number[] = [];
  // Takes the place of the drawing and notes the heading the car has at that moment.
  vi.spyOn(scene, 'renderPose').mockImplementation(() => void headings.push(moving.pose?.heading ?? 0));
  scene.setPose({lat: corner[0], lng: START.lng + 60 * METRE, heading: 90, ts: 2000});
  await travelMs(moving);
  slow.mockRestore();
  expect(headings.at(-1)).toBe(90);
  // The first heading is compared with 0, the one the car started with. To reach 90 in steps below
  // 25 takes at least four pictures.
  const turns = headings.map((heading, i) => heading - (headings[i - 1] ?? 0));
  expect(Math.max(...turns)).toBeLessThan(25);
});

test('a hidden map takes the newest place and starts no frame', async () => {
  const {scene, car: moving, container} = await car([{...START, ts: 1000}]);
  scene.setPose({...north(30), ts: 5000});
  await vi.advanceTimersByTimeAsync(1000);
  // One second into a movement of four. The car must then stand at the end of its way, not at the
  // quarter it had reached.
  container.hidden = true; // on its way
  await vi.advanceTimersByTimeAsync(20);
  expect(moving).toMatchObject({animation: 0, pose: north(30)});
  scene.setPose({...north(60), ts: 9000});
  // No time passes between fix and check: on a hidden map the place is taken over within the call.
  expect(moving).toMatchObject({animation: 0, pose: north(60)});
});

test('a car that parks keeps facing its way and asks for no more frames', async () => {
  const {scene, car: moving} = await car([{...START, heading: 80, ts: 1000}]);
  // This fix has no heading. Its way leads north, yet the car keeps the 80 it had.
  scene.setPose({...north(30), ts: 2000});
  await travelMs(moving);
  expect(moving.pose?.heading).toBe(80);
  // The same place with a negative speed: nothing moves, and the camera's speed is 0 rather than
  // -1.
  scene.setPose({...north(30), speed: -1, ts: 6000});
  expect(moving).toMatchObject({animation: 0, cameraSpeed: 0});
});

test('the camera never follows the car under a finger', async () => {
  const {scene, map} = await car([{...START, ts: 1000}]);
  scene.camera.follow = true;
  scene.gestures.gestureOrigin = {x: 10, y: 10};
  scene.setPose({...north(30), ts: 2000});
  // Counted after setPose, so that only jumps made by later frames matter. The movement lasts 1 s:
  // 500 ms pass under the finger, and the car is still on its way when the finger lifts.
  const jumps = map.jumpTo.mock.calls.length;
  await vi.advanceTimersByTimeAsync(500);
  expect(map.jumpTo).toHaveBeenCalledTimes(jumps);
  scene.gestures.gestureOrigin = null;
  await vi.advanceTimersByTimeAsync(100);
  expect(map.jumpTo.mock.calls.length).toBeGreaterThan(jumps);
});

test('reduced motion makes every fix a jump', async () => {
  // Set before the scene is made, so that a query asked during its construction gets this answer
  // too. It is restored by hand, because afterEach resets only the timers.
  const match = vi.spyOn(window, 'matchMedia').mockReturnValue({matches: true} as MediaQueryList);
  const {scene, car: moving} = await car([{...START, ts: 1000}]);
  scene.setPose({...north(30), ts: 5000});
  expect(await travelMs(moving)).toBeLessThan(40);
  match.mockRestore();
});

test('from close by a passenger sees the detailed car, otherwise the compact one or a marker', async () => {
  const passengerCars = {id: 'cars', type: 'custom', ready: () => true, setFleet() {}} as never;
  const {scene, map, container, car: shown} = await car([{...START, ts: 1000}]);
  // Gives the kind of drawing and the number of markers in the page. A marker may stand only while
  // the kind is 'sprite', or the car would be seen twice.
  const drawn = () => {
    shown.updateVehicleRepresentation();
    return [container.dataset['vehicleRendering'], document.querySelectorAll('.mobility-taxi-plan').length];
  };
  expect(drawn()).toEqual(['sprite', 1]);
  scene.layers.passengerCars = passengerCars;
  expect(drawn()).toEqual(['compact-3d', 0]);
  scene.model.ready = true;
  // The detailed car begins at zoom 16 exactly; just below it the compact one stays, although the
  // model is ready.
  map.zoom = 15.9;
  expect(drawn()[0]).toBe('compact-3d');
  map.zoom = 16;
  expect(drawn()[0]).toBe('3d');
  // The fixture's preference is 'high', so medium quality takes the detailed car away here. The
  // same quality under 'auto' keeps it once kept is set.
  scene.rendering.quality = 'medium';
  expect(drawn()[0]).toBe('compact-3d');
  scene.rendering.qualityPreference = 'auto'; // a step down by itself keeps the model that was shown
  scene.model.kept = true;
  expect(drawn()[0]).toBe('3d');
  scene.rendering.displayMode = '2d';
  expect(drawn()).toEqual(['sprite', 1]);
});

test('a detailed car that the network withheld comes with the connection or after a while, a broken one never', async () => {
  const {scene, map} = await car([{...START, ts: 1000}]);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The id has to be the one VehicleModel looks for on the map, or it would not find its own layer
  // and could not retire it.
  const vehicleLayer = vi.fn<VehicleModule['vehicleLayer']>(() => ({id: 'vehicle-3d', type: 'custom'}) as never);
  // The loader can be added after the scene is made, because load reads the parts anew on each
  // call.
  Object.assign(scene.parts, {loadVehicle: async () => ({vehicleLayer})});
  map.zoom = 18;
  // The second argument of vehicleLayer is its failure callback. The last call is used, as the
  // newest layer is the one on the map.
  const fail = (unreachable: boolean) => vehicleLayer.mock.lastCall?.[1](new Error('No car'), unreachable);
  const asked = async (ms = 100) => {
    await vi.advanceTimersByTimeAsync(ms);
    return vehicleLayer.mock.calls.length;
  };
  scene.renderPose();
  expect(await asked()).toBe(1);
  // Unreachable, so a wait begins: 100 ms later nothing has been asked again, and the online event
  // ends the wait at once.
  fail(true);
  expect(await asked()).toBe(1);
  dispatchEvent(new Event('online'));
  expect(await asked()).toBe(2);
  fail(true);
  // Pauses grow with each failure. The first would be 30 s; the second is not over after 30 s but
  // is before 60 s have passed.
  expect(await asked(30_000)).toBe(2);
  expect(await asked(30_000)).toBe(3);
  // A failure that is not the network's starts no wait, so neither the online event nor a minute
  // brings another request.
  fail(false);
  dispatchEvent(new Event('online'));
  expect(await asked(60_000)).toBe(3);
  warn.mockRestore();
});

test('a detailed car that comes while the graphics are lost waits for the next map', async () => {
  const {scene, map} = await car([{...START, ts: 1000}]);
  const vehicleLayer = vi.fn();
  Object.assign(scene.parts, {loadVehicle: async () => ({vehicleLayer})});
  map.zoom = 18;
  // The module still arrives, but admit adds no layer without working graphics. attempted stays
  // true, which keeps this map from asking again; leaveMap clears it for the next one.
  vi.spyOn(map.canvas, 'getContext').mockReturnValue({isContextLost: () => true} as never);
  scene.renderPose();
  await vi.advanceTimersByTimeAsync(500);
  expect(vehicleLayer).not.toHaveBeenCalled();
  scene.model.leaveMap();
  expect(scene.model.attempted).toBe(false);
});

test('a map without the detailed car never asks for it', async () => {
  const {scene} = await car([{...START, ts: 1000}]);
  // The fixture's parts are empty here, so there is no loadVehicle, and drawing the car must not
  // set off a round of quality work for a model that can't come.
  const apply = vi.spyOn(scene.rendering, 'applyQuality');
  scene.renderPose();
  await vi.advanceTimersByTimeAsync(500);
  expect(apply).not.toHaveBeenCalled();
});

// The page's layout changes between these two widths: below 760 px the room is kept at the top,
// from 760 px on mainly at the left.
test.each([
  [759, {top: 110, left: 0}],
  [760, {top: 60, left: 240}],
])('on %i px the follow camera leaves room for the page', async (width, room) => {
  const {scene, container} = await car([{...START, heading: 30, ts: 1000}]);
  // The simulated page does no layout, so the width is set by hand, and the car is put on a map
  // again with that width in force.
  Object.defineProperty(container, 'clientWidth', {value: width});
  scene.car.addTo(new FakeMap() as never);
  expect(scene.cameraOptions()).toEqual({
    center: [START.lng, START.lat],
    bearing: 30,
    zoom: 18.15,
    pitch: 56,
    padding: {right: 0, bottom: 0, ...room},
  });
});

test('a driver sees car and pickup until the car drives off', async () => {
  const {scene, container} = await car([{...START, heading: 0, ts: 1000}], {operationalDriver: true});
  Object.defineProperties(container, {clientWidth: {value: 800}, clientHeight: {value: 600}});
  scene.car.addTo(new FakeMap() as never);
  scene.setTarget(north(600));
  const zoom = () => scene.cameraOptions()?.zoom ?? 0;
  scene.setMode('approach', {offer: true});
  // Car and pickup are 600 m apart, and showing both takes a zoom below 17. The close follow view
  // is 18.15.
  expect(zoom()).toBeLessThan(17);
  // Accepting the offer alone must not bring the camera close; the car still stands where it was.
  scene.setMode('approach');
  await vi.advanceTimersByTimeAsync(1000);
  expect(zoom()).toBeLessThan(17);

  // 5 m at speed 2 do not yet count as driving off, 10 m at speed 3 do. The follow zoom must then
  // be reached in full within 950 ms.
  scene.setPose({...north(5), speed: 2, ts: 5000});
  await vi.advanceTimersByTimeAsync(1000);
  expect(zoom()).toBeLessThan(17);
  scene.setPose({...north(10), speed: 3, ts: 9000});
  await vi.advanceTimersByTimeAsync(950);
  expect(zoom()).toBe(18.15);
});
