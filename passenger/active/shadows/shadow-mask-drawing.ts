/*
 * Draws building shadows in two passes: triangles go into a single-channel texture where the
 * largest coverage wins, then one quad darkens the ground through that texture. `prepare` must
 * succeed before `draw`; `release` may follow either. Each `draw` asks the placement where the
 * mask lies, resizes the texture if need be, and repeats the first pass only if `#drawnRevision`
 * or the camera says the mask is out of date. Both passes change GL state freely, because it is
 * saved on entry and put back in a `finally`.
 */
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {glslFloat} from '../appearance/scene-theme.ts';
import {CityFrame} from '../layer/city-frame.ts';
import {restoreBuildingMaterialGlState, saveBuildingMaterialGlState} from '../layer/custom-layer-frame.ts';
import {glParameter} from '../layer/followed-state.ts';
import {linkProgram} from '../layer/gl-program.ts';
import type {VertexRange} from '../layer/vertex-ranges.ts';
import {DARK_SHADOW_GREY, LIGHT_SHADOW, PASSENGER_GROUND_SHADOW_OPACITY} from './ground-shadow-tone.ts';
import type {GeographicRectangle} from './shadow-atlas.ts';
import {type MaskView, ShadowMaskPlacement} from './shadow-mask-placement.ts';

/**
 * `position` is in local metres and passes on unchanged as `ground`, so the fade is measured in
 * metres whatever matrix is in use.
 */
const MASK_VERTEX = `#version 300 es
layout(location = 0) in vec2 position;
layout(location = 1) in float strength;
uniform mat4 matrix;
out vec2 ground;
out float coverage;
void main() {
  ground = position;
  coverage = strength;
  gl_Position = matrix * vec4(position, 0.0, 1.0);
}`;

/**
 * Fades the coverage towards the edge of the mask's ground: with a feather of 24 m, a place 12 m
 * inside keeps half. A feather of 0 skips this, and the bounds are then not read. The texture
 * stores red alone.
 */
const MASK_FRAGMENT = `#version 300 es
precision highp float;
uniform vec4 coverageBounds;
uniform float coverageFeather;
in vec2 ground;
in float coverage;
out vec4 color;
void main() {
  float strength = clamp(coverage, 0.0, 1.0);
  if (coverageFeather > 0.0) {
    vec2 inside = min(ground - coverageBounds.xy, coverageBounds.zw - ground);
    strength *= smoothstep(0.0, coverageFeather, min(inside.x, inside.y));
  }
  color = vec4(strength);
}`;

/**
 * With bounds that have a width, the quad lies on the ground where the atlas was drawn; with all
 * four at 0 it fills the screen. `at` is the place in the texture, and its y of 0 belongs to the
 * northern edge, as in `#aimAtAtlas`.
 */
const COMPOSITE_VERTEX = `#version 300 es
layout(location = 0) in vec2 position;
uniform vec4 atlasBounds;
uniform mat4 groundMatrix;
out vec2 at;
void main() {
  at = position * 0.5 + 0.5;
  gl_Position = atlasBounds.z > atlasBounds.x
    ? groundMatrix * vec4(mix(atlasBounds.xy, atlasBounds.zw, at), 0.0, 1.0)
    : vec4(position, 0.0, 1.0);
}`;

/** The edge of a shadow is a slow gradient; on dark ground a dither of one level hides its steps. */
const COMPOSITE_FRAGMENT = `#version 300 es
precision highp float;
uniform sampler2D mask;
uniform float detailWeight;
uniform float themeWeight;
in vec2 at;
out vec4 color;
void main() {
  float covered = clamp(texture(mask, at).r, 0.0, 1.0);
  float alpha = covered * ${glslFloat(PASSENGER_GROUND_SHADOW_OPACITY)} * detailWeight
    * (1.0 - ${glslFloat(LIGHT_SHADOW.thinner)} * themeWeight);
  vec3 tone = mix(vec3(${glslFloat(DARK_SHADOW_GREY)}), vec3(${LIGHT_SHADOW.tone.map(glslFloat).join(', ')}), themeWeight);
  vec3 shade = tone * alpha;
  if (covered > 0.0 && covered < 1.0) {
    float rank = fract(52.9829189 * fract(0.06711056 * gl_FragCoord.x + 0.00583715 * gl_FragCoord.y));
    shade += (rank - 0.5) * min(1.0 / 255.0, 2.0 * min(tone.r, 1.0 - tone.r) * alpha);
  }
  color = vec4(shade, alpha);
}`;

/**
 * In the order of a triangle strip.
 */
