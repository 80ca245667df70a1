/*
 * Runs the page's side of the shadow worker against a fake worker that holds its answers back, and
 * the worker's own service directly. The fake records requests and answers through the real
 * service, so ids, meshes and cache counts are real unless a test passes its own reply. Results
 * and failures are collected as short strings. Time is faked, which lets the deadline pass without
 * waiting.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {shadowMeshService} from '../../../shared/maps/building-shadow-worker.ts';
import {mapResourceBudget} from '../cost/map-resource-budget.ts';
import type {GroundShadowRequest, KeyedShadowGroup} from './building-shadow-compiler.ts';
import {buildingShadowMeshJobs, type ShadowJobsOptions, type ShadowWorker} from './building-shadow-jobs.ts';
import {passengerBuildingShadowLod} from './building-shadow-lod.ts';
import {buildingShadowGeometry} from './building-shadow-projection.ts';
import {house} from './shadows.fixture.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const LOD = passengerBuildingShadowLod();
const groups: KeyedShadowGroup[] = [{key: 'house', collection: buildingShadowGeometry([house(0, 0)])}];
/**
 * A detail level that differs from the accepted one in a single number.
 */
const lodOf = (cornerSegments: number) => ({...LOD, cornerSegments});

/** A worker that answers when the test says so. */
class SlowWorker extends EventTarget {
  readonly requests: GroundShadowRequest[] = [];
  /**
   * One service for the life of the worker, because its cache has to last from one request to the
   * next.
   */
  readonly #answer = shadowMeshService();
  terminated = false;
  /**
   * Only noted: the job stays running until the test calls reply, which gives later views time to
   * queue up.
   */
  postMessage(request: GroundShadowRequest) {
    this.requests.push(request);
  }
  terminate() {
    this.terminated = true;
  }
  /**
   * Unless told otherwise, answers the latest request. After a reply that starts the queued job,
   * this is already the next one.
   */
  reply(data: object = this.#answer(this.requests.at(-1) as GroundShadowRequest)) {
    this.dispatchEvent(new MessageEvent('message', {data}));
  }
}

/**
 * Given options come last and replace the defaults. A failure without a job is noted with
 * "(undefined)" as its context.
 */
function start(options: Partial<ShadowJobsOptions<string>> = {}) {
  const worker = new SlowWorker();
  const done: string[] = [];
  const failures: string[] = [];
  const jobs = buildingShadowMeshJobs<string>({
    factory: () => worker as unknown as ShadowWorker,
    onResult: ({geometry}, {context}) => done.push(`${context}: ${geometry.triangles}`),
    onFailure: (failure, job) => failures.push(`${(failure as Error).message} (${job?.context})`),
    ...options,
  });
  return {worker, done, failures, jobs};
}

// The first view is sent at once, the second waits and the third takes its place. The reply with
// id 7 matches no running job and changes nothing; the first real reply sends the third view
// before the second reply is computed.
test('of the views that wait for the worker only the newest is built', () => {
  const {worker, done, failures, jobs} = start();
  for (const view of ['first', 'second', 'third']) expect(jobs?.submit(groups, LOD, view)).toBe(true);
  expect(worker.requests).toHaveLength(1);
  worker.reply({id: 7, error: 'of somebody else'});
  worker.reply();
  worker.reply();
  expect(done.map(line => line.split(':')[0])).toEqual(['first', 'third']);
  expect(jobs?.stats()).toEqual({busy: false, queued: false});
  vi.advanceTimersByTime(20_000);
  expect(failures).toEqual([]); // what was answered in time is never late
});

