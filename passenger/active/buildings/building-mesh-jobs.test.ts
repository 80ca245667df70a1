/*
 * Checks the worker client, the compiler behind it and the page's fallback against each other and
 * against the direct build. No real worker or timer runs: `heldWorker` collects requests until a
 * test answers them, and `fallback` collects tasks until a test runs them. Tests can thus stop
 * between any two steps and look at queues, budgets and callbacks.
 */
import {expect, test, vi} from 'vitest';
import {mapResourceBudget} from '../cost/map-resource-budget.ts';
import {buildingMaterialGeometryCache} from './building-material-cache.ts';
import {buildingMaterialGeometry} from './building-material-geometry.ts';
import {buildingMeshCompiler} from './building-mesh-compiler.ts';
import {buildingMeshFallback} from './building-mesh-fallback.ts';
import {type BuildingMeshReply, type BuildingMeshRequest, buildingMeshJobs} from './building-mesh-jobs.ts';
import {box, house, TILE, tileHouse} from './buildings.fixture.ts';

const STREET = {tier: 'street'} as const;
const MIB = 1_048_576;

/**
 * Houses in a row, 60 units apart, with heights from 6 to 16: the first three get 6, 13 and 9.
 */
const view = (count: number) =>
  Array.from({length: count}, (_, i) =>
    tileHouse(box(4000 + 60 * i, 4000, 4060 + 60 * i, 4080), TILE, {render_height: 6 + ((i * 7) % 11)}),
  );

/** A worker that answers when it is told to. */
function heldWorker() {
  // The real compiler, so an answer carries a real mesh and real cache numbers.
  const compile = buildingMeshCompiler();
  const requests: BuildingMeshRequest[] = [];
  const events = new EventTarget();
  const worker = Object.assign(events, {
    // Cloned as posting to a worker would do, so the compiler never sees the caller's own objects.
    postMessage: (request: BuildingMeshRequest) => void requests.push(structuredClone(request)),
    terminate: vi.fn(),
  }) as unknown as Worker & {terminate: ReturnType<typeof vi.fn>};
  const reply = (data: BuildingMeshReply) => events.dispatchEvent(new MessageEvent('message', {data}));
  // Answers the latest request only; a test must answer before the client posts the next one.
  const answer = () => {
    const request = requests.at(-1);
    if (request) reply(compile(request));
  };
  return {worker, requests, reply, answer};
}

function client(options: Partial<Parameters<typeof buildingMeshJobs>[0]> = {}) {
  const held = heldWorker();
  const onResult = vi.fn();
  const onFailure = vi.fn();
  // The options come last, so a test can replace the factory or add a budget.
  const jobs = buildingMeshJobs({factory: () => held.worker, onResult, onFailure, ...options});
  if (!jobs) throw new Error('No client');
  return {...held, jobs, onResult, onFailure};
}

function fallback(options: Partial<Parameters<typeof buildingMeshFallback>[0]> = {}) {
  const tasks: (() => void)[] = [];
  const onResult = vi.fn();
  const onFailure = vi.fn();
  const onDiscard = vi.fn();
  const mesh = buildingMeshFallback({
    cache: buildingMaterialGeometryCache(),
    onResult,
    onFailure,
    onDiscard,
    schedule: task => tasks.push(task),
    // Emptying the whole list is enough, as the builder has at most one task pending.
    cancel: () => void tasks.splice(0),
    ...options,
  });
  const runAll = () => {
    let slices = 0;
    // A task may add its successor while it runs, so the loop goes on until none is added, and the
    // count is the number of slices.
    for (let task = tasks.shift(); task; task = tasks.shift(), slices++) task();
    return slices;
  };
  return {mesh, tasks, runAll, onResult, onFailure, onDiscard};
}

