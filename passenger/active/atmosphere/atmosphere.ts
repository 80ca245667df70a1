import {mat4, type ReadonlyMat4} from 'gl-matrix';
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {smoothUnit} from '../../../shared/clamp.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {restoreBuildingMaterialGlState, saveBuildingMaterialGlState} from '../layer/custom-layer-frame.ts';
import {linkProgram} from '../layer/gl-program.ts';
import {EQUATOR_METRES, mercator} from '../layer/local-metre-frame.ts';
import type {LatLng, RendererMap, SceneLayer, SceneLayerOptions} from '../types.ts';
import {GROUND_HAZE_SHADER, SCREEN_GRADE_SHADER, VERTEX_SHADER} from './atmosphere-shaders.ts';

const HAZE = {strength: 0.12, pitch: 30}; // degrees; a steeper view shows no distance

type Options = Partial<
  Pick<SceneLayerOptions, 'getThemeWeight' | 'screenGrade' | 'vignette' | 'fieldOfView' | 'rendererPass'>
> & {
  /** The city's own surfaces already pale with their distance. */
  isSurfaceAtmosphereReady?(): boolean;
  /** How far they do, 0 to 1; this layer gives way, so that nothing is hazed twice. */
  surfaceAtmosphereWeight?(): number;
};

interface Gpu {
  program: WebGLProgram;
  vertexArray: WebGLVertexArrayObject;
  buffer: WebGLBuffer;
  uniform: Record<Uniform, WebGLUniformLocation | null>;
}

const UNIFORMS = ['strength', 'screenSlope', 'focalRow', 'vignetteWeight', 'inverseView', 'themeWeight'] as const;
type Uniform = (typeof UNIFORMS)[number];

/**
 * Air between the camera and the far city, in one triangle over everything that was drawn before it. With `screenGrade`
 * the night darkens towards the horizon, by the rows of the screen; without it, haze lies on the ground itself.
 */
export function atmosphereLayer(
  onFailure: (failure: unknown) => void = warn,
  {
    isSurfaceAtmosphereReady = () => false,
    surfaceAtmosphereWeight = () => (isSurfaceAtmosphereReady() ? 1 : 0),
    getThemeWeight = () => 0,
    screenGrade,
    vignette = () => true,
    fieldOfView = 40,
    rendererPass = false,
  }: Options = {},
): SceneLayer {
  const focal = Math.tan((fieldOfView * Math.PI) / 360);
  const inverseView = new Float32Array(16);
  const inverse = new Float64Array(16);
  let map: RendererMap | null = null;
  let gpu: Gpu | null = null;

  function strengthOf(shown: RendererMap, theme: number, main: ReadonlyMat4): number {
    if (screenGrade) return screenGrade() ? passengerScreenGrade(shown.getZoom(), shown.getPitch(), theme) : 0;
    const strength = HAZE.strength * (1 - sceneThemeWeight(surfaceAtmosphereWeight()));
    if (!(strength > 0) || !(shown.getPitch() >= HAZE.pitch)) return 0;
    return atmosphericViewMatrix(main, shown.getCenter(), inverseView, inverse) ? strength : 0;
  }

  function draw(
    gl: WebGL2RenderingContext,
    {program, vertexArray, uniform}: Gpu,
    shown: RendererMap,
    {strength, theme}: {strength: number; theme: number},
  ): void {
    gl.useProgram(program);
    gl.bindVertexArray(vertexArray);
    gl.uniform1f(uniform.strength, strength);
    if (screenGrade) {
      const height = shown.getCanvas().height / (shown.getPixelRatio() || 1);
      gl.uniform1f(uniform.screenSlope, focal * Math.tan((shown.getPitch() * Math.PI) / 180));
      gl.uniform1f(uniform.vignetteWeight, vignette() ? 1 : 0);
      gl.uniform1f(uniform.focalRow, passengerGradeFocalRow(shown.getPadding(), height));
    } else {
      gl.uniformMatrix4fv(uniform.inverseView, false, inverseView);
      gl.uniform1f(uniform.themeWeight, theme);
    }
    gl.disable(gl.DEPTH_TEST);
    gl.depthMask(false);
    gl.disable(gl.CULL_FACE);
    gl.disable(gl.STENCIL_TEST);
    gl.disable(gl.SCISSOR_TEST);
    gl.colorMask(true, true, true, true);
    gl.enable(gl.BLEND);
    gl.blendEquation(gl.FUNC_ADD);
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }

  /** For good: another renderer map gets a layer of its own. */
  function leave(gl: WebGL2RenderingContext): void {
    if (gpu) release(gl, gpu);
    gpu = null;
    map = null;
  }

  return {
    id: 'city-atmosphere',
    type: 'custom',
    renderingMode: '2d',

    onAdd(added, gl) {
      try {
        gpu = setUp(gl, screenGrade ? SCREEN_GRADE_SHADER : GROUND_HAZE_SHADER);
        map = added;
      } catch (failure) {
        onFailure(failure);
      }
    },

    render(gl: WebGL2RenderingContext, {defaultProjectionData}: CustomRenderMethodInput) {
      if (!map || !gpu) return;
      const theme = sceneThemeWeight(getThemeWeight());
      const strength = strengthOf(map, theme, defaultProjectionData.mainMatrix);
      if (!(strength > 0)) return;

      // The renderer brings back most of its state itself after a layer of its own frame.
      const state = rendererPass ? null : saveBuildingMaterialGlState(gl);
      const scissor = rendererPass && gl.isEnabled(gl.SCISSOR_TEST);
      try {
        draw(gl, gpu, map, {strength, theme});
      } catch (failure) {
        leave(gl);
        onFailure(failure);
      } finally {
        if (state) restoreBuildingMaterialGlState(gl, state);
        else gl.bindVertexArray(null);
        if (scissor) gl.enable(gl.SCISSOR_TEST);
      }
    },

    onRemove: (_map, gl) => leave(gl),
  };
}

