/*
 * Runs a generator of geometry steps in timed slices and hands the finished mesh to `onResult`.
 * `submit` fills the waiting place, `promote` moves it into the active one and schedules a task,
 * and `run` advances the job and promotes again until both places are empty. At most one task is
 * pending at a time, held in `slice`. The input sizes are recorded with the budget whenever the
 * places change.
 */
import {clamp} from '../../../shared/clamp.ts';
import type {MapResourceBudget} from '../types.ts';
import type {BuildingGeometryCache} from './building-material-cache.ts';
import {type BuildingMaterialBatch, buildingMaterialGeometrySteps} from './building-material-geometry.ts';
import {type BuildingMeshJob, type BuildingMeshResult, type MeshClient, meshInputs} from './building-mesh-jobs.ts';

interface FallbackResult extends BuildingMeshResult {
  maxSliceMs: number;
  slices: number;
  /** Milliseconds from the first slice to the last, with the tasks between them. */
  elapsedMs: number;
}

interface FallbackJob extends BuildingMeshJob {
  build: ReturnType<typeof buildingMaterialGeometrySteps> | null;
  buildMs: number;
  maxSliceMs: number;
  slices: number;
  startedAt: number;
}

export interface BuildingMeshFallback extends MeshClient {
  cancelAll(): void;
}

interface FallbackOptions {
  cache: BuildingGeometryCache;
  onResult(result: FallbackResult, job: BuildingMeshJob): void;
  onFailure(error: unknown, job: BuildingMeshJob): void;
  /** The job turned out to be outdated before it was done. */
  onDiscard?(job: BuildingMeshJob): void;
  shouldContinue?(job: BuildingMeshJob): boolean;
  resourceBudget?: MapResourceBudget | null;
  createSteps?: typeof buildingMaterialGeometrySteps;
  /** Milliseconds. */
  now?(): number;
  schedule?(callback: () => void): unknown;
  cancel?(handle: unknown): void;
  /** Milliseconds of a slice. */
  budgetMs?: number;
  maxStepsPerSlice?: number;
}

/**
 * Builds the same meshes as the worker in short slices on the page's thread, each a task of its own, so that fingers are
 * answered between them. Of the views that wait, only the newest is kept. A failure ends it for good.
 */
export function buildingMeshFallback({
  cache,
  onResult,
  onFailure,
  onDiscard,
  shouldContinue = () => true,
  resourceBudget,
  createSteps = buildingMaterialGeometrySteps,
  now = () => performance.now(),
  schedule = callback => setTimeout(callback, 0),
  cancel = handle => clearTimeout(handle as ReturnType<typeof setTimeout>),
  budgetMs = 4,
  maxStepsPerSlice = 1024,
}: FallbackOptions): BuildingMeshFallback {
  // A budget of 20 becomes 8 and one of 0.2 becomes 1; NaN and infinity fall back to 4.
  const longest = Number.isFinite(budgetMs) ? clamp(budgetMs, 1, 8) : 4;
  const mostSteps = Number.isInteger(maxStepsPerSlice) ? clamp(maxStepsPerSlice, 1, 1024) : 1024;
  const inputs = meshInputs(resourceBudget, 'building-fallback-input');
  let alive = true;
  let serial = 0;
  let active: FallbackJob | null = null;
  let queued: FallbackJob | null = null;
  let slice: {handle: unknown} | null = null;

  return {
    submit(features, options) {
      if (!alive) return false;
      const estimatedBytes = inputs.weigh(features);
      const times = {buildMs: 0, maxSliceMs: 0, slices: 0, startedAt: 0};
      // Overwrites a view that still waits, but leaves the active one running.
      queued = {id: ++serial, features, options, estimatedBytes, build: null, ...times};
      promote();
      return true;
    },
    cancelAll,
    stats: () => ({busy: active !== null, queued: queued !== null}),
    destroy() {
      alive = false;
      cancelAll();
      inputs.release();
    },
  };

  function promote() {
    if (!active) {
      active = queued;
      queued = null;
    }
    inputs.record(active, queued);
    // A pending task already serves the active job; a second one would run slices side by side.
    if (!alive || !active || slice) return;
    // The object exists before `schedule` is called, so the callback can recognise its own slice
    // even if it runs at once.
    const next: {handle: unknown} = {handle: undefined};
    slice = next;
    next.handle = schedule(() => {
      // A cancelled task that fires late must not clear the slice that has taken its place.
      if (slice === next) slice = null;
      run();
    });
  }

  function run() {
    const job = active;
    if (!alive || !job) return;
    try {
      if (shouldContinue(job)) advance(job);
      else {
        active = null;
        onDiscard?.(job);
      }
      // The callbacks may have destroyed the builder, so this is asked again. For an unfinished
      // job, this schedules the next slice.
      if (alive) promote();
    } catch (error) {
      // Comes before `onFailure`, so that a `submit` from within it already answers false. Errors
      // thrown by the callbacks end up here too.
      alive = false;
      cancelAll();
      inputs.release();
      onFailure(error, job);
    }
  }

  function advance(job: FallbackJob) {
    const start = now();
    if (!job.slices) job.startedAt = start;
    job.build ??= createSteps(job.features, cache, job.options);
    // One step is taken before any look at the clock, so every slice makes progress.
    let step = job.build.next();
    // With a limit of 7 steps, the one above and at most six here make up the slice. The time is
    // checked between steps, so one long step can overrun it.
    for (let steps = 1; !step.done && steps < mostSteps && now() - start < longest; steps++) step = job.build.next();

    const end = now();
    // A clock that steps back counts as zero rather than shortening the total.
    const sliceMs = Math.max(0, end - start);
    job.buildMs += sliceMs;
    job.maxSliceMs = Math.max(job.maxSliceMs, sliceMs);
    job.slices++;
    if (step.done) finish(job, step.value, end);
  }

  function finish(job: FallbackJob, geometry: BuildingMaterialBatch, end: number) {
    // Cleared before `onResult`, so that a view submitted from there can become active at once.
    active = null;
    inputs.record(active, queued);
    // The view may have become outdated during the last slice, after `run` asked.
    if (!shouldContinue(job)) return;
    const {buildMs, maxSliceMs, slices, startedAt} = job;
    // For slices from 0 to 4 and from 10 to 13, `buildMs` is 7, `maxSliceMs` 4 and `elapsedMs` 13.
    onResult({geometry, buildMs, maxSliceMs, slices, elapsedMs: end - startedAt, cache: cache.stats()}, job);
  }

  function cancelAll() {
    // The pending task goes with the jobs; otherwise `promote` would find `slice` taken and
    // schedule nothing for the next view.
    if (slice) cancel(slice.handle);
    slice = null;
    active = null;
    queued = null;
    inputs.record(active, queued);
  }
}
