/*
 * Turns a loaded three.js car into the plain buffers that the city draws, and keeps the result for
 * each path. A request goes through the cache to the file loader, and the loaded scene is then
 * flattened: its meshes are merged into one list of vertices in world position, with colour and
 * reflection stored in each vertex instead of in materials. Callers of the same path share one
 * promise, and so one mesh, which they must not alter.
 */
import {Matrix3, type Mesh, type MeshStandardMaterial, type Object3D, SRGBColorSpace, Vector3} from 'three';
import {loadCar} from '../vehicle/car-file.ts';
import {CITY_CAR_VERTEX_FLOATS, FLEET_MODEL, type FleetMesh} from './fleet-mesh.ts';

/**
 * The highest index is then 65,534. In WebGL 2 the 16-bit index 65,535 does not name a vertex but
 * restarts the primitive.
 */
const MOST_VERTICES = 65_535;

/** A loaded model as the city draws cars: one flat colour for each of its meshes, and only the vertices in use. */
export function fleetBuffers(scene: Object3D): FleetMesh {
  const meshes: Mesh[] = [];
  scene.updateMatrixWorld(true);
  scene.traverse(object => {
    if ((object as Mesh).isMesh) meshes.push(object as Mesh);
  });
  // Both sums are upper limits for the allocation; unused points are cut off at the end.
  const cornerCount = meshes.reduce((sum, {geometry}) => sum + (geometry.index?.count ?? 0), 0);
  const vertexCount = meshes.reduce((sum, {geometry}) => sum + (geometry.attributes['position']?.count ?? 0), 0);

  const indices = new Uint32Array(cornerCount);
  const vertices = new Float32Array(vertexCount * CITY_CAR_VERTEX_FLOATS);
  const point = new Vector3();
  const normal = new Vector3();
  const turn = new Matrix3();
  const shade = {r: 0, g: 0, b: 0};
  let used = 0;
  let filled = 0;

  for (const {name, geometry, material, matrixWorld} of meshes) {
    const {index} = geometry;
    const {position, normal: normals} = geometry.attributes;
    if (!index || !position || !normals) throw new Error(`Mesh "${name}" of the car lacks indices or normals`);
    // Normals need the inverse transpose of the matrix, or uneven scaling would tilt them off
    // their surface.
    turn.getNormalMatrix(matrixWorld);
    const {color, roughness} = material as MeshStandardMaterial;
    // three.js computes in linear colour; this reads it back as sRGB, so #ff8000 gives 1, 0.502,
    // 0.
    color.getRGB(shade, SRGBColorSpace);
    // Roughness 0.4 gives 0.6, while 1 is held at 0.03 and 0 at 0.83.
    const reflection = Math.min(0.83, Math.max(0.03, 1 - roughness));
    // Where each source point went, or -1. It starts anew for each mesh, as indices count within
    // their own geometry.
    const places = new Int32Array(position.count).fill(-1);
    for (let corner = 0; corner < index.count; corner++) {
      const source = index.getX(corner);
      if (places[source] === -1) {
        point.fromBufferAttribute(position, source).applyMatrix4(matrixWorld);
        normal.fromBufferAttribute(normals, source).applyMatrix3(turn).normalize();
        const at = used * CITY_CAR_VERTEX_FLOATS;
        // Model height y becomes the third coordinate, and the nose at +z goes to negative y,
        // which is north: (0, 0.5, 2) becomes (0, -2, 0.5). This mirrors the winding of triangles,
        // which the city layer tolerates because it draws without face culling.
        vertices[at] = -point.x;
        vertices[at + 1] = -point.z;
        vertices[at + 2] = point.y;
        vertices[at + 3] = -normal.x;
        vertices[at + 4] = -normal.z;
        vertices[at + 5] = normal.y;
        vertices[at + 6] = shade.r;
        vertices[at + 7] = shade.g;
        vertices[at + 8] = shade.b;
        vertices[at + 9] = reflection;
        places[source] = used++;
      }
      indices[filled++] = places[source] ?? 0;
    }
  }
  // Must come before the copy to 16 bits, which would silently wrap 65,536 to 0.
  if (used > MOST_VERTICES) throw new Error('Fleet Ioniq exceeds its index buffer');
  return {vertices: vertices.slice(0, used * CITY_CAR_VERTEX_FLOATS), indices: new Uint16Array(indices)};
}

/**
 * Holds promises, not meshes, so that calls made during a load join it.
 */
const loads = new Map<string, Promise<FleetMesh>>();

/** A model's file as such a mesh. Each is loaded once for the page, unless that failed. */
export function fleetDetail(path: string = FLEET_MODEL): Promise<FleetMesh> {
  const known = loads.get(path);
  if (known) return known;
  const load = loadCar(path).then(({scene}) => fleetBuffers(scene));
  loads.set(path, load);
  // Callers still get the rejection through the promise they hold; this branch just forgets the
  // entry.
  load.catch(() => loads.delete(path)); // before anybody can have asked again
  return load;
}

export const fullFleetIoniq = () => fleetDetail(FLEET_MODEL);
