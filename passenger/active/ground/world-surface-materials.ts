/*
 * Makes the custom map layer that shows the close ground and ties its parts to the life of the
 * map. `onAdd` creates the drawing and the preparation and subscribes to the map's events, which
 * are passed on to the preparation. `render` runs for every frame: it asks whether the standing
 * ground may be seen, uploads what waits and draws. `onRemove` undoes all of it. The parts are
 * null before `onAdd` and after a release, so calls from the caller at such times do nothing or
 * are only remembered.
 */
import type {Feature} from 'geojson';
import {unit} from '../../../shared/clamp.ts';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {CityFrame} from '../layer/city-frame.ts';
import {restoreBuildingMaterialGlState, saveBuildingMaterialGlState} from '../layer/custom-layer-frame.ts';
import type {QualityTier, RendererMap, SceneLayer, SceneLayerOptions} from '../types.ts';
import {FreeDepth} from './free-depth.ts';
import {GroundPreparation} from './ground-preparation.ts';
import {StandingGround} from './standing-ground.ts';
import {SurfaceDrawing} from './surface-drawing.ts';
import {WORLD_SURFACE_LAYERS} from './surface-features.ts';
import {SurfaceReader} from './surface-reader.ts';
import type {SourceEvent} from './world-source-cache.ts';

const ID = 'world-surface-materials';
/**
 * Left out of what is read when `nativeStreets` is set.
 */
const STREETS = ['roads', 'roads-detail', 'roads-tunnel', 'paths'];
const SEEN = 0.0005; // weight below which nothing is drawn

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
  /**
   * Switches the relief off unless `roadRelief` says otherwise.
   */
  operationalDriver?: boolean;
  /** The renderer's own regional city goes on around the coat. */
  regionalCoverage?: unknown;
  onWarning?: (failure: unknown) => void;
  /** Milliseconds of a clock that never goes back. */
  now?: () => number;
};

