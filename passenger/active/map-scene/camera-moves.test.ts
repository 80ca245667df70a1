// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../../shared/page-scope.ts';
import type {LatLngPair, MapSceneOptions} from '../types.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

// Vitest hoists this call above the imports, so the scene is built on the fake renderer from the
// start.
vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

/**
 * Callers give latitude first and the renderer takes longitude first, so the expectations below
 * show these pairs swapped, as [24.75, 42.14].
 */
const HERE: LatLngPair = [42.14, 24.75];
const THERE: LatLngPair = [42.16, 24.73];
const route: LatLngPair[] = [HERE, [42.15, 24.75], THERE];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Whether a promise has settled by now. */
async function settled(work: Promise<unknown>): Promise<boolean> {
  let done = false;
  void work.then(() => {
    done = true;
  });
  // Advancing by zero lets queued promise callbacks run without moving the clock, so asking
  // whether a move has settled never uses up any of its time.
  await vi.advanceTimersByTimeAsync(0);
  return done;
}

test('a move settles when the camera arrives, is sent elsewhere, or half a second after its time', async () => {
  const {scene, map} = await sceneOnFakeMap();
  const first = scene.setCenter(HERE, 17);
  expect(map.easeTo).toHaveBeenLastCalledWith(
    expect.objectContaining({center: [24.75, 42.14], zoom: 17, duration: 360}),
  );
  expect(await settled(first)).toBe(false);
  // cameraMove stops a map that is still moving before it runs the next command, and the moveend
  // of that stop settles the first promise.
  const second = scene.setCenter(THERE, 17);
  expect(await settled(first)).toBe(true);
  map.arrive();
  expect(await settled(second)).toBe(true);

  const endless = scene.setCenter(HERE, 17);
  // The deadline is the 360 ms of the ease plus the 500 ms of SETTLES_WITHIN: at 859 the promise
  // must still be open, and at 860 it settles without any moveend.
  await vi.advanceTimersByTimeAsync(859);
  expect(await settled(endless)).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(await settled(endless)).toBe(true);

  // cameraMove catches what a command throws and settles at once, so a caller that awaits the move
  // is not left hanging until the deadline.
  map.easeTo.mockImplementationOnce(() => {
    throw new Error('No such place');
  });
  expect(await settled(scene.setCenter(HERE, 17))).toBe(true);
});

test('only a long way of a passenger is flown, and never longer than 1.2 s', async () => {
  const passenger = await sceneOnFakeMap();
  passenger.map.zoom = 13;
  // From 13 to 16.5 is a change of 3.5 levels, more than ARC_FROM, so #cameraArc flies; from 15 it
  // would be 1.5 and stays an ease.
  void passenger.scene.setCenter(THERE, 16.5, {offset: [0, -100]});
  const [flight] = passenger.map.flyTo.mock.lastCall ?? [];
  expect(flight).toMatchObject({curve: 1.42, speed: 1.2, zoom: 16.5, offset: [0, -100]});
  expect(flight?.duration).toBeGreaterThan(300);
  // The natural time from flightSeconds is cut at the sceneLong duration, which is also taken
  // whole when the container has no size and flightSeconds answers 0.
  expect(flight?.duration).toBeLessThanOrEqual(1200);
  passenger.map.zoom = 15;
  void passenger.scene.setCenter(THERE, 16.5);
  expect(passenger.map.flyTo).toHaveBeenCalledTimes(1);
  passenger.map.zoom = 13;
  // This tier does not allow the arc, so the long way becomes an ease whose timing is spread after
  // the caller's options: the 300 ms asked for gives way to 650.
  page.OstrelUiMotion = {current: () => ({tier: 'low', reduced: false}) as never};
  void passenger.scene.setCenter(THERE, 16.5, {duration: 300});
  // The motion is read before the first await of the move, so it can go right after the call. It
  // has to go, because the page object is shared with the tests that follow.
  delete page.OstrelUiMotion;
  expect(passenger.map.flyTo).toHaveBeenCalledTimes(1);
  expect(passenger.map.easeTo).toHaveBeenLastCalledWith(expect.objectContaining({zoom: 16.5, duration: 650}));

  const office = await sceneOnFakeMap({appearance: 'office'});
  office.map.zoom = 13;
  void office.scene.setCenter(THERE, 16.5);
  expect(office.map.easeTo).toHaveBeenLastCalledWith(expect.objectContaining({duration: 650}));
});

