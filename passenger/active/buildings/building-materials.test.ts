/*
 * Drives the whole layer against a made-up city and a GL that records its calls, and judges it by
 * what a frame draws, what opacity the native buildings have and what the layer reports. Each case
 * changes the city, the camera or the hand, fires the map's event, and then either draws a frame
 * at once or lets the timers run first. That order matters: some work belongs to the frame, the
 * rest to the time after it.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {recordingGl} from '../layer/gl.fixture.ts';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import {type BuildingMaterialLayerOptions, buildingMaterialLayer} from './building-materials.ts';
import {LoadedCity, row, SOURCE, tileEvent} from './loaded-city.fixture.ts';

// Waiting is done by moving the clock, so slices and delays run at once and in a fixed order.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const IDENTITY = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
/**
 * The colour mask is read as four values, any other state as one.
 */
const getParameter = (name: string) => (name === 'COLOR_WRITEMASK' ? [true, true, true, true] : true);
const OPACITY = 'buildings-3d fill-extrusion-opacity';

/** A coat on a map of so many houses; a node has no workers, so the page builds what does not go at once. */
function coated(houses: number, options: BuildingMaterialLayerOptions = {}, overrides = {}) {
  // The houses must stand before onAdd, as the first frame of a small city already expects their
  // mesh.
  const city = new LoadedCity();
  city.houses = row(houses);
  city.opacity[OPACITY] = 0.9;
  // An object, so that a case can put the hand down after the layer has taken its callback.
  const hand = {isDown: false};
  // Overrides come last and so replace the defaults; in this way a case makes the GL fail.
  const {gl, calls, count} = recordingGl({isContextLost: () => false, getParameter, ...overrides});
  const onWarning = vi.fn();
  const onStats = vi.fn();
  const layer = buildingMaterialLayer({isInteracting: () => hand.isDown, onWarning, onStats, ...options});
  layer.onAdd(city.map, gl);
  /** The stretches of vertices that a frame draws. */
  const frame = () => {
    // Emptied first, so that draws and counts belong to this frame alone.
    calls.splice(0);
    layer.render(gl, {defaultProjectionData: {mainMatrix: IDENTITY}, projectionMatrix: IDENTITY} as never);
    return calls.filter(([name]) => name === 'drawArrays').map(([, , first, length]) => [first, length]);
  };
  const rest = async () => {
    city.fire('idle');
    await vi.advanceTimersByTimeAsync(400);
  };
  return {city, layer, hand, gl, count, onWarning, onStats, frame, rest};
}

test('the coat takes the picture, and leaves it without losing its mesh', async () => {
  const {city, layer, count, frame, rest, onStats} = coated(3);
  expect(frame()).toHaveLength(1);
  expect(count('bufferData')).toBe(1);
  // While the coat draws, the native opacity stands at 1; when it steps back, the 0.9 found at the
  // start returns.
  expect(city.opacity[OPACITY]).toBe(1);
  expect(layer.isPrepared()).toBe(true);

  city.view.zoom = 15;
  await rest();
  expect(city.opacity[OPACITY]).toBe(0.9);
  expect(onStats.mock.lastCall?.[0]).toMatchObject({lod: 'native-overview', drawCalls: 0});
  city.view.zoom = 18;
  await rest();
  expect(frame()).toHaveLength(1);
  // Coming back uploads nothing, because the mesh stayed on the GPU.
  expect(count('bufferData')).toBe(0);
});

test('a still city neither looks again nor asks for frames', async () => {
  const {city, frame, rest} = coated(3);
  frame();
  await rest();
  // Cleared once the city has settled, so that the first look and its frames do not count.
  city.triggerRepaint.mockClear();
  city.queryRenderedFeatures.mockClear();
  await rest();
  frame();
  expect(city.queryRenderedFeatures).not.toHaveBeenCalled();
  expect(city.triggerRepaint).not.toHaveBeenCalled();
});

