/*
 * Checks the loader that hands out a map before its engine has arrived, and what becomes of calls
 * made in the meantime. page() runs it on fakes: the engine waits for arrive(), `failing` spoils
 * the first imports, and `construct` acts inside a scene's constructor. Operations land in `calls`
 * in the order the scene receives them, and `built` collects the options of each scene. A test
 * therefore asks for something first, then lets the engine come, then reads both lists.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {EarlyMap, MapEngine, MapSceneOptions} from './contract.ts';
import {OPERATIONS} from './held-calls.ts';
import {createSceneLoader} from './scene-loader.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/**
 * A timer runs after the promise callbacks that are already queued, so a whole chain of them can
 * finish first.
 */
const settled = () => new Promise(resolve => setTimeout(resolve));
const zones = {type: 'FeatureCollection' as const, features: []};

/** A page whose engine arrives when the test says so; its scenes note every call. */
function page({failing = 0, construct = (_: MapSceneOptions) => {}} = {}) {
  const calls: unknown[][] = [];
  const built: MapSceneOptions[] = [];
  const clock = {time: 1_000_000};
  let early: EarlyMap | undefined;
  let imports = 0;
  let arrive = () => {};
  // One promise serves all imports. Once it is resolved, a later import goes through without
  // another arrive().
  const arrived = new Promise<void>(resolve => {
    arrive = resolve;
  });

  class RideScene {
    constructor(options: MapSceneOptions) {
      built.push(options);
      // The entries below override the noting ones. That is why setCenter does not show up in
      // `calls`, setRide throws, and navigationChanged stands for a method that a scene lacks.
      Object.assign(this, noted, {
        ready: Promise.resolve(),
        getCenter: () => ({lat: 1, lng: 2}),
        setCenter: async () => 'arrived',
        whenFirstIdle: async () => 'degraded',
        departureReadiness: () => 'ready',
        setRide: () => {
          throw new Error('no ride here');
        },
        navigationChanged: undefined,
      });
      // Runs after the options are noted, so a scene whose construction throws is still counted in
      // `built`.
      construct(options);
    }
  }
  // The booking scene takes its container as a separate first argument, while the ride scene has
  // it among its options.
  class BookingScene extends RideScene {
    constructor(_: unknown, options: MapSceneOptions) {
      super(options);
    }
  }
  const noted = Object.fromEntries(
    OPERATIONS.map(name => [name, (...args: unknown[]) => void calls.push([name, ...args])]),
  );
  const engine = {MapScene: BookingScene, Scene: RideScene} as unknown as MapEngine;

  let reconnect = () => {};
  const lookupPickupStreet = vi.fn(async () => 'ул. Гладстон');
  const importPickupStreet = vi.fn(async () => ({lookupPickupStreet}));
  const loader = createSceneLoader({
    importEngine: async () => {
      imports++;
      await arrived;
      // The counter is read after the wait, not when the import began. With `failing` at 1, two
      // imports under way together would both succeed, so a failure here also depends on the maps
      // sharing one import.
      if (imports <= failing) throw new Error('offline');
      return engine;
    },
    importPickupStreet,
    takeEarlyMap: () => {
      const taken = early;
      early = undefined;
      return taken;
    },
    // A new wait replaces the resolver of the one before, so reconnect() reaches only the latest.
    nextReconnection: () =>
      new Promise(resolve => {
        reconnect = resolve;
      }),
    now: () => clock.time,
  });
  return {
    ...loader,
    calls,
    built,
    clock,
    importPickupStreet,
    imports: () => imports,
    setEarly: (age: number, config: object | null) => {
      early = {started: clock.time - age, config: Promise.resolve(config)};
    },
    early: () => early,
    reconnect: () => reconnect(),
    async arrive() {
      arrive();
      await settled();
    },
  };
}

// Traced through the held calls: the second setZones replaces the null, setTraceSegments replaces
// setTrace because both belong to one family, and the second setFleet gives up its first place for
// the last.
test('of snapshots in a row the last of each kind is replayed, in the order of those last calls', async () => {
  const {createMobilityScene, calls, arrive} = page();
  const map = createMobilityScene('map');
  map.setFleet([{id: 'a', lat: 1, lng: 1}]);
  map.setZones(null);
  map.setTrace([[1, 1]]);
  map.setZones(zones);
  map.setTraceSegments([]);
  map.setFleet([]);
  await arrive();
  expect(calls).toEqual([
    ['setZones', zones],
    ['setTraceSegments', []],
    ['setFleet', []],
  ]);
});