const CORNERS = new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]);
/**
 * Three floats: x, y and coverage, as the coverage mesh lays them out.
 */
const VERTEX_BYTES = 12;

/** What the mask is drawn from. */
export interface MaskContent {
  /** Sends the vertices that are not yet on the GPU. */
  deliver(send: (vertices: Float32Array) => void): void;
  ranges: readonly VertexRange[];
  /** Another one for other vertices or ranges. */
  revision: number;
}

/**
 * Width and height are left out because `draw` takes them from the viewport in force.
 */
interface MaskFrame extends Omit<MaskView, 'width' | 'height'> {
  /** What the renderer says of its frame. */
  args: CustomRenderMethodInput;
  latitude: number;
  coverage: GeographicRectangle | null;
  casters: GeographicRectangle | null;
  /**
   * Scales the opacity of the whole shadow; 0 leaves the ground as it is.
   */
  weight: number;
  /**
   * From 0 for the dark tone to 1 for the light one, which is also thinner.
   */
  theme: number;
  /** The same shadow is in this frame already, so only the mask is wanted. */
  maskOnly: boolean;
}

/**
 * The shadows of all buildings in one texture, in which the deepest shadow wins, and one draw that darkens the ground
 * through it. As long as the mask lies on the ground, a moving camera only repeats the last draw.
 */
export class ShadowMaskDrawing {
  /**
   * `drawCalls` starts again with every frame that gets drawn; the others add up over the life of
   * this object.
   */
  readonly counts = {drawCalls: 0, uploads: 0, uploadBytes: 0, rasterizations: 0, geometryDraws: 0, composites: 0};
  readonly #placement = new ShadowMaskPlacement();
  /**
   * Told the size in bytes under a fixed name, and told again when the mask texture gets another
   * size.
   */
  readonly #account: (what: string, bytes: number) => void;
  /**
   * These lists are filled as soon as a thing is made, so `release` finds it even when `prepare`
   * stopped halfway.
   */
  readonly #programs: WebGLProgram[] = [];
  readonly #arrays: WebGLVertexArrayObject[] = [];
  readonly #buffers: WebGLBuffer[] = [];
  #texture: WebGLTexture | null = null;
  #framebuffer: WebGLFramebuffer | null = null;
  #mask: MaskProgram | null = null;
  #composite: CompositeProgram | null = null;
  /** As the texture is allocated. */
  #size: readonly [columns: number, rows: number] | null = null;
  /** Of the content that the mask shows; −1 when it shows nothing that can be used. */
  #drawnRevision = -1;

  readonly #ground = new CityFrame();
  /**
   * The camera of the last rasterization, to compare with the present one.
   */
  readonly #drawnMatrix = new Float32Array(16);
  /**
   * Starts as the identity in column order; `#aimAtAtlas` rewrites the two scales and the two
   * offsets.
   */
  readonly #atlasMatrix = new Float32Array([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);

  constructor(account: (what: string, bytes: number) => void) {
    this.#account = account;
  }

  /**
   * Null until the first `draw` has allocated the texture, and again after `release`.
   */
  get size(): readonly [columns: number, rows: number] | null {
    return this.#size;
  }

  /**
   * True while the mask lies on the ground, where it outlasts camera moves; false for a mask over
   * the screen.
   */
  get inAtlas(): boolean {
    return this.#size !== null && this.#placement.lattice !== null;
  }

