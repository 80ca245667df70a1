import type {MapResourceBudget, MapResourceProfile} from '../types.ts';
import type {BuildingGeometryCache} from './building-material-cache.ts';
import type {BuildingMaterialBatch} from './building-material-geometry.ts';
import type {BuildingMeshOptions} from './building-material-lod.ts';
import {type BuildingMeshFallback, buildingMeshFallback} from './building-mesh-fallback.ts';
import {type BuildingMeshJobs, buildingMeshJobs} from './building-mesh-jobs.ts';
import type {BuildingPart} from './building-parts.ts';

interface Options {
  /** The page's own; the worker has another one. */
  cache: BuildingGeometryCache;
  resourceBudget: MapResourceBudget | undefined;
  resourceProfile: MapResourceProfile | undefined;
  /** The finished mesh could be shown. */
  isWanted(options: BuildingMeshOptions): boolean;
  onReady(mesh: BuildingMaterialBatch, options: BuildingMeshOptions, statistics: Record<string, unknown>): void;
  /** The mesh came to nothing: its view is no longer the present one. */
  onStale(options?: BuildingMeshOptions): void;
  onFailure(failure: unknown): void;
}

/** Builds meshes away from the page while a worker can be had, and in short slices between its other tasks after that. */
export class BuildingPreparation {
  readonly #options: Options;
  #jobs: BuildingMeshJobs | null = null;
  #hasWorker = true;
  #fallback: BuildingMeshFallback | null = null;

  constructor(options: Options) {
    this.#options = options;
  }

  submit(parts: BuildingPart[], options: BuildingMeshOptions): void {
    // A worker that refuses the selection has already handed it on.
    if (this.#worker()) this.#jobs?.submit(parts, options);
    else this.#submitToPage(parts, options);
  }

  #worker(): boolean {
    if (!this.#hasWorker || this.#jobs) return this.#hasWorker;
    const {resourceBudget, resourceProfile, isWanted, onReady, onStale} = this.#options;
    this.#jobs = buildingMeshJobs({
      resourceBudget,
      cacheBudgetBytes: resourceProfile?.buildingWorkerBytes,
      onResult({geometry, buildMs, cache}, {options}) {
        if (!isWanted(options)) return onStale(options);
        onReady(geometry, options, {worker: true, buildMs, cacheHits: cache.partHits, cacheMisses: cache.partMisses});
      },
      onFailure: (_failure, job) => {
        this.#hasWorker = false;
        this.#jobs = null;
        if (job && isWanted(job.options)) this.#submitToPage(job.features, job.options);
        else onStale(job?.options);
      },
    });
    this.#hasWorker = this.#jobs !== null;
    return this.#hasWorker;
  }

  #submitToPage(parts: readonly BuildingPart[], options: BuildingMeshOptions): void {
    const {cache, resourceBudget, isWanted, onReady, onStale, onFailure} = this.#options;
    this.#fallback ??= buildingMeshFallback({
      cache,
      resourceBudget,
      shouldContinue: job => isWanted(job.options),
      onDiscard: job => onStale(job.options),
      onResult: ({geometry, buildMs, slices, maxSliceMs, cache: {partHits, partMisses}}, job) =>
        onReady(geometry, job.options, {
          worker: false,
          buildMs,
          fallbackSlices: slices,
          fallbackMaxSliceMs: maxSliceMs,
          cacheHits: partHits,
          cacheMisses: partMisses,
        }),
      onFailure,
    });
    this.#fallback.submit(parts, options);
  }

  /** What the worker is busy with goes on, and fills its cache. */
  dropQueued(): void {
    this.#jobs?.discardQueued();
  }

  /** Answers whether the page had something to build. */
  stopOnPage(): boolean {
    const isBusy = this.#fallback?.stats().busy ?? false;
    this.#fallback?.cancelAll();
    return isBusy;
  }

  destroy(): void {
    this.#jobs?.destroy();
    this.#fallback?.destroy();
    this.#jobs = null;
    this.#fallback = null;
  }
}
