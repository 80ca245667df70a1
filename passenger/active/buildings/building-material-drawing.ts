import {linkProgram} from '../layer/gl-program.ts';
import {GRAPHITE_LIGHT, graphiteDiffuseCoefficients, graphiteMaterials} from '../style/graphite-materials.ts';
import type {DrawableBatch} from './building-material-batch.ts';
import {BUILDING_VERTEX_SHADER, buildingFragmentShader, surfacesOf} from './building-material-shaders.ts';
import {BUILDING_MATERIAL_STRIDE} from './building-part-mesh.ts';

const ATTRIBUTES = [3, 3, 1, 1, 1]; // floats of a vertex, by location
const AGE = 5; // the location after them
const FADE_MS = 160;

const UNIFORMS = [
  'matrix',
  'batchAge',
  'light',
  'eye',
  'diffuseAB',
  'cityView',
  'detailWeight',
  'themeWeight',
] as const;

interface Options {
  /** New parts ease in. */
  smoothStreaming: boolean;
  operationalDriver: boolean;
  passengerDaylight: boolean;
}

interface BuildingFrame {
  /** Local metres to clip space. */
  matrix: Float32Array;
  eye: Float32Array;
  depthView: Float32Array;
  detailWeight: number;
  theme: number;
}

/** Towards the light, in local metres. */
const LIGHT = (() => {
  const azimuth = (GRAPHITE_LIGHT.azimuth * Math.PI) / 180;
  const polar = (GRAPHITE_LIGHT.polar * Math.PI) / 180;
  return [Math.sin(azimuth) * Math.sin(polar), -Math.cos(azimuth) * Math.sin(polar), Math.cos(polar)];
})();

/** The coat on the GPU: one program and one buffer, which always holds one whole batch. */
export class BuildingMaterialDrawing {
  readonly #program: WebGLProgram;
  readonly #uniform: Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>;
  readonly #diffuse: number[];
  #vertexArray: WebGLVertexArrayObject | null = null;
  #vertices: WebGLBuffer | null = null;
  /** How old each vertex's part was at the upload, a byte each; only where new parts ease in. */
  #ages: WebGLBuffer | null = null;
  /** When the parts of the present batch were first uploaded. */
  #firstSeen = new Map<string, number>();
  #uploaded = 0;
  #isFading = false;