test('under reduced motion the camera is there at once', async () => {
  const match = vi.spyOn(window, 'matchMedia').mockReturnValue({matches: true} as MediaQueryList);
  const {scene, map} = await sceneOnFakeMap();
  map.zoom = 12;
  // A transition of 0 ms is written over the 900 ms asked for. It also keeps #cameraArc from
  // flying, although 4.5 levels would be far enough.
  expect(await settled(scene.setCenter(THERE, 16.5, {duration: 900}))).toBe(true);
  expect(map.easeTo).toHaveBeenLastCalledWith(expect.objectContaining({duration: 0}));
  match.mockRestore();
});

test('where no map of either kind came up, moves settle and do nothing, again and again', async () => {
  const {scene} = await sceneOnFakeMap();
  scene.loaded = false;
  scene.map = null;
  // Each call waits for the same settled ready promise. When that promise has not been replaced
  // meanwhile, #started gives up instead of looping, and a repeated call must end the same way.
  for (let i = 0; i < 3; i++) {
    scene.fitBounds(route);
    expect(await settled(scene.setCenter(HERE))).toBe(true);
  }
  expect(vi.getTimerCount()).toBe(0);
  // #goTo stores the place in center before it waits for a start, so the wish outlives a start
  // that fails.
  expect(scene.getCenter()).toEqual({lat: 42.14, lng: 24.75}); // where a retry opens
});

test('what is asked for during a start happens once there is a map, in that order', async () => {
  const {scene, map} = await sceneOnFakeMap({displayMode: '2d'});
  scene.loaded = false;
  let started = () => {};
  // Everything below waits on this one promise, and its continuations run in the order in which
  // they were attached.
  scene.ready = new Promise(resolve => {
    started = () => resolve(scene);
  });
  const arrival = scene.setCenter(HERE, 17);
  scene.fitBounds(route);
  scene.setRoute(route);
  scene.overview();
  expect(await settled(arrival)).toBe(false);
  // The waiting overview has kept no options. It runs afresh after the start, so it reads this
  // mode and the route set above.
  void scene.setDisplayMode('3d', {deferCamera: true});
  scene.loaded = true;
  started();
  await vi.advanceTimersByTimeAsync(0);
  expect(map.easeTo).toHaveBeenCalledTimes(1);
  // One framing comes from fitBounds and one from the overview.
  expect(map.fitBounds).toHaveBeenCalledTimes(2);
  expect(map.fitBounds.mock.lastCall?.[1]).toMatchObject({pitch: 36}); // as the map looks by then
});

test('a framing leaves out what panels cover, whatever insets following has left on the map', async () => {
  const {scene, map} = await sceneOnFakeMap();
  map.padding = {top: 110, bottom: 0, left: 0, right: 0};
  // The renderer adds this padding to the 110 px already on top of the map, so #fit hands over 74
  // - 110 = -36. Sides not named count as 0, and the point without a latitude is dropped before
  // the bounds are taken.
  scene.fitBounds([...route, [Number.NaN, 24]], {padding: {top: 74, bottom: 360}, maxZoom: 16.2});
  expect(map.fitBounds).toHaveBeenLastCalledWith(
    [24.73, 42.14, 24.75, 42.16],
    expect.objectContaining({padding: {top: -36, bottom: 360, left: 0, right: 0}, maxZoom: 16.2, duration: 440}),
  );
  // With no valid point left, #fit returns before it touches the map or the follow state.
  scene.fitBounds([[Number.NaN, 24]]);
  expect(map.fitBounds).toHaveBeenCalledTimes(1);
});

