/*
 * Compiles building mesh requests in a worker with one compiler kept between messages; a reply
 * without geometry is posted with nothing to transfer.
 */
import {buildingMeshCompiler} from '../../passenger/active/buildings/building-mesh-compiler.ts';
import type {BuildingMeshRequest} from '../../passenger/active/buildings/building-mesh-jobs.ts';

const compile = buildingMeshCompiler();

addEventListener('message', ({data}: MessageEvent<BuildingMeshRequest>) => {
  const reply = compile(data);
  // The vertices are handed over, not copied.
  postMessage(reply, {transfer: 'geometry' in reply ? [reply.geometry.vertices.buffer] : []});
});
