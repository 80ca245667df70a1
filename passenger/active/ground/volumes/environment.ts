// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {Feature, FeatureCollection} from 'geojson';
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {
  BoxGeometry,
  Color,
  CylinderGeometry,
  DynamicDrawUsage,
  IcosahedronGeometry,
  InstancedMesh,
  Matrix4,
  MeshLambertMaterial,
  Quaternion,
  Vector3,
} from 'three';
import {smoothUnit, unit} from '../../../../shared/clamp.ts';
import {PASSENGER_CITY_MESH_DETAIL_ZOOM, passengerCityFurnitureWeight} from '../../appearance/scene-detail.ts';
import {mix, SOFT_LIGHT_PROFILE, sceneThemeWeight} from '../../appearance/scene-theme.ts';
import {GRAPHITE_LIGHT} from '../../style/graphite-materials.ts';
import type {QualityTier, RendererMap, SceneLayerOptions} from '../../types.ts';
import type {EnvironmentLayer} from '../environment-surface.ts';
import {createEnvironmentIndex, environmentBudget, visibleEnvironment} from './environment-geometry.ts';
import {environmentPieces, POOLS, type Pool} from './environment-shapes.ts';
import {degreeBoundsOf} from './nearby.ts';
import {VolumeStage} from './volume-stage.ts';

const REFRESH_MS = 100;
const ARRIVAL_MS = 220;
/**
 * The largest number of objects a tier allows, and so the room each mesh reserves once for all
 * tiers.
 */
const OBJECTS = environmentBudget('ultra').objects;
const UP = new Vector3(0, 1, 0);

/**
 * Both themes need the same names: the dark ones decide which materials exist, and paint looks
 * each up in both.
 */
export const ENVIRONMENT_THEME_COLORS = Object.freeze({
  dark: Object.freeze({canopy: 0x151515, wood: 0x101010, object: 0x242424, inset: 0x0c0c0c}),
  light: Object.freeze({canopy: 0x858f85, wood: 0x9b9b91, object: 0xaaafac, inset: 0x737d7b}),
});
type MaterialName = keyof typeof ENVIRONMENT_THEME_COLORS.dark;

type Shape = 'ball' | 'cylinder' | 'box';
/**
 * Pools may share a shape and a material, while each has its own list of copies.
 */
const LOOKS: Readonly<Record<Pool, readonly [Shape, MaterialName]>> = {
  canopy: ['ball', 'canopy'],
  trunk: ['cylinder', 'wood'],
  row: ['box', 'canopy'],
  bench: ['box', 'object'],
  shaft: ['cylinder', 'object'],
  lamp: ['box', 'object'],
  bollard: ['cylinder', 'object'],
  fountain: ['cylinder', 'object'],
  basin: ['cylinder', 'inset'],
};

type EnvironmentLayerOptions = Partial<
  Pick<SceneLayerOptions, 'quality' | 'isVisible' | 'getDetailWeight' | 'getThemeWeight' | 'onStats'>
> & {
  id?: string;
  /** Milliseconds of a clock that never goes back. */
  now?: () => number;
};

interface StreetObjectsLayer extends EnvironmentLayer {
  setFeatures(collection: FeatureCollection): void;
  setQuality(quality: QualityTier): void;
  schedule(): void;
  refresh(force?: boolean): void;
}

