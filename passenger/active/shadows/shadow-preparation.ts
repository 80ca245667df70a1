/*
 * Turns a choice of shadow casters into a mesh and hands it to the standing shadow, either at once
 * on the page or later through a worker job. Each request with a new signature takes the next
 * generation number, and a worker's reply is accepted only while that number is still the current
 * one and the request's own check agrees. Both ways end in the same accept step, which marks the
 * work as done and tells the owner that there is news. Until then the shadows that already stand
 * are left alone.
 */
import type {MapResourceBudget, MapResourceProfile} from '../types.ts';
import type {GroundShadowMesh, KeyedShadowGroup} from './building-shadow-compiler.ts';
import {buildingShadowMeshJobs, type ShadowJob, type ShadowJobs, type ShadowWorker} from './building-shadow-jobs.ts';
import type {ShadowLod} from './building-shadow-lod.ts';
import {
  buildingShadowMaterialGeometry,
  buildingShadowMaterialGeometryCache,
  type ShadowCoverageBatch,
  type ShadowCoverageMesh,
  type ShadowGroup,
  type ShadowMeshMetrics,
} from './shadow-coverage-mesh.ts';
import type {StandingShadow} from './standing-shadow.ts';

export interface PreparationStats {
  /** Who made the mesh; `native` when nobody does any more. */
  shadowPreparation: 'sync' | 'pending' | 'worker' | 'native';
  /**
   * Milliseconds to one decimal place; 0 once a mesh has been made on the page.
   */
  shadowWorkerBuildMs: number;
  shadowJobBusy: boolean;
  shadowJobQueued: boolean;
  shadowMeshCacheBytes: number;
  shadowMeshCacheHits: number;
  shadowMeshCacheMisses: number;
}

export interface ShadowGeometryOptions {
  /** One for each caster. */
  groups?: readonly ShadowGroup[];
  /**
   * Matched to the groups by index.
   */
  casterKeys?: readonly string[];
  lod?: ShadowLod;
  /**
   * Stands in for the geometry when two requests are compared; without it the features' geometries
   * are serialised each time.
   */
  signature?: string;
  /** The choice of casters that this was made for still holds. */
  isCurrent?: () => boolean;
  onAccepted?: () => void;
}

interface Preparation {
  generation: number;
  isCurrent: () => boolean;
  onAccepted: () => void;
  casterKeys: readonly string[];
}

interface Options {
  shadow: StandingShadow;
  workerFactory: (() => ShadowWorker | null | undefined) | undefined;
  workerTimeoutMs: number | undefined;
  resourceBudget: MapResourceBudget | undefined;
  resourceProfile: Pick<MapResourceProfile, 'shadowWorkerBytes'> | undefined;
  /** Shadows are wanted in this view. */
  isActive(): boolean;
  /** A mesh is with the worker, or has come from it. */
  onProgress(state: 'preparing' | 'prepared'): void;
  /** There is something new to be drawn, or to be asked for. */
  onNews(): void;
  /** No mesh will come any more. */
  onFailure(failure: unknown): void;
}

const geometriesOf = (collection: ShadowGroup) => JSON.stringify(collection.features.map(({geometry}) => geometry));

/** Makes the mesh of a choice of casters: few at once, many in a worker while the shadows that stand stay. */
export class ShadowPreparation {
  readonly #options: Options;
  readonly #cache;
  /**
   * Made when a worker is first needed; null before that and after a stop.
   */
  #jobs: ShadowJobs<Preparation> | null = null;
  /** The shadows that stand are those that were last asked for. */
  isDone = false;
  #preparing: Preparation | null = null;
  #generation = 0;
  #signature = '';
  #isStopped = false;
  #maker: PreparationStats['shadowPreparation'] = 'sync';
  #workerBuildMs = 0;
  /**
   * From the last accepted reply; while set, stats show these figures instead of those of the
   * page's own cache.
   */
  #workerCache: ShadowMeshMetrics | null = null;

  constructor(options: Options) {
    this.#options = options;
    this.#cache = buildingShadowMaterialGeometryCache({resourceBudget: options.resourceBudget});
  }

  /** There is no mesh for this view, and none is on its way. */
  get isMissing(): boolean {
    return !this.isDone && !this.#preparing;
  }

  stats(): PreparationStats {
    const {busy, queued} = this.#jobs?.stats() ?? {busy: false, queued: false};
    const {bytes, hits, misses} = this.#workerCache ?? this.#cache.metrics();
    return {
      shadowPreparation: this.#maker,
      shadowWorkerBuildMs: this.#workerBuildMs,
      shadowJobBusy: busy,
      shadowJobQueued: queued,
      shadowMeshCacheBytes: bytes,
      shadowMeshCacheHits: hits,
      shadowMeshCacheMisses: misses,
    };
  }