test('a framing that is asked for again on its way arrives without a jerk', async () => {
  const {scene, map} = await sceneOnFakeMap();
  scene.fitBounds(route, {padding: {bottom: 466}});
  // The key of a framing holds bounds, padding, view and container size but no duration, so this
  // jump matches the ease under way and is dropped.
  scene.fitBounds(route, {padding: {bottom: 466}, duration: 0});
  expect(map.fitBounds).toHaveBeenCalledTimes(1);
  // Another bottom inset makes another key, so this one runs, and with a duration of 0 its way
  // ends at the moment it begins.
  scene.fitBounds(route, {padding: {bottom: 520}, duration: 0});
  expect(map.fitBounds).toHaveBeenCalledTimes(2);
  scene.fitBounds(route, {padding: {bottom: 520}, duration: 0});
  expect(map.fitBounds).toHaveBeenCalledTimes(3); // a jump is no way: the map may have moved since
});

test('a framing that a change of mode has cut short is carried out when it is asked for again', async () => {
  const {scene, map} = await sceneOnFakeMap();
  const frame = () => scene.fitBounds(route, {padding: {bottom: 466}});
  frame();
  // Both framings have the same key and no time passes between them, so the second would be
  // dropped as a repetition if the interrupted way were still remembered.
  void scene.setDisplayMode('2d', {deferCamera: true, chunked: true});
  frame();
  expect(map.fitBounds).toHaveBeenCalledTimes(2);
});

test('the overview frames the route, or else every known place, and leaves the car', async () => {
  const onFollow = vi.fn();
  const {scene, map} = await sceneOnFakeMap({onFollow});
  scene.camera.follow = true;
  // Without a single valid place the overview returns before it stops following; otherwise the car
  // would be left for nothing.
  scene.overview();
  expect(map.fitBounds).not.toHaveBeenCalled();
  expect(scene.camera.follow).toBe(true);

  scene.setTarget({lat: 42.16, lng: 24.73});
  scene.setPoints([{lat: 42.14, lng: 24.75}]);
  scene.overview();
  expect(map.fitBounds).toHaveBeenLastCalledWith(
    [24.73, 42.14, 24.75, 42.16],
    expect.objectContaining({padding: {top: 100, bottom: 260, left: 48, right: 48}, bearing: -22, pitch: 36}),
  );
  expect(onFollow).toHaveBeenLastCalledWith(false);
  // A route of at least two points replaces the other places altogether, so the target at 42.16 no
  // longer widens the bounds.
  scene.setRoute([HERE, [42.15, 24.75]]);
  scene.overview();
  expect(map.fitBounds).toHaveBeenLastCalledWith([24.75, 42.14, 24.75, 42.15], expect.anything());
});

test('a move that cuts a change of tilt short finishes it', async () => {
  const {scene, map} = await sceneOnFakeMap({mode: 'top'});
  scene.setMode('explore');
  expect(map.easeTo).toHaveBeenLastCalledWith({pitch: 38, duration: 600});
  // The tilt has 600 ms to run and this ease would replace it, so #unfinishedTurn adds its pitch
  // of 38 to the new command.
  void scene.setCenter(HERE, 17);
  expect(map.easeTo).toHaveBeenLastCalledWith(expect.objectContaining({pitch: 38, zoom: 17}));
  // A pitch that the caller names is spread after the unfinished one and wins.
  scene.fitBounds(route, {pitch: 0});
  expect(map.fitBounds).toHaveBeenLastCalledWith(expect.anything(), expect.objectContaining({pitch: 0}));
  // After 700 ms the turn of 600 is over, and the next move must leave the tilt alone.
  await vi.advanceTimersByTimeAsync(700);
  void scene.setCenter(HERE, 17);
  expect(map.easeTo.mock.lastCall?.[0]).not.toHaveProperty('pitch');
});