/** Mapped trees, hedges and street furniture as small matte volumes, seen from close by only. */
export function environmentLayer(
  features: FeatureCollection | readonly Feature[],
  options: EnvironmentLayerOptions = {},
): StreetObjectsLayer {
  const {
    isVisible = () => true,
    getDetailWeight = () => 1,
    getThemeWeight = () => 0,
    onStats = () => {},
    id = 'passenger-environment-3d',
    now = () => performance.now(),
  } = options;
  let quality: QualityTier = options.quality ?? 'high';
  let index = createEnvironmentIndex(features);
  let map: RendererMap | null = null;
  let stage: VolumeStage | null = null;
  let objects: StreetObjects | null = null;
  let isRemoved = false;
  let isEnabled = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let viewKey = '';
  // Null until something is first drawn, then the start of the fade. Later refreshes leave it, so
  // objects do not fade in again whenever the view moves.
  let arrival: number | null = null;
  // Null differs from each number, so the first frame sets colours and lights.
  let theme: number | null = null;

  const isWanted = () => environmentBudget(quality).objects > 0 && isVisible();
  // Drops the arguments. Registered directly, refresh would take the map's event for `force` and
  // refill on each call.
  const moved = () => layer.refresh();

  const layer: StreetObjectsLayer = {
    id,
    type: 'custom',
    renderingMode: '3d',

    onAdd(added, gl) {
      if (isRemoved) return;
      map = added;
      stage = new VolumeStage(added, gl);
      objects = new StreetObjects();
      stage.scene.add(...objects.meshes.values());
      for (const event of ['move', 'resize'] as const) added.on(event, layer.schedule);
      added.on('moveend', moved);
      layer.refresh(true);
    },

    schedule() {
      // No timer while nothing can be seen. The end of the movement still calls refresh, which
      // clears the state if the layer is no longer wanted.
      if (!map || timer !== undefined || !isWanted() || map.getZoom() < PASSENGER_CITY_MESH_DETAIL_ZOOM) return;
      timer = setTimeout(moved, REFRESH_MS);
    },

    refresh(force = false) {
      clearTimeout(timer);
      timer = undefined;
      if (!map || !stage || !objects) return;
      // Nothing is emptied here: render stops at isEnabled, and the dropped key makes a return
      // fill the meshes anew.
      if (!isWanted()) {
        isEnabled = false;
        viewKey = '';
        map.triggerRepaint();
        onStats({count: 0, drawCalls: 0, quality});
        return;
      }
      if (map.getZoom() < PASSENGER_CITY_MESH_DETAIL_ZOOM) return; // what is there has faded out
      const {lng, lat} = map.getCenter();
      const bounds = degreeBoundsOf(map);
      const places = [lng, lat, bounds.west, bounds.south, bounds.east, bounds.north];
      // Four decimals are about 11 m of latitude. A smaller move usually keeps the key, and the
      // work below is saved.
      const key = [quality, ...places.map(degrees => degrees.toFixed(4))].join(':');
      // New features or another tier need a refill at the same place, hence the force.
      if (key === viewKey && !force) return;
      viewKey = key;
      isEnabled = true;

      const items = visibleEnvironment(index, {center: [lng, lat], bounds, quality});
      // First the origin, then the pieces: the places below are metres from it, so the order must
      // stay.
      stage.moveTo({lng, lat});
      const {metresTo} = stage;
      const drawCalls = objects.fill(
        items.flatMap(item => environmentPieces(item, metresTo(item.start), metresTo(item.end))),
      );
      if (drawCalls > 0) arrival ??= now();
      // One guessed dimension is enough for an object to count as estimated.
      const isEstimated = ({heightEstimated, crownEstimated}: (typeof items)[number]) =>
        heightEstimated || crownEstimated;
      onStats({
        ...{count: items.length, drawCalls, quality, sourceCount: index.items.length},
        estimatedDimensions: items.filter(isEstimated).length,
      });
      map.triggerRepaint();
    },

    setFeatures(collection) {
      if (isRemoved) return;
      index = createEnvironmentIndex(collection);
      viewKey = '';
      layer.refresh(true);
    },

    setQuality(next) {
      if (isRemoved || next === quality) return;
      quality = next;
      viewKey = '';
      layer.refresh(true);
    },

    render(gl, args: CustomRenderMethodInput) {
      if (!map || !stage || !objects || !isEnabled || !isVisible()) return;
      // The caller's weight and the one for the zoom are multiplied, so either can hide
      // everything.
      const weight = unit(getDetailWeight()) * passengerCityFurnitureWeight(map.getZoom());
      if (!weight) return;
      const t = sceneThemeWeight(getThemeWeight());
      // Materials and lights are touched only when the theme's weight has changed, not in each
      // frame.
      if (t !== theme) {
        theme = t;
        objects.paint(t);
        stage.ambient.intensity = mix(GRAPHITE_LIGHT.ambient, SOFT_LIGHT_PROFILE.ambient, t);
        stage.key.intensity = mix(GRAPHITE_LIGHT.key, SOFT_LIGHT_PROFILE.key, t);
      }
      // The share of the fade that has passed: 110 ms after the start it is 0.5.
      const arrived = arrival === null ? 0 : unit((now() - arrival) / ARRIVAL_MS);
      // Asked for before the return below. The first frame can have an opacity of 0, and without
      // another repaint the fade would stop there.
      if (arrived < 1 && arrival !== null) map.triggerRepaint();
      const opacity = weight * smoothUnit(arrived);
      if (!opacity) return;
      objects.fade(opacity);
      stage.draw(gl, args);
    },

    onRemove() {
      // Makes a second removal harmless; the same flag turns later calls of setFeatures and
      // setQuality into nothing.
      if (isRemoved) return;
      isRemoved = true;
      clearTimeout(timer);
      // The handlers must be the ones onAdd registered, so this comes before the map is let go.
      for (const event of ['move', 'resize'] as const) map?.off(event, layer.schedule);
      map?.off('moveend', moved);
      objects?.dispose();
      stage?.dispose();
      objects = null;
      stage = null;
      map = null;
      index = createEnvironmentIndex([]);
    },
  };
  return layer;
}

