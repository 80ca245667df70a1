/*
 * Runs the shadow layer without a GPU or a worker thread. `start` gives it a recording GL context,
 * a worker that answers when told to, and callbacks that read the shared `camera` and `view`;
 * `row` makes the casters. A test changes that state between frames and reads from the draw calls
 * of `frame` whether the mask was filled anew, only composited, or left out. What the layer
 * announces through its callbacks gathers in `reports` and `warnings`.
 */
import {mat4} from 'gl-matrix';
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {beforeEach, expect, test, vi} from 'vitest';
import {shadowMeshService} from '../../../shared/maps/building-shadow-worker.ts';
import {recordingGl} from '../layer/gl.fixture.ts';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import type {RendererMap} from '../types.ts';
import type {GroundShadowRequest} from './building-shadow-compiler.ts';
import type {ShadowWorker} from './building-shadow-jobs.ts';
import {buildingShadowMaterialLayer, type ShadowMaterialOptions} from './building-shadow-materials.ts';
import {buildingShadowGeometry} from './building-shadow-projection.ts';
import type {ShadowGeometryOptions} from './shadow-preparation.ts';
import {house} from './shadows.fixture.ts';

const camera = {zoom: 18, moving: false, matrix: mat4.create()};
const view = {covered: true, native: false, visible: true};
/**
 * Local y grows southwards, so the corner at -100, -100 is the north-west one. The ground spans
 * 400 by 200 m.
 */
const [west, north] = fromLocalMetres([-100, -100]);
const [east, south] = fromLocalMetres([300, 100]);
const coverage = {west, north, east, south};

beforeEach(() => {
  Object.assign(camera, {zoom: 18, moving: false, matrix: mat4.create()});
  Object.assign(view, {covered: true, native: false, visible: true});
});

const map = {
  getZoom: () => camera.zoom,
  getCenter: () => ({lng: 24.75, lat: 42.14}),
  getPixelRatio: () => 1,
  isMoving: () => camera.moving,
  getTerrain: () => null,
  getProjection: () => undefined,
  triggerRepaint: vi.fn(),
} as unknown as RendererMap;

const VIEWPORT = [0, 0, 1000, 800];

function start(options: ShadowMaterialOptions = {}, context: Record<string, unknown> = {}) {
  const gpu = recordingGl({
    // A state asked for by name answers with that name, so later calls show whether it was put
    // back. Viewport, clear colour and colour mask are lists of four in WebGL, hence the array.
    getParameter: (name: string) => (/VIEWPORT|CLEAR_VALUE|WRITEMASK/.test(name) ? VIEWPORT : name),
    checkFramebufferStatus: () => 'FRAMEBUFFER_COMPLETE',
    isContextLost: () => false,
    ...context,
  });
  const reports: string[] = [];
  const warnings: string[] = [];
  const answer = shadowMeshService();
  const worker = Object.assign(new EventTarget(), {
    requests: [] as GroundShadowRequest[],
    postMessage: (request: GroundShadowRequest) => worker.requests.push(request),
    terminate: () => {},
    // By default the mesh service answers the latest request, at the moment the test chooses;
    // passing `data` sends something else, such as a failure.
    reply: (data: object = answer(worker.requests.at(-1) as GroundShadowRequest)) =>
      worker.dispatchEvent(new MessageEvent('message', {data})),
  });
  const layer = buildingShadowMaterialLayer({
    isVisible: () => view.visible,
    getCoverageValid: () => view.covered,
    getNativeShadowVisible: () => view.native,
    getMaskCoverage: () => coverage,
    getCasterValidityRevision: () => 1,
    workerFactory: () => worker as unknown as ShadowWorker,
    onReady: ready => reports.push(ready ? 'takes over' : 'gives back'),
    onStats: ({state}) => reports.push(state),
    onWarning: failure => warnings.push((failure as Error).message),
    ...options,
  });
  layer.onAdd(map, gpu.gl);
  layer.setEnabled(true);
  reports.length = 0;
  const frame = () => {
    gpu.forget();
    const args = {defaultProjectionData: {mainMatrix: camera.matrix}};
    layer.render(gpu.gl, args as unknown as CustomRenderMethodInput);
    return gpu.calls.filter(([call]) => call === 'drawArrays').map(([, mode, , count]) => `${mode} ${count}`);
  };
  return {gpu, layer, worker, reports, warnings, frame};
}

