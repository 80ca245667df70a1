import {linkProgram} from '../layer/gl-program.ts';
import {GRAPHITE_LIGHT} from '../style/graphite-materials.ts';
import type {MetreBounds} from './metre-bounds.ts';
import {ROAD_RELIEF_DEPTH, roadReliefDepthWindow, roadReliefPaintKeys} from './pavement-relief.ts';
import {VERTEX} from './surface-mesh.ts';
import {GROUND_PLANE, type WorldSurfaceBatch} from './world-surface-geometry.ts';
import {
  RELIEF_MODE,
  type SurfaceLook,
  worldSurfaceFragmentShader,
  worldSurfaceVertexShader,
} from './world-surface-shaders.ts';

const UNIFORMS = [
  'matrix',
  'eye',
  'light',
  'cityView',
  'detailWeight',
  'themeWeight',
  'reliefDraw',
  'reliefInstance',
  'reliefDepth',
  'reliefPaint',
  'coverageBounds',
] as const;

const FLOAT = 4; // bytes
const STRIDE = VERTEX * FLOAT;

/** Ribbons with an edge of their own; counts of vertices. */
interface KerbRange {
  readonly start: number;
  readonly count: number;
  /** The first carriageway within the range. */
  readonly roadStart: number;
}

/** A batch on its way to the GPU: its vertices, then the rims of its kerbed range. */
export interface SurfaceUpload {
  readonly data: Float32Array;
  readonly count: number;
  readonly kerbs: KerbRange;
  readonly vertexBytes: number;
  readonly bounds: MetreBounds;
}

export interface SurfaceFrame {
  readonly matrix: Float32Array;
  readonly eye: Float32Array;
  readonly depthView: Float32Array;
  readonly detail: number;
  readonly theme: number;
  /** The renderer's depth range, where this is the first thing that stands in the depth buffer. */
  readonly depthRange: ArrayLike<number> | null;
}

type SetMode = (mode: number, bias?: number) => void;

/** The instances of a ribbon, by what they draw. */
const CASINGS = {first: 0, count: 2};
const GUTTERS = {first: 2, count: 2};
const INSIDES = {first: 4, count: 1};
const WALKWAYS = {first: 5, count: 1};
const RIBBONS = {first: 6, count: 1};

/** The ground on the GPU. */
export class SurfaceDrawing {
  readonly #program: WebGLProgram;
  readonly #ground: WebGLVertexArrayObject;
  /** Null where kerbs can't be drawn: their ribbons are then plain ones. */
  readonly #kerbed: WebGLVertexArrayObject | null;
  readonly #buffer: WebGLBuffer;
  readonly #uniform: Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>;
  readonly #regional: boolean;
  readonly #hasOwnership: boolean;
  #count = 0;
  #kerbs: KerbRange = {start: 0, count: 0, roadStart: 0};
  #bounds: MetreBounds = {west: 0, east: 0, north: 0, south: 0};

