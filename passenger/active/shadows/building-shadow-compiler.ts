import type {ShadowLod} from './building-shadow-lod.ts';
import {
  buildingShadowMaterialGeometryCache,
  type ShadowCoverageBatch,
  type ShadowGroup,
  type ShadowMeshCacheOptions,
  type ShadowMeshMetrics,
} from './shadow-coverage-mesh.ts';

/*
 * What page and worker say to each other, and the worker's own work: meshes of whole views, of which it keeps each
 * caster's part for the next one.
 */

export interface KeyedShadowGroup {
  /** Of the caster; a worker has no other way to know it again. */
  key: string;
  collection: ShadowGroup;
}

export interface GroundShadowRequest {
  id: number;
  groups: readonly KeyedShadowGroup[];
  lod: ShadowLod;
  /** The same in every request to one worker. */
  cacheBudgetBytes?: number;
}

export interface GroundShadowMesh {
  geometry: ShadowCoverageBatch;
  cache: ShadowMeshMetrics;
  buildMs: number;
}

export type GroundShadowReply = ({id: number; error?: undefined} & GroundShadowMesh) | {id?: number; error: string};

export interface ShadowMeshCompiler {
  prepare(request: Pick<GroundShadowRequest, 'groups' | 'lod'>): GroundShadowMesh;
  stats(): ShadowMeshMetrics;
  clear(): void;
}

export function buildingShadowMeshCompiler(options: ShadowMeshCacheOptions = {}): ShadowMeshCompiler {
  const cache = buildingShadowMaterialGeometryCache(options);
  return {
    prepare({groups, lod}) {
      const started = performance.now();
      const geometry = cache.build(
        groups.map(({collection}) => collection),
        lod,
        {keys: groups.map(({key}) => key)},
      );
      return {geometry, cache: cache.metrics(), buildMs: performance.now() - started};
    },
    stats: () => cache.metrics(),
    clear: () => cache.clear(),
  };
}