/** A row of houses, 20 m apart. */
function row(
  count: number,
  options: ShadowGeometryOptions = {},
): Parameters<ReturnType<typeof start>['layer']['setGeometry']> {
  // One group a house, so that group and key of the same index belong together. A second `row(3)`
  // is made of new objects, so it cannot be recognised by identity.
  const groups = Array.from({length: count}, (_, i) => buildingShadowGeometry([house(20 * i, 0)]));
  const collection = {type: 'FeatureCollection', features: groups.flatMap(({features}) => features)};
  return [collection, {groups, casterKeys: groups.map((_, i) => `house ${i}`), signature: `${count}`, ...options}];
}

/**
 * The strip of four corners lays the mask on the map; a `TRIANGLES` draw fills the mask from the
 * mesh.
 */
const COMPOSITE = 'TRIANGLE_STRIP 4';

test('the shadow changes hands without ever being drawn twice in a frame', () => {
  const {layer, frame, reports} = start();
  layer.setGeometry(...row(3));
  // The renderer still shows its own shadows, so this frame fills the mask but does not composite
  // it. The next one finds the mask ready and needs the composite alone.
  view.native = true;
  expect(frame()).toEqual([expect.stringMatching(/^TRIANGLES /)]);
  expect(reports).toEqual(['takes over', 'prepared']);
  view.native = false;
  expect(frame()).toEqual([COMPOSITE]);
  view.covered = false;
  expect(frame()).toEqual([]);
  expect(reports.slice(2)).toEqual(['ready', 'gives back', 'native']);
});

test('unseen shadows ask nobody for the ground that they cover', () => {
  const getRenderCoverageValid = vi.fn(() => true);
  const {layer, frame} = start({getRenderCoverageValid});
  layer.setGeometry(...row(3));
  // `render` returns at this weight before it asks about the coverage. `setGeometry` goes by
  // `getCoverageValid`, which `start` sets separately, so it does not touch the spy either.
  layer.setDetailWeight(0);
  expect(frame()).toEqual([]);
  expect(getRenderCoverageValid).not.toHaveBeenCalled();
  layer.setDetailWeight(1);
  expect(frame()).toHaveLength(2);
});

test('a camera that moves over the same ground only repeats the last draw', () => {
  const {layer, frame} = start();
  layer.setGeometry(...row(3));
  expect(frame()).toHaveLength(2);
  // Clip space is 2 wide, so 0.1 is 50 of the viewport's 1000 pixels. The mask is tied to the
  // ground and only has to be placed anew.
  camera.matrix = mat4.fromTranslation(mat4.create(), [0.1, 0, 0]);
  camera.moving = true;
  expect(frame()).toEqual([COMPOSITE]);
  layer.setGeometry(...row(3)); // the same casters again
  expect(frame()).toEqual([COMPOSITE]);
});

test('shadows that faded out at the edge of the prepared ground come back when more is prepared', () => {
  let ground = coverage;
  const {layer, frame} = start({getMaskCoverage: () => ground, getMaskCasterBounds: () => coverage});
  layer.setGeometry(...row(3));
  frame();
  // Casters and their bounds stay as they are. The wider ground alone calls for a new mask, as the
  // old one fades out at the former edge.
  ground = {...coverage, west: west - 0.001, east: east + 0.001};
  expect(frame()).toHaveLength(2);
  expect(frame()).toEqual([COMPOSITE]);
});

test('a demolished house takes its shadow along at once, its neighbours keep theirs', () => {
  const standing = new Set(['house 0', 'house 1', 'house 2', 'house 3']);
  let revision = 1;
  const {layer, frame} = start({getCasterValid: key => standing.has(key), getCasterValidityRevision: () => revision});
  layer.setGeometry(...row(4));
  const [whole = ''] = frame();
  const each = Number(whole.split(' ')[1]) / 4;
  standing.delete('house 1');
  // The revision still stands at 1, so the layer has no sign yet that a caster may have fallen.
  expect(frame()).toEqual([COMPOSITE]);
  revision = 2;
  // The missing house splits the mesh into two ranges: house 0 with a quarter of the vertices,
  // houses 2 and 3 with two quarters.
  expect(frame()).toEqual([`TRIANGLES ${each}`, `TRIANGLES ${2 * each}`, COMPOSITE]);
});

