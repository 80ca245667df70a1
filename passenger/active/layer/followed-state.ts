type Values = [name: GLenum, value: unknown][];
type Change = (...values: unknown[]) => Values;

/** The calls that a context's slow answers depend on, and what each of them changes. */
function changesOf(gl: WebGL2RenderingContext): Record<string, Change> {
  const equations: Change = (rgb, alpha = rgb) => [
    [gl.BLEND_EQUATION_RGB, rgb],
    [gl.BLEND_EQUATION_ALPHA, alpha],
  ];
  const factors: Change = (srcRGB, dstRGB, srcAlpha = srcRGB, dstAlpha = dstRGB) => [
    [gl.BLEND_SRC_RGB, srcRGB],
    [gl.BLEND_DST_RGB, dstRGB],
    [gl.BLEND_SRC_ALPHA, srcAlpha],
    [gl.BLEND_DST_ALPHA, dstAlpha],
  ];
  return {
    depthMask: write => [[gl.DEPTH_WRITEMASK, write]],
    depthFunc: test => [[gl.DEPTH_FUNC, test]],
    colorMask: (...channels) => [[gl.COLOR_WRITEMASK, channels]],
    clearColor: (...color) => [[gl.COLOR_CLEAR_VALUE, color]],
    depthRange: (near, far) => [[gl.DEPTH_RANGE, [near, far]]],
    polygonOffset: (factor, units) => [
      [gl.POLYGON_OFFSET_FACTOR, factor],
      [gl.POLYGON_OFFSET_UNITS, units],
    ],
    blendEquation: equations,
    blendEquationSeparate: equations,
    blendFunc: factors,
    blendFuncSeparate: factors,
  };
}

const followed = new WeakMap<WebGL2RenderingContext, Map<GLenum, unknown>>();

/**
 * `gl.getParameter` for what runs on every frame. A browser keeps only some of the state beside the page; for the rest
 * the page stands still until the GPU's process answers. So that is asked for once, and then followed through the calls
 * that change it.
 */
export function glParameter(gl: WebGL2RenderingContext, name: GLenum): unknown {
  const isReal = typeof WebGL2RenderingContext !== 'undefined' && gl instanceof WebGL2RenderingContext;
  const values = isReal ? (followed.get(gl) ?? follow(gl)) : null;
  return values?.has(name) ? values.get(name) : gl.getParameter(name);
}

function follow(gl: WebGL2RenderingContext): Map<GLenum, unknown> {
  const values = new Map<GLenum, unknown>();
  const changes = Object.entries(changesOf(gl));
  const ask = () => {
    for (const [, change] of changes) for (const [name] of change()) values.set(name, gl.getParameter(name));
  };
  for (const [call, change] of changes) {
    const original: unknown = Reflect.get(gl, call);
    if (typeof original !== 'function') continue;
    const following = (...args: unknown[]) => {
      for (const [name, value] of change(...args)) values.set(name, value);
      original.apply(gl, args);
    };
    Object.defineProperty(gl, call, {value: following});
  }
  ask();
  gl.canvas.addEventListener('webglcontextrestored', ask); // with everything as in a new one
  followed.set(gl, values);
  return values;
}
