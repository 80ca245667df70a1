/*
 * Prepares ground shadow meshes in a worker and answers each request with a mesh or an error text.
 * The first request with a valid cache quota creates the compiler, which later requests share, so
 * they must bring the same quota. The quota is checked first, then the snapshot, and then the mesh
 * is prepared.
 */
import {
  buildingShadowMeshCompiler,
  type GroundShadowReply,
  type GroundShadowRequest,
  type ShadowMeshCompiler,
} from '../../passenger/active/shadows/building-shadow-compiler.ts';
import {SHADOW_LODS} from '../../passenger/active/shadows/building-shadow-lod.ts';
import {SHADOW_MESH_CACHE_BYTES} from '../../passenger/active/shadows/shadow-coverage-mesh.ts';

export {buildingShadowMeshCompiler};

const MAX_GROUPS = 1200;

/** Answers requests one after the other; a bad one is answered too and leaves the worker as it was. */
export function shadowMeshService(): (request: GroundShadowRequest) => GroundShadowReply {
  let compiler: ShadowMeshCompiler | null = null;
  let quota = 0;

  function compilerFor(bytes: number): ShadowMeshCompiler {
    const isQuota = Number.isSafeInteger(bytes) && bytes >= 0 && bytes <= SHADOW_MESH_CACHE_BYTES;
    // After a first request with 1000 bytes, one with 2000 throws here, and the quota and compiler
    // stay as they were.
    if (!isQuota || (compiler && bytes !== quota)) throw new Error('Invalid ground shadow worker cache quota');
    quota = bytes;
    compiler ??= buildingShadowMeshCompiler({maxBytes: bytes});
    return compiler;
  }

  return request => {
    // The fallback object lets a null request through to the try block, where it fails and is
    // answered without an id.
    const {id, cacheBudgetBytes = SHADOW_MESH_CACHE_BYTES} = request ?? {};
    try {
      const ready = compilerFor(cacheBudgetBytes);
      if (!isSnapshot(request)) throw new Error('Invalid ground shadow preparation snapshot');
      return {id, ...ready.prepare(request)};
    } catch (failure) {
      const error = (failure instanceof Error && failure.message) || 'Ground shadow preparation failed';
      return {...(id !== undefined && {id}), error};
    }
  };
}

/**
 * Exactly 1200 groups pass and 1201 don't; an empty list is valid.
 */
function isSnapshot({groups, lod}: GroundShadowRequest): boolean {
  return (
    Array.isArray(groups) &&
    groups.length <= MAX_GROUPS &&
    groups.every(group => typeof group?.key === 'string' && Object(group.collection).type === 'FeatureCollection') &&
    SHADOW_LODS.some(({key}) => key === lod?.key) &&
    SHADOW_LODS.some(({cornerSegments}) => cornerSegments === lod.cornerSegments)
  );
}

// Elsewhere, as in a test, this module only offers its functions.
if (typeof document === 'undefined' && typeof self !== 'undefined' && typeof self.postMessage === 'function') {
  // One service for the worker's whole life, so its compiler is kept from message to message.
  const answer = shadowMeshService();
  self.addEventListener('message', ({data}: MessageEvent<GroundShadowRequest>) => {
    const reply = answer(data);
    // The cache keeps meshes of its own, so this one may leave for good.
    const moved = reply.error === undefined ? [reply.geometry.vertices.buffer] : [];
    self.postMessage(reply, {transfer: moved});
  });
}
