import type {CustomRenderMethodInput} from 'maplibre-gl';
import {unit} from '../../../shared/clamp.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {isMercator} from '../layer/renderer-reports.ts';
import type {MapResourceBudget, MapResourceProfile, RendererMap, SceneLayer} from '../types.ts';
import type {ShadowWorker} from './building-shadow-jobs.ts';
import {passengerBuildingShadowLod} from './building-shadow-lod.ts';
import type {GeographicRectangle} from './shadow-atlas.ts';
import type {ShadowGroup} from './shadow-coverage-mesh.ts';
import {ShadowMaskDrawing} from './shadow-mask-drawing.ts';
import {type PreparationStats, type ShadowGeometryOptions, ShadowPreparation} from './shadow-preparation.ts';
import {StandingShadow} from './standing-shadow.ts';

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

type LayerState = 'preparing' | 'prepared' | 'ready' | 'native';

export interface ShadowLayerStats extends PreparationStats {
  state: LayerState;
  polygons: number;
  triangles: number;
  drawCalls: number;
  maskWidth?: number;
  maskHeight?: number;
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

/**
 * The shadows of the buildings, drawn so that two on the same ground are no darker than one. It takes them over from
 * the renderer's own fill once its mask stands, and gives them back whenever it cannot draw them.
 *
 * `ShadowPreparation` makes the meshes, `StandingShadow` knows which one stands, `ShadowMaskDrawing` draws it.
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
  const memory = resourceBudget?.protectedOwner('shadow-display');
  const drawing = new ShadowMaskDrawing((what, bytes) => memory?.set(what, bytes));
  const shadow = new StandingShadow(memory);
  const preparation = new ShadowPreparation({
    ...{shadow, workerFactory, workerTimeoutMs, resourceBudget, resourceProfile, isActive},
    onProgress(state) {
      if (state === 'preparing' && !getRenderCoverageValid()) setReady(false);
      report(state);
    },
    onNews: () => map?.triggerRepaint(),
    onFailure(failure) {
      state = 'failed';
      giveBack();
      onWarning(failure);
    },
  });

  let map: RendererMap | null = null;
  /** One failure is final: the renderer's own shadows stay for the rest of this map's life. */
  let state: 'live' | 'failed' | 'removed' = 'live';
  let enabled = false;
  let ready = false;
  let assignedWeight: number | null = null;
  let reported = '';

  const zoom = () => map?.getZoom() ?? 18;

  function isActive(): boolean {
    return state === 'live' && enabled && isVisible() && zoom() >= LEAST_ZOOM;
  }

  // ── Reports ────────────────────────────────────────────────────────────────────────────────────────────────────

  function setReady(next: boolean): void {
    if (next === ready) return;
    ready = next;
    onReady(next);
  }

  function report(next: LayerState): void {
    const {size} = drawing;
    const stats: ShadowLayerStats = {
      state: next,
      ...shadow.shape,
      drawCalls: next === 'ready' ? drawing.counts.drawCalls : 0,
      ...preparation.stats(),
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

  // ── Drawing ────────────────────────────────────────────────────────────────────────────────────────────────────

  function render(gl: WebGL2RenderingContext, args: CustomRenderMethodInput): void {
    if (!map || !enabled || state !== 'live' || !isVisible() || shadow.isEmpty) return;
    // First, since the answer about the coverage may take a look at the whole city.
    const weight = assignedWeight ?? unit(getDetailWeight());
    if (weight <= UNSEEN) return;
    const maskOnly = getNativeShadowVisible();
    if (!getRenderCoverageValid()) {
      giveBack();
      return;
    }
    shadow.dropInvalid(getCasterValid, getCasterValidityRevision());
    if (zoom() < LEAST_ZOOM) {
      giveBack();
      return;
    }

    try {
      const frame = {
        args,
        latitude: map.getCenter().lat,
        zoom: zoom(),
        ratio: map.getPixelRatio(),
        moving: map.isMoving(),
        onPlane: !map.getTerrain() && isMercator(map),
        coverage: getMaskCoverage(),
        casters: getMaskCasterBounds(),
        theme: sceneThemeWeight(getThemeWeight()),
        weight,
        maskOnly,
      };
      if (!drawing.draw(gl, frame, shadow)) {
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
    state = 'failed';
    setReady(false);
    release(gl);
    report('native');
    onWarning(failure);
  }

  function release(gl: WebGL2RenderingContext): void {
    preparation.stop();
    shadow.retire();
    drawing.release(gl);
  }

  return {
    id: 'building-shadow-materials',
    type: 'custom',
    renderingMode: '2d',
    supportsAsyncPreparation: true,
    invalidatePreparation: () => preparation.invalidate(),
    render,

    isPrepared() {
      const isAlive = state === 'failed' || (state === 'live' && map !== null);
      return isAlive && preparation.isDone && getCoverageValid();
    },
    needsPreparation: () => state === 'live' && preparation.isMissing,

    setDetailWeight(next) {
      assignedWeight = unit(next);
      map?.triggerRepaint();
    },

    setEnabled(next) {
      enabled = next;
      if (!enabled) {
        preparation.invalidate();
        preparation.dropQueued();
        giveBack();
      }
      map?.triggerRepaint();
    },

    setGeometry(collection, options = {}) {
      if (state === 'removed') return;
      const {type, features} = collection as Partial<ShadowGroup> & {type?: string};
      preparation.isDone = type === 'FeatureCollection' && Array.isArray(features);
      if (state === 'failed' || !preparation.isDone) return;
      const {lod = passengerBuildingShadowLod(zoom()), isCurrent = getCoverageValid} = options;
      preparation.request(collection, lod, {...options, isCurrent});
    },

    getStats: () => ({
      ...shadow.shape,
      ...preparation.stats(),
      shadowCasterRangeChecks: shadow.counts.rangeChecks,
      shadowBufferUploads: drawing.counts.uploads,
      shadowBufferUploadBytes: drawing.counts.uploadBytes,
      shadowMeshCommits: shadow.counts.commits,
      shadowMaskRasterizations: drawing.counts.rasterizations,
      shadowMaskGeometryDraws: drawing.counts.geometryDraws,
      shadowComposites: drawing.counts.composites,
      shadowWorldAtlas: drawing.inAtlas,
    }),

    onAdd(added, gl) {
      if (state !== 'live') return;
      try {
        drawing.prepare(gl);
        map = added;
      } catch (failure) {
        failOnGpu(gl, failure);
      }
    },

    onRemove(_removed, gl) {
      if (state === 'removed') return;
      state = 'removed';
      if (!gl.isContextLost()) setReady(false);
      release(gl);
      map = null;
    },
  };
}
