// @vitest-environment happy-dom
import type {StyleSpecification} from 'maplibre-gl';
import {expect, test, vi} from 'vitest';
import type {ActiveRideMapConfig} from '../types.ts';
import {
  applyMapSourceUpdates,
  MAP_DATA_POLL_MS,
  MapDataRefresh,
  MapDataUpdateControl,
  mapDataIdentity,
  mapSourceUpdatePlan,
  mapViewSnapshot,
  sameRoadStructures,
} from './map-data-refresh.ts';

/**
 * The poller below hands out this object as the map's present configuration and never replaces it,
 * so an answer with version "b" stays new however often it is delivered.
 */
const CONFIG: ActiveRideMapConfig = {
  vector_url: '/basemap.json',
  data_freshness: {dataset_version: 'a'},
  bounds: [1, 2, 3, 4],
};

test('only map data make an identity', () => {
  // An empty `canopy_url` counts the same as an absent one, because falsy values all become null
  // in the identity.
  const same = {...CONFIG, center: [1, 2] as [number, number], attribution: 'x', development: true, canopy_url: ''};
  expect(mapDataIdentity(same)).toBe(mapDataIdentity(CONFIG));
  // `exploration_bounds` takes the place of `bounds`, and here both hold the same four numbers.
  expect(mapDataIdentity({...CONFIG, exploration_bounds: [1, 2, 3, 4]})).toBe(mapDataIdentity(CONFIG));
  for (const change of [{data_freshness: {dataset_version: 'b'}}, {canopy_url: '/c'}, {glyphs_url: '/g'}]) {
    expect(mapDataIdentity({...CONFIG, ...change})).not.toBe(mapDataIdentity(CONFIG));
  }
});

// A different address is forgiven only when both sides carry the same revision of sixteen hex
// digits. The fourth row differs in its first digit, and the last has equal revisions that are too
// short to count.
test.each([
  [{}, {}, true],
  [{road_structures_url: '/a'}, {}, false],
  [structures('/a', '0123456789abcdef'), structures('/b', '0123456789abcdef'), true],
  [structures('/a', '0123456789abcdef'), structures('/b', 'f123456789abcdef'), false],
  [structures('/a', '0123'), structures('/b', '0123'), false],
])('road structures %j and %j: same %s', (previous, next, same) => {
  expect(sameRoadStructures({...CONFIG, ...previous}, {...CONFIG, ...next})).toBe(same);
});

function structures(road_structures_url: string, road_structures_revision: string) {
  return {road_structures_url, road_structures_revision};
}

/**
 * Builds a `MapDataRefresh` on a clock and timers moved by hand. The callbacks and requests write
 * to one log, so a test can check their order as well as their number.
 */
function poller(answer: (signal: AbortSignal) => unknown) {
  const state = {time: 0, visible: true, applied: true};
  const calls: string[] = [];
  const timers = new Map<number, {run: () => void; at: number}>();
  let ids = 0;
  const refresh = new MapDataRefresh({
    getConfig: () => CONFIG,
    isVisible: () => state.visible,
    onUpdate: next => {
      calls.push(`update ${next.data_freshness?.dataset_version}`);
      return state.applied;
    },
    onCurrent: () => calls.push('current'),
    onFailure: () => calls.push('failure'),
    request: async ({signal}) => {
      calls.push('request');
      return answer(signal);
    },
    now: () => state.time,
    setTimer: (run, ms) => {
      timers.set(++ids, {run, at: state.time + ms});
      return ids;
    },
    clearTimer: id => void timers.delete(id as number),
  });
  // Moves the clock and runs what has fallen due. The closing wait uses the real `setTimeout`,
  // which lets the promise chain of a check settle before the test looks at the log.
  async function pass(ms: number) {
    state.time += ms;
    // The copy means that a timer set by one of these callbacks waits for a later pass, even if it
    // is already due.
    for (const [id, {run, at}] of [...timers]) {
      if (at > state.time) continue;
      timers.delete(id);
      run();
    }
    await new Promise(resolve => setTimeout(resolve));
  }
  // Reading the log also empties it, so each expectation sees just the calls since the previous
  // reading.
  return {refresh, state, timers, pass, calls: () => calls.splice(0)};
}