// The ordered `on` and setPose close the first batch of snapshots, so the later setFleet starts
// another and the earlier one stays.
test('no snapshot moves across an ordered call', async () => {
  const {createMobilityScene, calls, arrive} = page();
  const map = createMobilityScene('map');
  const moved = () => {};
  map.setFleet([]);
  map.on('moveend', moved);
  map.setPose({lat: 1, lng: 2});
  map.setFleet([{id: 'b', lat: 1, lng: 1}]);
  await arrive();
  expect(calls).toEqual([
    ['setFleet', []],
    ['on', 'moveend', moved],
    ['setPose', {lat: 1, lng: 2}],
    ['setFleet', [{id: 'b', lat: 1, lng: 1}]],
  ]);
  map.recenter();
  map.navigationChanged(); // this scene lacks it
  // A method that the scene lacks is passed over without an error, which leaves recenter as the
  // last call.
  expect(calls.at(-1)).toEqual(['recenter']);
});

test('a held camera move keeps its promise', async () => {
  const {createMobilityScene, arrive} = page();
  const map = createMobilityScene('map', {center: [42, 24]});
  const move = map.setCenter([1, 2], 16);
  // Neither the centre in the options nor the held move shows in this answer; the scene is asked
  // only once it stands.
  expect(map.getCenter()).toEqual({lat: 42.1354, lng: 24.7453});
  expect([map.getMap(), map.getDisplayMode()]).toEqual([null, undefined]);
  await arrive();
  // The held promise is resolved with the scene's own answer to setCenter, so its caller cannot
  // tell that the call was kept back.
  expect(await move).toBe('arrived');
  expect(await map.ready).toBe(map);
  expect(await map.whenFirstIdle()).toBe('degraded');
  // The fake's fixed answer. It shows that the scene is asked, not that the camera moved.
  expect(map.getCenter()).toEqual({lat: 1, lng: 2});
});

test('a map that is closed before the engine came is never built', async () => {
  const {createMobilityScene, built, arrive} = page();
  const map = createMobilityScene('map');
  const move = map.setCenter([1, 2]);
  map.destroy();
  // Closing the map settles the held move with undefined, so nobody is left waiting for a camera
  // that will not come.
  expect(await move).toBeUndefined();
  expect(await map.whenFirstIdle()).toBe('error');
  await map.whenRendered();
  await arrive();
  expect(await map.ready).toBeUndefined();
  // After destroy, setCenter gives plain undefined and no promise.
  expect([built, map.setCenter([1, 2])]).toEqual([[], undefined]);
});

test('a map that closes itself while it is built is destroyed again', async () => {
  // The status is reported from inside the constructor, so the map is closed before the loader has
  // the finished scene in hand. That scene must then be destroyed on its own, and the held
  // setFleet must not reach it.
  const {createMobilityScene, calls, arrive} = page({construct: options => options.onStatus?.('loading', '')});
  const map = createMobilityScene('map', {onStatus: () => map.destroy()});
  map.setFleet([]);
  await arrive();
  expect(calls).toEqual([['destroy']]);
  expect(await map.ready).toBeUndefined();
});

test('without its engine a map reports once and lets every waiting camera go', async () => {
  const {createMobilityScene, createRideScene, arrive, built, imports} = page({failing: 1});
  const onStatus = vi.fn();
  const map = createMobilityScene('map', {onStatus});
  const ride = createRideScene({container: 'ride'});
  const before = map.setCenter([1, 2]);
  // Attached before the engine fails, so that the rejection already has a handler when it comes.
  const rejected = expect(map.ready).rejects.toThrow('offline');
  await arrive();
  await rejected;
  expect(onStatus.mock.calls).toEqual([['error', 'Картата не се зареди. Опитай отново.']]);
  // The move held before the failure and the ones asked for after it all resolve with undefined
  // and do not hang.
  expect(await Promise.all([before, map.setCenter([1, 2]), map.recap()])).toEqual([undefined, undefined, undefined]);
  expect(await map.whenFirstIdle()).toBe('error');
  await map.whenRendered();
  expect(ride.departureReadiness('r1')).toBe('unavailable');
  // Two maps, but one import between them.
  expect([built.length, imports()]).toEqual([0, 1]);

  // A new map starts a fresh import, since the failed one is not kept. Only this map has been
  // built when it is ready.
  await createMobilityScene('map').ready;
  expect([built.length, imports()]).toEqual([1, 2]);
});