interface WorldSurfaceLayer extends SceneLayer {
  /**
   * Tells whether a caller can stop waiting, which is also true after a failure. It is false while
   * the layer is hidden, at low quality or removed.
   */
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

/**
 * The ground of the close city, drawn as one batch from what the map has loaded: streets in their real width with kerbs,
 * parks, squares and water. It lies over the renderer's flat surfaces. Wherever it has nothing to show they are seen.
 *
 * `GroundPreparation` looks at the city and builds: `SurfaceReader` reads what is loaded, `planGround` chooses what the
 * view needs of it, `worldSurfaceGeometrySteps` makes the triangles. `StandingGround` is what came of it and knows for how
 * long it may be shown, and `SurfaceDrawing` draws it.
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
    roadRelief: relief = !operationalDriver,
    deferPreparation: isDeferred = false,
  } = options;
  // An empty object counts as coverage. `nativeStreets` decides only where `regionalCoverage` is
  // null or left out; an explicit false wins over it.
  const regional = Boolean(options.regionalCoverage ?? nativeStreets);
  // Tree cover is not read from the map here; it comes through `setPersistentFeatures`.
  const layers = WORLD_SURFACE_LAYERS.filter(
    id => id !== 'canopy-cover-flat' && !(nativeStreets && STREETS.includes(id)),
  );

  let quality: QualityTier = options.quality ?? 'ultra';
  let canopy: readonly Feature[] = [];
  let map: RendererMap | null = null;
  // There is no way back to 'new': a layer that has failed or been removed cannot be added again.
  let state: 'new' | 'failed' | 'removed' = 'new';
  let preparation: GroundPreparation | null = null;
  let drawing: SurfaceDrawing | null = null;
  const reader = new SurfaceReader(layers, relief, resourceBudget);
  const ground = new StandingGround({
    reader,
    memory: resourceBudget?.protectedOwner('world-surface-display'),
    now,
    // A still map draws no frame by itself, so ground whose time is up would stay on the screen
    // without this.
    onExpired: () => map?.triggerRepaint(),
  });
  const frame = new CityFrame();
  const freeDepth = new FreeDepth(ID);

  const isNear = () => map !== null && map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM;
  // Whether building is worthwhile, as opposed to `isShown`, which also asks whether there is
  // ground fit to be drawn.
  const isActive = () => state === 'new' && isNear() && quality !== 'low' && isVisible();
  // Without a weight from the caller the coat is either fully there or not at all, depending on
  // the zoom.
  const detailWeight = () => (getDetailWeight ? unit(getDetailWeight()) : Number(isNear()));

  function isShown(): boolean {
    if (state !== 'new' || !map || !drawing || !ground.isCurrent || quality === 'low') return false;
    if (!isVisible() || detailWeight() <= SEEN) return false;
    // Beside a regional city it is enough that part of the ground is in view, because the
    // renderer's city goes on around it.
    if (regional) return ground.isSeen(map, isInteracting());
    // Otherwise the ground has to fill the view, or its edge would show. It is also hidden while
    // new meshes wait for a hand to let go.
    return !(ground.meshes.isWaiting && isInteracting()) && ground.fills(map);
  }

  // Ground without any surface counts for nothing, even where it may be shown.
  const atmosphereWeight = () => (isShown() && !ground.accepted?.isEmpty ? detailWeight() : 0);
  // This and the next two are constants because `off` must be given the same function as `on`.
  const schedule = () => preparation?.schedule();
  const resized = () => preparation?.scheduleAnew();
  const noteSource = (event: SourceEvent) => preparation?.noteSource(event);

  // Stops the preparation before taking away the ground and the reader it works with. Also called
  // when `onAdd` fails halfway, so the drawing or the preparation may still be null.
  function release(gl: WebGL2RenderingContext): void {
    preparation?.stop();
    preparation = null;
    ground.retire();
    reader.destroy();
    drawing?.release(gl);
    drawing = null;
  }

  return {
    id: ID,
    type: 'custom',
    renderingMode: '3d',
    atmosphereWeight,
    hasAtmosphere: () => atmosphereWeight() > SEEN,
    schedule,
    refresh: () => preparation?.refresh(),

    isPrepared() {
      if (state === 'removed' || !map || quality === 'low' || !isVisible()) return false;
      // After a failure no ground will ever come, so waiting for it would not end.
      return state === 'failed' || preparation?.isReady() === true;
    },

    setPersistentFeatures(features = []) {
      // Remembered as well as passed on: a call before `onAdd` reaches the preparation when that
      // is created.
      canopy = features;
      preparation?.setCanopy(features);
    },

    setQuality(next) {
      quality = next;
      preparation?.setQuality(next);
      map?.triggerRepaint();
    },

    render(gl: WebGL2RenderingContext, args) {
      const target = drawing;
      // All the tests come before the GL state is saved, so a frame without ground leaves the
      // context untouched.
      if (!map || !target || !isShown() || !frame.place(args, map.getCenter().lat) || !frame.look(args)) return;
      const saved = saveBuildingMaterialGlState(gl);
      try {
        // New meshes are uploaded only while no hand is on the map; until then a frame draws what
        // was uploaded before.
        if (!isInteracting()) ground.meshes.deliver(upload => target.upload(gl, upload));
        const {matrix, eye, depthView} = frame;
        const theme = sceneThemeWeight(getThemeWeight());
        target.draw(gl, {matrix, eye, depthView, theme, detail: detailWeight(), depthRange: freeDepth.of(map, gl)});
      } finally {
        // The map draws its other layers with the same context, so its state must come back even
        // if drawing throws.
        restoreBuildingMaterialGlState(gl, saved);
      }
    },

    onAdd(added, gl) {
      if (state !== 'new') return;
      // Stays set after a failure below, since `isPrepared` answers false without a map.
      map = added;
      const saved = saveBuildingMaterialGlState(gl);
      try {
        const made = new SurfaceDrawing(gl, {relief, regional, operationalDriver});
        drawing = made;
        preparation = new GroundPreparation(added, {
          ...{ground, reader, quality, canopy, resourceBudget, nativeStreets, regional, relief, isDeferred},
          ...{isActive, isInteracting, isShown, onStats, onWarning},
          // Uses `made` and not `drawing`, which can become null.
          pack: (batch, bounds) => made.pack(batch, bounds),
        });
      } catch (failure) {
        state = 'failed';
        release(gl);
        onStats({state: 'native', drawCalls: 0});
        onWarning(failure);
        // No listener has been added yet, so there is none to take off. The GL state is still
        // restored by the `finally` below.
        return;
      } finally {
        restoreBuildingMaterialGlState(gl, saved);
      }
      for (const event of ['move', 'idle'] as const) added.on(event, schedule);
      added.on('resize', resized);
      added.on('sourcedata', noteSource);
      // When deferred, the work waits for a timer and `onAdd` returns at once; otherwise the first
      // ground is built before it returns.
      if (isDeferred) schedule();
      else preparation.refresh();
    },

    onRemove(removed, gl) {
      if (state === 'removed') return;
      state = 'removed';
      for (const event of ['move', 'idle'] as const) removed.off(event, schedule);
      removed.off('resize', resized);
      removed.off('sourcedata', noteSource);
      release(gl);
      map = null;
    },
  };
}