  /** Throws when the context refuses anything; `release` then takes back what was made. */
  prepare(gl: WebGL2RenderingContext): void {
    const state = saveState(gl);
    try {
      const mask = this.#program(gl, MASK_VERTEX, MASK_FRAGMENT);
      const composite = this.#program(gl, COMPOSITE_VERTEX, COMPOSITE_FRAGMENT);
      const [maskArray, screenArray] = [this.#array(gl), this.#array(gl)];
      const [vertices, corners] = [this.#buffer(gl), this.#buffer(gl)];
      this.#texture = gl.createTexture();
      this.#framebuffer = gl.createFramebuffer();
      if (!this.#texture || !this.#framebuffer) throw new Error(NO_RESOURCES);

      // The vertex array remembers which buffer each attribute reads, so later uploads into the
      // same buffer need no new pointers.
      gl.bindVertexArray(maskArray);
      gl.bindBuffer(gl.ARRAY_BUFFER, vertices);
      gl.enableVertexAttribArray(0);
      gl.vertexAttribPointer(0, 2, gl.FLOAT, false, VERTEX_BYTES, 0);
      gl.enableVertexAttribArray(1);
      // The coverage comes after two floats, at byte 8.
      gl.vertexAttribPointer(1, 1, gl.FLOAT, false, VERTEX_BYTES, 8);

      gl.bindVertexArray(screenArray);
      gl.bindBuffer(gl.ARRAY_BUFFER, corners);
      gl.bufferData(gl.ARRAY_BUFFER, CORNERS, gl.STATIC_DRAW);
      this.#account('screen-buffer', CORNERS.byteLength);
      gl.enableVertexAttribArray(0);
      gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 8, 0);

      // Set once everything has been made; until then `#rasterize` and `#darken` return without
      // drawing.
      this.#mask = {
        program: mask,
        array: maskArray,
        buffer: vertices,
        matrix: gl.getUniformLocation(mask, 'matrix'),
        coverageBounds: gl.getUniformLocation(mask, 'coverageBounds'),
        coverageFeather: gl.getUniformLocation(mask, 'coverageFeather'),
      };
      this.#composite = {
        program: composite,
        array: screenArray,
        atlasBounds: gl.getUniformLocation(composite, 'atlasBounds'),
        groundMatrix: gl.getUniformLocation(composite, 'groundMatrix'),
        mask: gl.getUniformLocation(composite, 'mask'),
        detailWeight: gl.getUniformLocation(composite, 'detailWeight'),
        themeWeight: gl.getUniformLocation(composite, 'themeWeight'),
      };
    } finally {
      restoreState(gl, state);
    }
  }

