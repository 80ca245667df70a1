/*
 * Drives vehicleLayer through its life with a fake stage and a fake loader: add, load, set up,
 * draw, fail and remove. Calling open adds the layer, which makes a FakeStage and asks for a file;
 * the test then answers that file, runs frames by hand and counts repaints and callbacks. A
 * passenger layer without ownVehicle goes through VehicleSetup frame by frame, while the other
 * layers take the car as soon as it arrives. The stage and files objects are shared by all tests,
 * so their order matters: files[0] belongs to the first layer opened in a test.
 */
import {BoxGeometry, Group, Mesh, MeshStandardMaterial, Scene} from 'three';
import {beforeEach, expect, test, vi} from 'vitest';
import type {VehicleLayerOptions} from '../map-scene/city-parts.ts';
import type {RendererMap} from '../types.ts';
import {vehicleLayer} from './vehicle.ts';
import {VehicleView} from './vehicle-view.ts';

/** The parts that need a graphics card, and the file's loader, whose answers the tests give. */
const {stage, files} = vi.hoisted(() => ({
  stage: {last: null as unknown as FakeStage, broken: false},
  files: [] as {url: string; arrive(car: unknown, afar?: unknown): void; fail(reason: unknown): void}[],
}));

/**
 * Scene and view are the real ones, so visibility and projection are truly worked out, and the
 * rest only records calls. The constructor puts the newest stage in stage.last, where the tests
 * find it.
 */
class FakeStage {
  readonly scene = new Scene();
  readonly view = new VehicleView();
  compiled = () => {};
  readonly renderer = {
    extensions: {has: () => true},
    compileAsync: vi.fn(
      () =>
        new Promise<void>(resolve => {
          // Hands the promise's resolver to the test, which decides when the shaders are done.
          this.compiled = resolve;
        }),
    ),
    initTexture: vi.fn(),
  };
  bakeEnvironment = vi.fn(() => {
    if (stage.broken) throw new Error('No memory');
  });
  takeContext = vi.fn();
  measure = vi.fn();
  adoptModel = vi.fn();
  light = vi.fn();
  present = vi.fn();
  draw = vi.fn();
  dispose = vi.fn();
  constructor() {
    stage.last = this;
  }
}
vi.mock('./vehicle-stage.ts', () => ({
  get VehicleStage() {
    return FakeStage; // which does not exist yet while modules load
  },
}));
// The first scene that arrives serves as the whole car and the second, if given, as the coarse
// one.
vi.mock('./car-file.ts', () => ({
  loadCar: (url: string) =>
    new Promise(
      (resolve, fail) => void files.push({url, arrive: (...scenes) => resolve({scene: scenes[0], scenes}), fail}),
    ),
}));

const FRAME = {
  defaultProjectionData: {mainMatrix: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]},
  projectionMatrix: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1],
};
const POSE = {lat: 42.14, lng: 24.75, heading: 0};
/**
 * A timer fires after the promise callbacks already queued, so the layer has handled an answer by
 * then.
 */
const settled = () => new Promise(resolve => setTimeout(resolve));

function open(options: Partial<VehicleLayerOptions> = {}) {
  const map = {
    getCanvas: () => ({}),
    getContainer: () => ({clientWidth: 390, clientHeight: 844}),
    getZoom: vi.fn(() => 18),
    getPixelRatio: () => 2,
    triggerRepaint: vi.fn(),
  };
  const onReady = vi.fn();
  const onFailure = vi.fn();
  const layer = vehicleLayer(() => POSE, onFailure, onReady, {appearance: 'passenger-ride', ...options});
  const gl = {} as WebGL2RenderingContext;
  const renderer = map as unknown as RendererMap;
  layer.onAdd(renderer, gl);
  return {
    map,
    layer,
    onReady,
    onFailure,
    frame: () => layer.render(gl, FRAME as never),
    remove: () => layer.onRemove(renderer, gl),
  };
}

/**
 * The spy on the geometry's dispose event shows whether the layer gave the car's memory back.
 */
function car() {
  const geometry = new BoxGeometry();
  const released = vi.fn();
  geometry.addEventListener('dispose', released);
  return {model: new Group().add(new Mesh(geometry, new MeshStandardMaterial())), released};
}

beforeEach(() => {
  // Emptied in place, because the loader's mock holds this same array.
  files.length = 0;
  stage.broken = false;
});