test('a view that was framed flat is tilted again by the next screen of the same mode', async () => {
  const {scene, map} = await sceneOnFakeMap();
  // Naming a pitch sets pitchBorrowed, which is why the same mode tilts the map again below. That
  // turn clears the mark, so asking a third time moves nothing.
  scene.fitBounds(route, {pitch: 0});
  map.arrive();
  scene.setMode('explore');
  expect(map.easeTo).toHaveBeenLastCalledWith({pitch: 38, duration: 600});
  map.arrive();
  scene.setMode('explore');
  expect(map.easeTo).toHaveBeenCalledTimes(1);
});

test('a tilt that a hand cuts short is finished by the next screen', async () => {
  const {scene, map} = await sceneOnFakeMap({mode: 'top'});
  scene.setMode('explore');
  await vi.advanceTimersByTimeAsync(200);
  // Only 200 of the 600 ms have passed, so handTakesOver marks the tilt as borrowed and forgets
  // the turn. The next setCenter therefore carries no pitch, and the tilt waits for setMode.
  scene.camera.handTakesOver();
  map.arrive();
  void scene.setCenter(HERE, 17);
  expect(map.easeTo.mock.lastCall?.[0]).not.toHaveProperty('pitch');
  map.arrive();
  scene.setMode('explore');
  expect(map.easeTo).toHaveBeenLastCalledWith({pitch: 38, duration: 600});
});

test('news of a ride leaves the overview that its passenger looks at', async () => {
  const {scene, map} = await sceneOnFakeMap({mode: 'navigation'});
  scene.setRoute(route);
  scene.overview();
  map.arrive();
  // The overview named a pitch too and so borrowed the tilt, yet the mode of a ride does not take
  // it back as explore does above.
  scene.setMode('navigation');
  expect(map.easeTo).not.toHaveBeenCalled();
});

test('a camera that is turned on its way arrives all the same', async () => {
  const {scene, map} = await sceneOnFakeMap();
  void scene.setCenter(HERE, 17, {offset: [0, -80]});
  // The turn goes through goOn of the running way, which repeats centre, zoom and offset with the
  // new pitch. It lasts the longer of its own 320 ms and the 360 still to go.
  scene.camera.turn({pitch: 55, duration: 320});
  expect(map.easeTo).toHaveBeenLastCalledWith(
    expect.objectContaining({center: [24.75, 42.14], zoom: 17, offset: [0, -80], pitch: 55, duration: 360}),
  );
  scene.fitBounds(route);
  // Here the turn is the longer one, 600 ms against the 440 of the framing, and the bounds are
  // sent again with it.
  scene.camera.turn({pitch: 55, duration: 600});
  expect(map.fitBounds).toHaveBeenLastCalledWith(
    [24.73, 42.14, 24.75, 42.16],
    expect.objectContaining({pitch: 55, duration: 600}),
  );
  // The moveend clears the way, so the next turn is a plain ease without a centre.
  map.arrive();
  scene.camera.turn({pitch: 40, duration: 320});
  expect(map.easeTo).toHaveBeenLastCalledWith({pitch: 40, duration: 320});
  map.arrive();
  const moves = map.easeTo.mock.calls.length;
  scene.camera.turn({pitch: 0, duration: 320}); // as it stands already
  expect(map.easeTo).toHaveBeenCalledTimes(moves);

  void scene.setCenter(THERE, 17);
  scene.setDisplayMode('2d');
  expect(map.easeTo).toHaveBeenLastCalledWith(expect.objectContaining({center: [24.73, 42.16], pitch: 0, bearing: 0}));
});

/**
 * Sets follow directly, because recenter would start an ease that owns the camera and holds back
 * the follow frames.
 */
const following = async (options: MapSceneOptions = {}) => {
  const made = await sceneOnFakeMap({mode: 'navigation', ...options});
  made.scene.setPose({lat: 42.14, lng: 24.75, heading: 90, ts: 1});
  made.scene.camera.follow = true;
  await vi.advanceTimersByTimeAsync(50);
  return made;
};

