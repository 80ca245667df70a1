import {page} from '../../../shared/page-scope.ts';
import {retainedGeometryBytes} from '../cost/retained-geometry-bytes.ts';
import type {MapResourceBudget, ProtectedOwner, WorkerReservation} from '../types.ts';
import type {BuildingGeometryCacheStats} from './building-material-cache.ts';
import type {BuildingMaterialBatch} from './building-material-geometry.ts';
import type {BuildingMeshOptions} from './building-material-lod.ts';
import type {BuildingPart} from './building-parts.ts';

const WORKER = '/shared/maps/building-mesh-worker.js';

export interface BuildingMeshRequest {
  id: number;
  features: readonly BuildingPart[];
  options: BuildingMeshOptions;
  /** Stated when the page has set this much of its budget aside for the worker. */
  cacheBudgetBytes?: number;
}

export interface BuildingMeshResult {
  geometry: BuildingMaterialBatch;
  cache: BuildingGeometryCacheStats;
  /** Milliseconds. */
  buildMs: number;
}

export type BuildingMeshReply = {id: number} & (BuildingMeshResult | {error: string});

/** A view whose mesh is wanted. Its options are the very object that it was submitted with. */
export interface BuildingMeshJob {
  id: number;
  features: readonly BuildingPart[];
  options: BuildingMeshOptions;
  estimatedBytes: number;
}

export interface MeshClient {
  /** False when nothing will come of it. */
  submit(features: readonly BuildingPart[], options: BuildingMeshOptions): boolean;
  stats(): {busy: boolean; queued: boolean};
  destroy(): void;
}

export interface BuildingMeshJobs extends MeshClient {
  discardQueued(): void;
}

interface JobsOptions {
  factory?: () => Worker | null;
  onResult(reply: BuildingMeshResult & {id: number}, job: BuildingMeshJob): void;
  /** Comes once, with the newest view that has no mesh yet; the worker is gone for good. */
  onFailure(error: unknown, job: BuildingMeshJob | null): void;
  resourceBudget?: MapResourceBudget | null;
  cacheBudgetBytes?: number;
}

/** The inputs of the running and the waiting job, which the budget must not take for free memory. */
export function meshInputs(budget: MapResourceBudget | null | undefined, name: string) {
  const owner: ProtectedOwner | undefined = budget?.protectedOwner(name);
  return {
    weigh: (features: readonly BuildingPart[]) => (owner ? retainedGeometryBytes(features) : 0),
    record(active: BuildingMeshJob | null, queued: BuildingMeshJob | null) {
      owner?.set('active', active?.estimatedBytes ?? 0);
      owner?.set('queued', queued?.estimatedBytes ?? 0);
    },
    release: () => owner?.destroy(),
  };
}

/**
 * Builds meshes in a worker, one at a time; of the views that wait, only the newest is kept. Null when no worker can be
 * had. A worker that fails once is never started again.
 */
export function buildingMeshJobs({
  factory = () => new Worker(page.ostrelAssetUrl?.(WORKER) ?? WORKER, {type: 'module'}),
  onResult,
  onFailure,
  resourceBudget,
  cacheBudgetBytes,
}: JobsOptions): BuildingMeshJobs | null {
  let reservation: WorkerReservation | null = null;
  if (resourceBudget) {
    const quota = cacheBudgetBytes ?? Math.floor(resourceBudget.stats().coldLimitBytes / 4);
    reservation = resourceBudget.reserveWorker('building-mesh', quota);
    if (!reservation) return null;
  }
  const inputs = meshInputs(resourceBudget, 'building-worker-input');
  const worker = started(factory);
  if (!worker) {
    reservation?.release();
    inputs.release();
    return null;
  }

  let alive = true;
  let serial = 0;
  let active: BuildingMeshJob | null = null;
  let queued: BuildingMeshJob | null = null;

  worker.addEventListener('message', ({data}: MessageEvent<BuildingMeshReply>) => accept(data));
  worker.addEventListener('error', fail);
  worker.addEventListener('messageerror', () => fail(new Error('Building mesh worker reply could not be decoded')));

  return {
    submit(features, options) {
      if (!alive) return false;
      const job = {id: ++serial, features, options, estimatedBytes: inputs.weigh(features)};
      if (!active) return start(job);
      queued = job;
      inputs.record(active, queued);
      return true;
    },
    discardQueued() {
      if (!queued) return;
      queued = null;
      inputs.record(active, queued);
    },
    stats: () => ({busy: active !== null, queued: queued !== null}),
    destroy: end,
  };

  function start(job: BuildingMeshJob): boolean {
    active = job;
    queued = null; // older, or this very job
    inputs.record(active, queued);
    const {id, features, options} = job;
    const request: BuildingMeshRequest = {id, features, options};
    if (reservation) request.cacheBudgetBytes = reservation.maxBytes;
    try {
      worker?.postMessage(request);
    } catch (error) {
      fail(error);
    }
    return alive;
  }

  function accept(reply: BuildingMeshReply) {
    const job = active;
    if (!alive || !job || reply.id !== job.id) return;
    if ('error' in reply) return fail(new Error(reply.error));
    try {
      reservation?.report(reply.cache.bytes);
    } catch (error) {
      return fail(error);
    }
    active = null;
    inputs.record(active, queued);
    onResult(reply, job);

    if (alive && !active && queued) start(queued);
  }

  function fail(error: unknown) {
    if (!alive) return;
    const job = queued ?? active;
    end();
    onFailure(error, job);
  }

  function end() {
    if (!alive) return;
    alive = false;
    active = null;
    queued = null;
    reservation?.release();
    inputs.release();
    worker?.terminate();
  }
}

function started(factory: () => Worker | null): Worker | null {
  try {
    return factory();
  } catch {
    return null;
  }
}
