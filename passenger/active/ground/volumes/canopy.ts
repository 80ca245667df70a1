// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {FeatureCollection} from 'geojson';
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {BufferAttribute, BufferGeometry, DoubleSide, Mesh, MeshLambertMaterial} from 'three';
import type {QualityTier, RendererMap, SceneLayer, SceneLayerOptions} from '../../types.ts';
import {
  CANOPY_SYMBOL_HEIGHT,
  canopyBudget,
  canopyMeshGeometry,
  createCanopyIndex,
  visibleCanopyParts,
} from './canopy-geometry.ts';
import {degreeBoundsOf} from './nearby.ts';
import {VolumeStage} from './volume-stage.ts';

/**
 * While the camera moves, at least this long passes between a scheduled refresh and the event that
 * asked for it.
 */
const REFRESH_MS = 100;
const COLOR = 0x151515;

type CanopyOptions = Partial<Pick<SceneLayerOptions, 'quality' | 'isVisible' | 'onStats'>> & {id?: string};

interface CanopyLayer extends SceneLayer {
  quality: QualityTier;
  setFeatures(collection: FeatureCollection): void;
  setQuality(quality: QualityTier): void;
  schedule(): void;
  refresh(): void;
}

/** The city's tree cover, raised around the view. The mesh is made anew only for other stands, not for another camera. */
export function canopyLayer(
  features: Parameters<typeof createCanopyIndex>[0],
  {quality = 'high', isVisible = () => true, onStats = () => {}, id = 'passenger-canopy-3d'}: CanopyOptions = {},
): CanopyLayer {
  // The index outlives camera changes; setFeatures replaces it and onRemove empties it.
  let index = createCanopyIndex(features);
  let map: RendererMap | null = null;
  let stage: VolumeStage | null = null;
  let isRemoved = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let signature = '';
  // Figures of the mesh as last built. They are kept because stats go out on each refresh in view,
  // while the mesh often stays as it is.
  let built = {canopyParts: 0, canopyTriangles: 0, omitted: 0};
  const material = new MeshLambertMaterial({color: COLOR, side: DoubleSide});
  const mesh = new Mesh(new BufferGeometry(), material);
  // Drawn without the frustum test of three, since the stands were already chosen by the map's
  // bounds.
  mesh.frustumCulled = false;
  mesh.visible = false;

  const layer: CanopyLayer = {
    id,
    type: 'custom',
    renderingMode: '3d',
    quality,

    onAdd(added, gl) {
      // Removal disposes of the material, so a removed layer stays out for good.
      if (isRemoved) return;
      map = added;
      stage = new VolumeStage(added, gl);
      stage.scene.add(mesh);
      // Camera events are gathered by the timer, while the end of a movement refreshes at once.
      for (const event of ['move', 'resize'] as const) added.on(event, layer.schedule);
      added.on('moveend', layer.refresh);
      layer.refresh();
    },

    schedule() {
      // A waiting timer is left to run, so a long movement still refreshes on its way instead of
      // only at its end.
      if (!map || timer !== undefined) return;
      timer = setTimeout(layer.refresh, REFRESH_MS);
    },

    refresh() {
      // A direct call takes the place of the waiting one, which would only repeat the work.
      clearTimeout(timer);
      timer = undefined;
      if (!map || !stage) return;
      const budget = canopyBudget(layer.quality);
      // A hidden mesh keeps its geometry, which serves again if the same stands come back into
      // view.
      mesh.visible = budget.parts > 0 && map.getZoom() >= budget.minZoom && isVisible();
      if (mesh.visible) select(map, stage);
      else onStats({canopyParts: 0, canopyTriangles: 0, canopyDrawCalls: 0, quality: layer.quality});
      map.triggerRepaint();
    },

    setFeatures(collection) {
      if (isRemoved) return;
      index = createCanopyIndex(collection);
      // The signature holds ids only. New features may carry old ids with other outlines, so it is
      // dropped along with the index.
      signature = '';
      layer.refresh();
    },

    setQuality(next) {
      if (isRemoved || next === layer.quality) return;
      layer.quality = next;
      layer.refresh();
    },

    render(gl, args: CustomRenderMethodInput) {
      // The visibility is asked for again in each frame, as it can change between two refreshes.
      if (stage && mesh.visible && built.canopyTriangles && isVisible()) stage.draw(gl, args);
    },

    onRemove() {
      if (isRemoved) return;
      isRemoved = true;
      clearTimeout(timer);
      // These must be the same function objects that onAdd registered, and the map is let go only
      // after this.
      for (const event of ['move', 'resize'] as const) map?.off(event, layer.schedule);
      map?.off('moveend', layer.refresh);
      mesh.geometry.dispose();
      material.dispose();
      stage?.dispose();
      stage = null;
      map = null;
      index = [];
    },
  };
  return layer;

  // Picks the stands around the centre, rebuilds the mesh if they changed, and reports.
  function select(from: RendererMap, on: VolumeStage): void {
    const centre = from.getCenter();
    const tier = layer.quality;
    const selection = visibleCanopyParts(index, {
      center: [centre.lng, centre.lat],
      bounds: degreeBoundsOf(from),
      quality: tier,
    });
    // The tier belongs in the signature because it also sets the limit of triangles for the mesh.
    const next = `${tier}:${selection.parts.map(part => part.id).join('|')}`;
    if (next !== signature) {
      signature = next;
      // The origin moves together with a new mesh and not otherwise: the positions are metres from
      // it, and moving it alone would shift the standing trees.
      on.moveTo(centre);
      const made = canopyMeshGeometry(selection.parts, on.metresTo, {maxTriangles: canopyBudget(tier).triangles});
      // The buffers on the graphics card are not freed by garbage collection, so the old geometry
      // is disposed of before it is replaced.
      mesh.geometry.dispose();
      mesh.geometry = new BufferGeometry()
        .setAttribute('position', new BufferAttribute(made.positions, 3))
        .setAttribute('normal', new BufferAttribute(made.normals, 3));
      built = {canopyParts: made.parts, canopyTriangles: made.triangles, omitted: made.omitted};
    }
    // The stands left out have two sources: the selection, which is fresh on each call, and the
    // mesh, whose figure dates from its last build.
    const {canopyParts, canopyTriangles, omitted} = built;
    onStats({
      canopyParts,
      canopyTriangles,
      canopyDrawCalls: canopyTriangles ? 1 : 0,
      canopySymbolHeight: CANOPY_SYMBOL_HEIGHT,
      canopyHeightEstimated: true,
      canopyOmitted: selection.omitted + omitted,
      quality: tier,
    });
  }
}
