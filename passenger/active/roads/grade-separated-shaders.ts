/*
 * GLSL for drawing raised road decks and the strips of the route on them. The vertex stage scales
 * heights by `elevationWeight` and hands on `tone`; the fragment stage uses `lit` to decide how to
 * read it, either as the position across a strip, whose edges are at -1 and 1, or as the number of
 * a road material. Both branches return colour already multiplied by alpha, so the blending has to
 * expect that.
 */
import {glslFloat, type MaterialTable, SCENE_THEME_GLSL, SOFT_LIGHT_MATERIALS} from '../appearance/scene-theme.ts';
import {CITY_DEPTH_GLSL} from '../buildings/city-depth.ts';
import {GRAPHITE_SATIN_GLSL, SCENE_DIFFUSE_GLSL} from '../style/graphite-materials.ts';
import {STONE_SURFACE_OFFSET, STONE_TONE_GLSL} from './pavement.ts';

/**
 * Flattening z also turns the slopes, so the horizontal part of the normal takes the same weight:
 * at half height (2, 0, 1) becomes (1, 0, 1) before it is normalised. At weight 0 a vertical
 * wall's normal would have no length without the floor of 0.0001.
 */
export const DECK_VERTEX_SHADER = `#version 300 es
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in float tone;
uniform mat4 matrix;
uniform float elevationWeight;
out vec3 worldPosition;
out vec3 faceNormal;
out float surfaceTone;

void main() {
  worldPosition = vec3(position.xy, position.z * elevationWeight);
  float rise = max(elevationWeight, 0.0001); // a flat deck still has a normal
  faceNormal = normalize(vec3(normal.xy * rise, normal.z));
  surfaceTone = tone;
  gl_Position = matrix * vec4(worldPosition, 1.0);
}
`;

/**
 * The same numbers as `roadMaterial` gives. The shader tells them apart by thresholds halfway
 * between: a stone tone of 18 leaves 18 - 16 = 2, which is above 1.5 but not above 2.5, so
 * SECONDARY.
 */
const MAJOR = 1;
const SECONDARY = 2;
const LOCAL = 3;

/** Decks, lit like the city's streets, and the soft strips of the route on them. */
export function deckFragmentShader(materials: MaterialTable): string {
  // A row missing from the table would put the text `undefined` into the GLSL, which then does not
  // compile.
  const vec3 = (table: MaterialTable, i: number) => `vec3(${table[i]?.color.map(glslFloat).join(', ')})`;
  const road = (i: number) => `mix(${vec3(materials, i)}, ${vec3(SOFT_LIGHT_MATERIALS, i)}, themeWeight)`;
  const day = (value: 'roughness' | 'satinRoughness' | 'coat') => glslFloat(SOFT_LIGHT_MATERIALS[MAJOR]?.[value] ?? 0);
  return `#version 300 es
precision highp float;
in vec3 worldPosition;
in vec3 faceNormal;
in float surfaceTone;
uniform vec3 light;
uniform vec3 eye;
uniform vec4 diffuse;
uniform vec4 material;
uniform float lit;
uniform float routeFeather;
uniform vec4 cityView;
out vec4 color;
${CITY_DEPTH_GLSL}
${SCENE_THEME_GLSL}
${SCENE_DIFFUSE_GLSL}
${GRAPHITE_SATIN_GLSL}
vec4 routeStrip() {
  float across = abs(surfaceTone);
  float edge = max(fwidth(surfaceTone) * routeFeather, 0.0001);
  float alpha = material.a * (1.0 - smoothstep(1.0 - edge, 1.0, across));
  return vec4(material.rgb * alpha, alpha);
}

vec4 deck() {
  vec3 toEye = eye - worldPosition;
  vec3 v = toEye / max(length(toEye), 0.00001);
  vec3 n = normalize(faceNormal);
  bool stone = surfaceTone >= ${glslFloat(STONE_SURFACE_OFFSET)};
  float pavement = stone ? surfaceTone - ${glslFloat(STONE_SURFACE_OFFSET)} : surfaceTone;

  vec3 base = mix(material.rgb, ${vec3(SOFT_LIGHT_MATERIALS, MAJOR)}, themeWeight);
  if (pavement < 0.95) base = vec3(mix(0.32, 0.72, themeWeight));
  else if (pavement > 2.5) base = ${road(LOCAL)};
  else if (pavement > 1.5) base = ${road(SECONDARY)};
  if (stone) base += ${STONE_TONE_GLSL};

  vec2 ab = diffuse.xy;
  if (themeWeight > 0.0) ab = sceneThemeDiffuseAB(mix(${glslFloat(materials[MAJOR]?.roughness ?? 0)}, ${day('roughness')}, themeWeight));
  vec2 satin = mix(diffuse.zw, vec2(${day('satinRoughness')}, ${day('coat')}), themeWeight);
  vec3 shaded = sceneThemeShade(base, n, light, v, ab) + graphiteSatin(n, light, v, satin.x, satin.y);
  shaded = sceneThemeDepthShade(shaded * min(surfaceTone, 1.0), worldPosition, eye, cityView);
  return vec4(shaded * material.a, material.a);
}

void main() {
  color = lit < 0.5 ? routeStrip() : deck();
}
`;
}
