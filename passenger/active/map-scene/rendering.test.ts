// @vitest-environment happy-dom
import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import type {ActiveRideMapConfig, FrameSample, MapMode, MapSceneOptions, QualityTier} from '../types.ts';
import type {MapScene} from './map-scene.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

// Vitest lifts this call above the imports, so the scene modules already get the fake when they
// load; the factory therefore imports the fixture itself.
vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

beforeEach(() => {
  // Frames, slices and the date all hang on the clock here. Storage is emptied as well, because a
  // scene reads its stored tier and display mode while it is constructed.
  vi.useFakeTimers();
  localStorage.clear();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * With this configuration `cityOverview()` holds, which explore mode shows by a tilt of 55 instead
 * of 38.
 */
const REGION = {
  vector_url: '/city.json',
  direct_osm_tiles_url: '/region.json',
  city_buildings_minzoom: 12,
} satisfies ActiveRideMapConfig;

/** A scene whose map also takes what quality and mode write. */
async function open(options: MapSceneOptions = {}, device: object = {deviceMemory: 8, hardwareConcurrency: 8}) {
  // The tier and the lean driver map are settled in the constructor, so the device has to be in
  // place before the scene is made.
  vi.stubGlobal('navigator', device);
  const opened = await sceneOnFakeMap(options);
  const limits: number[] = [];
  // A pitch above 0 matters: at the fixture's own 0 there is nothing to lay down, and
  // `#limitPitch` would set the limit of 2D at once instead of at `moveend`.
  const pitch = {now: 50};
  // Assigned once the scene is open, so `limits` begins empty and holds what the test itself
  // causes.
  Object.assign(opened.map, {
    setMaxPitch: (limit: number) => limits.push(limit),
    setPixelRatio: vi.fn(),
    setLayoutProperty: vi.fn(),
    getLayoutProperty: () => 'visible',
    getPaintProperty: () => undefined,
    setLight: vi.fn(),
    getPitch: () => pitch.now,
    areTilesLoaded: () => true,
  });
  return {...opened, limits, pitch};
}

describe('the tier', () => {
  // Memory that is not told makes the hardware unknown, and the careful option then turns an
  // automatic high into medium. The floor lifts low and medium to high, but just for an automatic
  // choice in 3D. A lean driver map returns low before the floor is looked at, and a locked
  // passenger map takes ultra without asking the device.
  test.each<[device: string, hints: object, options: MapSceneOptions, tier: QualityTier]>([
    ['a good phone', {deviceMemory: 8, hardwareConcurrency: 8}, {}, 'high'],
    ['a middling one', {deviceMemory: 4, hardwareConcurrency: 8}, {}, 'medium'],
    ['one that saves data', {connection: {saveData: true}}, {}, 'low'],
    ['one that tells nothing', {hardwareConcurrency: 8}, {}, 'high'],
    ['the same, carefully', {hardwareConcurrency: 8}, {conservativeUnknownHardware: true}, 'medium'],
    ['a middling one in 3D with a floor', {deviceMemory: 4}, {spatialQualityFloor: 'high'}, 'high'],
    ['the same in 2D', {deviceMemory: 4}, {spatialQualityFloor: 'high', displayMode: '2d'}, 'medium'],
    ["a weak driver's", {deviceMemory: 4}, {spatialQualityFloor: 'high', operationalDriver: true}, 'low'],
    ['any, locked', {deviceMemory: 1}, {qualityLocked: true}, 'ultra'],
  ])('of %s', async (_, hints, options, tier) => {
    const {scene} = await open({qualityPreference: 'auto', ...options}, hints);
    expect(scene.quality).toBe(tier);
  });

  test('a stored choice counts, and an unknown one is the automatic', async () => {
    localStorage.setItem('kx_active_quality', 'low');
    // An explicit undefined lets the constructor fall through to the stored value.
    const options = {qualityPreference: undefined} as MapSceneOptions;
    expect((await open(options)).scene.quality).toBe('low');
    // This is no known tier, so it becomes `auto`, and the device with 8 and 8 gives high.
    localStorage.setItem('kx_active_quality', 'splendid');
    const {scene} = await open(options);
    expect([scene.rendering.qualityPreference, scene.quality]).toEqual(['auto', 'high']);
  });

  test('a locked map ignores a choice and does not store it', async () => {
    const {scene} = await open({qualityLocked: true});
    scene.setQuality('low');
    expect([scene.quality, localStorage.getItem('kx_active_quality')]).toEqual(['ultra', null]);
  });
});

// The rows follow the exits of `displayPitch`. Low quality without `native3dOnLow` has no native
// volumes and stays at 0, even over the region; with it, explore gets 45 there and navigation 36.
// The office appearance is no passenger map, so its navigation ends at 64 rather than at the
// passenger's 56.
test.each<[mode: MapMode, region: boolean, options: MapSceneOptions, degrees: number]>([
  ['explore', true, {}, 55],
  ['explore', false, {}, 38],
  ['explore', true, {displayMode: '2d'}, 0],
  ['explore', true, {qualityPreference: 'low', native3dOnLow: true}, 45],
  ['explore', true, {qualityPreference: 'low'}, 0],
  ['navigation', true, {}, 56],
  ['approach', true, {}, 60],
  ['navigation', false, {qualityPreference: 'low', native3dOnLow: true}, 36],
  ['navigation', false, {appearance: 'office'}, 64],
  ['top', true, {}, 0],
])('in %s the camera tilts as the view allows', async (mode, region, options, degrees) => {
  const {scene} = await open(options);
  scene.config = region ? REGION : {vector_url: '/city.json'};
  expect(scene.rendering.displayPitch(mode)).toBe(degrees);
});

describe('between 2D and 3D', () => {
  test('a way to 2D flattens the camera at its end, unless it was taken back', async () => {
    const {scene, map, limits} = await open();
    // The camera stands at 50 and is seen, so the limit of 0 is held back until the turn has
    // ended.
    void scene.setDisplayMode('2d');
    expect(limits).toEqual([]);
    void scene.setDisplayMode('3d');
    // Going back to 3D took the waiting listener off before it set 62, so this `moveend` must add
    // no 0.
    map.arrive();
    expect(limits).toEqual([62]);
    void scene.setDisplayMode('2d');
    // The bare event has no `passengerFollowFrame`, so the lock closes although the pitch still
    // reads 50.
    map.arrive();
    expect(limits).toEqual([62, 0]);
  });

  test.each<[when: string, hide: (scene: MapScene) => void]>([
    ['nothing is drawn yet', scene => void Object.assign(scene, {loaded: false})],
    ['nobody sees the map', scene => scene.setCovered(true)],
  ])('while %s the camera is where it belongs at once', async (_, hide) => {
    const {scene, map, limits} = await open();
    hide(scene);
    void scene.setDisplayMode('2d');
    void scene.setDisplayMode('3d');
    expect(limits).toEqual([0, 62]);
    // Unseen, both changes jump. The way back names no bearing, so the jump to 3D leaves the map's
    // direction as it is.
    expect(map.jumpTo.mock.calls).toEqual([[{pitch: 0, bearing: 0}], [{pitch: 38}]]);
  });

  test('a switch in slices waits for its camera, and a direct one retires it', async () => {
    const {scene} = await open();
    const apply = vi.spyOn(scene.rendering, 'applyQuality');
    void scene.setDisplayMode('2d', {chunked: true});
    void scene.setDisplayMode('3d', {chunked: true});
    // The mode is 3D again, but the second switch still holds `#moving`, and that alone keeps the
    // close city back.
    expect(scene.canRenderCloseCity()).toBe(false);
    await scene.setDisplayMode('3d');
    expect(scene.canRenderCloseCity()).toBe(true);
    // Long enough for both queued frames to run. The direct call raised the switch number, so each
    // finds itself outdated and applies nothing; the one call counted is the direct one.
    await vi.advanceTimersByTimeAsync(3000);
    expect(apply).toHaveBeenCalledTimes(1);
  });

  test('a wish that is repeated at once still turns the camera', async () => {
    const {scene, map} = await open();
    void scene.setDisplayMode('2d', {chunked: true});
    // The mode is unchanged this time and the first switch is outdated, so the turn survives only
    // because `#turnOwed` carries over. 50 ms let the frame come that spends it, once.
    void scene.setDisplayMode('2d', {chunked: true});
    await vi.advanceTimersByTimeAsync(50);
    expect(map.easeTo.mock.calls).toEqual([[expect.objectContaining({pitch: 0, bearing: 0})]]);
  });

  // At 0 ms the frame has not run and the turn is still owed. At 50 ms it has been sent, but the
  // fake map keeps it open and reads a pitch of 50, so the kept view has to hold the goal and not
  // the reading.
  test.each([
    ['has not begun', 0],
    ['is not over', 50],
  ])('a map that is built anew while the turn %s opens turned', async (_, ms) => {
    const {scene} = await open();
    void scene.setDisplayMode('2d', {chunked: true});
    await vi.advanceTimersByTimeAsync(ms);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    scene.retry();
    expect(scene.camera.view).toMatchObject({pitch: 0, bearing: 0});
  });

  test('the choice is stored only when it is one', async () => {
    const {scene} = await open();
    void scene.setDisplayMode('2d', {persist: false});
    expect(localStorage.getItem('kx_passenger_display_mode')).toBeNull();
    // Storing does not depend on a change: the map is in 2D already, and the choice is written all
    // the same.
    void scene.setDisplayMode('2d');
    expect(localStorage.getItem('kx_passenger_display_mode')).toBe('2d');
    // A refused mode also returns undefined, as a switch in slices does, so the mode itself is
    // checked next.
    expect(scene.setDisplayMode('4d' as never)).toBeUndefined();
    expect(scene.displayMode).toBe('2d');
  });
});

describe('measured load', () => {
  const slow: FrameSample = {
    fps: 20,
    p95Ms: 60,
    maxMs: 90,
    slowRatio: 0.9,
    frames: 40,
    activeMs: 2000,
    poseCpuMs: 0,
  };

  async function measured(options: MapSceneOptions = {}) {
    const opened = await open({qualityPreference: 'auto', ...options});
    const samples: Record<string, unknown>[] = [];
    window.addEventListener('ostrel:frame-sample', event => samples.push((event as CustomEvent).detail));
    // Every measurement gets the same slow sample, which leaves the tier as the one thing that can
    // differ between events.
    const record = vi.spyOn(opened.scene.frames.window, 'record').mockReturnValue(slow);
    return {...opened, samples, record};
  }

  test('lowers an automatic tier step by step and says when there is nothing left to shed', async () => {
    const {scene, samples} = await measured();
    for (let i = 0; i < 4; i++) scene.frames.measureFrame();
    // The scene starts at high and the first event already says medium, so an event carries the
    // tier after the step. From the second on it stays at low.
    expect(samples.map(({quality}) => quality)).toEqual(['medium', 'low', 'low', 'low']);
    expect(samples.at(-1)).toMatchObject({lowestQuality: true, source: 'map', tilesLoading: false});
  });

  test('never counts what happens under a hand', async () => {
    const {scene, record} = await measured();
    scene.gestures.mapGestureActive = true;
    scene.frames.measureFrame();
    expect(record).not.toHaveBeenCalled();
  });
});

describe('on every frame', () => {
  test('the lamps know the hour as soon as the map is seen again', async () => {
    // The hour is given in UTC, so the time zone of the machine does not matter.
    vi.setSystemTime('2026-06-21T10:00:00Z');
    const {scene} = await open({theme: 'dark'});
    scene.look.syncPassengerDetail();
    expect(scene.look.passengerLampDaylight()).toBe(1);
    scene.setCovered(true);
    vi.setSystemTime('2026-06-21T23:00:00Z'); // the clock of frames stood still
    scene.setCovered(false);
    scene.look.syncPassengerDetail();
    await vi.advanceTimersByTimeAsync(2400);
    scene.look.syncPassengerDetail();
    expect(scene.look.passengerLampDaylight()).toBe(0);
  });

  test.each([
    ['dark', 1],
    ['light', 0],
  ] as const)('while the sun rises, a still map draws on in the %s theme: %i', async (theme, frames) => {
    vi.setSystemTime('2026-06-21T03:30:00Z');
    const {scene, map} = await open({theme});
    scene.look.syncPassengerDetail();
    // The date moves ten minutes without running a timer, and the next line adds one more, so the
    // last sync sees 03:41. Clearing the spy after that leaves just this sync's repaint to be
    // counted.
    vi.setSystemTime(Date.now() + 600_000);
    await vi.advanceTimersByTimeAsync(60_000);
    map.triggerRepaint.mockClear();
    scene.look.syncPassengerDetail();
    expect(map.triggerRepaint).toHaveBeenCalledTimes(frames);
  });

  test('an unchanged view writes nothing, and another theme is there in one step', async () => {
    const {scene, map} = await open({theme: 'dark'});
    const paints = vi.spyOn(scene.route, 'applyRouteMaterial');
    // The first syncs may write while the look settles; the spies are cleared after them so that
    // the third has to be silent.
    scene.look.syncPassengerDetail();
    scene.look.syncPassengerDetail();
    map.triggerRepaint.mockClear();
    map.setPaintProperty.mockClear();
    paints.mockClear();
    scene.look.syncPassengerDetail();
    expect(map.triggerRepaint).not.toHaveBeenCalled();
    expect(map.setPaintProperty).not.toHaveBeenCalled();
    expect(paints).not.toHaveBeenCalled();

    scene.setTheme('light');
    // No timer ran since the theme changed, so both values must have arrived without a fade. The
    // hour is not set in this test, so the daylight of 1 has to hold for the light theme at any
    // time.
    expect([scene.look.sceneMaterialWeight, scene.look.passengerLampDaylight()]).toEqual([1, 1]);
    expect(paints).toHaveBeenCalledTimes(1);
    expect(map.triggerRepaint).toHaveBeenCalled();
  });
});
