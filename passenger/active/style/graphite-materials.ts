/*
 * Sets the night look of the city: one fixed light, a table of surface materials with a variant
 * for drivers, and the reflection model that turns them into brightness. The diffuse and satin
 * formulas exist twice, in TypeScript for working out flat colours and as GLSL strings for
 * shaders, so a change to one has to be made in the other. The light's strengths are written into
 * the shader text when the module loads; the scene variant blends them with the soft light by
 * `themeWeight`.
 */
import {clamp} from '../../../shared/clamp.ts';
import {
  glslFloat,
  type MaterialTable,
  material,
  type Rgb,
  type SceneMaterial,
  SOFT_LIGHT_MATERIALS,
  SOFT_LIGHT_PROFILE,
  type WorldLight,
} from '../appearance/scene-theme.ts';

export {SOFT_LIGHT_MATERIALS, SOFT_LIGHT_PROFILE};

/** The one light of the city by night. It stands in the south-west and never follows the camera. */
export const GRAPHITE_LIGHT: WorldLight = Object.freeze({ambient: 0.21, key: 1.7, azimuth: 225, polar: 34});

/**
 * The order of the rows matters: the flat map colours look a material up by position, such as 0
 * for ground, 7 for water and 11 for the roof, so inserting or moving a row would repaint other
 * surfaces. After the name come colour, roughness, satin roughness and coat.
 */
export const GRAPHITE_MATERIALS: MaterialTable = Object.freeze([
  material('ground', [0.06, 0.06, 0.06], 1.02, 0.82, 0.018),
  material('major-road', [0.261, 0.261, 0.261], 1.04, 0.86, 0.012),
  material('secondary-road', [0.215, 0.215, 0.215], 1.08, 0.89, 0.009),
  material('local-road', [0.175, 0.175, 0.175], 1.1, 0.92, 0.005),
  material('park', [0.12, 0.158, 0.132], 1.14, 0.91, 0.008),
  material('open-industrial', [0.074, 0.074, 0.074], 1.06, 0.86, 0.014),
  material('parking', [0.086, 0.086, 0.086], 1.04, 0.81, 0.02),
  material('water', [0.067, 0.174, 0.247], 0.88, 0.76, 0.026),
  material('built-ground', [0.063, 0.063, 0.063], 1.02, 0.84, 0.017),
  material('path', [0.008, 0.008, 0.008], 1.08, 0.91, 0.004),
  material('facade', [0.105, 0.107, 0.11], 1.03, 0.88, 0.01),
  material('roof', [0.144, 0.147, 0.149], 1.04, 0.82, 0.016),
]);

/** A driver's working map: a cooler ground and glossier buildings; roads, water and paths as everywhere. */
const OPERATIONAL: Readonly<Record<string, Partial<SceneMaterial>>> = {
  ground: {color: [0.102, 0.106, 0.112]},
  park: {color: [0.146, 0.203, 0.157]},
  'open-industrial': {color: [0.099, 0.103, 0.109]},
  parking: {color: [0.084, 0.088, 0.094]},
  'built-ground': {color: [0.103, 0.107, 0.113]},
  facade: {color: [0.076, 0.08, 0.086], roughness: 0.88, satinRoughness: 0.79, coat: 0.021},
  roof: {color: [0.123, 0.128, 0.135], roughness: 0.96, satinRoughness: 0.72, coat: 0.042},
};

/**
 * Mapping over the night table keeps its order, so an index means the same surface in both tables.
 */
const OPERATIONAL_MATERIALS: MaterialTable = Object.freeze(
  GRAPHITE_MATERIALS.map(dark => {
    // Spreading a missing entry adds nothing, so water keeps its night values, while the roof's
    // coat goes from 0.016 to 0.042. The driver's values come second in order to win.
    const own = {...dark, ...OPERATIONAL[dark.name]};
    return material(own.name, own.color, own.roughness, own.satinRoughness, own.coat);
  }),
);

export function graphiteMaterials(operationalDriver = false): MaterialTable {
  return operationalDriver ? OPERATIONAL_MATERIALS : GRAPHITE_MATERIALS;
}

/** The two Oren–Nayar coefficients of a roughness in radians. */
export function graphiteDiffuseCoefficients(roughness: number): [a: number, b: number] {
  // NaN and infinities become 0, which yields [1, 0], a plain cosine falloff. Finite values above
  // π/2 stop there.
  const sigma = Number.isFinite(roughness) ? Math.min(Math.PI / 2, Math.max(0, roughness)) : 0;
  const square = sigma * sigma;
  // A roughness of 1.02 has a square of 1.0404 and gives about [0.620, 0.414].
  return [1 - (0.5 * square) / (square + 0.33), (0.45 * square) / (square + 0.09)];
}

type Vector = ArrayLike<number>;

function unit(vector: Vector): Rgb | null {
  // A missing component becomes NaN and makes the length unusable, and a fourth one fails the
  // count. Null also covers a vector too short to have a direction.
  const [x = Number.NaN, y = Number.NaN, z = Number.NaN] = Array.from(vector);
  const length = Math.hypot(x, y, z);
  if (vector.length !== 3 || !Number.isFinite(length) || length <= 1e-8) return null;
  return [x / length, y / length, z / length];
}

const dot = (a: Rgb, b: Rgb) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];