test('the worker, the slices on the page and the build at once give the same bytes', () => {
  const features = [...view(12), house({render_height: 25}, box(500, 100, 520, 120))];
  const expected = buildingMaterialGeometry(features);

  const background = client();
  background.jobs.submit(features, STREET);
  background.answer();
  expect(background.onResult.mock.calls[0]?.[0].geometry).toEqual(expected);

  // Seven steps a slice force many slices, so the equal result shows that the cuts leave no trace
  // in the mesh.
  const sliced = fallback({maxStepsPerSlice: 7});
  // Reversed, to show that the order of the features does not matter either.
  sliced.mesh.submit([...features].reverse(), STREET);
  expect(sliced.runAll()).toBeGreaterThan(10);
  expect(sliced.onResult.mock.calls[0]?.[0].geometry).toEqual(expected);
});

test('of the views that wait only the newest is built, by the worker and on the page', () => {
  // Three equal but separate objects: `indexOf` compares by identity, so it tells which submission
  // a result belongs to.
  const options = ['a', 'b', 'c'].map(() => ({...STREET}));
  const background = client();
  // The first view starts at once, the second waits, and the third takes its place, which leaves 0
  // and 2.
  for (const each of options) background.jobs.submit(view(1), each);
  background.answer();
  // The first answer made the client post the waiting view; this one answers that.
  background.answer();
  expect(background.onResult.mock.calls.map(([, job]) => options.indexOf(job.options))).toEqual([0, 2]);

  const sliced = fallback();
  for (const each of options) sliced.mesh.submit(view(1), each);
  sliced.runAll();
  expect(sliced.onResult.mock.calls.map(([, job]) => options.indexOf(job.options))).toEqual([0, 2]);
});

test('a worker that fails hands back the newest view, once, and frees what was set aside for it', () => {
  const budget = mapResourceBudget({maxBytes: 64 * MIB});
  const {jobs, worker, reply, onFailure, requests} = client({resourceBudget: budget});
  jobs.submit(view(1), STREET);
  jobs.submit(view(2), STREET);
  // A quarter of the budget's cold limit is set aside when no quota is given, here 16 MiB.
  expect(requests[0]?.cacheBudgetBytes).toBe(16 * MIB);
  expect(budget.stats()).toMatchObject({workerReservedBytes: 16 * MIB, protectedOwners: 1});
  expect(budget.stats().protectedEstimatedBytes).toBeGreaterThan(0);

  // Only a reply with the id of the running job counts, so this one changes nothing.
  reply({id: 7, error: 'for another'});
  expect(onFailure).not.toHaveBeenCalled();
  reply({id: 1, error: 'Out of memory'});
  // The client has already ended, so this second failure must not reach `onFailure`.
  worker.dispatchEvent(new Event('error'));
  // The job handed back is the waiting one with two houses, not the one with a single house that
  // failed.
  expect(onFailure.mock.calls.map(([error, job]) => [error.message, job.features.length])).toEqual([
    ['Out of memory', 2],
  ]);
  expect(worker.terminate).toHaveBeenCalledOnce();
  expect(jobs.submit(view(1), STREET)).toBe(false);
  expect(budget.stats()).toMatchObject({workerReservedBytes: 0, protectedOwners: 0, protectedEstimatedBytes: 0});
});

test('a worker that keeps more than was set aside for it is stopped', () => {
  const {jobs, worker, reply, onResult, onFailure} = client({resourceBudget: mapResourceBudget({maxBytes: 64 * MIB})});
  const [features, cache] = [view(1), buildingMaterialGeometryCache()];
  jobs.submit(features, STREET);
  // The mesh itself is valid, so only the reported cache size can be the cause of the failure.
  const geometry = buildingMaterialGeometry(features, cache);
  // One MiB over the 16 that were reserved, so the reservation's `report` throws and the client
  // fails before it delivers the mesh.
  reply({id: 1, geometry, buildMs: 1, cache: {...cache.stats(), bytes: 17 * MIB}});
  expect(onResult).not.toHaveBeenCalled();
  expect(onFailure).toHaveBeenCalledOnce();
  expect(worker.terminate).toHaveBeenCalledOnce();
});