test('the car comes up in a step for each frame, and no frame is asked for while its file is on its way', async () => {
  const {frame, map, layer, onReady} = open();
  const asked = () => map.triggerRepaint.mock.calls.length;
  frame();
  const {last} = stage;
  expect(last.bakeEnvironment).toHaveBeenCalledTimes(1);
  const before = asked();
  frame();
  frame();
  // While the set-up waits for the file, render skips advance, and draw returns early for want of
  // a model.
  expect(asked()).toBe(before);

  files[0]?.arrive(car().model);
  await settled();
  expect(asked()).toBe(before + 1);
  frame();
  expect(last.adoptModel).toHaveBeenCalledTimes(1);
  frame();
  frame();
  expect(last.renderer.compileAsync).toHaveBeenCalledTimes(1);
  // Nothing has been through look yet, so there is no clip matrix to project with.
  expect(layer.screenPoint(390, 844)).toBeNull();
  last.compiled();
  await settled();
  // Finished shaders are not enough: the car is handed over by the next frame, which both reports
  // it ready and draws it.
  expect([onReady.mock.calls.length, last.draw.mock.calls.length]).toEqual([0, 0]);

  frame();
  expect([onReady.mock.calls.length, last.draw.mock.calls.length]).toEqual([1, 1]);
  const after = asked();
  frame();
  expect(asked()).toBe(after); // it moves only when the map does
});

test('a small picture takes the coarser car that a file holds', async () => {
  // The default size is 1.35 and the pixel ratio 2, so the coarse car is taken while 2.7 / metres
  // per pixel is below 24. The change falls at 0.1125 metres per pixel, between zoom 18 and zoom
  // 20.
  const {frame, map} = open({ownVehicle: true});
  const [near, far] = [car().model, car().model];
  files[0]?.arrive(near, far);
  await settled();
  const seen = () => [near.visible, far.visible];
  frame();
  expect(seen()).toEqual([false, true]);
  map.getZoom.mockReturnValue(20);
  frame();
  expect(seen()).toEqual([true, false]);
});

test('a step that fails ends the set-up with one report and releases everything', async () => {
  stage.broken = true;
  const {frame, onFailure, remove} = open();
  frame();
  // The failure has already cleared the stage and the set-up, so this frame finds nothing to do
  // and reports nothing.
  frame();
  const late = car();
  files[0]?.arrive(late.model);
  await settled();
  expect(onFailure).toHaveBeenCalledTimes(1);
  // The file's answer finds that its stage is no longer the layer's, and disposes of the car
  // instead of showing it.
  expect(late.released).toHaveBeenCalled();
  remove();
  // Removal runs the same release again, but the stage was let go at the failure and is not
  // disposed of twice.
  expect(stage.last.dispose).toHaveBeenCalledTimes(1);
});

test('a file that cannot be had is reported, unless the layer has gone', async () => {
  const first = open();
  const offline = new TypeError('Failed to fetch');
  files[0]?.fail(offline);
  await settled();
  // The second argument is true because the error is a TypeError; any other kind would give false.
  expect(first.onFailure.mock.calls).toEqual([[offline, true]]);

  const second = open();
  second.remove();
  files[1]?.fail(new Error('Offline'));
  await settled();
  expect(second.onFailure).not.toHaveBeenCalled();
});

test('a layer that goes while shaders are compiled wakes nothing', async () => {
  const {frame, remove, onReady, map} = open();
  files[0]?.arrive(car().model);
  await settled();
  for (let i = 0; i < 3; i++) frame();
  // Removal clears the map, so the repaint that finished shaders would ask for has nowhere to go.
  remove();
  const asked = map.triggerRepaint.mock.calls.length;
  stage.last.compiled();
  await settled();
  frame();
  expect([map.triggerRepaint.mock.calls.length - asked, onReady.mock.calls.length]).toEqual([0, 0]);
});

test("a driver's own map has the car as soon as its file is there", async () => {
  const {onReady} = open({ownVehicle: true, modelUrl: '/models/own.glb'});
  expect(stage.last.bakeEnvironment).toHaveBeenCalled();
  files[0]?.arrive(car().model);
  // No frame has run: the environment was baked in onAdd, and the file's arrival alone makes the
  // car ready.
  await settled();
  expect(onReady).toHaveBeenCalledTimes(1);
  // An operational layer ignores modelUrl and loads its fixed model.
  open({appearance: 'operational', modelUrl: '/models/own.glb'});
  expect(files.map(({url}) => url)).toEqual(['/models/own.glb', '/models/vehicle.glb']);
});

test('a moment of the ride keeps the map drawing, and its hand-over learns where the car stands', async () => {
  const onScreenProjection = vi.fn();
  // The layer gets this same object in each frame, so changing active below takes effect in the
  // next one.
  const moment = {kind: 'arrival' as const, progress: 0.5, active: true};
  const {frame, map} = open({
    ownVehicle: true,
    getRidePresentation: () => moment,
    captureProjection: () => true,
    onScreenProjection,
  });
  files[0]?.arrive(car().model);
  await settled();
  // Forgets the repaints asked for when the layer was added and the file arrived, leaving those of
  // the moment.
  map.triggerRepaint.mockClear();
  frame();
  expect(map.triggerRepaint).toHaveBeenCalledTimes(1);
  expect(onScreenProjection).toHaveBeenCalledWith(expect.objectContaining({vehicleWidthPx: expect.any(Number)}));
  moment.active = false;
  frame();
  expect(map.triggerRepaint).toHaveBeenCalledTimes(1);
});
