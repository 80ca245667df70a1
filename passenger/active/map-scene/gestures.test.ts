// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {RendererMap} from '../types.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

// Vitest lifts this above the imports, so the scene gets the fake renderer when it loads.
vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * A scene that follows its car, with gestures attached to a fake map. `touch` sends pointer
 * events, to the canvas unless told otherwise, `supersede` makes the map count as replaced, and
 * `hand` is the event data that marks a camera move as made by a person.
 */
async function followedMap() {
  const {scene, map} = await sceneOnFakeMap();
  const afterSettle = vi.fn();
  let current = true;
  scene.gestures.attachCameraInput(map as unknown as RendererMap, map.canvas, {
    isCurrent: () => current,
    afterSettle,
    onMoveEnd() {},
  });
  // Following has to be on, or the tests could not see a drag end it.
  scene.camera.follow = true;
  const touch = (kind: string, {id = 1, x = 0, y = 0, button = 0, target = map.canvas as EventTarget} = {}) =>
    target.dispatchEvent(new PointerEvent(`pointer${kind}`, {pointerId: id, clientX: x, clientY: y, button}));
  const supersede = () => {
    current = false;
  };
  return {scene, map, touch, afterSettle, supersede, hand: {originalEvent: new Event('touchmove')}};
}

test('a tap keeps the camera with the car; preparation waits until 180 ms after it', async () => {
  const {scene, touch, afterSettle} = await followedMap();
  const resumed = [vi.spyOn(scene.layers, 'scheduleAll'), vi.spyOn(scene.rendering, 'scheduleRasterRestore')];
  touch('down');
  expect(scene.gestures).toMatchObject({mapGestureActive: true, gestureOrigin: {x: 0, y: 0}});
  // Exactly 5 px from the start (3, 4 and 5 make a right triangle), and only more than 5 is a
  // drag.
  touch('move', {x: 3, y: 4});
  touch('up', {target: window}); // beside the map
  await vi.advanceTimersByTimeAsync(179);
  expect(scene.gestures.mapGestureActive).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  expect(scene.gestures).toMatchObject({mapGestureActive: false, gestureOrigin: null});
  expect(scene.camera.follow).toBe(true);
  expect(afterSettle).toHaveBeenCalledTimes(1);
  for (const work of resumed) expect(work).toHaveBeenCalledTimes(1);
});

test('the first close view of the city is prepared 90 ms after the hands rest', async () => {
  const {scene, map, touch} = await followedMap();
  // One tap, then a look after 90 ms. The second 90 ms complete the usual 180, so the next round
  // starts with no gesture left over.
  const rests = async () => {
    touch('down');
    touch('up', {target: window});
    await vi.advanceTimersByTimeAsync(90);
    const rested = !scene.gestures.mapGestureActive;
    await vi.advanceTimersByTimeAsync(90);
    return rested;
  };
  expect(await rests()).toBe(false);
  map.zoom = 16.1;
  expect(await rests()).toBe(true);
  // The shorter rest belongs to the close 3D city; in 2D the usual 180 ms apply again.
  scene.rendering.displayMode = '2d';
  expect(await rests()).toBe(false);
});

test('a drag of more than 5 px leaves the car', async () => {
  const {scene, touch} = await followedMap();
  touch('down', {x: 10, y: 10});
  touch('move', {x: 16, y: 10});
  expect(scene.camera.follow).toBe(false);
});

test('no move of the scene tears the map from under a finger', async () => {
  const {scene, map, touch, hand} = await followedMap();
  touch('down');
  // A finger alone is not enough: the map counts as in hand only while a finger is down and the
  // renderer moves under it.
  map.fire('movestart', hand);
  map.moving = true;
  await scene.setCenter([42.15, 24.75], 17, {duration: 0});
  scene.fitBounds([[42.15, 24.75]]);
  expect(map.stop).not.toHaveBeenCalled();
  expect(map.easeTo).not.toHaveBeenCalled();
  expect(map.fitBounds).not.toHaveBeenCalled();

  // With no finger left the map is no longer in hand, although it still moves, so the scene may
  // steer again.
  touch('up', {target: window});
  void scene.setCenter([42.15, 24.75], 17);
  expect(map.easeTo).toHaveBeenCalledTimes(1);
});

