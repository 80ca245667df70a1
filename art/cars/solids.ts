import {at, clamp, type Point2, type Point3, smoothMin} from './curves.ts';
import {type Field, type Mesh, minus, simplified, surface} from './mesh.ts';

/** A box with rounded edges; `half` is its size from the centre. */
export const box =
  (centre: Point3, half: Point3, radius: number): Field =>
  (x, y, z) => {
    const [u, v, w] = [
      Math.abs(x - centre[0]) - half[0] + radius,
      Math.abs(y - centre[1]) - half[1] + radius,
      Math.abs(z - centre[2]) - half[2] + radius,
    ];
    return Math.hypot(Math.max(u, 0), Math.max(v, 0), Math.max(w, 0)) + Math.min(Math.max(u, v, w), 0) - radius;
  };

/** A rod with round ends that gets thicker or thinner on its way. */
export const rod =
  (from: Point3, to: Point3, radius: number, endRadius = radius): Field =>
  (x, y, z) => {
    const [dx, dy, dz] = minus(to, from);
    const [px, py, pz] = [x - from[0], y - from[1], z - from[2]];
    const t = clamp((px * dx + py * dy + pz * dz) / (dx * dx + dy * dy + dz * dz), 0, 1);
    return Math.hypot(px - dx * t, py - dy * t, pz - dz * t) - radius - (endRadius - radius) * t;
  };

/** Turns a field about the car's cross axis through `pivot`; a positive angle leans its top back. */
export const tipped =
  (field: Field, [, py, pz]: Point3, angle: number): Field =>
  (x, y, z) => {
    const [c, s] = [Math.cos(angle), Math.sin(angle)];
    return field(x, py + (y - py) * c - (z - pz) * s, pz + (y - py) * s + (z - pz) * c);
  };

export const merged =
  (width: number, ...fields: Field[]): Field =>
  (x, y, z) =>
    fields.reduce((nearest, field) => smoothMin(nearest, field(x, y, z), width), 1);

/** A field as a finished part. */
export const solid = (field: Field, low: Point3, high: Point3, step: number, error = step / 10): Promise<Mesh> =>
  simplified(surface(field, low, high, step), error);

/** A line of (distance from the axle, position along it) turned about the x axis. */
export function lathe(line: readonly Point2[], sides: number): Mesh {
  const mesh: Mesh = {points: [], normals: [], faces: []};
  line.forEach(([radius, along], row) => {
    const before = at(line, Math.max(0, row - 1));
    const after = at(line, Math.min(line.length - 1, row + 1));
    const length = Math.hypot(after[0] - before[0], after[1] - before[1]);
    const [out, side] = [(after[1] - before[1]) / length, -(after[0] - before[0]) / length];
    for (let spoke = 0; spoke <= sides; spoke++) {
      const [c, s] = [Math.cos((spoke / sides) * 2 * Math.PI), Math.sin((spoke / sides) * 2 * Math.PI)];
      mesh.points.push([along, radius * c, radius * s]);
      mesh.normals.push([side, out * c, out * s]);
      if (row === 0 || spoke === 0) continue;
      const here = row * (sides + 1) + spoke;
      const below = here - sides - 1;
      mesh.faces.push([below - 1, below, here], [below - 1, here, here - 1]);
    }
  });
  return mesh;
}
