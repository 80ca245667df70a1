import {
  BackSide,
  type BufferGeometry,
  DoubleSide,
  FrontSide,
  type Material,
  Mesh,
  MeshDepthMaterial,
  type MeshStandardMaterial,
  type Object3D,
  type PerspectiveCamera,
  Scene,
  Texture,
  type WebGLRenderer,
  WebGLRenderTarget,
} from 'three';
import {materialsOf} from '../active/vehicle/vehicle-materials.ts';
import type {Pause} from './schedule.ts';

/** Where and how the stage is drawn. */
export interface View {
  renderer: WebGLRenderer;
  scene: Scene;
  camera: PerspectiveCamera;
}

/**
 * Compiles what `root` needs to be drawn, in the graphics driver's own time where that is possible. Programs differ by
 * where they draw to: the screen, or the target given.
 */
export function compileWith({renderer, scene, camera}: View, root: Object3D, target: WebGLRenderTarget | null): Pause {
  const before = renderer.getRenderTarget();
  renderer.setRenderTarget(target);
  try {
    if (renderer.extensions.has('KHR_parallel_shader_compile')) return renderer.compileAsync(root, camera, scene);
    renderer.compile(root, camera, scene);
  } catch {
    // The first frame then tries for itself.
  } finally {
    renderer.setRenderTarget(before);
  }
  return undefined;
}

/** The opposite face casts the shadow, as in the library's own depth pass. */
const SHADOW_SIDE = {[FrontSide]: BackSide, [BackSide]: FrontSide, [DoubleSide]: DoubleSide};

/**
 * The library makes the materials of its shadow pass itself, so their programs are compiled through stand-ins. They have
 * to live until the first frame has taken the programs over; `release` lets them go.
 */
export function compileShadowDepth(view: View): {compiled: Pause; release(): void} {
  const {scene} = view;
  const target = new WebGLRenderTarget(1, 1);
  const proxies = depthProxies(scene);
  const {fog} = scene;
  scene.fog = null; // the shadow pass knows none
  const compiled = compileWith(view, proxies, target);
  scene.fog = fog;
  return {
    compiled,
    release() {
      target.dispose();
      for (const material of materialsOf(proxies)) material.dispose();
    },
  };
}

function depthProxies(scene: Scene): Scene {
  const proxies = new Map<string, Mesh>();
  scene.traverse(object => {
    const caster = object as Mesh;
    if (!caster.isMesh || !caster.castShadow) return;
    for (const material of [caster.material].flat()) {
      const key = programKey(caster.geometry, material as MeshStandardMaterial);
      if (!proxies.has(key))
        proxies.set(key, new Mesh(caster.geometry, depthMaterial(material as MeshStandardMaterial)));
    }
  });
  return new Scene().add(...proxies.values());
}

const sideOf = ({shadowSide, side}: Material) => shadowSide ?? SHADOW_SIDE[side];
const alphaTestOf = ({alphaToCoverage, alphaTest}: Material) => (alphaToCoverage ? 0.5 : alphaTest);

const programKey = ({attributes}: BufferGeometry, material: MeshStandardMaterial) =>
  JSON.stringify([
    sideOf(material),
    Boolean(material.map),
    Boolean(material.alphaMap),
    alphaTestOf(material) > 0,
    Boolean(material.displacementMap),
    material.wireframe,
    Object.keys(attributes).sort(),
  ]);

function depthMaterial(material: MeshStandardMaterial): MeshDepthMaterial {
  const {map, alphaMap, displacementMap, displacementScale, wireframe} = material;
  const depth = new MeshDepthMaterial({map, alphaMap, displacementMap, displacementScale, wireframe});
  depth.side = sideOf(material);
  depth.alphaTest = alphaTestOf(material);
  return depth;
}

const UPLOAD_BUDGET = 8; // ms of one frame

/** Brings the scene's pictures to the graphics card, a few for each frame. */
export function* uploadTextures({renderer, scene}: View): Generator<Pause, void, void> {
  const waiting = new Set<Texture>();
  for (const material of materialsOf(scene)) {
    for (const value of Object.values(material)) {
      if (value instanceof Texture && value.image && !value.isRenderTargetTexture) waiting.add(value);
    }
  }
  let started = performance.now();
  for (const texture of waiting) {
    if (performance.now() - started > UPLOAD_BUDGET) {
      yield;
      started = performance.now();
    }
    renderer.initTexture(texture);
  }
}
