import type {CustomRenderMethodInput} from 'maplibre-gl';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM, PASSENGER_CITY_MESH_DETAIL_ZOOM} from '../appearance/scene-detail.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {
  buildingMaterialEyePosition,
  buildingMaterialHeightUnits,
  buildingMaterialViewMatrix,
  restoreBuildingMaterialGlState,
  saveBuildingMaterialGlState,
} from '../layer/custom-layer-frame.ts';
import {worldSurfaceQueryCoverage} from '../layer/ground-query-coverage.ts';
import type {BuildingMaterialOptions} from '../map-scene/city-parts.ts';
import {buildingShadowCasterBounds} from '../shadows/building-shadow-casters.ts';
import {unit} from '../smooth-unit.ts';
import type {QualityTier, RendererMap, SceneLayer} from '../types.ts';
import {type BatchRequest, DrawableBatch} from './building-material-batch.ts';
import {buildingMaterialGeometryCache} from './building-material-cache.ts';
import {BuildingMaterialDrawing} from './building-material-drawing.ts';
import {type BuildingMaterialBatch, buildingMaterialGeometry} from './building-material-geometry.ts';
import {type BuildingMeshOptions, buildingMaterialLOD, type MeshDetailTier} from './building-material-lod.ts';
import {BuildingPreparation} from './building-material-preparation.ts';
import {BuildingSelection, type Selection, type SourceEvent} from './building-material-selection.ts';
import {covers, poseOf, viewKeyOf} from './building-material-view.ts';
import {type GeographicBox, overlap} from './building-parts.ts';
import {CLEAR_DEPTH_VIEW, cityDepthView} from './city-depth.ts';
import {NativeVolumeOpacity} from './native-volume-opacity.ts';

const REFRESH_MS = {near: 140, far: 260};
/** From here on the screen shows roofs whose feet lie far outside it. */
const VOLUME_PITCH = 65;
/** So many parts of a still street are built before the next picture; more would hold up the page for longer than a frame. */
const BUILT_AT_ONCE = 12;
const NOTHING = 0.0005;
const MOVES = ['move', 'resize', 'idle'] as const;

export type BuildingMaterialLayerOptions = Partial<BuildingMaterialOptions> & {
  operationalDriver?: boolean;
  onWarning?: (failure: unknown) => void;
};

export interface BuildingMaterialLayer extends SceneLayer {
  setQuality(quality: QualityTier): void;
  schedule(): void;
  refresh(): void;
  isPrepared(): boolean;
  /** How far the coat itself pales with the distance, 0 to 1. */
  atmosphereWeight(): number;
  hasAtmosphere(): boolean;
}

/**
 * One material for every building of the close city: rounded corners, roofs with their light, all in one mesh over the
 * renderer's own volumes. Whenever it cannot be drawn, these are the city.
 */
