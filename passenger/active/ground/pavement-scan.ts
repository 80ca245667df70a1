// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {asphaltScan} from './asphalt-scan.ts';

/*
 * The grain of asphalt for streets that are seen from close by: one small texture for all layers of a GPU context, and
 * the shader function that makes a faint difference in brightness of it.
 */

interface PavementScan {
  readonly texture: WebGLTexture;
  /** Layers that hold it. */
  owners: number;
}

const SIZE = 64; // samples
const METRES = 4; // that they stretch over
const STRENGTH = 0.061;

const scans = new WeakMap<WebGL2RenderingContext, PavementScan>();

/** Null where there can be no texture; streets are then plain. Whoever gets one gives it back when they go. */
export function acquirePavementScan(gl: WebGL2RenderingContext): PavementScan | null {
  const shared = scans.get(gl);
  if (shared) {
    shared.owners++;
    return shared;
  }
  const texture = gl.createTexture?.();
  if (!texture) return null;
  const bound = gl.getParameter(gl.TEXTURE_BINDING_2D);
  try {
    const samples = pavementSamples();
    gl.bindTexture(gl.TEXTURE_2D, texture);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.R8, SIZE, SIZE, 0, gl.RED, gl.UNSIGNED_BYTE, samples);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR_MIPMAP_LINEAR);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);
    gl.generateMipmap(gl.TEXTURE_2D);
    const scan = {texture, owners: 1};
    scans.set(gl, scan);
    return scan;
  } catch (failure) {
    gl.deleteTexture(texture);
    throw failure;
  } finally {
    gl.bindTexture(gl.TEXTURE_2D, bound);
  }
}

/** Each byte holds two greys, the high bits first. */
export function pavementSamples(packed = asphaltScan): Uint8Array<ArrayBuffer> {
  const bytes = atob(packed);
  const samples = new Uint8Array(2 * bytes.length);
  for (let i = 0; i < bytes.length; i++) {
    const pair = bytes.charCodeAt(i);
    samples[2 * i] = (pair >> 4) * 17;
    samples[2 * i + 1] = (pair & 15) * 17;
  }
  return samples;
}

export function releasePavementScan(gl: WebGL2RenderingContext, scan: PavementScan | null): void {
  if (!scan) return;
  scan.owners--;
  if (scan.owners > 0) return;
  gl.deleteTexture(scan.texture);
  scans.delete(gl);
}

/** Draws with the grain on the active texture unit, and leaves the unit as it was. */
export function withPavementScan<Result>(
  gl: WebGL2RenderingContext,
  scan: PavementScan | null,
  uniform: WebGLUniformLocation | null,
  draw: () => Result,
): Result {
  if (!scan) return draw();
  const unit = gl.getParameter(gl.ACTIVE_TEXTURE) - gl.TEXTURE0;
  const texture = gl.getParameter(gl.TEXTURE_BINDING_2D);
  const sampler = gl.getParameter(gl.SAMPLER_BINDING);
  try {
    if (sampler) gl.bindSampler(unit, null); // it would replace the texture's own filters
    gl.bindTexture(gl.TEXTURE_2D, scan.texture);
    gl.uniform1i(uniform, unit);
    return draw();
  } finally {
    gl.bindTexture(gl.TEXTURE_2D, texture);
    if (sampler) gl.bindSampler(unit, sampler);
  }
}

/** `pavementLuminance` of a place in metres: what to add to a street's brightness there. */
export function pavementScanShader(scan: PavementScan | null): string {
  if (!scan) return 'float pavementLuminance(vec2 metres) { return 0.0; }\n';
  return `uniform sampler2D roadScan;
float pavementLuminance(vec2 metres) {
  return (texture(roadScan, metres * ${1 / METRES}).r - 0.5) * ${STRENGTH};
}
`;
}
