import {createHash} from 'node:crypto';
import {clamp} from './curves.ts';
import type {Part} from './glb.ts';
import {FINISHES, type Surface} from './materials.ts';
import {join, lifted, simplified} from './mesh.ts';

/** Surfaces that still show on a car of a finger's width; the others are too small or lie inside. */
const SEEN: Surface[] = ['paint', 'white', 'black', 'glass', 'trim', 'tyre', 'alloy', 'tail', 'lamp', 'lettering'];
/** How far its shape may be off: metres. */
const COARSE = 0.009;

/**
 * The small car that the map draws many times, packed in 13 bytes a vertex: millimetres, normal, colour and how much
 * the surface reflects. Its x runs to the car's right, y to its rear, z up.
 */
export async function fleetMesh(parts: Part[], source: Uint8Array) {
  const records: Buffer[] = [];
  const indices: number[] = [];
  for (const surface of SEEN) {
    const own = parts.filter(part => part.surface === surface && !part.inside && !part.edge);
    const coarse = await simplified(join(...own.map(part => part.mesh)), COARSE, 0.03, true);
    const mesh = surface === 'lettering' ? lifted(coarse, COARSE) : coarse; // clear of the paint, which may have moved
    const {colour, roughness} = FINISHES[surface];
    const shade = Buffer.from(colour.slice(1), 'hex');
    const first = records.length;
    mesh.points.forEach(([x, y, z], index) => {
      const [nx, ny, nz] = mesh.normals[index] ?? [0, 1, 0];
      const record = Buffer.alloc(13);
      [-x, -z, y].forEach((value, axis) => void record.writeInt16LE(Math.round(value * 1000), axis * 2));
      [-nx, -nz, ny].forEach((value, axis) => void record.writeInt8(Math.round(value * 127), 6 + axis));
      shade.copy(record, 9);
      record.writeUInt8(Math.round(clamp(1 - roughness, 0.03, 0.83) * 255), 12);
      records.push(record);
    });
    for (const face of mesh.faces) indices.push(...face.map(index => index + first));
  }
  return {
    vertices: records.length,
    file: {
      sourceSha256: createHash('sha256').update(source).digest('hex'),
      vertices: Buffer.concat(records).toString('base64'),
      indices: Buffer.from(new Uint16Array(indices).buffer).toString('base64'),
    },
  };
}
