/*
 * Decides on each frame whether the coat or the renderer's own volumes make up the close city.
 * `onAdd` builds the drawing first, then the look at the city, and only then listens to the map.
 * `render` hands the frame to `draw`, and its answer goes straight to `own`, so a frame that can't
 * be drawn shows the native volumes. The shared `state` only moves forward: a failed or removed
 * layer never becomes live again.
 */
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {unit} from '../../../shared/clamp.ts';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {CityFrame} from '../layer/city-frame.ts';
import {restoreBuildingMaterialGlState, saveBuildingMaterialGlState} from '../layer/custom-layer-frame.ts';
import type {BuildingMaterialOptions} from '../map-scene/city-parts.ts';
import type {QualityTier, RendererMap, SceneLayer} from '../types.ts';
import {BuildingMaterialDrawing} from './building-material-drawing.ts';
import type {SourceEvent} from './building-material-selection.ts';
import {CLEAR_DEPTH_VIEW} from './city-depth.ts';
import {CityLook} from './city-look.ts';
import {NativeVolumeOpacity} from './native-volume-opacity.ts';

/**
 * Weights up to this count as zero: at 0.0004 nothing is drawn and `hasAtmosphere` answers false.
 */
const NOTHING = 0.0005;
const MOVES = ['move', 'resize', 'idle'] as const;

export type BuildingMaterialLayerOptions = Partial<BuildingMaterialOptions> & {
  operationalDriver?: boolean;
  onWarning?: (failure: unknown) => void;
};

interface BuildingMaterialLayer extends SceneLayer {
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
 *
 * `CityLook` looks at the city and has its meshes made, `BuildingMaterialDrawing` draws them.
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
  // Kept here as well as in the look, because `setQuality` may come before `onAdd`, and
  // `isPrepared` still needs it once a failure has dropped the look.
  let quality: QualityTier = options.quality ?? 'high';
  let state: 'new' | 'live' | 'failed' | 'removed' = 'new';
  let map: RendererMap | null = null;
  let drawing: BuildingMaterialDrawing | null = null;
  let city: CityLook | null = null;
  let native: NativeVolumeOpacity | null = null;
  const frame = new CityFrame();
  const memory = resourceBudget?.protectedOwner('building-display');

  /** The picture belongs to the coat, or to the renderer's own volumes. */
  function own(isOurs: boolean): void {
    // With `ownsNativeOpacity` off, the layer leaves the volumes' opacity alone whatever happens
    // to the coat.
    if (ownsNativeOpacity) native?.hold(isOurs);
  }

  function detailWeight(): number {
    // A supplied weight wins over the zoom. Without one there is no blend: 0 below the preparation
    // zoom, 1 from it on, and 0 while there is no map.
    if (getDetailWeight) return unit(getDetailWeight());
    return map && map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM ? 1 : 0;
  }

  const atmosphereWeight = () => (state === 'live' && city?.isCoherent() ? detailWeight() : 0);
  const noteMove = (event: {type: string}) => city?.noteMove(event);
  const noteSource = (event: SourceEvent) => city?.noteSource(event);