/** How strongly the night is graded, 0 to 1: only close, tilted views have a distance to show, and the day has none. */
export function passengerScreenGrade(zoom: number, pitch: number, themeWeight: number): number {
  if (!Number.isFinite(zoom) || !Number.isFinite(pitch)) return 0;
  return smoothUnit((zoom - 15.9) / 2.1) * smoothUnit((pitch - 14) / 34) * (1 - sceneThemeWeight(themeWeight));
}

/** The row of the point that the camera looks at, -1 at the bottom of the canvas to 1 at its top. */
export function passengerGradeFocalRow({top, bottom}: {top?: number; bottom?: number}, height: number): number {
  const row = ((bottom ?? Number.NaN) - (top ?? Number.NaN)) / height;
  return height > 0 && Number.isFinite(row) ? Math.min(0.38, Math.max(-0.38, row)) : 0;
}

/**
 * From clip space to metres east, south and up of the map's centre; null for what no camera can be. The large numbers
 * of the world are taken off in 64 bits, so that the horizon does not shimmer while a hand moves the map.
 */
export function atmosphericViewMatrix(
  matrix: ReadonlyMat4,
  {lat, lng}: LatLng,
  output: Float32Array = new Float32Array(16),
  inverse: Float64Array = new Float64Array(16),
): Float32Array | null {
  if (matrix.length !== 16 || !Number.isFinite(lng) || !(Math.abs(lat) <= 85)) return null;
  for (let i = 0; i < 16; i++) if (!Number.isFinite(matrix[i])) return null;
  if (!mat4.invert(inverse, matrix)) return null;

  const [x, y] = mercator([lng, lat]);
  const metres = EQUATOR_METRES * Math.cos((lat * Math.PI) / 180);
  for (let column = 0; column < 16; column += 4) {
    const w = inverse[column + 3] ?? 0;
    output[column] = ((inverse[column] ?? 0) - x * w) * metres;
    output[column + 1] = ((inverse[column + 1] ?? 0) - y * w) * metres;
    output[column + 2] = (inverse[column + 2] ?? 0) * metres;
    output[column + 3] = w;
  }
  return output.every(Number.isFinite) ? output : null;
}

function setUp(gl: WebGL2RenderingContext, fragment: string): Gpu {
  const before = {
    vertexArray: gl.getParameter(gl.VERTEX_ARRAY_BINDING),
    buffer: gl.getParameter(gl.ARRAY_BUFFER_BINDING),
  };
  const made: Partial<Gpu> = {};
  try {
    const program = linkProgram(gl, 'Atmosphere', VERTEX_SHADER, fragment, 'Atmosphere shader link failed');
    made.program = program;
    const vertexArray = gl.createVertexArray();
    const buffer = gl.createBuffer();
    Object.assign(made, {vertexArray, buffer});
    if (!vertexArray || !buffer) throw new Error('Atmosphere buffer allocation failed');
    gl.bindVertexArray(vertexArray);
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
    gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
    gl.enableVertexAttribArray(0);
    gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0);
    const uniform = Object.fromEntries(UNIFORMS.map(name => [name, gl.getUniformLocation(program, name)]));
    return {program, vertexArray, buffer, uniform: uniform as Gpu['uniform']};
  } catch (failure) {
    release(gl, made);
    throw failure;
  } finally {
    gl.bindVertexArray(before.vertexArray);
    gl.bindBuffer(gl.ARRAY_BUFFER, before.buffer);
  }
}

function release(gl: WebGL2RenderingContext, {program, vertexArray, buffer}: Partial<Gpu>): void {
  gl.deleteBuffer(buffer ?? null);
  gl.deleteVertexArray(vertexArray ?? null);
  gl.deleteProgram(program ?? null);
}

function warn(failure: unknown): void {
  console.warn('City atmosphere unavailable:', failure instanceof Error ? failure.message : String(failure));
}
