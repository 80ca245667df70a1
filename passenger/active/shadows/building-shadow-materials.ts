import type {CustomRenderMethodInput} from 'maplibre-gl';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {isMercator} from '../layer/renderer-reports.ts';
import {unit} from '../smooth-unit.ts';
import type {MapResourceBudget, MapResourceProfile, RendererMap, SceneLayer} from '../types.ts';
import type {GroundShadowMesh, KeyedShadowGroup} from './building-shadow-compiler.ts';
import {buildingShadowMeshJobs, type ShadowJob, type ShadowJobs, type ShadowWorker} from './building-shadow-jobs.ts';
import {passengerBuildingShadowLod, type ShadowLod} from './building-shadow-lod.ts';
import type {GeographicRectangle} from './shadow-atlas.ts';
import {
  buildingShadowMaterialGeometry,
  buildingShadowMaterialGeometryCache,
  type ShadowCoverageBatch,
  type ShadowCoverageMesh,
  type ShadowGroup,
  type ShadowGroupRange,
  type ShadowMeshMetrics,
} from './shadow-coverage-mesh.ts';
import {type MaskContent, ShadowMaskDrawing, type VertexRange} from './shadow-mask-drawing.ts';

/** Below it no building casts a shadow. */
const LEAST_ZOOM = 15;
const UNSEEN = 0.0005;

export interface ShadowMaterialOptions {
  isVisible?: () => boolean;
  /** How far the shadows have faded in, 0 to 1. */
  getDetailWeight?: () => number;
  getThemeWeight?: () => number;
  /** The mask was prepared for all of this view. */
  getCoverageValid?: () => boolean;
  /** The mask may still be drawn. */
  getRenderCoverageValid?: () => boolean;
  /** The ground that the accepted mesh was prepared for. */
  getMaskCoverage?: () => GeographicRectangle | null;
  getMaskCasterBounds?: () => GeographicRectangle | null;
  /** The renderer's own shadows are in this frame already. */
  getNativeShadowVisible?: () => boolean;
  getCasterValid?: (key: string) => boolean;
  /** Changes whenever a caster may have become invalid; null when any frame may bring that. */
  getCasterValidityRevision?: () => number | null;
  onReady?: (ready: boolean) => void;
  onWarning?: (failure: unknown) => void;
  onStats?: (stats: ShadowLayerStats) => void;
  workerFactory?: () => ShadowWorker | null | undefined;
  workerTimeoutMs?: number;
  resourceBudget?: MapResourceBudget | undefined;
  resourceProfile?: Pick<MapResourceProfile, 'shadowWorkerBytes'> | undefined;
}

interface PreparationStats {
  /** Who made the mesh; `native` when nobody does any more. */
  shadowPreparation: 'sync' | 'pending' | 'worker' | 'native';
  shadowWorkerBuildMs: number;
  shadowJobBusy: boolean;
  shadowJobQueued: boolean;
  shadowMeshCacheBytes: number;
  shadowMeshCacheHits: number;
  shadowMeshCacheMisses: number;
}

type LayerState = 'preparing' | 'prepared' | 'ready' | 'native';

export interface ShadowLayerStats extends PreparationStats {
  state: LayerState;
  polygons: number;
  triangles: number;
  drawCalls: number;
  maskWidth?: number;
  maskHeight?: number;
}

export interface ShadowGeometryOptions {
  /** One for each caster. */
  groups?: readonly ShadowGroup[];
  casterKeys?: readonly string[];
  lod?: ShadowLod;
  signature?: string;
  /** The choice of casters that this was made for still holds. */
  isCurrent?: () => boolean;
  onAccepted?: () => void;
}

export interface ShadowMaterialLayer extends SceneLayer {
  /** A mesh may be accepted some time after it was handed over, so the coverage in force is that of the accepted one. */
  readonly supportsAsyncPreparation: boolean;
  isPrepared(): boolean;
  /** It has no mesh for this view, and none is on its way. */
  needsPreparation(): boolean;
  invalidatePreparation(): void;
  setDetailWeight(weight: number): void;
  setEnabled(enabled: boolean): void;
  setGeometry(collection: ShadowGroup, options?: ShadowGeometryOptions): void;
  getStats(): object;
}

interface Preparation {
  generation: number;
  isCurrent: () => boolean;
  onAccepted: () => void;
  casterKeys: readonly string[];
}