  /** Answers whether the coat is in the picture. */
  function draw(
    gl: WebGL2RenderingContext,
    target: BuildingMaterialDrawing,
    shown: RendererMap,
    look: CityLook,
    args: CustomRenderMethodInput,
  ): boolean {
    if (!frame.place(args, shown.getCenter().lat)) return false;
    const weight = detailWeight();
    // The look is told on every placed frame, also when the weight is nothing, so this has to stay
    // ahead of the early return below.
    look.beforeFrame(weight > NOTHING);
    if (weight <= NOTHING || !look.isCoherent() || !frame.look(args)) return false;
    // Taken after the last early return that needs no restoring; from here on `finally` puts the
    // state back, on success and on failure alike.
    const saved = saveBuildingMaterialGlState(gl);
    try {
      const now = performance.now();
      // No mesh is uploaded while the map is being handled; such frames draw what is already
      // there.
      if (!isInteracting()) {
        look.meshes.deliver((vertices, batch) => {
          const ages = target.upload(gl, batch, vertices, now);
          memory?.set('gpu-admission', ages);
        });
      }
      const {matrix, eye} = frame;
      const depthView = surfaceDepth ? frame.depthView : CLEAR_DEPTH_VIEW;
      const light = {detailWeight: weight, theme: sceneThemeWeight(getThemeWeight())};
      // Read after the delivery, so that the ranges belong to the mesh that may just have been
      // uploaded. Without a resident mesh the list is empty.
      const ranges = look.meshes.resident?.ranges ?? [];
      // The drawing answers true when it needs another frame, and the map would not repaint for
      // that by itself.
      if (target.draw(gl, {matrix, eye, depthView, ...light}, ranges, now)) shown.triggerRepaint();
      return true;
    } catch (failure) {
      fail(failure, gl);
      return false;
    } finally {
      restoreBuildingMaterialGlState(gl, saved);
    }
  }

  function fail(failure: unknown, gl?: WebGL2RenderingContext): void {
    // Only the first failure counts, so `onWarning` is called at most once, and nothing is
    // reported after removal.
    if (state === 'removed' || state === 'failed') return;
    own(false);
    state = 'failed';
    city?.stop();
    // Failures from the look arrive without a context. The drawing and the memory entry then stay
    // until `onRemove` releases them.
    if (gl) release(gl);
    onStats({parts: 0, triangles: 0, drawCalls: 0, state: 'unavailable'});
    onWarning(failure);
  }

  function release(gl: WebGL2RenderingContext): void {
    city?.stop();
    city = null;
    drawing?.release(gl);
    drawing = null;
    memory?.destroy();
  }

  return {
    id: 'building-materials',
    type: 'custom',
    renderingMode: '3d',
    atmosphereWeight,
    hasAtmosphere: () => atmosphereWeight() > NOTHING,
    schedule: () => city?.schedule(),
    refresh: () => city?.refresh(),

    render(gl: WebGL2RenderingContext, args) {
      if (state === 'live' && map && drawing && city) own(draw(gl, drawing, map, city, args));
    },

    onAdd(added, gl) {
      // A layer can be added once; after a removal or a failure this does nothing.
      if (state !== 'new') return;
      map = added;
      try {
        drawing = new BuildingMaterialDrawing(gl, {smoothStreaming, operationalDriver, passengerDaylight});
      } catch (failure) {
        // `map` stays set after this failure, and `isPrepared` relies on that.
        fail(failure, gl);
        return;
      }
      state = 'live';
      // Made before the look, whose `onGone` and `onFailure` both lead to `own`.
      native = new NativeVolumeOpacity(added);
      city = new CityLook(added, {
        ...{quality, clip: frame.clip, memory, resourceBudget, resourceProfile},
        ...{isVisible, isInteracting, onStats, onWarning},
        onGone: () => own(false),
        onFailure: failure => fail(failure),
      });
      for (const event of MOVES) added.on(event, noteMove);
      added.on('sourcedata', noteSource);
      // The first look comes after the listeners are on, so that no event following it is missed.
      city.refresh();
    },

    onRemove(removed, gl) {
      if (state === 'removed') return;
      if (!gl.isContextLost()) own(false);
      // Set before the release, so that a late failure from the look is ignored by `fail`.
      state = 'removed';
      for (const event of MOVES) removed.off(event, noteMove);
      removed.off('sourcedata', noteSource);
      release(gl);
      map = null;
    },

    setQuality(next) {
      quality = next;
      city?.setQuality(next);
    },

    isPrepared() {
      // After a failure no coat will come, so there is nothing left to prepare: a visible layer on
      // the map counts as ready in the two highest tiers named here, and any other tier answers
      // false.
      if (state === 'failed') return map !== null && isVisible() && (quality === 'high' || quality === 'ultra');
      return state === 'live' && city?.isPrepared() === true;
    },
  };
}

function warn(failure: unknown): void {
  console.warn('City building materials unavailable; retaining native buildings.', failure);
}