test('an engine that did not come is fetched again when its holder asks for it, and draws all that was asked for', async () => {
  const {createMobilityScene, calls, arrive, imports} = page({failing: 1});
  const onStatus = vi.fn();
  const map = createMobilityScene('map', {onStatus});
  const closed = createMobilityScene('map');
  map.setMode('top');
  void map.setCenter([1, 2]);
  // Taken before the failure and still good after it: unlike `ready`, this promise outlasts a
  // failed start and resolves with the second.
  const started = map.whenStarted();
  await arrive();
  await expect(map.ready).rejects.toThrow('offline');
  map.setFleet([]);
  closed.destroy();

  map.retry();
  // The empty text withdraws the error that was reported before.
  expect(onStatus.mock.lastCall).toEqual(['error', '']);
  expect(await map.ready).toBe(map);
  expect(await started).toBe(map);
  expect(await closed.whenStarted()).toBeUndefined();
  // setMode from before the failure and setFleet from after it are both drawn. The move to [1, 2]
  // is missing only because the fake does not note setCenter.
  expect(calls).toEqual([
    ['setMode', 'top'],
    ['setFleet', []],
  ]);
  expect([map.getCenter(), imports()]).toEqual([{lat: 1, lng: 2}, 2]);
});

test.each(['after', 'before'])('an engine comes with a connection that is back %s its loss shows', async when => {
  const {createMobilityScene, createRideScene, arrive, reconnect, built, imports} = page({failing: 1});
  const maps = [createMobilityScene('map'), createRideScene({container: 'ride'})];
  for (const {ready} of maps) ready.catch(() => {});
  if (when === 'before') reconnect();
  await arrive();
  if (when === 'after') {
    // Nothing is fetched again until the connection is back.
    expect(imports()).toBe(1);
    reconnect();
  }
  expect(await Promise.all(maps.map(map => map.whenStarted()))).toEqual(maps);
  // Both maps come back on one shared second import.
  expect([built.length, imports()]).toEqual([2, 2]);
});

test('a map that cannot be made is tried once more with each connection that is back, and never in between', async () => {
  const construct = vi.fn(() => {
    throw new Error('no map in this browser');
  });
  const {createMobilityScene, arrive, reconnect} = page({construct});
  createMobilityScene('map').ready.catch(() => {});
  // This return of the connection must not add a try of its own, so the first round still counts
  // one.
  reconnect(); // while the engine is on its way
  for (const tries of [1, 2]) {
    await arrive();
    // Spare turns in which an unwanted further try would show itself.
    for (let i = 0; i < 5; i++) await settled();
    expect(construct).toHaveBeenCalledTimes(tries);
    reconnect();
  }
});

test('a replayed call that throws fails the start but leaves the scene in use', async () => {
  const {createMobilityScene, calls, arrive} = page();
  const map = createMobilityScene('map');
  map.setMode('explore');
  map.setRide(null); // this scene throws at it
  const move = map.setCenter([1, 2]);
  const rejected = expect(map.ready).rejects.toThrow('no ride here');
  await arrive();
  await rejected;
  // Undefined instead of 'arrived' tells that the replay stopped at setRide and let the waiting
  // move go.
  expect(await move).toBeUndefined();
  map.recenter();
  // recenter comes after the failed start and still reaches the scene directly.
  expect(calls).toEqual([['setMode', 'explore'], ['recenter']]);
});

