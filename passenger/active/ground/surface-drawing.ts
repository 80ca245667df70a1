import {linkProgram} from '../layer/gl-program.ts';
import {GRAPHITE_LIGHT} from '../style/graphite-materials.ts';
import type {MetreBounds} from './metre-bounds.ts';
import {ROAD_RELIEF_DEPTH, roadReliefDepthWindow, roadReliefPaintKeys} from './pavement-relief.ts';
import {VERTEX} from './surface-mesh.ts';
import {GROUND_PLANE, type WorldSurfaceBatch} from './world-surface-geometry.ts';
import {
  RELIEF_MODE,
  SURFACE_PARTS,
  type SurfaceLook,
  type SurfacePart,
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

interface SurfaceFrame {
  readonly matrix: Float32Array;
  readonly eye: Float32Array;
  readonly depthView: Float32Array;
  readonly detail: number;
  readonly theme: number;
  /** The renderer's depth range, where this is the first thing that stands in the depth buffer. */
  readonly depthRange: ArrayLike<number> | null;
}

interface SurfaceProgram {
  readonly program: WebGLProgram;
  readonly uniform: Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>;
  /** The frame whose camera and light it has. */
  frame: number;
}

type Key = readonly [first: number, step: number];
const NO_KEY: Key = [0, 0];

/** The instances of a ribbon, by what they draw. */
const CASINGS = {first: 0, count: 2};
const GUTTERS = {first: 2, count: 2};
const INSIDES = {first: 4, count: 1};
const WALKWAYS = {first: 5, count: 1};
const RIBBONS = {first: 6, count: 1};

const STRONGEST: Key = [1, 0];

/** The ground on the GPU. */
export class SurfaceDrawing {
  /** Without kerbs there is only the first. */
  readonly #programs: Partial<Record<SurfacePart, SurfaceProgram>> = {};
  readonly #ground: WebGLVertexArrayObject;
  /** Null where kerbs can't be drawn: their ribbons are then plain ones. */
  readonly #kerbed: WebGLVertexArrayObject | null;
  readonly #buffer: WebGLBuffer;
  readonly #hasOwnership: boolean;
  readonly #regional: boolean;
  #used: SurfaceProgram | null = null;
  #frame = 0;
  #window: readonly [strongest: number, weakest: number] | null = null;
  #count = 0;
  #kerbs: KerbRange = {start: 0, count: 0, roadStart: 0};
  #paintKeys = roadReliefPaintKeys(0);
  #bounds: MetreBounds = {west: 0, east: 0, north: 0, south: 0};

  /** Fails, and leaves nothing behind, when the driver refuses. */
  constructor(gl: WebGL2RenderingContext, look: SurfaceLook) {
    const ground = gl.createVertexArray();
    const buffer = gl.createBuffer();
    try {
      if (!ground || !buffer) throw new Error('City surface geometry allocation failed');
      for (const part of look.relief ? SURFACE_PARTS : SURFACE_PARTS.slice(0, 1)) {
        this.#programs[part] = linked(gl, part, look);
      }
    } catch (failure) {
      for (const {program} of Object.values(this.#programs)) gl.deleteProgram(program);
      gl.deleteBuffer(buffer);
      gl.deleteVertexArray(ground);
      throw failure;
    }
    this.#ground = ground;
    this.#buffer = buffer;
    this.#kerbed = look.relief && typeof gl.drawArraysInstanced === 'function' ? gl.createVertexArray() : null;
    this.#regional = look.regional;
    // A coarser depth buffer can't tell the keys apart.
    this.#hasOwnership = look.relief && Number(gl.getParameter(gl.DEPTH_BITS)) >= 24;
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
    this.#paintKeys = roadReliefPaintKeys(kerbs.count / 3);
    this.#bounds = bounds;
  }

  draw(gl: WebGL2RenderingContext, frame: SurfaceFrame): void {
    if (!this.#count) return;
    const kerbed = this.#kerbs.count > 0;
    const isFading = frame.detail < 1;
    const window = (kerbed || isFading) && this.#hasOwnership ? roadReliefDepthWindow(frame.depthRange) : null;
    this.#window = window;
    this.#frame++;
    this.#used = null;
    try {
      gl.bindVertexArray(this.#ground);
      // The coat replaces the flat surfaces and comes before every volume: nothing drawn so far may hide it.
      gl.disable(gl.DEPTH_TEST);
      gl.disable(gl.CULL_FACE);
      gl.disable(gl.STENCIL_TEST);
      gl.disable(gl.SCISSOR_TEST);
      gl.depthMask(false);
      gl.colorMask(true, true, true, true);
      gl.blendEquation(gl.FUNC_ADD);
      gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
      if (isFading || this.#regional) gl.enable(gl.BLEND);
      else gl.disable(gl.BLEND);
      gl.vertexAttrib4f(2, 0, 0, 0, 0);
      if (window) {
        gl.enable(gl.DEPTH_TEST);
        gl.depthFunc(gl.ALWAYS);
        gl.depthMask(true);
        gl.depthRange(0, 1);
      }
      if (window && isFading) this.#drawGroundOnce(gl, frame);
      else this.#drawGround(gl, frame, 'surface', RELIEF_MODE.shade);
      if (!kerbed) return;

      gl.enable(gl.BLEND);
      gl.bindVertexArray(this.#kerbed);
      if (window) this.#drawOwned(gl, frame);
      else this.#drawInOrder(gl, frame);
    } finally {
      const {depthRange} = frame;
      if (window && depthRange) gl.depthRange(depthRange[0] ?? 0, depthRange[1] ?? 1);
    }
  }

  /** Takes up a program for one draw; camera and light are sent to it once in a frame. */
  #use(
    gl: WebGL2RenderingContext,
    frame: SurfaceFrame,
    part: SurfacePart,
    mode: number,
    [first, step]: Key = NO_KEY,
    bias = 0,
  ): SurfaceProgram['uniform'] | null {
    const wanted = this.#programs[part];
    if (!wanted) return null;
    const {program, uniform} = wanted;
    if (wanted !== this.#used) gl.useProgram(program);
    this.#used = wanted;
    if (wanted.frame !== this.#frame) this.#send(gl, uniform, frame);
    wanted.frame = this.#frame;
    if (uniform.reliefDepth) {
      gl.uniform4f(uniform.reliefDepth, this.#window?.[0] ?? 0, this.#window?.[1] ?? 1, bias, mode);
    }
    if (uniform.reliefPaint) gl.uniform2f(uniform.reliefPaint, first, step);
    return uniform;
  }

  /** Everything without an edge of its own; `count` leaves out what is painted later. */
  #drawGround(
    gl: WebGL2RenderingContext,
    frame: SurfaceFrame,
    part: SurfacePart,
    mode: number,
    {keys = NO_KEY, bias = 0, count = this.#kerbs.start} = {},
  ): void {
    const uniform = this.#use(gl, frame, part, mode, keys, bias);
    if (!uniform) return;
    gl.uniform1f(uniform.reliefDraw, 0);
    gl.drawArrays(gl.TRIANGLES, 0, count);
  }

  /**
   * While the coat fades in, the renderer's ground shines through. Of the surfaces that lie over each other only the
   * uppermost may then be seen: otherwise streets turn pale half-way, and tiles show where they overlap.
   */
  #drawGroundOnce(gl: WebGL2RenderingContext, frame: SurfaceFrame): void {
    const keys: Key = [0, 0.9 / Math.max(1, this.#kerbs.start / 3)];
    gl.colorMask(false, false, false, false);
    this.#drawGround(gl, frame, 'keys', RELIEF_MODE.paintKeys, {keys});
    if (this.#kerbs.count) {
      gl.bindVertexArray(this.#kerbed);
      this.#drawRibbons(gl, frame, 'keys', RELIEF_MODE.paintKeys, 'walkways', WALKWAYS, STRONGEST);
      this.#drawRibbons(gl, frame, 'keys', RELIEF_MODE.paintKeys, 'roads', RIBBONS, STRONGEST);
      gl.bindVertexArray(this.#ground);
    }

    gl.colorMask(true, true, true, true);
    gl.depthMask(false);
    gl.depthFunc(gl.LEQUAL);
    this.#drawGround(gl, frame, 'surface', RELIEF_MODE.paint, {keys, bias: ROAD_RELIEF_DEPTH.bias});

    // The plain lies under all of it and leaves the depth as if nothing had been there.
    gl.colorMask(false, false, false, false);
    gl.depthMask(true);
    gl.depthFunc(gl.ALWAYS);
    this.#drawGround(gl, frame, 'surface', RELIEF_MODE.shade, {count: GROUND_PLANE});
    gl.colorMask(true, true, true, true);
  }

  #send(gl: WebGL2RenderingContext, uniform: SurfaceProgram['uniform'], frame: SurfaceFrame): void {
    const {west, north, east, south} = this.#bounds;
    gl.uniformMatrix4fv(uniform.matrix, false, frame.matrix);
    if (uniform.themeWeight) gl.uniform1f(uniform.themeWeight, frame.theme);
    if (!uniform.eye) return; // it only settles who owns a pixel
    gl.uniform3fv(uniform.eye, frame.eye);
    gl.uniform1f(uniform.detailWeight, frame.detail);
    gl.uniform4fv(uniform.cityView, frame.depthView);
    if (uniform.coverageBounds) gl.uniform4f(uniform.coverageBounds, west, north, east, south);
  }

  /** A part of the kerbed range, each of its ribbons in the instances that a pass needs. */
  #drawRibbons(
    gl: WebGL2RenderingContext,
    frame: SurfaceFrame,
    program: SurfacePart,
    mode: number,
    part: 'all' | 'walkways' | 'roads',
    {first, count}: typeof CASINGS,
    keys = NO_KEY,
    bias = 0,
  ): void {
    const {count: all, roadStart} = this.#kerbs;
    const from = part === 'roads' ? roadStart : 0;
    const to = part === 'walkways' ? roadStart : all;
    const uniform = to > from ? this.#use(gl, frame, program, mode, keys, bias) : null;
    if (!uniform) return;
    gl.uniform1f(uniform.reliefDraw, 1);
    gl.uniform1f(uniform.reliefInstance, first);
    gl.drawArraysInstanced(gl.TRIANGLES, from, to - from, count);
  }

  #drawInOrder(gl: WebGL2RenderingContext, frame: SurfaceFrame): void {
    const {shade} = RELIEF_MODE;
    this.#drawRibbons(gl, frame, 'casing', shade, 'all', CASINGS);
    this.#drawRibbons(gl, frame, 'surface', shade, 'walkways', WALKWAYS);
    this.#drawRibbons(gl, frame, 'gutter', shade, 'roads', GUTTERS);
    this.#drawRibbons(gl, frame, 'surface', shade, 'roads', INSIDES);
  }

  /**
   * First the depth buffer settles which ribbon owns each sample, then every sample is coloured once. Translucent bands
   * are settled by the very program that colours them, so that the test finds exactly their own depth.
   */
  #drawOwned(gl: WebGL2RenderingContext, frame: SurfaceFrame): void {
    const {walkways, carriageways, gutters} = this.#paintKeys;
    const {bias} = ROAD_RELIEF_DEPTH;
    const {shade, keys, paint, paintKeys, layer, band} = RELIEF_MODE;

    gl.colorMask(false, false, false, false);
    gl.depthFunc(gl.LEQUAL);
    this.#drawRibbons(gl, frame, 'casing', shade, 'all', CASINGS);
    this.#drawRibbons(gl, frame, 'gutter', layer, 'roads', GUTTERS);
    this.#drawRibbons(gl, frame, 'keys', paintKeys, 'walkways', WALKWAYS, walkways);
    this.#drawRibbons(gl, frame, 'keys', keys, 'roads', INSIDES);
    gl.depthFunc(gl.GEQUAL);
    this.#drawRibbons(gl, frame, 'keys', paintKeys, 'roads', RIBBONS, carriageways);

    gl.colorMask(true, true, true, true);
    gl.depthMask(false);
    gl.depthFunc(gl.EQUAL);
    this.#drawRibbons(gl, frame, 'casing', shade, 'all', CASINGS);
    gl.depthFunc(gl.LEQUAL);
    this.#drawRibbons(gl, frame, 'surface', paint, 'walkways', WALKWAYS, walkways, bias);
    gl.depthFunc(gl.GEQUAL);
    this.#drawRibbons(gl, frame, 'surface', paint, 'roads', RIBBONS, carriageways, -bias);
    gl.depthFunc(gl.LEQUAL);
    this.#drawRibbons(gl, frame, 'surface', band, 'roads', RIBBONS, gutters);
    gl.depthFunc(gl.EQUAL);
    this.#drawRibbons(gl, frame, 'gutter', layer, 'roads', GUTTERS);
  }

  release(gl: WebGL2RenderingContext): void {
    gl.deleteBuffer(this.#buffer);
    gl.deleteVertexArray(this.#ground);
    gl.deleteVertexArray(this.#kerbed);
    for (const {program} of Object.values(this.#programs)) gl.deleteProgram(program);
  }
}

function linked(gl: WebGL2RenderingContext, part: SurfacePart, look: SurfaceLook): SurfaceProgram {
  const program = linkProgram(
    gl,
    'City surface',
    worldSurfaceVertexShader(look),
    worldSurfaceFragmentShader(part, look),
    'City surface shader link failed',
  );
  const locations = UNIFORMS.map(name => [name, gl.getUniformLocation(program, name)]);
  const uniform: SurfaceProgram['uniform'] = Object.fromEntries(locations);
  gl.useProgram(program);
  gl.uniform3f(uniform.light, ...KEY_LIGHT);
  return {program, uniform, frame: 0};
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
