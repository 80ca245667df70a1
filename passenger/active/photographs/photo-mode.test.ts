// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import {sceneOnFakeMap} from '../map-scene/scene.fixture.ts';
import type {DisplayMode, MapSceneOptions, RendererMap} from '../types.ts';
import {PhotoMode} from './photo-mode.ts';

// Vitest hoists this above the imports, so the scene fixture already gets the fake renderer when
// it asks for maplibre-gl.
vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

// Storage is shared by the tests here, and one test compares it before and after, so each starts
// with none.
beforeEach(() => localStorage.clear());

async function createMode(displayMode: DisplayMode = '3d', options: MapSceneOptions = {}) {
  const onSatelliteChange = vi.fn();
  const onStatus = vi.fn();
  const {scene, map} = await sceneOnFakeMap({displayMode, onSatelliteChange, onStatus, ...options});
  Object.assign(map, {
    getPitch: () => 50,
    setLayoutProperty: vi.fn(),
    getLayoutProperty: () => 'visible',
    getPaintProperty: () => undefined,
    setLight: vi.fn(),
    areTilesLoaded: () => true,
  });
  const attachSatellite = vi.fn();
  // The stub goes in through the constructor's second parameter, so satellite.ts itself is not
  // loaded by PhotoMode, and a test can make one load fail.
  const load = vi.fn(() => Promise.resolve({attachSatellite}));
  const photos = new PhotoMode(scene, load as unknown as ConstructorParameters<typeof PhotoMode>[1]);
  // The tests call the scene and look at photos, so both must be the same instance.
  Object.assign(scene, {photos});
  // Calls made while the scene was set up would otherwise count in the assertions.
  onSatelliteChange.mockClear();
  onStatus.mockClear();
  const modes: string[] = [];
  scene.options.onDisplayMode = mode => modes.push(mode);
  /** The camera that lies down arrives. */
  const settled = async () => {
    // With a tilted camera #attach waits for 'moveend' as well as for the module, so
    // satellitePending would not settle without this.
    map.arrive();
    await photos.satellitePending;
  };
  return {scene, map, photos, load, attachSatellite, onSatelliteChange, onStatus, modes, settled};
}

test('photographs wait for a flat camera, and 3D comes back after them', async () => {
  const {scene, photos, attachSatellite, onSatelliteChange, modes, settled} = await createMode();
  const stored = {...localStorage};
  const attached = scene.setSatellite(true);
  // The same wish for the same map, with its signal still live, gives back the pending promise and
  // tells nobody again.
  expect(scene.setSatellite(true)).toBe(attached);
  expect(onSatelliteChange.mock.calls).toEqual([[true]]);
  await settled();
  const [{signal, onCoverage}] = attachSatellite.mock.lastCall ?? [{}];
  onCoverage('Ортофото · МЗХ');
  expect(onSatelliteChange).toHaveBeenLastCalledWith(true, 'Ортофото · МЗХ');
  expect(photos.satelliteActive).toBe(true);

  void scene.setSatellite(false);
  expect(signal.aborted).toBe(true);
  // '3d' was remembered when the wish began, and the camera lay flat for the photographs;
  // switching off restores it.
  expect(modes).toEqual(['2d', '3d']);
  // Both changes of mode are made with persist: false, so the passenger's stored choice stays
  // untouched.
  expect({...localStorage}).toEqual(stored);
});

test('whoever picks 2D meanwhile keeps it, and whoever picks 3D leaves the photographs', async () => {
  const {scene, photos, modes, settled} = await createMode();
  void scene.setSatellite(true);
  await settled();
  // This choice replaces the remembered '3d' with '2d', so switching off has nothing to restore.
  void scene.setDisplayMode('2d');
  void scene.setSatellite(false);
  expect(scene.displayMode).toBe('2d');

  void scene.setSatellite(true);
  await settled();
  // Here the choice itself ends the photographs, with restoreMode false because the mode is
  // already being changed.
  void scene.setDisplayMode('3d');
  expect(photos.satelliteEnabled).toBe(false);
  expect(modes.at(-1)).toBe('3d');
});

test('a module that does not load gives the map back as it was, and the next wish tries again', async () => {
  const {scene, photos, load, onSatelliteChange, onStatus, settled} = await createMode();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Just the first load fails; the next one falls back to the stub's normal answer.
  load.mockRejectedValueOnce(new Error('offline'));
  void scene.setSatellite(true);
  await settled();
  expect(onSatelliteChange).toHaveBeenLastCalledWith(false);
  // setSatellite(false) sends an empty status of its own, so the failure must be reported after it
  // or the message would be wiped.
  expect(onStatus).toHaveBeenLastCalledWith('satellite', expect.stringContaining('Можеш да опиташ отново'));
  expect(scene.displayMode).toBe('3d');
  void scene.setSatellite(true);
  await settled();
  expect(photos.satelliteActive).toBe(true);
});

test('a wish that comes before the map is kept for it, and outlives a new map', async () => {
  const {scene, map, photos, attachSatellite, settled} = await createMode('2d');
  // Without a map the wish is noted and setSatellite returns before #attach; replay() takes it up
  // later.
  Object.assign(scene, {map: null, loaded: false});
  void scene.setSatellite(true);
  expect(attachSatellite).not.toHaveBeenCalled();
  Object.assign(scene, {map: map as unknown as RendererMap, loaded: true});
  photos.replay();
  await settled();
  photos.leaveMap();
  photos.replay();
  await settled();
  // leaveMap() aborts the first signal but keeps satelliteEnabled, so the second replay attaches
  // anew with a live one.
  expect(attachSatellite.mock.calls.map(([{signal}]) => signal.aborted)).toEqual([true, false]);
});

test('a map for work has no photographs', async () => {
  const {scene, onSatelliteChange} = await createMode('2d', {operationalDriver: true});
  // The request is turned away before any state changes or any callback runs.
  expect(scene.setSatellite(true)).toBeUndefined();
  expect(onSatelliteChange).not.toHaveBeenCalled();
});