  /** Fails, and leaves nothing behind, when the driver refuses. */
  constructor(gl: WebGL2RenderingContext, {smoothStreaming, operationalDriver, passengerDaylight}: Options) {
    const surfaces = surfacesOf(graphiteMaterials(operationalDriver));
    this.#diffuse = surfaces.flatMap(({roughness}) => [...graphiteDiffuseCoefficients(roughness)]);
    this.#program = linkProgram(
      gl,
      'Building material',
      BUILDING_VERTEX_SHADER,
      buildingFragmentShader(surfaces, passengerDaylight),
      'Building material shader link failed',
    );
    const locations = UNIFORMS.map(name => [name, gl.getUniformLocation(this.#program, name)]);
    this.#uniform = Object.fromEntries(locations);

    const before = [gl.getParameter(gl.VERTEX_ARRAY_BINDING), gl.getParameter(gl.ARRAY_BUFFER_BINDING)];
    try {
      this.#makeBuffers(gl, smoothStreaming);
    } catch (failure) {
      this.release(gl);
      throw failure;
    } finally {
      gl.bindVertexArray(before[0]);
      gl.bindBuffer(gl.ARRAY_BUFFER, before[1]);
    }
  }

  #makeBuffers(gl: WebGL2RenderingContext, smoothStreaming: boolean): void {
    this.#vertexArray = gl.createVertexArray();
    this.#vertices = gl.createBuffer();
    if (!this.#vertexArray || !this.#vertices) throw new Error('Building material buffer allocation failed');
    gl.bindVertexArray(this.#vertexArray);
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#vertices);
    let offset = 0;
    for (const [location, floats] of ATTRIBUTES.entries()) {
      gl.enableVertexAttribArray(location);
      gl.vertexAttribPointer(location, floats, gl.FLOAT, false, BUILDING_MATERIAL_STRIDE * 4, offset);
      offset += floats * 4;
    }
    if (!smoothStreaming) return;
    this.#ages = gl.createBuffer();
    if (!this.#ages) throw new Error('Building material admission buffer allocation failed');
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#ages);
    gl.enableVertexAttribArray(AGE);
    gl.vertexAttribPointer(AGE, 1, gl.UNSIGNED_BYTE, true, 1, 0);
  }

  /** Replaces the batch on the GPU; answers how many bytes there are for the fade. */
  upload(gl: WebGL2RenderingContext, batch: DrawableBatch, vertices: Float32Array, now: number): number {
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#vertices);
    gl.bufferData(gl.ARRAY_BUFFER, vertices, gl.DYNAMIC_DRAW);
    if (!this.#ages) return 0;

    const firstSeen = new Map(batch.keys.map(key => [key, this.#firstSeen.get(key) ?? now]));
    const ages = new Uint8Array(batch.count);
    this.#isFading = false;
    for (const {keyIndex, first, count} of [...batch.partRanges, ...batch.roofRanges]) {
      const seen = firstSeen.get(batch.keys[keyIndex] ?? '') ?? now;
      const age = Math.min(255, Math.floor(((now - seen) * 255) / FADE_MS));
      ages.fill(age, first, first + count);
      this.#isFading ||= age < 255;
    }
    this.#firstSeen = firstSeen;
    this.#uploaded = now;
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#ages);
    gl.bufferData(gl.ARRAY_BUFFER, ages, gl.DYNAMIC_DRAW);
    return ages.length;
  }

  /** Answers whether parts are still easing in, so that another frame is due. By day nothing eases. */
  draw(gl: WebGL2RenderingContext, frame: BuildingFrame, ranges: DrawableBatch['ranges'], now: number): boolean {
    const uniform = this.#uniform;
    const age = this.#isFading ? Math.min(1, (now - this.#uploaded) / FADE_MS) : 1;
    if (age >= 1) this.#isFading = false;
    const eases = this.#isFading && frame.theme < 1;

    gl.useProgram(this.#program);
    gl.bindVertexArray(this.#vertexArray);
    gl.uniform1f(uniform.batchAge, age);
    gl.uniformMatrix4fv(uniform.matrix, false, frame.matrix);
    gl.uniform1f(uniform.detailWeight, frame.detailWeight);
    gl.uniform1f(uniform.themeWeight, frame.theme);
    gl.uniform3fv(uniform.eye, frame.eye);
    gl.uniform3fv(uniform.light, LIGHT);
    gl.uniform4fv(uniform.diffuseAB, this.#diffuse);
    gl.uniform4fv(uniform.cityView, frame.depthView);

    // The renderer's own volumes lie beneath, and theirs is the depth.
    gl.enable(gl.DEPTH_TEST);
    gl.depthFunc(gl.LEQUAL);
    gl.depthMask(false);
    gl.disable(gl.CULL_FACE);
    gl.disable(gl.STENCIL_TEST);
    gl.disable(gl.SCISSOR_TEST);
    gl.colorMask(true, true, true, true);
    if (frame.detailWeight >= 1 && !eases) {
      gl.disable(gl.BLEND);
    } else {
      gl.enable(gl.BLEND);
      gl.blendEquation(gl.FUNC_ADD);
      gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    }
    gl.enable(gl.POLYGON_OFFSET_FILL);
    gl.polygonOffset(-1, -1);
    for (const {first, count} of ranges) gl.drawArrays(gl.TRIANGLES, first, count);
    return eases;
  }

  release(gl: WebGL2RenderingContext): void {
    gl.deleteBuffer(this.#ages);
    gl.deleteBuffer(this.#vertices);
    gl.deleteVertexArray(this.#vertexArray);
    gl.deleteProgram(this.#program);
  }
}