const geometriesOf = (collection: ShadowGroup) => JSON.stringify(collection.features.map(({geometry}) => geometry));

/**
 * The shadows of the buildings, drawn so that two on the same ground are no darker than one. It takes them over from
 * the renderer's own fill once its mask stands, and gives them back whenever it cannot draw them.
 */
export function buildingShadowMaterialLayer({
  isVisible = () => true,
  getDetailWeight = () => 1,
  getThemeWeight = () => 0,
  getCoverageValid = () => true,
  getRenderCoverageValid = getCoverageValid,
  getMaskCoverage = () => null,
  getMaskCasterBounds = () => null,
  getNativeShadowVisible = () => false,
  getCasterValid = () => true,
  getCasterValidityRevision = () => null,
  onReady = () => {},
  onWarning = () => {},
  onStats = () => {},
  workerFactory,
  workerTimeoutMs,
  resourceBudget,
  resourceProfile,
}: ShadowMaterialOptions = {}): ShadowMaterialLayer {
  const cache = buildingShadowMaterialGeometryCache({resourceBudget});
  const display = resourceBudget?.protectedOwner('shadow-display');
  const drawing = new ShadowMaskDrawing((what, bytes) => display?.set(what, bytes));
  const content: MaskContent = {pending: null, ranges: [], revision: 0};

  let map: RendererMap | null = null;
  let enabled = false;
  let disposed = false;
  let failed = false;
  let ready = false;
  let accepted = false;
  let hasGeometry = false;
  let assignedWeight: number | null = null;
  let signature = '';
  let reported = '';

  let jobs: ShadowJobs<Preparation> | null = null;
  let generation = 0;
  let preparing: Preparation | null = null;
  let preparation: PreparationStats['shadowPreparation'] = 'sync';
  let workerBuildMs = 0;
  let workerCache: ShadowMeshMetrics | null = null;

  let shape = {polygons: 0, triangles: 0};
  let casterKeys: readonly string[] = [];
  let groupRanges: readonly ShadowGroupRange[] = [];
  /** Of the casters, when the ranges were last compared with them; undefined before. */
  let comparedRevision: number | null | undefined;
  const counts = {rangeChecks: 0, commits: 0};

  const zoom = () => map?.getZoom() ?? 18;
  const isActive = () => !disposed && !failed && enabled && isVisible() && zoom() >= LEAST_ZOOM;
  const weight = () => assignedWeight ?? unit(getDetailWeight());

  // ── Reports ────────────────────────────────────────────────────────────────────────────────────────────────────

  function setReady(next: boolean): void {
    if (next === ready) return;
    ready = next;
    onReady(next);
  }

  function preparationStats(): PreparationStats {
    const {busy, queued} = jobs?.stats() ?? {busy: false, queued: false};
    const {bytes, hits, misses} = workerCache ?? cache.metrics();
    return {
      shadowPreparation: preparation,
      shadowWorkerBuildMs: workerBuildMs,
      shadowJobBusy: busy,
      shadowJobQueued: queued,
      shadowMeshCacheBytes: bytes,
      shadowMeshCacheHits: hits,
      shadowMeshCacheMisses: misses,
    };
  }

  function report(state: LayerState): void {
    const {size} = drawing;
    const stats: ShadowLayerStats = {
      state,
      ...shape,
      drawCalls: state === 'ready' ? drawing.counts.drawCalls : 0,
      ...preparationStats(),
      ...(size && {maskWidth: size[0], maskHeight: size[1]}),
    };
    const identity = Object.values(stats).join(':');
    if (identity === reported) return;
    reported = identity;
    onStats(stats);
  }

  /** The renderer's own shadows stand in. */
  function giveBack(): void {
    setReady(false);
    report('native');
  }

  // ── Meshes ─────────────────────────────────────────────────────────────────────────────────────────────────────

  function accept(mesh: ShadowCoverageBatch | ShadowCoverageMesh, context: Preparation): void {
    const {vertices, polygons, triangles} = mesh;
    const isMesh = vertices instanceof Float32Array && vertices.length % 9 === 0;
    if (!isMesh || !Number.isFinite(polygons) || !Number.isFinite(triangles)) {
      throw new Error('Invalid ground shadow worker mesh');
    }
    const count = vertices.length / 3;
    content.pending = vertices;
    display?.set('pending-upload', vertices.byteLength);
    content.ranges = count > 0 ? [{first: 0, count}] : [];
    content.revision++;
    shape = {polygons, triangles};
    casterKeys = context.casterKeys;
    groupRanges = 'groupRanges' in mesh ? mesh.groupRanges : [];
    comparedRevision = undefined;
    counts.commits++;
    hasGeometry = true;
    accepted = true;
    preparing = null;
    context.onAccepted();
    map?.triggerRepaint();
  }

  /** The same casters will be asked for again if they are still wanted. */
  function discard(context: Preparation): void {
    if (context.generation !== generation) return;
    preparing = null;
    accepted = false;
    signature = '';
    preparation = 'pending';
    map?.triggerRepaint();
  }

  function invalidatePreparation(): void {
    if (!preparing) return;
    generation++;
    jobs?.discardQueued();
    preparing = null;
    accepted = false;
    signature = '';
  }

  function onWorkerResult(reply: GroundShadowMesh, {context}: ShadowJob<Preparation>): void {
    if (!isActive()) {
      invalidatePreparation();
      return;
    }
    if (context.generation !== generation || !context.isCurrent()) {
      discard(context);
      return;
    }
    try {
      preparation = 'worker';
      workerBuildMs = Number.isFinite(reply.buildMs) ? Math.max(0, Math.round(reply.buildMs * 10) / 10) : 0;
      workerCache = reply.cache;
      accept(reply.geometry, context);
      report('prepared');
    } catch (failure) {
      onWorkerFailure(failure);
    }
  }

  /** One failure is final: the renderer's own shadows stay for the rest of this map's life. */
  function onWorkerFailure(failure: unknown): void {
    if (disposed || failed) return;
    failed = true;
    accepted = true;
    preparing = null;
    preparation = 'native';
    generation++;
    jobs?.destroy();
    jobs = null;
    giveBack();
    onWarning(failure);
    map?.triggerRepaint();
  }

  function prepareInWorker(groups: readonly ShadowGroup[], lod: ShadowLod, context: Preparation): void {
    accepted = false;
    preparing = context;
    preparation = 'pending';
    if (!getRenderCoverageValid()) setReady(false);
    jobs ??= buildingShadowMeshJobs<Preparation>({
      factory: workerFactory,
      isActive,
      timeoutMs: workerTimeoutMs,
      resourceBudget,
      cacheBudgetBytes: resourceProfile?.shadowWorkerBytes,
      onResult: onWorkerResult,
      onFailure: onWorkerFailure,
    });
    const keyed: KeyedShadowGroup[] = groups.map((collection, i) => ({
      key: context.casterKeys[i] ?? geometriesOf(collection),
      collection,
    }));
    if (jobs && !jobs.submit(keyed, lod, context)) discard(context);
    report(failed ? 'native' : 'preparing');
    map?.triggerRepaint();
  }

  function prepareOnPage(
    collection: ShadowGroup,
    groups: readonly ShadowGroup[] | undefined,
    lod: ShadowLod,
    context: Preparation,
  ): void {
    jobs?.discardQueued();
    preparing = null;
    preparation = 'sync';
    workerBuildMs = 0;
    workerCache = null;
    accept(groups ? cache.build(groups, lod) : buildingShadowMaterialGeometry(collection, lod), context);
  }

  // ── Drawing ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** A building that has changed or gone takes its shadow along at once; its neighbours keep theirs. */
  function dropInvalidCasters(): void {
    const revision = getCasterValidityRevision();
    if (groupRanges.length === 0 || (revision !== null && revision === comparedRevision)) return;
    comparedRevision = revision;
    const ranges: VertexRange[] = [];
    for (const {keyIndex, first, count} of groupRanges) {
      if (count === 0) continue;
      counts.rangeChecks++;
      if (!getCasterValid(casterKeys[keyIndex] ?? '')) continue;
      const last = ranges.at(-1);
      if (last && last.first + last.count === first) last.count += count;
      else ranges.push({first, count});
    }
    const {ranges: drawn} = content;
    const isSame =
      ranges.length === drawn.length &&
      ranges.every(({first, count}, i) => first === drawn[i]?.first && count === drawn[i]?.count);
    if (isSame) return;
    content.ranges = ranges;
    content.revision++;
  }

  function render(gl: WebGL2RenderingContext, args: CustomRenderMethodInput): void {
    if (!map || !enabled || disposed || failed || !isVisible() || !(hasGeometry || accepted)) return;
    const maskOnly = getNativeShadowVisible();
    if (!getRenderCoverageValid()) {
      giveBack();
      return;
    }
    dropInvalidCasters();
    const shown = weight();
    if (shown <= UNSEEN) return;
    if (zoom() < LEAST_ZOOM) {
      giveBack();
      return;
    }

    try {
      const drawn = drawing.draw(
        gl,
        {
          matrix: args.defaultProjectionData.mainMatrix,
          latitude: map.getCenter().lat,
          zoom: zoom(),
          ratio: map.getPixelRatio(),
          moving: map.isMoving(),
          onPlane: !map.getTerrain() && isMercator(map),
          coverage: getMaskCoverage(),
          casters: getMaskCasterBounds(),
          weight: shown,
          theme: sceneThemeWeight(getThemeWeight()),
          maskOnly,
        },
        content,
      );
      if (!drawn) {
        giveBack();
        return;
      }
    } catch (failure) {
      failOnGpu(gl, failure);
      return;
    }
    setReady(true);
    report(maskOnly ? 'prepared' : 'ready');
    if (maskOnly) map.triggerRepaint();
  }

  function failOnGpu(gl: WebGL2RenderingContext, failure: unknown): void {
    failed = true;
    setReady(false);
    release(gl);
    report('native');
    onWarning(failure);
  }

  function release(gl: WebGL2RenderingContext): void {
    jobs?.destroy();
    jobs = null;
    preparing = null;
    generation++;
    display?.destroy();
    cache.destroy();
    drawing.release(gl);
  }

  return {
    id: 'building-shadow-materials',
    type: 'custom',
    renderingMode: '2d',
    supportsAsyncPreparation: true,
    invalidatePreparation,
    render,

    isPrepared: () => !disposed && accepted && getCoverageValid() && (failed || map !== null),
    needsPreparation: () => !disposed && !failed && !accepted && !preparing,

    setDetailWeight(next) {
      assignedWeight = unit(next);
      map?.triggerRepaint();
    },

    setEnabled(next) {
      enabled = next;
      if (!enabled) {
        invalidatePreparation();
        jobs?.discardQueued();
        giveBack();
      }
      map?.triggerRepaint();
    },

    setGeometry(collection, options = {}) {
      if (disposed) return;
      const {type, features} = collection as Partial<ShadowGroup> & {type?: string};
      accepted = type === 'FeatureCollection' && Array.isArray(features);
      if (failed || !accepted) return;
      const {groups, lod = passengerBuildingShadowLod(zoom())} = options;
      const {isCurrent = getCoverageValid, onAccepted = () => {}} = options;
      const request = `${lod.key}:${options.signature ?? geometriesOf(collection)}`;
      if (request === signature) {
        if (preparing) accepted = false;
        else onAccepted();
        return;
      }
      signature = request;
      const context = {generation: ++generation, isCurrent, onAccepted, casterKeys: options.casterKeys ?? []};
      if (groups && cache.needsWorker(groups, lod)) prepareInWorker(groups, lod, context);
      else prepareOnPage(collection, groups, lod, context);
    },

    getStats: () => ({
      ...shape,
      ...preparationStats(),
      shadowCasterRangeChecks: counts.rangeChecks,
      shadowBufferUploads: drawing.counts.uploads,
      shadowBufferUploadBytes: drawing.counts.uploadBytes,
      shadowMeshCommits: counts.commits,
      shadowMaskRasterizations: drawing.counts.rasterizations,
      shadowMaskGeometryDraws: drawing.counts.geometryDraws,
      shadowComposites: drawing.counts.composites,
      shadowWorldAtlas: drawing.inAtlas,
    }),

    onAdd(added, gl) {
      if (disposed || failed) return;
      try {
        drawing.prepare(gl);
        map = added;
      } catch (failure) {
        failOnGpu(gl, failure);
      }
    },

    onRemove(_removed, gl) {
      if (disposed) return;
      disposed = true;
      if (!gl.isContextLost()) setReady(false);
      release(gl);
      map = null;
      content.pending = null;
    },
  };
}