test('a coat that holds for the next view too says so in a frame', async () => {
  const {city, layer, frame, rest} = coated(3);
  // Answers whether the layer was prepared before the rest, whether it was after it, and how many
  // frames it asked for meanwhile.
  const look = async (metres: number) => {
    city.view.center = fromLocalMetres([metres, 0]);
    city.fire('move');
    frame();
    const isPrepared = layer.isPrepared();
    city.triggerRepaint.mockClear();
    await rest();
    return [isPrepared, layer.isPrepared(), city.triggerRepaint.mock.calls.length];
  };
  await look(-1570); // the houses are at its eastern edge
  // The new view is unproven until the rest. Its houses turn out the same, so no mesh brings a
  // frame, and the layer must ask for one itself.
  expect(await look(150)).toEqual([false, true, 1]);
  expect(await look(150)).toEqual([true, true, 0]);
});

test('a house that goes is gone in the next picture, and its neighbours stay', async () => {
  const {city, frame, rest} = coated(3);
  const [[, whole] = []] = frame();
  city.houses.splice(1, 1);
  city.moving = true; // so that the new mesh takes its time
  city.fire('sourcedata', tileEvent());
  // Walls lie before roofs, in the same order. Of W1 W2 W3 R1 R2 R3 the middle house takes W2 and
  // R2, which leaves W1, then W3 with R1, then R3.
  const parts = frame();
  expect(parts).toHaveLength(3); // walls before the gap, those after it with the first roof, and the last roof
  expect(parts.reduce((sum, [, length]) => sum + Number(length), 0)).toBeLessThan(Number(whole));
  await rest();
  // The new mesh has no gaps, so one stretch is enough again.
  expect(frame()).toHaveLength(1);
});

test('news of the city hold up no frame in which the coat is still unseen', async () => {
  let weight = 0;
  const {city, layer, frame, rest} = coated(3, {getDetailWeight: () => weight});
  city.queryRenderedFeatures.mockClear();
  city.houses = row(5);
  city.fire('sourcedata', tileEvent());
  frame();
  expect(city.queryRenderedFeatures).not.toHaveBeenCalled();
  await rest();
  // The look that the frame left out is made up for in the rest, and once.
  expect(city.queryRenderedFeatures).toHaveBeenCalledTimes(1);
  weight = 1;
  expect([frame().length, layer.isPrepared()]).toEqual([1, true]);
});

test('under a hand the coat stays as it is, and catches up afterwards', async () => {
  const {city, layer, hand, count, frame, rest} = coated(3);
  const [before] = frame();
  hand.isDown = true;
  city.houses = row(5);
  city.fire('sourcedata', tileEvent());
  await rest();
  // Five houses are loaded, but the stretch is still that of three.
  expect(frame()).toEqual([before]);
  expect(count('bufferData')).toBe(0);

  hand.isDown = false;
  // Lifting the hand fires no event here, so the layer has to be told.
  layer.schedule();
  await rest();
  expect(Number(frame()[0]?.[1])).toBeGreaterThan(Number(before?.[1]));
});

test('a mesh that is done while a hand is on the map is asked for again', async () => {
  // Ninety houses are too many for one go, so the first frame has nothing to draw yet.
  const {layer, hand, frame, rest} = coated(90);
  expect(frame()).toEqual([]);
  hand.isDown = true;
  await rest();
  expect(frame()).toEqual([]);
  // The mesh had time to finish but was not taken over, so the layer may not call itself prepared.
  expect(layer.isPrepared()).toBe(false);
  hand.isDown = false;
  layer.schedule();
  await rest();
  expect(frame()).toHaveLength(1);
});

test('a ride sees new houses while its camera moves on', async () => {
  const {city, layer, onStats, rest} = coated(90);
  city.moving = true;
  city.view.center = [24.773, 42.14]; // the first houses are out of sight before their mesh is done
  layer.refresh();
  await rest();
  const parts = onStats.mock.calls.map(([stats]) => stats.parts);
  // The mesh of all ninety is shown although the camera has left its place; the smaller one for
  // the new place follows. Dropping each outdated mesh would leave a moving camera without any.
  expect(parts).toContain(90);
  expect(parts.at(-1)).toBeLessThan(90);
});

