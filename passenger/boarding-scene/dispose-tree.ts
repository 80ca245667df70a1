/*
 * Walks a scene and collects its geometries, materials and textures in a set before it disposes of
 * them, so sharing between meshes does no harm.
 */
import {type InstancedMesh, type Material, type Mesh, type Object3D, Texture} from 'three';

/**
 * A mesh has one material or an array of them, other objects none; the result is a flat list
 * either way.
 */
export const materialsOf = (object: Object3D): Material[] => [(object as Partial<Mesh>).material ?? []].flat();

export const texturesOf = (material: Material): Texture[] =>
  Object.values(material).filter(value => value instanceof Texture);

/** Gives back what a scene holds on the graphics card, each thing once. */
export function disposeTree(root: Object3D): void {
  const held = new Set<{dispose(): void}>();
  root.traverse(object => {
    const {geometry} = object as Partial<Mesh>;
    if (geometry) held.add(geometry);
    for (const material of materialsOf(object)) {
      held.add(material);
      for (const texture of texturesOf(material)) held.add(texture);
    }
    // Reflectors and instanced meshes hold graphics memory beyond their geometry and material.
    const own = object as Partial<InstancedMesh> & {isReflector?: boolean};
    if (own.dispose && (own.isReflector || own.isInstancedMesh)) held.add(own as {dispose(): void});
  });
  for (const thing of held) thing.dispose();
}
