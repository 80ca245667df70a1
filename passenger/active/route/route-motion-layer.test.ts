/*
 * Drives the route layer through a recording WebGL context and a stubbed map, and judges it by the
 * calls and uniforms that a frame leaves behind. The route runs straight east, so a position in
 * metres is also its distance along the route and can be compared directly with the uniforms. Each
 * test sets a route, a pose or traffic first and then draws a frame, since the uniforms are read
 * from what was drawn. Time moves by the milliseconds handed to `frame`, which makes stalls and
 * reveals repeatable.
 */
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {recordingGl} from '../layer/gl.fixture.ts';
import {BUILDING_MATERIAL_UNITS, BUILDING_MATERIAL_WORLD, fromLocalMetres} from '../layer/local-metre-frame.ts';
import {gradeRoutePartition} from '../roads/grade-route-geometry.ts';
import {indexOf, mappedRoad, places} from '../roads/roads.fixture.ts';
import type {LngLat, RendererMap, VehiclePose} from '../types.ts';
import {passengerRouteMotionLayer} from './route-motion-layer.ts';

const route: LngLat[] = [0, 100, 200, 300, 400, 1000].map(x => fromLocalMetres([x, 0]));
const carAt = (x: number): VehiclePose => {
  const [lng, lat] = fromLocalMetres([x, 0]);
  return {lng, lat, heading: 90};
};

/**
 * The clock is shared by the tests in this file and is not set back between them, so what counts
 * is the time between frames, not its absolute value.
 */
let now = 1000;
beforeEach(() => void vi.spyOn(performance, 'now').mockImplementation(() => now));
afterEach(() => void vi.restoreAllMocks());

interface Given {
  gl?: Record<string, unknown>;
  theme?: () => number;
  isVisible?: () => boolean;
}

/** The layer on a map that shows 350 m of road, a pixel for each metre. */
function ribbon({gl: overrides = {}, theme = () => 0, isVisible = () => true}: Given = {}) {
  const context = recordingGl(overrides);
  const map = {
    triggerRepaint: vi.fn(),
    getContainer: () => ({clientWidth: 400, clientHeight: 300}),
    getPadding: () => ({top: 0, bottom: 0, left: 0, right: 50}),
    // The inverse of the layer's local frame, from longitude to metres east, so that the visible
    // stretch can be read off in route metres. The height on the screen is constant because the
    // route has no bends.
    project: ([lng]: LngLat) => ({
      x: ((lng + 180) / 360 - BUILDING_MATERIAL_WORLD[0]) / BUILDING_MATERIAL_UNITS,
      y: 100,
    }),
    getCenter: () => ({lng: 24.75, lat: 42.14}),
    getZoom: () => 17,
    getPixelRatio: () => 2,
  };
  const onFailure = vi.fn();
  const layer = passengerRouteMotionLayer({
    getThemeWeight: theme,
    getDeckWeight: () => 1,
    highQuality: () => true,
    isVisible,
    onFailure,
  });
  const identity = Float64Array.from({length: 16}, (_, i) => (i % 5 === 0 ? 1 : 0));
  const frame = (ms = 16) => {
    now += ms;
    layer.render(context.gl, {defaultProjectionData: {mainMatrix: identity}} as unknown as CustomRenderMethodInput);
  };
  layer.onAdd(map as unknown as RendererMap, context.gl);
  return {layer, map, frame, onFailure, ...context};
}

test('a fix moves one number and uploads nothing; the whole route is one draw', () => {
  const {layer, frame, count, uniform, forget} = ribbon();
  layer.setRoute(route, 'navigation', () => null);
  layer.setPose(carAt(50));
  frame();
  expect([count('bufferData'), count('drawArrays')]).toEqual([1, 1]);
  expect(uniform('progress')).toBeCloseTo(50, 3);

  // From here the counters start at zero. The same route is handed over again, as happens with
  // each new position, and must cause neither an upload nor new colours.
  forget();
  layer.setRoute(route, 'navigation', () => null);
  layer.setPose(carAt(80));
  frame();
  expect([count('bufferData'), count('drawArrays'), count('uniform4fv')]).toEqual([0, 1, 0]);
  expect(uniform('progress')).toBeCloseTo(80, 3);
});

