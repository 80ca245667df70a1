/*
 * Puts together the GLSL that draws the coat. The vertex shader hands the mesh's attributes on,
 * and the fragment shader lights walls and roofs from two materials each, one dark and one light,
 * mixed by themeWeight. Materials and the daylight choice are written into the source as
 * constants, so another choice needs another program; eye, light and weights are uniforms and may
 * change with each frame.
 */
import {
  glslFloat,
  type Rgb,
  SCENE_THEME_GLSL,
  type SceneMaterial,
  SOFT_LIGHT_MATERIALS,
} from '../appearance/scene-theme.ts';
import {GRAPHITE_SATIN_GLSL, SCENE_DIFFUSE_GLSL} from '../style/graphite-materials.ts';
import {CITY_DEPTH_GLSL} from './city-depth.ts';

const FACADE = 10;
const ROOF = 11;

/** A wall and a roof. */
export type Surfaces = readonly [facade: SceneMaterial, roof: SceneMaterial];

/**
 * The table needs at least twelve entries: the cast keeps the compiler silent about a shorter one.
 */
export const surfacesOf = (table: readonly SceneMaterial[]) => [table[FACADE], table[ROOF]] as unknown as Surfaces;

/** By day the passenger's walls stand out a little darker from their roofs. */
const DAYLIGHT_WALL: Rgb = [0.604, 0.611, 0.625];

/** Least light that shadows and contacts leave on a roof. */
const LEAST = {key: 0.45, contact: [0.8, 0.94] as const}; // contact by night and by day

/**
 * The version has to be the first thing in the source, so nothing may come before it. The
 * locations must agree with the vertex layout. Each vertex brings its own age and batchAge is
 * added to all, so a batch eases in without a new upload: a sum of 0.25 gives an admission of
 * about 0.16, and from 1 on it stays 1.
 */
export const BUILDING_VERTEX_SHADER = `#version 300 es
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in float aboveBase;
layout(location = 3) in float roofOcclusion;
layout(location = 4) in float keyVisibility;
layout(location = 5) in float age;
uniform mat4 matrix;
uniform float batchAge;
out vec3 localPosition;
out vec3 surfaceNormal;
out float heightAboveBase;
out float contact;
out float keyLight;
out float admission;

void main() {
  localPosition = position;
  surfaceNormal = normal;
  heightAboveBase = aboveBase;
  contact = roofOcclusion;
  keyLight = keyVisibility;
  admission = smoothstep(0.0, 1.0, age + batchAge);
  gl_Position = matrix * vec4(position, 1.0);
}
`;

/** Each surface of the city in the same light, whatever its distance; only the place of the eye changes its colour. */
export function buildingFragmentShader([facade, roof]: Surfaces, passengerDaylight: boolean): string {
  const [lightFacade, lightRoof] = surfacesOf(SOFT_LIGHT_MATERIALS);
  const vec3 = (color: Rgb) => `vec3(${color.map(glslFloat).join(', ')})`;
  const satin = ({satinRoughness, coat}: SceneMaterial) => `vec2(${glslFloat(satinRoughness)}, ${glslFloat(coat)})`;
  // This and byTheme return GLSL text and decide nothing here: the choice falls per fragment, so
  // isRoof must be declared before the text is used. A themeWeight of 0 gives the dark side, 1 the
  // light one.
  const byRoof = (onRoof: string, onFacade: string) => `(isRoof ? ${onRoof} : ${onFacade})`;
  const byTheme = (dark: string, light: string) => `mix(${dark}, ${light}, themeWeight)`;
  const roughness = byRoof(
    byTheme(glslFloat(roof.roughness), glslFloat(lightRoof.roughness)),
    byTheme(glslFloat(facade.roughness), glslFloat(lightFacade.roughness)),
  );
  // Stands on the light side of the mix alone, so at night the walls keep the facade's own colour.
  const wall = passengerDaylight ? DAYLIGHT_WALL : lightFacade.color;

  // A face counts as roof up to a tilt of 60° from level, where n.z is 0.5. Key shadows dim the
  // direct light and the satin but not the ambient light, while contact dims the sum. A wall at
  // night has 0.72 of its light at its foot, 0.86 at 1.5 m and all of it from 3 m up. The colour
  // leaves multiplied by its opacity, so blending must not multiply it again.
  return `#version 300 es
precision highp float;
in vec3 localPosition;
in vec3 surfaceNormal;
in float heightAboveBase;
in float contact;
in float keyLight;
in float admission;
uniform vec3 light;
uniform vec3 eye;
uniform vec4 diffuseAB;
uniform vec4 cityView;
uniform float detailWeight;
out vec4 color;
${CITY_DEPTH_GLSL}
${SCENE_THEME_GLSL}
${SCENE_DIFFUSE_GLSL}
${GRAPHITE_SATIN_GLSL}
void main() {
  vec3 n = normalize(surfaceNormal);
  bool isRoof = n.z >= 0.5;
  vec3 toEye = eye - localPosition;
  vec3 v = toEye / max(length(toEye), 0.00001);

  // The offset that lifts the coat off the renderer's volumes grows with the slope, and would pull a wall that is seen
  // from its edge or from behind through the roof before it. The renderer's own is enough there.
  vec3 face = cross(dFdx(localPosition), dFdy(localPosition));
  if (!isRoof && min(dot(n, v), abs(dot(face, v)) / length(face)) < 0.08) discard;

  vec2 ab = ${byRoof('diffuseAB.zw', 'diffuseAB.xy')};
  if (themeWeight > 0.0) ab = sceneThemeDiffuseAB(${roughness});
  vec3 albedo = ${byTheme(byRoof(vec3(roof.color), vec3(facade.color)), byRoof(vec3(lightRoof.color), vec3(wall)))};
  vec2 satin = ${byTheme(byRoof(satin(roof), satin(facade)), byRoof(satin(lightRoof), satin(lightFacade)))};

  float key = isRoof ? clamp(keyLight, ${glslFloat(LEAST.key)}, 1.0) : 1.0;
  vec3 shaded = albedo * (sceneThemeAmbient() + sceneThemeKey() * graphiteDiffuse(n, light, v, ab) * key);
  shaded += graphiteSatin(n, light, v, satin.x, satin.y) * key;
  if (isRoof) {
    shaded *= ${byTheme(...(LEAST.contact.map(least => `clamp(contact, ${glslFloat(least)}, 1.0)`) as [string, string]))};
  } else {
    shaded *= mix(${byTheme('0.72', '0.93')}, 1.0, smoothstep(0.0, 3.0, heightAboveBase)); // walls darken to the street
  }
  float opacity = detailWeight * ${byTheme('admission', '1.0')};
  color = vec4(sceneThemeDepthShade(shaded, localPosition, eye, cityView) * opacity, opacity);
}
`;
}
