import {type InstancedMesh, type Object3D, Texture} from 'three';
import {materialsOf} from './vehicle-materials.ts';

/** Releases what an object holds on the graphics card, each thing once. The texture to `keep` belongs to somebody else. */
export function disposeObject(root: Object3D, keep?: Texture): void {
  const released = new Set<unknown>([keep]);
  const release = (thing: {dispose(): void}) => {
    if (released.has(thing)) return;
    released.add(thing);
    thing.dispose();
  };
  root.traverse(object => {
    const {geometry, isInstancedMesh, isReflector} = object as Partial<InstancedMesh> & {isReflector?: boolean};
    if (geometry) release(geometry);
    if (isInstancedMesh || isReflector) release(object as InstancedMesh); // these hold more than what can be seen of them
  });
  for (const material of materialsOf(root)) {
    for (const value of Object.values(material)) if (value instanceof Texture) release(value);
    release(material);
  }
}
