import {CITY_CAR_VERTEX_FLOATS, type FleetMesh} from './fleet-mesh.ts';
import compactCar from './passenger-fleet-lod.json';

/** Of the model from which the compact car was made. */
export const FLEET_SOURCE_SHA256 = compactCar.sourceSha256;

const RECORD = 13; // bytes: three 16-bit millimetres, three signed and four unsigned bytes

const bytesOf = (base64: string) => Uint8Array.from(atob(base64), letter => letter.charCodeAt(0));

export function decodeFleetMesh(file: {vertices: string; indices: string}): FleetMesh {
  const packed = bytesOf(file.vertices);
  if (packed.length % RECORD !== 0) throw new Error('The compact car ends within a vertex');
  const view = new DataView(packed.buffer);
  const vertices = new Float32Array((packed.length / RECORD) * CITY_CAR_VERTEX_FLOATS);
  for (let record = 0, at = 0; record < packed.length; record += RECORD) {
    for (let axis = 0; axis < 3; axis++) vertices[at++] = view.getInt16(record + 2 * axis, true) / 1000;
    for (let axis = 0; axis < 3; axis++) vertices[at++] = view.getInt8(record + 6 + axis) / 127;
    for (let value = 0; value < 4; value++) vertices[at++] = view.getUint8(record + 9 + value) / 255;
  }
  const corners = bytesOf(file.indices);
  const indices = new Uint16Array(corners.length >> 1);
  const order = new DataView(corners.buffer);
  for (let index = 0; index < indices.length; index++) indices[index] = order.getUint16(2 * index, true);
  return {vertices, indices};
}

let compact: FleetMesh | null = null;

/** The compact car: always at hand, and the same for everybody. */
export function cityCarGeometry(): FleetMesh {
  compact ??= decodeFleetMesh(compactCar);
  return compact;
}
