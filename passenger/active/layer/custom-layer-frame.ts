import {mat4, type ReadonlyMat4} from 'gl-matrix';
import {glParameter} from './followed-state.ts';
import {BUILDING_MATERIAL_ORIGIN, BUILDING_MATERIAL_UNITS, BUILDING_MATERIAL_WORLD} from './local-metre-frame.ts';

/*
 * How a layer draws its local metres inside the renderer's frame. On each frame a pass asks for the height units of
 * the map's centre, the clip matrix and, where it lights, the eye; then it saves the GPU state, draws, and restores
 * the state even when drawing throws. Layers hand in their own arrays, so that nothing is allocated.
 */

export {graphiteDiffuseCoefficients as buildingRoughDiffuseCoefficients} from '../style/graphite-materials.ts';

const EARTH_RADIUS = 6_371_008.8;

/**
 * Web Mercator units in a metre of height. The renderer raises its own volumes by this scale, which is not quite the
 * frame's horizontal one, so walls of both meet at the same height.
 */
export function buildingMaterialHeightUnits(latitude = BUILDING_MATERIAL_ORIGIN[1]): number | null {
  if (!Number.isFinite(latitude) || Math.abs(latitude) > 85) return null;
  return 1 / (2 * Math.PI * EARTH_RADIUS * Math.cos((latitude * Math.PI) / 180));
}

/** Local metres to the Web Mercator world; only its height scale changes. */
const LOCAL_TO_WORLD = new Float64Array(16);
LOCAL_TO_WORLD[0] = BUILDING_MATERIAL_UNITS;
LOCAL_TO_WORLD[5] = BUILDING_MATERIAL_UNITS;
LOCAL_TO_WORLD[12] = BUILDING_MATERIAL_WORLD[0];
LOCAL_TO_WORLD[13] = BUILDING_MATERIAL_WORLD[1];
LOCAL_TO_WORLD[15] = 1;

/**
 * Local metres to clip space, from the frame's main matrix. The product is made in 64 bits and stays in `scratch` for
 * every further computation; `output` is its rounded copy for the shader.
 */
export function buildingMaterialViewMatrix<Output extends Float32Array | Float64Array = Float32Array>(
  matrix: ReadonlyMat4 | null | undefined,
  output: Output = new Float32Array(16) as Output,
  scratch: Float64Array = new Float64Array(16),
  heightUnits: number | null = buildingMaterialHeightUnits(),
): Output | null {
  if (!isMatrix(matrix) || heightUnits === null || !(heightUnits > 0 && heightUnits < Infinity)) return null;
  LOCAL_TO_WORLD[10] = heightUnits;
  mat4.multiply(scratch, matrix, LOCAL_TO_WORLD);
  output.set(scratch);
  return isMatrix(output) ? output : null;
}

/**
 * The camera's place in local metres. `projection` is the frame's camera projection, `localClip` the 64-bit product of
 * the clip matrix. `camera` then holds the camera's axes and eye.
 */
export function buildingMaterialEyePosition<Output extends Float32Array | Float64Array = Float32Array>(
  projection: ReadonlyMat4 | null | undefined,
  localClip: ReadonlyMat4 | null | undefined,
  output: Output = new Float32Array(3) as Output,
  view: Float64Array = new Float64Array(16),
  camera: Float64Array = new Float64Array(16),
): Output | null {
  if (!isMatrix(projection) || !isMatrix(localClip) || !mat4.invert(view, projection)) return null;
  mat4.multiply(view, view, localClip);
  if (!mat4.invert(camera, view)) return null;
  const scale = camera[15] ?? 0;
  if (!Number.isFinite(scale) || Math.abs(scale) < 1e-12) return null;
  for (let axis = 0; axis < 3; axis++) {
    const metres = (camera[12 + axis] ?? Number.NaN) / scale;
    output[axis] = metres;
    if (!Number.isFinite(metres)) return null;
  }
  return output;
}

function isMatrix(matrix: ReadonlyMat4 | null | undefined): matrix is ReadonlyMat4 {
  if (matrix?.length !== 16) return false;
  for (let i = 0; i < 16; i++) if (!Number.isFinite(matrix[i])) return false;
  return true;
}

