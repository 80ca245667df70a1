/*
 * Tests the layer of city cars without a graphics card. A recording context stands in for WebGL
 * and notes draws, uploads and objects that are still alive; the loader of detailed models is
 * mocked. `open` adds a layer to a small fake map, and each `draw` renders one frame and answers
 * what that frame alone did. A model asked for in one frame can show only in a later one, so tests
 * of detail draw, wait for `loaded`, and draw again.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {RendererMap, SceneLayerOptions, VehiclePose} from '../types.ts';
import type {FleetMesh} from './fleet-mesh.ts';
import {passengerCityCars} from './passenger-city-cars.ts';
import {cityCarGeometry} from './passenger-fleet-lod.ts';

/**
 * `vi.mock` is moved above the imports, so the mock its factory uses has to be hoisted as well.
 */
const fleetDetail = vi.hoisted(() => vi.fn<(model: string) => Promise<FleetMesh>>());
vi.mock('../vehicle/vehicle-layers.ts', () => ({fleetDetail}));

beforeEach(() => {
  // Only these two are faked: `loaded` relies on a real `setImmediate`.
  vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout']});
  // The number of indices tells the meshes apart in the recorded draws: 30 for the usual model, 60
  // for another make.
  fleetDetail.mockReset().mockImplementation(async model => ({
    vertices: new Float32Array(30),
    indices: new Uint16Array(model.includes('ioniq') ? 30 : 60),
  }));
});
afterEach(() => void vi.useRealTimers());

/** A context that knows how many cars, beginning with which one, each draw shows, and how often data is sent. */
function recordingContext({refuse = ''} = {}) {
  const draws: {corners: number; first: number; cars: number}[] = [];
  const live = new Set<object>();
  const starts = new Map<unknown, number>();
  let array: unknown = null;
  let uploads = 0;
  const gl: Record<string, unknown> = {
    bindVertexArray: (next: unknown) => {
      array = next;
    },
    vertexAttribPointer: (location: number, ...[, , , , offset]: number[]) => {
      // Attribute 3 begins each car's data, and a car takes 7 floats of 4 bytes: an offset of 560
      // means that the draw starts with car 20. It is kept per vertex array, as WebGL does, since
      // a later bind may leave it unchanged.
      if (location === 3) starts.set(array, (offset ?? 0) / 28);
    },
    bufferSubData: () => uploads++,
    drawElementsInstanced: (_mode: unknown, corners: number, _type: unknown, _at: unknown, cars: number) =>
      draws.push({corners, first: starts.get(array) ?? 0, cars}),
    drawArraysInstanced: (_mode: unknown, _at: unknown, corners: number, cars: number) =>
      draws.push({corners, first: starts.get(array) ?? 0, cars}),
    getShaderParameter: () => true,
    getProgramParameter: () => true,
    getUniformLocation: (_program: unknown, name: string) => name,
  };
  // Whatever is not listed above is made up by its name: `create…` gives a new object that counts
  // as alive until its `delete…`, a capitalised constant is its own name, and any other call does
  // nothing.
  const context = new Proxy(gl, {
    get(known, name: string) {
      if (name in known) return known[name];
      if (name.startsWith('create')) {
        return () => {
          if (name === refuse) return null;
          const made = {};
          live.add(made);
          return made;
        };
      }
      if (name.startsWith('delete')) return (made: object) => void live.delete(made);
      return /^[A-Z]/.test(name) ? name : () => {};
    },
  });
  return {
    gl: context as unknown as WebGL2RenderingContext,
    live,
    // Taking the draws out and setting the uploads back to 0 makes each answer cover one frame
    // only.
    frame: () => {
      const seen = {draws: draws.splice(0), uploads};
      uploads = 0;
      return seen;
    },
  };
}

const OWN: VehiclePose = {lat: 42.14, lng: 24.75, heading: 90};
const COMPACT = cityCarGeometry().indices.length;
const free = (count: number) =>
  Array.from({length: count}, (_, index) => ({lat: 42.14 + index / 1e5, lng: 24.75, heading: 0}));

function open(options: Partial<SceneLayerOptions> = {}, context = recordingContext()) {
  // The map and the options read this object at each call, so a test changes zoom or pose between
  // frames by writing to it.
  const view = {zoom: 17, pose: OWN as VehiclePose | null};
  const map = {
    getZoom: () => view.zoom,
    getCenter: () => OWN,
    getBearing: () => 0,
    getPitch: () => 50,
    triggerRepaint: vi.fn(),
  } as unknown as RendererMap;
  const layer = passengerCityCars({
    spatial: () => true,
    isVisible: () => true,
    assignedPose: () => view.pose,
    assignedScale: () => 1.65,
    getThemeWeight: () => 1,
    getQuality: () => 'high',
    ...options,
  });
  layer.onAdd(map, context.gl);
  const identity = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  return {
    layer,
    map,
    view,
    context,
    draw() {
      layer.render(context.gl, {defaultProjectionData: {mainMatrix: identity}} as never);
      return context.frame();
    },
  };
}
/**
 * Promise callbacks run before `setImmediate`, so a mocked load has ended, well or badly, when
 * this resolves.
 */
