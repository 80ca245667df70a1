/*
 * Turns each request into a reply with a mesh or an error text, with one geometry cache shared by
 * all requests. The first accepted request fixes the size of that cache.
 */
import {
  type BuildingGeometryCache,
  buildingMaterialGeometryCache,
  MOST_BUILDING_CACHE_BYTES,
} from './building-material-cache.ts';
import {buildingMaterialGeometry} from './building-material-geometry.ts';
import type {BuildingMeshReply, BuildingMeshRequest} from './building-mesh-jobs.ts';

/** Answers requests within the mesh worker, and keeps what it has prepared for the next ones. */
export function buildingMeshCompiler(): (request: BuildingMeshRequest) => BuildingMeshReply {
  let cache: BuildingGeometryCache | undefined;
  let quota: number | undefined;

  return ({id, features, options, cacheBudgetBytes = MOST_BUILDING_CACHE_BYTES}) => {
    try {
      const isPossible = Number.isSafeInteger(cacheBudgetBytes) && cacheBudgetBytes >= 0;
      // The first request is compared with itself and passes; after one of 16 MiB, a request for
      // 32 MiB throws.
      if (
        !isPossible ||
        cacheBudgetBytes > MOST_BUILDING_CACHE_BYTES ||
        (quota ?? cacheBudgetBytes) !== cacheBudgetBytes
      ) {
        throw new Error('Invalid building worker cache quota');
      }
      // Set only after the check, so a rejected first request fixes nothing.
      quota = cacheBudgetBytes;
      cache ??= buildingMaterialGeometryCache(undefined, {maxBytes: quota});

      const start = performance.now();
      const geometry = buildingMaterialGeometry(features, cache, options);
      return {id, geometry, cache: cache.stats(), buildMs: performance.now() - start};
    } catch (error) {
      // Failures travel as replies, because the page matches them to its job by `id`.
      return {id, error: (error instanceof Error && error.message) || 'Building mesh preparation failed'};
    }
  };
}
