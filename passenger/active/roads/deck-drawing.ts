/*
 * Keeps the triangles of the decks and of the route's strips in WebGL buffers and draws them all
 * with one program and one vertex array. Filling a batch only notes its vertices; they are
 * uploaded when that batch is next drawn, so `fill` needs no GL context. A frame sends its shared
 * uniforms once, draws the decks with depth writes on, then lays the strips over them with depth
 * writes off. After `release` the instance has nothing left to draw with.
 */
import {linkProgram} from '../layer/gl-program.ts';
import {passengerRouteColor, passengerRouteProfile, ROUTE_LAYERS, type RouteLayer} from '../route/route-materials.ts';
import {GRAPHITE_LIGHT, graphiteDiffuseCoefficients, graphiteMaterials} from '../style/graphite-materials.ts';
import type {MapMode} from '../types.ts';
import {DECK_STRIDE} from './deck-mesh.ts';
import {DECK_VERTEX_SHADER, deckFragmentShader} from './grade-separated-shaders.ts';

/**
 * The sum must equal DECK_STRIDE: 3 + 3 + 1 = 7 floats, which puts the attributes at bytes 0, 12
 * and 24 of a 28-byte vertex.
 */
const ATTRIBUTES = [3, 3, 1]; // floats of a vertex, by location

const UNIFORMS = [
  'matrix',
  'elevationWeight',
  'light',
  'eye',
  'diffuse',
  'material',
  'lit',
  'routeFeather',
  'cityView',
  'themeWeight',
] as const;

/** Triangles of one drawing; they go to the GPU when it is next drawn. */
interface Batch {
  readonly buffer: WebGLBuffer;
  upload: Float32Array | null;
  count: number;
  /** Separate strips of a route. */
  parts: number;
  /** Pixels over which its edges fade. */
  feather: number;
}

interface DeckFrame {
  /** Local metres to clip space. */
  matrix: Float32Array;
  eye: Float32Array;
  depthView: Float32Array;
  /** How far the decks are raised, 0 to 1. */
  raised: number;
  theme: number;
}

/** The decks and the route's strips on the GPU. */
export class DeckDrawing {
  readonly deck: Batch;
  readonly strips: Readonly<Record<RouteLayer, Batch>>;
  readonly #road;
  readonly #program: WebGLProgram;
  readonly #vertexArray: WebGLVertexArrayObject;
  readonly #uniform: Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>;

