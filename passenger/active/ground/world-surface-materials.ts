import type {Feature} from 'geojson';
import type {CustomRenderMethodInput, GeoJSONSource} from 'maplibre-gl';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {CLEAR_DEPTH_VIEW, cityDepthView} from '../buildings/city-depth.ts';
import {
  buildingMaterialEyePosition,
  buildingMaterialHeightUnits,
  buildingMaterialViewMatrix,
  restoreBuildingMaterialGlState,
  saveBuildingMaterialGlState,
} from '../layer/custom-layer-frame.ts';
import {glParameter} from '../layer/followed-state.ts';
import type {GroundCoverage} from '../layer/ground-query-coverage.ts';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import {isStreamedSourceTile, sourceTileDisjointFromCoverage} from '../map-data/source-tile-coherence.ts';
import {unit} from '../smooth-unit.ts';
import type {QualityTier, RendererMap, SceneLayer, SceneLayerOptions} from '../types.ts';
import {boundsHold, boundsMeet} from './metre-bounds.ts';
import {SurfaceDrawing, type SurfaceUpload} from './surface-drawing.ts';
import {WORLD_SURFACE_LAYERS} from './surface-features.ts';
import {SurfaceReader, surfaceView} from './surface-reader.ts';
import {inPaintingOrder, persistentCanopyRecords, type SurfaceRecord} from './surface-records.ts';
import type {SourceEvent} from './world-source-cache.ts';
import {
  worldSurfaceGeometryCache,
  worldSurfaceViewKey,
  worldSurfaceViewProfile,
  worldSurfaceViewRadius,
} from './world-surface-cache.ts';
import {type WorldSurfaceBatch, worldSurfaceGeometrySteps} from './world-surface-geometry.ts';

const ID = 'world-surface-materials';
const STREETS = ['roads', 'roads-detail', 'roads-tunnel', 'paths'];

const SEEN = 0.0005; // weight below which nothing is drawn
const STALE_MS = 600; // changed ground may still be shown so long
const IDLE_MS = 200;
const SLICE_MS = 8;
const NEXT_SLICE_MS = 32; // a moving camera must not leave the ground before it is finished
const SAME_GROUND = 16; // m that a camera near the horizon moves over one batch
const LONGEST_BUILD = 60_000; // ms, as reported

export type WorldSurfaceOptions = Partial<
  Pick<
    SceneLayerOptions,
    | 'quality'
    | 'isVisible'
    | 'isInteracting'
    | 'getDetailWeight'
    | 'getThemeWeight'
    | 'onStats'
    | 'resourceBudget'
    | 'nativeStreets'
    | 'roadRelief'
    | 'deferPreparation'
  >
> & {
  operationalDriver?: boolean;
  /** The renderer's own regional city goes on around the coat. */
  regionalCoverage?: unknown;
  onWarning?: (failure: unknown) => void;
  /** Milliseconds of a clock that never goes back. */
  now?: () => number;
};

export interface WorldSurfaceLayer extends SceneLayer {
  isPrepared(): boolean;
  /** How much of the ground is the coat's, for whatever lies above it. */
  atmosphereWeight(): number;
  hasAtmosphere(): boolean;
  setQuality(quality: QualityTier): void;
  /** Tree cover of the caller's own. */
  setPersistentFeatures(features?: readonly Feature[]): void;
  schedule(): void;
  refresh(): void;
}

/** The ground that was last built, and for what. */
interface AcceptedGround {
  readonly coverage: GroundCoverage;
  readonly count: number;
  readonly keys: readonly string[];
  /** What was chosen, once with and once without the exact view. */
  readonly signature: string;
  readonly selectionSignature: string;
  readonly revision: number;
  readonly sourceKey: string;
  readonly quality: QualityTier;
  readonly lod: number | 'close';
  readonly origin: readonly [x: number, y: number];
  /** The mapped grounds in it; undefined where it has none. */
  readonly environment: unknown;
  readonly hasCanopy: boolean;
}

/**
 * The ground of the close city, drawn as one batch from what the map has loaded: streets in their real width with kerbs,
 * parks, squares and water. It lies over the renderer's flat surfaces. Wherever it has nothing to show they are seen.
 */
