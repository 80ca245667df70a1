// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {SceneLayer, SceneSurface} from '../types.ts';
import type {CloseCity, RouteMotionLayer} from './city-parts.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The least that passes for a custom layer; its methods do nothing, as nothing is rendered here.
 */
const layer = (id: string): SceneLayer => ({
  id,
  type: 'custom',
  renderingMode: '3d',
  onAdd() {},
  onRemove() {},
  render() {},
});

/**
 * Opens a scene that meets the conditions for the close city: zoomed in, with its geography marked
 * as seen. Warnings are silenced because the failures below are reported through them; `afterEach`
 * restores the console.
 */
async function openCloseView(loadCloseCity: () => Promise<CloseCity>) {
  const opened = await sceneOnFakeMap({}, {loadCloseCity});
  opened.map.zoom = 17;
  opened.scene.geography.geographyAvailable = true;
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  return opened;
}

test('a part that throws takes only itself down', async () => {
  const fail = () => {
    throw new Error('No memory');
  };
  const shadows: SceneSurface = {destroy() {}};
  const {scene, map} = await openCloseView(async () => ({
    buildingShadows: () => shadows,
    surfaceCoat: fail,
    buildingMaterials: () => layer('building-materials'),
    roadStructures: fail,
  }));
  // The first call only starts the loading. Its end asks for a repaint, and the second call stands
  // for the frame that then adds the parts.
  scene.layers.addPassengerDetailLayers();
  await vi.advanceTimersByTimeAsync(0);
  scene.layers.addPassengerDetailLayers();

  // Both throwing parts end as null, while the one made before them and the one between them are
  // kept.
  expect(scene.layers).toMatchObject({buildingShadows: shadows, worldMaterials: null, bridgeRoads: null});
  expect(map.addLayer).toHaveBeenCalledWith(expect.objectContaining({id: 'building-materials'}), undefined);
});

test('a close city that did not load is asked for again on a still map too, though not with every frame', async () => {
  // Only the first load fails; later ones bring a city with a coat.
  const load = vi.fn<() => Promise<CloseCity>>().mockRejectedValueOnce(new Error('Offline'));
  load.mockResolvedValue({surfaceCoat: () => layer('coat')});
  const {scene, map} = await openCloseView(load);
  const frame = async () => {
    scene.layers.addPassengerDetailLayers();
    await vi.advanceTimersByTimeAsync(0);
  };
  for (let i = 0; i < 5; i++) await frame();
  // Five frames make one request, since a failed load still counts as loading until its pause is
  // over.
  expect([load.mock.calls.length, map.triggerRepaint.mock.calls.length]).toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(20_000);
  // The end of the pause loads nothing itself. It asks for a frame, without which a still map
  // would never try again.
  expect(map.triggerRepaint).toHaveBeenCalledTimes(1);
  await frame();
  expect(map.triggerRepaint).toHaveBeenCalledTimes(2); // the next frame brings it
  await frame();
  expect(scene.layers.worldMaterials?.id).toBe('coat');
});

test("what the ride's map asks for early comes with the module", async () => {
  const {scene, map} = await openCloseView(async () => ({surfaceCoat: () => layer('coat')}));
  // Too far out for the close city, so only `early` lets the request through.
  map.zoom = 14;
  scene.layers.addPassengerDetailLayers({early: true});
  expect(scene.layers.worldMaterials).toBeNull();
  await vi.advanceTimersByTimeAsync(0);
  // No second call was needed: the early request was remembered and carried out when the module
  // arrived.
  expect(scene.layers.worldMaterials?.id).toBe('coat');
});

test('a map that has just lost its graphics is given nothing to draw', async () => {
  const {scene, map} = await openCloseView(async () => ({surfaceCoat: () => layer('coat')}));
  scene.layers.addPassengerDetailLayers();
  await vi.advanceTimersByTimeAsync(0);
  // The module is there by now, so the lost context alone keeps the coat away.
  vi.spyOn(map.canvas, 'getContext').mockReturnValue({isContextLost: () => true} as never);
  scene.layers.addPassengerDetailLayers();
  expect(scene.layers.worldMaterials).toBeNull();
});

test('a flat map writes its names on the route, and a tilted one gives it its place back', async () => {
  const {scene, map} = await openCloseView(async () => ({}));
  const order = ['roads', 'street-names', 'city-atmosphere', 'route', 'fleet-cars'];
  const move = (id: string, before = '') => {
    order.splice(order.indexOf(id), 1);
    order.splice(order.indexOf(before), 0, id);
  };
  // Only the layer of names is a symbol layer, and the route goes right below the first of these.
  const getLayer = (id: string) => ({id, type: id.endsWith('names') ? 'symbol' : 'custom'});
  Object.assign(map, {getLayersOrder: () => [...order], getLayer, moveLayer: move});
  scene.layers.routeMotion = layer('route') as RouteMotionLayer;
  // The second round must change nothing. Were the route's place noted again, `street-names` would
  // be taken for the layer above it, and the way back would be lost.
  for (let i = 0; i < 2; i++) {
    scene.layers.layRouteUnderNames(true);
    expect(order).toEqual(['roads', 'route', 'street-names', 'city-atmosphere', 'fleet-cars']);
  }
  // The route returns below `fleet-cars`, the layer that lay directly over it before the first
  // move.
  scene.layers.layRouteUnderNames(false);
  expect(order).toEqual(['roads', 'street-names', 'city-atmosphere', 'route', 'fleet-cars']);
});
