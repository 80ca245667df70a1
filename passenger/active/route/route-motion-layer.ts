/*
 * Draws the route as one ribbon mesh in a custom map layer, with its paint, slow stretches, car
 * position and reveal all worked out in the shader. Setters keep their results on the CPU; render
 * passes them on, sending mesh, paint and jams only after a change and the rest with each draw.
 * Positions along the route are metres from its start, and path, progress, jams and reveal all
 * share that scale, so a new route resets progress and places the jams again. Reveals, holds and
 * traffic need onAdd to have succeeded first, while a route or a pose may come earlier.
 */
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {CityFrame} from '../layer/city-frame.ts';
import {linkProgram} from '../layer/gl-program.ts';
import {fromLocalMetres, gradeRouteMetresPerPixel} from '../layer/local-metre-frame.ts';
import type {RouteMotionLayer, TrafficLine} from '../map-scene/city-parts.ts';
import type {LngLat, MapMode, RendererMap, SceneLayerOptions} from '../types.ts';
import {
  passengerRouteBlur,
  passengerRouteColor,
  passengerRouteProfile,
  passengerRouteWidth,
  ROUTE_LAYERS,
} from './route-materials.ts';
import {
  type MotionRun,
  routeMotionBounds,
  routeMotionPath,
  routeMotionProgress,
  routeMotionVertices,
  STRIDE,
  UNSTARTED,
} from './route-motion-geometry.ts';
import {FRAGMENT_SHADER, MOST_JAMS, VERTEX_SHADER} from './route-motion-shaders.ts';
import {type RouteReveal, responseCurve, routeRevealFrame} from './route-reveal.ts';
import {stretchesAlong} from './stretches-along.ts';

// A reveal goes on only in frames that are drawn, so that a slow first one still shows its beginning.
const REVEAL_FIRST_MS = 1000 / 60;
/**
 * A frame that comes 200 ms after the last one adds only 33.3 ms, so a reveal of 600 ms takes at
 * least 19 drawn frames.
 */
const REVEAL_STEP_MS = 1000 / 30; // the most that one frame may skip

/**
 * The order follows the vertex shader's locations: position, offset, metres, ribbon. Vertices are
 * interleaved, so the byte offsets are running sums: 0, 12, 20 and 24.
 */
const ATTRIBUTES = [3, 2, 1, 2]; // floats of a vertex, by location

type Options = Partial<Pick<SceneLayerOptions, 'isVisible'>> &
  Pick<SceneLayerOptions, 'getThemeWeight' | 'getDeckWeight' | 'highQuality' | 'onFailure'>;

interface Gpu {
  program: WebGLProgram;
  vertexArray: WebGLVertexArrayObject;
  buffer: WebGLBuffer;
  uniform: Record<Uniform, WebGLUniformLocation | null>;
}

/**
 * These must be spelled as in the shaders. WebGL answers null for a name that it does not find and
 * ignores values sent to null, so a misspelling raises no error.
 */
const UNIFORMS = [
  'matrix',
  'halfWidth',
  'deckWeight',
  'progress',
  'reveal',
  'revealFade',
  'comet',
  'paint',
  'width',
  'feather',
  'jam',
  'jamColor',
  'jams',
] as const;
type Uniform = (typeof UNIFORMS)[number];

/**
 * The whole route in one draw call. The car eats it as it drives: where it stands is one number for the shader, so a
 * fix uploads nothing. Until this layer is ready, the style's own lines show the route.
 */
