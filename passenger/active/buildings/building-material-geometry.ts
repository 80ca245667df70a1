import type {PartRange} from '../layer/vertex-ranges.ts';
import type {BuildingGeometryCache} from './building-material-cache.ts';
import {buildingPartHasRoofDetail, type MeshDetailTier} from './building-material-lod.ts';
import {BUILDING_MATERIAL_STRIDE, type PreparedBuildingPart, prepareBuildingMaterial} from './building-part-mesh.ts';
import {type BuildingPart, buildingMaterialFeatureKey} from './building-parts.ts';
import {buildingRoofLightingSteps} from './building-roof-lighting.ts';

/**
 * The whole coat as one list of triangles: all walls, then all roofs, then the light on these. Where two houses of one
 * height meet, a wall would else show as a dotted line on its neighbour's roof.
 */
export interface BuildingMaterialBatch {
  vertices: Float32Array<ArrayBuffer>;
  parts: number;
  triangles: number;
  roofShoulderTriangles: number;
  roofContactTriangles: number;
  roofKeyShadowTriangles: number;
  /** One for each part's walls, and one for its roof. */
  partRanges: PartRange[];
  roofRanges: PartRange[];
}

/** A part on its way into the batch. */
export interface BatchRecord {
  /** Of the cache: the same part has another mesh with roof detail than without. */
  key: string;
  identity: string;
  part: PreparedBuildingPart;
  detailed: boolean;
}

const COPIED = 65_536; // floats between two pauses
const MOVED = 256; // sorted elements between two pauses
const byText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

/** All steps at once. */
export function buildingMaterialGeometry(
  features: readonly BuildingPart[],
  cache?: BuildingGeometryCache | null,
  options?: MeshDetailTier,
): BuildingMaterialBatch {
  const steps = buildingMaterialGeometrySteps(features, cache, options);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/**
 * Pauses often enough to share a thread: between two pauses lies at most one polygon, or the light on one roof. The
 * same parts give the same bytes, in whatever order they come and whatever the cache already holds.
 */
export function* buildingMaterialGeometrySteps(
  features: readonly BuildingPart[],
  cache: BuildingGeometryCache | null = null,
  options: MeshDetailTier = {tier: 'street'},
): Generator<void, BuildingMaterialBatch> {
  const wanted = [];
  for (const feature of features) {
    const detailed = buildingPartHasRoofDetail(feature, options);
    const identity = buildingMaterialFeatureKey(feature);
    const key = `${detailed ? 'detail' : 'compact'}:${identity}`;
    wanted.push({feature, key, identity, detailed, part: cache?.getPart(key)});
    yield;
  }
  const found: BatchRecord[] = [];
  // Only now, or a view larger than the cache would push out each part right before it is asked for.
  for (const {feature, key, identity, detailed, part: known} of wanted) {
    const part = known ?? prepareBuildingMaterial(feature, detailed);
    if (part) found.push({key, identity, part, detailed});
    if (known) continue;
    if (part) cache?.putPart(key, part);
    yield;
  }
  const records = yield* sortedGeometryRecords(found, (a, b) => byText(a.key, b.key));
  const identities = yield* sortedGeometryRecords(
    wanted.map(({identity}) => identity),
    byText,
  );
  const ranks = new Map<string, number>();
  for (const [rank, identity] of identities.entries()) {
    ranks.set(identity, rank);
    yield;
  }

  const meshes: Float32Array[] = [];
  let length = 0;
  const append = (mesh: Float32Array, identity: string): PartRange => {
    const first = length / BUILDING_MATERIAL_STRIDE;
    meshes.push(mesh);
    length += mesh.length;
    return {keyIndex: ranks.get(identity) ?? 0, first, count: mesh.length / BUILDING_MATERIAL_STRIDE};
  };

  const partRanges: PartRange[] = [];
  let roofShoulderTriangles = 0;
  for (const {part, identity} of records) {
    partRanges.push(append(part.walls, identity));
    yield;
  }
  for (const {part, identity} of records) {
    partRanges.push(append(part.roof, identity));
    roofShoulderTriangles += part.roofShoulderTriangles;
    yield;
  }

  const roofRanges: PartRange[] = [];
  let roofContactTriangles = 0;
  let roofKeyShadowTriangles = 0;
  for (const {identity, lighting} of yield* buildingRoofLightingSteps(records, cache)) {
    if (lighting.vertices.length) roofRanges.push(append(lighting.vertices, identity));
    roofContactTriangles += lighting.roofContactTriangles;
    roofKeyShadowTriangles += lighting.roofKeyShadowTriangles;
  }

  const vertices = new Float32Array(length);
  let at = 0;
  for (const mesh of meshes) {
    for (let from = 0; from < mesh.length; from += COPIED) {
      const slice = mesh.subarray(from, from + COPIED);
      vertices.set(slice, at);
      at += slice.length;
      yield;
    }
  }
  return {
    vertices,
    parts: records.length,
    triangles: length / (3 * BUILDING_MATERIAL_STRIDE),
    roofShoulderTriangles,
    roofContactTriangles,
    roofKeyShadowTriangles,
    partRanges,
    roofRanges,
  };
}

/** A stable merge sort that pauses. The list itself stays as it is. */
export function* sortedGeometryRecords<Value>(
  values: readonly Value[],
  compare: (a: Value, b: Value) => number,
): Generator<void, Value[]> {
  let source = [...values];
  let target = [...values];
  let moved = 0;
  for (let width = 1; width < source.length; width *= 2) {
    for (let start = 0; start < source.length; start += 2 * width) {
      const middle = Math.min(start + width, source.length);
      const end = Math.min(start + 2 * width, source.length);
      let [left, right] = [start, middle];
      for (let at = start; at < end; at++) {
        const takesLeft =
          right >= end || (left < middle && compare(source[left] as Value, source[right] as Value) <= 0);
        target[at] = source[takesLeft ? left++ : right++] as Value;
        if (++moved % MOVED === 0) yield;
      }
    }
    [source, target] = [target, source];
  }
  return source;
}
