/**
 * The light end of the city's look, cool porcelain by day, and how it blends with the graphite night. Both ends name
 * the same surfaces in the same order, so a theme change never touches an index, a mesh or the light's direction.
 */

export type Rgb = readonly [red: number, green: number, blue: number];

/** A light fixed in the world: it stands at a compass bearing and an angle from the zenith, in degrees. */
export interface WorldLight {
  readonly ambient: number;
  readonly key: number;
  readonly azimuth: number;
  readonly polar: number;
}

export interface SceneMaterial {
  readonly name: string;
  readonly color: Rgb; // display values; the lighting uses them without a change of colour space
  readonly roughness: number; // of the diffuse term, in radians
  readonly satinRoughness: number;
  readonly coat: number; // strength of the satin sheen
}

export type MaterialTable = readonly SceneMaterial[];

export function material(
  name: string,
  color: Rgb,
  roughness: number,
  satinRoughness: number,
  coat: number,
): SceneMaterial {
  return Object.freeze({name, color: Object.freeze(color), roughness, satinRoughness, coat});
}

export const SOFT_LIGHT_PROFILE: WorldLight = Object.freeze({ambient: 0.82, key: 0.42, azimuth: 225, polar: 34});

/** What distant surfaces fade toward by day. */
export const SCENE_LIGHT_FOG: Rgb = Object.freeze([0.785, 0.805, 0.829] as const);

export const SOFT_LIGHT_MATERIALS: MaterialTable = Object.freeze([
  material('ground', [0.736, 0.751, 0.772], 1.08, 0.86, 0.012),
  material('major-road', [0.532, 0.532, 0.532], 1.08, 0.87, 0.012),
  material('secondary-road', [0.582, 0.582, 0.582], 1.1, 0.9, 0.009),
  material('local-road', [0.623, 0.623, 0.623], 1.12, 0.92, 0.006),
  // biome-ignore lint/suspicious/noApproximativeNumericConstant: a colour
  material('park', [0.624, 0.707, 0.629], 1.18, 0.92, 0.007),
  material('open-industrial', [0.724, 0.74, 0.76], 1.12, 0.88, 0.009),
  material('parking', [0.65, 0.667, 0.689], 1.1, 0.84, 0.012),
  material('water', [0.506, 0.667, 0.764], 0.98, 0.78, 0.02),
  material('built-ground', [0.739, 0.754, 0.775], 1.08, 0.87, 0.012),
  material('path', [0.686, 0.686, 0.686], 1.15, 0.91, 0.004),
  material('facade', [0.672, 0.687, 0.711], 1.02, 0.86, 0.01),
  material('roof', [0.804, 0.82, 0.838], 1.1, 0.84, 0.018),
]);

/** 0 is the dark end, 1 the light one; anything that is no number counts as dark. */
export function sceneThemeWeight(value = 0): number {
  return Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0;
}

export function mix(from: number, to: number, weight: number): number {
  return from + (to - from) * weight;
}

/** The material at a theme weight; the shared records themselves at both ends. */
export function sceneThemeMaterial(
  darkMaterial: SceneMaterial | null | undefined,
  index: number,
  weight = 0,
): SceneMaterial | null {
  const light = SOFT_LIGHT_MATERIALS[index];
  const t = sceneThemeWeight(weight);
  if (!light || !darkMaterial) return null;
  if (t === 0) return darkMaterial;
  if (t === 1) return light;

  const dark = darkMaterial;
  const channel = (i: 0 | 1 | 2) => mix(dark.color[i], light.color[i], t);
  return {
    name: dark.name,
    color: [channel(0), channel(1), channel(2)],
    roughness: mix(dark.roughness, light.roughness, t),
    satinRoughness: mix(dark.satinRoughness, light.satinRoughness, t),
    coat: mix(dark.coat, light.coat, t),
  };
}

/** A number as shader text: GLSL ES takes no whole number where a float belongs. */
export function glslFloat(value: number): string {
  return Number.isInteger(value) ? value.toFixed(1) : String(value);
}

/**
 * Last step of a city layer's colour: distance haze in the theme's fog, then a dither of half a level, fixed to the
 * pixel so that it never shimmers. Goes after `CITY_DEPTH_GLSL`, which brings `cityDepthShade`.
 */
export const SCENE_THEME_GLSL = `
uniform float themeWeight;
vec3 sceneThemeDepthShade(vec3 color, vec3 world, vec3 eye, vec4 depthView) {
  vec3 fog = mix(vec3(${glslFloat(5 / 255)}), vec3(${SCENE_LIGHT_FOG.map(glslFloat).join(', ')}), themeWeight);
  vec3 shaded = cityDepthShade(color, world, eye, depthView, fog);
  float rank = fract(52.9829189 * fract(0.06711056 * gl_FragCoord.x + 0.00583715 * gl_FragCoord.y));
  return clamp(shaded + (rank - 0.5) / 255.0, 0.0, 1.0);
}
`;