test('equal insets apply once; those of a panel that moves are eased through the follow frames', async () => {
  const {scene, map} = await following();
  const resize = vi.spyOn(scene, 'resize');
  scene.setViewportInsets({bottom: 300});
  scene.setViewportInsets({bottom: 300});
  expect(resize).toHaveBeenCalledTimes(1);
  expect(scene.camera.overviewPadding).toEqual({top: 24, bottom: 324, left: 24, right: 24});

  scene.setViewportInsets({bottom: 100}, {duration: 200, easing: t => t});
  // Halfway from 300 to 100 the linear curve gives about 200; the wide limits allow for the step
  // between animation frames.
  await vi.advanceTimersByTimeAsync(100);
  const {bottom} = scene.camera.cameraPadding ?? {};
  expect(bottom).toBeGreaterThan(150);
  expect(bottom).toBeLessThan(250);
  expect(map.jumpTo).toHaveBeenLastCalledWith(expect.objectContaining({padding: scene.camera.cameraPadding}), {
    passengerFollowFrame: true,
  });
  scene.setViewportInsets({bottom: 100}); // the running ease is dropped, so the same insets apply again
  expect(scene.camera.cameraPadding?.bottom).toBe(100);
  // The ease painted through renderPose and never resized, so the second resize belongs to the
  // call without a duration.
  expect(resize).toHaveBeenCalledTimes(2);

  scene.setViewportInsets({bottom: 200}, {duration: 200});
  scene.suspend();
  // No frame has run since the ease began, so the target is reached only because cancelling
  // settles on it by default.
  expect(scene.camera.cameraPadding?.bottom).toBe(200);

  // Without follow there are no frames to carry an ease, so the next insets apply at once in spite
  // of their 200 ms.
  scene.stopFollow();
  scene.setViewportInsets({bottom: 40}, {duration: 200});
  expect(scene.camera.cameraPadding?.bottom).toBe(40);
});

test('the way back to the car is one ease, and no follow frame jumps before its end', async () => {
  const {scene, map} = await following();
  scene.recenter();
  expect(map.easeTo).toHaveBeenLastCalledWith(expect.objectContaining({duration: 440, bearing: 90}));
  const jumps = map.jumpTo.mock.calls.length;
  scene.renderPose();
  expect(map.jumpTo).toHaveBeenCalledTimes(jumps);
  // The ease owns the camera for 440 ms plus the 50 of AFTER_EASE, so after 500 a follow frame may
  // jump again.
  await vi.advanceTimersByTimeAsync(500);
  scene.renderPose();
  expect(map.jumpTo).toHaveBeenCalledTimes(jumps + 1);
});

test('the way back to a known car never leads to the destination, however early it is asked for', async () => {
  const {scene, map} = await following();
  scene.setTarget({lat: 42.16, lng: 24.73});
  scene.loaded = false;
  // The pose is known but no frame can be made before loading, and the branch that heads for the
  // target is barred by that pose. Only follow is set, and the car takes the camera later.
  scene.recenter();
  scene.loaded = true;
  // Gives a move that was wrongly queued the chance to show itself before the calls are compared.
  await vi.advanceTimersByTimeAsync(0);
  expect([scene.camera.follow, map.easeTo.mock.calls]).toEqual([true, []]);
});

test('the car has a place on the screen only while the map shows it', async () => {
  const {scene, map, container} = await following();
  // happy-dom lays nothing out, so the size against which the point is tested has to be defined by
  // hand.
  Object.defineProperties(container, {clientWidth: {value: 390}, clientHeight: {value: 600}});
  map.project = () => ({x: 100, y: 200});
  expect(scene.vehicleScreenPoint()).toEqual({x: 100, y: 200});
  // 400 lies beyond the width of 390, so the point is refused although its height fits.
  map.project = () => ({x: 400, y: 200});
  expect(scene.vehicleScreenPoint()).toBeNull();
  map.project = () => ({x: 100, y: 200});
  // The point is inside again, so only the visibility of the scene can turn the answer to null.
  scene.setCovered(true);
  expect(scene.vehicleScreenPoint()).toBeNull();
});