test('many casters are built by the worker while the old shadows stay', () => {
  const {layer, worker, frame, reports} = start();
  layer.setGeometry(...row(3));
  frame();
  const accepted = vi.fn();
  layer.setGeometry(...row(60, {onAccepted: accepted}));
  expect(frame()).toEqual([COMPOSITE]);
  // Nothing is needed although nothing is prepared, because a mesh is on its way.
  expect([layer.isPrepared(), layer.needsPreparation()]).toEqual([false, false]);
  worker.reply();
  expect(accepted).toHaveBeenCalledOnce();
  expect(frame()).toHaveLength(2);
  expect(layer.isPrepared()).toBe(true);
  expect(reports.filter(report => report === 'gives back')).toEqual([]);
});

test('an answer that nobody waits for any more changes nothing', () => {
  const {layer, worker, frame} = start();
  const accepted = vi.fn();
  layer.setGeometry(...row(60, {onAccepted: accepted}));
  // Three houses are meshed without the worker and so overtake the sixty, whose late answer must
  // not replace them.
  layer.setGeometry(...row(3));
  worker.reply();
  expect(accepted).not.toHaveBeenCalled();

  // An answer is judged when it arrives, here by `isCurrent` and below by whether the layer is
  // visible. Refusing it leaves no mesh for the view, so the layer needs preparation again.
  layer.setGeometry(...row(61, {isCurrent: () => false}));
  worker.reply();
  expect(layer.needsPreparation()).toBe(true);
  layer.setGeometry(...row(61));
  view.visible = false;
  worker.reply();
  expect(layer.needsPreparation()).toBe(true);
  view.visible = true;
  layer.setGeometry(...row(62, {onAccepted: accepted}));
  layer.setEnabled(false);
  layer.setEnabled(true);
  worker.reply();
  expect(accepted).not.toHaveBeenCalled();
  expect(frame()).toHaveLength(2); // the three houses
});

test('without its worker the layer leaves the shadows to the renderer for good', () => {
  const {layer, worker, frame, reports, warnings} = start();
  layer.setGeometry(...row(60));
  worker.reply({id: 1, error: 'no more memory'});
  expect(warnings).toEqual(['no more memory']);
  expect(reports.at(-1)).toBe('native');
  layer.setGeometry(...row(3));
  expect(frame()).toEqual([]);
  // A failed layer counts as prepared, so that nobody waits for it, and it asks for no further
  // mesh.
  expect([layer.isPrepared(), layer.needsPreparation()]).toEqual([true, false]);
});

test('a GPU that cannot make the mask keeps its state and loses only the mask', () => {
  const {layer, gpu, frame, reports, warnings} = start({}, {checkFramebufferStatus: () => 'UNSUPPORTED'});
  layer.setGeometry(...row(3));
  expect(frame()).toEqual([]);
  expect(warnings).toEqual(['Ground shadow mask framebuffer unavailable']);
  expect(reports).toEqual(['native']);
  // Both values are the ones `getParameter` handed out, so the layer put back what it had found.
  // They are read before the next `frame()`, which forgets the calls.
  expect(gpu.calls.findLast(([call]) => call === 'bindFramebuffer')?.[2]).toBe('DRAW_FRAMEBUFFER_BINDING');
  expect(gpu.calls.findLast(([call]) => call === 'useProgram')?.[1]).toBe('CURRENT_PROGRAM');
  expect(gpu.count('deleteProgram')).toBe(2);
  expect(frame()).toEqual([]);
  expect(warnings).toHaveLength(1);
});

test('shadows fade with the close city', () => {
  let weight = 0.5;
  // `getDetailWeight` is asked as long as `setDetailWeight` has not assigned a weight, which would
  // win over it.
  const {layer, gpu, frame} = start({getDetailWeight: () => weight});
  layer.setGeometry(...row(3));
  frame();
  expect(gpu.calls.filter(([call]) => call === 'uniform1f').map(([, , value]) => value)).toContain(0.5);
  weight = 0;
  expect(frame()).toEqual([]);
});

test('far above the city there are no shadows', () => {
  const {layer, frame, reports} = start();
  layer.setGeometry(...row(3));
  frame();
  camera.zoom = 14.9;
  expect(frame()).toEqual([]);
  expect(reports.slice(-2)).toEqual(['gives back', 'native']);
});