  request(collection: ShadowGroup, lod: ShadowLod, options: ShadowGeometryOptions & {isCurrent: () => boolean}): void {
    const {groups, isCurrent, onAccepted = () => {}, casterKeys = []} = options;
    const signature = `${lod.key}:${options.signature ?? geometriesOf(collection)}`;
    // Assumed first and taken back below while the mesh is still being made, so a repeat of an
    // accepted request counts as done at once.
    this.isDone = true;
    if (signature === this.#signature) {
      if (this.#preparing) this.isDone = false;
      else onAccepted();
      return;
    }
    this.#signature = signature;
    // The number grows before either way is taken, so a late reply is outdated even if the newer
    // mesh was made on the page: a job of generation 4 no longer counts once 5 has been asked for.
    const context = {generation: ++this.#generation, isCurrent, onAccepted, casterKeys};
    if (groups && this.#cache.needsWorker(groups, lod)) this.#prepareInWorker(groups, lod, context);
    else this.#prepareOnPage(collection, groups, lod, context);
  }

  #prepareOnPage(
    collection: ShadowGroup,
    groups: readonly ShadowGroup[] | undefined,
    lod: ShadowLod,
    context: Preparation,
  ): void {
    this.#jobs?.discardQueued();
    this.#preparing = null;
    this.#maker = 'sync';
    this.#workerBuildMs = 0;
    this.#workerCache = null;
    this.#accept(groups ? this.#cache.build(groups, lod) : buildingShadowMaterialGeometry(collection, lod), context);
  }

  #prepareInWorker(groups: readonly ShadowGroup[], lod: ShadowLod, context: Preparation): void {
    const {workerFactory, workerTimeoutMs, resourceBudget, resourceProfile, isActive, onProgress, onNews} =
      this.#options;
    this.isDone = false;
    this.#preparing = context;
    this.#maker = 'pending';
    this.#jobs ??= buildingShadowMeshJobs<Preparation>({
      factory: workerFactory,
      isActive,
      timeoutMs: workerTimeoutMs,
      resourceBudget,
      cacheBudgetBytes: resourceProfile?.shadowWorkerBytes,
      onResult: (reply, job) => this.#take(reply, job),
      onFailure: failure => this.#fail(failure),
    });
    // Without a caster key the serialised geometry serves, so groups of equal geometry get equal
    // keys.
    const keyed: KeyedShadowGroup[] = groups.map((collection, i) => ({
      key: context.casterKeys[i] ?? geometriesOf(collection),
      collection,
    }));
    if (this.#jobs && !this.#jobs.submit(keyed, lod, context)) this.#discard(context);
    // A failure while the jobs are set up or the job is submitted may already have stopped
    // everything; reporting progress after it would contradict onFailure.
    if (this.#isStopped) return;
    onProgress('preparing');
    onNews();
  }

  #take(reply: GroundShadowMesh, {context}: ShadowJob<Preparation>): void {
    if (!this.#options.isActive()) {
      this.invalidate();
      return;
    }
    // The number catches a newer request or an invalidation; isCurrent catches casters that have
    // changed without a new request yet.
    if (context.generation !== this.#generation || !context.isCurrent()) {
      this.#discard(context);
      return;
    }
    // The standing shadow throws on a malformed mesh, which here counts as a failure of the
    // worker. On the page the same error goes to the caller of request instead.
    try {
      this.#maker = 'worker';
      // Rounded to tenths: 12.345 becomes 123.45, then 123, then 12.3. A negative time gives 0,
      // and so does one that is not finite.
      this.#workerBuildMs = Number.isFinite(reply.buildMs) ? Math.max(0, Math.round(reply.buildMs * 10) / 10) : 0;
      this.#workerCache = reply.cache;
      this.#accept(reply.geometry, context);
      this.#options.onProgress('prepared');
    } catch (failure) {
      this.#fail(failure);
    }
  }

  #accept(mesh: ShadowCoverageBatch | ShadowCoverageMesh, context: Preparation): void {
    // Comes first because it may throw, and then nothing may be marked as done. The state is
    // settled before the callbacks, so that they find it up to date.
    this.#options.shadow.accept(mesh, context.casterKeys);
    this.isDone = true;
    this.#preparing = null;
    context.onAccepted();
    this.#options.onNews();
  }

  /** The same casters will be asked for again if they are still wanted. */
  #discard(context: Preparation): void {
    // An outdated job must not wipe the state of the newer request that replaced it.
    if (context.generation !== this.#generation) return;
    this.#forget();
    this.#maker = 'pending';
    this.#options.onNews();
  }

  #forget(): void {
    this.#preparing = null;
    this.isDone = false;
    // Reset with the rest, so that the same request starts a new preparation instead of being
    // taken for a repeat.
    this.#signature = '';
  }

  /** What is on its way is no longer wanted. */
  invalidate(): void {
    if (!this.#preparing) return;
    // A job already with the worker may still answer; the new number keeps its mesh from being
    // accepted.
    this.#generation++;
    this.#jobs?.discardQueued();
    this.#forget();
  }

  dropQueued(): void {
    this.#jobs?.discardQueued();
  }

  #fail(failure: unknown): void {
    if (this.#isStopped) return;
    this.stop();
    this.isDone = true; // nobody has to wait for more
    this.#maker = 'native';
    this.#options.onFailure(failure);
    this.#options.onNews();
  }

  stop(): void {
    this.#isStopped = true;
    this.#jobs?.destroy();
    this.#jobs = null;
    this.#preparing = null;
    this.#generation++;
    this.#cache.destroy();
  }
}