const newer = {active_ride_map: {...CONFIG, data_freshness: {dataset_version: 'b'}}};

test('new data are handed over every five minutes, in one check at a time', async () => {
  const {refresh, pass, calls, timers} = poller(() => newer);
  // No time has passed since construction, so an unforced wake declines without a request.
  expect(await refresh.wake()).toBe(false);
  expect(calls()).toEqual([]);

  await pass(MAP_DATA_POLL_MS);
  expect(calls()).toEqual(['request', 'update b']);
  // The ten-second deadline has been cleared, and what remains is the timer of the next poll.
  expect(timers.size).toBe(1);
  // The second call gets the promise of the check already running, hence two results from one
  // request.
  expect(await Promise.all([refresh.wake({force: true}), refresh.wake({force: true})])).toEqual([true, true]);
  expect(calls()).toEqual(['request', 'update b']);
});

test('equal data only say so', async () => {
  const {pass, calls} = poller(() => ({active_ride_map: {...CONFIG, center: [1, 1]}}));
  await pass(MAP_DATA_POLL_MS);
  expect(calls()).toEqual(['request', 'current']);
});

// All three end in the same `catch`: the first rejects in the request, the other two throw when
// the answer is examined. The second check is due at 600 000 ms because the first one noted its
// start at 300 000.
test.each([
  ['a refusal', () => Promise.reject(new Error('503'))],
  ['no map', () => ({})],
  ['a map without its basemap', () => ({active_ride_map: {vector_url: ''}})],
])('%s is a failed check, and the next comes five minutes later', async (_, answer) => {
  const {pass, calls} = poller(answer);
  await pass(MAP_DATA_POLL_MS);
  await pass(MAP_DATA_POLL_MS);
  expect(calls()).toEqual(['request', 'failure', 'request', 'failure']);
});

test('an answer that takes more than ten seconds is given up', async () => {
  let given: AbortSignal | undefined;
  const {pass, calls} = poller(signal => {
    given = signal;
    // This promise never settles, so nothing but the deadline can end the check. It was set at 300
    // 000 ms and is due at 310 000.
    return new Promise(() => {});
  });
  await pass(MAP_DATA_POLL_MS);
  await pass(10_000);
  expect(given?.aborted).toBe(true);
  expect(calls()).toEqual(['request', 'failure']);
});

test('a hidden map asks nothing, and what arrives for it is asked again as soon as it is seen', async () => {
  const {refresh, state, pass, calls} = poller(() => {
    // The map goes out of sight between request and answer, which is neither an update nor a
    // failure, so the log shows the request alone.
    state.visible = false;
    return newer;
  });
  await pass(MAP_DATA_POLL_MS);
  expect(calls()).toEqual(['request']);
  // The poll timer does fire here, but a hidden map merely has it set again.
  await pass(MAP_DATA_POLL_MS);
  expect(calls()).toEqual([]);

  state.visible = true;
  // No force is needed: the dropped answer reset the time of the last check to minus infinity. The
  // new answer hides the map once more, so again no update follows.
  await refresh.wake();
  expect(calls()).toEqual(['request']);
});

test('after its stop no check reports and no timer is left', async () => {
  let answer = (_: unknown) => {};
  const {refresh, pass, timers, calls} = poller(
    () =>
      new Promise(resolve => {
        answer = resolve;
      }),
  );
  await pass(MAP_DATA_POLL_MS);
  // The stop comes while the request is open. The answer that follows belongs to an outdated
  // revision and is dropped.
  refresh.stop();
  answer(newer);
  await pass(0);
  expect(calls()).toEqual(['request']);
  expect(timers.size).toBe(0);
  expect(await refresh.wake({force: true})).toBe(false);
});

const style = (sources: StyleSpecification['sources'], layers: StyleSpecification['layers'] = []) =>
  ({version: 8, sources, layers}) satisfies StyleSpecification;
const geojson: StyleSpecification['sources'][string] = {
  type: 'geojson',
  data: {type: 'FeatureCollection', features: []},
};

