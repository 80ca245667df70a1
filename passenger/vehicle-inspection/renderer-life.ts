import type {Camera, Material, Mesh, Scene, Texture, WebGLRenderer} from 'three';
import {disposeObject} from '../active/vehicle/dispose-object.ts';

/**
 * Gets the programs ready before the first frame, where the device can do that beside its other work. Otherwise, or when
 * it fails, the first frame compiles what is missing.
 */
export async function compileAhead(renderer: WebGLRenderer, scene: Scene, camera: Camera): Promise<void> {
  if (!renderer.extensions.has('KHR_parallel_shader_compile')) return;
  await renderer.compileAsync(scene, camera).catch(() => {});
}

/**
 * Leaves nothing of a scene and its renderer behind, the graphics context included: a browser grants only a few of these
 * and takes a long time to collect them by itself.
 */
export function releaseRenderer(renderer: WebGLRenderer, scene: Scene): void {
  // The library keeps one table for all physical materials, and through it every renderer that has ever used it.
  let table: Texture | null | undefined;
  scene.traverse(object => {
    for (const material of [(object as Mesh).material ?? []].flat()) table ??= sharedTable(renderer, material);
  });
  table?.dispose();
  disposeObject(scene);
  scene.clear();
  renderer.dispose();
  if (!renderer.getContext().isContextLost()) renderer.forceContextLoss();
  renderer.domElement.remove();
}

function sharedTable({properties}: WebGLRenderer, material: Material): Texture | null | undefined {
  const {uniforms} = properties.get(material) as {uniforms?: {dfgLUT?: {value: Texture | null}}};
  return uniforms?.dfgLUT?.value;
}
