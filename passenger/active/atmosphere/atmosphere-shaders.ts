import {glslFloat, SCENE_LIGHT_FOG} from '../appearance/scene-theme.ts';
import {CITY_DEPTH} from '../buildings/city-depth.ts';

const {onset, strength, falloff, fog} = CITY_DEPTH;

export const VERTEX_SHADER = `#version 300 es
layout(location = 0) in vec2 corner;
out vec2 clip;

void main() {
  clip = corner;
  gl_Position = vec4(corner, 0.0, 1.0);
}
`;

/**
 * The depth of flat ground follows from its row on the screen alone; it is measured against the row of the point that
 * the camera looks at. The dither is fixed to the pixel, so that a smooth night neither bands nor shimmers.
 */
export const SCREEN_GRADE_SHADER = `#version 300 es
precision highp float;
in vec2 clip;
uniform float strength;
uniform float screenSlope;
uniform float focalRow;
uniform float vignetteWeight;
out vec4 color;

void main() {
  float depth = 1.0 / max(0.26, 1.0 - screenSlope * (clip.y - focalRow));
  float excess = max(0.0, depth - ${glslFloat(onset)});
  float far = ${glslFloat(strength)} * (1.0 - exp(-${glslFloat(falloff)} * excess * excess));
  float foreground = smoothstep(0.22, 1.20, focalRow - clip.y);
  float alpha = strength * (0.085 + 0.86 * far + 0.13 * foreground);
  float vignette = 0.16 * smoothstep(0.78, 1.48, length(vec2(0.86 * clip.x, clip.y)));
  alpha += (1.0 - alpha) * strength * vignette * vignetteWeight;

  float rank = fract(52.9829189 * fract(0.06711056 * gl_FragCoord.x + 0.00583715 * gl_FragCoord.y));
  float dither = (rank - 0.5) * min(1.0, 64.0 * alpha) / 255.0;
  color = vec4(vec3(${glslFloat(fog)} * alpha + dither), alpha);
}
`;

/** Haze by the true distance of the ground under each pixel. */
export const GROUND_HAZE_SHADER = `#version 300 es
precision highp float;
in vec2 clip;
uniform float strength;
uniform float themeWeight;
uniform mat4 inverseView;
out vec4 color;

void main() {
  color = vec4(0.0);
  vec4 near = inverseView * vec4(clip, -1.0, 1.0);
  vec4 far = inverseView * vec4(clip, 1.0, 1.0);
  if (abs(near.w) < 1e-8 || abs(far.w) < 1e-8) return;
  vec3 from = near.xyz / near.w;
  vec3 ray = far.xyz / far.w - from;
  if (abs(ray.z) < 1e-6) return;
  float t = -from.z / ray.z;
  if (t < 0.0 || t > 1.0) return;
  float haze = strength * smoothstep(160.0, 1000.0, length(from.xy + t * ray.xy));
  color = vec4(mix(vec3(0.048), vec3(${SCENE_LIGHT_FOG.map(glslFloat).join(', ')}), themeWeight) * haze, haze);
}
`;