/** All pieces of one pool are copies of one shape. */
class StreetObjects {
  readonly meshes: ReadonlyMap<Pool, InstancedMesh>;
  /**
   * Unit sizes, which each piece stretches by its own: radius 1 for ball and cylinder, height 1
   * for the cylinder, edges of 1 for the box.
   */
  readonly #shapes = {
    ball: new IcosahedronGeometry(1, 1),
    cylinder: new CylinderGeometry(1, 1, 1, 6, 1),
    box: new BoxGeometry(1, 1, 1),
  };
  /**
   * One material per colour name, shared between pools, so fading and painting touch four
   * materials instead of nine meshes. They start invisible until render sets an opacity.
   */
  readonly #materials = Object.fromEntries(
    Object.keys(ENVIRONMENT_THEME_COLORS.dark).map(name => [
      name,
      new MeshLambertMaterial({transparent: true, premultipliedAlpha: true, opacity: 0, depthWrite: false}),
    ]),
  ) as Record<MaterialName, MeshLambertMaterial>;

  constructor() {
    this.meshes = new Map(
      POOLS.map(pool => {
        const [shape, material] = LOOKS[pool];
        // A bench is made of four pieces of its pool: seat, back and two legs. Other objects put
        // at most one piece into a pool.
        const capacity = pool === 'bench' ? 4 * OBJECTS : OBJECTS;
        const mesh = new InstancedMesh(this.#shapes[shape], this.#materials[material], capacity);
        mesh.instanceMatrix.setUsage(DynamicDrawUsage);
        // The copies are spread around the view, and the selection has already left out what is
        // far from it.
        mesh.frustumCulled = false;
        mesh.count = 0;
        return [pool, mesh];
      }),
    );
  }

  /** Answers how many pools have something to draw. */
  fill(pieces: ReturnType<typeof environmentPieces>): number {
    // Refills from the start. Old matrices beyond the new count stay in the buffer but are not
    // drawn.
    for (const mesh of this.meshes.values()) mesh.count = 0;
    const [matrix, turned, centre, scale] = [new Matrix4(), new Quaternion(), new Vector3(), new Vector3()];
    for (const piece of pieces) {
      const mesh = this.meshes.get(piece.pool);
      // The count of instanceMatrix is the room reserved, while mesh.count is how much of it is in
      // use. Pieces beyond the room are left out.
      if (!mesh || mesh.count >= mesh.instanceMatrix.count) continue;
      turned.setFromAxisAngle(UP, piece.turn);
      // Applied as scale, turn, then move, so a piece is stretched along its own axes before it is
      // turned. The helper objects are reused for all pieces.
      matrix.compose(centre.set(...piece.centre), turned, scale.set(...piece.size));
      mesh.setMatrixAt(mesh.count++, matrix);
    }
    const filled = [...this.meshes.values()].filter(({count}) => count > 0);
    // Tells three to upload the matrices again; empty meshes draw nothing and need no upload.
    for (const {instanceMatrix} of filled) instanceMatrix.needsUpdate = true;
    return filled.length;
  }

  paint(theme: number): void {
    const {dark, light} = ENVIRONMENT_THEME_COLORS;
    for (const [name, material] of Object.entries(this.#materials) as [MaterialName, MeshLambertMaterial][]) {
      // Starts from the dark colour each time, so repeated calls do not add up: 0 gives dark and 1
      // gives light.
      material.color.set(dark[name]).lerp(new Color(light[name]), theme);
    }
  }

  fade(opacity: number): void {
    for (const material of Object.values(this.#materials)) {
      material.opacity = opacity;
      // While half transparent, pieces must not hide what is drawn behind them later. Once opaque
      // they write depth; the small margin allows for rounding in the weights.
      material.depthWrite = opacity >= 1 - 1e-6;
    }
  }

  dispose(): void {
    // Disposing of a mesh frees its own copies but not the shape and material it shares with
    // others, so those follow once each.
    for (const mesh of this.meshes.values()) mesh.dispose();
    for (const thing of [...Object.values(this.#shapes), ...Object.values(this.#materials)]) thing.dispose();
  }
}
