import {vec3} from 'gl-matrix';
import {glslFloat} from '../appearance/scene-theme.ts';

/** Aerial perspective: how surfaces pale with their distance, measured against the point the camera looks at. */
export const CITY_DEPTH = Object.freeze({
  onset: 0.72, // share of the focus distance below which the air is clear
  strength: 0.68,
  falloff: 3,
  fog: 5 / 255,
});

export function cityDepthAmount(viewDepth: number, focusDepth: number): number {
  if (!Number.isFinite(viewDepth) || !Number.isFinite(focusDepth) || focusDepth <= 0) return 0;
  const excess = Math.max(0, viewDepth / focusDepth - CITY_DEPTH.onset);
  return -CITY_DEPTH.strength * Math.expm1(-CITY_DEPTH.falloff * excess * excess);
}

/** What a layer takes when a frame has no depth view: its air is clear. */
export const CLEAR_DEPTH_VIEW = new Float32Array([0, 0, -1, 1e20]);

function areFinite(values: ArrayLike<number>, length: number): boolean {
  if (values.length !== length) return false;
  for (let i = 0; i < length; i++) if (!Number.isFinite(values[i])) return false;
  return true;
}

const LARGEST_FLOAT = 3.4028234663852886e38;
const AXES = [new Float64Array(3), new Float64Array(3), new Float64Array(3)] as const; // right, up, back; every frame writes them anew
const normal = new Float64Array(3);

/**
 * The camera's direction in local metres, and the distance at which it looks at the ground. `camera` leads from the
 * camera to local metres, column by column. Null, with `output` untouched, for a camera that does not look down.
 */
export function cityDepthView(
  camera: ArrayLike<number>,
  eye: ArrayLike<number>,
  output: Float32Array = new Float32Array(4),
): Float32Array | null {
  if (!areFinite(camera, 16) || !areFinite(eye, 3) || output.length !== 4) return null;
  const height = eye[2] ?? 0;
  if (Math.abs(camera[15] ?? 0) < 1e-12 || height <= 0) return null;

  for (const [i, axis] of AXES.entries()) {
    vec3.set(axis, camera[i * 4] ?? 0, camera[i * 4 + 1] ?? 0, camera[i * 4 + 2] ?? 0);
    const length = vec3.length(axis);
    if (!(length >= 1e-8 && length < Number.POSITIVE_INFINITY)) return null;
    vec3.scale(axis, axis, 1 / length);
  }
  const [right, up, back] = AXES;
  const down = back[2] ?? 0;
  const isFlat = Math.abs(vec3.dot(vec3.cross(normal, right, up), back)) < 1e-8;
  if (isFlat || down <= 1e-4) return null;

  const focus = height / down;
  if (!(focus > 0 && focus <= LARGEST_FLOAT)) return null;
  for (let i = 0; i < 3; i++) output[i] = -(back[i] ?? 0);
  output[3] = focus;
  return output;
}

/** The shaders' colour of a point, computed here. */
export function cityDepthColor(
  color: ArrayLike<number>,
  world: ArrayLike<number>,
  eye: ArrayLike<number>,
  depthView: ArrayLike<number>,
  fog: ArrayLike<number> = [CITY_DEPTH.fog, CITY_DEPTH.fog, CITY_DEPTH.fog],
): [red: number, green: number, blue: number] | null {
  if (![color, world, eye, fog].every(vector => areFinite(vector, 3)) || !areFinite(depthView, 4)) return null;
  const focus = depthView[3] ?? 0;
  if (focus <= 0) return null;
  const along = (axis: number) => ((world[axis] ?? 0) - (eye[axis] ?? 0)) * (depthView[axis] ?? 0);
  const amount = cityDepthAmount(along(0) + along(1) + along(2), focus);
  const channel = (i: number) => (color[i] ?? 0) + ((fog[i] ?? 0) - (color[i] ?? 0)) * amount;
  return [channel(0), channel(1), channel(2)];
}

/** The same curve for shaders. Goes first: the theme's snippets call these functions. */
export const CITY_DEPTH_GLSL = `
float cityDepthAmount(float viewDepth, float focusDepth) {
  if (focusDepth <= 0.0) return 0.0;
  float excess = max(0.0, viewDepth / focusDepth - ${glslFloat(CITY_DEPTH.onset)});
  return ${glslFloat(CITY_DEPTH.strength)} * (1.0 - exp(-${glslFloat(CITY_DEPTH.falloff)} * excess * excess));
}
vec3 cityDepthShade(vec3 color, vec3 world, vec3 eye, vec4 depthView, vec3 fog) {
  return mix(color, fog, cityDepthAmount(dot(world - eye, depthView.xyz), depthView.w));
}
vec3 cityDepthShade(vec3 color, vec3 world, vec3 eye, vec4 depthView) {
  return cityDepthShade(color, world, eye, depthView, vec3(${glslFloat(CITY_DEPTH.fog)}));
}
`;