test('with two fingers down, the gesture ends with the second', async () => {
  const {scene, touch} = await followedMap();
  touch('down', {id: 1, x: 1});
  touch('down', {id: 2, x: 2});
  touch('up', {id: 2, target: window});
  // The origin falls back to the finger that is still down, not to the one just lifted.
  expect(scene.gestures.gestureOrigin).toEqual({x: 1, y: 0});
  // Far more than the 180 ms of rest, yet no countdown runs while a finger remains.
  await vi.advanceTimersByTimeAsync(400);
  expect(scene.gestures.mapGestureActive).toBe(true);
  touch('cancel', {id: 1, target: window});
  await vi.advanceTimersByTimeAsync(180);
  expect(scene.gestures.mapGestureActive).toBe(false);
});

test('a map that glides on after a fling settles when it stands', async () => {
  const {scene, map, hand} = await followedMap();
  // No pointer event comes first: a move that carries an original event is enough to start a
  // gesture.
  map.fire('movestart', hand);
  expect(scene.gestures).toMatchObject({mapGestureActive: true, rasterGestureActive: true});
  expect(scene.camera.follow).toBe(false);
  map.moving = true;
  map.fire('moveend');
  // The countdown begins at `moveend` and starts over while the map moves: it ends at 180 and 360
  // ms, and the next end is due at 540. The map stands from 500 ms on, so that one closes the
  // gesture.
  await vi.advanceTimersByTimeAsync(500);
  expect(scene.gestures.mapGestureActive).toBe(true);
  map.moving = false;
  await vi.advanceTimersByTimeAsync(180);
  expect(scene.gestures.mapGestureActive).toBe(false);
});

test('the scene may move its own camera, and a mouse go back a page', async () => {
  const {scene, map, touch} = await followedMap();
  const restore = vi.spyOn(scene.rendering, 'cancelRasterRestore');
  // Without an original event the move is the scene's own: it cancels the raster restore but
  // starts no gesture.
  map.fire('movestart');
  // Buttons above 2 are the extra ones of a mouse and never count as a touch.
  touch('down', {button: 3});
  expect(restore).toHaveBeenCalled();
  expect(scene.gestures).toMatchObject({mapGestureActive: false, rasterGestureActive: false, gestureOrigin: null});
  expect(scene.camera.follow).toBe(true);
});

test('a window that loses its focus in the middle of a drag lets go', async () => {
  const {scene, map, touch, hand} = await followedMap();
  touch('down');
  map.fire('movestart', hand);
  map.moving = true;
  // The fingers are forgotten at once, but the renderer's gesture lasts as long as the map moves,
  // which also holds back the countdown.
  window.dispatchEvent(new Event('blur'));
  expect(scene.gestures).toMatchObject({rasterGestureActive: true, gestureOrigin: null}); // it glides to its end
  map.moving = false;
  // Now the map stands, so the same event ends the renderer's gesture and starts the 180 ms.
  window.dispatchEvent(new Event('blur'));
  await vi.advanceTimersByTimeAsync(180);
  expect(scene.gestures).toMatchObject({mapGestureActive: false, rasterGestureActive: false, gestureOrigin: null});
});

test('a map that is gone or replaced hears nothing', async () => {
  const {scene, map, touch, supersede} = await followedMap();
  supersede();
  touch('down');
  expect(scene.gestures.mapGestureActive).toBe(false);
  const removed = await followedMap();
  removed.touch('down', {id: 1});
  removed.map.remove(); // with a finger on it
  // Removal took the listeners off the canvas, so this touch is unheard and the state stays as the
  // reset left it.
  removed.touch('down', {id: 2});
  expect(removed.scene.gestures).toMatchObject({mapGestureActive: false, gestureOrigin: null});
  // Takes this map's listeners off the window, which outlives the test.
  map.remove();
});