test('slow traffic is painted on the road itself, also on one that is planned anew', () => {
  const {layer, frame, uniform} = ribbon();
  const jam = {color: '#ff0000', line: route.slice(1, 4)};
  // What comes back is what the layer could not paint, so that the caller can show it in another
  // way.
  expect(layer.setTraffic([jam])).toEqual([jam]); // there is no road yet
  layer.setRoute(route, 'navigation', () => null);
  expect(layer.setTraffic([jam])).toEqual([]);
  frame();
  const stretch = () => [...(uniform('jam') as Float32Array).slice(0, 2)].map(Math.round);
  expect([uniform('jams'), ...stretch()]).toEqual([1, 100, 300]);
  // The new route starts 100 m further on, so the same jam moves from 100–300 to 0–200.
  // `setTraffic` is not called again: the layer has to keep the jams and place them anew itself.
  layer.setRoute(route.slice(1), 'navigation', () => null);
  frame();
  expect(stretch()).toEqual([0, 200]);
  layer.setTraffic([]);
  frame();
  expect(uniform('jams')).toBe(0);
});

test('jams off the route, or more than it can show, are handed back', () => {
  const {layer, frame, uniform} = ribbon();
  layer.setRoute(route, 'navigation', () => null);
  const onRoute = Array.from({length: 17}, () => ({color: '#ff0000', line: route.slice(1, 3)}));
  const elsewhere = {color: '#ff0000', line: [fromLocalMetres([0, 50]), fromLocalMetres([100, 50])]};
  // The first lies 50 m beside the road. Of the 17 on it, 16 are painted and the last is returned,
  // in the order in which they were given.
  expect(layer.setTraffic([elsewhere, ...onRoute])).toEqual([elsewhere, onRoute[16]]);
  frame();
  expect(uniform('jams')).toBe(16);
});

test('only a deck under the route builds the mesh anew, and the car stays where it is', () => {
  const {layer, frame, count, uniform, forget} = ribbon();
  const decks = (...roads: LngLat[][]) => {
    const index = indexOf(...roads.map(road => mappedRoad({}, road)));
    // The index is built afresh for each call, so the layer has to be told to ask for the
    // partition again. The counters are cleared after `setRoute`, which means that an upload
    // counts here if the frame makes it.
    layer.invalidateGeometry();
    layer.setRoute(route, 'navigation', () => gradeRoutePartition(index, route).motionRuns);
    forget();
    frame();
    return count('bufferData');
  };
  const elsewhere = places([0, 500], [100, 500]);
  const below = places([200, 0], [300, 0]);
  layer.setRoute(route, 'navigation', () => null);
  layer.setPose(carAt(50));
  frame();
  // What matters is whether the decks under the route differ from the last time. A bridge 500 m
  // away changes nothing, whether it appears or goes; the one between 200 and 300 m costs an
  // upload when it comes and another when it goes.
  expect([decks(elsewhere), decks(elsewhere, below), decks(below), decks()]).toEqual([0, 1, 0, 1]);
  expect(uniform('progress')).toBeCloseTo(50, 3);
});

test('mode and theme repaint without a new mesh, and only when their colours change', () => {
  let theme = 0;
  const {layer, frame, count, forget} = ribbon({theme: () => theme});
  layer.setRoute(route, 'approach', () => null);
  frame();
  forget();
  // 0.004 of the way to day rounds to step 0 of 64, so the colours are still those of the night.
  theme = 0.004;
  frame();
  expect(count('uniform4fv')).toBe(0);
  layer.setRoute(route, 'navigation', () => null);
  frame();
  expect([count('uniform4fv'), count('bufferData')]).toEqual([1, 0]);
});