export function buildingMaterialLayer(options: BuildingMaterialLayerOptions = {}): BuildingMaterialLayer {
  const {
    isVisible = () => true,
    isInteracting = () => false,
    smoothStreaming = false,
    operationalDriver = false,
    passengerDaylight = false,
    getDetailWeight,
    getThemeWeight = () => 0,
    ownsNativeOpacity = true,
    surfaceDepth = true,
    onStats = () => {},
    onWarning = warn,
    resourceBudget,
    resourceProfile,
  } = options;
  let quality: QualityTier = options.quality ?? 'high';
  let state: 'new' | 'live' | 'failed' | 'removed' = 'new';
  let map: RendererMap | null = null;
  let drawing: BuildingMaterialDrawing | null = null;
  let selection: BuildingSelection | null = null;
  let native: NativeVolumeOpacity | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const cache = buildingMaterialGeometryCache(undefined, {resourceBudget: resourceBudget ?? null});
  const memory = resourceBudget?.protectedOwner('building-display');
  const preparation = new BuildingPreparation({
    cache,
    resourceBudget,
    resourceProfile,
    isWanted,
    onReady: (mesh, asked, statistics) => accept(mesh, asked, {lod: asked.tier, ...statistics}),
    onStale: askAgain,
    onFailure(failure) {
      fail(failure);
      map?.triggerRepaint();
    },
  });

  /** Of the last look at the city; the same view needs no other. */
  let viewKey = '';
  /** What the newest mesh was asked for. */
  let asked: {tier: string; keys: readonly string[]; bounds: BatchRequest['bounds']} | null = null;
  let requested = 0;
  const requests = new WeakMap<BuildingMeshOptions, BatchRequest>();
  /** The newest mesh, and the one on the GPU. During a gesture they may differ. */
  let accepted = new DrawableBatch();
  let resident = accepted;
  let pending: Float32Array | null = null;
  /** A steep view waits for a frame, whose clip volume decides what it shows. */
  let isVolumeDue = false;
  let isDrawing = false;
  let drawnPose = '';
  /** The last look failed; the next one comes with the next timer. */
  let isTroubled = false;
  let hasWarned = false;
  let statistics: Record<string, unknown> = {
    parts: 0,
    triangles: 0,
    roofShoulderTriangles: 0,
    roofContactTriangles: 0,
    roofKeyShadowTriangles: 0,
    drawCalls: 0,
  };

  const matrix = new Float32Array(16);
  const clip = new Float64Array(16);
  const eye = new Float32Array(3);
  const view = new Float64Array(16);
  const camera = new Float64Array(16);
  const depthView = new Float32Array(4);

  const isFine = () => quality === 'high' || quality === 'ultra';
  const isClose = (shown: RendererMap) => isFine() && shown.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM;
  const isSteep = (shown: RendererMap) => shown.getPitch() >= VOLUME_PITCH;
  const rectangle = (shown: RendererMap): GeographicBox => worldSurfaceQueryCoverage(shown).geographic;
  const isUploadHeld = () => pending !== null && isInteracting();

  function detailWeight(shown: RendererMap): number {
    if (getDetailWeight) return unit(getDetailWeight());
    return shown.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM ? 1 : 0;
  }

  function report(changes: Record<string, unknown>): void {
    statistics = {...statistics, ...changes};
    onStats(statistics);
  }

  /** The picture belongs to the coat, or to the renderer's own volumes. */
  function own(isOurs: boolean): void {
    if (ownsNativeOpacity) native?.hold(isOurs);
  }

  // ── Looking at the city ────────────────────────────────────────────────────────────────────────────────────────

  function schedule(): void {
    if (state !== 'live' || timer !== undefined || !map || !isVisible() || isInteracting()) return;
    const delay = map.getZoom() < PASSENGER_CITY_MESH_DETAIL_ZOOM ? REFRESH_MS.far : REFRESH_MS.near;
    timer = setTimeout(() => {
      timer = undefined;
      isTroubled = false;
      refresh();
    }, delay);
  }

  function refresh(): void {
    if (state !== 'live' || !map || !selection || !isVisible() || isInteracting()) return;
    try {
      look(map, selection);
    } catch (failure) {
      // The renderer's volumes take over until a later look succeeds.
      isTroubled = true;
      isVolumeDue = false;
      viewKey = '';
      asked = null;
      selection.isKnown = false;
      own(false);
      if (!hasWarned) onWarning(failure);
      hasWarned = true;
    }
  }

  function look(shown: RendererMap, city: BuildingSelection): void {
    if (!isClose(shown)) {
      leave();
      report({lod: 'native-overview', drawCalls: 0});
      return;
    }
    const steep = isSteep(shown);
    if (steep && drawnPose !== poseOf(shown)) {
      lookInNextFrame(shown);
      return;
    }

    const seen = rectangle(shown);
    const tier = buildingMaterialLOD(shown.getZoom(), shown.getCenter(), shown.getPitch());
    const key = [quality, city.revision, viewKeyOf(shown, seen, tier), steep ? drawnPose : ''].join(':');
    if (key === viewKey) {
      isVolumeDue = false;
      return;
    }
    if (steep && !isDrawing) {
      lookInNextFrame(shown);
      return;
    }

    isVolumeDue = false;
    viewKey = key;
    const found = city.select(seen, steep ? clip : null);
    const isSame = asked !== null && sameTexts(asked.keys, found.keys);
    if (!city.isKnown || !isSame) city.adopt(found.keys);
    reconcile();
    if (asked && isSame && asked.tier === JSON.stringify(tier)) {
      if (accepted.generation === requested) accepted.coverage = seen;
      report(city.statistics);
      return;
    }
    build(shown, found, tier, seen);
  }

  function lookInNextFrame(shown: RendererMap): void {
    isVolumeDue = true;
    shown.triggerRepaint();
  }

  /** The coat goes; everything that was made for it stays for the way back. */
  function leave(): void {
    if (preparation.stopOnPage()) asked = null;
    viewKey = '';
    own(false);
  }

  function noteSource(event: SourceEvent): void {
    if (state !== 'live' || !map || !selection) return;
    const isSettled = !isSteep(map) && accepted.isComplete && accepted.generation === requested;
    if (selection.notice(event, {views: [accepted.coverage, rectangle(map)], isSettled})) schedule();
  }

  /** Shadows have just read the loaded buildings: both should show the same city. */
  function noteAdmission(): void {
    if (!map || !isSteep(map)) return;
    viewKey = '';
    refresh();
  }

  // ── Making the mesh ────────────────────────────────────────────────────────────────────────────────────────────

  function build(shown: RendererMap, {records, keys}: Selection, tier: MeshDetailTier, seen: GeographicBox): void {
    const known = asked?.bounds;
    const bounds = new Map(
      records.map(({key, feature}) => [key, known?.get(key) ?? buildingShadowCasterBounds(feature)]),
    );
    asked = {tier: JSON.stringify(tier), keys, bounds};
    const job: BuildingMeshOptions = {...tier, viewportBounds: seen, generation: ++requested};
    requests.set(job, {generation: requested, keys, bounds});
    const parts = records.map(({feature}) => feature);
    if (tier.tier === 'overview' || shown.isMoving() || parts.length > BUILT_AT_ONCE) {
      preparation.submit(parts, job);
      return;
    }
    preparation.dropQueued();
    preparation.stopOnPage();
    accept(buildingMaterialGeometry(parts, cache, tier), job, {lod: 'street', worker: false});
  }

  /**
   * The mesh of a view would still be shown, whole as it is. Houses that a moving camera has left behind are no reason to
   * drop it, or a ride would never see a new one.
   */
  function isWanted(job: BuildingMeshOptions): boolean {
    const city = selection;
    if (state !== 'live' || !map || !city?.isKnown || !isVisible() || isInteracting() || !isClose(map)) return false;
    const request = requests.get(job);
    if (!request || request.generation < accepted.generation) return false;
    const inVolume = isSteep(map);
    return request.keys.every(key => city.isCurrent(key, request.bounds.get(key), inVolume));
  }

  /** A mesh that came too late is asked for again, unless a newer one is on its way. */
  function askAgain(job?: BuildingMeshOptions): void {
    if (job && job.generation !== requested) return;
    asked = null;
    viewKey = '';
    schedule();
    map?.triggerRepaint();
  }

  function accept(mesh: BuildingMaterialBatch, job: BuildingMeshOptions, details: Record<string, unknown>): void {
    const request = requests.get(job);
    if (state !== 'live' || !map || !request || request.generation < accepted.generation) return;
    accepted = new DrawableBatch(request, mesh);
    pending = mesh.vertices;
    memory?.set('pending-upload', pending.byteLength);
    reconcile();
    accepted.coverage = job.viewportBounds ?? null;
    const {parts, triangles, roofShoulderTriangles, roofContactTriangles, roofKeyShadowTriangles} = mesh;
    statistics = {
      ...{parts, triangles, roofShoulderTriangles, roofContactTriangles, roofKeyShadowTriangles},
      drawCalls: accepted.count > 0 ? 1 : 0,
      ...selection?.statistics,
    };
    report(details);
    if (accepted.count === 0) own(false);
    map.triggerRepaint();
  }

  function reconcile(): void {
    const city = selection;
    if (!map || !city) return;
    const inVolume = isSteep(map);
    for (const batch of new Set([accepted, resident])) {
      batch.reconcile((key, bounds) => city.isCurrent(key, bounds, inVolume));
    }
  }

  // ── Drawing ────────────────────────────────────────────────────────────────────────────────────────────────────

  function isCoherent(shown: RendererMap): boolean {
    if (state !== 'live' || !selection?.isKnown || !isVisible() || !isFine()) return false;
    const {ranges, coverage} = isUploadHeld() ? resident : accepted;
    if (ranges.length === 0 || !coverage) return false;
    return covers(coverage, shown) || overlap(coverage, rectangle(shown));
  }

  /** Answers whether the coat is in the picture. */
  function draw(
    gl: WebGL2RenderingContext,
    target: BuildingMaterialDrawing,
    shown: RendererMap,
    {defaultProjectionData, projectionMatrix}: CustomRenderMethodInput,
  ): boolean {
    const heightUnits = buildingMaterialHeightUnits(shown.getCenter().lat);
    if (!buildingMaterialViewMatrix(defaultProjectionData.mainMatrix, matrix, clip, heightUnits)) return false;
    drawnPose = poseOf(shown);
    if (!isTroubled && selection && (!selection.isKnown || selection.isDue || isVolumeDue) && isClose(shown)) {
      isDrawing = true;
      refresh();
      isDrawing = false;
    }

    const weight = detailWeight(shown);
    if (weight <= NOTHING || !isCoherent(shown)) return false;
    if (!buildingMaterialEyePosition(projectionMatrix, clip, eye, view, camera)) return false;
    const saved = saveBuildingMaterialGlState(gl);
    try {
      const now = performance.now();
      if (pending && !isInteracting()) upload(gl, target, pending, now);
      const frame = {
        matrix,
        eye,
        depthView: (surfaceDepth && cityDepthView(camera, eye, depthView)) || CLEAR_DEPTH_VIEW,
        detailWeight: weight,
        theme: sceneThemeWeight(getThemeWeight()),
      };
      if (target.draw(gl, frame, resident.ranges, now)) shown.triggerRepaint();
      return true;
    } catch (failure) {
      fail(failure, gl);
      return false;
    } finally {
      restoreBuildingMaterialGlState(gl, saved);
    }
  }

  function upload(gl: WebGL2RenderingContext, target: BuildingMaterialDrawing, vertices: Float32Array, now: number) {
    const ages = target.upload(gl, accepted, vertices, now);
    memory?.set('gpu-buffer', vertices.byteLength);
    memory?.set('gpu-admission', ages);
    memory?.set('pending-upload', 0);
    pending = null;
    resident = accepted;
  }

  // ── The end ────────────────────────────────────────────────────────────────────────────────────────────────────

  function fail(failure: unknown, gl?: WebGL2RenderingContext): void {
    if (state === 'removed' || state === 'failed') return;
    own(false);
    state = 'failed';
    if (gl) release(gl);
    onStats({parts: 0, triangles: 0, drawCalls: 0, state: 'unavailable'});
    onWarning(failure);
  }

  function release(gl: WebGL2RenderingContext): void {
    clearTimeout(timer);
    preparation.destroy();
    selection?.release();
    drawing?.release(gl);
    drawing = null;
    accepted = new DrawableBatch();
    resident = accepted;
    pending = null;
    memory?.destroy();
    cache.destroy();
  }

  return {
    id: 'building-materials',
    type: 'custom',
    renderingMode: '3d',
    schedule,
    refresh,

    render(gl: WebGL2RenderingContext, args) {
      if (state === 'live' && map && drawing) own(draw(gl, drawing, map, args));
    },

    onAdd(added, gl) {
      if (state !== 'new') return;
      map = added;
      try {
        drawing = new BuildingMaterialDrawing(gl, {smoothStreaming, operationalDriver, passengerDaylight});
      } catch (failure) {
        fail(failure, gl);
        return;
      }
      state = 'live';
      native = new NativeVolumeOpacity(added);
      selection = new BuildingSelection(added, {resourceBudget, memory, onAdmission: noteAdmission});
      for (const event of MOVES) added.on(event, noteMove);
      added.on('sourcedata', noteSource);
      refresh();
    },

    onRemove(removed, gl) {
      if (state === 'removed') return;
      if (!gl.isContextLost()) own(false);
      state = 'removed';
      for (const event of MOVES) removed.off(event, noteMove);
      removed.off('sourcedata', noteSource);
      release(gl);
      map = null;
    },

    setQuality(next) {
      quality = next;
      viewKey = '';
      if (!isFine()) leave();
      schedule();
    },

    isPrepared() {
      if (state === 'failed') return map !== null && isVisible() && isFine();
      if (state !== 'live' || !map || !selection || !isVisible() || !isFine()) return false;
      if (isTroubled) return true;
      const source = map.getLayer('buildings-3d')?.source;
      if (accepted.count === 0 && source && !map.isSourceLoaded(source)) return false;
      const isNewest = accepted.generation === requested;
      return selection.isKnown && accepted.isComplete && isNewest && covers(accepted.coverage, map);
    },

    atmosphereWeight,
    hasAtmosphere: () => atmosphereWeight() > NOTHING,
  };

  function atmosphereWeight(): number {
    return map && isCoherent(map) ? detailWeight(map) : 0;
  }

  /** Coming to rest is no reason to repeat a look that has just failed. */
  function noteMove({type}: {type: string}): void {
    if (!isTroubled || type !== 'idle') schedule();
  }
}

const sameTexts = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((text, index) => text === b[index]);

function warn(failure: unknown): void {
  console.warn('City building materials unavailable; retaining native buildings.', failure);
}