test('the ride answers for this moment and keeps nothing for later', async () => {
  const {createRideScene, built, calls, arrive} = page();
  const ride = createRideScene({container: 'ride', zoom: 17});
  // These questions get an immediate answer for a map that is not there yet. They are not held, as
  // the empty `calls` after the arrival shows.
  expect([
    ride.departureReadiness('r1'),
    ride.prepareDepartureHandoff({}),
    ride.revealDepartureHandoff({}),
    ride.vehicleScreenPoint(),
  ]).toEqual(['pending', null, false, null]);
  await arrive();
  expect(built).toEqual([{container: 'ride', zoom: 17}]);
  expect([calls, ride.departureReadiness('r1')]).toEqual([[], 'ready']);
  ride.destroy();
  expect([ride.departureReadiness('r1'), ride.vehicleScreenPoint()]).toEqual(['unavailable', null]);
});

const CONFIG = {active_ride_map: {vector_url: '/basemap.json', direct_osm_tiles_url: '/city.json'}};

test('maps that start within twelve seconds share one configuration request', async () => {
  const {createMobilityScene, warmMobilityMap, clock, built, arrive} = page();
  const request = vi.fn(async () => CONFIG);
  warmMobilityMap(request);
  clock.time += 5000;
  createMobilityScene('map', {request});
  // The age counts from the first request and a shared use does not renew it: 5000 + 6999 = 11 999
  // ms still shares, and one more millisecond makes 12 000 and a second request.
  clock.time += 6999;
  createMobilityScene('map', {request});
  await arrive();
  expect(request.mock.calls).toEqual([['/api/public/config']]);
  expect(await built[0]?.initialMapConfig).toBe(CONFIG);
  clock.time += 1;
  createMobilityScene('map', {request});
  await settled();
  expect(request).toHaveBeenCalledTimes(2);
});

test('a failed configuration is asked for again by the next map', async () => {
  const {createMobilityScene, built, arrive} = page();
  const request = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(CONFIG);
  createMobilityScene('map', {request});
  await arrive();
  await expect(built[0]?.initialMapConfig).rejects.toThrow('offline');
  // The clock has not moved, so it is the failure and not the age that costs a second request.
  createMobilityScene('map', {request});
  await settled();
  expect(await built[1]?.initialMapConfig).toBe(CONFIG);
});

// The columns are the age in milliseconds, the early answer and the requests expected. The ages
// lie on both sides of twelve seconds, and a null answer is refused however young it is.
test.each([
  ['young', 11_000, CONFIG, 0],
  ['old', 13_000, CONFIG, 1],
  ['failed', 1000, null, 1],
])("a %s answer to the page's early request costs a request of its own: %#", async (_, age, config, requests) => {
  const {createMobilityScene, built, arrive, setEarly, early} = page();
  const request = vi.fn(async () => CONFIG);
  setEarly(age, config);
  createMobilityScene('map', {request});
  // The early answer is taken as soon as the map is created, before the engine arrives.
  expect(early()).toBeUndefined();
  await arrive();
  expect(request).toHaveBeenCalledTimes(requests);
  expect(await built[0]?.initialMapConfig).toBe(CONFIG);
});

test('a pickup street is looked up without waiting for the engine', async () => {
  const {createMobilityScene, importPickupStreet} = page();
  const fix = {lat: 42, lng: 24, accuracy: 10};
  const request = vi.fn(async (): Promise<unknown> => CONFIG);
  // Without a `request` the method is not offered at all, so callers have to test for it.
  expect(createMobilityScene('map', {bookingMap: true}).lookupPickupStreet).toBeUndefined();
  const map = createMobilityScene('map', {bookingMap: true, request});
  expect(await map.lookupPickupStreet?.(fix)).toBe('ул. Гладстон');
  // An aborted signal and, further down, a closed map give null instead of an error.
  expect(await map.lookupPickupStreet?.(fix, AbortSignal.abort())).toBeNull();
  map.destroy();
  expect(await map.lookupPickupStreet?.(fix)).toBeNull();
  expect(importPickupStreet).toHaveBeenCalledTimes(1);

  // A second page has a loader of its own, so the changed answer is really asked for and not taken
  // from the shared one. It names no direct_osm_tiles_url, and the lookup ends with null before
  // its module is imported.
  const other = page();
  request.mockResolvedValue({active_ride_map: {vector_url: '/x'}});
  const plain = other.createMobilityScene('map', {bookingMap: true, request});
  expect(await plain.lookupPickupStreet?.(fix)).toBeNull();
  expect(other.importPickupStreet).not.toHaveBeenCalled();
});