const loaded = () => new Promise(resolve => setImmediate(resolve));

test('only what changed is sent, and the passenger keeps their place behind the free cars', () => {
  const {layer, view, draw} = open();
  layer.setFleet(free(25));
  // Of 25 free cars `FLEET_LIMIT` lets 20 through; the passenger's own makes 21.
  expect(draw()).toEqual({draws: [{corners: COMPACT, first: 0, cars: 21}], uploads: 2});
  expect(draw().uploads).toBe(0);
  view.pose = {...OWN, heading: 91};
  expect(draw().uploads).toBe(1);

  view.zoom = 13.9; // the flat icons are back
  // Below zoom 14 only the passenger's car is left. It moves from place 20 to the front of the
  // array and so has to be sent again.
  expect(draw()).toEqual({draws: [{corners: COMPACT, first: 0, cars: 1}], uploads: 1});
  view.zoom = 14;
  expect(draw()).toMatchObject({draws: [{cars: 21}], uploads: 2});

  view.pose = null;
  layer.setFleet([]);
  expect(draw()).toEqual({draws: [], uploads: 0});
});

test.each([
  ['all of few cars are detailed', 4, 'high', null, [{corners: 30, first: 0, cars: 5}]],
  [
    "of many only the passenger's own is",
    20,
    'high',
    null,
    [
      {corners: COMPACT, first: 0, cars: 20},
      {corners: 30, first: 20, cars: 1},
    ],
  ],
  [
    'which may be of another make',
    1,
    'low',
    '/models/corolla.glb',
    [
      {corners: COMPACT, first: 0, cars: 1},
      {corners: 60, first: 1, cars: 1},
    ],
  ],
] as const)('close up, %s', async (_, count, quality, model, expected) => {
  const {layer, view, draw} = open({getQuality: () => quality, assignedModel: () => model});
  layer.setFleet(free(count));
  view.zoom = 18;
  // This frame only asks for the models; the expected draws come with the next one.
  draw();
  await loaded();
  expect(draw().draws).toEqual(expected);
  view.zoom = 17.5;
  // Coming from 18, the detail is still there at 17.5 and gone at 17.4.
  expect(draw().draws).toEqual(expected);
  view.zoom = 17.4;
  expect(draw().draws.every(({corners}) => corners === COMPACT)).toBe(true);
});

test('at night one draw more lights the road before every car', () => {
  const {layer, draw} = open({getThemeWeight: () => 0});
  layer.setFleet(free(20));
  // The order counts: the light, 6 corners without a mesh, goes onto the road first and the cars
  // are painted over it.
  expect(draw().draws).toEqual([
    {corners: 6, first: 0, cars: 21},
    {corners: COMPACT, first: 0, cars: 21},
  ]);
});

test('a model that could not be had is tried again half a minute later, also on a still map', async () => {
  fleetDetail.mockRejectedValueOnce(new Error('Offline'));
  const {map, view, draw} = open();
  view.zoom = 18;
  // The first round fails and starts the wait of 30 s. At 29 s a frame is drawn but must not ask
  // again; one second later the timer itself asks for a repaint, and the draw of that round loads
  // the model.
  for (const [wait, repaints] of [
    [0, 0],
    [29_000, 0],
    [1000, 1],
  ] as const) {
    vi.advanceTimersByTime(wait);
    expect(map.triggerRepaint).toHaveBeenCalledTimes(repaints);
    draw();
    await loaded();
  }
  expect(fleetDetail).toHaveBeenCalledTimes(2);
  expect(draw().draws[0]?.corners).toBe(30);
});

test('nothing stays on the graphics card, also when the layer goes before its model has come', async () => {
  const {layer, map, view, draw, context} = open();
  view.zoom = 18;
  draw();
  // Nothing is awaited between the draw and this call, so the model is certainly still on its way.
  layer.onRemove(map, context.gl);
  await loaded();
  expect(draw().draws).toEqual([]);
  expect(context.live.size).toBe(0);
  expect(map.triggerRepaint).not.toHaveBeenCalled();
});

test.each(['createProgram', 'createBuffer', 'createVertexArray'])('without %s the map keeps its icons', refuse => {
  const {layer, draw, context} = open({}, recordingContext({refuse}));
  expect(layer.ready()).toBe(false);
  expect(draw().draws).toEqual([]);
  // What was made before the refused object has to be given back too.
  expect(context.live.size).toBe(0);
});