test('a reveal draws the road in view from the car on, only in drawn frames', async () => {
  const ended = vi.fn();
  const {layer, frame, uniform} = ribbon();
  layer.setRoute(route, 'explore', () => null);
  layer.setPose(carAt(50));
  expect(layer.reveal({durationMs: 600, curve: t => t, onEnd: ended})).toBe(true);

  // However long the stall, the first frame advances the reveal by 1/36 of its 600 ms, about 17
  // ms, and a later one by at most 2/36. The stretch to uncover is 350 m, from the car at 50 to
  // metre 400.
  frame(5000); // a stall before the first frame
  expect(uniform('reveal')).toBeCloseTo(50 + 350 / 36, 2);
  frame(5000);
  expect(uniform('reveal')).toBeCloseTo(50 + (350 / 36) * 3, 2);
  // After 3/36, sixteen frames of 2/36 each reach 35/36, just short of the end; the seventeenth
  // passes it.
  for (let i = 0; i < 16; i++) frame(100);
  expect(layer.revealing()).toBe(true);
  frame(100);
  expect(layer.revealing()).toBe(false);
  expect(uniform('reveal')).toBe(1e7);
  // The callback waits for a microtask, so it does not run inside the render call that finishes
  // the reveal.
  expect(ended).not.toHaveBeenCalled();
  await Promise.resolve();
  expect(ended).toHaveBeenCalledOnce();
});

test('a held route waits hidden, and is drawn from where it was held', () => {
  const {layer, frame, uniform} = ribbon();
  layer.setRoute(route, 'approach', () => null);
  layer.setPose(carAt(50));
  layer.hold();
  layer.setPose(carAt(150));
  frame();
  expect(uniform('reveal')).toBeCloseTo(50, 3);
  // A curve that stays at 0 keeps the reveal at its starting point, which shows that it begins at
  // the held 50 m and not at the car's newer 150 m.
  layer.reveal({durationMs: 600, curve: () => 0});
  frame();
  expect(uniform('reveal')).toBeCloseTo(50, 3);
});

// `reveal` answers false when there is nothing to animate. The hold must end all the same, or the
// route would stay hidden; 1e7 lies far beyond the last metre of this route.
test.each([{durationMs: 0}, {mode: 'none' as const}])('%j ends a hold and shows the route at once', options => {
  const {layer, frame, uniform} = ribbon();
  layer.setRoute(route, 'approach', () => null);
  layer.hold();
  expect(layer.reveal(options)).toBe(false);
  frame();
  expect(uniform('reveal')).toBe(1e7);
});

test('an unseen map draws nothing, and its reveal does not go on', () => {
  let visible = false;
  const {layer, frame, count, uniform} = ribbon({isVisible: () => visible});
  layer.setRoute(route, 'explore', () => null);
  layer.reveal({curve: t => t});
  frame(10_000);
  expect(count('drawArrays')).toBe(0);
  visible = true;
  // The hidden frame took no share of the reveal: the first visible one shows the usual 1/36, here
  // of 400 m, because without a pose the route is uncovered from its start.
  frame(10_000);
  expect(uniform('reveal')).toBeCloseTo(400 / 36, 1);
});

// The cases fail at successive stages: compiling a shader, linking the program and allocating the
// buffer.
test.each([
  [{getShaderParameter: () => false, getShaderInfoLog: () => ''}, 'Route shader compilation failed'],
  [{getProgramParameter: () => false, getProgramInfoLog: () => 'no varyings left'}, 'no varyings left'],
  [{createBuffer: () => null}, 'Route vertex buffer allocation failed'],
])('a driver that refuses is reported once and leaves nothing behind', (gl, message) => {
  const {layer, frame, onFailure, count} = ribbon({gl});
  // The full list of calls is compared, so a second report while the layer is being added would
  // fail here. Afterwards the layer must still accept a route, a reveal and a frame without
  // drawing.
  expect(onFailure.mock.calls).toEqual([[new Error(message)]]);
  expect(layer.ready?.()).toBe(false);
  layer.setRoute(route, 'explore', () => null);
  expect(layer.reveal({})).toBe(false);
  frame();
  expect(count('drawArrays')).toBe(0);
  expect(count('deleteShader')).toBe(count('createShader'));
  expect(count('deleteProgram')).toBeGreaterThan(0);
});
