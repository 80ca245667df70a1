import {keptRanges, type PartRange, type VertexRange} from '../layer/vertex-ranges.ts';
import type {BuildingMaterialBatch} from './building-material-geometry.ts';
import type {GeographicBox} from './building-parts.ts';

/** What a mesh was asked for. */
export interface BatchRequest {
  /** Requests are counted; a later one is never replaced by an earlier one. */
  generation: number;
  /** Sorted, as the ranges of the mesh point into them. */
  keys: readonly string[];
  /** Each part with its shadow. */
  bounds: ReadonlyMap<string, GeographicBox | null>;
}

/** A mesh of many parts, of which those may be drawn that still stand in the loaded city. */
export class DrawableBatch {
  readonly generation: number;
  readonly keys: readonly string[];
  readonly bounds: BatchRequest['bounds'];
  readonly partRanges: readonly PartRange[];
  readonly roofRanges: readonly PartRange[];
  /** Vertices. */
  readonly count: number;
  /** The view that it stands for. */
  coverage: GeographicBox | null = null;
  isComplete = true;
  ranges: readonly VertexRange[] = [];

  constructor(
    {generation, keys, bounds}: BatchRequest = {generation: 0, keys: [], bounds: new Map()},
    mesh?: Pick<BuildingMaterialBatch, 'partRanges' | 'roofRanges' | 'triangles'>,
  ) {
    this.generation = generation;
    this.keys = keys;
    this.bounds = bounds;
    this.partRanges = mesh?.partRanges ?? [];
    this.roofRanges = mesh?.roofRanges ?? [];
    this.count = 3 * (mesh?.triangles ?? 0);
  }

  /** The light on roofs belongs to neighbours too, so it is left out as soon as one part is gone. */
  reconcile(isCurrent: (key: string, bounds: GeographicBox | null | undefined) => boolean): void {
    const current = this.keys.map(key => isCurrent(key, this.bounds.get(key)));
    this.isComplete = current.every(Boolean);
    if (this.isComplete) {
      this.ranges = this.count > 0 ? [{first: 0, count: this.count}] : [];
      return;
    }
    this.ranges = keptRanges(this.partRanges, keyIndex => current[keyIndex] === true);
  }
}