export function worldSurfaceMaterialLayer(options: WorldSurfaceOptions = {}): WorldSurfaceLayer {
  const {
    operationalDriver = false,
    isVisible = () => true,
    isInteracting = () => false,
    getDetailWeight,
    getThemeWeight = () => 0,
    onStats = () => {},
    onWarning = failure => console.warn('City surface materials unavailable; retaining native surfaces.', failure),
    now = () => performance.now(),
    resourceBudget,
    nativeStreets = false,
    roadRelief = !operationalDriver,
    deferPreparation = false,
  } = options;
  const regional = Boolean(options.regionalCoverage ?? nativeStreets);
  const layers = WORLD_SURFACE_LAYERS.filter(
    id => id !== 'canopy-cover-flat' && !(nativeStreets && STREETS.includes(id)),
  );

  let quality: QualityTier = options.quality ?? 'ultra';
  let map: RendererMap | null = null;
  let drawing: SurfaceDrawing | null = null;
  let state: 'new' | 'failed' | 'removed' = 'new';
  const reader = new SurfaceReader(layers, roadRelief, resourceBudget);
  const geometry = worldSurfaceGeometryCache(undefined, {resourceBudget});
  const display = resourceBudget?.protectedOwner('world-surface-display');

  let canopy: readonly SurfaceRecord[] = [];

  /** Rises with every change of the sources. */
  let revision = 0;
  let sources: ReadonlySet<string> = new Set();
  let viewKey = '';
  let accepted: AcceptedGround | null = null;
  let dirty = false;
  let staleSince: number | null = null;
  let staleTimer: ReturnType<typeof setTimeout> | undefined;
  /** The last preparation threw; the next one tries again. */
  let troubled = false;
  let warned = false;

  let pending: SurfaceUpload | null = null;
  let resident: GroundCoverage | null = null;
  let stats: Record<string, unknown> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Calls off what waits for a quiet moment of the page. */
  let callOff: (() => void) | null = null;
  let order = {text: '', depthRange: null as ArrayLike<number> | null};

  const matrix = new Float32Array(16);
  const clip = new Float64Array(16);
  const eye = new Float32Array(3);
  const view = new Float64Array(16);
  const camera = new Float64Array(16);
  const depthView = new Float32Array(4);

  const isNear = () => map !== null && map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM;
  const isActive = () => state === 'new' && isNear() && quality !== 'low' && isVisible();
  const detailWeight = () => (getDetailWeight ? unit(getDetailWeight()) : Number(isNear()));

  // ── Whether the ground may be shown ────────────────────────────────────────────────────────────────────────────

  const isCurrent = () => accepted !== null && (staleSince === null || now() - staleSince <= STALE_MS);

  /** The accepted ground reaches to every edge of the view. */
  function validCoverage(): boolean {
    if (!accepted || !map) return false;
    const [x, y] = originOf(map);
    return (
      boundsHold(accepted.coverage, {west: x, east: x, north: y, south: y}) &&
      boundsHold(accepted.coverage, reader.coverage(map))
    );
  }

  function renderable(): boolean {
    if (state !== 'new' || !map || !drawing || !isCurrent() || quality === 'low') return false;
    if (!isVisible() || detailWeight() <= SEEN) return false;
    const isRetained = pending !== null && isInteracting();
    if (!regional) return !isRetained && validCoverage();
    const ground = isRetained ? resident : accepted?.coverage;
    if (!ground) return false;
    const {lng, lat} = map.getCenter();
    const {west, east, south, north} = ground.geographic;
    if (lng > west && lng < east && lat > south && lat < north) return true;
    const seen = reader.coverage(map);
    return ground.west < seen.east && ground.east > seen.west && ground.north < seen.south && ground.south > seen.north;
  }

  function markChanged(isStale: boolean): void {
    dirty = true;
    if (!isStale || staleSince !== null) return;
    staleSince = now();
    staleTimer = setTimeout(() => map?.triggerRepaint(), STALE_MS + 1);
  }

  function reconcile(): void {
    dirty = false;
    staleSince = null;
    clearTimeout(staleTimer);
  }

  // ── When it is looked at ───────────────────────────────────────────────────────────────────────────────────────

  function schedule(): void {
    if (!map || !isActive() || timer !== undefined || callOff || isInteracting()) return;
    timer = setTimeout(() => {
      timer = undefined;
      if (!isActive() || isInteracting()) return;
      if (deferPreparation && typeof requestIdleCallback === 'function') whenQuiet(refresh);
      else refresh();
    }, worldSurfaceViewProfile(map.getZoom()).cadence);
  }

  function whenQuiet(work: () => void, timeout = IDLE_MS): void {
    const run = () => {
      callOff = null;
      work();
    };
    if (typeof requestIdleCallback === 'function') {
      const request = requestIdleCallback(run, {timeout});
      callOff = () => cancelIdleCallback(request);
    } else {
      const next = setTimeout(run);
      callOff = () => clearTimeout(next);
    }
  }

  const queue = () => schedule();
  const resized = () => {
    viewKey = '';
    schedule();
  };

  function content(event: SourceEvent): void {
    const {sourceId = '', sourceDataType: type, sourceDataChanged} = event;
    if (!map || !sources.has(sourceId)) return;
    if (type && type !== 'content' && type !== 'metadata' && !sourceDataChanged) return;
    reader.forget(event);
    revision++;
    const isElsewhere = accepted !== null && sourceTileDisjointFromCoverage(event, [accepted.coverage.geographic]);
    if (!isElsewhere) markChanged(!(regional && onlyAdds(map, event)));
    schedule();
    map.triggerRepaint();
  }

  /** Nothing that is shown has changed; there is only more to show. */
  function onlyAdds(from: RendererMap, event: SourceEvent): boolean {
    if (isStreamedSourceTile(event)) {
      const {state: tileState} = (event.tile ?? {}) as {state?: string};
      return event.sourceDataType === 'content' || (!event.sourceDataType && tileState === 'loaded');
    }
    if (event.sourceId !== ENVIRONMENT) return false;
    return !accepted || accepted.environment === undefined || accepted.environment === environmentData(from);
  }

  // ── Preparation ────────────────────────────────────────────────────────────────────────────────────────────────

  function report(changes: Record<string, unknown>, isFull = false): void {
    const record = {...stats, ...changes};
    if (isFull) stats = record;
    onStats(record);
  }

  function refresh(): void {
    if (isInteracting()) return;
    if (!map || !isActive()) {
      report({state: 'native-overview', drawCalls: 0});
      return;
    }
    stopWaiting();
    attempt(map, prepare);
  }

  function attempt(on: RendererMap, work: (map: RendererMap) => void): void {
    try {
      work(on);
    } catch (failure) {
      giveUp(failure);
    }
  }

  function stopWaiting(): void {
    clearTimeout(timer);
    timer = undefined;
    callOff?.();
    callOff = null;
  }

  /** The ground that stands stays for as long as it may be shown; the next preparation tries again. */
  function giveUp(failure: unknown): void {
    viewKey = '';
    troubled = true;
    const isShown = renderable();
    report({state: isShown ? 'ready' : 'native', drawCalls: Number(isShown)});
    if (!warned) onWarning(failure);
    warned = true;
  }

  function prepare(from: RendererMap): void {
    const started = performance.now();
    const centre = from.getCenter();
    const zoom = from.getZoom();
    const profile = worldSurfaceViewProfile(zoom);
    const key = worldSurfaceViewKey(centre, zoom, from.getBearing(), from.getPitch(), revision, quality);
    if (!isLoaded(from, 'city') || (!nativeStreets && !isLoaded(from, from.getLayer('roads')?.source))) {
      report({state: 'native-streaming', drawCalls: Number(renderable())});
      return;
    }

    const origin = originOf(from);
    const lod = profile.lod?.zoom ?? 'close';
    const seen = surfaceView(from);
    const hasNewSources = reader.readSources(from, seen, revision);
    // What is built now takes its place; a slow machine must not show the flat ground in between.
    if (hasNewSources && accepted) markChanged(false);
    if (key === viewKey && !hasNewSources && accepted && !dirty && validCoverage()) return;

    const reuse = () => {
      viewKey = key;
      const spent = rounded(performance.now() - started);
      if (stats) report({state: 'ready', drawCalls: 1, meshBuildMs: 0, selectionMs: spent, preparationMs: spent});
    };
    if (seen.nearHorizon && isSameGround(origin, lod) && validCoverage()) {
      reuse();
      return;
    }

    const padding = profile.overview ? 80 : 64;
    const coverage = reader.coverage(from, padding);
    const radius = worldSurfaceViewRadius(centre, coverage.geographic, quality === 'ultra' ? 1400 : 1000);
    const canopyInView = canopy.filter(({bounds}) => boundsMeet(bounds, coverage));
    const records = [...reader.records(from, seen, padding, coverage), ...canopyInView].sort(inPaintingOrder);
    const keys = records.map(record => record.key);
    const {lng, lat} = centre;
    const selectionSignature = [quality, lng.toFixed(2), lat.toFixed(2), lod, Math.ceil(radius / 100)].join('|');
    const {west, east, north, south} = coverage;
    const signature = [selectionSignature, west, east, north, south].join('|');

    if (accepted && sameKeys(keys, accepted.keys) && validCoverage()) {
      if (signature === accepted.signature || selectionSignature === accepted.selectionSignature) {
        accepted = {...accepted, revision, sourceKey: reader.sourceKey};
        troubled = false;
        reconcile();
        reuse();
        return;
      }
    }

    const steps = worldSurfaceGeometrySteps([], [lng, lat], {
      ...{radius, records, clipBounds: coverage, relief: roadRelief},
      ...{cache: geometry, lod: profile.lod},
    });
    const ground: Omit<AcceptedGround, 'count'> = {
      ...{coverage, keys, signature, selectionSignature, revision, quality, lod, origin},
      sourceKey: reader.sourceKey,
      hasCanopy: canopyInView.length > 0,
      environment: regional && records.some(isEnvironment) ? environmentData(from) : undefined,
    };
    const selectionMs = performance.now() - started;
    const detail = profile.overview ? 'overview' : 'close';
    build(from, steps, 0, (batch, meshBuildMs) => {
      viewKey = key;
      commit(from, batch, {...ground, count: batch.vertices.length});
      const {vertices: _, edges: __, ...counts} = batch;
      const {hits: cacheHits, misses: cacheMisses, bytes: cacheBytes} = geometry.stats();
      report(
        {
          ...counts,
          ...{state: 'ready', drawCalls: 1, cacheHits, cacheMisses, cacheBytes, radius, detail},
          meshBuildMs: Math.min(LONGEST_BUILD, rounded(meshBuildMs)),
          selectionMs: rounded(selectionMs),
          preparationMs: rounded(selectionMs + meshBuildMs),
          coverage: {west, east, north, south},
        },
        true,
      );
    });
  }

  /** Meshes as much as fits between two frames, and goes on in the page's next quiet moment. */
  function build(
    on: RendererMap,
    steps: Generator<void, WorldSurfaceBatch>,
    spent: number,
    finish: (batch: WorldSurfaceBatch, meshBuildMs: number) => void,
  ): void {
    const started = performance.now();
    for (;;) {
      const step = steps.next();
      const now = performance.now() - started;
      if (step.done) {
        finish(step.value, spent + now);
        return;
      }
      if (deferPreparation && now > SLICE_MS) {
        whenQuiet(() => {
          // A hand on the map comes first; what is meshed so far stays in the cache for the next refresh.
          if (isActive() && !isInteracting()) attempt(on, () => build(on, steps, spent + now, finish));
        }, NEXT_SLICE_MS);
        return;
      }
    }
  }

  /** A follow camera looks far along the street: a few metres change nothing that it sees. */
  function isSameGround([x, y]: readonly [number, number], lod: number | 'close'): boolean {
    if (!accepted || dirty || accepted.revision !== revision || accepted.sourceKey !== reader.sourceKey) return false;
    if (accepted.quality !== quality || accepted.lod !== lod) return false;
    return Math.hypot(x - accepted.origin[0], y - accepted.origin[1]) <= SAME_GROUND;
  }

  function commit(from: RendererMap, batch: WorldSurfaceBatch, ground: AcceptedGround): void {
    if (!drawing) return;
    pending = drawing.pack(batch, ground.coverage);
    display?.set('pending-upload', pending.data.byteLength);
    accepted = ground;
    troubled = false;
    reconcile();
    dirty = ground.revision !== revision; // tiles came while it was built
    from.triggerRepaint();
  }

  // ── Drawing ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** The renderer's depth range where no volume has been drawn before the ground, which may then use the depth above. */
  function freeDepth(from: RendererMap, gl: WebGL2RenderingContext): ArrayLike<number> | null {
    const ids = from.getLayersOrder?.() ?? [];
    const text = ids.join();
    if (text !== order.text || !text) {
      const isFirst = !ids.slice(0, Math.max(0, ids.indexOf(ID))).some(id => isVolume(from, id));
      // It depends on the number of layers alone.
      order = {text, depthRange: isFirst ? (glParameter(gl, gl.DEPTH_RANGE) as ArrayLike<number>) : null};
    }
    return order.depthRange;
  }

  function render(gl: WebGL2RenderingContext, args: CustomRenderMethodInput): void {
    if (!map || !drawing || !renderable()) return;
    const heightUnits = buildingMaterialHeightUnits(map.getCenter().lat);
    if (!buildingMaterialViewMatrix(args.defaultProjectionData.mainMatrix, matrix, clip, heightUnits)) return;
    if (!buildingMaterialEyePosition(args.projectionMatrix, clip, eye, view, camera)) return;
    const saved = saveBuildingMaterialGlState(gl);
    try {
      if (pending && !isInteracting()) {
        drawing.upload(gl, pending);
        display?.set('gpu-buffer', pending.data.byteLength);
        display?.set('pending-upload', 0);
        resident = accepted?.coverage ?? null;
        pending = null;
      }
      drawing.draw(gl, {
        matrix,
        eye,
        depthView: cityDepthView(camera, eye, depthView) ?? CLEAR_DEPTH_VIEW,
        detail: detailWeight(),
        theme: sceneThemeWeight(getThemeWeight()),
        depthRange: freeDepth(map, gl),
      });
    } finally {
      restoreBuildingMaterialGlState(gl, saved);
    }
  }

  function release(gl: WebGL2RenderingContext): void {
    reconcile();
    display?.destroy();
    drawing?.release(gl);
    drawing = null;
    pending = null;
    accepted = null;
    resident = null;
    geometry.destroy();
    reader.destroy();
  }

  const atmosphereWeight = () => (renderable() && accepted?.count ? detailWeight() : 0);

  return {
    id: ID,
    type: 'custom',
    renderingMode: '3d',
    atmosphereWeight,
    hasAtmosphere: () => atmosphereWeight() > SEEN,
    schedule,
    refresh,
    render,

    isPrepared() {
      if (state === 'removed' || !map || quality === 'low' || !isVisible()) return false;
      return state === 'failed' || troubled || (accepted !== null && !dirty && validCoverage());
    },

    setQuality(next) {
      quality = next;
      viewKey = '';
      if (stats) report(next === 'low' ? {state: 'native', drawCalls: 0} : {state: 'ready', drawCalls: 1});
      schedule();
      map?.triggerRepaint();
    },

    setPersistentFeatures(features = []) {
      canopy = persistentCanopyRecords(features);
      revision++;
      markChanged(!regional || accepted?.hasCanopy === true);
      viewKey = '';
      if (accepted) accepted = {...accepted, keys: [], signature: '', selectionSignature: ''};
      if (map && deferPreparation) schedule();
      else if (map) refresh();
    },

    onAdd(added, gl) {
      if (state !== 'new') return;
      map = added;
      const saved = saveBuildingMaterialGlState(gl);
      try {
        drawing = new SurfaceDrawing(gl, {relief: roadRelief, regional, operationalDriver});
      } catch (failure) {
        state = 'failed';
        release(gl);
        onStats({state: 'native', drawCalls: 0});
        onWarning(failure);
      } finally {
        restoreBuildingMaterialGlState(gl, saved);
      }
      sources = new Set(reader.styleLayers(added).flatMap(id => added.getLayer(id)?.source ?? []));
      for (const event of ['move', 'idle'] as const) added.on(event, queue);
      added.on('resize', resized);
      added.on('sourcedata', content);
      if (deferPreparation) schedule();
      else refresh();
    },

    onRemove(removed, gl) {
      if (state === 'removed') return;
      state = 'removed';
      stopWaiting();
      for (const event of ['move', 'idle'] as const) removed.off(event, queue);
      removed.off('resize', resized);
      removed.off('sourcedata', content);
      release(gl);
      map = null;
    },
  };
}

const ENVIRONMENT = 'mapped-environment';
const isEnvironment = ({feature}: SurfaceRecord) => feature.layer.id === 'environment-surfaces';

/** The very object that the source was given. */
const environmentData = (map: RendererMap): unknown =>
  map.getSource<GeoJSONSource>(ENVIRONMENT)?.serialize?.().data ?? null;

const rounded = (ms: number) => Math.round(ms * 10) / 10;

function originOf(map: RendererMap): [x: number, y: number] {
  const {lng, lat} = map.getCenter();
  return toLocalMetres([lng, lat]);
}

/** A source that the style does not have keeps nobody waiting. */
function isLoaded(map: RendererMap, source: string | undefined): boolean {
  return !source || !map.getSource(source) || map.isSourceLoaded?.(source) !== false;
}

const sameKeys = (keys: readonly string[], others: readonly string[]) =>
  keys.length === others.length && keys.every((key, i) => key === others[i]);

function isVolume(map: RendererMap, id: string): boolean {
  const layer = map.getLayer(id) as {type?: string; implementation?: {renderingMode?: string}} | undefined;
  return layer?.type === 'fill-extrusion' || (layer?.type === 'custom' && layer.implementation?.renderingMode === '3d');
}
