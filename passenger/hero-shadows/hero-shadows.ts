import {
  type DirectionalLight,
  type Material,
  Mesh,
  type Object3D,
  PCFShadowMap,
  PlaneGeometry,
  type Scene,
  ShadowMaterial,
  type WebGLRenderer,
} from 'three';
import {deviceHints} from '../hero-road/pixel-ratio.ts';
import {softenShadows} from './soft-edges.ts';

export interface HeroShadows {
  /** Where the shadow falls; a renderer without shadow maps has none. */
  readonly receiver: Mesh<PlaneGeometry, ShadowMaterial> | null;
  readonly resolution: 512 | 1024 | null;
  /** Chooses what of the car casts a shadow. */
  attach(model: Object3D): void;
  /** For every drawn frame; a car that stands still costs nothing. */
  update(state: ShadowState): void;
  dispose(): void;
}

interface ShadowState {
  /** Metres that the car has travelled along z. */
  focus?: number;
  /** Any number that changes with the car's shape, such as a door's angle. */
  articulation?: number;
  /** From 0 to 1. */
  daylight?: number;
}

const FRAME = {left: -4.5, right: 4.5, top: 5, bottom: -5, near: 0.5, far: 24}; // metres around the car
const CAR_LAYER = 1; // a scene may light its car apart from the street

const WITHOUT: HeroShadows = {receiver: null, resolution: null, attach() {}, update() {}, dispose() {}};

/** The car's shadow on the road, cast by the scene's key light and drawn anew only when the car has moved. */
export function createHeroShadows(
  scene: Scene,
  renderer: WebGLRenderer,
  key: DirectionalLight,
  options: {resolution?: number} = {},
): HeroShadows {
  if (!renderer.shadowMap || !key?.isDirectionalLight) return WITHOUT;

  const resolution = mapSize(options.resolution);
  renderer.shadowMap.enabled = true;
  renderer.shadowMap.type = PCFShadowMap;
  renderer.shadowMap.autoUpdate = false;
  softenShadows();

  const {shadow} = key;
  key.castShadow = true;
  shadow.autoUpdate = false;
  shadow.mapSize.set(resolution, resolution);
  shadow.bias = -0.00012;
  shadow.normalBias = 0.012;
  shadow.radius = resolution === 512 ? 3 : 6;
  Object.assign(shadow.camera, FRAME);
  shadow.camera.layers.enable(CAR_LAYER);
  shadow.camera.updateProjectionMatrix();

  const lightAt = key.position.z;
  const aimAt = key.target.position.z;
  if (!key.target.parent) scene.add(key.target);

  const receiver = new Mesh(
    new PlaneGeometry(18, 42),
    new ShadowMaterial({
      color: '#020604',
      opacity: 0.3,
      transparent: true,
      depthWrite: false,
      polygonOffset: true,
      polygonOffsetFactor: -1,
      polygonOffsetUnits: -1,
    }),
  );
  receiver.name = 'Actual vehicle ground shadow';
  receiver.rotation.x = -Math.PI / 2;
  receiver.position.set(0, -0.006, 7);
  receiver.renderOrder = 1;
  receiver.receiveShadow = true;
  scene.add(receiver);

  let last = {focus: Number.NaN, articulation: Number.NaN};
  let disposed = false;

  function request(): void {
    shadow.needsUpdate = true;
    renderer.shadowMap.needsUpdate = true; // either alone draws nothing
  }

  return {
    receiver,
    resolution,

    attach(model) {
      if (disposed) return;
      model.traverse(object => {
        const mesh = object as Mesh;
        if (!mesh.isMesh) return;
        const materials = [mesh.material].flat();
        mesh.castShadow = materials.length > 0 && materials.every(castsShadow);
        mesh.receiveShadow = mesh.castShadow;
      });
      request();
    },

    update({focus = 0, articulation = 0, daylight = 0}) {
      if (disposed) return;
      receiver.material.opacity = 0.3 - 0.11 * (Math.min(1, Math.max(0, daylight)) || 0);
      const now = {focus: finite(focus), articulation: finite(articulation)};
      if (now.focus === last.focus && now.articulation === last.articulation) return;
      last = now;
      key.position.z = lightAt + now.focus;
      key.target.position.z = aimAt + now.focus;
      key.target.updateMatrixWorld();
      request();
    },

    dispose() {
      if (disposed) return;
      disposed = true;
      receiver.removeFromParent();
      receiver.geometry.dispose();
      receiver.material.dispose();
      key.castShadow = false;
      shadow.dispose();
      shadow.map = null;
      shadow.mapPass = null;
    },
  };
}

const finite = (value: number) => (Number.isFinite(value) ? value : 0);

function mapSize(asked: number | undefined): 512 | 1024 {
  if (asked === 512 || asked === 1024) return asked;
  const {saveData, cores = 0} = deviceHints();
  return saveData || (cores > 0 && cores <= 4) ? 512 : 1024;
}

/** By the names of the car's surfaces: its opaque body casts, and lamps, lettering and glass do not. */
export function castsShadow(material: Material | null | undefined): boolean {
  if (!material || material.transparent || material.opacity < 0.98) return false;
  const {name} = material;
  if (name.includes('panoramic roof')) return true; // the roof's black surface is named after its glazing as well
  if (/letter|checker|lamp|led|glazing|window|glass/i.test(name)) return false;
  return /lime-green|pearl-white|rubber|alloy|trim|grille|rear door inner/i.test(name);
}
