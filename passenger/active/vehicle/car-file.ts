import {type GLTF, GLTFLoader} from 'three/examples/jsm/loaders/GLTFLoader.js';
import {page} from '../../../shared/page-scope.ts';

/** More than one layer draws the same car. */
const coming = new Map<string, Promise<ArrayBuffer>>();

/** A car's model. Its file is larger than all tiles of a view, which on a weak line must not wait for it. */
export async function loadCar(path: string, priority: RequestPriority = 'low'): Promise<GLTF> {
  const address = page.ostrelAssetUrl?.(path) || path;
  let bytes = coming.get(address);
  if (!bytes) {
    bytes = fetchBytes(address, priority).finally(() => coming.delete(address));
    coming.set(address, bytes);
  }
  return new GLTFLoader().parseAsync(await bytes, '/models/');
}

async function fetchBytes(address: string, priority: RequestPriority): Promise<ArrayBuffer> {
  const answer = await fetch(address, {priority});
  if (!answer.ok) throw new Error(`${address}: ${answer.status}`);
  return answer.arrayBuffer();
}