  /** Fails, and leaves nothing behind, when the driver refuses. */
  constructor(gl: WebGL2RenderingContext, look: SurfaceLook) {
    this.#program = linkProgram(
      gl,
      'City surface',
      worldSurfaceVertexShader(look),
      worldSurfaceFragmentShader(look),
      'City surface shader link failed',
    );
    const ground = gl.createVertexArray();
    const buffer = gl.createBuffer();
    if (!ground || !buffer) {
      gl.deleteBuffer(buffer);
      gl.deleteVertexArray(ground);
      gl.deleteProgram(this.#program);
      throw new Error('City surface geometry allocation failed');
    }
    this.#ground = ground;
    this.#buffer = buffer;
    this.#kerbed = look.relief && typeof gl.drawArraysInstanced === 'function' ? gl.createVertexArray() : null;
    this.#regional = look.regional;
    const locations = UNIFORMS.map(name => [name, gl.getUniformLocation(this.#program, name)]);
    this.#uniform = Object.fromEntries(locations);
    // A coarser depth buffer can't tell the keys apart.
    this.#hasOwnership = this.#uniform.reliefDepth !== null && Number(gl.getParameter(gl.DEPTH_BITS)) >= 24;
    gl.bindVertexArray(ground);
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
    pointTo(gl, 0, 3, 0);
    pointTo(gl, 1, 1, 3 * FLOAT);
  }

  /** Packs a batch for `upload`. */
  pack({vertices, edges, reliefStart, roadStart}: WorldSurfaceBatch, bounds: MetreBounds): SurfaceUpload {
    const count = vertices.length / VERTEX;
    const hasKerbs = this.#kerbed !== null && edges.length > 0;
    const kerbs = hasKerbs
      ? {start: reliefStart, count: edges.length / VERTEX, roadStart}
      : {start: count, count: 0, roadStart: 0};
    let data = vertices;
    if (hasKerbs) {
      data = new Float32Array(vertices.length + edges.length);
      data.set(vertices);
      data.set(edges, vertices.length);
    }
    return {data, count, kerbs, vertexBytes: vertices.byteLength, bounds};
  }

  upload(gl: WebGL2RenderingContext, {data, count, kerbs, vertexBytes, bounds}: SurfaceUpload): void {
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#buffer);
    gl.bufferData(gl.ARRAY_BUFFER, data, gl.DYNAMIC_DRAW);
    if (kerbs.count) {
      gl.bindVertexArray(this.#kerbed);
      pointTo(gl, 0, 3, kerbs.start * STRIDE);
      pointTo(gl, 1, 1, kerbs.start * STRIDE + 3 * FLOAT);
      pointTo(gl, 2, 4, vertexBytes);
    }
    this.#count = count;
    this.#kerbs = kerbs;
    this.#bounds = bounds;
  }

  draw(gl: WebGL2RenderingContext, frame: SurfaceFrame): void {
    if (!this.#count) return;
    const kerbed = this.#kerbs.count > 0;
    const isFading = frame.detail < 1;
    const window = (kerbed || isFading) && this.#hasOwnership ? roadReliefDepthWindow(frame.depthRange) : null;
    try {
      gl.useProgram(this.#program);
      gl.bindVertexArray(this.#ground);
      this.#send(gl, frame);
      // The coat replaces the flat surfaces and comes before every volume: nothing drawn so far may hide it.
      for (const test of [gl.DEPTH_TEST, gl.CULL_FACE, gl.STENCIL_TEST, gl.SCISSOR_TEST]) gl.disable(test);
      gl.depthMask(false);
      gl.colorMask(true, true, true, true);
      gl.blendEquation(gl.FUNC_ADD);
      gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
      if (isFading || this.#regional) gl.enable(gl.BLEND);
      else gl.disable(gl.BLEND);

      const uniform = this.#uniform;
      const [strongest, weakest] = window ?? [0, 1];
      const mode: SetMode = (value, bias = 0) => gl.uniform4f(uniform.reliefDepth, strongest, weakest, bias, value);
      gl.vertexAttrib4f(2, 0, 0, 0, 0);
      mode(RELIEF_MODE.shade);
      if (window) {
        gl.enable(gl.DEPTH_TEST);
        gl.depthFunc(gl.ALWAYS);
        gl.depthMask(true);
        gl.depthRange(0, 1);
      }
      if (window && isFading) this.#drawGroundOnce(gl, mode);
      else this.#drawGround(gl);
      if (!kerbed) return;

      gl.enable(gl.BLEND);
      gl.bindVertexArray(this.#kerbed);
      gl.uniform1f(uniform.reliefDraw, 1);
      if (window) this.#drawOwned(gl, mode);
      else this.#drawInOrder(gl);
    } finally {
      const {depthRange} = frame;
      if (window && depthRange) gl.depthRange(depthRange[0] ?? 0, depthRange[1] ?? 1);
    }
  }

  /** Everything without an edge of its own; `count` leaves out what is painted later. */
  #drawGround(gl: WebGL2RenderingContext, count = this.#kerbs.start): void {
    gl.uniform1f(this.#uniform.reliefDraw, 0);
    gl.drawArrays(gl.TRIANGLES, 0, count);
  }

  /**
   * While the coat fades in, the renderer's ground shines through. Of the surfaces that lie over each other only the
   * uppermost may then be seen: otherwise streets turn pale half-way, and tiles show where they overlap.
   */
  #drawGroundOnce(gl: WebGL2RenderingContext, mode: SetMode): void {
    const paint = (first: number, step: number) => gl.uniform2f(this.#uniform.reliefPaint, first, step);
    const step = 0.9 / Math.max(1, this.#kerbs.start / 3);
    gl.colorMask(false, false, false, false);
    mode(RELIEF_MODE.paintKeys);
    paint(0, step);
    this.#drawGround(gl);
    if (this.#kerbs.count) {
      gl.bindVertexArray(this.#kerbed);
      gl.uniform1f(this.#uniform.reliefDraw, 1);
      paint(1, 0);
      this.#drawRibbons(gl, 'walkways', WALKWAYS);
      this.#drawRibbons(gl, 'roads', RIBBONS);
      gl.bindVertexArray(this.#ground);
    }

    gl.colorMask(true, true, true, true);
    gl.depthMask(false);
    gl.depthFunc(gl.LEQUAL);
    mode(RELIEF_MODE.paint, ROAD_RELIEF_DEPTH.bias);
    paint(0, step);
    this.#drawGround(gl);

    // The plain lies under all of it and leaves the depth as if nothing had been there.
    gl.colorMask(false, false, false, false);
    gl.depthMask(true);
    gl.depthFunc(gl.ALWAYS);
    mode(RELIEF_MODE.shade);
    this.#drawGround(gl, GROUND_PLANE);
    gl.colorMask(true, true, true, true);
  }

  #send(gl: WebGL2RenderingContext, {matrix, eye, depthView, detail, theme}: SurfaceFrame): void {
    const uniform = this.#uniform;
    const {west, north, east, south} = this.#bounds;
    if (uniform.coverageBounds) gl.uniform4f(uniform.coverageBounds, west, north, east, south);
    gl.uniformMatrix4fv(uniform.matrix, false, matrix);
    gl.uniform3fv(uniform.eye, eye);
    gl.uniform1f(uniform.detailWeight, detail);
    gl.uniform1f(uniform.themeWeight, theme);
    gl.uniform4fv(uniform.cityView, depthView);
    gl.uniform3f(uniform.light, ...KEY_LIGHT);
  }

  /** A part of the kerbed range, each of its ribbons in the instances that a pass needs. */
  #drawRibbons(gl: WebGL2RenderingContext, part: 'all' | 'walkways' | 'roads', {first, count}: typeof CASINGS): void {
    const {count: all, roadStart} = this.#kerbs;
    const from = part === 'roads' ? roadStart : 0;
    const to = part === 'walkways' ? roadStart : all;
    if (to <= from) return;
    gl.uniform1f(this.#uniform.reliefInstance, first);
    gl.drawArraysInstanced(gl.TRIANGLES, from, to - from, count);
  }

  #drawInOrder(gl: WebGL2RenderingContext): void {
    this.#drawRibbons(gl, 'all', CASINGS);
    this.#drawRibbons(gl, 'walkways', WALKWAYS);
    this.#drawRibbons(gl, 'roads', {first: GUTTERS.first, count: GUTTERS.count + INSIDES.count});
  }

  /**
   * First the depth buffer settles which ribbon owns each sample, then every sample is coloured once. Translucent bands
   * are settled in the very mode in which they are coloured, so that the test finds exactly their own depth.
   */
  #drawOwned(gl: WebGL2RenderingContext, mode: SetMode): void {
    const {walkways, carriageways, gutters} = roadReliefPaintKeys(this.#kerbs.count / 3);
    const {bias} = ROAD_RELIEF_DEPTH;
    const paint = (keys: readonly [number, number]) => gl.uniform2f(this.#uniform.reliefPaint, ...keys);

    gl.colorMask(false, false, false, false);
    gl.depthFunc(gl.LEQUAL);
    mode(RELIEF_MODE.shade);
    this.#drawRibbons(gl, 'all', CASINGS);
    mode(RELIEF_MODE.layer);
    this.#drawRibbons(gl, 'roads', GUTTERS);
    mode(RELIEF_MODE.paintKeys);
    paint(walkways);
    this.#drawRibbons(gl, 'walkways', WALKWAYS);
    mode(RELIEF_MODE.keys);
    this.#drawRibbons(gl, 'roads', INSIDES);
    gl.depthFunc(gl.GEQUAL);
    mode(RELIEF_MODE.paintKeys);
    paint(carriageways);
    this.#drawRibbons(gl, 'roads', RIBBONS);

    gl.colorMask(true, true, true, true);
    gl.depthMask(false);
    gl.depthFunc(gl.EQUAL);
    mode(RELIEF_MODE.shade);
    this.#drawRibbons(gl, 'all', CASINGS);
    gl.depthFunc(gl.LEQUAL);
    mode(RELIEF_MODE.paint, bias);
    paint(walkways);
    this.#drawRibbons(gl, 'walkways', WALKWAYS);
    gl.depthFunc(gl.GEQUAL);
    mode(RELIEF_MODE.paint, -bias);
    paint(carriageways);
    this.#drawRibbons(gl, 'roads', RIBBONS);
    gl.depthFunc(gl.LEQUAL);
    mode(RELIEF_MODE.band);
    paint(gutters);
    this.#drawRibbons(gl, 'roads', RIBBONS);
    gl.depthFunc(gl.EQUAL);
    mode(RELIEF_MODE.layer);
    this.#drawRibbons(gl, 'roads', GUTTERS);
  }

  release(gl: WebGL2RenderingContext): void {
    gl.deleteBuffer(this.#buffer);
    gl.deleteVertexArray(this.#ground);
    gl.deleteVertexArray(this.#kerbed);
    gl.deleteProgram(this.#program);
  }
}

/** An attribute of the bound vertex array; every one of them is a part of four floats. */
function pointTo(gl: WebGL2RenderingContext, location: number, floats: number, offset: number): void {
  gl.enableVertexAttribArray(location);
  gl.vertexAttribPointer(location, floats, gl.FLOAT, false, STRIDE, offset);
}

const KEY_LIGHT = ((): [number, number, number] => {
  const azimuth = (GRAPHITE_LIGHT.azimuth * Math.PI) / 180;
  const polar = (GRAPHITE_LIGHT.polar * Math.PI) / 180;
  return [Math.sin(azimuth) * Math.sin(polar), -Math.cos(azimuth) * Math.sin(polar), Math.cos(polar)];
})();
