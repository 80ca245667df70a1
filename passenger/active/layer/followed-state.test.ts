/*
 * Runs glParameter against a small fake context whose getParameter answers with a recognisable
 * string, so that an answer from the context can be told from a value followed through calls. The
 * fake class also takes the place of the global WebGL2RenderingContext, since glParameter follows
 * only instances of that class and asks directly for anything else.
 */
import {afterEach, expect, test, vi} from 'vitest';
import {glParameter} from './followed-state.ts';

afterEach(() => vi.unstubAllGlobals());

test('state that only the GPU knows is asked for once, and follows every call that changes it', () => {
  const told = vi.fn();
  class Context {
    canvas = new EventTarget();
    DEPTH_FUNC = 1;
    BLEND_SRC_ALPHA = 2;
    COLOR_WRITEMASK = 3;
    VIEWPORT = 4;
    getParameter = vi.fn((name: number) => `asked ${name}`);
    depthFunc = (test: number) => told(test);
    blendFunc() {}
    blendFuncSeparate() {}
    colorMask() {}
  }
  vi.stubGlobal('WebGL2RenderingContext', Context);
  const context = new Context();
  const gl = context as unknown as WebGL2RenderingContext;

  expect(glParameter(gl, gl.DEPTH_FUNC)).toBe('asked 1');
  // The first question has already fetched all followed state, so from here on one more
  // getParameter call for it would fail the test.
  context.getParameter.mockClear();
  gl.depthFunc(515);
  gl.blendFunc(5, 6);
  gl.colorMask(true, true, false, true);
  const state = () => [gl.DEPTH_FUNC, gl.BLEND_SRC_ALPHA, gl.COLOR_WRITEMASK].map(name => glParameter(gl, name));
  expect(state()).toEqual([515, 5, [true, true, false, true]]);
  gl.blendFuncSeparate(5, 6, 7, 8);
  // blendFunc(5, 6) gave alpha the colour factor 5 by default; the separate call passes 7 for it.
  expect(state()[1]).toBe(7);
  expect(told).toHaveBeenCalledExactlyOnceWith(515);
  expect(context.getParameter).not.toHaveBeenCalled();

  expect(glParameter(gl, gl.VIEWPORT)).toBe('asked 4'); // the browser knows this one
  // A restored context starts from its defaults, so the followed values are asked for again and
  // 515 gives way to 'asked 1'.
  context.canvas.dispatchEvent(new Event('webglcontextrestored'));
  expect(state()).toEqual(['asked 1', 'asked 2', 'asked 3']);
});