  #program(gl: WebGL2RenderingContext, vertex: string, fragment: string): WebGLProgram {
    const program = linkProgram(gl, 'Ground shadow', vertex, fragment, 'Ground shadow program link failed');
    this.#programs.push(program);
    return program;
  }

  #array(gl: WebGL2RenderingContext): WebGLVertexArrayObject {
    const array = gl.createVertexArray();
    if (!array) throw new Error(NO_RESOURCES);
    this.#arrays.push(array);
    return array;
  }

  #buffer(gl: WebGL2RenderingContext): WebGLBuffer {
    const buffer = gl.createBuffer();
    if (!buffer) throw new Error(NO_RESOURCES);
    this.#buffers.push(buffer);
    return buffer;
  }

  release(gl: WebGL2RenderingContext): void {
    // `splice` empties the lists, so a second call deletes nothing twice.
    for (const buffer of this.#buffers.splice(0)) gl.deleteBuffer(buffer);
    for (const array of this.#arrays.splice(0)) gl.deleteVertexArray(array);
    for (const program of this.#programs.splice(0)) gl.deleteProgram(program);
    if (this.#texture) gl.deleteTexture(this.#texture);
    if (this.#framebuffer) gl.deleteFramebuffer(this.#framebuffer);
    this.#texture = null;
    this.#framebuffer = null;
    this.#mask = null;
    this.#composite = null;
    // With no size, the next `#fit` allocates and checks the framebuffer anew, and the mask is
    // drawn again.
    this.#size = null;
  }

  /** False when this view has no place for a mask. Throws when the context fails. */
  draw(gl: WebGL2RenderingContext, frame: MaskFrame, content: MaskContent): boolean {
    const {coverage, casters, latitude, maskOnly} = frame;
    const state = saveState(gl);
    try {
      // The viewport is the size of the drawing buffer that this pass is to cover.
      const [, , width = 0, height = 0] = state.viewport ?? [];
      // Other ground or a new place voids the mask even if the view is then refused, so the next
      // frame that can draw rasterizes it.
      if (this.#placement.cover(coverage, casters)) this.#drawnRevision = -1;
      const placed = this.#placement.place({...frame, width, height});
      if (placed) this.#drawnRevision = -1;
      if (!this.#ground.place(frame.args, latitude) || placed === null) return false;

      // `#fit` works on the bound texture and `#darken` samples unit 0, so this comes before both.
      // The mask may stay bound while it is drawn into, as the mask program samples nothing.
      gl.activeTexture(gl.TEXTURE0);
      gl.bindTexture(gl.TEXTURE_2D, this.#texture);
      if (this.#fit(gl)) this.#drawnRevision = -1;
      // Clearing obeys the scissor and the colour mask, so these must be settled before
      // `#rasterize` clears the texture.
      for (const test of [gl.DEPTH_TEST, gl.CULL_FACE, gl.STENCIL_TEST, gl.SCISSOR_TEST]) gl.disable(test);
      gl.depthMask(false);
      gl.colorMask(true, true, true, true);
      gl.enable(gl.BLEND);
      // Stands for the composite; `#rasterize` adds one for each range.
      this.counts.drawCalls = 1;

      // An atlas is tied to the ground and stays right when the camera moves; a mask over the
      // screen is right for one camera only.
      const turned = !this.#placement.lattice && this.#hasTurned();
      // A revision of −1 marks the mask as void, so content must not use it as its own.
      if (turned || content.revision !== this.#drawnRevision) this.#rasterize(gl, content, state);
      if (!maskOnly) this.#darken(gl, frame);
      return true;
    } finally {
      restoreState(gl, state);
    }
  }

  /** The mask over the screen no longer fits the camera. Heights don't matter, as shadows have none. */
  #hasTurned(): boolean {
    // Entries 8 to 11 are the column that multiplies z, and z is 0 for all shadow vertices.
    // Comparing them would redraw the mask without need.
    return this.#ground.matrix.some((value, i) => (i < 8 || i > 11) && value !== this.#drawnMatrix[i]);
  }

  /**
   * Gives the texture the size of the placement. True means that it was allocated anew, so its old
   * content is gone and must be drawn again.
   */
  #fit(gl: WebGL2RenderingContext): boolean {
    const {size} = this.#placement;
    if (!size || (size[0] === this.#size?.[0] && size[1] === this.#size[1])) return false;
    const [columns, rows] = size;
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, this.#framebuffer);
    // There are no mipmaps, so the default minifying filter would leave the texture incomplete and
    // unreadable.
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.R8, columns, rows, 0, gl.RED, gl.UNSIGNED_BYTE, null);
    // R8 takes one byte per texel: 1965 × 1179 is about 2.3 MB.
    this.#account('mask-texture', columns * rows);
    gl.framebufferTexture2D(gl.DRAW_FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, this.#texture, 0);
    // The answer waits for the GPU, and depends on the kind of texture alone.
    if (!this.#size && gl.checkFramebufferStatus(gl.DRAW_FRAMEBUFFER) !== gl.FRAMEBUFFER_COMPLETE) {
      throw new Error('Ground shadow mask framebuffer unavailable');
    }
    // Noted after the check, so a framebuffer that failed is checked again at the next attempt.
    this.#size = size;
    return true;
  }

  /**
   * Draws all ranges into the texture, then hands back the renderer's framebuffer and viewport.
   */
  #rasterize(gl: WebGL2RenderingContext, content: MaskContent, state: SavedState): void {
    const mask = this.#mask;
    if (!mask || !this.#size) return;
    const {bounds, lattice} = this.#placement;
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, this.#framebuffer);
    gl.viewport(0, 0, ...this.#size);
    // Has to start from 0, since MAX blending can raise a texel but never lower it.
    gl.clearColor(0, 0, 0, 0);
    gl.clear(gl.COLOR_BUFFER_BIT);
    gl.useProgram(mask.program);
    gl.bindVertexArray(mask.array);
    // The callback runs only when there are vertices to send; otherwise the buffer still holds
    // those of an earlier pass.
    content.deliver(vertices => {
      gl.bindBuffer(gl.ARRAY_BUFFER, mask.buffer);
      gl.bufferData(gl.ARRAY_BUFFER, vertices, gl.DYNAMIC_DRAW);
      this.counts.uploads++;
      this.counts.uploadBytes += vertices.byteLength;
    });

    if (lattice) this.#aimAtAtlas(lattice.bounds);
    gl.uniformMatrix4fv(mask.matrix, false, lattice ? this.#atlasMatrix : this.#ground.matrix);
    // Uniforms keep their value between draws, so without bounds the feather must be set to 0 to
    // switch the old fade off.
    gl.uniform1f(mask.coverageFeather, bounds?.feather ?? 0);
    if (bounds) gl.uniform4f(mask.coverageBounds, bounds.left, bounds.top, bounds.right, bounds.bottom);
    // Where bands, fans and shadows overlap, the deepest counts instead of the sum. The factors of
    // `blendFunc` have no effect on MAX.
    gl.blendEquation(gl.MAX);
    gl.blendFunc(gl.ONE, gl.ONE);
    for (const {first, count} of content.ranges) {
      gl.drawArrays(gl.TRIANGLES, first, count);
      this.counts.drawCalls++;
      this.counts.geometryDraws++;
    }
    this.counts.rasterizations++;
    // Noted after the draws, so an error before this point leaves the mask due again.
    this.#drawnRevision = content.revision;
    // Copies the values, so the comparison in `#hasTurned` is not made with the live matrix
    // itself.
    this.#drawnMatrix.set(this.#ground.matrix);

    // `#darken` draws to the renderer's own target, which this pass and `#fit` have replaced.
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, state.framebuffer);
    gl.viewport(...state.viewport);
  }

  /**
   * Maps the atlas onto the whole texture, from −1 to 1. With left 100 and right 300 the scale is
   * 0.01 and the offset −2, so 100 lands on −1 and 300 on 1. The northern edge goes to −1, the
   * first row of the texture.
   */
  #aimAtAtlas({left, top, right, bottom}: {left: number; top: number; right: number; bottom: number}): void {
    const [across, down] = [2 / (right - left), 2 / (bottom - top)];
    this.#atlasMatrix[0] = across;
    this.#atlasMatrix[5] = down;
    this.#atlasMatrix[12] = -left * across - 1;
    this.#atlasMatrix[13] = -top * down - 1;
  }

  /**
   * Lays the mask over the frame. It needs `#ground` placed for the present camera, even where the
   * mask itself is from an earlier frame.
   */
  #darken(gl: WebGL2RenderingContext, {weight, theme}: MaskFrame): void {
    const composite = this.#composite;
    if (!composite) return;
    const atlas = this.#placement.lattice?.bounds;
    gl.useProgram(composite.program);
    gl.bindVertexArray(composite.array);
    if (atlas) {
      gl.uniform4f(composite.atlasBounds, atlas.left, atlas.top, atlas.right, atlas.bottom);
      gl.uniformMatrix4fv(composite.groundMatrix, false, this.#ground.matrix);
    } else {
      // Bounds without a width tell the vertex shader to fill the screen; the ground matrix is
      // then not used.
      gl.uniform4f(composite.atlasBounds, 0, 0, 0, 0);
    }
    gl.uniform1i(composite.mask, 0);
    gl.uniform1f(composite.themeWeight, theme);
    gl.uniform1f(composite.detailWeight, weight);
    // The equation may still be MAX from the first pass.
    gl.blendEquation(gl.FUNC_ADD);
    // The shader gives colours already multiplied by their alpha, so the source is added as it is
    // and the ground keeps 1 − alpha.
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    this.counts.composites++;
  }
}

const NO_RESOURCES = 'Ground shadow resources unavailable';

interface MaskProgram {
  program: WebGLProgram;
  array: WebGLVertexArrayObject;
  buffer: WebGLBuffer;
  /**
   * A location may be null when the linker dropped the uniform; setting it then does nothing.
   */
  matrix: WebGLUniformLocation | null;
  coverageBounds: WebGLUniformLocation | null;
  coverageFeather: WebGLUniformLocation | null;
}

interface CompositeProgram {
  program: WebGLProgram;
  array: WebGLVertexArrayObject;
  /**
   * Left, top, right and bottom in local metres, or four zeros for a mask over the screen.
   */
  atlasBounds: WebGLUniformLocation | null;
  groundMatrix: WebGLUniformLocation | null;
  mask: WebGLUniformLocation | null;
  detailWeight: WebGLUniformLocation | null;
  themeWeight: WebGLUniformLocation | null;
}

type SavedState = ReturnType<typeof saveState>;

/** The common state of a city pass, and what only a pass with a target of its own touches. */
function saveState(gl: WebGL2RenderingContext) {
  // The binding can be read for the active unit alone, so unit 0 is made active for a moment and
  // the renderer's unit is put back before the common state is read.
  const activeTexture: GLenum = gl.getParameter(gl.ACTIVE_TEXTURE);
  gl.activeTexture(gl.TEXTURE0);
  const texture: WebGLTexture | null = gl.getParameter(gl.TEXTURE_BINDING_2D);
  gl.activeTexture(activeTexture);
  return {
    common: saveBuildingMaterialGlState(gl),
    activeTexture,
    texture,
    framebuffer: gl.getParameter(gl.DRAW_FRAMEBUFFER_BINDING) as WebGLFramebuffer | null,
    viewport: gl.getParameter(gl.VIEWPORT) as [number, number, number, number],
    clearColor: glParameter(gl, gl.COLOR_CLEAR_VALUE) as [number, number, number, number],
  };
}

function restoreState(gl: WebGL2RenderingContext, state: SavedState): void {
  gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, state.framebuffer);
  gl.viewport(...state.viewport);
  // The texture goes back to unit 0, the one it was read from, before the renderer's own unit
  // becomes active again.
  gl.activeTexture(gl.TEXTURE0);
  gl.bindTexture(gl.TEXTURE_2D, state.texture);
  gl.activeTexture(state.activeTexture);
  gl.clearColor(...state.clearColor);
  restoreBuildingMaterialGlState(gl, state.common);
}