/** What a city pass may change. A field is undefined where the context does not know it, and is then left alone. */
interface GlState {
  program?: WebGLProgram | null;
  vao?: WebGLVertexArrayObject | null;
  buffer?: WebGLBuffer | null;
  blend?: boolean;
  depth?: boolean;
  cull?: boolean;
  offset?: boolean;
  stencil?: boolean;
  scissor?: boolean;
  depthMask?: boolean;
  depthFunc?: GLenum;
  colorMask?: [boolean, boolean, boolean, boolean];
  offsetFactor?: number;
  offsetUnits?: number;
  equationRGB?: GLenum;
  equationAlpha?: GLenum;
  srcRGB?: GLenum;
  dstRGB?: GLenum;
  srcAlpha?: GLenum;
  dstAlpha?: GLenum;
}

export function saveBuildingMaterialGlState(gl: WebGL2RenderingContext): GlState {
  const value = (name: GLenum | undefined) => (name === undefined ? undefined : (glParameter(gl, name) as never));
  const enabled = (name: GLenum | undefined) => (name === undefined ? undefined : gl.isEnabled?.(name));
  return {
    program: value(gl.CURRENT_PROGRAM),
    vao: value(gl.VERTEX_ARRAY_BINDING),
    buffer: value(gl.ARRAY_BUFFER_BINDING),
    blend: enabled(gl.BLEND),
    depth: enabled(gl.DEPTH_TEST),
    cull: enabled(gl.CULL_FACE),
    offset: enabled(gl.POLYGON_OFFSET_FILL),
    stencil: enabled(gl.STENCIL_TEST),
    scissor: enabled(gl.SCISSOR_TEST),
    depthMask: value(gl.DEPTH_WRITEMASK),
    depthFunc: value(gl.DEPTH_FUNC),
    colorMask: value(gl.COLOR_WRITEMASK),
    offsetFactor: value(gl.POLYGON_OFFSET_FACTOR),
    offsetUnits: value(gl.POLYGON_OFFSET_UNITS),
    equationRGB: value(gl.BLEND_EQUATION_RGB),
    equationAlpha: value(gl.BLEND_EQUATION_ALPHA),
    srcRGB: value(gl.BLEND_SRC_RGB),
    dstRGB: value(gl.BLEND_DST_RGB),
    srcAlpha: value(gl.BLEND_SRC_ALPHA),
    dstAlpha: value(gl.BLEND_DST_ALPHA),
  };
}

export function restoreBuildingMaterialGlState(gl: WebGL2RenderingContext, state: GlState): void {
  if (state.program !== undefined) gl.useProgram(state.program);
  if (state.vao !== undefined) gl.bindVertexArray(state.vao);
  if (state.buffer !== undefined) gl.bindBuffer(gl.ARRAY_BUFFER, state.buffer);
  toggle(gl.BLEND, state.blend);
  toggle(gl.DEPTH_TEST, state.depth);
  toggle(gl.CULL_FACE, state.cull);
  toggle(gl.POLYGON_OFFSET_FILL, state.offset);
  toggle(gl.STENCIL_TEST, state.stencil);
  toggle(gl.SCISSOR_TEST, state.scissor);
  if (state.depthMask !== undefined) gl.depthMask(state.depthMask);
  if (state.depthFunc !== undefined) gl.depthFunc(state.depthFunc);
  if (state.colorMask !== undefined) gl.colorMask(...state.colorMask);

  const {offsetFactor, offsetUnits, equationRGB, equationAlpha, srcRGB, dstRGB, srcAlpha, dstAlpha} = state;
  if (offsetFactor !== undefined && offsetUnits !== undefined) gl.polygonOffset(offsetFactor, offsetUnits);
  if (equationRGB !== undefined && equationAlpha !== undefined) gl.blendEquationSeparate(equationRGB, equationAlpha);
  if (srcRGB !== undefined && dstRGB !== undefined && srcAlpha !== undefined && dstAlpha !== undefined) {
    gl.blendFuncSeparate(srcRGB, dstRGB, srcAlpha, dstAlpha);
  }

  function toggle(capability: GLenum, on: boolean | undefined) {
    if (on === undefined) return;
    if (on) gl.enable(capability);
    else gl.disable(capability);
  }
}