test.each<[string, string, (worker: SlowWorker) => void]>([
  ['takes too long', 'Ground shadow preparation timed out', () => vi.advanceTimersByTime(10_000)],
  [
    'crashes',
    'out of memory',
    worker => worker.dispatchEvent(Object.assign(new Event('error'), {message: 'out of memory'})),
  ],
  [
    'refuses the work',
    'Invalid ground shadow preparation snapshot',
    worker => worker.reply({id: 1, error: 'Invalid ground shadow preparation snapshot'}),
  ],
  [
    'keeps more than its share',
    'Worker retained memory exceeds its reserved quota',
    worker => worker.reply({id: 1, cache: {bytes: 1e9}}),
  ],
  [
    'answers in riddles',
    'Ground shadow worker reply could not be decoded',
    worker => worker.dispatchEvent(new Event('messageerror')),
  ],
])('a worker that %s is given up, with the newest view named once', (_, message, fail) => {
  // A real budget, so that the end of the test can see both the worker's quota and the input bytes
  // given back.
  const resourceBudget = mapResourceBudget();
  const {worker, failures, jobs} = start({resourceBudget});
  jobs?.submit(groups, LOD, 'first');
  jobs?.submit(groups, LOD, 'newest');
  expect(resourceBudget.stats().protectedEstimatedBytes).toBeGreaterThan(1000);
  fail(worker);
  // A second failure after the end must not be told again.
  worker.dispatchEvent(new Event('error'));
  expect(failures).toEqual([`${message} (newest)`]);
  expect(worker.terminated).toBe(true);
  expect(jobs?.submit(groups, LOD, 'later')).toBe(false);
  expect(resourceBudget.stats()).toMatchObject({workerReservedBytes: 0, protectedEstimatedBytes: 0});
});

test('a phone that was locked while the worker built finds it at work again', () => {
  const {worker, done, failures, jobs} = start();
  jobs?.submit(groups, LOD, 'view');
  // The timer is due after 10 s but reads a clock that stands at 60 s. Being 50 s late counts as
  // sleep, so the wait starts afresh and the reply is still welcome.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000);
  vi.advanceTimersByTime(10_000);
  clock.mockRestore();
  worker.reply();
  expect([done.length, failures]).toEqual([1, []]);
});

// Asking for 101 bytes of 100 is refused before a worker is made. In the second case the quota is
// granted first and has to be released when the factory returns null.
test('without memory, or without a worker, there is nobody to work', () => {
  const small = mapResourceBudget({maxBytes: 100});
  const refused = start({resourceBudget: small, cacheBudgetBytes: 101});
  expect([refused.jobs, refused.failures]).toEqual([null, ['Ground shadow cache quota unavailable (undefined)']]);
  const missing = start({resourceBudget: small, factory: () => null});
  expect([missing.jobs, missing.failures]).toEqual([null, ['Ground shadow worker unavailable (undefined)']]);
  expect(small.stats().workerReservedBytes).toBe(0);
});

// Activity is asked twice: on submitting, and again when a waiting view would be sent. The view
// that was already with the worker is still delivered, but the next one is dropped.
test('a hidden map sends nothing', () => {
  let active = false;
  const {worker, done, jobs} = start({isActive: () => active});
  expect(jobs?.submit(groups, LOD, 'unseen')).toBe(false);
  active = true;
  jobs?.submit(groups, LOD, 'seen');
  jobs?.submit(groups, LOD, 'next');
  active = false;
  worker.reply();
  expect(worker.requests).toHaveLength(1);
  expect(done).toHaveLength(1);
});

test('the worker keeps what it has built and answers bad requests without forgetting it', () => {
  const answer = shadowMeshService();
  const request: GroundShadowRequest = {id: 1, groups, lod: LOD, cacheBudgetBytes: 1_000_000};
  answer(request);
  const bad = 'Invalid ground shadow preparation snapshot';
  expect(answer({...request, id: 2, groups: Array(1201).fill(groups[0])})).toEqual({id: 2, error: bad});
  expect(answer({...request, id: 3, lod: lodOf(8)})).toEqual({id: 3, error: bad});
  expect(answer({...request, id: 4, groups: [{collection: groups[0]?.collection}] as never})).toEqual({
    id: 4,
    error: bad,
  });
  // The quota belongs to the first request's agreement, so leaving it out later is an error as
  // well. The copy still carries id 1, which the answer repeats.
  const {cacheBudgetBytes: _, ...another} = request;
  expect(answer(another)).toEqual({id: 1, error: 'Invalid ground shadow worker cache quota'});
  // The one miss is from the first request and the one hit from this one: the refused requests in
  // between neither emptied the cache nor counted in it.
  expect(answer({...request, id: 5})).toMatchObject({id: 5, cache: {entries: 1, hits: 1, misses: 1}});
});