test('when the city cannot be read, the renderer shows it until a later look succeeds', async () => {
  const {city, layer, frame, rest, onWarning} = coated(3);
  frame();
  city.queryRenderedFeatures.mockImplementation(() => {
    throw new Error('Tile gone');
  });
  // A new place, as the old one would not need another look.
  city.view.center = [24.7512, 42.14];
  for (let i = 0; i < 3; i++) {
    city.fire('move');
    await rest();
    expect(frame()).toEqual([]);
  }
  expect(city.opacity[OPACITY]).toBe(0.9);
  expect(layer.isPrepared()).toBe(true); // the rest of the city need not wait
  // Three looks fail in a row, but the warning comes once.
  expect(onWarning).toHaveBeenCalledTimes(1);

  city.queryRenderedFeatures.mockImplementation(() => row(3) as never);
  city.fire('move');
  await rest();
  expect(frame()).toHaveLength(1);
});

test('a device that refuses the drawing keeps the native city', async () => {
  // Stands for a shader that does not compile; its log becomes the message of the warning.
  const refused = {getShaderParameter: () => false, getShaderInfoLog: () => 'out of registers'};
  const {city, layer, frame, onWarning, onStats} = coated(3, {}, refused);
  expect(frame()).toEqual([]);
  expect(onWarning.mock.lastCall?.[0]).toMatchObject({message: 'out of registers'});
  expect(onStats.mock.lastCall?.[0]).toEqual({parts: 0, triangles: 0, drawCalls: 0, state: 'unavailable'});
  // Prepared although nothing is drawn: whoever waits for the coat would otherwise wait for good.
  expect([layer.isPrepared(), city.opacity[OPACITY]]).toEqual([true, 0.9]);
});

test('an error while drawing leaves the GPU as it was and the city to the renderer', () => {
  const drawArrays = vi.fn(() => {
    throw new Error('Lost');
  });
  const {city, count, frame, onWarning} = coated(3, {}, {drawArrays});
  frame();
  expect(count('useProgram')).toBe(2); // ours, and the one before
  expect(city.opacity[OPACITY]).toBe(0.9);
  // After the error the layer does not try again, so there is no second warning either.
  expect(frame()).toEqual([]);
  expect(onWarning).toHaveBeenCalledTimes(1);
});

test('a steep view looks at the city within a frame, once for each place of the camera', async () => {
  const {city, layer, frame, rest} = coated(3);
  city.view.pitch = 70;
  city.fire('move');
  await rest();
  // A steep view is chosen by the frame's matrix, so the rest alone must not read the sources.
  expect(city.querySourceFeatures).not.toHaveBeenCalled();
  frame();
  expect(city.querySourceFeatures.mock.calls.map(([source]) => source)).toEqual([SOURCE, 'building-overrides']);
  await rest();
  frame();
  await rest();
  frame();
  // Still the two reads of the first frame, one for each source: the camera has not moved since.
  expect(city.querySourceFeatures).toHaveBeenCalledTimes(2);
  expect(layer.isPrepared()).toBe(true);
});

test('houses that are new ease in by night, and by day nothing does', async () => {
  let theme = 0;
  const {city, frame, rest} = coated(3, {smoothStreaming: true, getThemeWeight: () => theme});
  // A frame that asks for the next one shows that houses are still easing in.
  const wantsAnother = () => {
    city.triggerRepaint.mockClear();
    frame();
    return city.triggerRepaint.mock.calls.length > 0;
  };
  expect(wantsAnother()).toBe(true);
  await rest();
  expect(wantsAnother()).toBe(false);

  theme = 1;
  city.houses = row(5);
  city.fire('sourcedata', tileEvent());
  // Takes the two new houses in, so that the next frame would be the one to go on easing.
  frame();
  expect(wantsAnother()).toBe(false);
});