export function passengerRouteMotionLayer(options: Options): RouteMotionLayer {
  const {getThemeWeight, getDeckWeight, highQuality, isVisible = () => true, onFailure} = options;
  let map: RendererMap | null = null;
  let gpu: Gpu | null = null;

  // Compared by identity: a list changed in place would go unnoticed.
  let route: readonly LngLat[] = [];
  let path: MotionRun = [];
  let bounds: ReturnType<typeof routeMotionBounds> = null;
  /** The list of which the mesh was made. */
  let meshed: readonly LngLat[] | null = null;
  let mesh: Float32Array = new Float32Array();
  /** The graphics card has this mesh; a new one waits for the next drawn frame. */
  let sent = false;

  // Metres of route behind the car, or UNSTARTED as long as no pose has been matched to this path.
  let progress = UNSTARTED;
  let mode: MapMode = 'navigation';
  let reveal: RouteReveal | null = null;

  // Kept so that a new route can look for the same lines on its own path.
  let traffic: readonly TrafficLine[] = [];
  let jams = 0;
  let jamsChanged = false;
  // Pairs of first and last metre. Only the first `jams` entries count; what lies beyond them may
  // be left from earlier traffic.
  const jam = new Float32Array(MOST_JAMS * 2);
  const jamColor = new Float32Array(MOST_JAMS * 3);

  // Uniforms stay in the program between frames, so these keys tell what it already holds. An
  // empty key matches no joined one and forces sending.
  let paintKey = '';
  let widthKey = '';
  // Width of the widest layer, and so of the whole ribbon. It outlives the frame because sendPaint
  // works it out only when the width key changes.
  let ribbonPixels = 0;
  const paint = new Float32Array(ROUTE_LAYERS.length * 4);
  const widths = new Float32Array(ROUTE_LAYERS.length);
  const feathers = new Float32Array(ROUTE_LAYERS.length);
  const ground = new CityFrame();

  const repaint = () => map?.triggerRepaint();
  const length = () => path.at(-1)?.[3] ?? 0;
  /** Where a drawing begins: at the car, or at the start of a route that has none. */
  const head = () => (progress === UNSTARTED ? 0 : progress);

  /** The first metre beyond `from` at which the road leaves the part of the map that no panel covers. */
  function visibleRouteEnd(from: number): number {
    const container = map?.getContainer();
    const width = container?.clientWidth ?? 0;
    const height = container?.clientHeight ?? 0;
    if (!map || !(width > 0 && height > 0)) return length();
    const {top = 0, bottom = 0, left = 0, right = 0} = map.getPadding();
    // Only the path's own points are tested, so the answer is the first one outside, not the exact
    // crossing. With points at 0, 50 and 120 m, from 30 and only the last one out of view, it is
    // 120.
    for (const [x, y, , metres] of path) {
      if (metres <= from) continue;
      const point = map.project(fromLocalMetres([x, y]));
      if (point.x < left || point.y < top || point.x > width - right || point.y > height - bottom) return metres;
    }
    return length();
  }

  function setUp(gl: WebGL2RenderingContext): Gpu {
    const program = linkProgram(gl, 'Route', VERTEX_SHADER, FRAGMENT_SHADER);
    const vertexArray = gl.createVertexArray();
    const buffer = gl.createBuffer();
    if (!vertexArray || !buffer) {
      // The caller never gets these objects, so what was created has to be freed here.
      release(gl, {program, vertexArray, buffer});
      throw new Error('Route vertex buffer allocation failed');
    }
    const uniform = Object.fromEntries(UNIFORMS.map(name => [name, gl.getUniformLocation(program, name)]));
    return {program, vertexArray, buffer, uniform: uniform as Gpu['uniform']};
  }

  /** The reveal's state in a frame that is about to be drawn. */
  function advanceReveal(now: number) {
    if (reveal && reveal.start !== Number.POSITIVE_INFINITY) {
      // The visible end is measured at the first drawn frame, with the camera of that moment, and
      // then stays fixed while the map moves.
      if (reveal.last === null) {
        reveal.elapsed = REVEAL_FIRST_MS;
        if (reveal.mode === 'draw') reveal.to = visibleRouteEnd(reveal.from);
      } else {
        reveal.elapsed += Math.min(REVEAL_STEP_MS, Math.max(0, now - reveal.last));
      }
      reveal.last = now;
    }
    // The moment passed on is built from the time shown, not from the clock, so pauses between
    // frames do not count. A held reveal has an infinite start, which routeRevealFrame treats as
    // progress 0: the route ends at `from`.
    const frame = routeRevealFrame(reveal, reveal ? reveal.start + reveal.elapsed : now, reveal?.to ?? length());
    // A frame without a reveal is also done, hence both tests.
    if (reveal && frame.done) {
      const {onEnd} = reveal;
      reveal = null;
      if (onEnd) queueMicrotask(onEnd); // outside the renderer's frame
    } else if (reveal && reveal.start !== Number.POSITIVE_INFINITY) {
      // Each frame asks for the next one. A held reveal does not, or the map would redraw without
      // end.
      repaint();
    }
    return frame;
  }

  /** Colours and widths go to the shader only when they differ from the last ones. */
  function sendPaint(gl: WebGL2RenderingContext, uniform: Gpu['uniform'], zoom: number, ratio: number) {
    // Steps of 1/64 keep a gradual change of theme from sending paint in each frame: 0.503 counts
    // as 0.5.
    const theme = Math.round(sceneThemeWeight(getThemeWeight()) * 64) / 64;
    const high = highQuality();
    const nextPaint = [mode, ratio, theme, high].join();
    if (nextPaint !== paintKey) {
      paintKey = nextPaint;
      const {layers} = passengerRouteProfile(mode, theme);
      for (const [i, name] of ROUTE_LAYERS.entries()) {
        const {color, opacity} = layers[name];
        // A hidden glow keeps its place with opacity 0, since the shader finds layers by index.
        const shown = name === 'glow' && !high ? 0 : opacity;
        paint.set([...passengerRouteColor(color), shown], i * 4);
      }
      gl.uniform4fv(uniform.paint, paint);
    }
    const nextWidth = [mode, zoom, ratio].join();
    if (nextWidth !== widthKey) {
      widthKey = nextWidth;
      const pixel = 1 / ratio; // of the canvas: room for smooth edges
      const sizes = ROUTE_LAYERS.map(name => passengerRouteWidth(mode, name, zoom) + pixel);
      ribbonPixels = Math.max(...sizes);
      // Shares of the ribbon: at ratio 2, layers of 4 and 10 pixels become 4.5 and 10.5, so their
      // shares are 0.43 and 1.
      widths.set(sizes.map(size => size / ribbonPixels));
      // In canvas pixels, which the shader turns into shares of the ribbon: a blur of 3 at ratio 2
      // gives 7.
      feathers.set(ROUTE_LAYERS.map(name => 1 + passengerRouteBlur(mode, name, zoom) * ratio));
      gl.uniform1fv(uniform.width, widths);
      gl.uniform1fv(uniform.feather, feathers);
    }
  }

  /** Finds the slow stretches on the path; answers the lines that find no place there. */
  function placeJams(): TrafficLine[] {
    jams = 0;
    const left = traffic.filter(({color, line}) => {
      const stretches = stretchesAlong(path, routeMotionPath(line));
      // A line is placed whole or not at all. With 14 places taken, one of three stretches is left
      // over, yet a later one of two still fits.
      if (stretches.length === 0 || jams + stretches.length > MOST_JAMS) return true;
      for (const stretch of stretches) {
        jam.set(stretch, jams * 2);
        jamColor.set(passengerRouteColor(color), jams * 3);
        jams++;
      }
      return false;
    });
    jamsChanged = true;
    repaint();
    return left;
  }

  function sendJams(gl: WebGL2RenderingContext, uniform: Gpu['uniform']) {
    if (!jamsChanged) return;
    jamsChanged = false;
    gl.uniform1i(uniform.jams, jams);
    gl.uniform2fv(uniform.jam, jam);
    gl.uniform3fv(uniform.jamColor, jamColor);
  }

  function bindVertices(gl: WebGL2RenderingContext, {vertexArray, buffer}: Gpu) {
    gl.bindVertexArray(vertexArray);
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
    // The vertex array remembers the attribute layout and its buffer, so an unchanged mesh needs
    // no more than the binding.
    if (sent) return;
    gl.bufferData(gl.ARRAY_BUFFER, mesh, gl.STATIC_DRAW);
    sent = true;
    let offset = 0;
    for (const [location, floats] of ATTRIBUTES.entries()) {
      gl.enableVertexAttribArray(location);
      gl.vertexAttribPointer(location, floats, gl.FLOAT, false, STRIDE * 4, offset);
      offset += floats * 4;
    }
  }

  return {
    id: 'passenger-route-motion',
    type: 'custom',
    renderingMode: '3d',

    ready: () => gpu !== null,

    onAdd(added, gl) {
      map = added;
      // A new context holds none of the earlier uniforms or vertices, so everything is marked as
      // unsent. Route and mesh are still here, and the next frame can send them.
      paintKey = '';
      widthKey = '';
      jamsChanged = true;
      sent = false;
      try {
        gpu = setUp(gl);
      } catch (failure) {
        onFailure(failure);
      }
    },

    setRoute(coordinates, nextMode, getPartitions) {
      mode = nextMode;
      if (coordinates === meshed) return;
      // After invalidateGeometry the same list comes back: path and progress stay, and only the
      // vertices are made again with the current partitions.
      if (coordinates !== route) {
        route = coordinates;
        path = routeMotionPath(route);
        bounds = routeMotionBounds(path);
        // The old metres mean nothing on another path.
        progress = UNSTARTED;
        if (traffic.length > 0) placeJams();
      }
      const next = routeMotionVertices(path, getPartitions());
      if (!isSame(next, mesh)) {
        mesh = next;
        sent = false;
      }
      meshed = coordinates;
      repaint();
    },

    setTraffic(lines) {
      // Without the graphics card no line is placed or remembered, and all go back to the caller.
      if (!gpu) return lines;
      // An empty list after a full one must pass, since it clears the jams.
      if (lines.length === 0 && traffic.length === 0) return lines;
      traffic = lines;
      return placeJams();
    },

    invalidateGeometry() {
      // The old mesh stays on show until setRoute is called again.
      meshed = null;
    },

    setPose(pose) {
      // Asks for no repaint; the new place shows in the next frame drawn.
      progress = routeMotionProgress(path, pose, progress, bounds);
    },

    reveal({
      durationMs = 600,
      mode: wanted = 'draw',
      comet = false,
      curve = responseCurve,
      now = performance.now(),
      onEnd,
    }) {
      // A reveal after a hold begins where the hold did, even if the car has moved on since.
      const from = reveal?.start === Number.POSITIVE_INFINITY ? reveal.from : head();
      // When this is false, the whole route shows at once and onEnd is not called.
      const shows = gpu !== null && wanted !== 'none' && durationMs > 0;
      reveal = shows
        ? {
            start: now,
            duration: durationMs,
            mode: wanted,
            comet,
            curve,
            from,
            onEnd: onEnd ?? null,
            elapsed: 0,
            last: null,
            to: null,
          }
        : null;
      repaint();
      return shows;
    },

    hold() {
      if (!gpu) return;
      reveal = {
        start: Number.POSITIVE_INFINITY,
        duration: 1,
        mode: 'draw',
        comet: false,
        curve: responseCurve,
        from: head(),
        onEnd: null,
        elapsed: 0,
        last: null,
        to: null,
      };
    },

    endReveal() {
      if (!reveal) return;
      // Drops onEnd uncalled.
      reveal = null;
      repaint();
    },

    revealing: () => reveal !== null,

    render(gl: WebGL2RenderingContext, args: CustomRenderMethodInput) {
      // Leaving here also stops a reveal's time, so it does not run out unseen.
      if (!map || !gpu || mesh.length === 0 || !isVisible()) return;
      const frame = advanceReveal(performance.now());
      const {lat} = map.getCenter();
      if (!ground.place(args, lat)) return;

      const {program, uniform} = gpu;
      const zoom = Math.round(map.getZoom() * 256) / 256;
      // Uniforms go to the program in use, so this comes before anything is sent.
      gl.useProgram(program);
      bindVertices(gl, gpu);
      sendPaint(gl, uniform, zoom, map.getPixelRatio() || 1);
      sendJams(gl, uniform);
      gl.uniformMatrix4fv(uniform.matrix, false, ground.matrix);
      // Needs the ribbonPixels that sendPaint has just settled: 10.5 pixels at 0.5 m each give
      // 2.625 m on either side.
      gl.uniform1f(uniform.halfWidth, (ribbonPixels * gradeRouteMetresPerPixel(zoom, lat)) / 2);
      gl.uniform1f(uniform.deckWeight, getDeckWeight());
      gl.uniform1f(uniform.progress, progress);
      gl.uniform1f(uniform.reveal, frame.end);
      gl.uniform1f(uniform.revealFade, frame.fade);
      gl.uniform1f(uniform.comet, frame.comet);

      // Houses and decks hide the ribbon; it hides nothing itself.
      gl.enable(gl.DEPTH_TEST);
      gl.depthFunc(gl.LEQUAL);
      gl.depthMask(false);
      gl.disable(gl.CULL_FACE);
      gl.enable(gl.BLEND);
      gl.blendEquation(gl.FUNC_ADD);
      // The fragment shader has already multiplied colour by alpha.
      gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
      gl.drawArrays(gl.TRIANGLES, 0, mesh.length / STRIDE);
      // Otherwise later attribute calls of the renderer could alter this vertex array.
      gl.bindVertexArray(null);
    },

    onRemove(_map, gl) {
      if (gpu) release(gl, gpu);
      gpu = null;
      map = null;
    },
  };
}

/** Decks come and go all over the city, few of them under the route. */
function isSame(a: Float32Array, b: Float32Array): boolean {
  return a.length === b.length && a.every((value, i) => value === b[i]);
}

/**
 * Takes a half-made set too, since WebGL's delete calls ignore null.
 */
function release(
  gl: WebGL2RenderingContext,
  {program, vertexArray, buffer}: Partial<Record<keyof Gpu, object | null>>,
) {
  gl.deleteBuffer(buffer ?? null);
  gl.deleteVertexArray(vertexArray ?? null);
  gl.deleteProgram(program ?? null);
}
