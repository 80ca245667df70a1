/** A shader program, or an error that says what the driver refused. `owner` names the drawing in that error. */
export function linkProgram(
  gl: WebGL2RenderingContext,
  owner: string,
  vertex: string,
  fragment: string,
  linkFailure = `${owner} link failed`,
): WebGLProgram {
  // Filled as soon as each shader exists, so that the finally block also deletes the first one
  // when the second fails to compile.
  const shaders: WebGLShader[] = [];
  let program: WebGLProgram | null = null;
  try {
    for (const [type, source] of [
      [gl.VERTEX_SHADER, vertex],
      [gl.FRAGMENT_SHADER, fragment],
    ] as const) {
      const shader = gl.createShader(type);
      if (!shader) throw new Error(`${owner} shader allocation failed`);
      shaders.push(shader);
      gl.shaderSource(shader, source);
      gl.compileShader(shader);
      if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) {
        // The log may be null or empty, so the owner's name then has to tell which drawing failed.
        throw new Error(gl.getShaderInfoLog(shader) || `${owner} shader compilation failed`);
      }
    }
    program = gl.createProgram();
    if (!program) throw new Error(`${owner} program allocation failed`);
    for (const shader of shaders) gl.attachShader(program, shader);
    gl.linkProgram(program);
    if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
      throw new Error(gl.getProgramInfoLog(program) || linkFailure);
    }
    return program;
  } catch (failure) {
    // Still null when a shader failed before the program was created; WebGL ignores deleting null.
    gl.deleteProgram(program);
    throw failure;
  } finally {
    // Runs after success too: a shader attached to a living program is only marked for deletion
    // and goes when the program does.
    for (const shader of shaders) gl.deleteShader(shader);
  }
}