test('only changed vector addresses can be swapped in place', () => {
  const before = style({city: {type: 'vector', url: '/a', maxzoom: 14}, trees: geojson});
  // An empty plan means that there is nothing to swap, whereas null means that swapping is not
  // enough.
  expect(mapSourceUpdatePlan(before, before)).toEqual([]);
  expect(mapSourceUpdatePlan(before, style({city: {type: 'vector', url: '/b', maxzoom: 14}, trees: geojson}))).toEqual([
    {id: 'city', previous: '/a', next: '/b'},
  ]);

  const layer = {id: 'land', type: 'background'} as const;
  // The variants break the plan in turn by another zoom limit, a source missing, a source added,
  // an address missing, another source type, an added layer and no style at all.
  for (const other of [
    style({city: {type: 'vector', url: '/b', maxzoom: 13}, trees: geojson}),
    style({city: {type: 'vector', url: '/b', maxzoom: 14}}),
    style({city: {type: 'vector', url: '/b', maxzoom: 14}, roads: geojson}),
    style({city: {type: 'vector', maxzoom: 14}, trees: geojson}),
    style({city: geojson, trees: geojson}),
    style(before.sources, [layer]),
    null,
  ]) {
    expect(mapSourceUpdatePlan(before, other)).toBeNull();
  }
  // Paint is not part of the comparison of layers, so a new colour does not prevent a plan.
  expect(mapSourceUpdatePlan(style({}, [layer]), style({}, [{...layer, paint: {'background-color': 'red'}}]))).toEqual(
    [],
  );
});

test('a swap that fails midway leaves every address as it was', () => {
  const urls: Record<string, string> = {roads: '/a', names: '/a'};
  const map = (refusing?: string) => ({
    // An unknown id gives false, which has no `setUrl`, much like a source that the map does not
    // hold.
    getSource: (id: string) =>
      id in urls && {
        setUrl(url: string) {
          if (id === refusing) throw new Error('refused');
          urls[id] = url;
        },
      },
  });
  const plan = ['roads', 'names'].map(id => ({id, previous: '/a', next: '/b'}));
  // "roads" has already moved to "/b" when "names" throws, and is then set back to "/a".
  expect(applyMapSourceUpdates(map('names'), plan)).toBe(false);
  // The missing source is noticed before the first swap, so here nothing needs to be taken back.
  expect(applyMapSourceUpdates(map(), [...plan, {id: 'gone', previous: '/a', next: '/b'}])).toBe(false);
  expect(urls).toEqual({roads: '/a', names: '/a'});
  expect(applyMapSourceUpdates(map(), plan)).toBe(true);
  expect(urls).toEqual({roads: '/b', names: '/b'});
  expect([applyMapSourceUpdates(map(), []), applyMapSourceUpdates(map(), null)]).toEqual([true, false]);
});

test('a camera without finite numbers is no view to open with', () => {
  const camera = {
    getCenter: () => ({lng: 24.75, lat: 42.14}),
    getZoom: () => 16,
    getPitch: () => 50,
    getBearing: () => -22,
  } as Parameters<typeof mapViewSnapshot>[0];
  expect(mapViewSnapshot(camera)).toEqual({center: [24.75, 42.14], zoom: 16, pitch: 50, bearing: -22});
  expect(mapViewSnapshot({...camera, getRoll: () => 0, getPadding: () => ({top: 10})})).toMatchObject({
    roll: 0,
    padding: {top: 10, bottom: 0, left: 0, right: 0},
  });
  // One unusable number rejects the whole view instead of being replaced by a default.
  expect(mapViewSnapshot({...camera, getZoom: () => Number.NaN})).toBeNull();
});

test('the update button is busy until the map is there again', async () => {
  let finish = () => {};
  const done = new Promise<void>(resolve => {
    finish = resolve;
  });
  const apply = vi.fn(() => done);
  const control = new MapDataUpdateControl(apply);
  const button = control.onAdd().querySelector('button');
  button?.click();
  // The first click disables the button before it awaits anything, so the second starts no other
  // run.
  button?.click();
  expect(apply).toHaveBeenCalledTimes(1);
  expect([button?.disabled, button?.getAttribute('aria-busy')]).toEqual([true, 'true']);
  finish();
  await new Promise(resolve => setTimeout(resolve));
  expect([button?.disabled, button?.getAttribute('aria-busy')]).toEqual([false, null]);
});