test('without a worker or room for it there is no client, and nothing stays set aside', () => {
  const nothing = {onResult: vi.fn(), onFailure: vi.fn()};
  const budget = mapResourceBudget({maxBytes: MIB});
  const broken = () => {
    throw new Error('Workers are forbidden');
  };
  // The reservation is made before the worker is started, so it has to be given back when the
  // factory throws.
  expect(buildingMeshJobs({...nothing, factory: broken, resourceBudget: budget})).toBeNull();
  // Twice what the whole budget holds, so the reservation is refused and no worker is even asked
  // for.
  expect(buildingMeshJobs({...nothing, resourceBudget: budget, cacheBudgetBytes: 2 * MIB})).toBeNull();
  expect(budget.stats()).toMatchObject({workerReservedBytes: 0, protectedOwners: 0});
});

test('a worker keeps the quota of its first request', () => {
  const compile = buildingMeshCompiler();
  const ask = (cacheBudgetBytes?: number) => {
    const request = {id: 1, features: view(1), options: STREET};
    const reply = compile(cacheBudgetBytes === undefined ? request : {...request, cacheBudgetBytes});
    return 'error' in reply ? reply.error : reply.cache.maxBytes;
  };
  // Rejected before a quota is fixed, which leaves the next request free to set it.
  expect(ask(-1)).toBe('Invalid building worker cache quota');
  expect(ask(16 * MIB)).toBe(16 * MIB);
  expect(ask(32 * MIB)).toBe('Invalid building worker cache quota');
  // The rejected change in between has neither replaced the quota nor harmed the cache.
  expect(ask(16 * MIB)).toBe(16 * MIB);
});

test('a slice ends with its time, and outdated views are given up between slices', () => {
  let clock = 0;
  let wanted = true;
  const {mesh, tasks, runAll, onDiscard, onResult} = fallback({
    // Each look at the clock costs one millisecond, so the time of a slice follows from the number
    // of looks.
    now: () => clock++,
    budgetMs: 20, // no more than 8
    shouldContinue: () => wanted,
  });
  mesh.submit(view(30), STREET);
  tasks.shift()?.();
  // The slice starts at 0, stops on reading 8 and takes its end at 9, which leaves the clock at
  // 10. A budget of 20 would have gone past 12.
  expect(clock).toBeLessThan(12);
  // The first slice has left the job unfinished; the next task asks `shouldContinue` before it
  // builds on, and drops the job.
  wanted = false;
  runAll();
  expect(onDiscard).toHaveBeenCalledOnce();
  expect(mesh.stats()).toEqual({busy: false, queued: false});

  wanted = true;
  mesh.submit(view(30), STREET);
  tasks.shift()?.();
  // Cancelled after one slice, so the large view must never deliver, while the builder stays
  // usable for the small one.
  mesh.cancelAll();
  mesh.submit(view(2), STREET);
  runAll();
  expect(onResult.mock.calls.map(([result]) => result.geometry.parts)).toEqual([2]);
});

test('a failure on the page ends its builder for good', () => {
  const budget = mapResourceBudget({maxBytes: MIB});
  const {mesh, runAll, onFailure} = fallback({
    resourceBudget: budget,
    // Thrown when the first slice creates its steps, so `submit` still answers true and the
    // failure only shows once the task runs.
    createSteps: () => {
      throw new Error('Out of memory');
    },
  });
  mesh.submit(view(1), STREET);
  runAll();
  expect(onFailure).toHaveBeenCalledOnce();
  expect(mesh.submit(view(1), STREET)).toBe(false);
  // The input's owner is released with the failure, without a call to `destroy`.
  expect(budget.stats()).toMatchObject({protectedOwners: 0, protectedEstimatedBytes: 0});
});
