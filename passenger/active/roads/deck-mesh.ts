import type {DeckPoint} from './grade-separated-geometry.ts';

/** Floats of a vertex of decks and of the strips on them: position, normal, and a value of the drawing's own. */
export const DECK_STRIDE = 7;

/** Triangles that share no corners, each with its face's normal. */
export class DeckMesh {
  readonly #floats: number[] = [];

  /** A triangle without an area is left out: near the ground a deck's sides shrink to nothing. */
  triangle(a: DeckPoint, b: DeckPoint, c: DeckPoint, values: readonly [a: number, b: number, c: number]): void {
    const [ux, uy, uz] = [b[0] - a[0], b[1] - a[1], b[2] - a[2]];
    const [vx, vy, vz] = [c[0] - a[0], c[1] - a[1], c[2] - a[2]];
    const [nx, ny, nz] = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
    const length = Math.hypot(nx, ny, nz);
    if (!(length > 1e-8)) return;
    for (const [i, point] of [a, b, c].entries()) {
      this.#floats.push(...point, nx / length, ny / length, nz / length, values[i] ?? 0);
    }
  }

  quad(a: DeckPoint, b: DeckPoint, c: DeckPoint, d: DeckPoint, value: number): void {
    this.triangle(a, b, c, [value, value, value]);
    this.triangle(c, b, d, [value, value, value]);
  }

  vertices(): Float32Array {
    return new Float32Array(this.#floats);
  }
}

export const trianglesIn = (vertices: Float32Array) => vertices.length / (3 * DECK_STRIDE);
