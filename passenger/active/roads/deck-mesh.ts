import type {DeckPoint} from './grade-separated-geometry.ts';

/** Floats of a vertex of decks and of the strips on them: position, normal, and a value of the drawing's own. */
export const DECK_STRIDE = 7;
const TRIANGLE = 3 * DECK_STRIDE;

/** Triangles that share no corners, each with its face's normal. */
export class DeckMesh {
  #floats = new Float32Array(64 * TRIANGLE);
  #length = 0;

  /** A triangle without an area is left out: near the ground a deck's sides shrink to nothing. */
  triangle(a: DeckPoint, b: DeckPoint, c: DeckPoint, valueA: number, valueB: number, valueC: number): void {
    const ux = b[0] - a[0];
    const uy = b[1] - a[1];
    const uz = b[2] - a[2];
    const vx = c[0] - a[0];
    const vy = c[1] - a[1];
    const vz = c[2] - a[2];
    const nx = uy * vz - uz * vy;
    const ny = uz * vx - ux * vz;
    const nz = ux * vy - uy * vx;
    const length = Math.hypot(nx, ny, nz);
    if (!(length > 1e-8)) return;

    if (this.#length + TRIANGLE > this.#floats.length) {
      const larger = new Float32Array(2 * this.#floats.length);
      larger.set(this.#floats);
      this.#floats = larger;
    }
    this.#vertex(a, nx / length, ny / length, nz / length, valueA);
    this.#vertex(b, nx / length, ny / length, nz / length, valueB);
    this.#vertex(c, nx / length, ny / length, nz / length, valueC);
  }

  #vertex([x, y, z]: DeckPoint, nx: number, ny: number, nz: number, value: number): void {
    const floats = this.#floats;
    floats[this.#length++] = x;
    floats[this.#length++] = y;
    floats[this.#length++] = z;
    floats[this.#length++] = nx;
    floats[this.#length++] = ny;
    floats[this.#length++] = nz;
    floats[this.#length++] = value;
  }

  quad(a: DeckPoint, b: DeckPoint, c: DeckPoint, d: DeckPoint, value: number): void {
    this.triangle(a, b, c, value, value, value);
    this.triangle(c, b, d, value, value, value);
  }

  vertices(): Float32Array {
    return this.#floats.slice(0, this.#length);
  }
}

export const trianglesIn = (vertices: Float32Array) => vertices.length / TRIANGLE;
