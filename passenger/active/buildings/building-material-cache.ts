import {clamp} from '../../../shared/clamp.ts';
import {retainedGeometryBytes} from '../cost/retained-geometry-bytes.ts';
import type {CacheOwner, MapResourceBudget} from '../types.ts';
import type {PreparedBuildingPart} from './building-part-mesh.ts';

/** Of parts and roofs together. A view from above holds thousands, and every refresh goes through all of them. */
const MOST_ENTRIES = 16_384;
export const MOST_BUILDING_CACHE_BYTES = 64 * 1_048_576;

/** The overlays that higher neighbours leave on one roof. */
export interface RoofLighting {
  vertices: Float32Array<ArrayBuffer>;
  roofContactTriangles: number;
  roofKeyShadowTriangles: number;
}

export interface BuildingGeometryCacheStats {
  capacity: number;
  parts: number;
  roofs: number;
  partHits: number;
  partMisses: number;
  roofHits: number;
  roofMisses: number;
  bytes: number;
  maxBytes: number;
}

export interface BuildingGeometryCache {
  getPart(key: string): PreparedBuildingPart | undefined;
  putPart(key: string, part: PreparedBuildingPart): void;
  getRoof(key: string): RoofLighting | undefined;
  putRoof(key: string, roof: RoofLighting): void;
  clear(): void;
  destroy(): void;
  stats(): BuildingGeometryCacheStats;
}

interface CacheOptions {
  maxBytes?: number;
  resourceBudget?: MapResourceBudget | null;
}

/**
 * Prepared parts and roof lighting, least recently used first to go. Each has a share of its own, so that a burst of
 * new parts leaves the lighting of the same view alone.
 */
export function buildingMaterialGeometryCache(
  capacity = MOST_ENTRIES,
  {maxBytes: wanted, resourceBudget}: CacheOptions = {},
): BuildingGeometryCache {
  const most = Math.floor((Number.isInteger(capacity) ? clamp(capacity, 2, MOST_ENTRIES) : MOST_ENTRIES) / 2);
  const maxBytes = byteLimit(wanted);
  const owner = resourceBudget?.cacheOwner('building-material');
  const parts = new Store<PreparedBuildingPart>('part', most, Math.floor(maxBytes * 0.75), owner);
  const roofs = new Store<RoofLighting>('roof', most, Math.floor(maxBytes * 0.25), owner);

  const clear = () => {
    parts.clear();
    roofs.clear();
  };
  return {
    getPart: key => parts.get(key),
    putPart: (key, part) => parts.put(key, part),
    getRoof: key => roofs.get(key),
    putRoof: (key, roof) => roofs.put(key, roof),
    clear,
    destroy() {
      clear();
      owner?.destroy();
    },
    stats: () => ({
      capacity: 2 * most,
      parts: parts.size,
      roofs: roofs.size,
      partHits: parts.hits,
      partMisses: parts.misses,
      roofHits: roofs.hits,
      roofMisses: roofs.misses,
      bytes: parts.bytes + roofs.bytes,
      maxBytes,
    }),
  };
}

function byteLimit(wanted: number | undefined): number {
  if (wanted === 0) return 0;
  const isStated = wanted !== undefined && Number.isFinite(wanted);
  return isStated ? clamp(Math.floor(wanted), 256, MOST_BUILDING_CACHE_BYTES) : MOST_BUILDING_CACHE_BYTES;
}

class Store<Value> {
  hits = 0;
  misses = 0;
  bytes = 0;
  /** In order of use, oldest first. */
  readonly #entries = new Map<string, {value: Value; weight: number}>();

  constructor(
    readonly name: string,
    readonly most: number,
    readonly maxBytes: number,
    readonly owner: CacheOwner | undefined,
  ) {}

  get size(): number {
    return this.#entries.size;
  }

  get(key: string): Value | undefined {
    const entry = this.#entries.get(key);
    if (!entry) {
      this.misses++;
      return undefined;
    }
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    this.owner?.touch(this.#nameOf(key));
    this.hits++;
    return entry.value;
  }

  /** What cannot be kept is left out; an older value under the key is gone in any case. */
  put(key: string, value: Value): void {
    const weight = retainedGeometryBytes(value) + 2 * key.length;
    this.#release(key);
    if (weight > this.maxBytes) return;
    if (this.owner && !this.owner.admit(this.#nameOf(key), weight, () => this.#forget(key))) return;

    this.#entries.set(key, {value, weight});
    this.bytes += weight;
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= this.most && this.bytes <= this.maxBytes) break;
      this.#release(oldest);
    }
  }

  clear(): void {
    for (const key of [...this.#entries.keys()]) this.#release(key);
    this.hits = 0;
    this.misses = 0;
  }

  /** Both stores share one owner. */
  #nameOf(key: string): string {
    return `${this.name}:${key}`;
  }

  #release(key: string): void {
    if (this.#forget(key)) this.owner?.release(this.#nameOf(key));
  }

  #forget(key: string): boolean {
    this.bytes -= this.#entries.get(key)?.weight ?? 0;
    return this.#entries.delete(key);
  }
}
