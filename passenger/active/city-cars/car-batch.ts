import {INSTANCE_FLOATS} from './city-car-instances.ts';
import {CITY_CAR_VERTEX_FLOATS, type FleetMesh} from './fleet-mesh.ts';

/** A mesh on the graphics card, ready to be drawn for a run of cars. */
export interface CarBatch {
  vertexArray: WebGLVertexArrayObject;
  buffers: [vertices: WebGLBuffer, indices: WebGLBuffer];
  count: number;
  /** The car with which a draw begins now: drawing always starts at the first instance, so the array itself moves. */
  start: number;
}

/** Null when the card has no room for it. */
export function createBatch(gl: WebGL2RenderingContext, mesh: FleetMesh, cars: WebGLBuffer): CarBatch | null {
  const vertexArray = gl.createVertexArray();
  const vertices = gl.createBuffer();
  const indices = gl.createBuffer();
  if (!vertexArray || !vertices || !indices) {
    gl.deleteVertexArray(vertexArray);
    gl.deleteBuffer(vertices);
    gl.deleteBuffer(indices);
    return null;
  }
  gl.bindVertexArray(vertexArray);
  gl.bindBuffer(gl.ARRAY_BUFFER, vertices);
  gl.bufferData(gl.ARRAY_BUFFER, mesh.vertices, gl.STATIC_DRAW);
  gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, indices);
  gl.bufferData(gl.ELEMENT_ARRAY_BUFFER, mesh.indices, gl.STATIC_DRAW);
  for (const [location, size, first] of [
    [0, 3, 0],
    [1, 3, 3],
    [2, 4, 6],
  ] as const) {
    gl.enableVertexAttribArray(location);
    gl.vertexAttribPointer(location, size, gl.FLOAT, false, CITY_CAR_VERTEX_FLOATS * 4, first * 4);
  }
  for (const location of [3, 4]) {
    gl.enableVertexAttribArray(location);
    gl.vertexAttribDivisor(location, 1);
  }
  bindInstances(gl, cars, 0);
  return {vertexArray, buffers: [vertices, indices], count: mesh.indices.length, start: 0};
}

function bindInstances(gl: WebGL2RenderingContext, cars: WebGLBuffer, start: number) {
  const stride = INSTANCE_FLOATS * 4;
  gl.bindBuffer(gl.ARRAY_BUFFER, cars);
  gl.vertexAttribPointer(3, 3, gl.FLOAT, false, stride, start * stride);
  gl.vertexAttribPointer(4, 4, gl.FLOAT, false, stride, start * stride + 12);
}

/** Makes this mesh the one to draw, beginning with the car at `start`. */
export function bindBatch(gl: WebGL2RenderingContext, batch: CarBatch, cars: WebGLBuffer, start: number): void {
  gl.bindVertexArray(batch.vertexArray);
  if (batch.start === start) return;
  bindInstances(gl, cars, start);
  batch.start = start;
}

export function deleteBatch(gl: WebGL2RenderingContext, batch: CarBatch | null): void {
  if (!batch) return;
  gl.deleteVertexArray(batch.vertexArray);
  for (const buffer of batch.buffers) gl.deleteBuffer(buffer);
}