  /** Fails, and leaves nothing behind, when the driver refuses. */
  constructor(gl: WebGL2RenderingContext, operationalDriver: boolean) {
    const materials = graphiteMaterials(operationalDriver);
    this.#road = materials[1] as (typeof materials)[number];
    this.#program = linkProgram(
      gl,
      'Bridge',
      DECK_VERTEX_SHADER,
      deckFragmentShader(materials),
      'Bridge shader link failed',
    );
    // WebGL answers null when it can't allocate, and its delete calls ignore null, so a
    // half-filled list can be cleaned up without asking which entry failed.
    const vertexArray = gl.createVertexArray();
    const buffers = ['deck', ...ROUTE_LAYERS].map(() => gl.createBuffer());
    if (!vertexArray || buffers.some(buffer => !buffer)) {
      for (const buffer of buffers) gl.deleteBuffer(buffer);
      gl.deleteVertexArray(vertexArray);
      gl.deleteProgram(this.#program);
      throw new Error(`Bridge ${vertexArray ? 'buffer' : 'vertex array'} allocation failed`);
    }
    this.#vertexArray = vertexArray;
    // The deck's buffer comes first and the others follow in the order of ROUTE_LAYERS, which is
    // why `strips[i]` belongs to the layer with index i.
    const [deck, ...strips] = buffers.map((buffer): Batch => ({buffer, upload: null, count: 0, parts: 0, feather: 1}));
    this.deck = deck as Batch;
    this.strips = Object.fromEntries(ROUTE_LAYERS.map((name, i) => [name, strips[i]])) as Record<RouteLayer, Batch>;
    const locations = UNIFORMS.map(name => [name, gl.getUniformLocation(this.#program, name)]);
    this.#uniform = Object.fromEntries(locations);
  }

  fill(batch: Batch, vertices: Float32Array): void {
    // The array is held, not copied, so it must stay unchanged until the next draw. A second fill
    // before that replaces the first. 42 floats make 6 vertices; an empty array makes the batch
    // draw nothing.
    batch.upload = vertices;
    batch.count = vertices.length / DECK_STRIDE;
  }

  /** The decks, and over them the route in its paint; null leaves the route out. */
  draw(gl: WebGL2RenderingContext, frame: DeckFrame, mode: MapMode | null): void {
    try {
      gl.useProgram(this.#program);
      gl.bindVertexArray(this.#vertexArray);
      this.#send(gl, frame);
      gl.enable(gl.DEPTH_TEST);
      gl.depthFunc(gl.LEQUAL);
      gl.disable(gl.CULL_FACE);
      gl.enable(gl.BLEND);
      gl.blendEquation(gl.FUNC_ADD);
      // This blending expects colours that are already multiplied by their alpha.
      gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
      gl.depthMask(true);
      this.#drawBatch(gl, this.deck, [...this.#road.color, frame.raised], true);
      // Strips are still tested against the depth of the decks but write none themselves, so the
      // layers cover one another purely in the order of ROUTE_LAYERS.
      gl.depthMask(false);
      if (!mode) return;
      const {layers} = passengerRouteProfile(mode, frame.theme);
      for (const name of ROUTE_LAYERS) {
        const {color, opacity} = layers[name];
        this.#drawBatch(gl, this.strips[name], [...passengerRouteColor(color), opacity], false);
      }
    } finally {
      // Runs after the early return and after an error too; blending, depth test and program stay
      // as set above.
      gl.depthMask(false);
      gl.bindVertexArray(null);
    }
  }

  #send(gl: WebGL2RenderingContext, {matrix, eye, depthView, raised, theme}: DeckFrame): void {
    const uniform = this.#uniform;
    const {roughness, satinRoughness, coat} = this.#road;
    const azimuth = (GRAPHITE_LIGHT.azimuth * Math.PI) / 180;
    const polar = (GRAPHITE_LIGHT.polar * Math.PI) / 180;
    const level = Math.sin(polar);
    gl.uniformMatrix4fv(uniform.matrix, false, matrix);
    gl.uniform1f(uniform.elevationWeight, raised);
    gl.uniform1f(uniform.themeWeight, theme);
    gl.uniform3fv(uniform.eye, eye);
    gl.uniform4f(uniform.diffuse, ...graphiteDiffuseCoefficients(roughness), satinRoughness, coat);
    gl.uniform4fv(uniform.cityView, depthView);
    // A unit vector: azimuth 90° and polar 30° give (0.5, 0, 0.87).
    gl.uniform3f(uniform.light, Math.sin(azimuth) * level, -Math.cos(azimuth) * level, Math.cos(polar));
  }

  #drawBatch(gl: WebGL2RenderingContext, batch: Batch, color: number[], lit: boolean): void {
    if (!batch.count) return;
    gl.bindBuffer(gl.ARRAY_BUFFER, batch.buffer);
    if (batch.upload) gl.bufferData(gl.ARRAY_BUFFER, batch.upload, gl.DYNAMIC_DRAW);
    batch.upload = null;
    let offset = 0;
    // The vertex array remembers the buffer that was bound when a pointer was set. All batches
    // share one vertex array, so the pointers are set anew for each, after its buffer is bound.
    for (const [location, floats] of ATTRIBUTES.entries()) {
      gl.enableVertexAttribArray(location);
      gl.vertexAttribPointer(location, floats, gl.FLOAT, false, DECK_STRIDE * 4, offset);
      offset += floats * 4;
    }
    gl.uniform4fv(this.#uniform.material, color);
    gl.uniform1f(this.#uniform.lit, lit ? 1 : 0);
    gl.uniform1f(this.#uniform.routeFeather, batch.feather);
    gl.drawArrays(gl.TRIANGLES, 0, batch.count);
  }

  release(gl: WebGL2RenderingContext): void {
    for (const {buffer} of [this.deck, ...Object.values(this.strips)]) gl.deleteBuffer(buffer);
    gl.deleteVertexArray(this.#vertexArray);
    gl.deleteProgram(this.#program);
  }
}
