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
