/*
 * Keeps the accepted shadow mesh together with the vertex ranges of it that are to be drawn.
 * Accepting a mesh opens a single range over all its vertices; later checks against the casters
 * pick ranges anew from the mesh's parts and leave the vertices as they are. The revision rises
 * with each accepted mesh and each real change of the ranges.
 */
import {MeshHandover} from '../layer/mesh-handover.ts';
import {keptRanges, type PartRange, type VertexRange} from '../layer/vertex-ranges.ts';
import type {ProtectedOwner} from '../types.ts';
import type {ShadowCoverageBatch, ShadowCoverageMesh} from './shadow-coverage-mesh.ts';
import type {MaskContent} from './shadow-mask-drawing.ts';

interface ShadowMesh {
  readonly polygons: number;
  readonly triangles: number;
  readonly casterKeys: readonly string[];
  /** None where the mesh cannot be taken apart. */
  readonly parts: readonly PartRange[];
}

/** The mesh of shadows that stands, without those of buildings that have gone since. */
export class StandingShadow implements MaskContent {
  readonly counts = {rangeChecks: 0, commits: 0};
  ranges: readonly VertexRange[] = [];
  revision = 0;
  readonly #meshes: MeshHandover<ShadowMesh, Float32Array>;
  /** Of the casters, when the ranges were last compared with them; undefined before. */
  #comparedRevision: number | null | undefined;

  constructor(memory: ProtectedOwner | undefined) {
    this.#meshes = new MeshHandover(memory);
  }

  get isEmpty(): boolean {
    return this.#meshes.accepted === null;
  }

  get shape(): {polygons: number; triangles: number} {
    const {polygons = 0, triangles = 0} = this.#meshes.accepted ?? {};
    return {polygons, triangles};
  }

  accept(mesh: ShadowCoverageBatch | ShadowCoverageMesh, casterKeys: readonly string[]): void {
    const {vertices, polygons, triangles} = mesh;
    // Three corners of three coordinates make nine floats to a triangle. So 18 floats are two
    // triangles and give a range of 6 vertices, while an empty array is valid and gives no range.
    const isMesh = vertices instanceof Float32Array && vertices.length % 9 === 0;
    if (!isMesh || !Number.isFinite(polygons) || !Number.isFinite(triangles)) {
      throw new Error('Invalid ground shadow worker mesh');
    }
    const parts = 'groupRanges' in mesh ? mesh.groupRanges : [];
    this.#meshes.accept({polygons, triangles, casterKeys, parts}, vertices, vertices.byteLength);
    this.ranges = vertices.length > 0 ? [{first: 0, count: vertices.length / 3}] : [];
    this.revision++;
    // Forces the next check to look at the new mesh, even if the casters' revision has not moved.
    this.#comparedRevision = undefined;
    this.counts.commits++;
  }

  deliver(send: (vertices: Float32Array) => void): void {
    this.#meshes.deliver(send);
  }

  /** A building that has changed or gone takes its shadow along at once; its neighbours keep theirs. */
  dropInvalid(isValid: (caster: string) => boolean, casterRevision: number | null): void {
    const {parts = [], casterKeys = []} = this.#meshes.accepted ?? {};
    // A null revision cannot vouch that nothing changed, so it leads to a full check every time. A
    // mesh without parts stays whole.
    if (parts.length === 0 || (casterRevision !== null && casterRevision === this.#comparedRevision)) return;
    this.#comparedRevision = casterRevision;
    const ranges = keptRanges(parts, keyIndex => {
      this.counts.rangeChecks++;
      return isValid(casterKeys[keyIndex] ?? '');
    });
    const drawn = this.ranges;
    const isSame =
      ranges.length === drawn.length &&
      ranges.every(({first, count}, i) => first === drawn[i]?.first && count === drawn[i]?.count);
    // Leaving the revision alone here spares a change signal when the same parts are still valid.
    if (isSame) return;
    this.ranges = ranges;
    this.revision++;
  }

  retire(): void {
    this.#meshes.retire();
  }
}