/** The satin sheen that `graphiteSatin` adds in the shaders, for calibrating flat colours against it. */
export function graphiteSatinResponse(
  normal: Vector,
  light: Vector,
  view: Vector,
  roughness: number,
  coat: number,
  keyVisibility = 1,
): number {
  const n = unit(normal);
  const l = unit(light);
  const v = unit(view);
  if (!n || !l || !v || ![roughness, coat, keyVisibility].every(Number.isFinite)) return 0;

  const nl = dot(n, l);
  const nv = dot(n, v);
  const h = unit([l[0] + v[0], l[1] + v[1], l[2] + v[2]]);
  // There is no sheen when the light or the viewer is level with the surface or behind it.
  if (nl <= 0 || nv <= 0 || !h) return 0;

  const r = clamp(roughness, 0.58, 1);
  const alpha2 = r ** 4;
  const nh = clamp(dot(n, h), 0, 1);
  const vh = clamp(dot(v, h), 0, 1);
  const distribution = alpha2 ** 2 / (nh * nh * (alpha2 - 1) + 1) ** 2; // scaled to a peak of 1
  const k = (r + 1) ** 2 / 8;
  const visibility = (nl / (nl * (1 - k) + k)) * (nv / (nv * (1 - k) + k));
  // Dividing by 0.04 makes the head-on value 1. It climbs towards 25 at a grazing angle, which the
  // clamp below cuts back.
  const fresnel = (0.04 + 0.96 * (1 - vh) ** 5) / 0.04;
  // With light and view both along the normal each factor is 1, so a coat of 0.02 returns 0.02.
  // The result stays between 0 and 0.05.
  return clamp(coat, 0, 0.05) * clamp(distribution * visibility * fresnel * nl, 0, 1) * clamp(keyVisibility, 0, 1);
}

/**
 * `ab` takes the pair from `graphiteDiffuseCoefficients`. The floor of 0.0001 avoids a division by
 * zero when light and viewer are both behind the surface; the factor `nl` then leaves the ambient
 * light alone.
 */
export const GRAPHITE_DIFFUSE_GLSL = `
float graphiteDiffuse(vec3 n, vec3 l, vec3 v, vec2 ab) {
  float nl = max(0.0, dot(n, l));
  float nv = max(0.0, dot(n, v));
  float angular = max(0.0, dot(l, v) - nl * nv) / max(max(nl, nv), 0.0001);
  return nl * (ab.x + ab.y * angular);
}
vec3 graphiteShade(vec3 base, vec3 n, vec3 l, vec3 v, vec2 ab) {
  return base * (${glslFloat(GRAPHITE_LIGHT.ambient)} + ${glslFloat(GRAPHITE_LIGHT.key)} * graphiteDiffuse(n, l, v, ab));
}
`;

/** Goes after `SCENE_THEME_GLSL`, whose `themeWeight` it reads. */
export const SCENE_DIFFUSE_GLSL = `${GRAPHITE_DIFFUSE_GLSL}
vec2 sceneThemeDiffuseAB(float roughness) {
  float sigma = clamp(roughness, 0.0, 1.57079632679);
  float square = sigma * sigma;
  return vec2(1.0 - 0.5 * square / (square + 0.33), 0.45 * square / (square + 0.09));
}
float sceneThemeAmbient() {
  return mix(${glslFloat(GRAPHITE_LIGHT.ambient)}, ${glslFloat(SOFT_LIGHT_PROFILE.ambient)}, themeWeight);
}
float sceneThemeKey() {
  return mix(${glslFloat(GRAPHITE_LIGHT.key)}, ${glslFloat(SOFT_LIGHT_PROFILE.key)}, themeWeight);
}
vec3 sceneThemeShade(vec3 base, vec3 n, vec3 l, vec3 v, vec2 ab) {
  return base * (sceneThemeAmbient() + sceneThemeKey() * graphiteDiffuse(n, l, v, ab));
}
`;

/**
 * Follows `graphiteSatinResponse` factor by factor, without the key visibility. It doesn't
 * normalise `n`, `l` and `v`, so they have to arrive at unit length.
 */
export const GRAPHITE_SATIN_GLSL = `
float graphiteSatin(vec3 n, vec3 l, vec3 v, float roughness, float coat) {
  float nl = dot(n, l);
  float nv = dot(n, v);
  vec3 halfway = l + v;
  if (nl <= 0.0 || nv <= 0.0 || dot(halfway, halfway) < 1e-8) return 0.0;
  vec3 h = normalize(halfway);
  float r = clamp(roughness, 0.58, 1.0);
  float alpha = r * r;
  float alpha2 = alpha * alpha;
  float nh = clamp(dot(n, h), 0.0, 1.0);
  float vh = clamp(dot(v, h), 0.0, 1.0);
  float d = nh * nh * (alpha2 - 1.0) + 1.0;
  float distribution = alpha2 * alpha2 / (d * d);
  float k = (r + 1.0) * (r + 1.0) / 8.0;
  float visibility = nl / (nl * (1.0 - k) + k) * nv / (nv * (1.0 - k) + k);
  float graze = 1.0 - vh;
  float fresnel = (0.04 + 0.96 * graze * graze * graze * graze * graze) / 0.04;
  return clamp(coat, 0.0, 0.05) * clamp(distribution * visibility * fresnel * nl, 0.0, 1.0);
}
`;
